/*
 * Works out two frame rates: one from the number of samples and their duration, the other from
 * pictures counted while they are shown. For the second, start opens a window, frameIsShown fills
 * it and closes it after a second, and perSecond reads it. Both rates go through rateOf and are
 * answered by getVideoProperty.
 */
#include "frame_rate.h"

#include <algorithm>
#include <cstring>

#include "handler.h"
#include "host/clock.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "render.h"

namespace {

constexpr std::uint64_t second = 1000000;

std::uint64_t now() {
  std::uint64_t time = 0;
  Microseconds(&time);
  return time;
}

// Gives 16.16 fixed point: 45 pictures in 1.5 seconds are 30, stored as 1966080. The limit keeps
// the whole part within a signed 32-bit value.
Fixed rateOf(double count, double seconds) {
  constexpr double most = 32767;
  return seconds > 0 ? static_cast<Fixed>(std::min(count / seconds, most) * 65536) : 0;
}

bool isFrameRate(OSType propertyClass, OSType property) {
  return propertyClass == 'time' && (property == 'frte' || property == 'rrte');
}

}  // namespace

void RunningFrameRate::start() {
  since_ = now();
  count_ = 0;
  last_ = 0;
}

void RunningFrameRate::frameIsShown() {
  const std::uint64_t time = now();
  if (time - since_ >= second) {
    last_ = rateOf(count_, static_cast<double>(time - since_) / second);
    since_ = time;
    count_ = 0;
  }
  // The picture that closes a window is counted in the next one, so 25 intervals of 40 ms give 25
  // and not 26.
  ++count_;
}

Fixed RunningFrameRate::perSecond() const {
  const std::uint64_t passed = now() - since_;
  // Once a second has passed without a new picture, the old rate no longer holds: the count is
  // divided by a growing time and sinks towards 0.
  return last_ != 0 && passed < second ? last_ : rateOf(count_, static_cast<double>(passed) / second);
}

OSErr getVideoPropertyInfo(MediaHandler*, OSType propertyClass, OSType property, OSType* type,
                           std::uint32_t* size, std::uint32_t* flags) {
  if (!isFrameRate(propertyClass, property)) return noSuchProperty;
  store(type, OSType{'fixd'});
  store(size, sizeof(Fixed));
  store(flags, propertyIsReadable);
  return noErr;
}

OSErr getVideoProperty(MediaHandler* handler, OSType propertyClass, OSType property, std::uint32_t size,
                       void* value, std::uint32_t* used) {
  if (!isFrameRate(propertyClass, property))
    return getMissingComponents(handler, propertyClass, property, size, value, used);
  if (!value) return paramErr;
  if (size < sizeof(Fixed)) return bufferTooSmall;
  const Display& display = handler->display;
  const Samples& samples = handler->samples();
  if (samples.count() == 0) return propertyNotAvailable;
  // 240 samples at a scale of 600 that last 6000 units give 24.
  const Fixed rate = property == 'frte'  ? rateOf(static_cast<double>(samples.count()) * display.mediaScale,
                                                  static_cast<double>(samples.decodeDuration()))
                     : display.rate == 0 ? 0
                                         : display.frames.perSecond();
  std::memcpy(value, &rate, sizeof rate);
  store(used, sizeof rate);
  return noErr;
}
