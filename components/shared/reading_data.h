// Reading by any data handler. Some only know the older calls, whose sizes and offsets have 32 bits.
#pragma once

#include "kinemo/calls/data_handler.h"
#include "kinemo/error_numbers.h"

// Waits until the data is there.
inline ComponentResult readData(ComponentInstance handler, std::int64_t offset, void* bytes,
                                std::int64_t count) {
  const ComponentResult result = DataHScheduleData64(handler, bytes, &offset, count, 0, nullptr, nullptr);
  return notImplemented(result) && offset <= INT32_MAX
             ? DataHScheduleData(handler, bytes, offset, count, 0, nullptr, nullptr)
             : result;
}

inline ComponentResult getDataSize(ComponentInstance handler, std::int64_t* size) {
  const ComponentResult result = DataHGetFileSize64(handler, size);
  if (!notImplemented(result)) return result;
  std::uint32_t shortSize = 0;
  const ComponentResult shortResult = DataHGetFileSize(handler, &shortSize);
  *size = shortSize;
  return shortResult;
}

// How much there will be; dataStillArriving while nobody knows.
inline ComponentResult getFinalDataSize(ComponentInstance handler, std::int64_t* size) {
  const ComponentResult result = DataHGetFileSizeAsync(handler, size, nullptr, 0);
  return notImplemented(result) ? getDataSize(handler, size) : result;
}

// Whether a stretch is there: dataStillArriving while it is on its way, any other error when it will never
// come. Some handlers have parts that lie behind what is missing, and load first what they are asked for.
// Others do not know this call.
inline ComponentResult askForData(ComponentInstance handler, std::int64_t offset, std::int64_t count) {
  std::int64_t missing = 0;
  Size missingCount = 0;
  const ComponentResult result =
      DataHGetDataAvailability64(handler, &offset, static_cast<Size>(count), &missing, &missingCount);
  return result == noErr && missingCount > 0 ? ComponentResult{dataStillArriving} : result;
}

// How much has come so far, without a gap from the beginning on.
inline ComponentResult getArrivedDataSize(ComponentInstance handler, std::int64_t* size) {
  const ComponentResult result = DataHGetAvailableFileSize64(handler, size);
  if (!notImplemented(result)) return result;
  std::uint32_t shortSize = 0;
  const ComponentResult shortResult = DataHGetAvailableFileSize(handler, &shortSize);
  *size = shortSize;
  return shortResult;
}
