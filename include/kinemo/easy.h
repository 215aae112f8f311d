// What most programs need around the library's own calls, in plain C++: films that go with their owner, files by
// their names, and errors in words. The library is the same without it. Who wants a part otherwise copies that
// part.
//
//   int main() {
//     return easy::run([] { easy::play(easy::open("film.mov")); });
//   }
#pragma once

#include "kinemo/kinemo.h"  // first, since it says what is wrong with older compilers

#include "kinemo/easy/chapters.h"
#include "kinemo/easy/errors.h"
#include "kinemo/easy/movies.h"
#include "kinemo/easy/new_film.h"
#include "kinemo/easy/new_movie.h"
#include "kinemo/easy/pictures.h"
#include "kinemo/easy/titles.h"
#include "kinemo/easy/tracks.h"
#include "kinemo/easy/windows.h"
