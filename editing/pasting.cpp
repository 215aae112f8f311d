// Data of other kinds, which importers put into a movie.
#include <algorithm>
#include <cstring>
#include <vector>

#include "editing/clipboard.h"
#include "editing/editing.h"
#include "editing/track_pairs.h"
#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/scrap.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/clipboard.h"
#include "kinemo/importers.h"
#include "movie/layers.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

constexpr OSType unicodeText = 'utxt';

// The importers of text take both kinds.
OSType importedType(OSType type) { return type == unicodeText ? OSType{'TEXT'} : type; }

// The flag is given as value and as mask, so only importers that take handles match. A
// manufacturer of 0 matches any.
ComponentDescription importerOf(OSType type, OSType manufacturer = 0) {
  return {'eat ', importedType(type), manufacturer, importsHandles, importsHandles};
}

// An importer that does not open is passed over for the next one that matches.
OSErr openImporter(OSType type, OwnedInstance* importer) {
  const ComponentDescription description = importerOf(type);
  for (Component each = nullptr; (each = FindNextComponent(each, &description)) != nullptr;) {
    if (OpenAComponent(each, importer->out()) == noErr) return noErr;
  }
  return noHandlerFound;
}

// Text begins with a mark that says whether it is Unicode.
constexpr unsigned char unicodeMark[] = {0xFE, 0xFF};
// With no target and a length of 0, Munger replaces nothing and inserts the mark at the front. A
// negative result means that it failed.
OSErr markAsUnicode(Handle text) {
  return QRMemMunger(text, 0, nullptr, 0, unicodeMark, sizeof unicodeMark) < 0 ? memFullErr : noErr;
}
bool isMarked(Handle text) {
  const std::string_view bytes = bytesIn(text);
  return bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE");
}

// Unicode is tried first, whichever of the two kinds of text was asked for, and gets its mark
// here. Empty data counts as none, so plain text still has its turn.
OSErr readClipboard(OSType type, Handle data) {
  type = importedType(type);
  if (type == 'TEXT' && GetScrapFlavorData(unicodeText, data) == noErr && QRMemGetHandleSize(data) > 0)
    return markAsUnicode(data);
  const OSErr error = GetScrapFlavorData(type, data);
  return error == noErr && QRMemGetHandleSize(data) > 0 ? OSErr{noErr} : memFullErr;
}

// An importer without a dialog has nothing to ask, which is no error. Cancelling goes before
// whatever result the component gave.
OSErr askUser(ComponentInstance importer, Handle data) {
  if (!mayUseClipboard()) return componentNotThreadSafeErr;
  bool isCancelled = false;
  const ComponentResult result = MovieImportDoUserDialog(importer, nullptr, data, &isCancelled);
  if (notImplemented(result)) return noErr;
  return isCancelled ? userCanceledErr : static_cast<OSErr>(result);
}

// What each track was like before, so that those that the importer has changed are known.
struct TrackBefore {
  std::int32_t trackID;
  std::uint32_t seed;
};

