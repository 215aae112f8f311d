#include "referenced_data.h"

#include <string>

#include "kinemo/data_handlers.h"
#include "shared/reading_data.h"

OSErr copyPlace(Handle reference, OSType type, DataPlace* place) {
  if (!reference || type == 0) return paramErr;
  Handle copy = reference;
  const OSErr error = QRMemHandToHand(&copy);
  if (error != noErr) return error;
  place->reference.reset(copy);
  place->type = type;
  return noErr;
}

OSErr placeOfHandle(Handle data, DataPlace* place) {
  if (!data) return paramErr;
  Handle reference = nullptr;
  const OSErr error = QRMemPtrToHand(&data, &reference, sizeof data);
  if (error != noErr) return error;
  place->reference.reset(reference);
  place->type = 'hndl';
  return noErr;
}

OSErr DataReader::open(const DataPlace& place) {
  if (!Handle{place.reference}) return paramErr;
  const OSErr error =
      OpenADataHandler(place.reference, place.type, nullptr, 0, nullptr, dataRefCanRead, handler_.out());
  if (error != noErr) return error;
  ComponentResult result = DataHOpenForRead(handler_);
  if (result == noErr) result = getDataSize(handler_, &size_);
  return static_cast<OSErr>(result);
}

OSErr DataReader::read(std::int64_t from, void* to, std::int64_t count) {
  if (from < 0 || count < 0 || from > size_ - count) return eofErr;
  return static_cast<OSErr>(readData(handler_, from, to, count));
}

OSErr writeAll(const DataPlace& place, OSType fileType, std::int64_t zeros, Handle bytes) {
  if (!Handle{place.reference}) return paramErr;
  OwnedInstance handler;
  const OSErr error = OpenADataHandler(place.reference, place.type, nullptr, 0, nullptr,
                                       dataRefCanRead | dataRefCanWrite, handler.out());
  if (error != noErr) return error;
  ComponentResult result = DataHCreateFile(handler, 0, true);
  if (result != noErr) return static_cast<OSErr>(result);
  DataHSetHaldenOSFileType(handler, fileType);
  result = DataHOpenForWrite(handler);
  if (result != noErr) return static_cast<OSErr>(result);
  const std::string head(static_cast<std::size_t>(zeros), '\0');
  const HandleLock lock(bytes);
  const std::int64_t start = 0;
  result = DataHWrite64(handler, head.data(), &start, zeros, nullptr, 0);
  if (result == noErr) {
    result = DataHWrite64(handler, *bytes, &zeros, QRMemGetHandleSize(bytes), nullptr, 0);
  }
  const ComponentResult closed = DataHCloseForWrite(handler);
  if (result == noErr) result = closed;
  // Half a picture is worse than none.
  if (result != noErr) DataHDeleteFile(handler);
  return static_cast<OSErr>(result);
}
