/*
 * Turns a data reference into one run of bytes: memory is locked and viewed in place, while
 * anything else is read whole through a data handler into a string.
 */
#include "referenced_bytes.h"

#include <cstring>

#include "host/handle_contents.h"
#include "kinemo/data_handlers.h"
#include "shared/reading_data.h"

OSErr ReferencedBytes::open(Handle reference, OSType type) {
  if (!reference || !*reference) return paramErr;
  return type == 'hndl' ? openMemory(reference) : read(reference, type);
}

OSErr ReferencedBytes::openMemory(Handle reference) {
  Handle memory = nullptr;
  if (QRMemGetHandleSize(reference) < static_cast<Size>(sizeof memory)) return paramErr;
  std::memcpy(&memory, *reference, sizeof memory);
  if (!memory || !*memory) return paramErr;
  // Locked before the view is taken, because an unlocked block may move.
  lock_.emplace(memory);
  all_ = bytesIn(memory);
  return noErr;
}

OSErr ReferencedBytes::read(Handle reference, OSType type) {
  OwnedInstance handler;
  const OSErr error = OpenADataHandler(reference, type, nullptr, 0, nullptr, dataRefCanRead, handler.out());
  if (error != noErr) return error;
  std::int64_t size = 0;
  ComponentResult result = DataHOpenForRead(handler);
  if (result == noErr) result = getDataSize(handler, &size);
  if (result != noErr) return static_cast<OSErr>(result);
  if (size < 0 || size > INT32_MAX) return memFullErr;
  read_.resize(static_cast<std::size_t>(size));
  // Viewed only after the resize, which may move the string's memory.
  all_ = read_;
  return static_cast<OSErr>(readData(handler, 0, read_.data(), size));
}
