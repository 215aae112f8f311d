// Where tracks are shown that do not say it well themselves.
#pragma once

#include "kinemo/kinemo.h"

// For films of other programs. Pictures whose pixels are not square get the size in which they look right,
// unless the file has one. Text without a size goes into the lower part of the picture, in front of it.
void layOutTracks(Movie movie);

// What the movie's pictures cover; empty when there is nothing but texts and sound.
Rect picturesIn(Movie movie);

// Texts are made for pictures whose smaller side has 288 lines, and enlarged with them. The picture's size in
// such lines.
Point sizeForTexts(const Rect& picture);
// Lays a text's lower left corner there, counted in such lines from that of the picture.
void enlargeText(Track track, const Rect& picture, Point corner);
// So they alone cover the film, also where the text has a black background.
void showLettersOnly(Track track);
