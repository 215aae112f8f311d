// Clips that lie elsewhere in their files, since other programs have written those anew.
#pragma once

#include <vector>

#include "host/types.h"
#include "kinemo/own_plug_ins/clip_marks.h"

// Lets the media that play a clip read it where it lies now, all of them or none. `tracks` are those of the film that its file
// has by now. Answers which media found their samples elsewhere; none when it is another film.
std::vector<DataUser> followIntoFilm(Handle file, const std::vector<DataUser>& tracks,
                                     const std::vector<DataUser>& users);
