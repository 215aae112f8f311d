// Sprites: drawing them, and the calls that look at them and change them until the next sample begins.
#include <utility>

#include "handler.h"
#include "host/fixed.h"
#include "host/pascal_text.h"
#include "kinemo/calls/media_kinds.h"
#include "kinemo/matrices.h"
#include "kinemo/movie_status.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"
#include "kinemo/tracks.h"
#include "render.h"

namespace {

// Brings a scene to one moment. The sample is read and unpacked only when the scene holds another
// one or the track's size has changed. Otherwise only the time moves, which is why changes made
// through set last as long as the sample.
OSErr loadScene(MediaHandler* handler, const ShownSample& shown, SpriteScene* scene) {
  Fixed width = 0, height = 0;
  GetTrackDimensions(handler->display.track, &width, &height);
  const std::int16_t columns = FixRound(width), rows = FixRound(height);
  if (!scene->shows(shown.number, columns, rows)) {
    OwnedHandle description, data;
    OSErr error = readSample(handler, shown.number, description.out(), data.out(), shown.waits);
    if (error == noErr) error = scene->load(shown.number, std::move(data), columns, rows);
    if (error != noErr) return error;
  }
  return scene->showTime(static_cast<TimeValue>(shown.passed));
}

// What the track shows now, whether or not it was drawn already. At its end a movie still shows its last picture.
OSErr present(MediaHandler* handler) {
  const Track track = handler->display.track;
  if (!track) return paramErr;
  const Movie movie = GetTrackMovie(track);
  const TimeValue time = GetMovieTime(movie, nullptr);
  TimeValue start = 0, duration = 0;
  GetMovieActiveSegment(movie, &start, &duration);
  // A start below 0 means that no active segment is set, so the whole movie counts.
  const TimeValue end = start < 0 ? GetMovieDuration(movie) : start + duration;
  // The end itself belongs to no sample, so the moment before it is asked for: in a movie of 600
  // units, time 600 becomes 599. The test for time > 0 keeps an empty movie from asking for -1.
  const ShownSample shown = shownSampleAt(handler, time >= end && time > 0 ? time - 1 : time);
  return shown.number == 0 ? noSampleAtTime : loadScene(handler, shown, &handler->scene);
}

const SpriteScene::Image* imageAt(const MediaHandler* handler, std::int16_t index) {
  // The index counts from 1: of three images, 1 to 3 give an image, 0 and 4 give null. The pointer
  // leads into the scene's vector, so it holds only until another sample is loaded.
  const auto& images = handler->scene.images();
  const bool isThere = index > 0 && static_cast<std::size_t>(index) <= images.size();
  return isThere ? &images[static_cast<std::size_t>(index) - 1] : nullptr;
}

// --- Properties, by index and by ID

OSErr setSpriteProperty(MediaHandler* handler, std::int16_t index, std::int32_t property, Word value) {
  // present comes first, since an index or ID means something only in the scene of the current
  // sample. It also brings tweened properties up to date, so that a get answers what is seen now.
  OSErr error = present(handler);
  if (error == noErr) error = handler->scene.set(index, static_cast<std::int16_t>(property), value);
  if (error != noErr) return error;
  // The tween goes only after the new value is in. If set failed, the tween carries on; if it
  // stayed after a success, the next showTime would write over the client's value.
  handler->scene.stopMoving(index, static_cast<std::int16_t>(property));
  handler->display.renderAgain();
  return noErr;
}
OSErr getSpriteProperty(MediaHandler* handler, std::int16_t index, std::int32_t property, void* value) {
  const OSErr error = present(handler);
  return error ? error : handler->scene.get(index, static_cast<std::int16_t>(property), value);
}
OSErr setPropertyOfID(MediaHandler* handler, KMAtomID id, std::int32_t property, Word value) {
  const OSErr error = present(handler);
  // An ID that no sprite has becomes index 0, which set refuses with paramErr. The second present,
  // in setSpriteProperty, finds the scene loaded and only updates the time.
  return error ? error : setSpriteProperty(handler, handler->scene.indexOf(id), property, value);
}
OSErr getPropertyOfID(MediaHandler* handler, KMAtomID id, std::int32_t property, void* value) {
  const OSErr error = present(handler);
  return error ? error : getSpriteProperty(handler, handler->scene.indexOf(id), property, value);
}

// --- What there is

OSErr countSprites(MediaHandler* handler, std::int16_t* count) {
  const OSErr error = present(handler);
  store(count, handler->scene.actors().size());
  return error;
}
OSErr countImages(MediaHandler* handler, std::int16_t* count) {
  const OSErr error = present(handler);
  store(count, handler->scene.images().size());
  return error;
}

OSErr getImageDescription(MediaHandler* handler, std::int16_t index, Handle description) {
  if (const OSErr error = present(handler)) return error;
  const SpriteScene::Image* const image = imageAt(handler, index);
  if (!image || !description) return paramErr;
  // The bytes are handed over by address, and making the client's handle larger can move memory,
  // so the source stays locked meanwhile.
  const HandleLock lock(image->description);
  return QRMemPtrToXHand(*Handle{image->description}, description, QRMemGetHandleSize(image->description));
}

OSErr getDisplayedSample(MediaHandler* handler, std::int32_t* number) {
  const OSErr error = present(handler);
  store(number, error == noErr ? handler->scene.number() : 0);
  return error;
}

OSErr getSpriteName(MediaHandler* handler, KMAtomID id, unsigned char* name) {
  if (const OSErr error = present(handler)) return error;
  const SpriteScene::Actor* const actor = handler->scene.actor(handler->scene.indexOf(id));
  if (!actor || !name) return paramErr;
  copyText(actor->name, name);
  return noErr;
}
OSErr getImageName(MediaHandler* handler, std::int16_t index, unsigned char* name) {
  if (const OSErr error = present(handler)) return error;
  const SpriteScene::Image* const image = imageAt(handler, index);
  if (!image || !name) return paramErr;
  copyText(image->name, name);
  return noErr;
}

OSErr spriteIndexToID(MediaHandler* handler, std::int16_t index, KMAtomID* id) {
  if (const OSErr error = present(handler)) return error;
  const SpriteScene::Actor* const actor = handler->scene.actor(index);
  store(id, actor ? actor->id : 0);
  return actor ? OSErr{noErr} : paramErr;
}
OSErr spriteIDToIndex(MediaHandler* handler, KMAtomID id, std::int16_t* index) {
  if (const OSErr error = present(handler)) return error;
  const std::int16_t found = handler->scene.indexOf(id);
  store(index, found);
  return found ? OSErr{noErr} : paramErr;
}
OSErr imageIndexToID(MediaHandler* handler, std::int16_t index, KMAtomID* id) {
  if (const OSErr error = present(handler)) return error;
  const SpriteScene::Image* const image = imageAt(handler, index);
  store(id, image ? image->id : 0);
  return image ? OSErr{noErr} : paramErr;
}
OSErr imageIDToIndex(MediaHandler* handler, KMAtomID id, std::int16_t* index) {
  if (const OSErr error = present(handler)) return error;
  std::int16_t found = 1;
  // Ends at the first image with this ID or one past the last. With three images and no match,
  // found is 4, for which imageAt answers null, and 0 is stored.
  while (const SpriteScene::Image* image = imageAt(handler, found)) {
    if (image->id == id) break;
    ++found;
  }
  const bool isThere = imageAt(handler, found);
  store(index, isThere ? found : 0);
  return isThere ? OSErr{noErr} : paramErr;
}

// --- Hits

// A point of the movie's display comes to the sprite layer the way back: the pixel there whose colour is seen in the
// middle of this one. Answers whether there is one.
bool comeToLayer(const MediaHandler* handler, std::uint32_t* flags, Point* where) {
  // Without the flag the point is already in the layer's coordinates. With it, the flag is cleared
  // along with the conversion, or the hit test that follows would take the converted point for one
  // of the display.
  if (!(*flags & spriteHitInDestination)) return true;
  *flags &= ~std::uint32_t{spriteHitInDestination};
  constexpr Fixed half = 0x8000;
  // Half a pixel is added to aim at the middle. When the display matrix doubles the layer, pixel
  // 11 becomes 11.5 and the way back gives 5.75; the shift by 16 drops the fraction, so it is
  // layer pixel 5. Below 0 the shift rounds down: -0.25 becomes -1 and stays outside the layer.
  FixedPoint point{where->h * 0x10000 + half, where->v * 0x10000 + half};
  MatrixRecord back;
  InverseMatrix(&handler->display.matrix, &back);
  TransformFixedPoints(&back, &point, 1);
  *where = {static_cast<std::int16_t>(point.y >> 16), static_cast<std::int16_t>(point.x >> 16)};
  const Rect layer = handler->scene.bounds();
  return PtInRect(*where, &layer);
}

OSErr hitTest(MediaHandler* handler, std::uint32_t flags, Point where, const SpriteScene::Actor** hit) {
  *hit = nullptr;
  if (const OSErr error = present(handler)) return error;
  Sprite sprite = nullptr;
  // This has to run before the hit test because it changes both the flags and the point. A point
  // outside the layer is tested all the same, but the loop below then drops the sprite that was
  // found.
  const bool isSeen = comeToLayer(handler, &flags, &where);
  const OSErr error = SpriteWorldHitTest(handler->scene.world(), flags, where, &sprite);
  for (const SpriteScene::Actor& actor : handler->scene.actors()) {
    if (isSeen && sprite && actor.sprite == sprite) *hit = &actor;
  }
  return error;
}

OSErr hitTestIndex(MediaHandler* handler, std::uint32_t flags, Point where, std::int16_t* index) {
  const SpriteScene::Actor* hit = nullptr;
  const OSErr error = hitTest(handler, flags, where, &hit);
  store(index, hit ? handler->scene.indexOf(hit->id) : 0);
  return error;
}
OSErr hitTestID(MediaHandler* handler, std::uint32_t flags, Point where, KMAtomID* id) {
  const SpriteScene::Actor* hit = nullptr;
  const OSErr error = hitTest(handler, flags, where, &hit);
  store(id, hit ? hit->id : 0);
  return error;
}
OSErr hitTestOne(MediaHandler* handler, KMAtomID id, std::uint32_t flags, Point where, bool* isHit) {
  store(isHit, false);
  if (const OSErr error = present(handler)) return error;
  const SpriteScene::Actor* const actor = handler->scene.actor(handler->scene.indexOf(id));
  if (!actor || !isHit) return paramErr;
  const bool isSeen = comeToLayer(handler, &flags, &where);
  // SpriteHitTest writes its own answer to isHit, so whether the point lies in the layer can be
  // combined with it only afterwards.
  const OSErr error = SpriteHitTest(actor->sprite, flags, where, isHit);
  *isHit &= isSeen;
  return error;
}

// Similar names differ in what they count by: SetProperty and GetProperty take an index,
// SetSpriteProperty and GetSpriteProperty an ID. HitTestSprites answers with an index,
// HitTestAllSprites with an ID.
constexpr ComponentOperation spriteCalls[] = {
    {SpriteMediaSetPropertySelector, receiveHeld<setSpriteProperty>},
    {SpriteMediaGetPropertySelector, receiveHeld<getSpriteProperty>},
    {SpriteMediaHitTestSpritesSelector, receiveHeld<hitTestIndex>},
    {SpriteMediaCountSpritesSelector, receiveHeld<countSprites>},
    {SpriteMediaCountImagesSelector, receiveHeld<countImages>},
    {SpriteMediaGetIndImageDescriptionSelector, receiveHeld<getImageDescription>},
    {SpriteMediaGetDisplayedSampleNumberSelector, receiveHeld<getDisplayedSample>},
    {SpriteMediaGetSpriteNameSelector, receiveHeld<getSpriteName>},
    {SpriteMediaGetImageNameSelector, receiveHeld<getImageName>},
    {SpriteMediaSetSpritePropertySelector, receiveHeld<setPropertyOfID>},
    {SpriteMediaGetSpritePropertySelector, receiveHeld<getPropertyOfID>},
    {SpriteMediaHitTestAllSpritesSelector, receiveHeld<hitTestID>},
    {SpriteMediaHitTestOneSpriteSelector, receiveHeld<hitTestOne>},
    {SpriteMediaSpriteIndexToIDSelector, receiveHeld<spriteIndexToID>},
    {SpriteMediaSpriteIDToIndexSelector, receiveHeld<spriteIDToIndex>},
    {SpriteMediaImageIndexToIDSelector, receiveHeld<imageIndexToID>},
    {SpriteMediaImageIDToIndexSelector, receiveHeld<imageIDToIndex>},
};

}  // namespace

constinit const Operations spriteOperations = spriteCalls;

bool spritesMove(const MediaHandler& handler) { return handler.scene.moves(); }

// A picture of another moment, such as a poster, leaves what clients have changed as it is.
OSErr renderSprites(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  SpriteScene another;
  // A picture from another sample is made in a scene of its own, which lives until the return. For
  // the same sample the handler's scene is used, clients' changes included, and only its time
  // moves; the next present sets that right again.
  const bool isAside = picture != &handler->display.picture && shown.number != handler->scene.number();
  SpriteScene& scene = isAside ? another : handler->scene;
  const OSErr error = loadScene(handler, shown, &scene);
  return error ? error : scene.copyTo(picture);
}
