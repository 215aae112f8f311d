// Inserting a segment of one movie into another, or into itself.
//
// Each track of the source goes on in a track of the destination that is like it, where there is one, and
// else in a new one. Groups of alternates stay together, and tracks that refer to others refer to their
// counterparts.
#include <algorithm>
#include <deque>
#include <vector>

#include "editing/alternates.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/progress.h"
#include "host/memory.h"
#include "movie/apertures.h"
#include "movie/data_size.h"
#include "movie/edits.h"
#include "movie/layers.h"
#include "movie/load_state.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

std::vector<Track> tracksOf(Movie movie) {
  return {(*movie)->tracks, (*movie)->tracks + (*movie)->trackCount};
}

// Calls `action(type, index)` for each reference of a track, as long as it answers true.
template <typename Action>
bool forEachReference(Track track, Action action) {
  for (OSType type = 0; (type = GetNextTrackReferenceType_priv(track, type)) != 0;) {
    const std::int32_t count = GetTrackReferenceCount_priv(track, type);
    for (std::int32_t index = 1; index <= count; ++index) {
      if (!action(type, index)) return false;
    }
  }
  return true;
}

bool hasReferences(Track track) {
  return !forEachReference(track, [](OSType, std::int32_t) { return false; });
}

bool refersTo(Track track, Track other) {
  return !forEachReference(track, [&](OSType type, std::int32_t index) {
    return GetTrackReference_priv(track, type, index) != other;
  });
}

bool isReferredTo(Track track) {
  const std::vector<Track> all = tracksOf((*track)->movie);
  return std::any_of(all.begin(), all.end(),
                     [&](Track other) { return other != track && refersTo(other, track); });
}

// Whether a track can go on with what another one plays. Files have 32 bits for the times of its media.
bool canTake(Track track, Track source) {
  if (!CompareTracks_priv(source, track)) return false;
  const MediaType &there = **(*track)->media, &more = **(*source)->media;
  return there.displayEndTime + convertedToScale(more.displayEndTime, more.timeScale, there.timeScale) <
         UINT32_MAX;
}

bool hasPictures(Track track) { return (*track)->width > 0 && (*track)->height > 0; }

// Of two tracks of a movie.
bool liesBehind(Track track, Track other) {
  if ((*track)->layer != (*other)->layer) return (*track)->layer > (*other)->layer;
  const std::vector<Track> all = tracksOf((*track)->movie);
  return std::find(all.begin(), all.end(), track) < std::find(all.begin(), all.end(), other);
}

class MovieInsertion {
 public:
  MovieInsertion(Movie from, Movie to, TimeValue start, TimeValue duration, TimeValue time,
                 bool copiesSettings)
      : from_(from),
        to_(to),
        start_(start),
        duration_(duration),
        time_(time),
        copiesSettings_(copiesSettings),
        sources_(tracksOf(from)),
        candidates_(tracksOf(to)) {
    for (Track track : candidates_) notices_.emplace_back(track);
  }

  OSErr run();
  // Each track becomes a new one, in front of those that are there, and lasts as long as the selection.
  OSErr addAll(TimeValue selectionDuration);

 private:
  struct Pair {
    Track source, destination;
    bool referencesAgree;
  };

  OSErr insertAlternates();
  OSErr insertWithReferences();
  OSErr insertOthers();
  OSErr rebuildReferences() const;
  OSErr moveOthersOn() const;
  void keepTrackIDs() const;

  OSErr insert(Track source, Track destination, bool referencesAgree = false);
  OSErr insertIntoNewTrack(Track source, std::int16_t alternateGroup = 0);
  OSErr insertReferred(Track source, Track destination);
  OSErr insertWithReferred(Track source, Track destination);

  std::vector<Track> matchGroup(const std::vector<Track>& sources, std::int16_t group) const;
  bool referencesMatch(Track source, Track destination) const;
  Track partnerOf(Track source) const;
  bool keepsOrder(Track source, Track destination) const;
  bool isPaired(Track destination) const;

  Movie from_, to_;
  TimeValue start_, duration_, time_;
  bool copiesSettings_;
  std::vector<Track> sources_, candidates_;
  std::vector<Pair> pairs_;  // in the order in which they were placed
  std::deque<DeferredEditNotice> notices_;
};

