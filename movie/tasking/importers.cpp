// Importers that still load: the movie grows while it plays.
#include <algorithm>

#include "foundation/idle_manager.h"
#include "host/memory.h"
#include "kinemo/calls/movie_importer.h"
#include "movie/records.h"
#include "movie/tasking/pass.h"
#include "moviefile/opening.h"

namespace {

constexpr std::uint32_t hasFinished = 0x40;

LoadingImporter* entries(Movie movie) {
  return reinterpret_cast<LoadingImporter*>(*(*movie)->importing.loadingImporters);
}

std::size_t countOf(Movie movie) {
  Handle list = isGone(movie) ? nullptr : (*movie)->importing.loadingImporters;
  return list ? static_cast<std::size_t>(QRMemGetHandleSize(list)) / sizeof(LoadingImporter) : 0;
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

}  // namespace

void idleImporters(Movie movie) {
  for (std::size_t i = 0; i < countOf(movie);) {
    const LoadingImporter entry = entries(movie)[i];
    std::uint32_t did = 0;
    OSErr error = noErr;
    if (isDue(entry.idleManager)) error = static_cast<OSErr>(MovieImportIdle(entry.importer, 0, &did));
    if (!(did & hasFinished)) {
      ++i;
      continue;
    }
    if (isGone(movie)) return;
    if (error != noErr) (*movie)->importing.error = error;
    remove(movie, i);
    if (error == noErr && countOf(movie) == 0) callMovieStructureAvailableCallbackIfNecessary(movie);
  }
}
