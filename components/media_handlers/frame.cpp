// Frames of films that were cut off. Where the rest has not come, their files can have zeros.
#include <algorithm>
#include <span>

#include "handler.h"
#include "host/pixel_formats.h"
#include "kinemo/errors.h"
#include "kinemo/image_descriptions.h"
#include "render.h"

namespace {

bool isNothing(std::span<const char> bytes) {
  return std::ranges::all_of(bytes, [](char byte) { return byte == 0; });
}

// Codecs refuse frames of zeros, but not one that only ends so: its upper half would be seen as long as the rest is
// missing. Whole ones can end so, too; the next one begins with something, unless both are black pixels.
bool wasCutOff(MediaHandler* handler, std::int64_t number, OSType codec, std::span<const char> data) {
  constexpr std::size_t enough = 64;
  if (data.size() < enough || !isNothing(data.last(enough / 4))) return false;
  const bool isNeverZero = isVideoFormat(codec);  // that would be green
  if (isNeverZero && isNothing(data)) return true;
  StoredSample next;
  char first[enough];
  return findSample(handler, number + 1, false, &next) == noErr && next.size >= std::int64_t{enough} &&
         (isNeverZero || next.size != std::ssize(data)) &&
         handler->data().read(next.dataRef, next.offset, first, enough) == noErr && isNothing(first);
}

}  // namespace

OSErr readFrame(MediaHandler* handler, std::int64_t number, Handle* description, Handle* data, bool waits) {
  const OSErr error = readSample(handler, number, description, data, waits);
  if (error != noErr) return error;
  const OSType codec = (*reinterpret_cast<ImageDescriptionHandle>(*description))->codec;
  const std::span bytes(**data, static_cast<std::size_t>(QRMemGetHandleSize(*data)));
  return wasCutOff(handler, number, codec, bytes) ? OSErr{damagedFrame} : OSErr{noErr};
}
