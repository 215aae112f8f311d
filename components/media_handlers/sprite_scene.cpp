/*
 * Unpacks one sample into images, sprites and tweens, and composes them into a picture for a given
 * moment. load reads the images before the sprites, because giving a sprite its image looks the
 * image up. showTime runs the tweens and writes their values through set, as clients' changes are,
 * then lets the sprite world compose into frame_, from where copyTo takes the picture. Images
 * point into the sample's handle, so it stays locked and owned here as long as they are in use.
 */
#include "sprite_scene.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/counting.h"
#include "host/drop_error.h"
#include "host/errors.h"

namespace {

struct BigMode {
  Big<std::int32_t> mode;
  Big<std::uint16_t> red, green, blue;
};
using BigMatrix = Big<std::int32_t>[9];

// A leaf's data as a record, when there is enough of it.
template <typename Record>
bool read(KMAtomContainer container, KMAtom atom, Record* record) {
  void* data = nullptr;
  std::int32_t size = 0;
  // A missing atom, 0, simply fails here, so callers pass on what child finds without a check. On
  // failure the record keeps what it held, which lets load fill in a white background first.
  if (!atom || KMGetAtomDataPtr(container, atom, &size, &data) != noErr) return false;
  if (size < static_cast<std::int32_t>(sizeof *record)) return false;
  std::memcpy(static_cast<void*>(record), data, sizeof *record);
  return true;
}

KMAtom child(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  return KMFindChildByID(container, parent, type, 1, nullptr);
}

std::string nameOf(KMAtomContainer container, KMAtom parent) {
  void* data = nullptr;
  std::int32_t size = 0;
  const KMAtom atom = child(container, parent, 'name');
  if (!atom || KMGetAtomDataPtr(container, atom, &size, &data) != noErr) return {};
  // A name is cut to 255 bytes, as much as a Pascal string holds. A negative size becomes 0, since
  // the cast would turn it into a huge one.
  return {static_cast<const char*>(data), static_cast<std::size_t>(std::clamp(size, 0, 255))};
}

// Calls a function with each child of the root and its ID.
template <typename Function>
void forEach(KMAtomContainer container, KMAtom parent, KMAtomType type, Function function) {
  // The children are those of parent, where 0 stands for the root. A function cannot end the loop:
  // readActors notes its error outside and returns at once from the calls that follow.
  const std::int16_t count = KMCountChildrenOfType(container, parent, type);
  for (const std::int16_t index : upTo(count)) {
    KMAtomID id = 0;
    if (const KMAtom atom = KMFindChildByIndex(container, parent, type, index, &id)) function(atom, id);
  }
}

MatrixRecord native(const BigMatrix& stored) {
  return {stored[0], stored[1], stored[2], stored[3], stored[4], stored[5], stored[6], stored[7], stored[8]};
}

}  // namespace

void SpriteScene::clear() {
  // Users go before what they use: the tweens were made from the sample, and the world draws into
  // frame_ and backdrop_ with image data that lies in the sample.
  for (const Move& move : moves_) KMDisposeTween(move.tween);
  moves_.clear();
  DisposeSpriteWorld(std::exchange(world_, nullptr));
  actors_.clear();
  images_.clear();
  frame_.clear();
  backdrop_.clear();
  sample_.reset();
  number_ = 0;
  wantsMore_ = false;
}

bool SpriteScene::shows(std::int64_t number, std::int16_t width, std::int16_t height) const {
  if (number != number_ || !world_) return false;
  return bounds().right == width && bounds().bottom == height;
}

OSErr SpriteScene::load(std::int64_t number, OwnedHandle data, std::int16_t width, std::int16_t height) {
  clear();
  sample_ = std::move(data);
  // Images are read where they lie.
  HLock(sample_);
  OSErr error = frame_.create(width, height);
  if (error == noErr) error = backdrop_.create(width, height);
  if (error != noErr) return error;
  Big<std::uint16_t> stored[3] = {0xFFFF, 0xFFFF, 0xFFFF};
  read(sample(), child(sample(), 0, 'back'), &stored);
  const RGBColor background{stored[0], stored[1], stored[2]};
  // Only the sprite layer is wanted.
  error = NewSpriteWorld(&world_, frame_.world(), frame_.world(), &background, backdrop_.world());
  if (error == noErr) error = readImages();
  if (error == noErr) error = readActors();
  // Set only when all went well. After a failure it is still 0 from clear, so the sample does not
  // count as shown and is loaded again next time.
  if (error == noErr) number_ = number;
  return error;
}