Track MovieInsertion::partnerOf(Track source) const {
  const auto found =
      std::find_if(pairs_.begin(), pairs_.end(), [&](const Pair& pair) { return pair.source == source; });
  return found == pairs_.end() ? nullptr : found->destination;
}

bool MovieInsertion::isPaired(Track destination) const {
  return std::any_of(pairs_.begin(), pairs_.end(),
                     [&](const Pair& pair) { return pair.destination == destination; });
}

OSErr MovieInsertion::insert(Track source, Track destination, bool referencesAgree) {
  pairs_.push_back({source, destination, referencesAgree});
  return PrivateInsertTrackSegment_priv(source, destination, start_, duration_, time_);
}

OSErr MovieInsertion::insertIntoNewTrack(Track source, std::int16_t alternateGroup) {
  Track track = nullptr;
  if (const OSErr error = AddEmptyTrackToMovie_priv(source, to_, nullptr, 0, &track)) return error;
  notices_.emplace_back(track);
  const OSErr error = insert(source, track);
  if (copiesSettings_) {
    (*track)->creationTime = (*source)->creationTime;
    (*track)->trackID = (*source)->trackID;
  }
  (*track)->alternateGroup = alternateGroup;
  (*track)->layer = (*source)->layer;
  MovieLayeringChanged_priv(to_);
  return error;
}

// --- Groups of alternates

// The tracks of a group of the destination that the sources can go on in, one for each; none when they do not
// all fit.
std::vector<Track> MovieInsertion::matchGroup(const std::vector<Track>& sources, std::int16_t group) const {
  std::vector<Track> free = tracksOfGroup(to_, group), matched;
  if (free.size() != sources.size() ||
      std::any_of(free.begin(), free.end(), [&](Track track) { return isPaired(track); })) {
    return {};
  }
  for (Track source : sources) {
    const auto found = std::find_if(free.begin(), free.end(), [&](Track track) {
      return canTake(track, source) &&
             (referencesMatch(source, track) || (!hasReferences(source) && !hasReferences(track)));
    });
    if (found == free.end()) return {};
    matched.push_back(*found);
    free.erase(found);
  }
  return matched;
}

OSErr MovieInsertion::insertAlternates() {
  const std::set<std::int16_t> present = alternateGroupsOf(to_);
  for (const std::int16_t group : alternateGroupsOf(from_)) {
    const std::vector<Track> sources = tracksOfGroup(from_, group);
    std::vector<Track> matched;
    for (auto there = present.begin(); there != present.end() && matched.empty(); ++there) {
      matched = matchGroup(sources, *there);
    }
    const std::int16_t newGroup = matched.empty() ? MakeUniqueAlternateID_priv(to_) : std::int16_t{0};
    for (std::size_t i = 0; i < sources.size(); ++i) {
      const OSErr error = matched.empty() ? insertIntoNewTrack(sources[i], newGroup)
                                          : insertWithReferred(sources[i], matched[i]);
      if (error != noErr) return error;
    }
  }
  return noErr;
}

// --- Tracks that refer to others

// Whether what both refer to is alike, or goes together already.
bool MovieInsertion::referencesMatch(Track source, Track destination) const {
  if (!hasReferences(source) || !hasReferences(destination)) return false;
  return forEachReference(source, [&](OSType type, std::int32_t index) {
    if (GetTrackReferenceCount_priv(source, type) != GetTrackReferenceCount_priv(destination, type)) {
      return false;
    }
    const Track referred = GetTrackReference_priv(source, type, index);
    const Track there = GetTrackReference_priv(destination, type, index);
    if (!referred || !there) return referred == there;
    if (!isPaired(there)) return !partnerOf(referred) && canTake(there, referred);
    const Track partner = partnerOf(referred);
    return partner ? partner == there : !isReferredTo(source);
  });
}

