// Who has named the file behind a data reference. A stored film can name any file of the user: the library adds samples only to
// one that the film knows. It has stored some of the bytes there, which no stranger can tell; or, where nothing was in it yet,
// what tells that file from all others. Older films have stored nothing of silence, but know where it ends.
//
// For MediaGetPrivateInfo and MediaSetPrivateInfo: `value` is the index of the data reference, `second value` the address
// of a FileNaming. Whoever copies the data reference hands this on too.
#pragma once

#include <string>
#include <vector>

#include "host/file_identity.h"
#include "host/types.h"
#include "kinemo/own_plug_ins/clip_marks.h"

inline constexpr OSType mediaFileNaming = 'fnby';

struct FileNaming {
  bool isByFilm = false;  // and by no program since
  FileIdentity newFile = {};
  std::vector<ClipMark> marks = {};  // as the film had them; only stored ones have checksums

  // Whether a mark can tell the file from others. A few bytes can be guessed, and silence.
  static bool isTelling(const ClipMark& mark) {
    return mark.all != 0 && mark.size >= leastMark && mark.size <= largestMark &&
           mark.all != checksumOf(std::string(mark.size, '\0'));
  }
  static constexpr std::uint32_t leastMark = 4, largestMark = 1024;
};
