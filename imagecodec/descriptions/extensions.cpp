// The extensions of image descriptions: a chain of atoms with a closing 0.
#include "imagecodec/extensions.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/errors.h"
#include "host/given_bytes.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/uuid.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "kinemo/errors.h"

namespace {

// In bytes. It is shorter than an ExtensionHead, so a walk that reaches it at the end stops for
// want of room.
constexpr Size closingZero = 4;

Handle asHandle(ImageDescriptionHandle description) { return reinterpret_cast<Handle>(description); }

// Whatever goes wrong is reported as memFullErr. The new handle belongs to the caller.
OSErr copyToHandle(std::string_view data, Handle* out) {
  return QRMemPtrToHand(data.data(), out, static_cast<Size>(data.size())) == noErr ? noErr
                                                                                   : OSErr{memFullErr};
}

// Goes to an extension by its number from 1; type 0 counts them all.
bool find(ExtensionWalk& walk, OSType type, std::int32_t index) {
  while (walk.next()) {
    // Only atoms of the wanted type lower the index: type 'gama' with index 2 passes over the
    // first 'gama' and any others between. On success the walk stands on the atom found, ready for
    // its offset, size and data.
    if ((type == 0 || walk.type() == type) && --index == 0) return true;
  }
  return false;
}

// Gives the place behind the last whole atom, or start when there is none. A damaged atom ends the
// walk, so what follows it is not counted.
Size endOfChain(ImageDescriptionHandle description, Size start) {
  ExtensionWalk walk(description);
  while (walk.next()) start = walk.offset() + walk.size();
  return start;
}

bool namesUUID(std::string_view data, MRUUIDRef uuid) {
  MRUUIDBytes bytes = MRUUIDGetUUIDBytes(uuid);
  // The identifier is the first 16 bytes of the data. The length is checked first so that shorter
  // data is not read past its end.
  return data.size() >= sizeof bytes && std::memcmp(data.data(), &bytes, sizeof bytes) == 0;
}

}  // namespace

// Gives the offset of the first atom, behind the head and any embedded colour table, or -1 when
// these do not fit. Callers have to check for the negative value.
Size extensionStart(ImageDescriptionHandle description) {
  // The size field and the real handle may disagree, so the smaller of the two is the limit.
  const Size end = std::min<Size>((*description)->size, QRMemGetHandleSize(asHandle(description)));
  Size start = sizeof(ImageDescription);
  if (end >= start && (*description)->colorTableID == 0) {
    const Size table = start;
    start += sizeof(ColorTable);
    if (end < start) return -1;
    const std::int16_t last = reinterpret_cast<const ColorTable*>(*asHandle(description) + table)->last;
    if (last < 0) return -1;
    // ColorTable already holds the first entry, so last counts the further ones: a last of 255
    // adds 255 entries for 256 in all.
    start += last * Size{sizeof(ColorSpec)};
  }
  return end < start ? -1 : start;
}

ExtensionWalk::ExtensionWalk(ImageDescriptionHandle description) {
  next_ = extensionStart(description);
  // A plain pointer into the handle: once the description is resized or moved, the walk must not
  // be used again. Callers note offset and size before they change anything.
  bytes_ = *asHandle(description);
  // When the start is not valid, the end equals it, so the first next() finds no room and returns
  // false.
  end_ = next_ < 0 ? next_ : std::min<Size>((*description)->size, QRMemGetHandleSize(asHandle(description)));
}

bool ExtensionWalk::next() {
  constexpr Size headSize = sizeof(ExtensionHead);
  const Size room = end_ - next_;
  if (room < headSize) return false;
  offset_ = next_;
  // The atom's own size is not taken on trust. One below the head size, such as 0, would keep the
  // walk from moving on properly, and one beyond the room would lead past the end. Either ends the
  // walk, and setting next_ to end_ makes later calls return false as well.
  if (size() < headSize || size() > room) {
    next_ = end_;
    return false;
  }
  next_ += size();
  return true;
}

// Gives the first extension of the type. The view points into the handle and holds only until that
// is resized or moved.
std::optional<std::string_view> extensionData(ImageDescriptionHandle description, OSType type) {
  ExtensionWalk walk(description);
  if (!find(walk, type, 1)) return {};
  return walk.data();
}

