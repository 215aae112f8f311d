#include "metadata/user_data.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "host/drop_error.h"
#include "host/memory.h"
#include "host/mirel/number.h"
#include "host/mutex.h"
#include "kinemo/error_numbers.h"
#include "metadata/atom_lists.h"
#include "metadata/metadata.h"
#include "metadata/user_data_places.h"
#include "metadata/user_data_text.h"
#include "movie/ask_handler.h"
#include "movie/change.h"
#include "movie/media.h"
#include "movie/records.h"
#include "movie/track.h"
#include "output/visual_context.h"

namespace {

constexpr Size itemsStart = sizeof(UserDataRecord);
constexpr Size emptySize = itemsStart + Size{sizeof(UserDataTerminator)};
constexpr std::int16_t mostCounted = INT16_MAX;

// Held while a list moves, and while its owner is read from it to find the lock under which the rest is done.
Mutex listsMove;

Handle asHandle(UserData userData) { return reinterpret_cast<Handle>(userData); }

Size placeOf(UserData userData, const UserDataItem* item) {
  return reinterpret_cast<const char*>(item) - *asHandle(userData);
}

// An owner's list is made when somebody first asks for it.
template <typename Owner>
UserData listOf(Owner owner, OSType kind) {
  if (!isValid(owner)) return nullptr;
  const MetaDataLock lock((*owner)->metaData);
  if (!(*owner)->userData) {
    OSErr error = noErr;
    const Handle made = QRMemNewHandleClear(emptySize, &error);
    if (!made) {
      RSetMoviesError_priv(error);
      return nullptr;
    }
    (*owner)->userData = userDataIn(made, owner, kind);
  }
  return (*owner)->userData;
}

KMMetaDataContext metaDataOfOwner(UserData list) {
  const Lock stays(listsMove);
  if (!isUserData(list)) return nullptr;
  const Word owner = (*list)->owner;
  switch ((*list)->ownerKind) {
    case 'moov':
      return (*owner.to<Movie>())->metaData;
    case 'trak':
      return (*owner.to<Track>())->metaData;
    case 'mdia':
      return (*owner.to<Media>())->metaData;
    default:
      return nullptr;
  }
}

// Whether a movie, track or media still has the list.
bool isKept(UserData list) {
  const Word owner = (*list)->owner;
  switch ((*list)->ownerKind) {
    case 'moov':
      return (*owner.to<Movie>())->userData == list;
    case 'trak':
      return (*owner.to<Track>())->userData == list;
    case 'mdia':
      return (*owner.to<Media>())->userData == list;
    default:
      return false;
  }
}

// A list without an owner, with what is there now. Whoever copies from one list to another reads this: another
// thread may take items away, or copy in the other direction, and wait for the other list's lock.
OSErr copyItems(UserData list, OwnedHandle* copy) {
  const UserDataLock lock(list);
  if (!isUserData(list)) return paramErr;
  metaDataToUserData(lock, 'meta');
  Handle made = asHandle(list);
  if (const OSErr error = QRMemHandToHand(&made)) return error;
  copy->reset(made);
  userDataIn(made, {}, 0);
  return noErr;
}

template <typename Owner>
OSErr copyBetween(Owner from, Owner to, UserData (*listOfOwner)(Owner), OSErr invalidOwner, OSType mode) {
  if (!isValid(from) || !isValid(to)) return invalidOwner;
  if (from == to) return noErr;
  const UserData list = listOfOwner(to);
  OwnedHandle items;
  {
    const MetaDataLock lock((*from)->metaData);  // first: without it the list may move while it is looked at
    const UserData source = listOfOwner(from);
    if (!list || !source) return recorded(memFullErr);  // each is made when it is asked for
    if (const OSErr error = copyItems(source, &items)) return recorded(error);
  }
  return CopyUserData_priv(reinterpret_cast<UserData>(Handle{items}), list, mode);
}

Size endOfItems(const UserDataLock& list) {
  if (const UserDataPlaces* const places = knownPlaces(list)) return places->end();
  UserDataWalk items(list);
  while (items.next()) {
  }
  return items.place();
}

OSErr add(UserData userData, Handle data, OSType type) {
  const UserDataLock lock(userData);
  if (!isUserData(userData) || !data) return paramErr;
  metaDataToUserData(lock, type);
  const Size dataSize = QRMemGetHandleSize(data);
  const Size itemSize = dataSize + Size{sizeof(UserDataItem)};
  if (itemSize > std::numeric_limits<std::int32_t>::max()) return memFullErr;
  // Items from outside may have a terminator, or a damaged item, that hides what lies behind it.
  const Size end = endOfItems(lock);
  if (const OSErr error = resizePart(lock, end, 0, itemSize)) return error;
  char* const place = *asHandle(userData) + end;
  const UserDataItem head{static_cast<std::uint32_t>(itemSize), type};
  std::memcpy(place, &head, sizeof head);
  if (dataSize > 0) std::memcpy(place + sizeof head, *data, static_cast<std::size_t>(dataSize));
  userDataWasAdded(lock, end, type, itemSize);
  userDataChanged(lock, type);
  return noErr;
}

OSErr set(UserData userData, const void* data, std::int32_t size, OSType type, std::int32_t index) {
  const UserDataLock lock(userData);
  if (!isUserData(userData)) return userDataNotFound;
  if (size < 0 || (!data && size > 0)) return paramErr;
  index = index ? index : 1;
  UserDataItem* item = findUserData_priv(lock, type, index);
  if (!item) {
    if (index != 1) return userDataNotFound;
    OSErr error = noErr;
    const OwnedHandle blank(QRMemNewHandleClear(size, &error));
    if (error == noErr) error = add(userData, blank, type);
    if (error != noErr) return error;
    item = findUserData_priv(lock, type, index);
    if (!item) return userDataNotFound;  // the movie's metadata may have taken it away
  }
  if (item->dataSize() != size) {
    const Size place = placeOf(userData, item);
    const OSErr error = resizePart(lock, place + Size{sizeof(UserDataItem)}, item->dataSize(), size);
    if (error != noErr) return error;
    item = reinterpret_cast<UserDataItem*>(*asHandle(userData) + place);
    item->size = static_cast<std::uint32_t>(size) + std::uint32_t{sizeof(UserDataItem)};
  }
  if (size > 0) std::memcpy(item->data(), data, static_cast<std::size_t>(size));
  if (holdsTexts(type)) userDataIsNew(userData);  // others may begin elsewhere in it now
  metaDataFromUserData(lock, type);
  return noErr;
}

OSErr merge(UserData source, UserData to) {
  OwnedHandle items;
  OSErr error = copyItems(source, &items);
  if (error != noErr) return error;
  const auto from = reinterpret_cast<UserData>(Handle{items});
  const OwnedHandle data(QRMemNewHandle(0, &error));
  for (OSType type = GetNextUserDataType_priv(from, 0); type && error == noErr;
       type = GetNextUserDataType_priv(from, type)) {
    const std::int16_t count = CountUserDataType_priv(from, type);
    for (std::int32_t index = 1; index <= count && error == noErr; ++index) {
      error = GetUserData_priv(from, data, type, index);
      if (error == noErr) error = AddUserData_priv(to, data, type);
    }
  }
  return error;
}

// At once: the old items stay when memory is short.
OSErr replaceItems(UserData source, UserData to) {
  OwnedHandle items;
  if (const OSErr error = copyItems(source, &items)) return error;
  const UserDataLock lock(to);
  if (!isUserData(to)) return paramErr;
  const Size size = QRMemGetHandleSize(items) - itemsStart;
  const Size oldSize = QRMemGetHandleSize(asHandle(to)) - itemsStart;
  if (const OSErr error = resizePart(lock, itemsStart, oldSize, size)) return error;
  std::memcpy(*asHandle(to) + itemsStart, *Handle{items} + itemsStart, static_cast<std::size_t>(size));
  userDataIsNew(to);
  userDataChanged(lock, 'meta');
  return noErr;
}

}  // namespace

