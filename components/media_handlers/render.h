// Making pictures of samples.
#pragma once

#include <cstdint>

#include "display.h"

// A copy of the sample's description, and its data. The caller disposes of both, also after an error.
OSErr readSample(MediaHandler* handler, std::int64_t number, Handle* description, Handle* data);

OSErr renderVideo(MediaHandler* handler, const ShownSample& shown, Picture* picture);
OSErr renderText(MediaHandler* handler, const ShownSample& shown, Picture* picture);
OSErr renderSprites(MediaHandler* handler, const ShownSample& shown, Picture* picture);
bool spritesMove(const MediaHandler& handler);
