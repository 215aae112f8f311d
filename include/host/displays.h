// Displays: the machines behind the screens, with their modes.
//
// Every screen device (host/grevel/devices.h) has a display with an identifier, which is never 0. What a mode
// change does to the device can be seen there as soon as the call returns.
#pragma once

#include "host/grevel/devices.h"
#include "host/mirel/object.h"

using PVDirectDisplayID = std::uint32_t;
using PVDisplayErr = std::int32_t;
inline constexpr PVDisplayErr noSuchDisplayErr = 1001, displayRefusesErr = 1000;

PVDirectDisplayID PVMainDisplayID();
// The identifier of a screen device. displayNotFoundErr, and 0, for another device. With `fail` false the
// main display stands for an offscreen device.
OSErr DMGetDisplayIDByGDevice(GDHandle device, PVDirectDisplayID* display, bool fail);
OSErr DMGetGDeviceByDisplayID(PVDirectDisplayID display, GDHandle* device, bool fail);
inline constexpr OSErr displayNotFoundErr = -6229;

// --- Modes are dictionaries of numbers: "Width", "Height", "BitsPerPixel", "RefreshRate" and "Mode", their
// own number. They belong to the display and live as long as the program.

MRArrayRef PVDisplayAvailableModes(PVDirectDisplayID display);
MRDictionaryRef PVDisplayCurrentMode(PVDirectDisplayID display);  // NULL: no such display
std::size_t PVDisplayBitsPerPixel(PVDirectDisplayID display);

// The smallest mode that is at least so large, else the largest one; of several the deepest up to the depth.
// `exact`, which may be NULL, tells whether it is what was asked for.
MRDictionaryRef PVDisplayBestModeForParameters(PVDirectDisplayID display, std::size_t bitsPerPixel,
                                               std::size_t width, std::size_t height, std::uint32_t* exact);
MRDictionaryRef PVDisplayBestModeForParametersAndRefreshRate(PVDirectDisplayID display,
                                                             std::size_t bitsPerPixel, std::size_t width,
                                                             std::size_t height, double refreshRate,
                                                             std::uint32_t* exact);
PVDisplayErr PVDisplaySwitchToMode(PVDirectDisplayID display, MRDictionaryRef mode);

// --- Capturing a display keeps it for this program. Captures are counted: each needs its release. The last
// release brings back the mode that the display had before the first capture.

PVDisplayErr PVDisplayCapture(PVDirectDisplayID display);
PVDisplayErr PVDisplayRelease(PVDirectDisplayID display);
PVDisplayErr PVCaptureAllDisplays();
PVDisplayErr PVReleaseAllDisplays();
bool PVDisplayIsCaptured(PVDirectDisplayID display);

// Called on the main thread after a display got another mode, with its identifier.
using PVDisplayReconfigurationCallback = void (*)(PVDirectDisplayID display, std::uint32_t flags, void* data);
PVDisplayErr PVDisplayRegisterReconfigurationCallback(PVDisplayReconfigurationCallback callback, void* data);
PVDisplayErr PVDisplayRemoveReconfigurationCallback(PVDisplayReconfigurationCallback callback, void* data);
