// Taking apart and putting together the fields of interlaced frames.
#include <memory>
#include <new>

#include "host/kept.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/sequence_sources.h"

// What one client holds between begin and end: its own copies of the descriptions, and a codec
// instance. compressor is the instance in use; ours holds the same one only if it was opened here
// and has to be closed again.
struct ImageFieldSequenceRecord : RetiredLate {
  ImageFieldSequence next = nullptr;
  OwnedInstance ours;
  ComponentInstance compressor = nullptr;
  OwnedHandle first, second, output;  // descriptions
};

namespace {

// Without a source this succeeds and leaves the target empty, which is how a missing second
// description is passed on. QRMemHandToHand replaces the handle by that of the copy, so the
// client's handle stays its own.
OSErr copy(ImageDescriptionHandle from, OwnedHandle* to) {
  if (!from) return noErr;
  auto handle = reinterpret_cast<Handle>(from);
  const OSErr error = QRMemHandToHand(&handle);
  if (error == noErr) to->reset(handle);
  return error;
}

// All that have begun: a client may use one that has ended.
Mutex fieldsMutex;
ImageFieldSequence firstFields GUARDED_BY(fieldsMutex) = nullptr;

// The link that leads to it, or to NULL.
ImageFieldSequence* find(ImageFieldSequence fields) REQUIRES(fieldsMutex) {
  // Returning the link rather than the record lets the caller unlink it without a special case for
  // the first.
  ImageFieldSequence* link = &firstFields;
  while (*link && *link != fields) link = &(*link)->next;
  return link;
}

// Looks for the address in the list without reading the record, so one that has ended gives false.
bool isValid(ImageFieldSequence fields) {
  const Lock lock(fieldsMutex);
  return *find(fields) != nullptr;
}

}  // namespace

// The second description may be NULL; then only first fields can be used later. The record enters
// the list when nothing can fail any more, and until then an early return frees it with its
// copies.
OSErr ImageFieldSequenceBegin(ImageFieldSequence* out, ImageDescriptionHandle first,
                              ImageDescriptionHandle second, ImageDescriptionHandle output) {
  InitCodecManager();
  if (!out || !first || !output) return paramErr;
  *out = nullptr;
  auto fields = std::unique_ptr<ImageFieldSequenceRecord>(new (std::nothrow) ImageFieldSequenceRecord);
  if (!fields) return memFullErr;
  OSErr error = copy(first, &fields->first);
  if (error == noErr) error = copy(second, &fields->second);
  if (error == noErr) error = copy(output, &fields->output);
  if (error != noErr) return error;
  // Tells whether the instance was opened for this call or was there already.
  bool isOpened;
  fields->compressor =
      OpenCodecComponent(anyCodec, (*output)->codec, true, installedCodecs, &error, &isOpened);
  if (isOpened) fields->ours.reset(fields->compressor);
  if (!fields->compressor) return error;
  const Lock lock(fieldsMutex);
  fields->next = firstFields;
  *out = firstFields = fields.release();
  return noErr;
}

OSErr ImageFieldSequenceExtractCombine(ImageFieldSequence fields, std::uint32_t flags, const void* first,
                                       std::int32_t firstSize, const void* second, std::int32_t secondSize,
                                       void* output, std::int32_t* outputSize) {
  // The low four bits concern the first field, the next four the second. With 0x01 the second
  // buffer is not looked at, 0x11 needs both, and 0x10 alone is refused.
  constexpr std::uint32_t ofFirst = 0xF, ofSecond = 0xF0;
  if (!isValid(fields) || !(flags & ofFirst) || !first || firstSize == 0 || !output || !outputSize) {
    return paramErr;
  }
  if (flags & ofSecond && (!second || secondSize == 0 || !fields->second)) return paramErr;
  return static_cast<OSErr>(
      ImageCodecExtractAndCombineFields(fields->compressor, flags, first, firstSize, fields->first, second,
                                        secondSize, fields->second, output, outputSize, fields->output));
}

// Takes the record out under the lock and deletes it afterwards. A second call for the same
// address does not find it and returns paramErr.
OSErr ImageFieldSequenceEnd(ImageFieldSequence fields) {
  {
    const Lock lock(fieldsMutex);
    ImageFieldSequence* link = find(fields);
    if (!*link) return paramErr;
    *link = fields->next;
  }
  delete fields;
  return noErr;
}
