/*
 * Copies, cuts and pastes the selection of a movie, and passes whole movies through the clipboard
 * as stored bytes. A cut is a copy and then a clearing; a paste puts the new part behind the
 * selection before deleting that. Both clearing and pasting run inside editAsWhole and move the
 * present time along. Beside the clipboard, one record under a mutex holds the open files of the
 * last movie put there, which filesOfClip hands out while the bytes still match.
 */
#include "editing/clipboard.h"

#include <algorithm>
#include <string>

#include "editing/coming_media.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/track_pairs.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/pictures.h"
#include "host/handle_contents.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/scrap.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/clipboard.h"
#include "movie/data_size.h"
#include "movie/dates.h"
#include "movie/edits.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "movie/movie_settings.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/files/media_copies.h"
#include "moviefile/held_files.h"
#include "moviefile/movie_files.h"
#include "moviefile/open/from_bytes.h"

namespace {

// The movie that this program has put there. Its files stay open until the next one: somebody may save
// another film in their place before it is pasted.
struct Clip {
  Clip(Movie movie, Handle bytes) : stored(bytesIn(bytes)), files(movie) {}
  const std::string stored;
  const HeldFiles files;
};
struct LastClip {
  Mutex mutex;
  std::shared_ptr<const Clip> clip GUARDED_BY(mutex);
};
LastClip& lastClip() {
  static Lasting<LastClip> last;
  return *last;
}
OSErr keepClip(Movie movie, Handle stored) {
  return withoutExceptions([&]() -> OSErr {
    std::shared_ptr<const Clip> clip = std::make_shared<Clip>(movie, stored);
    LastClip& last = lastClip();
    const Lock lock(last.mutex);
    // After the swap the local pointer holds the former clip. It was declared before the lock, so
    // it is released after unlocking, and no one waits for the mutex while files are closed.
    last.clip.swap(clip);
    return noErr;
  });
}

// In another program, an address means something else, and so does the name of a file that was replaced.
bool isOfThisProgram(Movie movie) {
  bool isOwn = false;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    OSType type = 0;
    bool needsCopy = false;
    const ComponentInstance handler = (*media)->handler;
    // An answer with an error proves nothing and leaves isOwn as it is. 'hndl' means data in this
    // program's memory.
    isOwn |= MediaGetDataRefBlob(handler, index, nullptr, &type, nullptr) == noErr && type == 'hndl';
    isOwn |= MediaGetPrivateInfo(handler, mediaDataNeedsCopy, index, &needsCopy) == noErr && needsCopy;
  });
  return isOwn;
}

// What the movie shows now, for programs that know no movies. Without a decoder, or enough memory, that is nothing.
void putPicture(Movie movie) {
  MoviesErrorScope steps;
  withoutExceptions([&] {
    const TimeValue time = GetMovieTime_priv(movie, nullptr);
    const OwnedRgn shown(GetMovieSegmentDisplayBoundsRgn_priv(movie, time, 0));
    const bool isSeen = shown && !EmptyRgn(shown.get());
    if (const PicHandle picture = isSeen ? GetMoviePict_priv(movie, time) : nullptr) {
      const auto handle = reinterpret_cast<Handle>(picture);
      PutScrapFlavor('PICT', *handle, QRMemGetHandleSize(handle));
      KillPicture(picture);
    }
  });
  if (steps.error() == noCodec || steps.error() == memFullErr) steps.forget();
}

OSErr putMovie(Movie movie, std::uint32_t flags) {
  OSErr error = noErr;
  const OwnedHandle stored(QRMemNewHandle(0, &error));
  if (error == noErr) {
    const AnyNames names(movie);
    error = PutMovieIntoHandle_priv(movie, stored);
  }
  // Storing and keeping come before ClearScrap, so a failure up to here leaves the clipboard as it
  // was.
  if (error == noErr) error = keepClip(movie, stored);
  if (error != noErr) return error;
  if (!(flags & movieScrapDontZeroScrap)) ClearScrap();
  // Clips from a film that is still being recorded may not be in its file yet.
  const bool isForOthers = flushMediaData(movie) == noErr && !isOfThisProgram(movie);
  // If flushing failed, the file may lack data, so the movie is offered to this program only.
  const auto put = isForOthers ? PutScrapFlavor : PutOwnScrapFlavor;
  return put('moov', *Handle{stored}, QRMemGetHandleSize(stored));
}