// Also what those refer to in turn.
OSErr MovieInsertion::insertReferred(Track source, Track destination) {
  OSErr error = noErr;
  forEachReference(source, [&](OSType type, std::int32_t index) {
    const Track referred = GetTrackReference_priv(source, type, index);
    const Track there = GetTrackReference_priv(destination, type, index);
    if (!referred || !there || partnerOf(referred) || isPaired(there)) return true;
    error = insert(referred, there, true);
    if (error == noErr && referencesMatch(referred, there)) error = insertReferred(referred, there);
    return error == noErr;
  });
  return error;
}

OSErr MovieInsertion::insertWithReferred(Track source, Track destination) {
  const bool agrees = referencesMatch(source, destination);
  const OSErr error = insert(source, destination, agrees);
  return error == noErr && agrees ? insertReferred(source, destination) : error;
}

OSErr MovieInsertion::insertWithReferences() {
  for (Track source : sources_) {
    if (partnerOf(source) || !hasReferences(source)) continue;
    const auto found = std::find_if(candidates_.begin(), candidates_.end(), [&](Track track) {
      return !isPaired(track) && canTake(track, source) && referencesMatch(source, track);
    });
    if (found == candidates_.end()) continue;
    if (const OSErr error = insertWithReferred(source, *found)) return error;
  }
  return noErr;
}

// Lets the new tracks refer to each other as those of the source do.
OSErr MovieInsertion::rebuildReferences() const {
  OSErr error = noErr;
  for (const Pair& pair : pairs_) {
    if (pair.referencesAgree) continue;
    forEachReference(pair.source, [&](OSType type, std::int32_t index) {
      const Track referred = GetTrackReference_priv(pair.source, type, index);
      const Track partner = referred ? partnerOf(referred) : nullptr;
      error = SetTrackReference_priv(pair.destination, partner, type, index);
      return error == noErr;
    });
    if (error != noErr) return error;
  }
  return noErr;
}

// --- All the others

// Whether the source's other pictures stay behind and in front of this one when it goes on in that track.
// Those that have no place yet may get new tracks, which lie in front of all others of their layer.
bool MovieInsertion::keepsOrder(Track source, Track destination) const {
  return !hasPictures(source) || std::all_of(sources_.begin(), sources_.end(), [&](Track other) {
    if (other == source || !hasPictures(other)) return true;
    // Alternates go first, so within a layer they may lie elsewhere than in the source.
    if ((*other)->alternateGroup && (*other)->layer == (*source)->layer) return true;
    const Track partner = partnerOf(other);
    return liesBehind(source, other) ==
           (partner ? liesBehind(destination, partner) : (*destination)->layer >= (*other)->layer);
  });
}

OSErr MovieInsertion::insertOthers() {
  const auto standsAlone = [](Track track) { return !hasReferences(track) && !isReferredTo(track); };
  for (Track source : sources_) {
    if (partnerOf(source)) continue;
    const auto found = std::find_if(candidates_.begin(), candidates_.end(), [&](Track track) {
      return !isPaired(track) && standsAlone(source) && standsAlone(track) && canTake(track, source) &&
             keepsOrder(source, track);
    });
    const OSErr error = found == candidates_.end() ? insertIntoNewTrack(source) : insert(source, *found);
    if (error != noErr) return error;
  }
  return noErr;
}

// What got nothing waits, so that all tracks stay in step.
OSErr MovieInsertion::moveOthersOn() const {
  const TimeValue duration = MovieTimeScaleToMovieTimeScale_priv(from_, to_, duration_);
  for (Track track : candidates_) {
    if (isPaired(track) || duration == 0) continue;
    if (const OSErr error = InsertEmptyTrackSegment_priv(track, time_, duration)) return error;
  }
  return noErr;
}

// For a client that has asked which track went where.
void MovieInsertion::keepTrackIDs() const {
  MovieInformation& info = (*to_)->info;
  if (!info.insertLogEnabled) return;
  std::vector<std::int32_t> log;
  for (const Pair& pair : pairs_) {
    log.push_back((*pair.source)->trackID);
    log.push_back((*pair.destination)->trackID);
  }
  Handle handle = nullptr;
  if (QRMemPtrToHand(log.data(), &handle, static_cast<Size>(log.size() * sizeof log[0])) != noErr) return;
  const OwnedHandle old(std::exchange(info.insertLog, handle));
  info.insertLogCount = static_cast<std::uint32_t>(pairs_.size());
}

