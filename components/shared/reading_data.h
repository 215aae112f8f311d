// Reading by any data handler. Some only know the older calls, whose sizes and offsets have 32 bits.
#pragma once

#include "kinemo/calls/data_handler.h"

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

// How much has come so far.
inline ComponentResult getArrivedDataSize(ComponentInstance handler, std::int64_t* size) {
  const ComponentResult result = DataHGetAvailableFileSize64(handler, size);
  if (!notImplemented(result)) return result;
  std::uint32_t shortSize = 0;
  const ComponentResult shortResult = DataHGetAvailableFileSize(handler, &shortSize);
  *size = shortSize;
  return shortResult;
}
