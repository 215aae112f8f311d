// A black key frame of H.264, for which the library has no compressor.
#pragma once

#include <string>
#include <string_view>

// The frame as films store it, for a decoder with these settings ("avcC"). Empty when they name something that is
// not written here: colours of more than 8 bits, other than half as wide and high as the picture, or single fields.
std::string blackPictureOfH264(std::string_view settings);
