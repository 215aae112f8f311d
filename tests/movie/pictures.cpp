/*
 * Plays a media handler whose answers a test can set, and builds movies from tracks that use it.
 * Opening a handler creates a Scene in a shared map and makes it the component's storage, so later
 * calls read their answers from it and leave their traces there. PictureMovie registers the
 * handler, makes the movie on a simulated screen and adds the tracks. A test reaches the same
 * Scene through its track and can change it between calls.
 */
#include "tests/movie/pictures.h"

#include "host/grevel/simulatedscreen.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "movie/records.h"

namespace {

// A map keeps its elements in place, so the pointers handed out as component storage stay good
// while other instances open and close.
std::map<ComponentInstance, Scene> scenes;

OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, &scenes[instance]);
  return noErr;
}
// The Scene ends with its handler, and so does any reference that scene() gave out for it.
OSErr close(Word, ComponentInstance instance) {
  scenes.erase(instance);
  return noErr;
}
OSErr initialise(Scene* scene, Media media, Handle, OSType) {
  scene->media = media;
  return noErr;
}
OSErr complete(Word, const MediaMovieCompleteRecord*) { return noErr; }
OSErr isOpaque(Scene* scene, std::uint8_t* answer) {
  ++scene->questions;
  // Enters the library again while it still waits for this answer, with a change to the very track
  // it asks about.
  if (scene->asksBack) {
    TrackCompositingChanged((*scene->media)->track);
    GetMovieBox((*(*scene->media)->track)->movie, &scene->box);
  }
  *answer = scene->opacity;
  return noErr;
}
OSErr nextSpatialChange(Scene* scene, TimeValue* time) {
  *time = scene->nextChange;
  return noErr;
}
OSErr spatialRgn(Scene* scene, RgnHandle region, TimeValue) {
  RectRgn(region, &scene->area);
  return noErr;
}
OSErr mediaMatrix(Scene* scene, std::uint32_t* seed, MatrixRecord* matrix) {
  // Without a matrix the call fails and leaves both results untouched.
  if (scene->matrixSeed == 0) return paramErr;
  *seed = scene->matrixSeed;
  *matrix = scene->matrix;
  return noErr;
}
OSErr worldChanged(Scene* scene, CGrafPtr port, GDHandle) {
  ++scene->places;
  scene->port = port;
  return noErr;
}
OSErr task(Scene* scene, std::uint32_t flags, std::uint32_t* did, TimeValue time, const TimeRecord*) {
  *did = scene->task ? scene->task(flags, time) : 0;
  return noErr;
}
// Adds the word, the letter of the track and a space: "idle-" for the track with ID 2 becomes
// "idle-b ".
OSErr note(Scene* scene, const char* word) {
  if (scene->log)
    *scene->log +=
        std::string(word) + static_cast<char>('a' + GetTrackID(GetMediaTrack(scene->media)) - 1) + ' ';
  return noErr;
}
OSErr doIdleActions(Scene* scene) { return note(scene, "idle-"); }
OSErr setScreenLock(Scene* scene, bool locked) { return note(scene, locked ? "locked-" : "unlocked-"); }
OSErr matrixChanged(Scene* scene, const MatrixRecord*) { return note(scene, "matrix-"); }
OSErr clipChanged(Scene* scene, RgnHandle, bool*) { return note(scene, "clip-"); }
OSErr preroll(Scene* scene, TimeValue, Fixed) {
  // Logged before the error is returned, so a preroll that fails shows up as well.
  note(scene, "preroll-");
  return scene->prerollError;
}
OSErr prerollComplete(Scene* scene) { return note(scene, "prerolled-"); }
OSErr update(Scene* scene, RgnHandle region) {
  GetRegionBounds(region, &scene->updated);
  return note(scene, "update-");
}
OSErr enable(Scene* scene, bool enabled) { return note(scene, enabled ? "enable-" : "disable-"); }
OSErr getProperty(Scene* scene, Word, std::int32_t, std::uint32_t* value) {
  *value = scene->flagsForMovieInside;
  return noErr;
}
OSErr hasCharacteristic(Scene*, OSType characteristic, bool* has) {
  *has = characteristic == 'eyes';
  return noErr;
}
// Other properties are accepted without a look at their value.
OSErr setProperty(Scene* scene, OSType, OSType property, std::uint32_t, const OSType* value) {
  if (property == 'apmd') scene->apertureMode = *value;
  return noErr;
}

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {MediaHandlerInitSelector, receiveCall<initialise>},
    {MediaGetMovieCompleteSelector, receiveCall<complete>},
    {MediaIsTrackOpaqueSelector, receiveCall<isOpaque>},
    {MediaGetNextSpatialChangeSelector, receiveCall<nextSpatialChange>},
    {MediaGetSrcSpatialRgnSelector, receiveCall<spatialRgn>},
    {MediaGetMediaMatrixSelector, receiveCall<mediaMatrix>},
    {MediaGWorldChangedSelector, receiveCall<worldChanged>},
    {MediaMoviesTaskSelector, receiveCall<task>},
    {MediaDoIdleActionsSelector, receiveCall<doIdleActions>},
    {MediaSetScreenLockSelector, receiveCall<setScreenLock>},
    {MediaMatrixChangedSelector, receiveCall<matrixChanged>},
    {MediaClipChangedSelector, receiveCall<clipChanged>},
    {MediaUpdateMovieSelector, receiveCall<update>},
    {MediaPreRollSelector, receiveCall<preroll>},
    {MediaPreRollCompleteSelector, receiveCall<prerollComplete>},
    {MediaRefConGetPropertySelector, receiveCall<getProperty>},
    {MediaEnableSelector, receiveCall<enable>},
    {MediaHasCharacteristicSelector, receiveCall<hasCharacteristic>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
};

}  // namespace

