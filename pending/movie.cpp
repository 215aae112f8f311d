#include "movie/ac3.h"
#include "movie/audio_devices.h"
#include "movie/flash_control.h"

MRStringRef copyDefaultOutputDeviceUID() { return nullptr; }
OSErr setAC3Property(Movie, OSType, const void*) { return 0; }
OSErr initializeFlashSecurityControlState(Movie) { return 0; }
OSErr updateFlashSecurityControlState(Movie, bool) { return 0; }
