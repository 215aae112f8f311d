/*
 * Reads and edits the texts that lie one behind the other in the data of a user data item, each a
 * header with length and language followed by its characters. A type and index lead to the item,
 * and choose() picks the text in it. Changes go through resizeItem(), which may move the list, so
 * offsets are kept across it and addresses are worked out again. Going through the languages has a
 * state of its own in each thread, which holds only while the list's change count stays the same.
 */
#include "metadata/user_data_text.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/memory.h"
#include "host/thread_owned.h"
#include "kinemo/error_numbers.h"
#include "metadata/user_data_places.h"
#include "movie/ask_handler.h"

namespace {

Handle handleOf(UserData userData) { return reinterpret_cast<Handle>(userData); }

// The text that begins at an offset of the item's data, and the next one. A text that does not fit its item
// ends the item.
UserDataText* textAt(UserDataItem& item, std::int32_t offset) {
  // The header must fit before its length is read, and the characters must fit before the text is
  // handed out. So callers may read the whole text without further checks.
  const std::int32_t left = item.dataSize() - offset;
  if (left < std::int32_t{sizeof(UserDataText)}) return nullptr;
  const auto text = reinterpret_cast<UserDataText*>(item.data() + offset);
  return left - std::int32_t{sizeof(UserDataText)} >= text->length ? text : nullptr;
}
std::int32_t sizeOf(const UserDataText& text) {
  return std::int32_t{sizeof(UserDataText)} + std::int32_t{text.length};
}

template <typename Visit>  // answers whether to go on
void forEachText(UserDataItem& item, Visit visit) {
  // The step reads the text's length after the visit, so a visitor must not resize or move the
  // list.
  for (std::int32_t offset = 0; UserDataText* text = textAt(item, offset); offset += sizeOf(*text)) {
    if (!visit(*text)) return;
  }
}

// The first match wins if a language comes twice. anyLanguage takes the first text of the item,
// whatever its language, unless isExact is set: then only a text stored with that very code fits.
// NULL when there is none.
UserDataText* choose(UserDataItem& item, std::int16_t language, bool isExact) {
  UserDataText* chosen = nullptr;
  forEachText(item, [&](UserDataText& text) {
    const bool fits = text.language == static_cast<std::uint16_t>(language);
    if (fits || (language == anyLanguage && !isExact)) chosen = &text;
    return !chosen;
  });
  return chosen;
}

// Goes through the languages of an item. A file from elsewhere may have one twice; going back to it would
// never end. Programs ask for one after the other, so each thread goes on where it was.
class LanguageWalk {
 public:
  LanguageWalk() = default;
  // seen_ has one bit for each of the 65536 codes a text can carry, so goOn() can use a language
  // as index unchecked. The default constructor leaves it empty, which is fine as offset_ is 0 and
  // isAt() then answers false.
  LanguageWalk(UserData list, Size item)
      : list_(list), changesSeen_(changesOfUserData(list)), item_(item), seen_(0x10000) {}

  bool isAt(UserData list, Size item, std::uint16_t language) const {
    // The saved offset is only good if nothing in the list has moved since, which the change count
    // tells. An offset of 0 means that the walk has not begun or has reached its end.
    return list == list_ && item == item_ && language == language_ &&
           changesSeen_ == changesOfUserData(list) && offset_ > 0;
  }
  bool goOn(UserDataItem& item) {
    while (const UserDataText* const text = textAt(item, offset_)) {
      offset_ += sizeOf(*text);
      language_ = text->language;
      if (!seen_[language_]) return seen_[language_] = true;
    }
    offset_ = 0;
    return false;
  }
  std::uint16_t language() const { return language_; }