UserData userDataIn(Handle made, Word owner, OSType ownerKind) {
  const auto list = reinterpret_cast<UserData>(made);
  **list = {owner, ownerKind};
  userDataIsNew(list);
  return list;
}

UserDataLock::UserDataLock(UserData list) : MetaDataLock(metaDataOfOwner(list)), list_(list) {}

bool isUserData(UserData list) {
  if (!list || !*list || QRMemGetHandleSize(asHandle(list)) < emptySize) return false;
  const Word owner = (*list)->owner;
  switch ((*list)->ownerKind) {
    case 0:
      return true;
    case 'moov':
      return isMovie(owner.to<Movie>());
    case 'trak':
      return isTrack(owner.to<Track>());
    case 'mdia':
      return isMedia(owner.to<Media>());
    default:
      return false;
  }
}

OSErr resizePart(const UserDataLock& list, Size place, Size oldSize, Size newSize) {
  const Lock lock(listsMove);
  const OSErr error =
      HandleUtilMakeRoomInHandle(asHandle(list), place + std::min(oldSize, newSize), newSize - oldSize);
  if (error == noErr) userDataWasResized(list, place, oldSize, newSize);
  return error;
}

void metaDataToUserData(const UserDataLock& list, OSType type) {
  if (type != 'meta' || (*list)->ownerKind != 'moov') return;
  dropError("it stays changed, and is stored with the next request",
            KMMetaDataPrivTunaraSyncToUserData((*(*list)->owner.to<Movie>())->metaData));
}
void metaDataFromUserData(const UserDataLock& list, OSType type) {
  if (type != 'meta' || (*list)->ownerKind != 'moov') return;
  dropError("the movie may have no metadata yet",
            KMMetaDataPrivTunaraSyncFromUserData((*(*list)->owner.to<Movie>())->metaData));
}

