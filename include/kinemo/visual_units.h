// Visual units: components of type 'kmvu' that work on images on their way into a visual context. A movie
// makes its pictures with them; their calls are in kinemo/calls/visual_context.h.
//
// What a movie sets on the compositor ('vcom'), class 'vcom' unless said otherwise:
//   'mbox'          Rect: what of the display the movie fills; the size of its images
//   'mclp'          VIPixelBufferRef, or NULL: where in its box there are tracks
//   'visu' 'bclr'   ARGBColor: behind everything
//   'visu' 'mbxc'   ARGBColor: in the box, where there are no tracks, if 'visu' 'mbxd' (bool) is on
// and on each of its ports, one for each track:
//   'vtid'          std::int32_t: the track's ID. Of two tracks in one layer the one that was named later is
//                   in front.
//   'vmtx'          MatrixRecord: from the track to the display
//   'vwid' 'vhit'   Fixed: the track's size, to which its images are stretched
//   'vlay'          std::int32_t: lower numbers are in front
//   'vxfr'          TrackTransfer
//   'vmat'          VIPixelBufferRef, or NULL: how much of each pixel is seen; the port retains it
//   'vcia'          TrackActivity
// On the unit that adjusts colours ('vadj'), class 'visu': 'vbrt', 'vcon', 'vsat' and 'vhue' (float).
// On the unit that puts fields together ('dint'), class 'dint': 'enbl' (bool) whether it does, 'blnd' (bool)
// by mixing both.
// On the first two: 'visu' 'vuci' (bool): use the graphics hardware; 'vunt' 'psth' (bool): pass images on
// untouched where nothing is to be done.
#pragma once

#include "host/grevel/colors.h"
#include "host/types.h"
#include "kinemo/types.h"

struct ARGBColor {
  std::uint16_t alpha, red, green, blue;
  constexpr bool operator==(const ARGBColor&) const = default;
  constexpr RGBColor rgb() const { return {red, green, blue}; }
};

#pragma pack(push, 2)

// How a track mixes with what lies behind it: a transfer mode with its colour.
struct TrackTransfer {
  std::int32_t mode;
  RGBColor color;
};

// From a time of the host on the track is seen, or no longer.
struct TrackActivity {
  std::uint64_t hostTime;  // 0: at once
  bool isActive;
};

#pragma pack(pop)
static_assert(sizeof(TrackTransfer) == 10 && sizeof(TrackActivity) == 10);

// A media handler calls it after it has drawn. The reference constant is that of MediaSetDidDrawCallback.
using MediaDidDrawCallback = OSErr (*)(Word info, Word refCon);
