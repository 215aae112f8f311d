// Between pictures in memory and ports.
#pragma once

#include "effect.h"

Frame emptyPicture(int width, int height);
void readPixels(const PixMap& map, const char* first, int width, int height, Frame* picture);
void drawPixels(const Frame& picture, CGrafPtr port, const Rect& place);

// What a preview shows: the picture, fitted into the size, or without one a simple scene, another for each
// source.
Frame samplePicture(PicHandle picture, int source, int width, int height);