PictureMovie::PictureMovie() {
  // The subtype 'seen' must match the media type in add(), which is how new media find this
  // handler.
  component_ =
      RegisterComponent({{'mhlr', 'seen', 'test', componentIsThreadSafe, 0}, 1, "Pictures", operations});
  const Rect screen{0, 0, 200, 300};
  port = NewScreenPort(&screen);
  SetPort(port);
  EnterMovies();
  movie = NewMovie(newMovieActive);
  (*movie)->duration = 100;
  // The stop time counts in the movie's own time scale, so it agrees with the duration of 100
  // written into the record above.
  const TimeRecord stop{100, (*movie)->timeScale, nullptr};
  SetTimeBaseStopTime((*movie)->timeBase, &stop);
}

PictureMovie::~PictureMovie() {
  // The movie goes first, while its port and the component behind its handlers still exist.
  DisposeMovie(movie);
  ExitMovies();
  DisposePort(port);
  UnregisterComponent(component_);
}

Track PictureMovie::add(const Rect& rect, std::uint8_t opacity, std::int16_t layer) const {
  // Track sizes are Fixed, with the whole part in the upper 16 bits: a width of 40 becomes
  // 0x280000.
  Track track = NewMovieTrack(movie, (rect.right - rect.left) << 16, (rect.bottom - rect.top) << 16, 0);
  Media media = NewTrackMedia(track, 'seen', 600, nullptr, 0);
  EXPECT_NE(media, nullptr) << GetMoviesError();
  (*media)->displayEndTime = 1000;
  // One edit spans the whole movie, from media time 0 at rate 1.0, which is 0x10000 as Fixed.
  setEdits(track, {{(*movie)->duration, 0, 0x10000}});
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, rect.left * 0x10000, rect.top * 0x10000);
  SetTrackMatrix(track, &matrix);
  SetTrackLayer(track, layer);
  // Replaces the whole Scene, so members not named here return to their defaults. The media that
  // initialise() stored would be lost too if it were not given again.
  scene(track) = {.media = media, .opacity = opacity};
  // The opacity was changed without the library's knowledge, so it has to be told to work out the
  // compositing anew.
  TrackCompositingChanged(track);
  return track;
}

// Throws std::out_of_range if the track's handler is not an open one from this file.
Scene& PictureMovie::scene(Track track) const { return scenes.at((*(*track)->media)->handler); }

std::string PictureMovie::seen(int width, int height) const {
  std::string all;
  for (std::int16_t v = 0; v < height; ++v) {
    for (std::int16_t h = 0; h < width; ++h) {
      char letter = '.';
      for (Track track = GetPrevTrackForCompositing(movie, nullptr); track;
           track = GetPrevTrackForCompositing(movie, track)) {
        if (!PtInTrack(track, {v, h})) continue;
        // The first track found at a pixel gives the letter and any further one makes it a
        // capital: track 2 and then track 1 give 'b', then 'B'.
        letter = static_cast<char>(letter == '.' ? 'a' + GetTrackID(track) - 1 : std::toupper(letter));
      }
      all += letter;
    }
    all += '\n';
  }
  return all;
}
