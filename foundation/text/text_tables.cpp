// Text from one encoding into another: byte by byte with the library's tables, or with the host's converter.
#include <algorithm>
#include <cstring>

#include "foundation/resource_file.h"
#include "foundation/text.h"
#include "host/counting.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/text.h"

namespace {

// The beginning of a 'kmet' resource. Behind the direct map, at its offset, lie the entries for bytes that
// become several: the length of the entry, the byte, and what it becomes.
struct TableHeader {
  Big<TextEncoding> source, destination;
  std::uint8_t reserved[4];
  Big<std::uint32_t> entryCount;
  Big<std::uint32_t> entryOffset;  // from the direct map
  std::uint8_t direct[256];        // 0: look among the entries
};
static_assert(sizeof(TableHeader) == 276);

struct Bytes {
  const std::uint8_t* begin;
  Size count;
};

class TranslationTable {
 public:
  TranslationTable(TextEncoding source, TextEncoding destination) {
    const std::int16_t count = KMCountDorvikResources_priv('kmet', 0, nullptr);
    for (const std::int16_t i : upTo(count)) {
      OwnedHandle resource(KMGetDorvikIndResource_priv('kmet', i, 0, &error));
      if (error == memFullErr) return;
      if (!resource || QRMemGetHandleSize(resource) < static_cast<Size>(sizeof(TableHeader))) continue;
      const auto* header = reinterpret_cast<const TableHeader*>(*resource);
      if (header->source != source || header->destination != destination) continue;
      resource_ = std::move(resource);
      findEntries();
      return;
    }
  }

  explicit operator bool() const { return Handle{resource_} != nullptr; }

  // memFullErr: there may be a table that could not be read.
  OSErr error = noErr;

  // What a byte becomes; `byte` itself when the table does not know it.
  Bytes translate(const std::uint8_t& byte) const {
    const auto& direct = reinterpret_cast<const TableHeader*>(*Handle{resource_})->direct[byte];
    if (direct != 0) return {&direct, 1};
    return entries_[byte].count > 0 ? entries_[byte] : Bytes{&byte, 1};
  }

  Size lengthOf(const std::uint8_t* text, Size length) const {
    Size result = 0;
    for (Size i = 0; i < length; ++i) result += translate(text[i]).count;
    return result;
  }

 private:
  // The first entry for a byte counts.
  void findEntries() {
    const auto* header = reinterpret_cast<const TableHeader*>(*Handle{resource_});
    const auto* end = reinterpret_cast<const std::uint8_t*>(header) + QRMemGetHandleSize(resource_);
    const std::uint32_t offset = header->entryOffset;
    if (offset > static_cast<std::size_t>(end - header->direct)) return;
    const std::uint8_t* entry = header->direct + offset;
    constexpr int shortest = 3;
    for (std::uint32_t i = 0; i < header->entryCount && end - entry >= shortest; ++i) {
      const Size length = entry[0];
      if (length < shortest || length > end - entry) return;
      if (entries_[entry[1]].count == 0) entries_[entry[1]] = {entry + 2, length - 2};
      entry += length;
    }
  }

  OwnedHandle resource_;
  Bytes entries_[256] = {};
};

// Lets a handle change its size although its owner has locked it, and gives it back its state.
class UnlockedHandle {
 public:
  explicit UnlockedHandle(Handle handle) : handle_(handle), state_(QRMemHGetState(handle)) {
    QRMemHSetState(handle, state_ & ~lockedHandleState);
  }
  ~UnlockedHandle() { QRMemHSetState(handle_, state_); }
  UnlockedHandle(const UnlockedHandle&) = delete;
  UnlockedHandle& operator=(const UnlockedHandle&) = delete;