OSErr MovieInsertion::run() {
  if (from_ == to_) {
    for (auto track = candidates_.rbegin(); track != candidates_.rend(); ++track) {
      if (const OSErr error = PrivateInsertTrackSegment_priv(*track, *track, start_, duration_, time_)) {
        return error;
      }
    }
    return noErr;
  }
  movieVisualContextBeginDelayRecalc(to_, true);
  OSErr error = insertAlternates();
  if (error == noErr) error = insertWithReferences();
  if (error == noErr) error = insertOthers();
  if (error == noErr) error = rebuildReferences();
  keepTrackIDs();
  if (error == noErr) error = moveOthersOn();
  if (error == noErr && copiesSettings_) {
    (*to_)->nextTrackID = (*from_)->nextTrackID;
    (*to_)->space.apertureMode = (*from_)->space.apertureMode;
  }
  movieVisualContextEndDelayRecalc(to_);
  PrivateUpdateMovieAlternates_priv(to_);
  return error;
}

OSErr MovieInsertion::addAll(TimeValue selectionDuration) {
  const OwnedHandle layers(reinterpret_cast<Handle>(MakeTrackLayerMap_priv(from_, to_)));
  for (Track source : sources_) {
    if (const OSErr error = insertIntoNewTrack(source)) return error;
    const Track track = pairs_.back().destination;
    const auto map = reinterpret_cast<TrackLayerMapHandle>(Handle{layers});
    SetTrackLayer_priv(track, MapTrackLayer_priv(map, (*source)->layer));
    if (selectionDuration == 0) continue;
    const TimeValue added = (*track)->duration - time_;
    if (added > 0) {
      if (const OSErr error = ScaleTrackSegment_priv(track, time_, added, selectionDuration)) return error;
    } else {
      pairs_.pop_back();
      notices_.pop_back();
      DisposeMovieTrack_priv(track);
    }
  }
  for (const std::int16_t group : alternateGroupsOf(from_)) {
    const std::int16_t newGroup = MakeUniqueAlternateID_priv(to_);
    for (Track source : tracksOfGroup(from_, group)) {
      if (Track track = partnerOf(source)) (*track)->alternateGroup = newGroup;
    }
  }
  return rebuildReferences();
}

}  // namespace

OSErr PrivateInsertMovieSegment_priv(Movie from, Movie to, TimeValue start, TimeValue duration,
                                     TimeValue time, bool copiesSettings) {
  if (start < 0 || time < 0) return recorded(noSampleAtTime);
  if (duration < 0) return recorded(badDuration);
  if (const OSErr error = finishImport(from, TimeValue64{start} + duration)) return recorded(error);
  return recorded(MovieInsertion(from, to, start, duration, time, copiesSettings).run());
}

OSErr InsertMovieSegment_priv(Movie from, Movie to, TimeValue start, TimeValue duration, TimeValue time) {
  if (!isValid(from) || !isValid(to)) return invalidMovie;
  const MovieInUse inUse(to);
  const ProgressRun progress(from, progressInsertMovieSegment, [&](std::int64_t* size) {
    GetMovieDataSize64_priv(from, start, duration, size);
  });
  return PrivateInsertMovieSegment_priv(from, to, start, duration, time, false);
}

OSErr AddMovieSelection_priv(Movie to, Movie from) {
  if (!isValid(to) || !isValid(from)) return invalidMovie;
  const TimeValue duration = (*from)->duration;
  const MovieInUse inUse(from);
  if (const OSErr error = finishImport(from, duration)) return recorded(error);
  const ProgressRun progress(to, progressAddMovieSelection,
                             [&](std::int64_t* size) { GetMovieDataSize64_priv(from, 0, duration, size); });
  const OSErr error =
      MovieInsertion(from, to, 0, duration, (*to)->selectionTime, false).addAll((*to)->selectionDuration);
  PrivateUpdateMovieAlternates_priv(to);
  if (!(*to)->alternates.autoOff) SelectMovieAlternates_priv(to);
  return recorded(error);
}
