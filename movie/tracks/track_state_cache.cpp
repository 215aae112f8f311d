/*
 * Answers from copied state which media time plays at a track time, and which sample belongs to a
 * media time. The object is reference-counted and owns a TrackState, whose changing fields are
 * guarded by a recursive mutex. Creation refreshes it once; after that only
 * KMTrackStateCacheRefresh copies anew, and the conversions work with the last copy. Each
 * conversion first checks that its operation was requested at creation, then takes the mutex and
 * checks that the matching part of the copy is valid.
 */
#include "kinemo/track_state_cache.h"

#include <algorithm>
#include <new>
#include <vector>

#include "host/errors.h"
#include "host/mirel/runtime.h"
#include "host/mirel/string.h"
#include "host/mutex.h"
#include "kinemo/calls/media_handler.h"
#include "movie/edits.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/seeds.h"
#include "movie/shown_moments.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"
#include "movie/track.h"

namespace {

// What was copied of the movie, the track and the media.
struct TrackState {
  TrackState(Track ofTrack, std::uint32_t wanted) : track(ofTrack), operations(wanted) {}
  ~TrackState() {
    if (samples != Word()) MediaDisposeMediaStateCache(handler, samples);
  }

  const Track track;
  const std::uint32_t operations;
  mutable RecursiveMutex mutex;  // handlers are asked with it, and may ask back

  ComponentInstance handler GUARDED_BY(mutex) = nullptr;
  TimeBase timeBase GUARDED_BY(mutex) = nullptr;
  TimeValue movieDuration GUARDED_BY(mutex) = 0;
  TimeScale movieTimeScale GUARDED_BY(mutex) = 0, mediaTimeScale GUARDED_BY(mutex) = 0;
  TimeValue64 mediaDisplayEnd GUARDED_BY(mutex) = 0;
  MovieSegment segment GUARDED_BY(mutex){-1, 0};

  // These are looked at anew when the track has changed since.
  bool isCurrent GUARDED_BY(mutex) = false;
  // Together these tell whether the copy still fits, as the seed alone cannot when it is 0.
  std::uint32_t trackSeed GUARDED_BY(mutex) = 0, clearing GUARDED_BY(mutex) = 0;
  TimeValue trackDuration GUARDED_BY(mutex) = 0;
  bool editsAreValid GUARDED_BY(mutex) = false;
  std::vector<PlayedEdit> edits GUARDED_BY(mutex);
  bool samplesAreValid GUARDED_BY(mutex) = false;
  Word samples GUARDED_BY(mutex);  // the handler's own cache

