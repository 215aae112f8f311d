// Small values that controllers and scripts keep with a movie.
#include <cstring>

#include "foundation/movie_list.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/calls/network_status.h"
#include "movie/change.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "update/update_check.h"

namespace {

// The type of the value decides how many bytes are written, so changing the type of a field in the
// record also changes what callers must make room for. Copying bytes puts no demand on the
// alignment of the answer.
template <typename T>
OSErr put(void* answer, T value) {
  std::memcpy(answer, &value, sizeof value);
  return noErr;
}

bool everythingIsImported(const MovieType& movie) {
  constexpr std::int32_t complete = 100000;
  const Handle importers = movie.importing.loadingImporters;
  // The rows are looked up afresh at each use, so no pointer into the handle is held across the
  // call to an importer. An empty list counts as finished.
  for (std::size_t i = 0; i < rowsIn<LoadingImporter>(importers).size(); ++i) {
    std::int32_t state = 0;
    const ComponentInstance importer = rowsIn<LoadingImporter>(importers)[i].importer;
    // An importer that cannot tell its state counts as unfinished, just as one at 99999 does.
    if (MovieImportGetLoadState(importer, &state) != noErr || state < complete) return false;
  }
  return true;
}

// NULL after the last movie, and for one that is gone.
Movie movieAfter(Movie movie) {
  if (!movie) return movieListEntry(0).movie;
  // Places count from 1 while list entries count from 0, so the place of a movie is also the index
  // of the one after it: the first movie has place 1, and entry 1 is the second.
  const std::int32_t place = rValidateMovie(movie) ? FindMovieInGlobals_priv(movie) : 0;
  return place > 0 ? movieListEntry(place).movie : nullptr;
}

// The first two selectors take a movie that may be gone, and say so in their answer. The other two
// read its record and therefore need a valid one.
OSErr answerRequest(const MoviePrivateRequest& request, void* answer) {
  Movie movie = request.movie;
  switch (request.selector) {
    case 'next':
      return put(answer, movieAfter(movie));
    case 'vlid':
      return put(answer, rValidateMovie(movie));
    case 'info':
      return isMovie(movie) ? put(answer, (*movie)->info.objectToken) : invalidMovie;
    case 'cont':
      return isMovie(movie) ? put(answer, (*movie)->controller.instance) : invalidMovie;
    default:
      return paramErr;
  }
}

void allowUpdateCheck() {
  constexpr std::int32_t isConnected = 1;
  std::int32_t status = 0;
  {
    // The inner block ends the life of the network component before the update check starts.
    OwnedInstance network;
    if (OpenADefaultComponent('nets', 'nets', network.out()) != noErr) return;
    if (NetworkStatusGetCurrent(network, &status) != noErr) return;
  }
  if (status == isConnected) DoMovieUpdateCheck_priv(nullptr, 0);
}

}  // namespace

bool rValidateMovie(Movie movie) { return isMovie(movie); }
bool rValidateTrack(Track track) { return isTrack(track); }
bool rValidateMedia(Media media) { return isMedia(media); }

OSErr KMGetMoviePrivateInfo_priv(OSType selector, Word owner, void* answer) {
  if (!answer || owner == Word()) return paramErr;
  // For this selector the owner is a pointer to a request, and for the next one a track. Both have
  // to be handled before the owner is tested as a movie below.
  if (selector == 'omgr') return answerRequest(*owner.to<const MoviePrivateRequest*>(), answer);
  if (selector == 'altg') {
    const auto track = owner.to<Track>();
    return isTrack(track) ? put(answer, (*track)->alternateGroup) : OSErr{paramErr};
  }
  if (!isMovie(owner.to<Movie>())) return paramErr;
  const MovieType& movie = **owner.to<Movie>();
  switch (selector) {
    case 'mctx':
      return put(answer, movie.movieUUID);
    case 'seed':
      return put(answer, changesOf(owner.to<Movie>()));
    case 'msta':
      return put(answer, movie.loading.status);
    case 'flti':
      return put(answer, movie.info.fltiValue);
    case 'isgo':
      return put(answer, movie.info.isgoFlag);
    case 'flpr':
      return put(answer, movie.info.flprFlag);
    case 'idon':
      return put(answer, everythingIsImported(movie));
    default:
      return paramErr;
  }
}

OSErr KMSetMoviePrivateInfo_priv(OSType selector, Word owner, std::uint32_t value) {
  const auto handle = owner.to<Movie>();
  if (!isMovie(handle)) return paramErr;
  MovieType& movie = **handle;
  // Flags keep the low eight bits alone, so a value of 0x100 is stored as 0.
  const auto byte = static_cast<std::uint8_t>(value);
  switch (selector) {
    case 'flpr':
      movie.info.flprFlag = byte;
      break;
    case 'msta':
      movie.loading.status = static_cast<std::int32_t>(value);
      break;
    case 'omgr':
      // What is set here is read back by the 'info' request in answerRequest, not by a selector of
      // the same name.
      movie.info.objectToken = value;
      break;
    case 'flti':
      movie.info.fltiValue = value;
      break;
    case 'isgo':
      movie.info.isgoFlag = byte;
      break;
    case 'dbcs':
      // Freezes nest: two calls with a nonzero value need two with zero to undo them. Surplus
      // calls with zero stop at 0 instead of going negative.
      if (value) {
        ++movie.seedsFrozen;
      } else if (movie.seedsFrozen > 0) {
        --movie.seedsFrozen;
      }
      break;
    case 'aicb':
      // The record holds the opposite sense, so a value of 0 turns the flag on. The same goes for
      // the next selector.
      movie.tasking.noTaskCallBacks = byte == 0;
      break;
    case 'aidl':
      movie.info.aidlOff = byte == 0;
      break;
    case 'aupc':
      movie.info.updateCheckAllowed = byte;
      // Each call that allows the check also tries to start one, after the flag has been stored.
      if (byte) allowUpdateCheck();
      break;
    default:
      return paramErr;
  }
  return noErr;
}
