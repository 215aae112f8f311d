// Snapshots of what tracks and movies play, for undoing.
//
// A snapshot holds a reference to each of its tracks, so that one that is removed from its movie can come
// back. Tracks cannot outlive their movie: it takes them back from all snapshots when it goes.
#include <algorithm>
#include <map>
#include <memory>
#include <numeric>
#include <vector>

#include "editing/alternates.h"
#include "editing/coming_media.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/track_pairs.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/kept.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/activation.h"
#include "movie/coverage.h"
#include "movie/edits.h"
#include "movie/in_use.h"
#include "movie/layers.h"
#include "movie/movie.h"
#include "movie/movie_settings.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/settings.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"

namespace {

struct TrackSnapshot {
  Track track;
  bool isEnabled;
  std::uint16_t switchedOff;  // trackWasSwitchedOff, if it was
  TimeValue duration;
  TimeScale mediaScale;  // 0 without media
  Edits edits, behind;   // see ComingMedia
  SettingsBefore<Track> settings;
  bool comesBack = false;  // its movie has lost it since
};

struct EditState : RetiredLate {
  explicit EditState(Movie owner) : movie(owner), timeScale((*owner)->timeScale), settings(owner) {}

  Movie movie;  // NULL when it is gone
  TimeScale timeScale;
  SettingsBefore<Movie> settings;
  std::vector<TrackSnapshot> tracks;
  bool isOfTrack = false;
};

// Clients may keep a reference too long, so none is followed that is not in here.
Mutex statesMutex;
std::map<const void*, std::unique_ptr<EditState>>& states() REQUIRES(statesMutex) {
  static Lasting<std::map<const void*, std::unique_ptr<EditState>>> all;
  return *all;
}

TimeScale mediaScaleOf(Track track) { return (*track)->media ? (*(*track)->media)->timeScale : 0; }

TrackSnapshot snapshotOf(Track track) {
  const TrackEditEntry* const edits = trackEdits(track);
  const ComingMedia* const coming = (*track)->edits.coming;
  return {track,
          ((*track)->versionFlags & trackEnabled) != 0,
          static_cast<std::uint16_t>((*track)->stateFlags & trackWasSwitchedOff),
          (*track)->duration,
          mediaScaleOf(track),
          {edits, edits + (*track)->edits.count},
          coming ? coming->behind : Edits{},
          SettingsBefore(track)};
}

// From here on the tracks stay. A state for which there was no memory holds none.
EditState* keep(std::unique_ptr<EditState> state) {
  const Lock lock(statesMutex);
  EditState* const address = state.get();
  states()[address] = std::move(state);
  for (const TrackSnapshot& snapshot : address->tracks) ++(*snapshot.track)->refCount;
  return address;
}

EditState* find(const void* state) {
  const Lock lock(statesMutex);
  const auto found = states().find(state);
  return found == states().end() ? nullptr : found->second.get();
}
// A state of the other kind may lie where the one that is asked for was.
EditState* find(const void* reference, bool isOfTrack) {
  EditState* const state = find(reference);
  return state && state->isOfTrack == isOfTrack ? state : nullptr;
}

void letGoOfTracks(EditState& state) {
  std::vector<TrackSnapshot> tracks;
  {
    const Lock lock(statesMutex);  // a movie that ends on another thread looks whose states these are
    state.movie = nullptr;
    tracks.swap(state.tracks);
  }
  for (const TrackSnapshot& snapshot : tracks) InternalDisposeTrack_priv(snapshot.track);
}

OSErr dispose(const void* reference) {
  EditState* const state = find(reference);
  if (!state) return recorded(noSuchEditState);
  const bool isStale = !state->movie;
  letGoOfTracks(*state);
  {
    const Lock lock(statesMutex);
    states().erase(reference);
  }
  return isStale ? recorded(staleEditState) : OSErr{noErr};
}

OSErr makeRoom(const TrackSnapshot& snapshot) {
  return addSplitSpace_priv(
      snapshot.track, static_cast<std::int32_t>(snapshot.edits.size()) - (*snapshot.track)->edits.count);
}

// Undoing takes back an edit, and not what has come since.
OSErr prepare(TrackSnapshot& snapshot) {
  // It was off then because its clips were missing.
  if (snapshot.switchedOff && !((*snapshot.track)->stateFlags & trackIsUnresolved) &&
      !hasAlternates(snapshot.track)) {
    snapshot.isEnabled = true;
    snapshot.switchedOff = 0;
  }
  if ((*snapshot.track)->edits.coming) {
    playWhatHasCome(snapshot.track, &snapshot.edits, &snapshot.behind);
    TimeValue64 duration = 0;
    for (const TrackEditEntry& edit : snapshot.edits) duration += edit.trackDuration;
    if (duration > INT32_MAX) return badDuration;
    snapshot.duration = static_cast<TimeValue>(duration);
  }
  return makeRoom(snapshot);
}

OSErr restore(TrackSnapshot& snapshot) {
  const Track track = snapshot.track;
  snapshot.settings.restore(track);
  // A client who has heard of undoing may have edited the track, and the room is gone.
  if (const OSErr error = makeRoom(snapshot)) return error;
  std::copy(snapshot.edits.begin(), snapshot.edits.end(), trackEdits(track));
  (*track)->edits.count = static_cast<std::int32_t>(snapshot.edits.size());
  (*track)->duration = snapshot.duration;
  if (ComingMedia* const coming = (*track)->edits.coming) coming->behind.swap(snapshot.behind);
  dropError("the edits are made, whatever the media says of them",
            editedTrackSegment_priv(track, 0, snapshot.duration));
  trimEditList_priv(track);
  TrackMatrixChanged_priv(track);
  return noErr;
}

// A track that comes back has not heard what became of the movie. Its rate and sound come when it is enabled.
void catchUp(Track track) {
  const Movie movie = (*track)->movie;
  drawingPlaceChanged(track);
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (handler) MediaMovieTimeScaleChanged(handler, (*movie)->timeScale);
}

// The snapshot in the time scales that the movie and its media have now.
OSErr convertToMovie(EditState* state) {
  for (TrackSnapshot& snapshot : state->tracks) {
    const TimeScale mediaScale = mediaScaleOf(snapshot.track);
    if (snapshot.mediaScale != mediaScale && snapshot.mediaScale != 0 && mediaScale != 0)
      convertRates(snapshot.edits, snapshot.mediaScale, mediaScale);
  }
  const TimeScale old = state->timeScale, scale = (*state->movie)->timeScale;
  if (scale == old) return noErr;
  const auto convert = [&](TimeValue time) { return limitedTimeValue(convertedToScale(time, old, scale)); };
  for (TrackSnapshot& snapshot : state->tracks) {
    const TimeValue64 duration = durationInScale(snapshot.duration, old, scale);
    if (duration > INT32_MAX) return badDuration;
    snapshot.duration = static_cast<TimeValue>(duration);
    const std::size_t room = snapshot.edits.size();
    snapshot.edits.insert(snapshot.edits.begin(), room, {});
    snapshot.edits.resize(
        static_cast<std::size_t>(convertEdits(snapshot.edits, room, old, scale, snapshot.track)));
    convertPlacesBehind(&snapshot.behind, old, scale);
    snapshot.settings.convertTimes(convert);
  }
  state->settings.convertTimes(convert);
  return noErr;
}

bool holds(const EditState& state, Track track) {
  return std::any_of(state.tracks.begin(), state.tracks.end(),
                     [&](const TrackSnapshot& snapshot) { return snapshot.track == track; });
}

// The tracks that the movie gets, for which there is room then. Those that an importer has made since stay.
OSErr findTracks(const EditState& state, std::vector<Track>* all) {
  std::transform(state.tracks.begin(), state.tracks.end(), std::back_inserter(*all),
                 [](const TrackSnapshot& snapshot) { return snapshot.track; });
  const MovieType& movie = **state.movie;
  std::copy_if(movie.tracks, movie.tracks + movie.trackCount, std::back_inserter(*all),
               [&](Track track) { return !holds(state, track) && (*track)->edits.coming; });
  return makeRoomForTracks(state.movie, all->size());
}

// Clients who hear of undoing may dispose of the state, and of tracks that only that has kept.
class TracksStay {
 public:
  explicit TracksStay(const EditState& state) : state_(state) {
    for (const TrackSnapshot& snapshot : state_.tracks) ++(*snapshot.track)->refCount;
  }
  ~TracksStay() {
    for (const TrackSnapshot& snapshot : state_.tracks) InternalDisposeTrack_priv(snapshot.track);
  }
  TracksStay(const TracksStay&) = delete;
  TracksStay& operator=(const TracksStay&) = delete;