  OSErr refresh() REQUIRES(mutex);
  OSErr refreshSamples() REQUIRES(mutex);
  OSErr refreshEdits() REQUIRES(mutex);
  TimeValue64 mediaTimeAt(TimeValue64 time) const REQUIRES(mutex);
};

// The plain fields are copied at every call on a track that exists, the edits and the samples only
// when the seed or the clearing shows that they may be out of date.
OSErr TrackState::refresh() {
  if (!isTrack(track)) return invalidTrack;
  const Movie movie = (*track)->movie;
  const Media media = (*track)->media;
  const ComponentInstance newHandler = media ? (*media)->handler : nullptr;
  if (newHandler != handler) {
    // A handler takes what it made with it.
    samples = {};
    isCurrent = false;
  }
  handler = newHandler;
  movieDuration = (*movie)->duration;
  movieTimeScale = (*movie)->timeScale;
  timeBase = GetMovieTimeBase_priv(movie);
  mediaTimeScale = media ? (*media)->timeScale : 0;
  mediaDisplayEnd = media ? (*media)->displayEndTime : 0;
  segment = (*movie)->activeSegment;
  // Each time the movie is saved the seed is 0 again, whatever has changed between.
  const std::uint32_t seed = (*track)->seed, nowCleared = latestClearing();
  // With seed 5 copied and 5 now, the copy stands. With 0 and 0 it stands only if the clearing is
  // the same too, since the track may have changed and then been saved.
  if (isCurrent && trackSeed == seed && (seed != 0 || clearing == nowCleared)) return noErr;

  trackDuration = (*track)->duration;
  isCurrent = false;
  OSErr error = operations & trackStateFindsSamples ? refreshSamples() : OSErr{noErr};
  // Done even when the samples failed: each part has its own flag, so one can be used without the
  // other. The first error is the answer, and it leaves isCurrent false so that the next refresh
  // tries again.
  const OSErr editError = operations & trackStateMapsTrackTimes ? refreshEdits() : OSErr{noErr};
  if (error == noErr) error = editError;
  isCurrent = error == noErr;
  trackSeed = seed;
  clearing = nowCleared;
  return error;
}

OSErr TrackState::refreshSamples() {
  // After a change of handler the word is blank again, which leads to a new cache from the new
  // handler.
  const ComponentResult result = samples == Word() ? MediaNewMediaStateCache(handler, 1, &samples)
                                                   : MediaRefreshMediaStateCache(handler, samples);
  samplesAreValid = result == noErr;
  return static_cast<OSErr>(result);
}

OSErr TrackState::refreshEdits() {
  editsAreValid = false;
  edits.clear();
  // The room is reserved where running out of memory can be caught, so the loop below adds its
  // edits without allocating.
  const OSErr error = withoutExceptions([&]() -> OSErr {
    // The thread analysis looks at a lambda by itself, so it has to be told here that the mutex is
    // held.
    mutex.isHeld();
    edits.reserve(static_cast<std::size_t>((*track)->edits.count));
    return noErr;
  });
  if (error != noErr) return error;
  for (std::int32_t i = 1; i <= (*track)->edits.count; ++i) edits.push_back(playedEdit(track, i));
  editsAreValid = true;
  return noErr;
}

// The media time that plays at a time of the movie, or -1.
TimeValue64 TrackState::mediaTimeAt(TimeValue64 time) const {
  // The end of the active segment does not belong to it: from 100 to 200, 199 plays and 200 does
  // not. A negative start means that no segment limits the time.
  const bool canPlay = segment.start >= 0 ? time >= segment.start && time < segment.end : time >= 0;
  // An empty list must stop here, as the step back by one below needs an edit to land on. With
  // edits starting at 0, 600 and 900, time 600 finds the one at 900 and steps back to the one at
  // 600.
  if (!canPlay || time >= trackDuration || edits.empty()) return -1;
  // The media may have grown, or have got another scale, since the edits were copied.
  PlayedEdit edit = *(std::upper_bound(edits.begin(), edits.end(), time,
                                       [](TimeValue64 t, const PlayedEdit& next) { return t < next.start; }) -
                      1);
  edit.mediaEnd = mediaDisplayEnd;
  edit.movieScale = movieTimeScale;
  edit.mediaScale = mediaTimeScale;
  // The :: calls the function for a single edit; without it the member of the same name would be
  // found.
  return ::mediaTimeAt(edit, time);
}

}  // namespace

struct OpaqueKMTrackStateCache : MRObject {
  TrackState* state;
};

namespace {

// Deleting a null pointer is allowed, which matters when creation could not make the state.
void finalize(void* cache) { delete static_cast<KMTrackStateCache>(cache)->state; }

MRStringRef copyFormattingDescription(MRTypeRef object, MRDictionaryRef) {
  const TrackState& state = *static_cast<const OpaqueKMTrackStateCache*>(object)->state;
  return MRStringCreateWithFormat(
      nullptr, nullptr, MRLiteral("[KMTrackStateCache: track: %p, operations: 0x%lx]"),
      static_cast<void*>(state.track), static_cast<unsigned long>(state.operations));
}

MRStringRef copyDebugDescription(MRTypeRef object) {
  const auto* cache = static_cast<const OpaqueKMTrackStateCache*>(object);
  return MRStringCreateWithFormat(
      nullptr, nullptr, MRLiteral("<KMTrackStateCache %p [%p]>{track: %p, operations: 0x%lx}"), object,
      static_cast<const void*>(cache->allocator), static_cast<void*>(cache->state->track),
      static_cast<unsigned long>(cache->state->operations));
}

constexpr MRRuntimeClass trackStateCacheClass{.name = "KMTrackStateCache",
                                              .finalize = finalize,
                                              .copyFormattingDescription = copyFormattingDescription,
                                              .copyDebugDescription = copyDebugDescription};

// Asks the media handler's cache for a sample or its time; either address may be NULL.
OSErr findSample(KMTrackStateCache cache, std::int64_t displayTime, std::int32_t* sampleNum,
                 std::int32_t* sampleTime, std::int64_t* result) {
  if (!cache || !result) return paramErr;
  TrackState& state = *cache->state;
  if (!(state.operations & trackStateFindsSamples)) return trackStateNotRequested;
  const Lock hold(state.mutex);
  if (!state.samplesAreValid) return trackStateNotValid;
  // The time goes in by address, so the handler may change it, and the result is worked out from
  // the changed value.
  const auto error = static_cast<OSErr>(MediaMediaStateCacheMediaTimeToSampleNum(
      state.handler, state.samples, &displayTime, sampleNum, sampleTime, nullptr));
  // The lower halves are subtracted unsigned, so the difference is right across a wrap: for time
  // 0x100000010 and lower bits 0xFFFFFFF0 it is 0x20, and the sample time becomes 0xFFFFFFF0 in 64
  // bits.
  if (error != noErr) return error;
  // Handlers tell the lower 32 bits of a time, which is not behind the one that was asked for.
  const auto since =
      static_cast<std::uint32_t>(displayTime) - static_cast<std::uint32_t>(sampleTime ? *sampleTime : 0);
  *result = sampleNum ? *sampleNum : displayTime - since;
  return noErr;
}

}  // namespace

