/*
 * Packs rows of pixels by replacing runs of equal units, and unpacks them again. packRow collects
 * plain units until repeatsAt finds a run that is worth it, writes both groups and goes on behind
 * them. unpackRow tests the room on both sides before it copies a group, so damaged bytes make it
 * stop with false.
 */
#include "host/grevel/pictures/packed_rows.h"

#include <algorithm>
#include <cstring>

namespace {

// Control bytes: below this so many units + 1 follow, above it the next unit stands 257 - n times.
constexpr std::uint8_t nothing = 0x80;
// A run of 128 has the control byte 257 - 128 = 129, the first above `nothing`, and 128 plain
// units have 127, the last below.
constexpr std::size_t longestRun = 128;

std::size_t repeatsAt(const std::uint8_t* at, const std::uint8_t* end, std::size_t unit) {
  std::size_t count = 1;
  while (count < longestRun && at + (count + 1) * unit <= end &&
         std::memcmp(at, at + count * unit, unit) == 0)
    ++count;
  return count;
}

}  // namespace

std::size_t packRow(const std::uint8_t* row, std::size_t rowBytes, int unitBytes, std::uint8_t* packed) {
  const std::size_t unit = unitBytes;
  const std::size_t worthIt = unit == 1 ? 3 : 2;  // a shorter run takes no less room than plain units
  const std::uint8_t* const end = row + rowBytes;
  std::uint8_t* out = packed;
  while (row < end) {
    const std::uint8_t* next = row;
    std::size_t repeats = 0;
    while (next < end && next < row + longestRun * unit) {
      repeats = repeatsAt(next, end, unit);
      if (repeats >= worthIt) break;
      next += repeats * unit;
      repeats = 0;
    }
    // A pair of equal bytes is too short for a run and counts as plain, which can carry `next`
    // from 127 to 129 units. The unit too many is left for the next group.
    next = std::min(next, row + longestRun * unit);
    if (next > row) {
      *out++ = static_cast<std::uint8_t>((next - row) / unit - 1);
      out = std::copy(row, next, out);
    }
    if (repeats >= worthIt) {
      *out++ = static_cast<std::uint8_t>(257 - repeats);
      out = std::copy(next, next + unit, out);
      next += repeats * unit;
    }
    row = next;
  }
  // This makes the number of bytes even, and unpackRow passes over it.
  if ((out - packed) % 2) *out++ = nothing;
  return out - packed;
}

bool unpackRow(const std::uint8_t* packed, std::size_t count, int unitBytes, std::uint8_t* row,
               std::size_t rowBytes) {
  const std::size_t unit = unitBytes;
  const std::uint8_t* const packedEnd = packed + count;
  std::uint8_t* const rowEnd = row + rowBytes;
  while (packed < packedEnd) {
    const std::uint8_t control = *packed++;
    if (control == nothing) continue;
    const bool repeated = control > nothing;
    const std::size_t units = repeated ? 257 - control : control + 1, bytes = units * unit;
    const std::size_t taken = repeated ? unit : bytes;
    if (static_cast<std::size_t>(packedEnd - packed) < taken) return false;
    if (static_cast<std::size_t>(rowEnd - row) < bytes) return false;
    if (!repeated) {
      std::memcpy(row, packed, bytes);
      row += bytes;
    } else {
      for (std::size_t i = 0; i < units; ++i) row = std::copy(packed, packed + unit, row);
    }
    packed += taken;
  }
  return row == rowEnd;
}
