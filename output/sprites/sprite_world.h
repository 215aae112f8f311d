// Sprite worlds and their sprites, inside.
#pragma once

#include <vector>

#include "foundation/live_set.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/transfer.h"
#include "kinemo/sprites.h"
#include "output/sprites/tile_sequence.h"

struct OpaqueSprite : RetiredLate {
  SpriteWorld world;
  ImageDescriptionHandle description = nullptr;  // the client's
  // What it said when it was set.
  OSType codec = 0;
  std::int16_t width = 0, height = 0;
  const void* data = nullptr;
  std::int32_t dataSize = 0;
  std::int32_t frameNumber = 1;  // counts the data
  ICMSequence sequence = nullptr;

  MatrixRecord matrix = identityMatrix;
  bool isVisible = true, canBeHit = true;
  std::int16_t layer = 0;
  std::int32_t mode = ditherMode;
  RGBColor opColor{};

  TileMap::Box box;        // the tiles that it touches
  bool hasChanged = true;  // it must be drawn, whatever its tiles say

  OpaqueSprite(SpriteWorld owner) : world(owner) {}
  ~OpaqueSprite() { CDSequenceEnd(sequence); }
  OpaqueSprite(const OpaqueSprite&) = delete;
  OpaqueSprite& operator=(const OpaqueSprite&) = delete;

  bool isBackground() const { return layer == backgroundSpriteLayer; }
  bool isGlass() const { return codec == 'glas'; }
  bool isComposed() const { return sequence && data && isVisible && !isBackground(); }
  // The image's place in the sprite layer, counted from its corner; grown by some pixels of the image.
  Rect place(int margin = 0) const;
  void setDescription(ImageDescriptionHandle image);
  [[nodiscard]] OSErr beginSequence();
  void findTiles();
  void mark() const;
  [[nodiscard]] OSErr drawFrame(std::uint16_t* answers) const;
  // A background sprite is drawn at once; where it shows nothing, the background has its own colour.
  void updateBackground() const;
};

struct OpaqueSpriteWorld : RetiredLate {
  CGrafPtr background = nullptr;  // NULL: all of one colour
  CGrafPtr layer = nullptr, destination = nullptr;
  MatrixRecord matrix = identityMatrix, inverse = identityMatrix;
  RGBColor backgroundColor{};
  OwnedRgn clip;
  std::int32_t mode = ditherMode;
  RGBColor opColor{0x8000, 0x8000, 0x8000};
  std::uint32_t flags = 0;

  TileMap tiles;        // of the sprite layer: what must be composed
  TileMap toBeShown;    // what was composed and is not in the destination yet
  TileSequence eraser;  // draws the background into the sprite layer
  TileSequence shower;  // draws the sprite layer into the destination
  bool mustShowAll = false;
  bool hasCollected = false;  // something has changed by itself, with spriteWorldCollectsChanges

  std::vector<Sprite> sprites;   // in the order in which they were made
  std::vector<Sprite> order;     // from back to front; empty when it must be worked out anew
  std::vector<Sprite> restless;  // want to be drawn again

  const std::vector<Sprite>& inOrder();
  Point corner() const;  // of the sprite layer
  std::uint32_t accuracy() const { return flags & spriteWorldHighQuality ? 0x400 : 0x200; }
};

bool isThere(SpriteWorld world);
bool isThere(Sprite sprite);

[[nodiscard]] OSErr NewSpriteWorld_priv(SpriteWorld* world, GWorldPtr destination, GWorldPtr spriteLayer,
                                        const RGBColor* backgroundColor, GWorldPtr background);
void DisposeSpriteWorld_priv(SpriteWorld world);
[[nodiscard]] OSErr SetSpriteWorldMatrix_priv(SpriteWorld world, const MatrixRecord* matrix);
[[nodiscard]] OSErr SetSpriteWorldClip_priv(SpriteWorld world, RgnHandle clip);
[[nodiscard]] OSErr SetSpriteWorldGraphicsMode_priv(SpriteWorld world, std::int32_t mode,
                                                    const RGBColor* color);
[[nodiscard]] OSErr SetSpriteWorldFlags_priv(SpriteWorld world, std::uint32_t flags, std::uint32_t mask);
[[nodiscard]] OSErr InvalidateSpriteWorld_priv(SpriteWorld world, const Rect* area);
[[nodiscard]] OSErr SpriteWorldIdle_priv(SpriteWorld world, std::uint32_t flags, std::uint32_t* answer);
[[nodiscard]] OSErr NewSprite_priv(Sprite* sprite, SpriteWorld world, ImageDescriptionHandle description,
                                   const void* data, const MatrixRecord* matrix, bool visible,
                                   std::int16_t layer);
void DisposeSprite_priv(Sprite sprite);
void DisposeAllSprites_priv(SpriteWorld world);
[[nodiscard]] OSErr SetSpriteProperty_priv(Sprite sprite, std::int16_t property, Word value);
[[nodiscard]] OSErr GetSpriteProperty_priv(Sprite sprite, std::int16_t property, void* value);
void InvalidateSprite_priv(Sprite sprite);
[[nodiscard]] OSErr SpriteHitTest_priv(Sprite sprite, std::uint32_t flags, Point where, bool* hit);
[[nodiscard]] OSErr SpriteWorldHitTest_priv(SpriteWorld world, std::uint32_t flags, Point where,
                                            Sprite* sprite);
