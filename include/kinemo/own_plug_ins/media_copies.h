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

// Get: for each data reference whether the track plays samples that lie there, or may come to: there are none yet.
// `second value` is the address of a std::vector<bool>.
inline constexpr OSType mediaDataIsPlayed = 'dpld';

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