OSErr addExtension(ImageDescriptionHandle description, OSType type, std::string_view bytes) {
  const Size start = extensionStart(description);
  const Size size = static_cast<Size>(bytes.size()) + Size{sizeof(ExtensionHead)};
  if (start < 0 || (*description)->size > QRMemGetHandleSize(asHandle(description))) return paramErr;
  // The new atom goes behind the last whole one, before the closing 0.
  const Size at = endOfChain(description, start);
  const char *rest = *asHandle(description) + at, *end = *asHandle(description) + (*description)->size;
  // The closing 0 gives way. What a damaged chain hides goes behind, or it would hide this one too.
  const bool isClosed = std::all_of(rest, end, [](char byte) { return byte == 0; });
  // An empty rest also counts as closed, so a chain without a closing 0 gains one.
  const Size restSize = isClosed ? closingZero : static_cast<Size>(end - rest);
  // Four bytes of data make an atom of 12: added at offset 100 to a closed chain, the total is 100
  // + 12 + 4 = 116. The sum is made in 64 bits so that it can be compared with the limit of the
  // size field.
  const std::int64_t total = std::int64_t{at} + size + restSize;
  if (total > INT32_MAX) return memFullErr;
  // The bytes may lie in the description itself, which the resize can move, so they are read
  // through given afterwards.
  const GivenBytes given(asHandle(description), bytes.data(), static_cast<Size>(bytes.size()));
  if (const OSErr error = QRMemSetHandleSize(asHandle(description), static_cast<Size>(total))) return error;
  char* atom = *asHandle(description) + at;
  if (isClosed) {
    std::memset(atom + size, 0, closingZero);
  } else {
    // The old rest has to move before the head and data are written over its place. The two ranges
    // may overlap, hence memmove.
    std::memmove(atom + size, atom, static_cast<std::size_t>(restSize));
  }
  *reinterpret_cast<ExtensionHead*>(atom) = {static_cast<std::int32_t>(size), type};
  std::copy_n(given.get(), bytes.size(), atom + sizeof(ExtensionHead));
  (*description)->size = static_cast<std::int32_t>(total);
  return noErr;
}

OSErr replaceExtension(ImageDescriptionHandle description, OSType type, std::string_view bytes) {
  ExtensionWalk walk(description);
  // With none of this type there is nothing to replace, and the extension is added at the end of
  // the chain.
  if (!find(walk, type, 1)) return addExtension(description, type, bytes);
  // There may be others of its type, of which the first counts.
  const Size at = walk.offset(), old = walk.size(), before = (*description)->size;
  const Size size = static_cast<Size>(bytes.size()) + Size{sizeof(ExtensionHead)};
  // A description of 300 bytes whose atom grows from 12 to 20 ends at 308.
  const std::int64_t after = std::int64_t{before} + size - old;
  if (before > QRMemGetHandleSize(asHandle(description))) return paramErr;
  if (after > INT32_MAX) return memFullErr;
  const GivenBytes given(asHandle(description), bytes.data(), static_cast<Size>(bytes.size()));
  const auto resize = [&] { return QRMemSetHandleSize(asHandle(description), static_cast<Size>(after)); };
  // Growing comes before the move, so that the tail has room; shrinking waits until the end, or it
  // would cut the tail off. If growing fails, nothing has been changed yet.
  if (const OSErr error = size > old ? resize() : noErr) return error;
  char* const atom = *asHandle(description) + at;
  // Moves what follows the old atom. At offset 100 with an old size of 12, of 300 bytes that is
  // 188.
  std::memmove(atom + size, atom + old, static_cast<std::size_t>(before - at - old));
  *reinterpret_cast<ExtensionHead*>(atom) = {static_cast<std::int32_t>(size), type};
  std::copy_n(given.get(), bytes.size(), atom + sizeof(ExtensionHead));
  (*description)->size = static_cast<std::int32_t>(after);
  return size < old ? resize() : noErr;
}

OSErr AddImageDescriptionExtension(ImageDescriptionHandle description, Handle data, OSType type) {
  InitCodecManager();
  if (!isImageDescription(description) || !data || !*data) return paramErr;
  // bytesIn gives a view into the data, which has to stay in place while the description is
  // resized.
  const HandleLock keep(data);
  return addExtension(description, type, bytesIn(data));
}

OSErr GetImageDescriptionExtension(ImageDescriptionHandle description, Handle* data, OSType type,
                                   std::int32_t index) {
  InitCodecManager();
  if (data) *data = nullptr;
  if (!isImageDescription(description) || !data || index < 1) return paramErr;
  ExtensionWalk walk(description);
  // With type 0 the index counts extensions of any type. The caller gets a copy, so later changes
  // to the description do not touch it.
  return find(walk, type, index) ? copyToHandle(walk.data(), data) : noSuchExtension;
}

