// What the user does not want to be shown.
#pragma once

#include "host/types.h"

// The highest level that is shown, from 0 for everybody, and the kinds of content that are not.
void getContentRatingsPref(std::uint16_t* level, std::uint16_t* excluded);