void bumpOwnerSeed(Word owner, OSType kind) {
  if (kind == 'moov') countChange(owner.to<Movie>());  // on any thread
  if (kind == 'trak') BumpTrackSeed_priv(owner.to<Track>());
  if (kind == 'mdia') BumpMediaSeed_priv(owner.to<Media>());
}

void userDataChanged(const UserDataLock& list, OSType type) {
  const UserDataRecord record = **list;
  bumpOwnerSeed(record.owner, record.ownerKind);
  if (record.ownerKind != 'moov') return;
  movieVisualContextMovieUserDataChanged(record.owner.to<Movie>());
  metaDataFromUserData(list, type);
}

UserDataItem* findUserData_priv(const UserDataLock& list, OSType type, std::int32_t index) {
  if (!isUserData(list)) return nullptr;
  metaDataToUserData(list, type);
  if (UserDataPlaces* const places = knownPlaces(list)) {
    const Size place = places->placeOf(type, index);
    return place ? reinterpret_cast<UserDataItem*>(*asHandle(list) + place) : nullptr;
  }
  UserDataWalk items(list);
  while (UserDataItem* item = items.next()) {
    if (item->type == type && --index == 0) return item;
  }
  return nullptr;
}

std::int16_t CountUserDataTypePriv(UserData userData, OSType type) {
  const UserDataLock lock(userData);
  if (!isUserData(userData)) {
    RSetMoviesError_priv(paramErr);
    return 0;
  }
  metaDataToUserData(lock, type);
  std::int32_t count = 0;
  UserDataWalk items(lock);
  while (UserDataItem* item = items.next()) {
    if (type != 0 && item->type != type) continue;
    count += holdsTexts(item->type) ? countTexts(*item) : 1;
    if (count >= mostCounted) return mostCounted;
  }
  return static_cast<std::int16_t>(count);
}

UserData GetMovieUserData_priv(Movie movie) { return listOf(movie, 'moov'); }
UserData GetTrackUserData_priv(Track track) { return listOf(track, 'trak'); }
UserData GetMediaUserData_priv(Media media) { return listOf(media, 'mdia'); }

