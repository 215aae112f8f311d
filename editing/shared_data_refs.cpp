#include "editing/shared_data_refs.h"

#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/media_copies.h"

namespace {

// What a media reads behind a data reference, when that is a file: 0 when it is not, or cannot be found.
std::int16_t forkOf(ComponentInstance media, std::int16_t index) {
  OSType type = 0;
  ComponentInstance data = nullptr;
  std::int16_t fork = 0;
  const bool isOpen =
      MediaGetDataRefBlob(media, index, nullptr, &type, nullptr) == noErr &&
      (type == 'alis' || type == 'url ') && MediaGetDataHandler(media, index, &data) == noErr &&
      KMGetComponentProperty(data, 'dhlr', dataHandlerFork, sizeof fork, &fork, nullptr) == noErr;
  return isOpen ? fork : std::int16_t{0};
}

// Also when there is one of the same name, which leads to another file.
OSErr addDataRef(ComponentInstance media, Handle dataRef, OSType type, std::int16_t* index) {
  std::int16_t before = 0, after = 0;
  MediaGetDataRefBlobCount(media, &before);
  auto error = static_cast<OSErr>(MediaAddDataRefBlob(media, index, dataRef, type));
  MediaGetDataRefBlobCount(media, &after);
  if (error != noErr || after > before) return error;
  OwnedHandle unique;
  error = QRMemPtrToHand(&before, unique.out(), sizeof before);
  if (error == noErr) error = static_cast<OSErr>(MediaAddDataRefBlob(media, index, unique, type));
  return error == noErr ? static_cast<OSErr>(MediaSetDataRefBlob(media, *index, dataRef, type)) : error;
}

}  // namespace

OSErr shareDataRef(ComponentInstance from, std::int16_t index, ComponentInstance to, std::int16_t* there) {
  OwnedHandle dataRef;
  OSType type = 0;
  const auto error = static_cast<OSErr>(MediaGetDataRefBlob(from, index, dataRef.out(), &type, nullptr));
  if (error != noErr) return error;
  const std::int16_t fork = forkOf(from, index);
  if (!fork) return static_cast<OSErr>(MediaAddDataRefBlob(to, there, dataRef, type));
  std::int16_t count = 0;
  MediaGetDataRefBlobCount(to, &count);
  for (std::int16_t i = 1; i <= count; ++i) {
    if (forkOf(to, i) == fork) {
      *there = i;
      return noErr;
    }
  }
  if (const OSErr failed = addDataRef(to, dataRef, type, there)) return failed;
  ComponentInstance data = nullptr;
  if (forkOf(to, *there) == fork || MediaGetDataHandler(to, *there, &data) != noErr) return noErr;
  return static_cast<OSErr>(KMSetComponentProperty(data, 'dhlr', dataHandlerFork, sizeof fork, &fork));
}