MRTypeID KMTrackStateCacheGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&trackStateCacheClass);
  return type;
}

OSErr KMTrackStateCacheCreate(MRAllocatorRef allocator, Track track, std::uint32_t operations,
                              KMTrackStateCache* cache) {
  constexpr std::uint32_t all = trackStateMapsTrackTimes | trackStateFindsSamples;
  if (!cache || !track || operations & ~all) return paramErr;
  *cache = createInstance<OpaqueKMTrackStateCache>(allocator, KMTrackStateCacheGetTypeID());
  if (!*cache) return memFullErr;
  // The state is attached to the object before the refresh can fail, so that the release below
  // frees it through finalize.
  TrackState* state = (*cache)->state = new (std::nothrow) TrackState(track, operations);
  const OSErr error = state ? KMTrackStateCacheRefresh(*cache) : OSErr{memFullErr};
  if (error == noErr) return noErr;
  KMTrackStateCacheRelease(*cache);
  *cache = nullptr;
  return error;
}

KMTrackStateCache KMTrackStateCacheRetain(KMTrackStateCache cache) { return MRRetain(cache); }
void KMTrackStateCacheRelease(KMTrackStateCache cache) { MRRelease(cache); }

OSErr KMTrackStateCacheRefresh(KMTrackStateCache cache) {
  if (!cache) return paramErr;
  TrackState& state = *cache->state;
  const Lock hold(state.mutex);
  return state.refresh();
}

OSErr KMTrackStateTrackTimeToMediaDisplayTime(KMTrackStateCache cache, const TimeRecord* trackTime,
                                              std::int64_t* mediaTime) {
  if (!cache || !mediaTime) return paramErr;
  const TrackState& state = *cache->state;
  if (!(state.operations & trackStateMapsTrackTimes)) return trackStateNotRequested;
  const Lock hold(state.mutex);
  if (!state.editsAreValid) return trackStateNotValid;
  TimeRecord time{};
  if (trackTime) {
    time = *trackTime;
    ConvertTimeScale_priv(&time, state.movieTimeScale);
  } else {
    GetTimeBaseTime_priv(state.timeBase, state.movieTimeScale, &time);
    // At its end the movie still shows what comes last.
    if (static_cast<TimeValue>(time.value) == state.movieDuration) --time.value;
  }
  *mediaTime = state.mediaTimeAt(time.value);
  // A time at which nothing plays is no error; the caller has to look for -1.
  return noErr;
}

OSErr KMTrackStateMediaDisplayTimeToSampleNum(KMTrackStateCache cache, std::int64_t displayTime,
                                              std::int64_t* sampleNum) {
  std::int32_t number = 0;
  return findSample(cache, displayTime, &number, nullptr, sampleNum);
}

OSErr KMTrackStateMediaDisplayTimeToSampleTime(KMTrackStateCache cache, std::int64_t displayTime,
                                               std::int64_t* sampleTime) {
  std::int32_t time = 0;
  return findSample(cache, displayTime, nullptr, &time, sampleTime);
}