// The offset is the empty time in front. A track with an offset of 600 and a duration of 600 ends
// before anything plays.
bool isEmpty(Track track) { return (*track)->duration == GetTrackOffset_priv(track); }

// Without the track that refers to them, chapters would be plain text.
bool hasChapters(Track track) {
  const Track chapters = GetTrackReference_priv(track, 'chap', 1);
  return chapters && !isEmpty(chapters);
}

}  // namespace

bool mayUseClipboard() { return QRGetComponentsThreadMode() == 0; }

// --- The selection

Movie LocalCopyMovieSelection_priv(Movie movie, ProgressOperation operation) {
  if (!isValid(movie)) return nullptr;
  const TimeValue start = (*movie)->selectionTime, duration = (*movie)->selectionDuration;
  const ProgressRun progress(movie, operation, [&](std::int64_t* size) {
    dropError("only the progress is shown by it", GetMovieDataSize64_priv(movie, start, duration, size));
  });
  const Movie copy = NewMovie_priv(0);
  if (!copy) return nullptr;
  keepCreationTime(**movie, **copy);
  MoviesErrorScope steps;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    // Set first, so that the copy's duration and the selected one, compared in keepEmptyEnd, are
    // in the same units.
    OSErr result = SetMovieTimeScale_priv(copy, (*movie)->timeScale);
    if (result == noErr) result = PrivateInsertMovieSegment_priv(movie, copy, start, duration, 0, true);
    // A selection may reach beyond the movie: in one of 1000, 500 selected from 800 on give a clip
    // of 200 at most.
    if (result == noErr) result = keepEmptyEnd(copy, std::min(duration, (*movie)->duration - start));
    return result == noErr ? CopyMovieSettings_priv(movie, copy) : result;
  });
  // Errors of single steps are dropped here, and the one that counts is recorded after the
  // disposal, so that nothing covers it.
  steps.forget();
  if (error == noErr) return copy;
  DisposeMovie_priv(copy);
  recorded(error);
  return nullptr;
}

Movie CopyMovieSelection_priv(Movie movie) { return LocalCopyMovieSelection_priv(movie, progressCopy); }

Movie CutMovieSelection_priv(Movie movie) {
  const Movie copy = LocalCopyMovieSelection_priv(movie, progressCut);
  if (!copy || ClearMovieSelection_priv(movie) == noErr) return copy;
  // The film still has all of it: pasted, the part would be there twice.
  DisposeMovie_priv(copy);
  return nullptr;
}

void removeUnusedTracks_priv(Movie movie) {
  // Even without content a track stays if media are still to come for it or its chapters play
  // something.
  dropError("it has none", editTracksOf(movie, [](Track track) {
              if (isEmpty(track) && !isExpectingMedia(track) && !hasChapters(track))
                DisposeMovieTrack_priv(track);
              return OSErr{noErr};
            }));
}

OSErr keepEmptyEnd(Movie clip, TimeValue duration) {
  if ((*clip)->trackCount == 0 || (*clip)->duration >= duration) return noErr;
  const Track track = (*clip)->tracks[0];
  const TimeValue end = (*track)->duration;
  // The media time -1 makes an empty stretch. When the first track ends at 200 and 500 are wanted,
  // 300 are added there, even if another track made the clip last until 300.
  return InsertIntoTrack_priv(track, end, duration - end, -1, fixedOne);
}

static OSErr clearSelection(Movie movie) {
  const TimeValue time = GetMovieTime_priv(movie, nullptr), oldDuration = (*movie)->duration;
  const TimeValue start = (*movie)->selectionTime;
  // Two 32-bit times may add up to more than 32 bits hold.
  const TimeValue64 end = TimeValue64{start} + (*movie)->selectionDuration;
  if (const OSErr error = DeleteMovieSegment_priv(movie, start, (*movie)->selectionDuration)) return error;
  removeUnusedTracks_priv(movie);
  (*movie)->selectionDuration = 0;
  if (time > end) {
    // The shift is what the movie really lost, which is less than the selection where that ran
    // past the end. With 200 to 500 cut from 1000, time 700 becomes 400; 300 lay inside and
    // becomes 200.
    SetMovieTimeValue_priv(movie, time - (oldDuration - (*movie)->duration));
  } else if (time > start) {
    SetMovieTimeValue_priv(movie, start);
  }
  return noErr;
}

