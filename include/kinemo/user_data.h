// User data: what clients keep with a movie, a track or a media, such as its name, its copyright and their
// own settings.
//
// A list has items of bytes, each under a type. Several items may share a type; they are counted from 1 in
// the order in which they were made. userDataNotFound when there is no such item.
//
// An item can hold texts instead, one for each language. Types whose first character is "\251" do.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/types.h"

extern "C" {

// The list of a movie, track or media, which keeps it. NULL after an error.
UserData GetMovieUserData(Movie movie);
UserData GetTrackUserData(Track track);
UserData GetMediaUserData(Media media);

// A list that belongs to the caller; from a handle, with the items that PutUserDataIntoHandle stored there.
// Only such a list can be disposed of: paramErr for one that a movie, track or media keeps.
OSErr NewUserData(UserData* userData);
OSErr NewUserDataFromHandle(Handle items, UserData* userData);
OSErr DisposeUserData(UserData userData);
// Replaces the handle's contents by the items.
OSErr PutUserDataIntoHandle(UserData userData, Handle items);

// At most 32767.
std::int16_t CountUserDataType(UserData userData, OSType type);
// The types that there are: 0 asks for the first one and answers that none is left.
OSType GetNextUserDataType(UserData userData, OSType type);

// Copies an item into a handle, which takes its size, or into a buffer of exactly its size. NULL only asks
// whether it is there. For a buffer the index 0 stands for 1.
OSErr GetUserData(UserData userData, Handle data, OSType type, std::int32_t index);
OSErr GetUserDataItem(UserData userData, void* data, std::int32_t size, OSType type, std::int32_t index);
// The same without leaving a movies error.
OSErr PrivateGetUserDataItem(UserData userData, void* data, std::int32_t size, OSType type,
                             std::int32_t index);
// Replaces an item, and makes the first one of its type. The movie does not count as changed: programs keep
// the place of its window here.
OSErr SetUserDataItem(UserData userData, const void* data, std::int32_t size, OSType type,
                      std::int32_t index);
OSErr AddUserData(UserData userData, Handle data, OSType type);
OSErr RemoveUserData(UserData userData, OSType type, std::int32_t index);

// Mode 'merg' adds the items of the first list to the second one, 'rplc' replaces it.
OSErr CopyUserData(UserData from, UserData to, OSType mode);
OSErr CopyMovieUserData(Movie from, Movie to, OSType mode);
OSErr CopyTrackUserData(Track from, Track to, OSType mode);
OSErr CopyMediaUserData(Media from, Media to, OSType mode);

// --- Texts. The language 32767 reads, replaces and removes the text that was added last.

// Replaces the item's text of this language; what is longer than 65535 bytes is cut. Item 1 is made when it
// is not there.
OSErr AddUserDataText(UserData userData, Handle text, OSType type, std::int32_t index, std::int16_t language);
OSErr GetUserDataText(UserData userData, Handle text, OSType type, std::int32_t index, std::int16_t language);
OSErr RemoveUserDataText(UserData userData, OSType type, std::int32_t index, std::int16_t language);

// --- Two codes as one number, for the keys of dictionaries

// The caller owns the number; NULL when memory is short.
MRNumberRef KMCreateNumericKeyForOSTypePair(OSType first, OSType second);
// False when it is no such number. The addresses may be NULL.
bool KMGetOSTypePairFromNumericKey(MRNumberRef key, OSType* first, OSType* second);

}  // extern "C"
