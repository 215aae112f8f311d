// Offscreen worlds: ports with pixels of their own.
#pragma once

#include "host/grevel/ports.h"
#include "host/types.h"

enum : std::uint32_t {
  noNewDevice = 2,  // the world uses the given device, or the current one
  // 4 and 8 ask for special memory; they change nothing.
};

// A new world of depth 1, 2, 4, 8, 16 or 32 (33 is 1) with the given bounds. Its pixels lie in a handle and
// are not cleared; everything else is as in a new port. The colour table is copied and keeps its seed, NULL
// stands for the standard one. The world makes its own device, over the same pixels, unless the flags say
// otherwise; `device` counts only then.
//
// depthErr for other depths, paramErr for empty bounds, memFullErr. `out` is NULL after any error.
OSErr NewGWorld(GWorldPtr* out, std::int16_t depth, const Rect* bounds, CTabHandle colors, GDHandle device,
                std::uint32_t flags);

// The same world in a new form. Nothing happens when nothing changes, otherwise the picture is lost. After an
// error the world is as it was.
OSErr UpdateGWorld(GWorldPtr* world, std::int16_t depth, const Rect* bounds, CTabHandle colors,
                   GDHandle device, std::uint32_t flags);

// Frees the pixels only when they lie in a handle: memory that was put in their place stays its owner's.
void DisposeGWorld(GWorldPtr world);

// The device that comes with the world, NULL for a port that is none.
GDHandle GetGWorldDevice(GWorldPtr world);
