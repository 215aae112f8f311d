// A black key frame of H.265, for which the library has no compressor.
#pragma once

#include <string>
#include <string_view>

// The frame as films store it, for a decoder with these settings ("hvcC"). Empty when they name something that is not written
// here: colours as wide and high as the picture, or tables of an encoder's own for what it leaves out.
std::string blackPictureOfH265(std::string_view settings);
