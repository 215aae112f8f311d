// Who has named the file behind a data reference. A stored film can name any file of the user: the library adds no samples
// to one that is another film, nor to one from which the film plays nothing. The exception is a file that was there when the
// film was saved by a program that had named it itself: the film then has what tells that file from all others.
//
// For MediaGetPrivateInfo and MediaSetPrivateInfo: `value` is the index of the data reference, `second value` the address
// of a FileNaming. Whoever copies the data reference hands this on too.
#pragma once

#include "host/file_identity.h"
#include "host/types.h"

inline constexpr OSType mediaFileNaming = 'fnby';

struct FileNaming {
  bool isByFilm = false;  // and by no program since
  FileIdentity newFile = {};
};
