// Inserting a segment of one movie into another, or into itself.
//
// Each track of the source goes on in a track of the destination that is like it, where there is one, and
// else in a new one. Groups of alternates stay together, and tracks that refer to others refer to their
// counterparts.
#include <algorithm>
#include <deque>
#include <map>
#include <vector>

#include "editing/alternates.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/progress.h"
#include "editing/track_pairs.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/memory.h"
#include "movie/apertures.h"
#include "movie/data_size.h"
#include "movie/dates.h"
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

// Places tracks one by one and, where the movies differ, notes each placing in `pairs_`.
// References, the log and the scaling are worked out from that list, so they must wait until the
// tracks are placed. It is not emptied at the start, so an object serves for one run() or
// addAll().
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
  // Each track becomes a new one, in front of those that are there. Together they last as long as the selection.
  OSErr addAll(TimeValue selectionDuration);

 private:
  OSErr rebuildReferences() const;
  OSErr moveOthersOn() const;
  OSErr fitAdded(TimeValue selectionDuration) const;
  void keepTrackIDs() const;

  OSErr insertAndConnect();
  OSErr insertAll();
  OSErr insert(const TrackPair& pair);
  OSErr insertIntoNewTrack(Track source, std::int16_t alternateGroup = 0);
  Track partnerOf(Track source) const;
  bool isPaired(Track destination) const;

  Movie from_, to_;
  TimeValue start_, duration_, time_;
  bool copiesSettings_;
  // Both lists are taken before the edit, so tracks made on the way are not among `candidates_`.
  std::vector<Track> sources_, candidates_;
  std::vector<TrackPair> pairs_;  // in the order in which they were placed
  // A deque, as adding or removing at its end leaves the other notices at their place in memory,
  // without moving or copying them.
  std::deque<DeferredEditNotice> notices_;
};

// NULL for a source that was not placed, or whose new track addAll() took away again.
Track MovieInsertion::partnerOf(Track source) const {
  const auto found = std::find_if(pairs_.begin(), pairs_.end(),
                                  [&](const TrackPair& pair) { return pair.source == source; });
  return found == pairs_.end() ? nullptr : found->destination;
}

bool MovieInsertion::isPaired(Track destination) const {
  return std::any_of(pairs_.begin(), pairs_.end(),
                     [&](const TrackPair& pair) { return pair.destination == destination; });
}

// The pair is noted before the insertion is tried, so one that fails is in the list too. start_
// and duration_ are in the source's time scale, time_ in the destination's.
OSErr MovieInsertion::insert(const TrackPair& pair) {
  pairs_.push_back(pair);
  return PrivateInsertTrackSegment_priv(pair.source, pair.destination, start_, duration_, time_);
}

// Adds one entry each to `notices_` and `pairs_`, which addAll() relies on when it takes them
// back. An error of the insertion is returned only at the end, so the track still gets its group
// and layer.
OSErr MovieInsertion::insertIntoNewTrack(Track source, std::int16_t alternateGroup) {
  Track track = nullptr;
  if (const OSErr error = AddEmptyTrackToMovie_priv(source, to_, nullptr, 0, &track)) return error;
  notices_.emplace_back(track);
  const OSErr error = insert({source, track, false});
  if (duration_ > 0 && (*track)->duration == 0) (*track)->stateFlags |= trackWasLeftOut;
  if (copiesSettings_) {
    (*track)->creationTime = (*source)->creationTime;
    if ((*source)->media && (*track)->media) keepCreationTime(**(*source)->media, **(*track)->media);
    (*track)->trackID = (*source)->trackID;
  }
  joinGroupLike(source, track, alternateGroup);
  SetTrackLayer_priv(track, (*source)->layer);
  return error;
}

OSErr MovieInsertion::insertAll() {
  std::map<std::int16_t, std::int16_t> newGroups;  // by those of the source
  for (const TrackPair& pair : pairTracks(from_, to_)) {
    std::int16_t group = (*pair.source)->alternateGroup;
    // Group 0 stays as it is. Another group gets a new number at its first new track, and the map
    // gives that number to the rest: with sources of groups 3, 0 and 3 and a new number 5, the
    // tracks join 5, 0 and 5.
    if (!pair.destination && group != 0) {
      const auto [known, isNew] = newGroups.try_emplace(group, 0);
      if (isNew) known->second = MakeUniqueAlternateID_priv(to_);
      group = known->second;
    }
    const OSErr error = pair.destination ? insert(pair) : insertIntoNewTrack(pair.source, group);
    if (error != noErr) return error;
  }
  return noErr;
}