OSErr ClearMovieSelection_priv(Movie movie) {
  if (!isValid(movie)) return invalidMovie;
  return editAsWhole(movie, [&] { return clearSelection(movie); });
}

static OSErr replaceSelection(Movie movie, Movie source) {
  const TimeValue time = GetMovieTime_priv(movie, nullptr);
  const TimeValue start = (*movie)->selectionTime, selected = (*movie)->selectionDuration;
  const TimeValue added = (*source)->duration;
  // Inserted behind the selection while that still stands, so a failure here returns before
  // anything is deleted. With 300 selected at 200 and 100 added, the new part lands at 500, and
  // the deletion moves it to 200, where the selection still begins.
  OSErr error = PrivateInsertMovieSegment_priv(source, movie, 0, added, start + selected, false);
  if (error == noErr) error = DeleteMovieSegment_priv(movie, start, selected);
  if (error != noErr) return error;
  removeUnusedTracks_priv(movie);
  (*movie)->selectionDuration = MovieTimeScaleToMovieTimeScale_priv(source, movie, added);
  // The movie stays at its picture, or comes to what took its place. Pasted at the present time, that is seen.
  if (time > start && time >= TimeValue64{start} + selected) {
    // In that example time 700 becomes 700 - 300 + 100 = 500.
    SetMovieTimeValue_priv(movie, time - selected + (*movie)->selectionDuration);
  } else if (time > start) {
    SetMovieTimeValue_priv(movie, start);
  }
  return noErr;
}

void PasteMovieSelection_priv(Movie movie, Movie source) {
  if (!isValid(movie) || !isValid(source)) return;
  const MovieInUse inUse(source);
  const ProgressRun progress(movie, progressPaste, [&](std::int64_t* size) {
    dropError("only the progress is shown by it",
              GetMovieDataSize64_priv(source, 0, (*source)->duration, size));
  });
  dropError("the call records it", editAsWhole(movie, [&] { return replaceSelection(movie, source); }));
}

// --- Movies on the clipboard

OSErr PutMovieOnScrap_priv(Movie movie, std::uint32_t flags) {
  if (!isValid(movie)) return invalidMovie;
  if (!mayUseClipboard()) return recorded(componentNotThreadSafeErr);
  const OSErr error = recorded(withoutExceptions([&] { return putMovie(movie, flags); }));
  // The picture comes second because putMovie may clear the clipboard. Its failure does not change
  // the answer.
  if (error == noErr && !(flags & movieScrapOnlyPutMovie)) putPicture(movie);
  return error;
}

std::shared_ptr<const HeldFiles> filesOfClip(Handle stored) {
  LastClip& last = lastClip();
  const Lock lock(last.mutex);
  if (!last.clip || !stored || !*stored) return nullptr;
  // Another program may have put something else there since, so only equal bytes count.
  if (bytesIn(stored) != last.clip->stored) return nullptr;
  // This pointer shows the files but shares ownership of the whole clip, so they stay held for the
  // caller even after a new movie is put there.
  return std::shared_ptr<const HeldFiles>(last.clip, &last.clip->files);
}

OSErr NewMovieFromScrapPriv(Movie* movie, std::uint32_t flags, const MovieCreationOptions* options) {
  *movie = nullptr;
  if (!mayUseClipboard()) return recorded(componentNotThreadSafeErr);
  OSErr error = noErr;
  const OwnedHandle stored(QRMemNewHandle(0, &error));
  if (error == noErr) error = GetScrapFlavorData('moov', stored);
  // An empty entry counts as no movie.
  if (error == noErr && QRMemGetHandleSize(stored) == 0) error = noTypeErr;
  if (error == noErr) error = NewMovieFromHandlePriv(movie, stored, flags, nullptr, options);
  return recorded(error);
}

Movie NewMovieFromScrap_priv(std::uint32_t flags) {
  Movie movie = nullptr;
  dropError("the call records it", NewMovieFromScrapPriv(&movie, flags, nullptr));
  return movie;
}
