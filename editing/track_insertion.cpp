// Inserting a segment of one track into another, or into itself.
#include <algorithm>
#include <utility>

#include "editing/coming_media.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/last_picture.h"
#include "editing/media_copy.h"
#include "editing/progress.h"
#include "editing/sample_times.h"
#include "editing/shared_data_refs.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/chapters.h"
#include "movie/edits.h"
#include "movie/load_state.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// The pieces as edits of the same track. What is rounded where they are cut lets none come to another picture.
Edits editsOf(Track track, const std::vector<EditPiece>& pieces) {
  Edits edits;
  for (const EditPiece& piece : pieces) {
    const EditWithEnd both = endingWith(track, piece, piece.lastSeen);
    edits.push_back(both.edit);
    if (both.end.trackDuration > 0) edits.push_back(both.end);
  }
  return edits;
}

OSErr CopyTrackToSelf_priv(Track track, TimeValue start, TimeValue end, TimeValue time) {
  const Edits pieces = editsOf(track, cutOut(track, start, end));
  const TimeValue64 duration = TimeValue64{std::max((*track)->duration, time)} + end - start;
  if (duration > INT32_MAX) return badDuration;
  const auto count = static_cast<std::int32_t>(pieces.size());
  if (const OSErr error = addSplitSpace_priv(track, count + 3)) return error;
  const bool movesOthers = time < (*track)->duration;
  const std::int32_t index = SplitTrackAt_priv(track, time);
  std::copy(pieces.begin(), pieces.end(), openEditList(track, index, count));
  (*track)->duration = static_cast<TimeValue>(duration);
  if (movesOthers) forgetChapterList((*track)->movie);
  return editedTrackSegment_priv(track, time, end - start);
}

// While a media is edited, new data goes where it is stored; at other times it refers to where the data is.
MediaCopy::Mode modeFor(Media from, Media to) {
  if (!(*to)->editing || (*to)->defaultDataRefIndex == 0) return MediaCopy::byReference;
  if ((*to)->defaultDataRefIndex != -1) return MediaCopy::withData;
  OwnedHandle dataRef;
  OSType type = 0;
  bool isSame = false;
  const bool isKnown = MediaGetDataRefBlob((*from)->handler, 1, dataRef.out(), &type, nullptr) == noErr &&
                       MediaCompareDataRefBlob((*to)->handler, 1, dataRef, type, &isSame) == noErr;
  return isKnown && isSame ? MediaCopy::byReference : MediaCopy::withData;
}

// Pictures and texts need not begin with a moment of their film, so an edit cut out of it begins and ends up to one behind
// such a beginning. A film that counts finer would show there what was never seen. So it begins with its whole first
// picture. Answers how far behind that the last one is seen, in the time of the media; -1 for all else, and where a moment
// is too long to tell them apart: there they play on.
TimeValue64 beginWithPicture(Track from, bool isForFiner, EditPiece* piece) {
  const Media media = (*from)->media;
  if (!isMedia(media) || !MediaCopy::showsStills((*media)->mediaType) || piece->mediaRate < 0) return -1;
  const TimeValue64 moment = trackToMediaTime(from, 1, piece->mediaRate);
  std::int32_t sample = 0;
  TimeValue64 first = 0, last = 0, stays = 0;
  const ComponentInstance handler = (*media)->handler;
  if (!handler || shownAt(handler, piece->mediaTime, &sample, &first, nullptr) != noErr ||
      shownAt(handler, std::min(piece->lastSeen, (*media)->displayEndTime - 1), &sample, &last, &stays) !=
          noErr ||
      moment > stays / 2)
    return -1;
  if (isForFiner && piece->mediaTime - first < moment) piece->mediaTime = first;
  return std::max<TimeValue64>(last + stays / 2 - piece->mediaTime, 0);
}

// Where a piece comes to lie in the other track, in the time of that one's movie.
struct PiecePlace {
  TimeValue64 start, end;
};

