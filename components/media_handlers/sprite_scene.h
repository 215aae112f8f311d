// The sprites of one sample (kinemo/sprites.h), put together for a moment.
#pragma once

#include <string>
#include <vector>

#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/sprites.h"
#include "picture.h"

class SpriteScene {
 public:
  struct Image {
    KMAtomID id;
    std::string name;
    OwnedHandle description;
    const void* data;  // in the sample
    std::int32_t size;
  };
  struct Actor {
    KMAtomID id;
    std::string name;
    Sprite sprite;
    std::int16_t image = 0;  // its index, from 1
  };

  SpriteScene() = default;
  ~SpriteScene() { clear(); }
  SpriteScene(const SpriteScene&) = delete;
  SpriteScene& operator=(const SpriteScene&) = delete;

  void clear();
  [[nodiscard]] OSErr load(std::int64_t number, OwnedHandle sample, std::int16_t width, std::int16_t height);
  // Whether this is in it.
  bool shows(std::int64_t number, std::int16_t width, std::int16_t height) const;

  // Moves everything to where it is so long after the sample's beginning, in the media's time.
  [[nodiscard]] OSErr showTime(TimeValue passed);
  bool moves() const { return !moves_.empty() || wantsMore_; }
  [[nodiscard]] OSErr copyTo(Picture* picture) const;

  std::int64_t number() const { return number_; }
  SpriteWorld world() const { return world_; }
  Rect bounds() const { return frame_.bounds(); }
  const std::vector<Image>& images() const { return images_; }
  const std::vector<Actor>& actors() const { return actors_; }
  // From 1; NULL when there is none.
  const Actor* actor(std::int32_t index) const;
  std::int16_t indexOf(KMAtomID id) const;  // 0: none
  [[nodiscard]] OSErr set(std::int32_t index, std::int16_t property, Word value);
  [[nodiscard]] OSErr get(std::int32_t index, std::int16_t property, void* value) const;
  // The property stays as it is, or else its tween would set it again at once.
  void stopMoving(std::int32_t index, std::int16_t property);

 private:
  struct Move {
    std::int32_t actor;
    std::int16_t property;
    KMTween tween;
  };
  [[nodiscard]] OSErr readImages();
  [[nodiscard]] OSErr readActors();
  void readProperty(std::int32_t index, std::int16_t property, KMAtom atom);
  void setTweened(const Move& move, Handle value);
  KMAtomContainer sample() const { return sample_; }

  std::int64_t number_ = 0;
  OwnedHandle sample_;
  Picture frame_, backdrop_;
  SpriteWorld world_ = nullptr;
  std::vector<Image> images_;
  std::vector<Actor> actors_;
  std::vector<Move> moves_;
  bool wantsMore_ = false;  // an image changes by itself
};
