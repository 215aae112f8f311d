#include "referenced_data.h"

#include <string>

#include "host/files.h"
#include "kinemo/data_handlers.h"
#include "kinemo/data_references.h"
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

namespace {

OSErr writeToHandler(ComponentInstance handler, const std::string& bytes) {
  ComponentResult result = DataHCreateFile(handler, 0, true);
  if (result == noErr) result = DataHOpenForWrite(handler);
  if (result != noErr) return static_cast<OSErr>(result);
  const std::int64_t start = 0;
  result = DataHWrite64(handler, bytes.data(), &start, static_cast<Size>(bytes.size()), nullptr, 0);
  const ComponentResult closed = DataHCloseForWrite(handler);
  if (result == noErr) result = closed;
  // Half a picture is worse than none.
  if (result != noErr) DataHDeleteFile(handler);
  return static_cast<OSErr>(result);
}

bool findFile(const DataPlace& place, FSSpec* file) {
  OwnedHandle path;
  if (KMGetDataReferenceFullPath(place.reference, place.type, posixPathStyle, path.out()) != noErr)
    return false;
  const std::string name(*Handle{path}, static_cast<std::size_t>(QRMemGetHandleSize(path)));
  const OSErr error = NativePathNameToFSSpec(name.c_str(), file);
  return error == noErr || error == fnfErr;
}

}  // namespace

OSErr writeAll(const DataPlace& place, OSType fileType, std::int64_t zeros, Handle bytes) {
  if (!Handle{place.reference}) return paramErr;
  OwnedInstance handler;
  OSErr error = OpenADataHandler(place.reference, place.type, nullptr, 0, nullptr,
                                 dataRefCanRead | dataRefCanWrite, handler.out());
  if (error != noErr) return error;
  std::string all(static_cast<std::size_t>(zeros), '\0');
  all.append(*bytes, static_cast<std::size_t>(QRMemGetHandleSize(bytes)));
  FSSpec file;
  error = findFile(place, &file) ? FSReplaceData(&file, all.data(), static_cast<Size>(all.size()), false)
                                 : writeToHandler(handler, all);
  if (error == noErr) DataHSetHaldenOSFileType(handler, fileType);
  return error;
}
