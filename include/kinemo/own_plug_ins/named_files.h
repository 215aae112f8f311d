// Who has named the file behind a data reference. A stored film can name any file of the user: the library adds no samples
// to one that is another film, nor to an empty one where the film claims to have some already.
//
// For MediaGetPrivateInfo and MediaSetPrivateInfo: `value` is the index of the data reference, `second value` the address
// of a FileNamedBy. Whoever copies the data reference hands this on too.
#pragma once

#include "host/types.h"

inline constexpr OSType mediaFileIsNamedBy = 'fnby';

enum class FileNamedBy : std::uint8_t { program, emptyMedia, mediaWithSamples };