 private:
  const EditState& state_;
};

// More than a state takes: its copy, and lists of edits that have to grow.
constexpr Size roomForSettings = 8192;
Size roomToUndo(Track track) {
  return roomForSettings + 2 * Size{(*track)->edits.count} * static_cast<Size>(sizeof(TrackEditEntry));
}
Size roomToUndo(Movie movie) {
  return std::accumulate((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount, roomForSettings,
                         [](Size room, Track track) { return room + roomToUndo(track); });
}

}  // namespace

// --- Tracks

TrackEditState NewTrackEditState_priv(Track track) {
  if (!isValid(track)) return nullptr;
  auto state = std::make_unique<EditState>((*track)->movie);
  state->tracks.push_back(snapshotOf(track));
  state->isOfTrack = true;
  return reinterpret_cast<TrackEditState>(keep(std::move(state)));
}

OSErr UseTrackEditState_priv(Track track, TrackEditState reference) {
  if (!isValid(track)) return invalidTrack;
  const EditState* const found = find(reference, true);
  if (!found) return recorded(noSuchEditState);
  if (!found->movie) return recorded(staleEditState);
  EditState state = *found;
  TrackSnapshot& snapshot = state.tracks.front();
  if (snapshot.track != track) return recorded(otherEditState);
  const TracksStay stay(state);
  if (FindTrackIndex_priv(track) == 0) return recorded(staleEditState);
  OSErr error = convertToMovie(&state);
  if (error == noErr) error = prepare(snapshot);
  if (error == noErr) error = restore(snapshot);
  if (error != noErr) return recorded(error);
  MovieLayeringChanged_priv(state.movie);
  if (const ComponentInstance handler = GetTrackMediaComponent_priv(track)) {
    MediaRateChanged(handler, (*state.movie)->effectiveRate);
  }
  keepTimesAfterTrackEdit(state.movie);
  snapshot.settings.tellListeners(track);
  return noErr;
}

OSErr DisposeTrackEditState_priv(TrackEditState state) { return dispose(state); }

// --- Movies

MovieEditState NewMovieEditState_priv(Movie movie) {
  if (!isValid(movie)) return nullptr;
  MovieType& record = **movie;
  record.currentTime = GetMovieTime_priv(movie, nullptr);  // playing does not note it there
  auto state = std::make_unique<EditState>(movie);
  std::transform(record.tracks, record.tracks + record.trackCount, std::back_inserter(state->tracks),
                 snapshotOf);
  return reinterpret_cast<MovieEditState>(keep(std::move(state)));
}

// To where it was. One that follows another movie stays in step with it.
static void goBack(Movie movie) {
  const TimeValue time = (*movie)->currentTime;
  const bool isFree = !GetTimeBaseMasterTimeBase_priv((*movie)->timeBase);
  if (isFree && GetMovieTime_priv(movie, nullptr) != time) SetMovieTimeValue_priv(movie, time);
}

OSErr UseMovieEditState_priv(Movie movie, MovieEditState reference) {
  if (!isValid(movie)) return invalidMovie;
  const EditState* const found = find(reference, false);
  if (!found) return recorded(noSuchEditState);
  if (!found->movie) return recorded(staleEditState);
  if (found->movie != movie) return recorded(otherEditState);
  EditState state = *found;
  const TracksStay stay(state);
  if (const OSErr error = convertToMovie(&state)) return recorded(error);
  for (TrackSnapshot& snapshot : state.tracks) {
    if (const OSErr error = prepare(snapshot)) return recorded(error);
  }

  const MovieSegment active = (*movie)->activeSegment;
  std::vector<Track> all;
  if (const OSErr error = findTracks(state, &all)) return recorded(error);
  dropError("it has none", editTracksOf(movie, [&](Track track) {
              if (std::find(all.begin(), all.end(), track) == all.end()) DisposeMovieTrack_priv(track);
              return OSErr{noErr};
            }));
  // Clients have heard of that, and hear of the rest. In between the movie gets all its tracks at once.
  std::erase_if(all, [&](Track track) {
    return !holds(state, track) && (!isTrack(track) || FindTrackIndex_priv(track) == 0);
  });
  for (TrackSnapshot& snapshot : state.tracks) {
    snapshot.comesBack = FindTrackIndex_priv(snapshot.track) == 0;
    if (snapshot.comesBack) ++(*snapshot.track)->refCount;
  }
  std::copy(all.begin(), all.end(), (*movie)->tracks);
  (*movie)->trackCount = static_cast<std::int32_t>(all.size());
  for (const TrackSnapshot& snapshot : state.tracks) {
    if (snapshot.comesBack) catchUp(snapshot.track);
  }
  OSErr error = noErr;
  for (TrackSnapshot& snapshot : state.tracks) {
    const OSErr ofTrack = restore(snapshot);
    if (error == noErr) error = ofTrack;
    SetTrackEnabled_priv(snapshot.track, snapshot.isEnabled);
  }
  for (const TrackSnapshot& snapshot : state.tracks) {
    std::uint16_t& flags = (*snapshot.track)->stateFlags;
    flags = static_cast<std::uint16_t>((flags & ~trackWasSwitchedOff) | snapshot.switchedOff);
  }
  state.settings.restore(movie);
  AdjustMovieDuration_priv(movie);
  // The movie may have been shorter in between.
  if (active.start >= 0 && active.start < (*movie)->duration) {
    SetMovieActiveSegment_priv(movie, active.start, active.end - active.start);
  }
  MovieLayeringChanged_priv(movie);
  PrivateUpdateMovieAlternates_priv(movie);
  noteReferencesChanged(movie);
  goBack(movie);
  for (const TrackSnapshot& snapshot : state.tracks) snapshot.settings.tellListeners(snapshot.track);
  state.settings.tellListeners(movie);
  return error == noErr ? error : recorded(error);
}

OSErr DisposeMovieEditState_priv(MovieEditState state) { return dispose(state); }

// Takes the edit back by a state of the movie, or of the one track that it changes.
template <typename State, typename Owner>
static OSErr editOrUndo(Owner owner, Size room, State (*take)(Owner), OSErr (*use)(Owner, State),
                        OSErr (*dispose)(State), const std::function<OSErr()>& edit) {
  MoviesErrorScope steps;
  State before = nullptr;
  OwnedHandle reserve;  // undoing needs memory too, and most edits fail for want of it
  OSErr error = withoutExceptions([&]() -> OSErr {
    before = take(owner);
    OSErr missing = noErr;
    reserve.reset(QRMemNewHandle(room, &missing));
    return missing;
  });
  if (error == noErr) {
    error = withoutExceptions(edit);
    reserve.reset();
    if (error != noErr) withoutExceptions([&] { return use(owner, before); });
  }
  if (before) dropError("it was just made", dispose(before));
  steps.forget();
  return recorded(error);
}

OSErr editAsWhole(Movie movie, const std::function<OSErr()>& edit) {
  const MovieInUse inUse(movie);
  return editOrUndo(movie, roomToUndo(movie), NewMovieEditState_priv, UseMovieEditState_priv,
                    DisposeMovieEditState_priv, edit);
}

OSErr editAsWhole(Track track, const std::function<OSErr()>& edit) {
  const MovieInUse inUse((*track)->movie);
  return editOrUndo(track, roomToUndo(track), NewTrackEditState_priv, UseTrackEditState_priv,
                    DisposeTrackEditState_priv, edit);
}

void forgetEditStates(Movie movie) {
  const auto next = [&]() -> EditState* {
    const Lock lock(statesMutex);
    const auto found =
        std::ranges::find_if(states(), [&](const auto& each) { return each.second->movie == movie; });
    return found == states().end() ? nullptr : found->second.get();
  };
  while (EditState* const state = next()) letGoOfTracks(*state);
}
