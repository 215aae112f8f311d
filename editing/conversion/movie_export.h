// Writing a movie in some format to some place: what all calls that export have in common once it is known
// how and where.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/conversion.h"

struct MovieExport {
  Movie movie;
  Track onlyTrack;             // or NULL
  ComponentInstance exporter;  // an instance, or one of the choices that stand for a movie file
  Handle target;
  OSType targetType;
  OSType fileType, creator;  // the type becomes that of what was written
  std::uint32_t flags;       // ConversionFlags
  MovieProgressUPP progress;
  Word progressRefCon;
  TimeValue start = 0, duration = -1;  // -1: up to the movie's end

  // A movie file that is made by the calls for files may have its movie in a resource.
  bool isForFiles = false;
  std::int16_t script = 0;
  std::int16_t* id = nullptr;
};

// The exporter's progress is told meanwhile. Whoever hears of it may dispose of the movie, which is gone then
// afterwards.
[[nodiscard]] OSErr runMovieExport(MovieExport* request);
