// The screens as drawing sees them: pixels that belong to several devices.
#pragma once

#include "host/grevel/devices.h"
#include "host/grevel/plain_part.h"
#include "host/grevel/spans.h"
#include "host/grevel/surface.h"
#include "host/grevel/window_pixels.h"

// As GetMainDevice(), but nobody looks for the machine's display because of it.
GDHandle mainScreen();

// The screen whose pixels begin at the record's address; NULL for pixels in memory.
GDHandle screenOf(const BitMap* record);

// Where the record has pixels, in its coordinates: its bounds, or all screens.
void pixelArea(const BitMap* record, SpanList& area);

// The surface of a screen in the coordinates of a record that is on `on`.
Surface screenSurface(GDHandle screen, const BitMap* record, GDHandle on);

// Calls draw(surface) for every surface that the record's pixels in `area` lie in, with bounds in the record's
// coordinates: one in memory and for a window's own pixels, else one for each screen.
template <typename Draw>
void forEachSurface(const BitMap* record, const Rect& area, Draw draw) {
  const GDHandle on = screenOf(record);
  if (!on || areWindowPixels(record->baseAddr)) {
    if (const Surface surface(record); surface) return draw(surface);
    PlainPart part(record, area);
    if (!part.surface) return tellOfUnknownPixels(record);
    part.beginDrawing();
    draw(part.surface);
    part.putBack();
    return;
  }
  for (GDHandle screen = GetDeviceList(); screen; screen = GetNextDevice(screen)) {
    if (const Surface surface = screenSurface(screen, record, on); surface) draw(surface);
  }
}

// The strip at the top of the main screen that is the menu bar's. The desktop leaves it out.
inline constexpr std::int16_t menuBarHeight = 22;

// Where windows have pixels of their own: the area of all displays, and the main one. The windows' pixels are
// lost, as those of a screen are with a new mode. The main screen gets what of its display has room. A point may
// have several pixels of the displays, across and down.
[[nodiscard]] OSErr setDesktop(const Rect& area, const Rect& mainDisplay, int pixelsInPoint);

// Called after screens have got other modes or places. For the one who keeps the windows.
void setScreensChangedProcedure(void (*procedure)());

// All screens, global.
const SpanList& screenArea();

// Gives the pixel maps of all ports on the screens the form that the main screen has now.
void updateScreenPorts();
