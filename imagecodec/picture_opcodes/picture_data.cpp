/*
 * Moves picture bytes through the current port's procedures, in pieces small enough for their
 * 16-bit counts. Reading also advances the index from GetGVPlayIndex, so it keeps in step with the
 * source. Skipping tries to seek first and reads the bytes away where the source cannot. The
 * reading functions report the drawing error, so a caller may check once after several reads.
 */
#include "imagecodec/picture_opcodes/picture_data.h"

#include <algorithm>

namespace {

constexpr std::int64_t longestWrite = 0x7FFF, longestRead = 0x4000;

// Adds in 64 bits, so the sum cannot overflow. A place outside the range leaves the index as it
// is.
bool moveIndex(std::int64_t distance) {
  std::int32_t* index = GetGVPlayIndex();
  const std::int64_t place = *index + distance;
  if (place < 0 || place > INT32_MAX) return false;
  *index = static_cast<std::int32_t>(place);
  return true;
}

}  // namespace

bool isStandard(GetPicProcedure procedure) {
  GVProcs standard;
  SetStdCProcs(&standard);
  return procedure == standard.getPic;
}

// 70000 bytes go out as 32767, 32767 and 4466.
void TVPutPicData(const void* data, std::int64_t count) {
  const PutPicProcedure put = procedureOfPort<&GVProcs::putPic>();
  for (auto* next = static_cast<const char*>(data); count > 0;) {
    const std::int64_t piece = std::min(count, longestWrite);
    put(next, static_cast<std::int16_t>(piece));
    next += piece;
    count -= piece;
  }
}

void putZeroes(std::int64_t count) {
  constexpr char zeroes[512] = {};
  for (; count > 0; count -= sizeof zeroes)
    TVPutPicData(zeroes, std::min<std::int64_t>(count, sizeof zeroes));
}

bool rGetPicData(void* to, std::int64_t count) {
  const GetPicProcedure get = GetPicProc();
  for (auto* next = static_cast<char*>(to); count > 0 && GVError() == noErr;) {
    const std::int64_t piece = std::min(count, longestRead);
    get(next, static_cast<std::int16_t>(piece));
    moveIndex(piece);
    next += piece;
    count -= piece;
  }
  return GVError() == noErr;
}

bool skipPicData(std::int64_t count) {
  if (count <= 0) return GVError() == noErr;
  if (count <= INT32_MAX && seekInPicture(static_cast<std::int32_t>(count))) return GVError() == noErr;
  char dropped[2048];
  for (; count > 0; count -= sizeof dropped) {
    if (!rGetPicData(dropped, std::min<std::int64_t>(count, sizeof dropped))) return false;
  }
  return true;
}

// The handle doubles, but grows by at least 1 MB: 5 MB into an empty one makes it 1, 2, 4 and 5
// MB. A count that is far too large thus fails at the reading before much memory is taken.
OSErr readIntoHandle(Handle handle, std::int64_t count) {
  constexpr std::int64_t firstStep = 1 << 20;
  while (count > 0) {
    const Size there = QRMemGetHandleSize(handle);
    const std::int64_t step = std::min(count, std::max<std::int64_t>(there, firstStep));
    if (QRMemSetHandleSize(handle, static_cast<Size>(there + step)) != noErr) return memFullErr;
    if (!rGetPicData(*handle + there, step)) return GVError();
    count -= step;
  }
  return noErr;
}

bool seekInPicture(std::int32_t distance) {
  const GetPicProcedure get = GetPicProc();
  if (isStandard(get)) return moveIndex(distance);
  // The count of 0 asks for no bytes, so a procedure that does not know the request leaves the tag
  // alone, which means no.
  SeekRequest request{SeekRequest::isWanted, distance};
  get(&request, 0);
  return request.tag == SeekRequest::isDone && moveIndex(distance);
}
