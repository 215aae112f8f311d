/*
 * Makes, compares and prints 16-byte UUIDs as runtime objects. MRUUIDCreate fills the bytes at
 * random and hands them to MRUUIDCreateFromBytes, which builds the object.
 */
#include "host/mirel/uuid.h"

#include <sys/random.h>

#include <cstring>

#include "host/mirel/instance.h"
#include "host/mirel/strings/text.h"

struct MRUUID : MRObject {
  MRUUIDBytes bytes;
};

namespace {

bool equalUUIDs(MRTypeRef a, MRTypeRef b) {
  return static_cast<MRUUIDRef>(a)->bytes == static_cast<MRUUIDRef>(b)->bytes;
}

MRHashCode hashUUID(MRTypeRef object) {
  // Hashes the same bytes that equalUUIDs compares, so equal UUIDs share a hash.
  return hashBytes(&static_cast<MRUUIDRef>(object)->bytes, sizeof(MRUUIDBytes));
}

MRStringRef describeUUID(MRTypeRef object) {
  return MRUUIDCreateString(nullptr, static_cast<MRUUIDRef>(object));
}

}  // namespace

constinit const MRRuntimeClass uuidClass{
    .name = "MRUUID", .equal = equalUUIDs, .hash = hashUUID, .copyDebugDescription = describeUUID};

MRUUIDRef MRUUIDCreate(MRAllocatorRef allocator) {
  MRUUIDBytes made;
  // Fewer bytes than asked for count as failure, so a partly filled UUID never gets out.
  if (getrandom(made.bytes, sizeof made.bytes, 0) != Size{sizeof made.bytes}) return nullptr;
  made.bytes[6] = (made.bytes[6] & 0x0F) | 0x40;  // version 4: random
  // Sets the top two bits to 10, the standard variant: 0xFF becomes 0xBF, and the digit printed is
  // 8, 9, A or B.
  made.bytes[8] = (made.bytes[8] & 0x3F) | 0x80;
  return MRUUIDCreateFromBytes(allocator, made);
}

MRUUIDRef MRUUIDCreateFromBytes(MRAllocatorRef allocator, MRUUIDBytes bytes) {
  auto* uuid = createInstance<MRUUID>(allocator, uuidType);
  if (uuid) uuid->bytes = bytes;
  return uuid;
}

MRUUIDBytes MRUUIDGetUUIDBytes(MRUUIDRef uuid) { return uuid->bytes; }

MRStringRef MRUUIDCreateString(MRAllocatorRef allocator, MRUUIDRef uuid) {
  if (!uuid) return nullptr;
  // 32 digits and 4 hyphens, with no closing zero, since makeString is given the length.
  char16_t text[36];
  char16_t* next = text;
  for (int i = 0; i < 16; ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) *next++ = u'-';
    *next++ = u"0123456789ABCDEF"[uuid->bytes.bytes[i] >> 4];
    *next++ = u"0123456789ABCDEF"[uuid->bytes.bytes[i] & 15];
  }
  return makeString(allocator, {text, std::size(text)});
}
