// The atom 'udta': the items of a list of user data, one after the other.
#include <cstring>

#include "host/memory.h"
#include "metadata/user_data.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/atoms/writing.h"

namespace {

// Places are counted from the start of the handle, so the first item lies right behind the
// record's own fields.
constexpr Size itemsStart = sizeof(UserDataRecord);

// Copied out because an item can start at an odd place. The caller has to make sure that the four
// bytes are there.
std::int32_t sizeAt(Handle userData, Size place) {
  Big<std::int32_t> size;
  std::memcpy(&size, *userData + place, sizeof size);
  return size;
}

// Puts a terminator behind the last item. An item that goes past the end ends there.
OSErr endList(Handle userData) {
  const Size end = QRMemGetHandleSize(userData);
  Size place = itemsStart;
  while (end - place >= Size{sizeof(UserDataItem)}) {
    const std::int32_t size = sizeAt(userData, place);
    // A size of 0 already is a terminator, so the handle stays as it is.
    if (size == 0) return noErr;
    if (size < 0) return paramErr;
    if (size < std::int32_t{sizeof(UserDataItem)}) break;
    // With 20 bytes left, an item that claims 50 gets the size 20 and becomes the last one.
    if (size > end - place) {
      const Big<std::int32_t> left = static_cast<std::int32_t>(end - place);
      std::memcpy(*userData + place, &left, sizeof left);
      place = end;
    } else {
      place += size;
    }
  }
  // A positive size too small for an item ended the loop, so the list is cut at that item.
  // Resizing may move the block, hence *userData is read again afterwards.
  const OSErr error = QRMemSetHandleSize(userData, place + Size{sizeof(UserDataTerminator)});
  if (error == noErr) std::memset(*userData + place, 0, sizeof(UserDataTerminator));
  return error;
}

}  // namespace

void FixGetUserData_priv(Handle userData) {
  const Size end = QRMemGetHandleSize(userData);
  for (Size place = itemsStart; end - place >= Size{sizeof(UserDataTerminator)};) {
    const std::int32_t size = sizeAt(userData, place);
    // Stops at the last item, so at least one byte follows wherever the code below shifts.
    if (size <= 0 || size >= end - place) return;
    place += size;
    if (size % 2 != 0) {
      // Takes out the byte behind an item of odd size: after an item of 13 bytes, the next one
      // moves from 14 to 13 bytes behind its start.
      std::memmove(*userData + place, *userData + place + 1, static_cast<std::size_t>(end - place - 1));
    }
  }
}

OSErr GetUserDataAtom_priv(PublicMovieReadState* state, Handle* userData) {
  *userData = nullptr;
  std::uint32_t end = 0;
  OSErr error = SubLeafAtom_priv(state, &end);
  if (error != noErr) return error;
  const std::uint32_t size = end - state->offset;
  OwnedHandle list(QRMemNewHandleClear(itemsStart + static_cast<Size>(size), &error));
  if (error != noErr) return error;
  std::memcpy(*Handle{list} + itemsStart, *state->buffer + state->offset, size);
  state->offset = end;
  // Has to come before endList, which finds each item by adding up the sizes.
  if (state->headerVersion == olderFormat) FixGetUserData_priv(list);
  error = endList(list);
  // A negative item size gives paramErr, yet the caller still gets the list and owns it.
  if (error == noErr || error == paramErr) *userData = list.release();
  return error;
}

OSErr PutUserData_priv(PublicMovieWriteState* state, UserData userData) {
  if (!userData) return noErr;
  const UserDataLock lock(userData);
  if (!isUserData(userData)) return paramErr;
  const auto handle = reinterpret_cast<Handle>(userData);
  // putBytes may allocate memory while it holds a bare pointer into this block, so the block must
  // not move.
  const HandleLock stays(handle);
  return putBytes(state, *handle + itemsStart, QRMemGetHandleSize(handle) - itemsStart);
}

OSErr PutUserDataAtom_priv(PublicMovieWriteState* state, UserData userData) {
  if (!userData) return noErr;
  const UserDataLock lock(userData);
  // Checked before putAtom, so that a refused list leaves no atom head behind.
  if (!isUserData(userData)) return paramErr;
  return putAtom(state, 'udta', [&] { return PutUserData_priv(state, userData); });
}
