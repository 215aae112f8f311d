/*
 * Reports no default output device and accepts AC3 properties without keeping them.
 */
#include "movie/ac3.h"
#include "movie/audio_devices.h"

MRStringRef copyDefaultOutputDeviceUID() { return nullptr; }
OSErr setAC3Property(Movie, OSType, const void*) { return 0; }