 private:
  UserData list_ = nullptr;
  std::uint32_t changesSeen_ = 0;
  Size item_ = 0;
  std::int32_t offset_ = 0;  // of the next text; 0: it is not at any
  std::uint16_t language_ = 0;
  std::vector<bool> seen_;
};
constinit thread_local ThreadOwned<LanguageWalk> threadWalk;

UserDataText* find(const UserDataLock& list, OSType type, std::int32_t index, std::int16_t language) {
  UserDataText* text = nullptr;
  findUserDataString_priv(list, type, index, language, &text);
  return text;
}

// Makes an item longer or shorter at an offset of its data.
OSErr resizeItem(const UserDataLock& list, UserDataItem* item, Size offset, Size oldSize, Size newSize) {
  // The item is remembered by its place, since resizing may move the list. The caller's own
  // pointers to item and text are no longer good after this either.
  const Size place = reinterpret_cast<const char*>(item) - *handleOf(list);
  const OSErr error = resizePart(list, place + Size{sizeof(UserDataItem)} + offset, oldSize, newSize);
  if (error != noErr) return error;
  item = reinterpret_cast<UserDataItem*>(*handleOf(list) + place);
  item->size = static_cast<std::uint32_t>(static_cast<Size>(item->size) + newSize - oldSize);
  return noErr;
}

OSErr remove(UserData userData, OSType type, std::int32_t index, std::int16_t language, bool isExact) {
  const UserDataLock lock(userData);
  UserDataText* text = nullptr;
  UserDataItem* item = findUserDataStringPriv(lock, type, index, language, &text, isExact);
  if (!item) return userDataNotFound;
  // Only the text is cut out. The item stays even when this was its last text, so the indexes of
  // the items behind it do not change.
  const OSErr error = resizeItem(lock, item, reinterpret_cast<char*>(text) - item->data(), sizeOf(*text), 0);
  if (error == noErr) userDataChanged(lock, type);
  return error;
}

OSErr add(UserData userData, Handle text, OSType type, std::int32_t index, std::int16_t language,
          bool isExact) {
  const UserDataLock lock(userData);
  UserDataItem* item = findUserData_priv(lock, type, index);
  if (!item) {
    // A missing item is made only for index 1, and empty at first; any higher index must exist
    // already.
    if (index != 1) return userDataNotFound;
    OSErr error = noErr;
    const OwnedHandle empty(QRMemNewHandle(0, &error));
    if (error == noErr) error = AddUserData_priv(userData, empty, type);
    if (error != noErr) return error;
    item = findUserData_priv(lock, type, index);
    if (!item) return userDataNotFound;  // the movie's metadata may have taken it away
  }
  UserDataText* const old = choose(*item, language, isExact);
  // Taken as an offset now, because the pointer to the old text does not survive the insertion
  // below.
  const Size oldPlace = old ? reinterpret_cast<char*>(old) - item->data() : 0,
             oldSize = old ? sizeOf(*old) : 0;
  // The length field has 16 bits, so of a longer text only the first 65535 bytes are stored.
  const auto length = static_cast<std::uint16_t>(std::min<Size>(QRMemGetHandleSize(text), UINT16_MAX));
  const Size newSize = Size{sizeof(UserDataText)} + length;
  const Size place = reinterpret_cast<const char*>(item) - *handleOf(userData);
  // The new text goes to the front of the item, which makes it the one that anyLanguage finds. If
  // there is no room, the old text is still in place.
  const OSErr error = resizeItem(lock, item, 0, 0, newSize);
  if (error != noErr) return error;
  item = reinterpret_cast<UserDataItem*>(*handleOf(userData) + place);
  const UserDataText head{length, static_cast<std::uint16_t>(language)};
  std::memcpy(item->data(), &head, sizeof head);
  if (length > 0) std::memcpy(item->data() + sizeof head, *text, length);
  // The old text goes when the new one is there.
  if (old) resizeItem(lock, item, newSize + oldPlace, oldSize, 0);
  userDataChanged(lock, type);
  return noErr;
}

}  // namespace

std::int32_t countTexts(UserDataItem& item) {
  std::int32_t count = 0;
  // The answer is true each time, so that the visit goes through to the end. Texts in the same
  // language count separately here, while getNextUserDataScriptTag() gives their language once.
  forEachText(item, [&](UserDataText&) { return ++count > 0; });
  return count;
}

UserDataItem* findUserDataStringPriv(const UserDataLock& list, OSType type, std::int32_t index,
                                     std::int16_t language, UserDataText** text, std::uint32_t isExact) {
  UserDataItem* const item = findUserData_priv(list, type, index);
  *text = item ? choose(*item, language, isExact) : nullptr;
  // An item without a fitting text is answered like a missing one, so item and text are either
  // both there or both NULL.
  return *text ? item : nullptr;
}
UserDataItem* findUserDataString_priv(const UserDataLock& list, OSType type, std::int32_t index,
                                      std::int16_t language, UserDataText** text) {
  return findUserDataStringPriv(list, type, index, language, text, false);
}