OSErr SpriteScene::readImages() {
  OSErr error = noErr;
  forEach(sample(), 0, 'imag', [&](KMAtom atom, KMAtomID id) {
    Image image{id, nameOf(sample(), atom), OwnedHandle(NewEmptyHandle()), nullptr, 0};
    void* data = nullptr;
    if (!image.description) {
      error = memFullErr;
      return;
    }
    const KMAtom description = child(sample(), atom, 'idsc'), pixels = child(sample(), atom, 'data');
    if (description && pixels && KMCopyAtomDataToHandle(sample(), description, image.description) == noErr &&
        GetHandleSize(image.description) >= Size{sizeof(ImageDescription)} &&
        KMGetAtomDataPtr(sample(), pixels, &image.size, &data) == noErr && image.size > 0) {
      image.data = data;
    }
    // An image without usable data is kept too, with data null. Sprites refer to images by
    // position, so leaving out the second of three would make the third answer to 2.
    images_.push_back(std::move(image));
  });
  return error;
}

OSErr SpriteScene::readActors() {
  OSErr error = noErr;
  forEach(sample(), 0, 'sprt', [&](KMAtom atom, KMAtomID id) {
    Actor actor{id, nameOf(sample(), atom), nullptr};
    if (error != noErr) return;
    error = NewSprite(&actor.sprite, world_, nullptr, nullptr, nullptr, true, 0);
    if (error != noErr) return;
    actors_.push_back(std::move(actor));
    const auto index = static_cast<std::int32_t>(actors_.size());
    // Image 1 is the default until a property atom names another. actor.image is still 0 here, so
    // set takes the 1 as a change and gives the sprite its description and data.
    dropError("a sprite keeps what a damaged sample does not say", set(index, spriteImageIndex, 1));
    forEach(sample(), atom, 'prop', [&](KMAtom property, KMAtomID number) {
      readProperty(index, static_cast<std::int16_t>(number), property);
    });
    forEach(sample(), atom, 'twen', [&](KMAtom tween, KMAtomID number) {
      Move move{index, static_cast<std::int16_t>(number), nullptr};
      // Room is made before the tween exists. A push_back that ran out of memory would otherwise
      // lose the tween, and clear could not dispose of it.
      moves_.reserve(moves_.size() + 1);
      if (KMNewTween(&move.tween, sample(), tween, 0) == noErr) moves_.push_back(move);
    });
  });
  return error;
}

void SpriteScene::readProperty(std::int32_t index, std::int16_t property, KMAtom atom) {
  BigMatrix stored;
  BigMode mode;
  Big<std::int16_t> number;
  // The atom's ID is the number of the property. The matrix and the graphics mode are passed on by
  // address, the others as a 16-bit number.
  if (property == spriteMatrix) {
    if (!read(sample(), atom, &stored)) return;
    const MatrixRecord matrix = native(stored);
    dropError("a sprite keeps what a damaged sample does not say", set(index, property, &matrix));
  } else if (property == spriteGraphicsMode) {
    if (!read(sample(), atom, &mode)) return;
    const TweenedMode value{mode.mode, mode.red, mode.green, mode.blue};
    dropError("a sprite keeps what a damaged sample does not say", set(index, property, &value));
  } else if (read(sample(), atom, &number)) {
    dropError("a sprite keeps what a damaged sample does not say", set(index, property, number));
  }
}

const SpriteScene::Actor* SpriteScene::actor(std::int32_t index) const {
  const bool isThere = index > 0 && static_cast<std::size_t>(index) <= actors_.size();
  return isThere ? &actors_[static_cast<std::size_t>(index) - 1] : nullptr;
}

std::int16_t SpriteScene::indexOf(KMAtomID id) const {
  // With the IDs 5, 9 and 2, the ID 9 gives 2. When two sprites share an ID the first is found.
  // The 0 for none is an index that actor refuses, so callers may pass it on.
  const auto found = std::find_if(actors_.begin(), actors_.end(), [&](const Actor& a) { return a.id == id; });
  return found == actors_.end() ? std::int16_t{0} : static_cast<std::int16_t>(found - actors_.begin() + 1);
}

