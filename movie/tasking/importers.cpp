// Importers that still load: the movie grows while it plays.
#include <algorithm>

#include "editing/coming_media.h"
#include "foundation/idle_manager.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/error_numbers.h"
#include "movie/load_state.h"
#include "movie/records.h"
#include "movie/tasking/pass.h"
#include "moviefile/opening.h"
#include "ui/interaction.h"

namespace {

LoadingImporter* entries(Movie movie) {
  return reinterpret_cast<LoadingImporter*>(*(*movie)->importing.loadingImporters);
}

std::size_t countOf(Movie movie) {
  return isGone(movie) ? 0 : rowsIn<LoadingImporter>((*movie)->importing.loadingImporters).size();
}

// dataStillArriving while it reads, or why it cannot say. One that tells no state is listed for as long as it
// reads.
OSErr whyUnfinished(ComponentInstance importer) {
  std::int32_t state = loadStateComplete;
  const ComponentResult result = MovieImportGetLoadState(importer, &state);
  if (result != noErr && !notImplemented(result)) return static_cast<OSErr>(result);
  return result == noErr && state >= loadStateComplete ? OSErr{noErr} : dataStillArriving;
}

bool hasFailed(ComponentInstance importer) {
  std::int32_t state = loadStateComplete;
  const ComponentResult result = MovieImportGetLoadState(importer, &state);
  return result == noErr ? state == loadStateError : !notImplemented(result);
}

void remove(Movie movie, std::size_t index) {
  const LoadingImporter entry = entries(movie)[index];
  const std::size_t left = countOf(movie) - 1;
  Handle& list = (*movie)->importing.loadingImporters;
  if (left == 0) {
    QRMemDisposeHandle(list);
    list = nullptr;
  } else {
    LoadingImporter* all = entries(movie);
    std::copy(all + index + 1, all + left + 1, all + index);
    QRMemSetHandleSize(list, static_cast<Size>(left * sizeof(LoadingImporter)));
  }
  CloseComponent(entry.importer);
  KMIdleManagerClose_priv(entry.idleManager);
}

// Lets an importer go on. False: it has not finished, or the movie is gone.
bool goOn(Movie movie, std::size_t index, OSErr* error) {
  const ComponentInstance importer = entries(movie)[index].importer;
  const bool hadFailed = hasFailed(importer);
  std::uint32_t did = 0;
  {
    const ImportersTurn turn(movie);
    *error = static_cast<OSErr>(MovieImportIdle(importer, 0, &did));
  }
  if (isGone(movie)) return false;
  // One that has not finished may find its server again.
  const bool isKept = *error != noErr && *error != dataStillArriving;
  if (isKept || (hadFailed && *error == noErr)) (*movie)->importing.error = *error;
  if (!(did & importHasFinished)) return false;
  remove(movie, index);
  if (countOf(movie) == 0) expectNoMedia(movie);
  if (*error == noErr && countOf(movie) == 0) callMovieStructureAvailableCallbackIfNecessary(movie);
  return true;
}

}  // namespace

OSErr finishImport(Movie movie) {
  // A client who hears of the edits that an importer makes may want to save or copy the movie at once.
  if (ImportersTurn::isOn(movie)) return dataStillArriving;
  const UserIsLeftAlone alone(movie);
  OSErr error = noErr;
  for (std::size_t i = 0; i < countOf(movie) && error == noErr;) {
    const ComponentInstance importer = entries(movie)[i].importer;
    if (whyUnfinished(importer) != noErr) {
      if (goOn(movie, i, &error)) continue;
      if (error == noErr && !isGone(movie)) error = whyUnfinished(importer);
    }
    ++i;
  }
  return error;
}

// Tracks may be read one after the other. Texts and others may have nothing to say for long.
OSErr finishImport(Movie movie, TimeValue64 end) {
  if (!(*movie)->importing.loadingImporters) return noErr;
  const TimeValue before = (*movie)->duration;
  TimeValue known = before;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const TrackType& track = **(*movie)->tracks[i];
    const OSType type = track.media ? (*track.media)->mediaType : 0;
    if (type == 'vide' || type == 'soun') known = std::min(known, completeUntil((*movie)->tracks[i]));
  }
  if (end < known) return noErr;
  const OSErr error = finishImport(movie);
  // Who asked for all that there was does not want a part of what there is now.
  return error == noErr && !isGone(movie) && (*movie)->duration != before ? dataStillArriving : error;
}

void idleImporters(Movie movie) {
  if (ImportersTurn::isOn(movie)) return;
  for (std::size_t i = 0; i < countOf(movie);) {
    OSErr error = noErr;
    if (!isDue(entries(movie)[i].idleManager) || !goOn(movie, i, &error)) ++i;
  }
}
