// The sprites of a world, and their properties.
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "foundation/live_set.h"
#include "host/cut.h"
#include "host/drop_error.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "imagecodec/image_descriptions.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/sequence_parameters.h"
#include "output/sprites/sprite_world.h"

namespace {

// Holds the sprites between NewSprite_priv and DisposeSprite_priv. The public calls look a sprite
// up here before they read from it, so a stale pointer from a client is answered instead of
// followed.
constinit LiveSet<OpaqueSprite> allSprites;

// The number of bytes written follows from the type of the value alone. Copying them lets the
// client's pointer have any alignment.
template <typename Value>
void write(void* to, Value value) {
  std::memcpy(to, &value, sizeof value);
}

}  // namespace

bool isThere(Sprite sprite) { return sprite && allSprites.has(sprite); }

// Every pixel that it touches, also those of which it covers only a part.
Rect OpaqueSprite::place(int margin) const {
  // The limit keeps the product within 32 bits: a width of 32760 with a margin of 20 is held at
  // 32767, since 32768 * 0x10000 would overflow.
  const auto edge = [](int pixels) { return std::min(pixels, INT16_MAX) * 0x10000; };
  FixedRect shape{edge(-margin), edge(-margin), edge(width + margin), edge(height + margin)};
  TransformFixedRect(&matrix, &shape, nullptr);
  const Point corner = world->corner();
  const auto down = [](Fixed edge, int from) { return cut((edge >> 16) - from); };
  // Rounds up where down rounds to the lower pixel: edges at 10.25 and 20.25 give 10 and 21, while
  // a whole 20 stays 20. The sum is taken in 64 bits because the addition could overflow a Fixed
  // near its upper limit.
  const auto up = [](Fixed edge, int from) { return cut(((std::int64_t{edge} + 0xFFFF) >> 16) - from); };
  return {down(shape.top, corner.v), down(shape.left, corner.h), up(shape.bottom, corner.v),
          up(shape.right, corner.h)};
}

// The size of the data is forgotten with the old image, so a client has to set spriteImageDataSize
// after the description and not before it.
void OpaqueSprite::setDescription(ImageDescriptionHandle image) {
  description = image;
  dataSize = 0;
  codec = image ? +(*image)->codec : 0;
  width = image ? +(*image)->width : std::int16_t{0};
  height = image ? +(*image)->height : std::int16_t{0};
}

// Without a codec, or a background to be drawn in, there is no sequence and the sprite shows nothing.
OSErr OpaqueSprite::beginSequence() {
  // The member is emptied before anything can fail, so that neither an early return nor the
  // destructor meets a sequence that has already ended.
  CDSequenceEnd(std::exchange(sequence, nullptr));
  // The port is fixed when the sequence begins. This is why setLayer starts a new one when a
  // sprite becomes a background or stops being one.
  const CGrafPtr port = isBackground() ? world->background : world->layer;
  if (!description || !port) return noErr;
  constexpr std::uint32_t usualAccuracy = 0x200;
  const auto transferMode = static_cast<std::int16_t>(mode);
  const OSErr error = DecompressSequenceBegin(&sequence, description, port, nullptr, nullptr, &matrix,
                                              transferMode, nullptr, 0, usualAccuracy, anyCodec);
  // A missing codec is no error for the client: the sprite exists, but without a sequence
  // isComposed is false and it is passed over.
  if (error != noErr) return error == noCodec ? OSErr{noErr} : error;
  SetDSequenceFlags(sequence, 6, 6);
  return SetDSequenceTransferMode(sequence, transferMode, &opColor);
}

// Must be called after a change of matrix or description, since mark and the drawing use the
// stored box and do not work it out again.
void OpaqueSprite::findTiles() { box = description ? world->tiles.box(place()) : TileMap::Box{}; }

// Marks the tiles of the box as it is now. A sprite that moves has to be marked before and after
// findTiles, or its old picture would stay behind.
void OpaqueSprite::mark() const { world->tiles.mark(box); }

// The sequence must exist; callers check that first. The matrix and mode are not passed here,
// because the sequence already has them.
OSErr OpaqueSprite::drawFrame(std::uint16_t* answers) const {
  const ICMFrameTimeRecord time{.recordSize = sizeof time, .frameNumber = frameNumber};
  return DecompressSequenceFrameWhen(sequence, data, dataSize, 0, answers, nullptr, &time);
}