// Lets the new tracks refer to each other as those of the source do.
OSErr MovieInsertion::rebuildReferences() const {
  OSErr error = noErr;
  for (const TrackPair& pair : pairs_) {
    if (pair.referencesAgree) continue;
    // `error` holds only the latest result, so a failure has to end the walk at once, or a later
    // success would hide it.
    forEachReference(pair.source, [&](OSType type, std::int32_t index) {
      const Track referred = GetTrackReference_priv(pair.source, type, index);
      // A referred track without a counterpart is passed on as NULL under the same type and index,
      // not left out.
      const Track partner = referred ? partnerOf(referred) : nullptr;
      error = SetTrackReference_priv(pair.destination, partner, type, index);
      return error == noErr;
    });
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
  // Two IDs for each pair, source first: 1 placed in 4 and 2 in 5 gives 1, 4, 2, 5, while
  // insertLogCount is 2, the number of pairs.
  for (const TrackPair& pair : pairs_) {
    log.push_back((*pair.source)->trackID);
    log.push_back((*pair.destination)->trackID);
  }
  Handle handle = nullptr;
  if (QRMemPtrToHand(log.data(), &handle, static_cast<Size>(log.size() * sizeof log[0])) != noErr) return;
  const OwnedHandle old(std::exchange(info.insertLog, handle));
  info.insertLogCount = static_cast<std::uint32_t>(pairs_.size());
}

OSErr MovieInsertion::insertAndConnect() {
  OSErr error = insertAll();
  if (error == noErr) error = rebuildReferences();
  // Even after an error, to tell what was placed until then. Where settings are copied,
  // insertIntoNewTrack() has already given the new tracks the IDs of the source, so the log has
  // the final ones.
  keepTrackIDs();
  if (error == noErr) error = moveOthersOn();
  if (error != noErr || !copiesSettings_) return error;
  (*to_)->nextTrackID = (*from_)->nextTrackID;
  return SetMovieApertureMode(to_, GetMovieApertureMode(from_));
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
  // An exception on the way comes back as an error here, so the delay that was begun above is also
  // ended.
  const OSErr error = withoutExceptions([this] { return insertAndConnect(); });
  movieVisualContextEndDelayRecalc(to_);
  PrivateUpdateMovieAlternates_priv(to_);
  return error;
}

// All at the same speed, so that they stay in step.
OSErr MovieInsertion::fitAdded(TimeValue selectionDuration) const {
  // The longest part behind time_ sets the speed. With parts of 300 and 600 and a selection of
  // 1200, both are scaled from 600 to 1200, so the shorter one is to last 600, not 1200.
  TimeValue added = 0;
  for (const TrackPair& pair : pairs_) added = std::max(added, (*pair.destination)->duration - time_);
  for (const TrackPair& pair : pairs_) {
    if (const OSErr error = ScaleTrackSegment_priv(pair.destination, time_, added, selectionDuration)) {
      return error;
    }
  }
  return noErr;
}

OSErr MovieInsertion::addAll(TimeValue selectionDuration) {
  const OwnedHandle layers(reinterpret_cast<Handle>(MakeTrackLayerMap_priv(from_, to_)));
  for (Track source : sources_) {
    if (const OSErr error = insertIntoNewTrack(source)) return error;
    const Track track = pairs_.back().destination;
    const auto map = reinterpret_cast<TrackLayerMapHandle>(Handle{layers});
    SetTrackLayer_priv(track, MapTrackLayer_priv(map, (*source)->layer));
    // With a selection to fill, a track that reaches no further than time_ has nothing to scale.
    // Its pair and notice, the last in their lists, go before the track does, so that neither is
    // left with a disposed one.
    if (selectionDuration == 0 || (*track)->duration > time_) continue;
    pairs_.pop_back();
    notices_.pop_back();
    DisposeMovieTrack_priv(track);
  }
  if (selectionDuration > 0) {
    if (const OSErr error = fitAdded(selectionDuration)) return error;
  }
  // The tracks were added with group 0 above. Now each group of the source gets one new number,
  // for those of its tracks that were kept.
  for (const std::int16_t group : alternateGroupsOf(from_)) {
    const std::int16_t newGroup = MakeUniqueAlternateID_priv(to_);
    for (Track source : tracksOfGroup(from_, group)) {
      if (Track track = partnerOf(source)) joinGroupLike(source, track, newGroup);
    }
  }
  return rebuildReferences();
}

}  // namespace

OSErr PrivateInsertMovieSegment_priv(Movie from, Movie to, TimeValue start, TimeValue duration,
                                     TimeValue time, bool copiesSettings) {
  if (start < 0 || time < 0) return recorded(noSampleAtTime);
  if (duration < 0) return recorded(badDuration);
  // The sum is made in 64 bits: 2000000000 + 1000000000 would not fit into a TimeValue.
  if (const OSErr error = finishImport(from, TimeValue64{start} + duration)) return recorded(error);
  return recorded(MovieInsertion(from, to, start, duration, time, copiesSettings).run());
}

OSErr InsertMovieSegment_priv(Movie from, Movie to, TimeValue start, TimeValue duration, TimeValue time) {
  if (!isValid(from) || !isValid(to)) return invalidMovie;
  const MovieInUse inUse(to);
  const ProgressRun progress(from, progressInsertMovieSegment, [&](std::int64_t* size) {
    dropError("only the progress is shown by it", GetMovieDataSize64_priv(from, start, duration, size));
  });
  return editAsWhole(to,
                     [&] { return PrivateInsertMovieSegment_priv(from, to, start, duration, time, false); });
}

OSErr AddMovieSelection_priv(Movie to, Movie from) {
  if (!isValid(to) || !isValid(from)) return invalidMovie;
  const TimeValue duration = (*from)->duration;
  const MovieInUse inUse(from);
  if (const OSErr error = finishImport(from, duration)) return recorded(error);
  const ProgressRun progress(to, progressAddMovieSelection, [&](std::int64_t* size) {
    dropError("only the progress is shown by it", GetMovieDataSize64_priv(from, 0, duration, size));
  });
  // The insertion object lives only for its one statement, so its notices are gone before the
  // alternates are updated and chosen.
  return editAsWhole(to, [&] {
    const OSErr error =
        MovieInsertion(from, to, 0, duration, (*to)->selectionTime, false).addAll((*to)->selectionDuration);
    PrivateUpdateMovieAlternates_priv(to);
    if (!(*to)->alternates.autoOff) SelectMovieAlternates_priv(to);
    return error;
  });
}
