// Making sprite worlds, and their settings.
#include <memory>
#include <utility>

#include "foundation/live_set.h"
#include "host/errors.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "kinemo/error_numbers.h"
#include "kinemo/matrices.h"
#include "kinemo/sequence_parameters.h"
#include "output/sprites/sprite_world.h"

namespace {

// Worlds that have been made and not yet disposed of. The calls below look a handle up here before
// they dereference it, so null or a disposed world is turned away.
constinit LiveSet<OpaqueSpriteWorld> worlds;

// Compares depth and size but not position: bounds from 0 to 100 and from 50 to 150 are equally
// wide.
bool areAlike(CGrafPtr a, CGrafPtr b) {
  const PixMap &first = **GetPortPixMap(a), &second = **GetPortPixMap(b);
  Rect firstBounds, secondBounds;
  GetPortBounds(a, &firstBounds);
  GetPortBounds(b, &secondBounds);
  return first.pixelSize == second.pixelSize &&
         firstBounds.right - firstBounds.left == secondBounds.right - secondBounds.left &&
         firstBounds.bottom - firstBounds.top == secondBounds.bottom - secondBounds.top;
}

void paint(CGrafPtr port, const RGBColor& color) {
  const SavedWorld before;
  SetGWorld(port, nullptr);
  // Declared after the switch to the port, so that it deals with that port's colours; being
  // destroyed first, it is done before the earlier world comes back.
  const SavedColors colors;
  Rect all;
  GetPortBounds(port, &all);
  RGBForeColor(&color);
  PaintRect(&all);
}

}  // namespace

bool isThere(SpriteWorld world) { return world && worlds.has(world); }

Point OpaqueSpriteWorld::corner() const {
  Rect bounds;
  GetPortBounds(layer, &bounds);
  return {bounds.top, bounds.left};
}

OSErr NewSpriteWorld_priv(SpriteWorld* out, GWorldPtr destination, GWorldPtr spriteLayer,
                          const RGBColor* backgroundColor, GWorldPtr background) {
  // At least one of colour and background port is required; both may be given.
  if (!out || (!backgroundColor && !background)) return paramErr;
  if (!IsValidPort(destination) || !IsValidPort(spriteLayer)) return paramErr;
  if (background && !IsValidPort(background)) return paramErr;
  *out = nullptr;
  if (background && !areAlike(background, spriteLayer)) return otherSpriteBackground;
  // Until the release at the end, each early return destroys the world, and with it the sequences
  // begun so far.
  auto world = std::make_unique<OpaqueSpriteWorld>();
  world->destination = destination;
  world->layer = spriteLayer;
  world->background = background;
  if (backgroundColor) world->backgroundColor = *backgroundColor;
  Rect bounds;
  GetPortBounds(spriteLayer, &bounds);
  for (TileMap* map : {&world->tiles, &world->toBeShown})
    map->divide(bounds.right - bounds.left, bounds.bottom - bounds.top);
  // The two sequences follow different maps: the shower takes the layer to the destination by
  // toBeShown, the eraser restores the layer by tiles.
  OSErr error = world->shower.begin(spriteLayer, destination, world->toBeShown);
  if (error == noErr) {
    // Without a background port, the layer itself supplies the size and pixel form for the eraser.
    error = world->eraser.begin(background ? background : spriteLayer, spriteLayer, world->tiles);
  }
  if (error != noErr) return error;
  // Until it gets a matrix, it is shown in the destination's corner.
  GetPortBounds(destination, &bounds);
  TranslateMatrix(&world->matrix, bounds.left * 0x10000, bounds.top * 0x10000);
  InverseMatrix(&world->matrix, &world->inverse);
  SetDSequenceTransferMode(world->shower.get(), ditherMode, &world->opColor);
  // A given background port is painted over, even if no colour was passed. Whoever wants a picture
  // in it has to draw it after this call.
  if (background) paint(background, world->backgroundColor);
  world->tiles.markAll();
  // Registered before the release, so that a failure here still frees the world.
  if (!worlds.add(world.get())) return memFullErr;
  *out = world.release();
  return noErr;
}

void DisposeSpriteWorld_priv(SpriteWorld world) {
  if (!isThere(world)) return;
  // The sprites go while the world is still registered and its memory still valid.
  DisposeAllSprites_priv(world);
  worlds.remove(world);
  delete world;
}

OSErr SetSpriteWorldMatrix_priv(SpriteWorld world, const MatrixRecord* matrix) {
  if (!isThere(world)) return paramErr;
  // Null means identity, which is not the starting state: a new world is moved to the corner of
  // the destination's bounds.
  world->matrix = matrix ? *matrix : identityMatrix;
  InverseMatrix(&world->matrix, &world->inverse);
  return SetDSequenceMatrix(world->shower.get(), &world->matrix);
}

OSErr SetSpriteWorldClip_priv(SpriteWorld world, RgnHandle clip) {
  if (!isThere(world)) return paramErr;
  // The world keeps a copy, so the caller's region remains the caller's. A null clip leaves the
  // copy empty, which hands null to the sequence and drops the former region.
  OwnedRgn copy;
  if (clip) {
    copy.reset(NewRgn());
    if (!copy) return memFullErr;
    CopyRgn(clip, copy.get());
    if (const OSErr error = GVError()) return error;
  }
  const OSErr error = SetDSequenceMask(world->shower.get(), copy.get());
  // The old region is let go only here, after the sequence has been given the new one.
  world->clip = std::move(copy);
  return error;
}

OSErr SetSpriteWorldGraphicsMode_priv(SpriteWorld world, std::int32_t mode, const RGBColor* color) {
  if (!isThere(world)) return paramErr;
  world->mode = mode;
  if (color) world->opColor = *color;
  return SetDSequenceTransferMode(world->shower.get(), static_cast<std::int16_t>(mode), &world->opColor);
}

OSErr SetSpriteWorldFlags_priv(SpriteWorld world, std::uint32_t flags, std::uint32_t mask) {
  if (!isThere(world)) return paramErr;
  if (mask & spriteWorldFlushesLater) {
    // The senses are opposite: the world's flag asks for later flushing, the sequence's flag for
    // flushing, so one set means the other clear.
    const std::uint32_t flushes = flags & spriteWorldFlushesLater ? 0 : std::uint32_t{sequenceFlushesWindow};
    for (const TileSequence* sequence : {&world->eraser, &world->shower}) {
      SetDSequenceFlags(sequence->get(), flushes, sequenceFlushesWindow);
    }
  }
  // Only bits within the mask can change: with 01 stored, flags 10 and mask 10, changed is 10 and
  // the world ends with 11.
  const std::uint32_t changed = (world->flags ^ flags) & mask;
  world->flags ^= changed;
  // Asked for after the flags are updated, so accuracy() sees the new state.
  if (changed & spriteWorldHighQuality) SetDSequenceAccuracy(world->shower.get(), world->accuracy());
  if (changed & (spriteWorldHighQuality | spriteWorldHidden)) world->tiles.markAll();
  if (changed & spriteWorldCollectsChanges) {
    // Everything is marked only if something had been collected, and hasCollected is cleared in
    // the same step.
    if (std::exchange(world->hasCollected, false)) world->tiles.markAll();
  }
  return noErr;
}

OSErr InvalidateSpriteWorld_priv(SpriteWorld world, const Rect* area) {
  if (!isThere(world)) return paramErr;
  if (area) {
    // An area wholly outside the layer yields an empty box, marks nothing and still succeeds.
    world->tiles.mark(world->tiles.box(*area));
  } else {
    world->tiles.markAll();
  }
  return noErr;
}
