// Putting bytes into handles.
#include <cstring>
#include <functional>
#include <limits>
#include <string_view>

#include "host/errors.h"
#include "host/given_bytes.h"
#include "host/memory.h"
#include "host/memory/master.h"

namespace {

// A block of no bytes may come with no address, which the C library does not take.
void copyBytes(char* to, const void* from, Size size) {
  // Source and target may overlap, as when replace shifts the end of a block, so memcpy would not
  // do.
  if (size > 0) std::memmove(to, from, static_cast<std::size_t>(size));
}

// Where in the block the bytes lie, or -1: a block that grows takes such bytes with it.
Size placeInBlock(const Master* master, const void* bytes) {
  const auto* from = static_cast<const char*>(bytes);
  // std::less orders addresses of unrelated memory too, for which a plain < promises nothing.
  const std::less<const char*> before;
  if (!master->block || before(from, master->block) || !before(from, master->block + master->size)) return -1;
  return from - master->block;
}

// Puts `with` in place of `oldSize` bytes at the offset.
OSErr replace(Handle handle, Size offset, Size oldSize, std::string_view with) {
  // `with` must not lie in the handle's block, which may move and is shifted here. Putting "WXYZ"
  // in place of the 2 bytes at offset 1 of "abcdef" grows it to 8, moves "def" from 3 to 5 and
  // gives "aWXYZdef".
  const Size size = QRMemGetHandleSize(handle);
  const Size newSize = static_cast<Size>(with.size());
  const Size behind = size - offset - oldSize;
  // size - oldSize is what remains; the check is put this way because the sum itself could
  // overflow.
  if (newSize > std::numeric_limits<Size>::max() - (size - oldSize)) return memFullErr;
  if (newSize > oldSize) {
    const OSErr error = QRMemSetHandleSize(handle, size - oldSize + newSize);
    if (error != noErr) return error;
  }
  // Read only now, since growing may have moved the block.
  char* place = *handle + offset;
  // The end moves first, or longer new bytes would overwrite it. For the same reason the handle
  // shrinks only after the move.
  copyBytes(place + newSize, place + oldSize, behind);
  copyBytes(place, with.data(), newSize);
  return newSize < oldSize ? QRMemSetHandleSize(handle, size - oldSize + newSize) : noErr;
}

}  // namespace

OSErr QRMemPtrToHand(const void* bytes, Handle* handle, Size size) {
  if (!handle || (!bytes && size > 0)) return paramErr;
  OSErr error = noErr;
  *handle = QRMemNewHandle(size, &error);
  // A negative size is refused by QRMemNewHandle, and the caller's handle is then NULL.
  if (*handle) copyBytes(**handle, bytes, size);
  return error;
}

OSErr QRMemHandToHand(Handle* handle) {
  const Master* master = handle ? masterOf(*handle) : nullptr;
  if (!master) return nilHandleErr;
  // QRMemPtrToHand stores NULL when it fails, so it works on a local handle and the caller keeps
  // the old one.
  Handle copy = nullptr;
  OSErr error = noErr;
  if (master->block) {
    error = QRMemPtrToHand(master->block, &copy, master->size);
  } else {
    // The copy of a handle without a block has no block either, rather than one of 0 bytes.
    copy = QRMemNewEmptyHandle(&error);
  }
  if (error != noErr) return error;
  *handle = copy;
  return noErr;
}

OSErr QRMemPtrToXHand(const void* bytes, Handle handle, Size size) {
  const Master* master = masterOf(handle);
  if (!master) return nilHandleErr;
  if (!bytes && size > 0) return paramErr;
  // A handle without a block needs one even for 0 bytes.
  const bool grows = size > master->size || !master->block;
  if (grows) {
    const OSErr error = QRMemSetHandleSize(handle, size);
    if (error != noErr) return error;
  }
  copyBytes(master->block, bytes, size);
  // Shrinks after copying, because the bytes may come from the block itself, which trimming can
  // move. A negative size also ends in this call or the one above, and gets memFullErr.
  return grows ? noErr : QRMemSetHandleSize(handle, size);
}

OSErr QRMemPtrAndHand(const void* bytes, Handle handle, Size size) {
  const Master* master = masterOf(handle);
  if (!master) return nilHandleErr;
  if (!bytes && size > 0) return paramErr;
  const Size end = master->size;
  if (size < 0 || size > std::numeric_limits<Size>::max() - end) return memFullErr;
  // Taken before the handle grows: if the block moves, bytes from inside it are found again by
  // their offset.
  const Size own = placeInBlock(master, bytes);
  const OSErr error = QRMemSetHandleSize(handle, end + size);
  if (error == noErr) copyBytes(master->block + end, own < 0 ? bytes : master->block + own, size);
  return error;
}

OSErr QRMemHandAndHand(Handle from, Handle to) {
  const Master* source = masterOf(from);
  if (!source) return nilHandleErr;
  // Both handles may be the same: "abc" becomes "abcabc", as the size is read before the call and
  // the source is found again in the moved block.
  return QRMemPtrAndHand(source->block, to, source->size);
}

Size QRMemMunger(Handle handle, Size offset, const void* find, Size findSize, const void* with, Size withSize,
                 OSErr* error) {
  OSErr ignored;
  OSErr& result = error ? *error : ignored;
  result = noErr;
  const Master* master = masterOf(handle);
  if (!master) {
    result = nilHandleErr;
    return -1;
  }
  // Such arguments answer -1 but leave the error at noErr, just as a search without a match does.
  if (offset < 0 || offset > master->size || (find && findSize < 0) || (with && withSize < 0)) return -1;

  Size place = offset;
  Size oldSize = findSize;
  if (find) {
    const std::string_view whole(master->block, static_cast<std::size_t>(master->size));
    const std::string_view part(static_cast<const char*>(find), static_cast<std::size_t>(findSize));
    const std::size_t found = whole.find(part, static_cast<std::size_t>(offset));
    if (found == std::string_view::npos) return -1;
    // In "hello", looking for "l" from offset 1 finds 2. Putting "LL" there gives "heLLlo" and the
    // answer 4, the place behind the new bytes.
    place = static_cast<Size>(found);
  } else if (findSize < 0 || findSize > master->size - offset) {
    // Without `find` the bytes at the offset are replaced unseen; a negative or too large count
    // means all up to the end.
    oldSize = master->size - offset;
  }
  // No address for `with` means just to search. To delete, pass an address with size 0.
  if (!with) return place;
  result = withoutExceptions([&] {
    // `with` may point into the very block that replace resizes and shifts.
    const GivenBytes given(handle, with, withSize);
    return replace(handle, place, oldSize, {given.get(), static_cast<std::size_t>(withSize)});
  });
  return result == noErr ? place + withSize : -1;
}
