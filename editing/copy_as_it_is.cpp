/*
 * Copies a movie by storing it in a handle and opening that again. Storing leaves some of the
 * present state open, such as the time, the selection and which tracks are on, so getWhatPlays
 * puts this into a second handle and playAsStored sets it in the opened movie. The two must agree
 * on the layout: one movie record, then a record for each track. A part of a movie is made from
 * such a full copy, from which other tracks and the times outside are then removed, and the
 * source's tracks and times are not edited.
 */
#include "editing/copy_as_it_is.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "editing/alternates.h"
#include "editing/clipboard.h"
#include "editing/editing.h"
#include "editing/track_pairs.h"
#include "foundation/movies_error.h"
#include "host/big.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "movie/edits.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/files/media_copies.h"
#include "moviefile/flattening/movie_copy.h"
#include "moviefile/movie_files.h"
#include "moviefile/open/from_properties.h"
#include "output/audio_extraction.h"
#include "output/audio_summary.h"
#include "output/movie_sound.h"

namespace {

// --- What a stored movie leaves open, as it is stored beside one: this, and behind it a record for each track

struct MovieNow {
  // The fields have a fixed byte order because the record also goes into stored sessions. A change
  // of the layout makes those unreadable.
  Big<std::int32_t> time, selectionTime, selectionDuration;
  Big<std::uint16_t> language;
};
struct TrackNow {
  Big<std::int32_t> id;
  Big<std::uint16_t> isOn;
  Big<std::uint16_t> isUsual;  // of alternates, whichever suits this user: the one that is stored as playing
  Big<std::uint16_t> hasSound, hasTone, isMute;
  Big<float> gain;
  Big<std::int16_t> bass, treble;
};

TrackNow read(Track track) {
  TrackNow now{};
  now.id = (*track)->trackID;
  // Who opens it looks for its data anew.
  now.isOn = GetTrackEnabled_priv(track) && !((*track)->stateFlags & trackIsUnresolved);
  // The flag is kept apart from isOn, as a track can be off just because an alternate was chosen
  // in its place.
  now.isUsual = ((*track)->stateFlags & trackWasSwitchedOff) != 0;
  float gain = 1;
  bool isMute = false;
  std::int16_t bass = 0, treble = 0;
  // True only if both gain and mute could be read. play() sets neither otherwise, so the defaults
  // above do not get into a track without sound.
  now.hasSound =
      GetTrackAudioGain_priv(track, &gain, 0) == noErr && GetTrackAudioMute_priv(track, &isMute, 0) == noErr;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  now.hasTone = handler && MediaGetSoundBassAndTreble(handler, &bass, &treble) == noErr;
  now.gain = gain;
  now.isMute = isMute;
  now.bass = bass;
  now.treble = treble;
  return now;
}

// The reverse of read(), for a track that was found by its ID.
void play(Track track, const TrackNow& now) {
  std::uint16_t& flags = (*track)->stateFlags;
  flags =
      static_cast<std::uint16_t>(now.isUsual ? flags | trackWasSwitchedOff : flags & ~trackWasSwitchedOff);
  SetTrackEnabled_priv(track, now.isOn);
  // The gain comes from stored bytes, which may hold a NaN or an infinity. Then mute is left alone
  // as well.
  if (now.hasSound && std::isfinite(now.gain.value())) {
    dropError("the same media has taken it before", SetTrackAudioGain_priv(track, now.gain, 0));
    dropError("the same media has taken it before", SetTrackAudioMute_priv(track, now.isMute != 0, 0));
  }
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (handler && now.hasTone) MediaSetSoundBassAndTreble(handler, now.bass, now.treble);
}

// --- Parts

bool playsAnything(Movie movie) {
  // A track's duration includes its empty beginning. One with an offset of 600 and a duration of
  // 600 has nothing to play.
  return std::ranges::any_of(tracksOf(movie),
                             [](Track track) { return (*track)->duration > GetTrackOffset_priv(track); });
}

// Leaves only a part of the movie, whose times count from its beginning then.
OSErr cutTo(Movie movie, TimeValue start, TimeValue duration) {
  // In 64 bits, since a start plus a long duration may go beyond a TimeValue.
  const TimeValue64 end = TimeValue64{start} + duration, all = (*movie)->duration;
  if (start == 0 && end >= all) return noErr;
  MovieType& record = **movie;
  const auto move = [&](TimeValue* time, TimeValue* length) {
    // Both ends are held within the part before they are moved. For a part from 100 to 300, a
    // selection at 50 with length 100 runs to 150, is cut to 100 to 150 and becomes 0 with length
    // 50. One wholly outside ends up with length 0 at the nearer edge.
    const TimeValue64 first = std::clamp<TimeValue64>(*time, start, end),
                      last = std::clamp<TimeValue64>(TimeValue64{*time} + *length, start, end);
    *time = static_cast<TimeValue>(first - start);
    *length = static_cast<TimeValue>(last - first);
  };
  // The length of a mere point in time. It is 0 after each move too, so the same variable serves
  // twice.
  TimeValue none = 0;
  // The times are read before the edits, while they still count from the old beginning.
  const TimeValue now = GetMovieTime_priv(movie, nullptr);
  TimeValue selected = record.selectionTime, selectedDuration = record.selectionDuration;
  TimeValue preview = record.previewTime, previewDuration = record.previewDuration;
  TimeValue poster = record.posterTime, time = now;
  move(&selected, &selectedDuration);
  move(&preview, &previewDuration);
  move(&poster, &none);
  move(&time, &none);
  OSErr error = noErr;
  // The end goes first. Removing the beginning would shift everything behind it, and end would no
  // longer fit.
  if (end < all) {
    error = DeleteMovieSegment_priv(movie, static_cast<TimeValue>(end), static_cast<TimeValue>(all - end));
  }
  if (error == noErr && start > 0) error = DeleteMovieSegment_priv(movie, 0, start);
  if (error != noErr) return error;
  // The length that is really there: from 800 for 500 in a movie of 1000 leaves 200.
  const auto length = static_cast<TimeValue>(std::max<TimeValue64>(std::min(end, all) - start, 0));
  // If the part has a length but nothing in it plays, its tracks would all seem unused. They stay
  // then.
  if (length == 0 || playsAnything(movie)) removeUnusedTracks_priv(movie);
  error = keepEmptyEnd(movie, length);
  if (error != noErr) return error;
  // Taken anew after the edits, instead of going on with the reference from before them.
  MovieType& part = **movie;
  part.selectionTime = selected;
  part.selectionDuration = selectedDuration;
  part.previewTime = preview;
  part.previewDuration = previewDuration;
  part.posterTime = poster;
  SetMovieTimeValue_priv(movie, time);
  return noErr;
}

void leaveOnly(Movie movie, std::int32_t trackID) {
  // Runs backwards, because disposing of a track shortens the list.
  for (std::int32_t i = (*movie)->trackCount; i > 0; --i) {
    const Track track = (*movie)->tracks[i - 1];
    if ((*track)->trackID != trackID) {
      DisposeMovieTrack_priv(track);
      continue;
    }
    // The track that is left has no alternates any more to be chosen instead of it, and it is
    // switched on even if it was off in the source.
    SetTrackAlternate_priv(track, nullptr);
    SetTrackEnabled_priv(track, true);
  }
}

}  // namespace

