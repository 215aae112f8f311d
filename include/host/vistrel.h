// Vistrel: pixel buffers, the clock of video, and display links.
#pragma once

#include "host/displays.h"
#include "host/mirel/object.h"
#include "host/pixel_buffers.h"

// --- Time

// The host's clock as video sees it: microseconds, so many a second.
std::uint64_t VIGetCurrentHostTime();
double VIGetHostClockFrequency();

enum VITimeStampFlags : std::uint64_t {
  videoTimeValid = 0x1,
  hostTimeValid = 0x2,
  refreshPeriodValid = 0x8,
  rateScalarValid = 0x10,
};
struct VITimeStamp {
  std::uint32_t version;  // 0
  std::int32_t videoTimeScale;
  std::int64_t videoTime;
  std::uint64_t hostTime;
  double rateScalar;
  std::int64_t videoRefreshPeriod;  // in the video time scale
  std::uint8_t smpteTime[24];
  std::uint64_t flags;
  std::uint64_t reserved;
};

// --- Display links call a procedure before each refresh of a display, on a thread of their own.

using VIDisplayLinkRef = struct VIDisplayLink*;
// Gets the time of now, and that at which what it draws will be seen. The flags are 0 for now.
using VIDisplayLinkOutputCallback = std::int32_t (*)(VIDisplayLinkRef link, const VITimeStamp* now,
                                                     const VITimeStamp* output, std::uint64_t flagsIn,
                                                     std::uint64_t* flagsOut, void* data);

// Links are core objects; a new one stands still. paramErr: no such display.
OSErr VIDisplayLinkCreateWithPVDisplay(PVDirectDisplayID display, VIDisplayLinkRef* link);
OSErr VIDisplayLinkSetCurrentPVDisplay(VIDisplayLinkRef link, PVDirectDisplayID display);
OSErr VIDisplayLinkSetOutputCallback(VIDisplayLinkRef link, VIDisplayLinkOutputCallback callback, void* data);
bool VIDisplayLinkIsRunning(VIDisplayLinkRef link);
// linkRunningErr and linkStoppedErr when it does so already.
OSErr VIDisplayLinkStart(VIDisplayLinkRef link);
// Does not wait for a call that is under way, and may come from the procedure itself.
OSErr VIDisplayLinkStop(VIDisplayLinkRef link);
inline constexpr OSErr linkRunningErr = -6672, linkStoppedErr = -6673;

// The last release stops the link and waits for a call that is under way, unless it comes from there.
void VIDisplayLinkRelease(VIDisplayLinkRef link);
