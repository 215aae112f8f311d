/*
 * Builds the name, version and tags by which the program presents itself, and keeps a table of
 * tagged handles. Texts are put together from resource strings: libraryVersion feeds
 * userAgentTags, and fullName combines both with a program name. The result is kept in networkName
 * from the first request or from KMSSetNetworkAppName on. That name and the tagged handles are
 * shared between threads under one mutex, while the texts are built outside it.
 */
#include "streaming/identity.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <string>

#include "foundation/atoms.h"
#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/pascal_text.h"
#include "host/system.h"
#include "kinemo/error_numbers.h"

namespace {

// The strings that everything here is made of.
enum Piece : std::int16_t {
  // The values are indexes into the string list that piece reads, so their order must match that
  // resource.
  betweenNumbers = 1,
  development,
  alpha,
  beta,
  usualName,
  behindName,
  behindVersion,
  behindTags,
  behindFieldName,
  behindField,
  libraryField,
  systemField,
  fixedField,
  fixedValue,
  systemName
};
std::string piece(Piece index) {
  constexpr std::int16_t strings = -18213;
  // Zeroed so that a failed lookup leaves a valid Pascal string of length 0.
  Str255 text{};
  dropError("without its text a piece is empty", KMGetDorvikIndString_priv(strings, index, 0, text));
  return stringOf(text);
}

// Reads a packed version, one hexadecimal digit per number. 0x07508000 gives 7 and 5. 0x07514012
// gives 7, 5 and 1, then the alpha piece and 12. The betweenNumbers piece stands between the
// leading numbers.
std::string versionText(std::uint32_t version) {
  // Place 0 is the lowest digit, place 7 the highest.
  const auto digit = [&](int place) { return static_cast<int>(version >> place * 4 & 0xF); };
  std::string text;
  // The tens of the first number, left out when 0.
  if (digit(7)) text += std::to_string(digit(7));
  text += std::to_string(digit(6)) + piece(betweenNumbers) + std::to_string(digit(5));
  if (digit(4)) text += piece(betweenNumbers) + std::to_string(digit(4));
  const std::uint32_t stage = version >> 8 & 0xFF;
  // A final version ends here, without the number of a build.
  if (stage == 0x80) return text;
  if (stage == 0x20) text += piece(development);
  if (stage == 0x40) text += piece(alpha);
  if (stage == 0x60) text += piece(beta);
  if (digit(1)) text += std::to_string(digit(1));
  return text + std::to_string(digit(0));
}

// Prefers the short text in the version resource and falls back on the number from Gestalt when
// the resource is absent, too short or has an empty text.
OSErr libraryVersion(std::string* text) {
  constexpr Size numbers = 6;  // the version and the region
  const OwnedHandle resource(KMGetDorvikResource_priv('vers', 1, 0, nullptr));
  const Size size = resource ? QRMemGetHandleSize(resource) : 0;
  if (size > numbers) {
    const char* const shortText = *Handle{resource} + numbers;
    // The text starts with a length byte. Its value is limited to the bytes that really follow: in
    // a resource of 10 bytes at most 3 characters are taken.
    const Size length = std::min<Size>(static_cast<unsigned char>(*shortText), size - numbers - 1);
    text->assign(shortText + 1, static_cast<std::size_t>(length));
    if (length > 0) return noErr;
  }
  std::uint32_t version = 0;
  const OSErr error = Gestalt('kmst', &version);
  if (error == noErr) *text = versionText(version);
  return error;
}

// Joins a name and a value with the first 4 characters, at most, of the separator string.
std::string field(Piece name, const std::string& value) {
  constexpr std::size_t longestSeparator = 4;
  return piece(name) + piece(behindFieldName).substr(0, longestSeparator) + value;
}

// Without a library version there are no tags at all, but a missing system version only leaves out
// the last field. The text then ends with a separator.
OSErr userAgentTags(std::string* tags) {
  constexpr std::size_t longestSeparator = 4;
  const std::string separator = piece(behindField).substr(0, longestSeparator);
  std::string version;
  if (const OSErr error = libraryVersion(&version)) return error;
  *tags = field(libraryField, version) + separator + field(fixedField, piece(fixedValue)) + separator;
  std::uint32_t system = 0;
  if (Gestalt('sysv', &system) != noErr) return noErr;
  // Moves the system version into the upper half, where versionText looks for the numbers, and
  // marks it final so that nothing follows them. 0x1095 becomes 0x10958000 and gives 10, 9 and 5.
  constexpr std::uint32_t finalStage = 0x8000;
  *tags += field(systemField, piece(systemName) + versionText(system << 16 | finalStage));
  return noErr;
}

// A null name selects the usualName piece. The order is name, version, tags, each followed by its
// own piece from the resource.
OSErr fullName(const char* name, std::string* text) {
  std::string version, tags;
  OSErr error = libraryVersion(&version);
  if (error == noErr) error = userAgentTags(&tags);
  if (error != noErr) return error;
  *text = (name ? name : piece(usualName)) + piece(behindName) + version + piece(behindVersion) + tags +
          piece(behindTags);
  return noErr;
}

// The new block includes the terminating zero. If it cannot be had, copy is null and the error
// says why.
OSErr newText(const std::string& text, Ptr* copy) {
  OSErr error = noErr;
  *copy = QRMemNewPtr(static_cast<Size>(text.size() + 1), &error);
  if (*copy) std::memcpy(*copy, text.c_str(), text.size() + 1);
  return error;
}
OSErr intoBuffer(const std::string& text, std::uint32_t size, char* buffer) {
  if (!buffer || size == 0) return paramErr;
  // string::copy writes no terminator but returns the number of characters copied, which is where
  // the zero goes. Longer text is cut: "abcdef" with size 4 becomes "abc".
  buffer[text.copy(buffer, size - 1)] = 0;
  return noErr;
}

// Guards the two below. Held for no call of anything else.
Mutex settings;
Lasting<std::optional<std::string>> networkName GUARDED_BY(settings);
Lasting<std::map<std::uint32_t, Handle>> taggedHandles GUARDED_BY(settings);

}  // namespace

