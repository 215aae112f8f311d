/*
 * Keeps the settings of the compositor's tracks and of the whole picture, which arrive as tagged
 * values. Both set() methods check a value's size before they store it, so a call that fails
 * leaves the old setting. Setting a layer does not move a port: sort() has to follow, and answers
 * of activeAt() go by the order of that moment.
 */
#include "layout.h"

#include <algorithm>

#include "properties.h"

namespace {

// Buffers come as addresses, and are retained.
OSErr readImage(std::uint32_t size, const void* value, Image* image) {
  VIPixelBufferRef buffer = nullptr;
  const OSErr error = readProperty(size, value, &buffer);
  if (error == noErr) *image = Image::retained(buffer);
  return error;
}

}  // namespace

OSErr PortLayout::set(OSType property, std::uint32_t size, const void* value) {
  switch (property) {
    case 'vtid':
      return size == sizeof(std::int32_t) ? noErr : OSErr{bufferTooSmall};
    case 'vmtx':
      return readProperty(size, value, &matrix);
    case 'vwid':
      return readProperty(size, value, &width);
    case 'vhit':
      return readProperty(size, value, &height);
    case 'vlay':
      return readProperty(size, value, &layer);
    case 'vmat':
      return readImage(size, value, &matte);
    case 'vxfr': {
      TrackTransfer transfer{};
      if (const OSErr error = readProperty(size, value, &transfer)) return error;
      mode = transfer.mode;
      color = transfer.color;
      return noErr;
    }
    case 'vcia': {
      TrackActivity activity{};
      if (const OSErr error = readProperty(size, value, &activity)) return error;
      // Reads the old state, so it has to come before isActive is overwritten. If a track is seen
      // now, at 300, and is to vanish at 500, changes becomes 500: it is seen at 499 and not at
      // 500.
      wasActive = isActiveAt(VIGetCurrentHostTime());
      isActive = activity.isActive;
      // No host time is below 0, so wasActive then has no effect.
      changes = wasActive == isActive ? 0 : activity.hostTime;
      return noErr;
    }
    default:
      return noSuchProperty;
  }
}

// wasActive is left out: it is the opposite of isActive when changes is not 0, and has no effect
// otherwise.
bool PortLayout::operator==(const PortLayout& other) const {
  return input == other.input && order == other.order && layer == other.layer && matrix == other.matrix &&
         width == other.width && height == other.height && mode == other.mode && color == other.color &&
         matte == other.matte && isActive == other.isActive && changes == other.changes;
}

OSErr Layout::set(OSType propertyClass, OSType property, std::uint32_t size, const void* value) {
  if (propertyClass == 'visu' && property == 'bclr') return readProperty(size, value, &background);
  if (propertyClass == 'visu' && property == 'mbxc') return readProperty(size, value, &boxColor);
  if (propertyClass == 'visu' && property == 'mbxd') return readProperty(size, value, &drawsBox);
  if (propertyClass == 'vcom' && property == 'mbox') return readProperty(size, value, &box);
  if (propertyClass == 'vcom' && property == 'mclp') return readImage(size, value, &mask);
  return noSuchProperty;
}

void Layout::sort() {
  std::stable_sort(ports.begin(), ports.end(), [](const PortLayout& a, const PortLayout& b) {
    // Layers 0, 2 and -1 end up as 2, 0, -1.
    return a.layer != b.layer ? a.layer > b.layer : a.order < b.order;
  });
}

std::vector<bool> Layout::activeAt(std::uint64_t hostTime) const {
  std::vector<bool> active;
  for (const PortLayout& each : ports) active.push_back(each.isActiveAt(hostTime));
  return active;
}

bool Layout::operator==(const Layout& other) const {
  return box == other.box && mask == other.mask && background == other.background &&
         boxColor == other.boxColor && drawsBox == other.drawsBox && ports == other.ports;
}
