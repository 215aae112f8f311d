/*
 * Copies data references, and reads and writes the data behind them through data handlers. A
 * DataReader has to be opened before it can read; it keeps its handler and the size found then.
 * writeAll puts the whole file together in memory first, and then either replaces a file on the
 * disk or, where the handler gives no alias, writes through the handler.
 */
#include "referenced_data.h"

#include <string>

#include "host/aliases.h"
#include "host/files.h"
#include "kinemo/data_handlers.h"
#include "kinemo/own_plug_ins/files.h"
#include "shared/reading_data.h"

OSErr copyPlace(Handle reference, OSType type, DataPlace* place) {
  if (!reference || type == 0) return paramErr;
  Handle copy = reference;
  // The place changes only after the copy has succeeded, so an error leaves the old one, and
  // reference may be the place's own.
  const OSErr error = QRMemHandToHand(&copy);
  if (error != noErr) return error;
  place->reference.reset(copy);
  place->type = type;
  return noErr;
}

OSErr placeOfHandle(Handle data, DataPlace* place) {
  if (!data) return paramErr;
  Handle reference = nullptr;
  // The new reference holds the handle itself, not the bytes in it: the data stays the client's
  // and must outlive the place.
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
  // Subtracting avoids the overflow that from + count could have. Of 100 bytes, 20 can be read
  // from 80 but not from 81.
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
  // Closed after a failed write as well; the error from writing goes before the one from closing.
  const ComponentResult closed = DataHCloseForWrite(handler);
  if (result == noErr) result = closed;
  // Half a picture is worse than none.
  if (result != noErr) DataHDeleteFile(handler);
  return static_cast<OSErr>(result);
}

// The old picture stays until all of the new one is on the disk, and for good when its owner has protected it.
OSErr replaceFile(Handle alias, const std::string& bytes) {
  FSRef folder;
  HFSUniStr255 name;
  FSSpec file;
  if (const OSErr error = DKFindPlace(alias, &folder, &name)) return error;  // or it is protected
  const OSErr error = ResolveAlias(nullptr, alias, &file, nullptr);
  // fnfErr is no failure here: the file is simply new.
  return error == noErr || error == fnfErr
             ? FSReplaceData(&file, bytes.data(), static_cast<Size>(bytes.size()), false)
             : error;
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
  OwnedHandle alias;
  const bool isFile = DataHGetDataRefAsType(handler, 'alis', alias.out()) == noErr;
  error = isFile ? replaceFile(alias, all) : writeToHandler(handler, all);
  // A failure to set the type is not reported, since the bytes are already written.
  if (error == noErr) DataHSetHaldenOSFileType(handler, fileType);
  return error;
}
