// User data inside the library. The calls that clients have too are described in kinemo/user_data.h.
#pragma once

#include "kinemo/user_data.h"
#include "metadata/metadata.h"

// A list is one handle: who owns it, then its items as they lie in a 'udta' atom, then a zero of four bytes.
struct UserDataRecord {
  Word owner;        // the movie, track or media, or 0
  OSType ownerKind;  // 'moov', 'trak', 'mdia' or 0
};

// The list in a handle that was made for it.
UserData userDataIn(Handle made, Word owner, OSType ownerKind);
// Whether this is a list whose owner, if it has one, is still there. Clients keep both for too long.
bool isUserData(UserData list);

// The lock of the owner's metadata, which show the list as well. Whoever reads or changes the list holds it, and
// hands it on, in place of the list, to what is done under it.
class UserDataLock : public MetaDataLock {
 public:
  explicit UserDataLock(UserData list);
  operator UserData() const { return list_; }

 private:
  UserData list_;
};

// The data follows. What does not fit its list ends the list there.
struct UserDataItem {
  Big<std::uint32_t> size;  // of all of it
  Big<OSType> type;
  char* data() { return reinterpret_cast<char*>(this + 1); }
  std::int32_t dataSize() const { return static_cast<std::int32_t>(size - sizeof(UserDataItem)); }
};
static_assert(sizeof(UserDataItem) == 8);

using UserDataTerminator = Big<std::uint32_t>;

UserData GetMovieUserData_priv(Movie movie);
UserData GetTrackUserData_priv(Track track);
UserData GetMediaUserData_priv(Media media);
[[nodiscard]] OSErr NewUserData_priv(UserData* userData);
[[nodiscard]] OSErr NewUserDataFromHandle_priv(Handle items, UserData* userData);
[[nodiscard]] OSErr DisposeUserData_priv(UserData userData);
[[nodiscard]] OSErr PutUserDataIntoHandle_priv(UserData userData, Handle items);
std::int16_t CountUserDataType_priv(UserData userData, OSType type);
OSType GetNextUserDataType_priv(UserData userData, OSType type);
[[nodiscard]] OSErr GetUserData_priv(UserData userData, Handle data, OSType type, std::int32_t index);
[[nodiscard]] OSErr GetUserDataItem_priv(UserData userData, void* data, std::int32_t size, OSType type,
                                         std::int32_t index);
[[nodiscard]] OSErr SetUserDataItem_priv(UserData userData, const void* data, std::int32_t size, OSType type,
                                         std::int32_t index);
[[nodiscard]] OSErr AddUserData_priv(UserData userData, Handle data, OSType type);
[[nodiscard]] OSErr RemoveUserData_priv(UserData userData, OSType type, std::int32_t index);
[[nodiscard]] OSErr CopyUserData_priv(UserData from, UserData to, OSType mode);
[[nodiscard]] OSErr CopyMovieUserData_priv(Movie from, Movie to, OSType mode);
[[nodiscard]] OSErr CopyTrackUserData_priv(Track from, Track to, OSType mode);
[[nodiscard]] OSErr CopyMediaUserData_priv(Media from, Media to, OSType mode);
MRNumberRef KMCreateNumericKeyForOSTypePair_priv(OSType first, OSType second);
bool KMGetOSTypePairFromNumericKey_priv(MRNumberRef key, OSType* first, OSType* second);

// These record no movies error.
[[nodiscard]] OSErr PrivateGetUserDataItem_priv(UserData userData, void* data, std::int32_t size, OSType type,
                                                std::int32_t index);
[[nodiscard]] OSErr PrivateGetUserDataSize(UserData userData, OSType type, std::int32_t index,
                                           std::int32_t* size);
// What a movie's new user data begins with: a copy of another movie's, with what its metadata says now. NULL
// without any.
[[nodiscard]] OSErr copyUserDataFor(Movie owner, Movie from, UserData* copy);

// Leaves an empty list. Nobody is told, except a movie's metadata.
[[nodiscard]] OSErr RemoveUserDataAllPriv(UserData userData);

// Where an item lies, until the handle moves or the lock is released; NULL when there is none.
UserDataItem* findUserData_priv(const UserDataLock& list, OSType type, std::int32_t index);
// Gives a part of the list another size; what is behind it moves.
[[nodiscard]] OSErr resizePart(const UserDataLock& list, Size place, Size oldSize, Size newSize);
// Counts each text of an item that has texts; type 0 stands for all.
std::int16_t CountUserDataTypePriv(UserData userData, OSType type);

// A movie's item 'meta' is what its metadata object stores: before anybody looks for it the object writes
// what has changed, and afterwards it hears of changes.
void metaDataToUserData(const UserDataLock& list, OSType type);
void metaDataFromUserData(const UserDataLock& list, OSType type);
// Tells a movie, track or media that something about it has changed; nobody for any other kind.
void bumpOwnerSeed(Word owner, OSType kind);
// Tells the owner that an item of this type was added, changed or removed.
void userDataChanged(const UserDataLock& list, OSType type);
