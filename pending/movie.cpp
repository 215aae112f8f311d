#include "host/memory.h"
#include "movie/ac3.h"
#include "movie/audio_devices.h"
#include "movie/flash_control.h"
#include "movie/movie_properties.h"

MRStringRef copyDefaultOutputDeviceUID() { return nullptr; }
OSErr setAC3Property(Movie, OSType, const void*) { return 0; }
OSErr initializeFlashSecurityControlState(Movie) { return 0; }
OSErr updateFlashSecurityControlState(Movie, bool) { return 0; }

OSErr GetMoviePropertyAtom_priv(Movie movie, KMAtomContainer* properties) {
  KMAtomContainer copy = (*movie)->info.propertyAtom;
  const OSErr error = copy ? QRMemHandToHand(&copy) : OSErr{0};
  *properties = error ? nullptr : copy;
  return error;
}
