/*
 * Builds the tracks of one movie anew in another: addTracks makes the empty tracks and their
 * references, copyMedia fills them, and copySettings sets the fields of the movie itself. copies_
 * runs parallel to the source tracks, so one index serves both, and the later steps depend on what
 * addTracks put there. Without a place, addTracks opens the edits of the new media and copyMedia
 * ends them; with a place neither is done. pointToItself works apart from the class, on the data
 * references of a finished movie.
 */
#include "moviefile/flattening/movie_copy.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "editing/alternates.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/progress.h"
#include "editing/track_pairs.h"
#include "foundation/movies_error.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/chapters.h"
#include "movie/dates.h"
#include "movie/edits.h"
#include "movie/layers.h"
#include "movie/media_data.h"
#include "movie/movie.h"
#include "movie/movie_settings.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/uncounted_changes.h"
#include "movie/valid.h"
#include "output/audio_summary.h"
#include "output/channel_layouts.h"

OSErr MovieCopy::addTracks(Handle dataRef, OSType dataRefType) {
  for (const SourceTrack& source : tracks_.all()) {
    Track track = source.track;
    Track made = nullptr;
    OSErr error = AddEmptyTrackToMovie_priv(track, target_, dataRef, dataRefType, &made);
    if (error == noErr && !place_ && (*made)->media) error = BeginMediaEdits_priv((*made)->media);
    if (error != noErr) return error;
    TrackType& copy = **made;
    copy.versionFlags = (*track)->versionFlags;
    copy.creationTime = (*track)->creationTime;
    if ((*track)->media && copy.media) keepCreationTime(**(*track)->media, **copy.media);
    copy.trackID = (*track)->trackID;
    copy.layer = (*track)->layer;
    joinGroupLike(track, made, (*track)->alternateGroup);
    copy.preload = (*track)->preload;
    copies_.push_back({track, made, MediaCopy((*track)->media, (*made)->media, source_, place_), source.gaps,
                       source.speeds});
  }
  MovieLayeringChanged_priv(target_);  // the layers came past SetTrackLayer_priv
  // This has to wait for the loop's end: a track can refer to one that comes later, and copyOf
  // needs the entry in copies_ for both.
  return copyReferences();
}

// Translates the references of each part into references between new tracks. One that names a
// track outside of all parts has no translation and is left out.
OSErr MovieCopy::copyReferences() {
  const std::vector<SourceTrack>& sources = tracks_.all();
  // Tracks that were joined share an answer: with parts A and B in the first source track, both
  // give copies_[0].target.
  const auto copyOf = [&](Track track) -> Track {
    for (std::size_t i = 0; i < sources.size(); ++i) {
      if (std::ranges::find(sources[i].parts, track) != sources[i].parts.end()) return copies_[i].target;
    }
    return nullptr;
  };
  Track seen = nullptr;
  dropError("a film need not have any", findChapterTrack(source_, &seen));
  const Track chapters = seen ? copyOf(seen) : nullptr;
  // Then no other list is seen in its place.
  const bool saysNothing = seen && std::all_of(trackEdits(seen), trackEdits(seen) + (*seen)->edits.count,
                                               [](const TrackEditEntry& edit) { return edit.mediaTime < 0; });
  OSErr error = noErr;
  for (std::size_t i = 0; i < sources.size(); ++i) {
    const Track copy = copies_[i].target;
    for (const Track part : sources[i].parts) {
      const bool isFirst = part == sources[i].parts[0];
      forEachReference(part, [&](OSType type, std::int32_t index) {
        // An empty edit list passes all_of as well, so a chapter track without edits also says
        // nothing. True goes on with the next reference.
        if (type == 'chap' && saysNothing) return true;
        const Track referred = copyOf(GetTrackReference_priv(part, type, index));
        // The inner callback gives false at the first match, which ends the walk with false;
        // negated, that means found.
        const auto isReferred = [&] {
          return !forEachReference(copy, [&](OSType known, std::int32_t each) {
            return known != type || GetTrackReference_priv(copy, type, each) != referred;
          });
        };
        // The first part keeps its indexes, even where an earlier reference was left out. That is
        // why nameChaptersFirst has to look past empty places.
        if (referred && isFirst) error = SetTrackReference_priv(copy, referred, type, index);
        // An index of a further part may already be taken by the first one, so its references go
        // to the end, and just those the copy lacks.
        if (referred && !isFirst && !isReferred())
          error = AddTrackReference_priv(copy, referred, type, nullptr);
        return error == noErr;
      });
      if (error != noErr) return error;
    }
  }
  return chapters ? nameChaptersFirst(chapters) : OSErr{noErr};
}

// Everybody shows those that the first track names. That may be joined with others now, or nothing be left of it.
OSErr MovieCopy::nameChaptersFirst(Track chapters) {
  // The first enabled track counts, if it has pictures or already names chapters; the chapter
  // track itself cannot be the teller. Without such a track the references stay as they are.
  const auto teller = std::ranges::find_if(copies_, [&](const TrackCopy& one) {
    return one.target != chapters && (*one.source)->versionFlags & trackEnabled &&
           (hasPictures(one.source) || GetTrackReferenceCount_priv(one.target, 'chap') > 0);
  });
  if (teller == copies_.end()) return noErr;
  const auto named = [&](std::int32_t index) {
    return GetTrackReference_priv(teller->target, 'chap', index);
  };
  const std::int32_t count = GetTrackReferenceCount_priv(teller->target, 'chap');
  std::int32_t first = 1;
  while (first <= count && !named(first)) ++first;
  // With nothing, X and the chapters in places 1 to 3, first is 2 and place is 3, so the two
  // change places. If the chapters are not named yet, place becomes 4 and X moves there instead of
  // being lost. Without references both are 1 and one call is enough.
  std::int32_t place = first;
  while (place <= count && named(place) != chapters) ++place;
  // Must be read before the next call overwrites this place.
  const Track other = named(first);
  const OSErr error = SetTrackReference_priv(teller->target, chapters, 'chap', first);
  return error == noErr && place > first ? SetTrackReference_priv(teller->target, other, 'chap', place)
                                         : error;
}