OSErr NewUserData_priv(UserData* userData) { return NewUserDataFromHandle_priv(nullptr, userData); }

OSErr NewUserDataFromHandle_priv(Handle items, UserData* userData) {
  if (!userData) return recorded(paramErr);
  *userData = nullptr;
  const Size size = items ? QRMemGetHandleSize(items) : 0;
  OSErr error = noErr;
  OwnedHandle made(QRMemNewHandleClear(emptySize + size, &error));
  if (error != noErr) return recorded(error);
  if (size > 0) std::memcpy(*Handle{made} + itemsStart, *items, static_cast<std::size_t>(size));
  *userData = userDataIn(made.release(), {}, 0);
  return noErr;
}

OSErr DisposeUserData_priv(UserData userData) {
  if (!userData || (*userData && (!isUserData(userData) || isKept(userData)))) return recorded(paramErr);
  return recorded(QRMemDisposeHandle(asHandle(userData)));
}

OSErr PutUserDataIntoHandle_priv(UserData userData, Handle items) {
  const UserDataLock lock(userData);
  if (!isUserData(userData) || !items) return recorded(paramErr);
  metaDataToUserData(lock, 'meta');
  const Size size = QRMemGetHandleSize(asHandle(userData)) - emptySize;
  const OSErr error = QRMemSetHandleSize(items, size);
  if (error == noErr) std::memcpy(*items, *asHandle(userData) + itemsStart, static_cast<std::size_t>(size));
  return recorded(error);
}

std::int16_t CountUserDataType_priv(UserData userData, OSType type) {
  const UserDataLock lock(userData);
  if (!isUserData(userData)) {
    RSetMoviesError_priv(paramErr);
    return 0;
  }
  metaDataToUserData(lock, type);
  if (UserDataPlaces* const places = knownPlaces(lock))
    return static_cast<std::int16_t>(std::min<std::int32_t>(places->count(type), mostCounted));
  std::int16_t count = 0;
  UserDataWalk items(lock);
  while (UserDataItem* item = items.next()) count += item->type == type && count < mostCounted;
  return count;
}

OSType GetNextUserDataType_priv(UserData userData, OSType type) {
  const UserDataLock lock(userData);
  if (!isUserData(userData)) {
    RSetMoviesError_priv(paramErr);
    return 0;
  }
  metaDataToUserData(lock, type);
  OSType next = 0;
  if (UserDataPlaces* const places = knownPlaces(lock); places && places->findTypeAfter(type, &next)) {
    metaDataToUserData(lock, next);
    return next;
  }
  const auto firstPlaceOf = [&](OSType wanted) {
    UserDataWalk items(lock);
    while (UserDataItem* item = items.next()) {
      if (item->type == wanted) break;
    }
    return items.place();
  };
  UserDataWalk items(lock);
  bool isBehind = type == 0;
  while (UserDataItem* item = items.next()) {
    const OSType found = item->type;
    if (isBehind && firstPlaceOf(found) == items.place()) {
      metaDataToUserData(lock, found);
      return found;
    }
    isBehind |= found == type;
  }
  return 0;
}

OSErr GetUserData_priv(UserData userData, Handle data, OSType type, std::int32_t index) {
  const UserDataLock lock(userData);
  UserDataItem* item = findUserData_priv(lock, type, index);
  if (!item) return recorded(userDataNotFound);
  if (!data) return noErr;
  const HandleLock stays(asHandle(userData));
  return recorded(QRMemPtrToXHand(item->data(), data, item->dataSize()));
}

OSErr PrivateGetUserDataItem_priv(UserData userData, void* data, std::int32_t size, OSType type,
                                  std::int32_t index) {
  const UserDataLock lock(userData);
  UserDataItem* item = findUserData_priv(lock, type, index ? index : 1);
  if (!item) return userDataNotFound;
  if (!data) return noErr;
  if (size <= 0 || size != item->dataSize()) return paramErr;
  std::memcpy(data, item->data(), static_cast<std::size_t>(size));
  return noErr;
}
OSErr GetUserDataItem_priv(UserData userData, void* data, std::int32_t size, OSType type,
                           std::int32_t index) {
  return recorded(PrivateGetUserDataItem_priv(userData, data, size, type, index));
}