OSErr copyAsItIs(Movie movie, std::vector<KMNewMovieProperty> wishes, Movie* copy) {
  *copy = nullptr;
  lookForMissingData(movie);  // what is missing in the copy stays so
  OSErr error = noErr;
  const OwnedHandle stored(QRMemNewHandle(0, &error)), now(QRMemNewHandle(0));
  if (!now) error = memFullErr;
  // The state is read from the source itself, before anything is opened.
  if (error == noErr) error = getWhatPlays(movie, now);
  if (error == noErr) {
    // Holds just while the movie is stored.
    const AnyNames names(movie);
    error = PutMovieIntoHandle_priv(movie, stored);
  }
  if (error != noErr) return error;
  Handle place = stored;
  bool isTrue = true;
  // The place to open from goes before the caller's wishes, the two switches behind them. They
  // point to local variables, which must outlive the call.
  wishes.insert(wishes.begin(), {'dloc', 'rezh', sizeof place, &place, 0});
  wishes.push_back({'mins', 'rdrn', sizeof isTrue, &isTrue, 0});
  wishes.push_back({'mins', 'aaln', sizeof isTrue, &isTrue, 0});
  Movie opened = nullptr;
  error = NewMovieFromProperties_priv(static_cast<std::uint32_t>(wishes.size()), wishes.data(), 0, nullptr,
                                      &opened);
  OwnMovie made;
  // Owned before the error is looked at, so that each early return disposes of it.
  made.take(opened);
  if (error != noErr) return error;
  const DeferredAudioSummary deferred(opened);
  error = KMCopyUnclonedMediaIntoClonedMedia_priv(movie, opened);
  if (error != noErr) return error;
  // After the media have been copied, so that the state is set on tracks with their final media.
  playAsStored(opened, now);
  *copy = made.keep();
  return noErr;
}

