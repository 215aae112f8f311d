// Media data that nobody could find again who opens the saved movie: it is in memory, or its file was deleted
// or replaced while the movie had it open. It is copied into the movie's file.
//
// These are for MediaGetPrivateInfo and MediaSetPrivateInfo; `value` is the index of a data reference.
#pragma once

#include "host/errors.h"
#include "host/types.h"

// A stretch of the data behind a data reference, and where a copy of it lies.
struct MediaDataCopy {
  std::int64_t start, size;
  std::uint64_t file;  // the number of FileIdentity
  std::int64_t place;
};

// Get: whether the data is of that kind. `second value` is the address of a bool.
inline constexpr OSType mediaDataNeedsCopy = 'dncp';

// Get: whether any sample lies behind the data reference, or may come to lie there since there are none yet.
// `second value` is the address of a bool.
inline constexpr OSType mediaDataIsNeeded = 'dned';

// Set: returns when the disk has what was written behind the data reference, by whomever, if the media has it
// open.
inline constexpr OSType mediaDataIsFlushed = 'dfls';

// All copies that were made until now, as a handle of such records, by their files and then by their starts.
// Set: the media takes the handle over, and keeps it until it gets another one or another data reference.
// Get: `second value` is the address of a handle, which stays the media's; NULL when there is none.
inline constexpr OSType mediaDataCopies = 'dcps';

// Set: the movie is being stored in the file whose number `second value` is the address of, and the samples
// that have a copy there are stored as lying there, until the address is NULL. The number 0 stands for any
// name: who reads what is stored takes the data from this media.
inline constexpr OSType mediaDataIsStoredIn = 'dcpy';

// A property of class 'dhlr' that data handlers have whose data can be replaced while they read it: an
// std::int32_t that nothing else in this process has. For a file it is the number of the fork
// (kinemo/files.h), for other data one above INT16_MAX; 0 when nothing is known of the data yet. A handler that
// is set to it reads the same data, whatever its data reference leads to by now.
inline constexpr OSType dataHandlerSource = 'srce';

// A byte, other than 0 while a movie is opened from where it lies: what others still have open of an earlier
// time is not good enough for it. Later it takes part in what they have.
inline constexpr OSType dataHandlerOpensAnew = 'anew';