OSErr AddUserDataTextPriv(UserData userData, Handle text, OSType type, std::int32_t index,
                          std::int16_t language, std::uint32_t isExact) {
  if (!text) return recorded(paramErr);
  // Only the lowest bit of isExact counts: 2 has the same effect as 0.
  return recorded(add(userData, text, type, index, language, isExact & 1));
}
OSErr AddUserDataText_priv(UserData userData, Handle text, OSType type, std::int32_t index,
                           std::int16_t language) {
  return AddUserDataTextPriv(userData, text, type, index, language, 0);
}

OSErr RemoveUserDataTextPriv(UserData userData, OSType type, std::int32_t index, std::int16_t language,
                             std::uint32_t isExact) {
  return recorded(remove(userData, type, index, language, isExact));
}
OSErr RemoveUserDataText_priv(UserData userData, OSType type, std::int32_t index, std::int16_t language) {
  return RemoveUserDataTextPriv(userData, type, index, language, 0);
}

OSErr PrivateGetUserDataText_priv(UserData userData, Handle text, OSType type, std::int32_t index,
                                  std::int16_t language) {
  const UserDataLock lock(userData);
  UserDataText* const found = find(lock, type, index, language);
  if (!found) return userDataNotFound;
  // The characters are copied straight out of the list while the other handle may have to grow.
  // The list must not move during that, or the source address would be stale.
  const HandleLock stays(handleOf(userData));
  return QRMemPtrToXHand(found->characters(), text, Size{found->length});
}
OSErr GetUserDataTextPriv(UserData userData, Handle text, OSType type, std::int32_t index,
                          std::int16_t language, std::uint32_t) {
  return PrivateGetUserDataText_priv(userData, text, type, index, language);
}
OSErr GetUserDataText_priv(UserData userData, Handle text, OSType type, std::int32_t index,
                           std::int16_t language) {
  return recorded(PrivateGetUserDataText_priv(userData, text, type, index, language));
}

OSErr PrivateGetUserDataTextRaw(UserData userData, OSType type, std::int32_t index, std::int16_t language,
                                void* buffer, std::uint32_t size) {
  // With nothing to fill, the answer is noErr without looking whether the text exists.
  if (!buffer || size == 0) return noErr;
  const UserDataLock lock(userData);
  UserDataText* const found = find(lock, type, index, language);
  if (!found) return userDataNotFound;
  // A text that is too long is cut without an error: of 10 bytes, a buffer of 4 gets the first 4.
  // With a larger buffer the rest stays as it was, and no terminator is added.
  std::memcpy(buffer, found->characters(), std::min<std::uint32_t>(size, found->length));
  return noErr;
}

OSErr PrivateGetUserDataTextSize(UserData userData, OSType type, std::int32_t index, std::int16_t language,
                                 std::uint32_t* size) {
  if (!size) return noErr;
  *size = 0;
  const UserDataLock lock(userData);
  const UserDataText* const found = find(lock, type, index, language);
  if (!found) return userDataNotFound;
  *size = found->length;
  return noErr;
}

std::int32_t CountUserDataStringPriv(UserData userData, OSType type, std::int32_t index) {
  const UserDataLock lock(userData);
  UserDataItem* const item = findUserData_priv(lock, type, index);
  // 0 stands for a missing item as well as for one without texts.
  return item ? countTexts(*item) : 0;
}

OSErr getNextUserDataScriptTag(UserData userData, OSType type, std::int32_t index, bool first,
                               std::uint16_t current, std::uint16_t* language) {
  if (!language) return noErr;
  *language = 0;
  const UserDataLock lock(userData);
  UserDataItem* const item = findUserData_priv(lock, type, index);
  if (!item) return userDataNotFound;
  LanguageWalk& walk = threadWalk.get();
  const Size place = reinterpret_cast<const char*>(item) - *handleOf(userData);
  // For languages 0, 5, 0, 7 the first call gives 0, the one after 0 gives 5, the one after 5
  // skips the second 0 and gives 7, and the one after 7 gives userDataNotFound. If the thread's
  // walk stands elsewhere, a new one runs from the start up to the current language. When nothing
  // is found, language is 0, which a text can have too, so only the result tells.
  bool isThere = !first && walk.isAt(userData, place, current);
  if (!isThere) {
    walk = LanguageWalk(userData, place);
    isThere = first;
    while (!isThere && walk.goOn(*item)) isThere = walk.language() == current;
  }
  if (!isThere || !walk.goOn(*item)) return userDataNotFound;
  *language = walk.language();
  return noErr;
}