 private:
  Handle handle_;
  std::uint8_t state_;
};

Size translate(const TranslationTable& table, const void* source, void* destination, Size length, Size room) {
  const auto* in = static_cast<const std::uint8_t*>(source);
  auto* out = static_cast<std::uint8_t*>(destination);
  if (!table) {
    if (out && length > 0) std::memmove(out, in, static_cast<std::size_t>(std::min(length, room)));
    return length;
  }
  const Size whole = table.lengthOf(in, length);
  if (!out || room < length) return whole;

  // Room for the bytes that the text grows by. Without enough of it the last of them are left out.
  Size spare = std::min(room, whole) - length;
  if (in == out && spare > 0) {
    // From the end of the room the text is always read before it is written over.
    std::memmove(out + spare, in, static_cast<std::size_t>(length));
    in = out + spare;
  }
  for (const std::uint8_t* end = in + length; in != end;) {
    const std::uint8_t byte = *in++;
    const Bytes bytes = table.translate(byte);
    *out++ = bytes.begin[0];
    const Size more = std::min(bytes.count - 1, spare);
    out = std::copy_n(bytes.begin + 1, more, out);
    spare -= more;
  }
  return whole;
}

}  // namespace

TextEncoding GetDefaultNativeEncoding() { return encodingWindowsLatin1; }

Size ReEncodeTextBuff(const void* source, void* destination, Size length, Size room, TextEncoding from,
                      TextEncoding to) {
  return source ? translate(TranslationTable(from, to), source, destination, length, room) : 0;
}

OSErr ReEncodeTextHandle(Handle text, TextEncoding source, TextEncoding destination) {
  if (!text || !*text) return paramErr;
  const TranslationTable table(source, destination);
  if (table.error == memFullErr) return memFullErr;
  const UnlockedHandle unlocked(text);
  const Size length = QRMemGetHandleSize(text);
  const Size whole = translate(table, *text, nullptr, length, length);
  if (whole > length) {
    if (const OSErr error = QRMemSetHandleSize(text, whole); error != noErr) return error;
  }
  translate(table, *text, *text, length, whole);
  return noErr;
}

OSErr KMReEncodeTextHandleUsingMR(Handle text, TextEncoding source, TextEncoding destination) {
  if (!text || !*text) return paramErr;
  const UnlockedHandle unlocked(text);
  const Size size = QRMemGetHandleSize(text);
  if (size > INT32_MAX) return memFullErr;
  const Owned<MRStringRef> string(
      MRStringCreateWithBytes(nullptr, *text, static_cast<MRIndex>(size), source, false));
  if (!string) return paramErr;
  const MRIndex length = MRStringGetLength(string);
  MRIndex used = 0;
  if (MRStringGetBytes(string, {0, length}, destination, 0, false, nullptr, 0, &used) < length)
    return paramErr;
  if (const OSErr error = QRMemSetHandleSize(text, used); error != noErr) return error;
  MRStringGetBytes(string, {0, length}, destination, 0, false, *text, used, nullptr);
  return noErr;
}

Size ReEncodeTextBuffToNative(const void* from, void* to, Size length, Size room, TextEncoding source) {
  return ReEncodeTextBuff(from, to, length, room, source, encodingRoman);
}
Size ReEncodeTextBuffFromNative(const void* from, void* to, Size length, Size room,
                                TextEncoding destination) {
  return ReEncodeTextBuff(from, to, length, room, encodingRoman, destination);
}
Size KMReEncodeTextBuff_priv(const void* from, void* to, Size length, Size room, TextEncoding source,
                             TextEncoding destination) {
  return ReEncodeTextBuff(from, to, length, room, source, destination);
}
OSErr ReEncodeTextHandleToNative(Handle text, TextEncoding source) {
  return ReEncodeTextHandle(text, source, encodingRoman);
}
OSErr ReEncodeTextHandleFromNative(Handle text, TextEncoding destination) {
  return ReEncodeTextHandle(text, encodingRoman, destination);
}
OSErr KMReEncodeTextHandle_priv(Handle text, TextEncoding source, TextEncoding destination) {
  return ReEncodeTextHandle(text, source, destination);
}
OSErr KMReEncodeTextHandleToNative_priv(Handle text, TextEncoding source) {
  return ReEncodeTextHandleToNative(text, source);
}
OSErr KMReEncodeTextHandleFromNative_priv(Handle text, TextEncoding destination) {
  return ReEncodeTextHandleFromNative(text, destination);
}
OSErr ReEncodeTextHandleToNativeUsingMR(Handle text, TextEncoding source) {
  return KMReEncodeTextHandleUsingMR(text, source, encodingRoman);
}
OSErr KMReEncodeTextHandleToNativeUsingMR_priv(Handle text, TextEncoding source) {
  return ReEncodeTextHandleToNativeUsingMR(text, source);
}