// An edit can last for a part of a moment longer than its media did, so what was added there would be seen at its end.
// Without memory it is.
void hideAdded(Track track, TimeValue64 oldEnd) {
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  std::int32_t sample = 0;
  TimeValue64 stays = 0;
  if (!handler || (*(*track)->media)->displayEndTime <= oldEnd ||
      shownAt(handler, oldEnd, &sample, nullptr, &stays) != noErr)
    return;
  for (std::int32_t i = (*track)->edits.count; i-- > 0;) {
    const TrackEditEntry edit = trackEdits(track)[i];
    const auto playedAfter = [&](TimeValue moments) {
      return trackToMediaTime(track, moments, edit.mediaRate);
    };
    const bool endsThere = edit.mediaTime >= 0 && edit.mediaTime < oldEnd && edit.trackDuration > 1 &&
                           edit.mediaTime + playedAfter(edit.trackDuration - 1) >= oldEnd &&
                           edit.mediaTime + playedAfter(edit.trackDuration - 2) < oldEnd;
    if (!endsThere || playedAfter(2) >= stays) continue;
    const EditWithEnd both = endingWith(track, edit, oldEnd - 1);
    if (both.end.trackDuration > 0) {
      if (addSplitSpace_priv(track, 1) != noErr) return;
      *openEditList(track, i + 1, 1) = both.end;
    }
    trackEdits(track)[i] = both.edit;
  }
}

// What the track has to play there, in its media.
struct CopiedPiece {
  TimeValue64 mediaTime = -1;
  Fixed rate = fixedOne;
  TimeValue64 lastPicture = -1;  // the last one that may be seen; -1: any may follow
};

OSErr copyPiece(Track from, Track to, EditPiece* piece, MediaCopy* copy, CopiedPiece* copied) {
  const TimeScale fromScale = (*(*from)->movie)->timeScale, toScale = (*(*to)->movie)->timeScale;
  const Media source = (*from)->media, media = (*to)->media;  // clients who are called may dispose of them
  copied->rate = piece->mediaRate;
  if (piece->mediaTime < 0) return noErr;
  const TimeValue64 lastPicture = beginWithPicture(from, toScale > fromScale, piece);
  if (const OSErr error = copy->add(*piece, &copied->mediaTime)) return error;
  if (media && copied->mediaTime >= 0 && lastPicture >= 0)
    copied->lastPicture =
        copied->mediaTime + convertedToScale(lastPicture, (*source)->timeScale, (*media)->timeScale);
  return noErr;
}

OSErr insertPiece(Track to, const PiecePlace& place, const EditPiece& piece, const CopiedPiece& copied) {
  const auto begin = static_cast<TimeValue>(place.start);
  TimeValue64 mediaTime = copied.mediaTime, until = place.end, held = -1;
  if (const Media media = (*to)->media; media && copied.lastPicture >= 0) {
    const HeldPicture last = heldPicture(to,
                                         {begin, place.end, mediaTime, (*media)->displayEndTime, copied.rate,
                                          (*(*to)->movie)->timeScale, (*media)->timeScale},
                                         copied.lastPicture);
    if (last.from == begin) {
      mediaTime = last.mediaTime;
    } else {
      until = last.from;
      held = last.mediaTime;
    }
  }
  const auto length = static_cast<TimeValue>(until - begin), rest = static_cast<TimeValue>(place.end - until);
  const OSErr error = InsertIntoTrack_priv(to, begin, length, mediaTime, copied.rate, piece.cut);
  return error == noErr && rest > 0 ? InsertIntoTrack_priv(to, begin + length, rest, held, copied.rate)
                                    : error;
}

}  // namespace

OSErr CopyTrackMedia_priv(Track from, Track to, TimeValue start, TimeValue end, TimeValue time,
                          MediaCopy* copy) {
  const TimeScale fromScale = (*(*from)->movie)->timeScale, toScale = (*(*to)->movie)->timeScale;
  // The ends of the edits are converted, and not their durations, so that what is rounded does not add up.
  TimeValue64 passed = 0, newEnd = time;
  for (EditPiece piece : copy->piecesBetween(from, start, end)) {
    passed += piece.trackDuration;
    const TimeValue64 newStart = std::exchange(newEnd, time + convertedToScale(passed, fromScale, toScale));
    if (newStart == newEnd) continue;
    if (newEnd > INT32_MAX) return badDuration;
    const PiecePlace place{newStart, newEnd};
    CopiedPiece copied;
    OSErr error = copyPiece(from, to, &piece, copy, &copied);
    if (error == noErr) error = insertPiece(to, place, piece, copied);
    if (error != noErr) return error;
  }
  return noErr;
}

