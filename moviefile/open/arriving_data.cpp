#include "moviefile/open/arriving_data.h"

#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"

namespace {

bool askSize(ComponentInstance handler, std::int64_t* size) {
  *size = 0;
  return DataHGetFileSizeAsync(handler, size, nullptr, 0) == noErr && *size != 0;
}

}  // namespace

ComponentResult getAvailableFileSize(ComponentInstance dataHandler, std::int64_t* size) {
  ComponentResult result = DataHGetAvailableFileSize64(dataHandler, size);
  if (!notImplemented(result)) return result;
  std::uint32_t shortSize = 0;
  result = DataHGetAvailableFileSize(dataHandler, &shortSize);
  if (result == noErr) *size = shortSize;
  return result;
}

OSErr carefullyGetFileSize(ComponentInstance dataHandler, std::int64_t* size) {
  if (askSize(dataHandler, size)) return noErr;
  *size = 0;
  if (getAvailableFileSize(dataHandler, size) != noErr) return HandlerStorage(dataHandler).getSize(size);
  // So little is what a handler has that has not begun.
  if (*size >= 10) return noErr;
  char first;
  DataHScheduleData(dataHandler, &first, 0, sizeof first, 0, nullptr, nullptr);
  if (askSize(dataHandler, size)) return noErr;
  getAvailableFileSize(dataHandler, size);
  return noErr;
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
  info->available = info->size;
  const ComponentResult result = getAvailableFileSize(dataHandler, &info->available);
  info->availableIsFresh = result == noErr || notImplemented(result);
  return error;
}

OSErr ArrivingStorage::getSize(std::int64_t* size) {
  OSErr error = noErr;
  if (!info_.sizeIsKnown) {
    std::int64_t unused = 0;
    const bool wasOpen = DataHGetFileSizeAsync(handler(), &unused, nullptr, 0) == notEnoughData;
    error = updateFileSizeInfo(handler(), &info_, false, false);
    // What has arrived is not all then.
    if (error == noErr && wasOpen && !askSize(handler(), &info_.size)) info_.size = openSize;
  }
  *size = info_.size;
  return error;
}

OSErr ArrivingStorage::read(std::int64_t offset, void* bytes, Size count) {
  if (!waits_) {
    updateFileSizeInfo(handler(), &info_, false, true);
    bool readsAhead = false;
    KMGetComponentProperty(handler(), 'inet', 'apra', sizeof readsAhead, &readsAhead, nullptr);
    if (!readsAhead && offset > info_.available && info_.available < info_.size) return notEnoughData;
  }
  return HandlerStorage::read(offset, bytes, count);
}
