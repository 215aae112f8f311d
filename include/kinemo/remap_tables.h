// Tables that give codecs the pixels of a device for the colours that they produce. Tables are shared:
// everybody who made or updated one disposes of it once.
#pragma once

#include "host/grevel/devices.h"
#include "kinemo/types.h"

enum RemapFlags : std::uint16_t {
  // What a table is; the second one is also what is asked for.
  remapTableChangesNothing = 0x8000,  // every index stands for itself
  remapTableIsBlueNoise = 0x4000,
  // What a call has found out.
  remapIsNeeded = 0x8000,  // the table changes pixels
  remapTableIsNew = 0x4000,
};

// What every table begins with. The seeds are those of the colour tables of the source, 0 for none, and of
// the device.
struct RemapTable {
  std::uint32_t sourceSeed, deviceSeed;
  std::int16_t pixelSize;  // of the device
  std::uint16_t flags;
};
static_assert(sizeof(RemapTable) == 12);

// For a source with a colour table: an entry for each of its 256 indices, as it is written into the pixels.
// In pixels of 1 bit it is 4 rows of 8, in those of 8 and 16 bits the same pixel repeated.
struct ColorRemapTable {
  RemapTable head;
  Big<std::uint32_t> entries[256];
};
// The same for pixels of 4 bits: 16 of them for each index, in 2 rows of 8.
struct PatternRemapTable {
  RemapTable head;
  Big<std::uint32_t> entries[256][2];
};

// For a source without one, on a device with one: 4 pixels for each cell of 32 x 32 x 16 colours. The cell of
// a colour is red / 8 * 512 + green / 8 * 16 + blue / 17.
struct ColorCubeTable {
  RemapTable head;
  Big<std::uint32_t> cells[32 * 32 * 16];
};

// Thresholds for dithering, 64 x 64, and a table that limits a sum: `limit[-24]` to `limit[279]` are 0 to
// 255.
struct BlueNoiseTable {
  RemapTable head;
  std::uint8_t thresholds[4096];
  const std::uint8_t* limit;
  std::uint8_t below[24], values[256], above[24];
};
#if __SIZEOF_POINTER__ == 4
static_assert(sizeof(BlueNoiseTable) == 4416);
#endif

// A place for a table that is shared.
struct RemapSlot {
  Handle table;
  std::int32_t uses;
  std::uint16_t mark;
};

extern "C" {

// The table for a source colour table, or for none, on a device; NULL is the current one. `flags` may ask for
// the blue noise. The table is NULL when none is needed. `result` may be NULL.
OSErr MakeRemapTable(CTabHandle source, GDHandle device, Handle* table, std::uint16_t flags,
                     std::uint16_t* result);
// The same for somebody who has a table, or NULL: it is kept as long as it fits.
OSErr UpdateRemapTable(CTabHandle source, GDHandle device, Handle* table, std::uint16_t flags,
                       std::uint16_t* result);
OSErr DisposeRemapTable(Handle table);
// Has nothing to do: tables stay where they are.
OSErr LockRemapTable(Handle table);

// The colour cube of a device, in its slot. -1 when all slots are in use.
OSErr MakeDitherTable(GDHandle device, RemapSlot** slot);
OSErr DisposeDitherTable(RemapSlot* slot);

}  // extern "C"
