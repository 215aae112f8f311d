// Rows of 704 pixels of '2vuy' as 640 or 320: the sizes between which standard video is exchanged most.
#pragma once

#include <cstdint>

void icm_Scale_2vuy_704w_640w(const std::uint8_t* row, std::uint8_t* narrow);
void icm_Scale_2vuy_704w_320w(const std::uint8_t* row, std::uint8_t* narrow);
