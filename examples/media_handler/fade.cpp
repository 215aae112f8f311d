// A handler for a kind of media of its own, 'fade'. A sample is six bytes, two colours: the track goes from the one
// to the other while it plays.
//
// As a shared object in ~/.local/lib/halden/Components it serves every program of this user. film.cpp beside this
// file makes a movie with such a track.
#include <host/components.h>
#include <host/fixed.h>
#include <host/grevel.h>
#include <host/grevel/owned_rgn.h>
#include <kinemo/calls/media_handler.h>
#include <kinemo/kinemo.h>

#include <cstring>
#include <vector>

namespace {

struct Fade {
  OwnedInstance samples;             // the generic handler, which keeps them
  MediaMovieCompleteRecord place{};  // what the movie told last
  OwnedRgn clip;
  KMIdleManager idleManager = nullptr;
};

OSErr open(Word, ComponentInstance instance) {
  auto* fade = new Fade;
  fade->samples = OwnedInstance(OpenDefaultComponent('mhlr', 'gnrc'));
  SetComponentInstanceStorage(instance, fade);
  return noErr;
}
OSErr close(Fade* fade, ComponentInstance) {
  delete fade;
  return noErr;
}

// --- Drawing

// In the current port.
OSErr draw(const Fade& fade, TimeValue64 mediaTime) {
  std::uint8_t colors[6];
  TimeValue64 start = 0, duration = 0;
  const OSErr error = GetMediaSample2(fade.place.media, colors, sizeof colors, nullptr, mediaTime, &start,
                                      &duration, nullptr, nullptr, nullptr, 1, nullptr, nullptr);
  if (error != noErr || duration <= 0) return error;
  const auto level = [&](int i) {
    const TimeValue64 change = (colors[i + 3] - colors[i]) * (mediaTime - start) / duration;
    return static_cast<std::uint16_t>((colors[i] + change) * 0x101);
  };
  const RGBColor color{level(0), level(1), level(2)};
  const Rect track{0, 0, FixRound(fade.place.height), FixRound(fade.place.width)};
  const OwnedRgn area(NewRgn());
  RectRgn(area.get(), &track);
  TransformRgn(&fade.place.matrix, area.get());
  if (fade.clip) SectRgn(area.get(), fade.clip.get(), area.get());
  RGBForeColor(&color);
  PaintRgn(area.get());
  return noErr;
}

OSErr task(Fade* fade, std::uint32_t flags, std::uint32_t* did, TimeValue time, const TimeRecord*) {
  *did = flags & mediaTaskPreflight ? mediaTaskNeedsDraw : mediaTaskDrew;
  if (flags & mediaTaskPreflight) return noErr;
  // Without this the program could never sleep.
  if (GetMovieRate(fade->place.movie) == 0) {
    KMIdleManagerSetNextIdleTimeNever(fade->idleManager);
  } else {
    KMIdleManagerSetNextIdleTimeDelta(fade->idleManager, 1, 30);
  }
  // When the movie is over, its last picture stays.
  if (flags & mediaTaskAtEnd && time > 0) --time;
  const TimeValue64 mediaTime = TrackTimeToMediaDisplayTime(time, fade->place.track);
  if (mediaTime < 0) return noErr;
  SetGWorld(fade->place.port, fade->place.gdevice);
  return draw(*fade, mediaTime);
}

// For posters and pictures of the movie.
OSErr showSample(Fade* fade, Word, TimeValue mediaTime, const TimeRecord*) { return draw(*fade, mediaTime); }

// --- What the movie tells

// Whatever this handler does not answer, the generic one does.
ComponentResult handOn(ComponentCallBlock* block, Word storage) {
  const ComponentInstance samples = storage.to<Fade*>()->samples;
  std::memcpy(reinterpret_cast<char*>(block + 1) + block->parameterBytes, &samples, sizeof samples);
  return CallComponentDispatch(block);
}

// The track looks otherwise now, and wants its turn.
ComponentResult drawSoon(ComponentCallBlock* block, Word storage) {
  KMIdleManagerSetNextIdleTimeNow(storage.to<Fade*>()->idleManager);
  return handOn(block, storage);
}

OSErr takePlace(Fade* fade, const MediaMovieCompleteRecord* place) {
  fade->place = *place;
  return static_cast<OSErr>(MediaGetMovieComplete(fade->samples, place));
}
OSErr changePort(Fade* fade, CGrafPtr port, GDHandle device) {
  fade->place.port = port;
  fade->place.gdevice = device;
  return KMIdleManagerSetNextIdleTimeNow(fade->idleManager);
}
OSErr changeMatrix(Fade* fade, const MatrixRecord* matrix) {
  fade->place.matrix = *matrix;
  return KMIdleManagerSetNextIdleTimeNow(fade->idleManager);
}
OSErr changeClip(Fade* fade, RgnHandle clip, bool* isKept) {
  fade->clip.reset(clip);
  *isKept = clip != nullptr;
  return KMIdleManagerSetNextIdleTimeNow(fade->idleManager);
}
OSErr setIdleManager(Fade* fade, KMIdleManager manager) {
  fade->idleManager = manager;
  return noErr;
}
OSErr hasCharacteristic(Fade*, OSType characteristic, bool* answer) {
  *answer = characteristic == 'eyes';
  return noErr;
}

std::vector<ComponentOperation> allOperations() {
  std::vector<ComponentOperation> all{
      {openComponentSelector, receiveCall<open>},
      {closeComponentSelector, receiveCall<close>},
      {MediaMoviesTaskSelector, receiveCall<task>},
      {MediaShowSampleSelector, receiveCall<showSample>},
      {MediaGetMovieCompleteSelector, receiveCall<takePlace>},
      {MediaGWorldChangedSelector, receiveCall<changePort>},
      {MediaMatrixChangedSelector, receiveCall<changeMatrix>},
      {MediaClipChangedSelector, receiveCall<changeClip>},
      {MediaSetIdleManagerSelector, receiveCall<setIdleManager>},
      {MediaHasCharacteristicSelector, receiveCall<hasCharacteristic>},
      {MediaTimeChangedSelector, drawSoon},
      {MediaRateChangedSelector, drawSoon},
      {MediaUpdateMovieSelector, drawSoon},
      {MediaEnableSelector, drawSoon},
      {MediaTrackEditedAtTimeSelector, drawSoon},
  };
  const std::size_t own = all.size();
  const auto add = [&](int selector) {
    for (std::size_t i = 0; i < own; ++i)
      if (all[i].selector == selector) return;
    all.push_back({static_cast<std::int16_t>(selector), handOn});
  };
  for (int selector = KMDispatchComponentMessageSelector; selector <= KMGetComponentPropertyInfoSelector;
       ++selector)
    add(selector);
  for (int selector = MediaHandlerInitSelector; selector <= MediaMakeMediaTimeTable64Selector; ++selector)
    add(selector);
  return all;
}

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const auto& operations = *new std::vector(allOperations());  // for as long as the program runs
  static const ComponentRegistration handler{
      {'mhlr', 'fade', 'demo', mediaOpensWithoutHandler | componentIsThreadSafe, 0},
      1,
      "Fades",
      operations,
      {}};
  *count = 1;
  return &handler;
}
