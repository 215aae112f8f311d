/*
 * Tells from a handle's block alone whether it holds a movie, track or media record, and records
 * no error.
 */
#include "movie/valid.h"

#include "host/component_call.h"
#include "host/memory.h"
#include "movie/records.h"

namespace {

template <typename Record>
bool leadsTo(Record** record, OSType tag) {
  constexpr Size size = sizeof(Record);
  // The order matters: the tag is read only once the block is known to be large enough.
  return isAddress(reinterpret_cast<ComponentResult>(record)) && *record &&
         QRMemGetHandleSize(reinterpret_cast<Handle>(record)) >= size && (*record)->tag == tag;
}

}  // namespace

bool isMovie(Movie movie) { return leadsTo(movie, 'moov'); }
bool isTrack(Track track) { return leadsTo(track, 'trak'); }
bool isMedia(Media media) { return leadsTo(media, 'mdia'); }