// An empty media of sound takes over the scale in which the frames last for whole units.
static void prepareScale(Media from, Media to) {
  const TimeScale scale = (*from)->timeScale;
  const bool isEmpty = (*to)->displayEndTime <= (*to)->displayStartTime;
  if ((*to)->mediaType == 'soun' && isEmpty && (*to)->timeScale % scale != 0)
    dropError("in its own scale the sound is rounded a little", SetMediaTimeScale_priv(to, scale));
}

static OSErr copyToOtherTrack(Track from, Track to, TimeValue start, TimeValue end, TimeValue time) {
  const Media source = (*from)->media, destination = (*to)->media;
  const bool copies = source && destination && (*source)->handler && (*destination)->handler;
  if (copies) prepareScale(source, destination);
  MediaCopy copy(source, destination, copies ? modeFor(source, destination) : MediaCopy::byReference);
  if (copies) followSharedClips(source, copy.dataRefsBetween(from, start, end), destination);
  return CopyTrackMedia_priv(from, to, start, end, time, &copy);
}

OSErr PrivateInsertTrackSegment_priv(Track from, Track to, TimeValue start, TimeValue duration,
                                     TimeValue time) {
  if (from == to && isExpectingMedia(to)) {
    if (const OSErr error = addSplitSpace_priv(to, 0)) return error;
    showPlacesUntil(to, limitedTimeValue(TimeValue64{start} + duration));
  }
  const auto inside =
      static_cast<TimeValue>(std::clamp<TimeValue64>(TimeValue64{(*from)->duration} - start, 0, duration));
  const TimeValue oldDuration = (*to)->duration;
  const std::int32_t oldCount = (*to)->edits.count;
  const TimeValue64 oldEnd = isMedia((*to)->media) ? (*(*to)->media)->displayEndTime : 0;
  OSErr error = from == to ? CopyTrackToSelf_priv(to, start, start + inside, time)
                           : copyToOtherTrack(from, to, start, start + inside, time);
  if (error == noErr) {
    // What the source has no more of is nothing.
    // All tracks of a movie get equally long, however its scale rounds what each one has.
    const TimeValue added = std::max((*to)->duration - std::max(oldDuration, time), 0);
    const TimeValue64 missing = TimeValue64{TrackTimeScaleToTrackTimeScale_priv(from, to, duration)} - added;
    if (missing > 0)
      error = InsertIntoTrack_priv(to, time + added, static_cast<TimeValue>(missing), -1, fixedOne);
  }
  if (time == oldDuration && (*to)->edits.count == oldCount + 1) {
    consolidateLastEdits(to);
  } else {
    consolidateEdits_priv(to);
  }
  if (from != to && isMedia((*to)->media)) hideAdded(to, oldEnd);
  return error;
}

// Sound for other loudspeakers than those of the track would be heard from the wrong ones, or not at all, and
// text of another script be read as other letters.
static bool canBeUnderstood(Media clip, Media destination) {
  const OSType type = (*destination)->mediaType;
  return (type != 'soun' && type != 'text' && type != 'sbtl') || !(*clip)->handler ||
         !(*destination)->handler || canJoinMedia(clip, destination).value_or(true);
}

OSErr InsertTrackSegment_priv(Track from, Track to, TimeValue start, TimeValue duration, TimeValue time) {
  if (!isValid(from) || !isValid(to)) return invalidTrack;
  const Media source = (*from)->media, destination = (*to)->media;
  OSErr error = noErr;
  if (start < 0 || time < 0 || start > (*from)->duration) {
    error = noSampleAtTime;
  } else if (duration <= 0) {
    error = badDuration;
  } else if (!source || !destination) {
    error = invalidMedia;
  } else if ((*source)->mediaType != (*destination)->mediaType || !canBeUnderstood(source, destination)) {
    error = differentMediaTypes;
  } else if ((error = finishImport((*from)->movie, TimeValue64{start} + duration)) == noErr) {
    const MovieInUse inUse((*to)->movie);
    const DeferredEditNotice notice(to);
    const ProgressRun progress((*from)->movie, progressInsertTrackSegment, [&](std::int64_t* size) {
      dropError("only the progress is shown by it", GetTrackDataSize64_priv(from, start, duration, size));
    });
    error = editAsWhole(to, [&] { return PrivateInsertTrackSegment_priv(from, to, start, duration, time); });
  }
  return recorded(error);
}
