/*
 * Makes, frees and walks device records, and keeps the current device in the thread's state. The
 * list of devices starts with the main screen, which also stands in when SetGDevice() gets NULL.
 */
#include "host/grevel/devices.h"

#include "host/grevel/colors/inverse_tables.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/screens.h"
#include "host/grevel/screens/new_device.h"
#include "host/grevel/thread_state.h"
#include "host/memory.h"

GDHandle newDevice(int depth, const Rect& rect, CTabHandle colors) {
  // The cleared record is what lets a failure halfway be undone: handles not made yet are NULL,
  // and disposeDevice() can be called on what there is.
  const auto device = reinterpret_cast<GDHandle>(QRMemNewHandleClear(sizeof(GDevice)));
  if (!device) return nullptr;
  GDevice& record = **device;
  record.rect = rect;
  record.pixMap = newPixMap(depth, rect, colors);
  // The table is built from the pixel map's own colours, so the map has to exist first.
  if (record.pixMap) record.inverseTable = newInverseTable((**record.pixMap).colorTable, depth);
  if (record.inverseTable) return device;
  disposeDevice(device);
  return nullptr;
}

void disposeDevice(GDHandle device) {
  if (!device || !*device) return;
  // The device is left while its record is still whole; freeing comes after.
  leave(device);
  const GDevice& record = **device;
  DisposePixMap(record.pixMap);
  if (record.inverseTable) QRMemDisposeHandle(reinterpret_cast<Handle>(record.inverseTable));
  QRMemDisposeHandle(reinterpret_cast<Handle>(device));
}

GDHandle GetDeviceList() { return mainScreen(); }
GDHandle GetNextDevice(GDHandle device) { return device ? (**device).next : nullptr; }
GDHandle GetGDevice() { return threadState().device; }
void SetGDevice(GDHandle device) { threadState().device = device ? device : mainScreen(); }

// Nothing is kept that was worked out from a device.
void DeviceChanged(GDHandle) {}

std::int16_t HasDepth(GDHandle, std::int16_t depth, std::uint16_t which, std::uint16_t value) {
  const bool indexed = depth == 1 || depth == 2 || depth == 4 || depth == 8;
  // Bit 0 of `which` says that the choice matters, bit 0 of `value` that grey is wanted. So depth
  // 32 with 1 and 1 gives 0, but with 1 and 0 it gives 1, and depth 8 gives 1 for both.
  const bool greyWanted = which & 1 && value & 1;
  return indexed || (!greyWanted && (depth == 16 || depth == 32));
}