OSErr networkAppName(std::string* name) {
  {
    const Lock lock(settings);
    if (*networkName) return *name = **networkName, noErr;
  }
  std::string usual;
  if (const OSErr error = fullName(nullptr, &usual)) return error;
  const Lock lock(settings);
  // Checked again because another thread may have set a name while the lock was free; that name
  // wins over the usual one.
  if (!*networkName) *networkName = usual;
  *name = **networkName;
  return noErr;
}

OSErr KMSGetNetworkAppName(std::uint32_t, Ptr* name) {
  return withoutExceptions([&]() -> OSErr {
    if (!name) return paramErr;
    *name = nullptr;
    std::string text;
    const OSErr error = networkAppName(&text);
    return error != noErr ? error : newText(text, name);
  });
}
// With the lowest flag set the name is used exactly as given. Otherwise fullName adds the version
// and tags to it. A null name brings back the usual text, whatever the flags.
OSErr KMSSetNetworkAppName(const char* name, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    constexpr std::uint32_t isWhole = 1;
    std::string text;
    if (name && flags & isWhole) {
      text = name;
    } else if (const OSErr error = fullName(name, &text)) {
      return error;
    }
    // Taken only after the text is complete, so a failure leaves the old name in force.
    const Lock lock(settings);
    *networkName = text;
    return noErr;
  });
}
OSErr KMSGetKMSUserAgentExtraTags(Ptr* tags) {
  return withoutExceptions([&]() -> OSErr {
    if (!tags) return paramErr;
    *tags = nullptr;
    std::string text;
    const OSErr error = userAgentTags(&text);
    return error != noErr ? error : newText(text, tags);
  });
}

OSErr KMSGetKMSVersionString(std::uint32_t size, char* buffer) {
  return withoutExceptions([&]() -> OSErr {
    std::string text;
    const OSErr error = libraryVersion(&text);
    return error != noErr ? error : intoBuffer(text, size, buffer);
  });
}
OSErr KMSVersionToString(std::uint32_t version, std::uint32_t size, char* buffer) {
  return withoutExceptions([&]() -> OSErr { return intoBuffer(versionText(version), size, buffer); });
}

// Stores the handle itself, not a copy. A null handle removes the tag, and neither replacing nor
// removing disposes of the old handle.
OSErr KMSSetTaggedHandle(std::uint32_t tag, Handle handle) {
  return withoutExceptions([&]() -> OSErr {
    const Lock lock(settings);
    if (handle) {
      (*taggedHandles)[tag] = handle;
    } else {
      taggedHandles->erase(tag);
    }
    return noErr;
  });
}
OSErr KMSGetTaggedHandle(std::uint32_t tag, Handle* handle) {
  const Lock lock(settings);
  // An empty table has its own error, tested before the arguments; an unknown tag in a filled
  // table gives paramErr.
  if (taggedHandles->empty()) return memFullErr;
  const auto found = taggedHandles->find(tag);
  if (!handle || found == taggedHandles->end()) return paramErr;
  *handle = found->second;
  return noErr;
}

OSErr KMSAutoConfigConnection(Word* result) {
  if (result) *result = 0;
  return streamingNotSupported;
}
// Done at once, so a caller that polls for the end stops after one call.
OSErr KMSAutoConfigIdle(Word, bool* isDone) {
  if (isDone) *isDone = true;
  return noErr;
}
OSErr KMSAutoConfigCancel(Word) { return noErr; }

OSErr KMSCopyNetInitInfo(const std::uint32_t* info, Ptr* copy) {
  if (!info || !copy) return paramErr;
  // The fifth word of info holds the size of the whole block in bytes, including the words before
  // it. It decides how much is read from info.
  constexpr std::size_t sizeWord = 4;
  OSErr error = noErr;
  *copy = QRMemNewPtr(static_cast<Size>(info[sizeWord]), &error);
  if (*copy) std::memcpy(*copy, info, info[sizeWord]);
  return error;
}

// Takes the second big-endian word in the 'mshd' atom of the first 'mstr' child. The transport is
// written only on success.
OSErr KMSGetMediaTransportFromContainer(KMAtomContainer container, KMAtom parent, OSType* transport) {
  const KMAtom stream = KMFindChildByIndex_priv(container, parent, 'mstr', 1, nullptr);
  const KMAtom head = stream ? KMFindChildByIndex_priv(container, stream, 'mshd', 1, nullptr) : 0;
  std::int32_t size = 0;
  void* data = nullptr;
  // Two words of 4 bytes have to be there before the second can be read.
  if (!head || KMGetAtomDataPtr_priv(container, head, &size, &data) != noErr || size < 8)
    return unknownStreamData;
  *transport = static_cast<const Big<OSType>*>(data)[1];
  return noErr;
}