// A start right at the end is allowed and gives an empty part, and a duration beyond the end is
// cut. The result is NULL unless everything succeeded.
OSErr KMCopyMoviePart_priv(Movie movie, Track onlyTrack, TimeValue start, TimeValue duration, Movie* part) {
  if (!part) return recorded(paramErr);
  *part = nullptr;
  if (!isValid(movie)) return invalidMovie;
  if (onlyTrack && (!isTrack(onlyTrack) || (*onlyTrack)->movie != movie)) return recorded(invalidTrack);
  if (duration < 0) return recorded(badDuration);
  if (start < 0 || start > (*movie)->duration) return recorded(noSampleAtTime);
  // The copy has tracks of its own, so the wanted one is recognised by its ID. Zero stands for no
  // choice.
  const std::int32_t trackID = onlyTrack ? (*onlyTrack)->trackID : 0;
  Movie all = nullptr;
  OSErr error = copyAsItIs(movie, {}, &all);
  OwnMovie made;
  made.take(all);
  if (error == noErr && trackID) leaveOnly(made, trackID);
  if (error == noErr) error = cutTo(made, start, duration);
  if (error != noErr) return recorded(error);
  *part = made.keep();
  return noErr;
}

// Sizes the handle for the whole layout first; what was in it is overwritten. If that fails,
// nothing has been written.
OSErr getWhatPlays(Movie movie, Handle stored) {
  const auto count = static_cast<std::size_t>((*movie)->trackCount);
  const OSErr error =
      QRMemSetHandleSize(stored, static_cast<Size>(sizeof(MovieNow) + count * sizeof(TrackNow)));
  if (error != noErr) return error;
  MovieNow now{};
  now.time = GetMovieTime_priv(movie, nullptr);
  now.selectionTime = (*movie)->selectionTime;
  now.selectionDuration = (*movie)->selectionDuration;
  now.language = (*movie)->alternates.languageRegion;
  *reinterpret_cast<MovieNow*>(*stored) = now;
  for (std::size_t i = 0; i < count; ++i) {
    const TrackNow track = read((*movie)->tracks[i]);  // may move the handle
    // The handle is dereferenced again for each track, after read() has returned.
    reinterpret_cast<TrackNow*>(*stored + sizeof now)[i] = track;
  }
  return noErr;
}

void playAsStored(Movie movie, Handle stored) {
  const auto size = static_cast<std::size_t>(QRMemGetHandleSize(stored));
  // Too short for even the movie's record: the movie then stays as it was opened.
  if (size < sizeof(MovieNow)) return;
  // Otherwise the choice among alternates could undo what is switched on and off below.
  SetAutoTrackAlternatesEnabled_priv(movie, false);
  // The count follows from the size, and an incomplete record at the end is left out by the
  // division.
  const std::size_t count = (size - sizeof(MovieNow)) / sizeof(TrackNow);
  for (std::size_t i = 0; i < count; ++i) {
    const TrackNow now = reinterpret_cast<const TrackNow*>(*stored + sizeof(MovieNow))[i];
    // Tracks are matched by ID and not by position; a record without its track is skipped.
    if (const Track track = GetMovieTrack_priv(movie, now.id)) play(track, now);
  }
  const MovieNow now = *reinterpret_cast<const MovieNow*>(*stored);
  // Stored times may not fit this movie. With a duration of 1000, a selection at 900 for 300 is
  // cut to 100, so that it never goes beyond the end.
  const TimeValue duration = (*movie)->duration,
                  start = std::clamp<TimeValue>(now.selectionTime, 0, duration);
  (*movie)->alternates.languageRegion = now.language;
  (*movie)->selectionTime = start;
  (*movie)->selectionDuration = std::clamp<TimeValue>(now.selectionDuration, 0, duration - start);
  SetMovieTimeValue_priv(movie, now.time);
}
