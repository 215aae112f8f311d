// What other subsystems call of user data: lists of typed items that describe a movie, track or media. Items
// of a type are counted from 1. -2026 when there is no such item.
#pragma once

#include "kinemo/types.h"

inline constexpr OSErr noSuchUserData = -2026;

std::int16_t CountUserDataType_priv(UserData list, OSType type);
// Copies an item of exactly this size; nothing is recorded.
OSErr PrivateGetUserDataItem_priv(UserData list, void* item, Size size, OSType type, std::int32_t index);
// Copies a text item in a language, or for a region, into an existing handle. The second form records
// nothing.
OSErr GetUserDataText_priv(UserData list, Handle text, OSType type, std::int32_t index,
                           std::int16_t language);
OSErr PrivateGetUserDataText_priv(UserData list, Handle text, OSType type, std::int32_t index,
                                  std::int16_t language);

// What a movie's new user data and metadata begin with: copies of another movie's, which belong to the new
// owner. User data is brought up to date from the metadata first. NULL without any; nothing changes after an
// error.
OSErr copyUserDataFor(Movie owner, Movie from, UserData* copy);
OSErr copyMetaDataTo(Movie owner, Movie from);
