// Clips that another program renders anew into their own file while a film has them open. The film's samples are not
// there any more, and what lies in their places is no part of it.
#pragma once

#include "kinemo/types.h"

// For MediaGetPrivateInfo, by whoever reads the data past the media. Get: whether that is so. `value` is the index of a
// data reference, `second value` the address of a bool.
inline constexpr OSType mediaDataIsOther = 'doth';
// The same for whoever copies the data, and waits for what a server has yet to send.
inline constexpr OSType mediaDataToCopyIsOther = 'dcot';

extern "C" {

// Compares the film that lies there now with the media's samples. `isOther` stays as it is where nothing can be told, as
// while a program moves its film to make room for the movie atom. The address must be there.
void KMCompareMediaFile(Media media, std::int16_t dataRefIndex, bool* isOther);

}  // extern "C"