void OpaqueSprite::updateBackground() const {
  if (!isBackground() || !world->background) return;
  if (isVisible && data && sequence) {
    dropError("the background stays as it was", drawFrame(nullptr));
    return;
  }
  // The order matters: the colours are saved after the switch, so they are those of the
  // background's port, and they are restored before the former port comes back.
  const SavedWorld before;
  SetGWorld(world->background, nullptr);
  const SavedColors colors;
  Rect shape{0, 0, height, width};
  TransformRect(&matrix, &shape, nullptr);
  RGBForeColor(&world->backgroundColor);
  PaintRect(&shape);
}

OSErr NewSprite_priv(Sprite* out, SpriteWorld world, ImageDescriptionHandle description, const void* data,
                     const MatrixRecord* matrix, bool visible, std::int16_t layer) {
  // Description and data come together or not at all. These early answers leave *out untouched.
  if (!out || !isThere(world) || !description != !data) return paramErr;
  if (description && !isImageDescription(description)) return paramErr;
  *out = nullptr;
  // Until release, each return below destroys the sprite, and its destructor ends the sequence.
  auto sprite = std::make_unique<OpaqueSprite>(world);
  sprite->setDescription(description);
  sprite->data = data;
  if (matrix) sprite->matrix = *matrix;
  sprite->isVisible = visible;
  sprite->layer = layer;
  if (const OSErr error = sprite->beginSequence()) return error;
  // Room is made before the sprite is registered, so the push_back below cannot fail and leave a
  // registered sprite that its world does not know.
  world->sprites.reserve(world->sprites.size() + 1);
  if (!allSprites.add(sprite.get())) return memFullErr;
  *out = sprite.release();
  world->sprites.push_back(*out);
  // An empty order makes inOrder sort again at its next use.
  world->order.clear();
  (*out)->findTiles();
  (*out)->mark();
  (*out)->updateBackground();
  return noErr;
}

void DisposeSprite_priv(Sprite sprite) {
  if (!isThere(sprite)) return;
  allSprites.remove(sprite);
  // The tiles are marked while the box still exists, so that what lay behind the sprite is
  // composed anew.
  sprite->mark();
  std::erase(sprite->world->sprites, sprite);
  // SpriteWorldIdle_priv goes through the restless sprites after drawing and would otherwise use a
  // deleted one.
  std::erase(sprite->world->restless, sprite);
  sprite->world->order.clear();
  delete sprite;
}

// Each round takes the front sprite out of the list, which is what ends the loop. That works
// because NewSprite_priv enters a sprite both here and in allSprites.
void DisposeAllSprites_priv(SpriteWorld world) {
  if (!isThere(world)) return;
  while (!world->sprites.empty()) DisposeSprite_priv(world->sprites.front());
}

// setData does nothing for a pointer that the sprite already has, so a client that changes the
// data in place needs this call to have its tiles marked.
void InvalidateSprite_priv(Sprite sprite) {
  if (!isThere(sprite)) return;
  sprite->mark();
  sprite->updateBackground();
}

