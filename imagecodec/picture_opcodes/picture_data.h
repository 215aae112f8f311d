// The bytes of pictures that are recorded or played, on their way through the current port's procedures.
#pragma once

#include "host/grevel/pictures.h"
#include "host/grevel/procedures.h"
#include "host/memory.h"

// The current port's procedure of a kind, or the standard one where it has none of its own.
template <auto kind>
auto procedureOfPort() {
  GVProcs standard;
  SetStdCProcs(&standard);
  CGrafPtr port;
  GetPort(&port);
  const GVProcs* own = GetPortProcs(port);
  return own && own->*kind ? own->*kind : standard.*kind;
}
inline GetPicProcedure GetPicProc() { return procedureOfPort<&GVProcs::getPic>(); }
bool isStandard(GetPicProcedure procedure);

// --- Writing

void TVPutPicData(const void* data, std::int64_t count);
void putZeroes(std::int64_t count);

// --- Reading. The answer is false when there is a drawing error, also an earlier one.

bool rGetPicData(void* to, std::int64_t count);
bool skipPicData(std::int64_t count);

template <typename T>
bool readPicData(T& value) {
  return rGetPicData(&value, sizeof value);
}

// Appends that many bytes to the handle. It grows with what really comes, because the count may be anything.
// memFullErr, or the drawing error.
[[nodiscard]] OSErr readIntoHandle(Handle handle, std::int64_t count);

// What a picture-read procedure gets in place of a buffer, with a count of 0. One that can move its source by
// the distance does so, and says it. The numbers have the order of the machine.
struct SeekRequest {
  static constexpr OSType isWanted = 'seek', isDone = 'kees';
  OSType tag;
  std::int32_t distance;
};

// Moves the reading position, also backwards. False when the picture comes from somewhere that only goes
// forwards: then nothing has changed. 0 asks whether it can be done.
bool seekInPicture(std::int32_t distance);
