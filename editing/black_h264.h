// A black key frame of H.264, for which the library has no compressor.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The frame as films store it, for a decoder with these settings ("avcC"). Empty when they name something that is
// not written here: colours of more than 8 bits, other than half as wide and high as the picture, or single fields.
// Of key frames that follow each other each needs another number.
std::string blackPictureOfH264(std::string_view settings, std::uint32_t number = 99);

// Whether decoders forget with a stored frame all that came before. Else they go on counting the pictures, by which
// they put them into their order, although the film may have left some out.
bool beginsAnewInH264(std::string_view frame, std::string_view settings);

// Pictures tell when they are shown by a number that begins again and again. Behind a black key frame, which has 0, one whose
// number lies in the upper half counts as an earlier picture, and decoders take the black one for a later one that others
// build upon. So this one comes in between. Empty where the next frame does not need it.
std::string blackHalfwayInH264(std::string_view next, std::string_view settings);
