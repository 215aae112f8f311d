// The movie atom of an MP4 file, in the form that the library reads itself.
#pragma once

#include <string>
#include <string_view>

#include "mp4.h"

// From the contents of the atom 'moov'. The edits that it cannot hold go into `openEdits`.
std::string convertMovieAtom(std::string_view contents, OpenEdits* openEdits);

// Sound descriptions of version 0, in which the library finds no settings, become those of version 1. Takes
// and answers the contents of an atom 'stsd'. Those that have no room for their rate get the high one, if there
// is any.
std::string convertSoundDescriptions(std::string_view contents, std::uint32_t highRate);

// The same for pictures: each gets the name of its own format.
std::string convertPictureDescriptions(std::string_view contents);

// What the contents of the atom 'esds' say the stream is, as MPEG-4 counts kinds; 0 when that cannot be read.
std::uint64_t objectTypeOf(std::string_view esds);