std::vector<TrackBefore> snapshotOf(Movie movie) {
  std::vector<TrackBefore> all;
  std::transform((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount, std::back_inserter(all),
                 [](Track track) {
                   return TrackBefore{(*track)->trackID, (*track)->seed};
                 });
  return all;
}

// True for tracks that are new as well as for old ones with another seed: neither has an equal
// entry in the snapshot.
bool wasChanged(const std::vector<TrackBefore>& before, Track track) {
  return std::none_of(before.begin(), before.end(), [&](const TrackBefore& each) {
    return each.trackID == (*track)->trackID && each.seed == (*track)->seed;
  });
}

// Without isParallel the data takes the place of the selection and moves what follows; with it,
// the data is laid beside what is there and fitted to the selection.
OSErr import(ComponentInstance importer, Handle data, Movie movie, bool isParallel) {
  // Read before the selection is cleared, since both are needed after the movie has changed.
  const TimeValue start = (*movie)->selectionTime, selected = (*movie)->selectionDuration;
  if (!isParallel) {
    if (const OSErr error = ClearMovieSelection_priv(movie)) return error;
  }
  // Taken after the clearing, so that what this did to the tracks is not laid to the importer.
  const std::vector<TrackBefore> before = snapshotOf(movie);
  if ((*movie)->references.defaultDataRefType == 'alis' && (*movie)->references.defaultDataRef) {
    MovieImportSetMediaFile(importer, (*movie)->references.defaultDataRef);
  }
  constexpr std::uint32_t inParallel = 2;
  if (isParallel) MovieImportSetDuration(importer, selected);
  Track usedTrack = nullptr;
  TimeValue added = 0;
  std::uint32_t did = 0;
  OSErr error = noErr;
  {
    // The block ends the reporting before the tracks are edited: the destructor takes the
    // procedure away from the importer, which may be the caller's and live on.
    const ComponentProgress progress(MovieImportSetProgressProc, importer, movie,
                                     (*movie)->progress.procedure, (*movie)->progress.refCon);
    error = static_cast<OSErr>(MovieImportHandle(importer, data, movie, nullptr, &usedTrack, start, &added,
                                                 isParallel ? inParallel : 0, &did));
  }
  // When nothing was added there is nothing to move or scale, and the selection stays as it is.
  if (error != noErr || added == 0) return error;

  // Say the importer added 200. When inserting, tracks that it left alone get 200 of emptiness at
  // `start`, so that they stay in step with the others. In parallel with a selection of 600, the
  // changed tracks have their 200 stretched to 600 instead.
  error = editTracksOf(movie, [&](Track track) {
    const bool isNew = wasChanged(before, track);
    if (!isParallel && !isNew) return InsertEmptyTrackSegment_priv(track, start, added);
    const bool isScaled = isParallel && isNew && selected > 0;
    return isScaled ? ScaleTrackSegment_priv(track, start, added, selected) : OSErr{noErr};
  });
  // In parallel the selection keeps its length, as the new data was scaled to it; only an empty
  // one grows to what was added.
  if (!isParallel || selected == 0) (*movie)->selectionDuration = added;
  Rect box{};
  GetMovieBox_priv(movie, &box);
  if (box.left >= box.right || box.top >= box.bottom) SetMovieMatrix_priv(movie, nullptr);
  return error;
}

// `data` is NULL for the clipboard. `own` and `opened` hold what is made here and let go of it on
// every return; a handle or importer from the caller stays the caller's.
OSErr paste(Handle data, OSType type, Movie movie, std::uint32_t flags, ComponentInstance importer) {
  const bool isFromClipboard = !data;
  OwnedHandle own;
  OwnedInstance opened;
  OSErr error = noErr;
  if (isFromClipboard) {
    if (!mayUseClipboard()) return componentNotThreadSafeErr;
    if (type == 0) {
      ComponentDescription description{};
      const Component found = IsScrapMovie_priv(nullptr);
      if (!found || GetComponentInfo(found, &description, nullptr) != noErr) return noTypeErr;
      // The importer's subtype, not the flavor: Unicode text arrives here as 'TEXT', and
      // readClipboard looks for both.
      type = description.subtype;
    }
    own.reset(QRMemNewHandle(0, &error));
    if (error == noErr) error = readClipboard(type, own);
    if (error != noErr) return error;
    data = own;
  } else if (type == 0) {
    return paramErr;
  } else if (type == unicodeText && !isMarked(data)) {
    // The mark goes into a copy, as the caller's handle must not change. The call puts the copy's
    // handle into `data`, and `own` takes it over.
    error = QRMemHandToHand(&data);
    if (error != noErr) return error;
    own.reset(data);
    error = markAsUnicode(own);
    if (error != noErr) return error;
  }
  if (!importer) {
    error = openImporter(type, &opened);
    if (error != noErr) return error;
    importer = opened;
    if (isFromClipboard) MovieImportSetFromScrap(importer, true);
  }
  // Asked before the edit begins, so that a user who cancels leaves the movie untouched.
  if (flags & showUserSettingsDialog) error = askUser(importer, data);
  if (error != noErr) return error;
  return editAsWhole(movie, [&] { return import(importer, data, movie, flags & pasteInParallel); });
}

}  // namespace

// Without a track any importer will do, and a movie goes before all else. With one, the importer's
// manufacturer must be the kind of the track's media.
Component IsScrapMovie_priv(Track track) {
  if (!mayUseClipboard()) return nullptr;
  std::vector<OSType> flavors = GetScrapFlavors();
  // A movie is pasted as a movie, also when there is text beside it.
  if (!track && std::find(flavors.begin(), flavors.end(), OSType{'moov'}) != flavors.end())
    flavors = {'moov'};
  const OSType mediaType = isTrack(track) && (*track)->media ? (*(*track)->media)->mediaType : 0;
  // From the back: of several flavors that can be imported, the last in the list wins.
  for (auto flavor = flavors.rbegin(); flavor != flavors.rend(); ++flavor) {
    const ComponentDescription description = importerOf(*flavor, mediaType);
    if (const Component found = FindNextComponent(nullptr, &description)) return found;
  }
  return nullptr;
}

void PasteHandleIntoMovie_priv(Handle data, OSType type, Movie movie, std::uint32_t flags,
                               ComponentInstance importer) {
  if (isValid(movie)) RSetMoviesError_priv(paste(data, type, movie, flags, importer));
}
