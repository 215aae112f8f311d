// Putting the sprites together and showing what has changed.
#include <algorithm>
#include <utility>

#include "host/drop_error.h"
#include "kinemo/errors.h"
#include "output/sprites/sprite_world.h"

namespace {

enum : std::uint16_t {
  backgroundWantsAnother = 0x200,  // answers of codecs whose pictures change by themselves
  spriteWantsAnother = 0x1200,
};

// A sprite is always drawn whole. So what lies before and behind it must be drawn anew on all of its tiles,
// which can bring in further sprites.
void markWholeSprites(SpriteWorld world) {
  // What is seen through glass is bent: it changes with what lies a little beside it.
  constexpr int reachOfGlass = 20;
  TileMap& tiles = world->tiles;
  for (bool grows = true; grows;) {
    grows = false;
    for (const Sprite sprite : world->inOrder()) {
      if (!sprite->isComposed() || !(sprite->hasChanged || tiles.isMarked(sprite->box))) continue;
      grows |= tiles.mark(sprite->isGlass() ? tiles.box(sprite->place(reachOfGlass)) : sprite->box);
    }
  }
}

// Answers the first error, but draws everything that can be drawn.
OSErr composeLayer(SpriteWorld world, bool* again) {
  markWholeSprites(world);
  world->toBeShown.mark(world->tiles);
  std::uint16_t answers = 0;
  OSErr error = world->background ? world->eraser.draw(world->background, tilesAsUsual, &answers)
                                  : world->eraser.fill(world->backgroundColor, &answers);
  *again |= (answers & backgroundWantsAnother) != 0;
  world->restless.clear();
  for (const Sprite sprite : world->inOrder()) {
    if (!std::exchange(sprite->hasChanged, false) && !world->tiles.isMarked(sprite->box)) continue;
    if (!sprite->isComposed()) continue;
    answers = 0;
    const OSErr failed = sprite->drawFrame(&answers);
    if (error == noErr && failed != emptyImage) error = failed;
    if (!(answers & spriteWantsAnother)) continue;
    *again = true;
    if (world->flags & spriteWorldCollectsChanges) {
      world->hasCollected = true;
    } else {
      world->restless.push_back(sprite);
    }
  }
  return error;
}

OSErr showLayer(SpriteWorld world, bool* again) {
  if (world->mustShowAll) world->toBeShown.markAll();
  std::uint16_t answers = 0;
  const std::uint16_t flags = world->mustShowAll ? tilesAfterBuffer : tilesAsUsual;
  OSErr error = world->shower.draw(world->layer, flags, &answers);
  if (!(answers & frameHasSeveralCodecs)) world->mustShowAll = false;
  *again |= (answers & backgroundWantsAnother) != 0;
  if (error != cannotShowAgain) return error;
  // No codec draws in the destination itself: once more, through a buffer, which needs all of the picture.
  world->tiles.markAll();
  error = composeLayer(world, again);
  dropError("the first error is the answer", world->shower.draw(world->layer, tilesThroughBuffer, &answers));
  world->mustShowAll = true;
  return error;
}

}  // namespace

const std::vector<Sprite>& OpaqueSpriteWorld::inOrder() {
  if (order.empty()) {
    order = sprites;
    std::stable_sort(order.begin(), order.end(), [](Sprite a, Sprite b) { return a->layer > b->layer; });
  }
  return order;
}

OSErr SpriteWorldIdle_priv(SpriteWorld world, std::uint32_t flags, std::uint32_t* answer) {
  if (!isThere(world)) return paramErr;
  if (answer) *answer = 0;
  const bool mustCompose = world->tiles.isMarked(), mustShow = mustCompose || world->toBeShown.isMarked();
  if (flags & spriteWorldOnlyTells) {
    if (answer && mustShow) *answer = spriteWorldNeedsDrawing;
    return noErr;
  }
  const bool onlyComposes = flags & spriteWorldOnlyComposes;
  if (!(onlyComposes ? mustCompose : mustShow) || world->flags & spriteWorldHidden) return noErr;
  bool again = false;
  OSErr error = mustCompose ? composeLayer(world, &again) : OSErr{noErr};
  if (!onlyComposes) {
    const OSErr failed = showLayer(world, &again);
    if (error == noErr) error = failed;
    world->toBeShown.clear();
  }
  world->tiles.clear();
  for (const Sprite sprite : world->restless) sprite->mark();
  if (answer) *answer = again ? spriteWorldDrew | spriteWorldNeedsDrawing : std::uint32_t{spriteWorldDrew};
  return error == emptyImage ? OSErr{noErr} : error;
}