namespace {

OSErr setMatrix(Sprite sprite, const MatrixRecord* matrix) {
  if (!matrix) return paramErr;
  if (sprite->matrix == *matrix) return noErr;
  // Marks the old place first; the new one follows below, once the box has been found again.
  sprite->mark();
  sprite->matrix = *matrix;
  sprite->findTiles();
  OSErr error = noErr;
  if (sprite->sequence) {
    sprite->hasChanged = true;
    sprite->mark();
    // The sequence keeps its own matrix from beginSequence, so it has to be told. If that fails,
    // the sprite keeps the new matrix all the same.
    error = SetDSequenceMatrix(sprite->sequence, matrix);
  }
  sprite->updateBackground();
  return error;
}

OSErr setDescription(Sprite sprite, ImageDescriptionHandle description) {
  sprite->mark();
  sprite->setDescription(description);
  // Keeps the rule of NewSprite_priv that there is no data without a description.
  if (!description) sprite->data = nullptr;
  // An error is held back until the end, so the new box is found and marked even when no sequence
  // could begin.
  const OSErr error = sprite->beginSequence();
  sprite->hasChanged = true;
  sprite->findTiles();
  sprite->mark();
  return error;
}

void setData(Sprite sprite, const void* data) {
  if (sprite->data == data) return;
  sprite->data = data;
  // The new number goes to the codec with the next frame and tells it that the data is another.
  ++sprite->frameNumber;
  sprite->hasChanged = true;
  sprite->mark();
  sprite->updateBackground();
}

void setVisible(Sprite sprite, bool visible) {
  if (sprite->isVisible == visible) return;
  sprite->isVisible = visible;
  // A sprite that disappears needs no drawing itself; marking its tiles is enough to bring back
  // what lies behind it.
  sprite->hasChanged |= visible;
  sprite->mark();
  sprite->updateBackground();
}

OSErr setLayer(Sprite sprite, std::int16_t layer) {
  if (sprite->layer == layer) return noErr;
  const bool wasBackground = sprite->isBackground();
  sprite->layer = layer;
  sprite->world->order.clear();
  // Going from layer 1 to 2 keeps the sequence, since both are drawn into the same port.
  const OSErr error = sprite->isBackground() != wasBackground ? sprite->beginSequence() : OSErr{noErr};
  sprite->hasChanged = true;
  sprite->mark();
  sprite->updateBackground();
  return error;
}

OSErr setMode(Sprite sprite, const TweenedMode* mode) {
  if (!mode) return paramErr;
  sprite->mode = mode->mode;
  sprite->opColor = {mode->red, mode->green, mode->blue};
  sprite->hasChanged = true;
  sprite->mark();
  // Without a sequence the mode is only stored; beginSequence hands it over later.
  if (!sprite->sequence) return noErr;
  return SetDSequenceTransferMode(sprite->sequence, static_cast<std::int16_t>(sprite->mode),
                                  &sprite->opColor);
}

}  // namespace

// The matrix and the mode are copied during the call. The description and the data are kept as the
// client's own, so they must stay valid while the sprite uses them.
OSErr SetSpriteProperty_priv(Sprite sprite, std::int16_t property, Word value) {
  if (!isThere(sprite)) return paramErr;
  switch (property) {
    case spriteMatrix:
      return setMatrix(sprite, value.to<const MatrixRecord*>());
    case spriteImageDescription:
      return setDescription(sprite, value.to<ImageDescriptionHandle>());
    case spriteImageData:
      setData(sprite, value.to<const void*>());
      return noErr;
    case spriteVisible:
      setVisible(sprite, value.to<std::uint8_t>() != 0);
      return noErr;
    case spriteLayer:
      return setLayer(sprite, value.to<std::int16_t>());
    case spriteGraphicsMode:
      return setMode(sprite, value.to<const TweenedMode*>());
    case spriteImageDataSize:
      // Only stored, with nothing marked. setData draws a background sprite at once, so there the
      // size must be set before the data.
      sprite->dataSize = value.to<std::int32_t>();
      return noErr;
    case spriteCanBeHit:
      sprite->canBeHit = value.to<std::int16_t>() != 0;
      return noErr;
    default:
      return noSpriteProperty;
  }
}

// The client must offer room for the type of the property: visibility is written as one byte, but
// whether the sprite can be hit as two.
OSErr GetSpriteProperty_priv(Sprite sprite, std::int16_t property, void* value) {
  if (!isThere(sprite) || !value) return paramErr;
  switch (property) {
    case spriteMatrix:
      write(value, sprite->matrix);
      return noErr;
    case spriteImageDescription:
      write(value, sprite->description);
      return noErr;
    case spriteImageData:
      write(value, sprite->data);
      return noErr;
    case spriteVisible:
      write(value, std::uint8_t{sprite->isVisible});
      return noErr;
    case spriteLayer:
      write(value, sprite->layer);
      return noErr;
    case spriteGraphicsMode:
      write(value,
            TweenedMode{sprite->mode, sprite->opColor.red, sprite->opColor.green, sprite->opColor.blue});
      return noErr;
    case spriteImageDataSize:
      write(value, sprite->dataSize);
      return noErr;
    case spriteCanBeHit:
      write(value, std::int16_t{sprite->canBeHit});
      return noErr;
    default:
      return noSpriteProperty;
  }
}
