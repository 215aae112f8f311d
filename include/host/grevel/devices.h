// Devices: what colours are matched with. Each screen is one, and most offscreen worlds have their own.
#pragma once

#include "host/grevel/ports.h"
#include "host/types.h"

struct GDevice {
  std::int16_t reference;  // other than 0 for a screen
  std::uint16_t flags;     // deviceIsScreen and deviceIsActive, both or neither
  Rect rect;               // global
  PixMapHandle pixMap;
  ITabHandle inverseTable;
  void* searchProcedures;  // always NULL
  GDHandle next;           // in the list of screens
};

enum : std::uint16_t { deviceIsScreen = 0x2000, deviceIsActive = 0x8000 };

// The screens, the main one first; NULL at the end.
GDHandle GetDeviceList();
GDHandle GetNextDevice(GDHandle device);
GDHandle GetMainDevice();

// The thread's current device. NULL sets the main one.
GDHandle GetGDevice();
void SetGDevice(GDHandle device);

// Must be called after fields of the device or of its pixel map were changed in place.
void DeviceChanged(GDHandle device);

// Whether a screen can have this depth: 0 for no. With `which` 1 a `value` of 1 asks for greys, 0 for
// colours.
std::int16_t HasDepth(GDHandle device, std::int16_t depth, std::uint16_t which, std::uint16_t value);

// The main screen's pixels. A port whose pixel map has this base address is on the screen, and what is drawn
// there reaches every screen that it crosses.
void GetGVGlobalsScreenBits(BitMap* bits);

// The desktop: all screens at first. It is the live region, and callers change it in place.
RgnHandle GetGrayRgn();