OSErr PrivateGetUserDataSize(UserData userData, OSType type, std::int32_t index, std::int32_t* size) {
  const UserDataLock lock(userData);
  if (!size) return noErr;
  *size = 0;
  const UserDataItem* item = findUserData_priv(lock, type, index ? index : 1);
  if (!item) return userDataNotFound;
  *size = item->dataSize();
  return noErr;
}

OSErr SetUserDataItem_priv(UserData userData, const void* data, std::int32_t size, OSType type,
                           std::int32_t index) {
  return recorded(set(userData, data, size, type, index));
}
OSErr AddUserData_priv(UserData userData, Handle data, OSType type) {
  return recorded(add(userData, data, type));
}

OSErr RemoveUserData_priv(UserData userData, OSType type, std::int32_t index) {
  const UserDataLock lock(userData);
  UserDataItem* item = findUserData_priv(lock, type, index);
  if (!item) return recorded(userDataNotFound);
  const OSErr error = resizePart(lock, placeOf(userData, item), static_cast<Size>(item->size), 0);
  if (error == noErr) userDataChanged(lock, type);
  return recorded(error);
}

OSErr copyUserDataFor(Movie owner, Movie from, UserData* copy) {
  *copy = nullptr;
  const MetaDataLock lock((*from)->metaData);
  auto handle = reinterpret_cast<Handle>((*from)->userData);
  if (!handle) return noErr;
  metaDataToUserData(UserDataLock((*from)->userData), 'meta');
  if (const OSErr error = QRMemHandToHand(&handle)) return error;
  *copy = userDataIn(handle, owner, 'moov');
  return noErr;
}

OSErr RemoveUserDataAllPriv(UserData userData) {
  const UserDataLock lock(userData);
  if (!isUserData(userData)) return nilHandleErr;
  const Size size = QRMemGetHandleSize(asHandle(userData)) - itemsStart;
  if (const OSErr error = resizePart(lock, itemsStart, size, sizeof(UserDataTerminator))) return error;
  std::memset(*asHandle(userData) + itemsStart, 0, sizeof(UserDataTerminator));
  metaDataFromUserData(lock, 'meta');
  return noErr;
}

OSErr CopyUserData_priv(UserData from, UserData to, OSType mode) {
  if (from == to || (mode != 'rplc' && mode != 'merg')) return noErr;
  return recorded(mode == 'rplc' && isUserData(to) ? replaceItems(from, to) : merge(from, to));
}
OSErr CopyMovieUserData_priv(Movie from, Movie to, OSType mode) {
  return copyBetween(from, to, GetMovieUserData_priv, invalidMovie, mode);
}
OSErr CopyTrackUserData_priv(Track from, Track to, OSType mode) {
  return copyBetween(from, to, GetTrackUserData_priv, invalidTrack, mode);
}
OSErr CopyMediaUserData_priv(Media from, Media to, OSType mode) {
  return copyBetween(from, to, GetMediaUserData_priv, invalidMedia, mode);
}

MRNumberRef KMCreateNumericKeyForOSTypePair_priv(OSType first, OSType second) {
  const auto pair = static_cast<std::int64_t>(std::uint64_t{first} << 32 | second);
  return MRNumberCreate(nullptr, kMRNumberSInt64, &pair);
}
bool KMGetOSTypePairFromNumericKey_priv(MRNumberRef key, OSType* first, OSType* second) {
  std::int64_t pair = 0;
  if (!key || !MRNumberGetValue(key, kMRNumberSInt64, &pair)) return false;
  if (first) *first = static_cast<OSType>(static_cast<std::uint64_t>(pair) >> 32);
  if (second) *second = static_cast<OSType>(pair);
  return true;
}