OSErr SpriteScene::set(std::int32_t index, std::int16_t property, Word value) {
  if (!actor(index)) return paramErr;
  Actor& actor = actors_[static_cast<std::size_t>(index) - 1];
  switch (property) {
    case spriteImageDescription:
    case spriteImageData:
    case spriteImageDataSize:
      return paramErr;  // they belong to the image
    case spriteImageIndex:
      break;
    default:
      return SetSpriteProperty(actor.sprite, property, value);
  }
  const auto wanted = value.to<std::int16_t>();
  if (actor.image == wanted) return noErr;
  // Remembered even when there is no such image, so get answers what was set: with 3 images a 5
  // stays 5, and the sprite's description is taken away.
  actor.image = wanted;
  const bool isThere = wanted > 0 && static_cast<std::size_t>(wanted) <= images_.size();
  const Image* const image = isThere ? &images_[static_cast<std::size_t>(wanted) - 1] : nullptr;
  if (!image || !image->data) return SetSpriteProperty(actor.sprite, spriteImageDescription, nullptr);
  const OSErr error =
      SetSpriteProperty(actor.sprite, spriteImageDescription, Word(Handle{image->description}));
  // The size comes last: a new description forgets it. Without it a damaged image would be read past its end.
  SetSpriteProperty(actor.sprite, spriteImageData, image->data);
  SetSpriteProperty(actor.sprite, spriteImageDataSize, image->size);
  return error;
}

OSErr SpriteScene::get(std::int32_t index, std::int16_t property, void* value) const {
  const Actor* const found = actor(index);
  if (!found || !value) return paramErr;
  if (property != spriteImageIndex) return GetSpriteProperty(found->sprite, property, value);
  std::memcpy(value, &found->image, sizeof found->image);
  return noErr;
}

void SpriteScene::stopMoving(std::int32_t index, std::int16_t property) {
  std::erase_if(moves_, [&](const Move& move) {
    // The last condition disposes of the tween while testing it. It must stay behind the other
    // two, so that only matching tweens go; one whose disposal fails stays in the list.
    return move.actor == index && move.property == property && KMDisposeTween(move.tween) == noErr;
  });
}

void SpriteScene::setTweened(const Move& move, Handle value) {
  const auto size = static_cast<std::size_t>(GetHandleSize(value));
  const void* const bytes = *value;
  if (move.property == spriteMatrix) {
    MatrixRecord matrix;
    FixedPoint place;
    Point point;
    // The size of the value tells its kind. A whole matrix replaces the old one, but a FixedPoint
    // or a Point only moves it, so the present matrix is fetched first to keep scale and rotation.
    if (get(move.actor, spriteMatrix, &matrix) != noErr) return;
    if (size == sizeof matrix) {
      std::memcpy(&matrix, bytes, size);
    } else if (size == sizeof place) {
      std::memcpy(&place, bytes, size);
      matrix.tx = place.x;
      matrix.ty = place.y;
    } else if (size == sizeof point) {
      std::memcpy(&point, bytes, size);
      // A Point has whole pixels and the matrix 16.16 fixed point: 20 becomes 0x140000.
      matrix.tx = point.h * 0x10000;
      matrix.ty = point.v * 0x10000;
    }
    dropError("a sprite keeps what a damaged sample does not say", set(move.actor, spriteMatrix, &matrix));
  } else if (move.property == spriteGraphicsMode) {
    if (size == sizeof(TweenedMode))
      dropError("a sprite keeps what a damaged sample does not say",
                set(move.actor, spriteGraphicsMode, bytes));
  } else if (size == sizeof(std::int16_t)) {
    std::int16_t number;
    std::memcpy(&number, bytes, size);
    dropError("a sprite keeps what a damaged sample does not say", set(move.actor, move.property, number));
  }
}

OSErr SpriteScene::showTime(TimeValue passed) {
  if (!world_) return paramErr;
  if (!moves_.empty()) {
    const OwnedHandle value(NewHandle(0));
    if (!value) return memFullErr;
    for (const Move& move : moves_) {
      std::int32_t size = 0;
      if (KMDoTween(move.tween, passed, value, &size, nullptr, nullptr) != noErr || size <= 0) continue;
      // The lock covers one value and is gone before the next KMDoTween, which may need to resize
      // the handle.
      const HandleLock lock(value);
      setTweened(move, value);
    }
  }
  std::uint32_t answer = 0;
  SpriteWorldIdle(world_, spriteWorldOnlyComposes, &answer);
  wantsMore_ = answer & spriteWorldNeedsDrawing;
  return noErr;
}

OSErr SpriteScene::copyTo(Picture* picture) const { return picture->copy(frame_); }
