/*
 * Finds out how large a data handler's data is and how much of it has come, for data that may
 * still be loading. ArrivingStorage keeps both in one FileSizeInfo, which look brings up to date.
 * Its read compares a request with that and answers dataStillArriving, or passes the request on to
 * HandlerStorage.
 */
#include "moviefile/open/arriving_data.h"

#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"

namespace {

ComponentResult askSize(ComponentInstance handler, std::int64_t* size) {
  *size = 0;
  return DataHGetFileSizeAsync(handler, size, nullptr, 0);
}

// The byte is thrown away: asking for it is what makes some handlers begin to load.
void readFirstByte(ComponentInstance handler) {
  char first;
  DataHScheduleData(handler, &first, 0, sizeof first, 0, nullptr, nullptr);
}

}  // namespace

ComponentResult getAvailableFileSize(ComponentInstance dataHandler, std::int64_t* size) {
  ComponentResult result = DataHGetAvailableFileSize64(dataHandler, size);
  // Only a handler without the 64-bit call is asked the 32-bit one; other errors go back as they
  // are. On failure of the short call size keeps its value, which updateFileSizeInfo builds on.
  if (!notImplemented(result)) return result;
  std::uint32_t shortSize = 0;
  result = DataHGetAvailableFileSize(dataHandler, &shortSize);
  if (result == noErr) *size = shortSize;
  return result;
}

OSErr carefullyGetFileSize(ComponentInstance dataHandler, std::int64_t* size) {
  const ComponentResult result = askSize(dataHandler, size);
  // A size of 0 is not believed yet, since a handler that has not begun may say the same.
  if (result == dataStillArriving || (result == noErr && *size != 0)) return static_cast<OSErr>(result);
  *size = 0;
  if (getAvailableFileSize(dataHandler, size) != noErr) return HandlerStorage(dataHandler).getSize(size);
  // So little is what a handler has that has not begun.
  if (*size >= 10) return noErr;
  readFirstByte(dataHandler);
  const ComponentResult again = askSize(dataHandler, size);
  if (again == noErr && *size != 0) return noErr;
  getAvailableFileSize(dataHandler, size);
  // Truly empty data also gets here, but with noErr in again, so it ends as size 0 without an
  // error.
  const bool neverComes = *size == 0 && again != dataStillArriving && !notImplemented(again);
  return neverComes ? static_cast<OSErr>(again) : OSErr{noErr};
}

OSErr updateFileSizeInfo(ComponentInstance dataHandler, FileSizeInfo* info, bool reset,
                         bool refreshAvailable) {
  if (reset) *info = {};
  if (refreshAvailable) info->availableIsFresh = false;
  OSErr error = noErr;
  if (!info->sizeIsKnown) {
    error = carefullyGetFileSize(dataHandler, &info->size);
    info->sizeIsKnown = error == noErr;
  }
  if (info->availableIsFresh) return error;
  // The whole size is assumed first. A handler that cannot tell what has arrived thus counts as
  // having everything.
  info->available = info->size;
  const ComponentResult result = getAvailableFileSize(dataHandler, &info->available);
  info->availableIsFresh = result == noErr || notImplemented(result);
  return error;
}

// Without a size the data may have any, once the server has begun to send.
OSErr ArrivingStorage::look() {
  OSErr error = updateFileSizeInfo(handler(), &info_, false, true);
  if (error == dataStillArriving && waits_ && info_.available == 0) {
    readFirstByte(handler());
    error = updateFileSizeInfo(handler(), &info_, false, true);
  }
  if (error != dataStillArriving) return error;
  info_.size = openSize;
  return waits_ || info_.available > 0 ? OSErr{noErr} : error;
}

bool ArrivingStorage::lacks(std::int64_t offset, std::int64_t count) const {
  // With 1000 of 5000 bytes there, 100 bytes at 900 are not lacking, but at 901 the handler must
  // be asked.
  if (offset + count <= info_.available || info_.available >= info_.size) return false;
  if (info_.size == openSize) return true;
  // Some handlers have parts that lie behind what is missing, and load first what they are asked for.
  std::int64_t missing = 0;
  Size missingCount = 0;
  const ComponentResult result =
      DataHGetDataAvailability64(handler(), &offset, static_cast<Size>(count), &missing, &missingCount);
  // A handler that cannot tell is taken to lack the bytes; one that fails otherwise is not, so the
  // read itself brings out the error.
  return notImplemented(result) || (result == noErr && missingCount > 0);
}

OSErr ArrivingStorage::getSize(std::int64_t* size) {
  const OSErr error = info_.sizeIsKnown ? OSErr{noErr} : look();
  *size = info_.size;
  return error;
}

OSErr ArrivingStorage::read(std::int64_t offset, void* bytes, Size count) {
  if (!waits_) {
    bool readsAhead = false;
    KMGetComponentProperty(handler(), 'inet', 'apra', sizeof readsAhead, &readsAhead, nullptr);
    if (const OSErr error = look(); error == dataStillArriving) return error;
    // The comparison with the size comes first and by subtraction: it keeps the sum in lacks from
    // overflowing when the size is openSize. Requests past the end go on to the ordinary read.
    if (!readsAhead && offset <= info_.size - count && lacks(offset, count)) return dataStillArriving;
  }
  return HandlerStorage::read(offset, bytes, count);
}