MovieCopy::Contents::Contents(Track track)
    : track(track),
      media((*track)->media),
      edits(reinterpret_cast<const char*>(trackEdits(track)),
            static_cast<std::size_t>((*track)->edits.count) * sizeof(TrackEditEntry)) {}

// Compares the media handle and the bytes of the edit list with those taken before the copying.
// Changes inside of a media are not noticed here.
OSErr MovieCopy::checkContents(const std::vector<Contents>& before) {
  for (const Contents& each : before) {
    const Contents now(each.track);
    if (now.media != each.media) return invalidMedia;
    if (now.edits != each.edits) return stoppedByProgress;
  }
  return noErr;
}

OSErr MovieCopy::copyMedia(const CopySettings& settings) {
  // Whoever hears of the progress need not know that it is measured first.
  std::optional<ProgressRun> progress;
  if (!place_) {
    progress.emplace(source_, progressFlatten, [&](std::int64_t* all) {
      for (const TrackCopy& one : copies_) {
        std::int64_t size = 0;
        // A copy that ends early counts up to its end alone, so that the total fits what is
        // copied.
        dropError("only the progress is shown by it",
                  GetTrackDataSize64_priv(one.source, 0, std::min((*one.source)->duration, one.end), &size));
        *all += size;
      }
    });
  }
  // These last until the function returns, and so also cover the consolidating and inserting of
  // edits below.
  std::vector<std::unique_ptr<DeferredEditNotice>> notices;
  for (const TrackCopy& one : copies_) notices.push_back(std::make_unique<DeferredEditNotice>(one.target));
  std::vector<Contents> contents;
  // Each part becomes a Contents here, which takes its own copy of the edits. This has to come
  // before copyTracks, or there would be nothing old to compare with.
  for (const SourceTrack& source : tracks_.all())
    std::ranges::copy(source.parts, std::back_inserter(contents));
  OSErr error = noErr;
  {
    const DeferredAudioSummary deferred(target_);  // or all sounds would be looked at again for each
    error = copyTracks(copies_, settings);
  }
  if (isMovie(target_) && (*target_)->sound.summaryPending)
    dropError("it is made again with the next change", PrivateUpdateMovieAudioSummaryInfo(target_));
  if (error == noErr) error = checkContents(contents);
  // Runs through all tracks after an error too, since the edits opened in addTracks must be ended
  // regardless. The first error is the one returned.
  for (const TrackCopy& one : copies_) {
    Media media = (*one.target)->media;
    if (error == noErr && one.plan) error = one.plan->finish();
    const OSErr ended = place_ || !media ? OSErr{noErr} : EndMediaEdits_priv(media);
    if (error == noErr) error = ended;
    if (one.plan) continue;
    const TimeValue end = (*one.target)->duration;
    consolidateEdits_priv(one.target);
    // Fragments go on where the track plays something last; else a gap at its end stays.
    const TimeValue length = (*one.target)->duration;
    // Consolidating can drop an empty edit at the end. If the duration falls from 1000 to 900, an
    // edit of 100 that plays nothing (media time -1) is put back at 900. A copy with an end of its
    // own stays short.
    if (error == noErr && one.end == INT32_MAX && length < end)
      error = InsertIntoTrack_priv(one.target, length, end - length, -1, fixedOne);
  }
  return error;
}

OSErr MovieCopy::copySettings() {
  // An error here does not stop the fields below from being set; it is returned at the end. They
  // come afterwards so that they have the last word.
  const OSErr error = CopyMovieSettings_priv(source_, target_);
  const MovieType& from = **source_;
  MovieType& to = **target_;
  keepCreationTime(from, to);
  to.previewTime = from.previewTime;
  to.previewDuration = from.previewDuration;
  to.posterTime = from.posterTime;
  to.selectionTime = from.selectionTime;
  to.selectionDuration = from.selectionDuration;
  // addTracks stored the old track IDs directly, so the counter has to be set to match them.
  to.nextTrackID = tracks_.nextTrackID();
  return error;
}

OSErr pointToItself(Movie movie) {
  const UncountedChanges uncounted(movie);
  constexpr std::uint32_t isSelf = 1;
  MoviesErrorScope steps;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Media media = (*(*movie)->tracks[i])->media;
    std::int16_t count = 0;
    // A track without media keeps a count of 0 and is passed over.
    OSErr error = media ? GetMediaDataRefCount_priv(media, &count) : OSErr{noErr};
    for (const std::int16_t index : upTo(count)) {
      if (error != noErr) break;
      const OwnedHandle none(QRMemNewHandleClear(8));
      if (!none) return memFullErr;
      dropError("there is nothing yet to be found", SetMediaDataRef_priv(media, index, none, 'alis'));
      // The result of this call decides, not that of setting the reference before it.
      error = SetMediaDataRefAttributes_priv(media, index, isSelf);
    }
    if (error != noErr) return error;
  }
  steps.forget();
  return noErr;
}