OSErr GetUUIDImageDescriptionExtension(ImageDescriptionHandle description, Handle* data, MRUUIDRef uuid) {
  InitCodecManager();
  if (data) *data = nullptr;
  if (!isImageDescription(description) || !data || !uuid) return paramErr;
  // Only this identifier was ever stored under the type in capitals.
  constexpr MRUUIDBytes inCapitals{
      {0x47, 0x85, 0x1E, 0x19, 0x77, 0x82, 0x45, 0xA7, 0x8F, 0x9E, 0x1A, 0xFF, 0x46, 0x48, 0xFB, 0x65}};
  ExtensionWalk walk(description);
  while (walk.next()) {
    const bool counts =
        walk.type() == 'uuid' || (walk.type() == 'UUID' && MRUUIDGetUUIDBytes(uuid) == inCapitals);
    // The copy holds all the data of the atom, with the identifier still in front.
    if (counts && namesUUID(walk.data(), uuid)) return copyToHandle(walk.data(), data);
  }
  return noSuchExtension;
}

OSErr RemoveImageDescriptionExtension(ImageDescriptionHandle description, OSType type, std::int32_t index) {
  InitCodecManager();
  if (!isImageDescription(description) || index < 1) return paramErr;
  ExtensionWalk walk(description);
  if (!find(walk, type, index)) return noSuchExtension;
  // Noted before the bytes go, since the walk reads the size from the block that is about to
  // change.
  const Size size = walk.size();
  OSErr error = noErr;
  // A replacement of length 0 deletes the range. Its pointer must not be null, because the Munger
  // then leaves the bytes as they are.
  QRMemMunger(asHandle(description), walk.offset(), nullptr, size, "", 0, &error);
  // The Munger changes only the handle, so the size field follows here, and only after success.
  if (error == noErr) (*description)->size = static_cast<std::int32_t>((*description)->size - size);
  return error;
}

OSErr CountImageDescriptionExtensionType(ImageDescriptionHandle description, OSType type,
                                         std::int32_t* count) {
  InitCodecManager();
  if (!isImageDescription(description) || !count) return paramErr;
  *count = 0;
  // A comparison adds 1 or 0; type 0 counts every atom the walk reaches.
  for (ExtensionWalk walk(description); walk.next();) *count += type == 0 || walk.type() == type;
  return noErr;
}

OSErr GetNextImageDescriptionExtensionType(ImageDescriptionHandle description, OSType* type) {
  // The vector below may throw when memory runs out, and this turns the exception into an error
  // code.
  return withoutExceptions([&]() -> OSErr {
    InitCodecManager();
    if (!isImageDescription(description) || !type) return paramErr;
    std::vector<OSType> types;  // each once
    for (ExtensionWalk walk(description); walk.next();) {
      // Keeps the order of first appearance. A caller who passes each answer back in would
      // otherwise go round between repeated types for ever.
      if (std::find(types.begin(), types.end(), walk.type()) == types.end()) types.push_back(walk.type());
    }
    auto next = types.begin();
    if (*type != 0) {
      // For the chain 'gama', 'colr', 'gama', 'pasp', 0 gives 'gama', then come 'colr', 'pasp' and
      // 0 again. A type that is not in the chain gives 0 too.
      next = std::find(types.begin(), types.end(), *type);
      if (next != types.end()) ++next;
    }
    *type = next == types.end() ? 0 : *next;
    return noErr;
  });
}

OSErr GetImageDescriptionGammaLevel(ImageDescriptionHandle description, Fixed* gamma) {
  InitCodecManager();
  if (gamma) *gamma = 0;
  if (!isImageDescription(description) || !gamma) return paramErr;
  const auto data = extensionData(description, 'gama');
  // Data too short for a Fixed is treated like a missing extension, and gamma stays 0.
  if (!data || data->size() < sizeof(Fixed)) return noSuchExtension;
  *gamma = *reinterpret_cast<const Big<Fixed>*>(data->data());
  return noErr;
}

OSErr SetImageDescriptionGammaLevel(ImageDescriptionHandle description, Fixed gamma) {
  InitCodecManager();
  if (!isImageDescription(description)) return paramErr;
  std::int32_t count = 0;
  CountImageDescriptionExtensionType(description, 'gama', &count);
  // replaceExtension changes only the first of a type, so a description with several is refused
  // and left as it is.
  if (count > 1) return paramErr;
  // A level of 0 removes the extension, and succeeds when there was none.
  if (gamma == 0) return count ? RemoveImageDescriptionExtension(description, 'gama', 1) : noErr;
  // Stored as big-endian, which is how GetImageDescriptionGammaLevel reads it back.
  const Big<Fixed> stored(gamma);
  return replaceExtension(description, 'gama', {reinterpret_cast<const char*>(&stored), sizeof stored});
}
