// Pixels of formats in which Grevel does not draw by itself, such as those of video: it reads and changes a copy of
// 32 bits. So it draws in every format of host/pixel_formats.h.
#pragma once

#include <vector>

#include "host/grevel/surface.h"
#include "host/vistrel/rows/rows.h"

class PlainPart {
 public:
  // A part of a record's pixels, in its coordinates. Without a surface where Grevel knows the pixels itself, and
  // where nobody does: see areUnknownPixels().
  PlainPart(const BitMap* record, const Rect& part);

  Surface surface;

  // Before something is drawn into the surface.
  void beginDrawing();
  // Brings what has been drawn into the record's own pixels. All others stay as they are: not every number of theirs
  // comes back from 8 bits.
  void putBack() const;

 private:
  PixelArea area_;
  Rect bounds_{};
  std::vector<Pixel> copy_, before_;
};

// Whether there are pixels, of a format that is in no table. Nothing can be drawn there, or copied from there.
bool areUnknownPixels(const BitMap* record);
// Leaves an error when that is why nothing has been drawn.
void tellOfUnknownPixels(const BitMap* record);
