#include <host/aliases.h>
#include <host/clock.h>
#include <host/grevel.h>
#include <host/grevel/simulatedscreen.h>
#include <host/memory.h>
#include <kinemo/kinemo.h>

#include <algorithm>
#include <cstdio>

#include "movie.h"

namespace {

// What the screen shows where the port is.
bool save(CGrafPtr port, const Rect& shown, const std::string& path) {
  GWorldPtr world = nullptr;
  if (NewGWorld(&world, 32, &shown, nullptr, nullptr, 0) != noErr) return false;
  SetGWorld(world, nullptr);
  CopyBits(*GetPortPixMap(port), *GetPortPixMap(world), &shown, &shown, copyMode, nullptr);
  SetGWorld(port, nullptr);
  const OSErr error = SavePixMap(*GetPortPixMap(world), path.c_str());
  DisposeGWorld(world);
  return error == noErr;
}

void describe(Movie movie) {
  const double scale = GetMovieTimeScale(movie);
  std::printf("A movie of %.1f seconds:\n", GetMovieDuration(movie) / scale);
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    Track track = GetMovieIndTrack(movie, i);
    Media media = GetTrackMedia(track);
    OSType type = 0;
    Str255 name;
    GetMediaHandlerDescription(media, &type, name, nullptr);
    Fixed width = 0, height = 0;
    GetTrackDimensions(track, &width, &height);
    std::printf("  track %d  %.*s, %d x %d, %.1f seconds, %d samples\n", i, name[0],
                reinterpret_cast<const char*>(name + 1), width >> 16, height >> 16,
                GetTrackDuration(track) / scale, GetMediaSampleCount(media));
  }
}

// Serves the movie whenever it has something to do, and takes a picture now and then.
bool playOn(Movie movie, CGrafPtr port, const Rect& shown, const std::string& folder) {
  constexpr int pictures = 4;
  const TimeValue duration = GetMovieDuration(movie);
  int taken = 0;
  StartMovie(movie);
  while (!IsMovieDone(movie)) {
    MoviesTask(movie, 0);
    const TimeValue time = GetMovieTime(movie, nullptr);
    if (taken < pictures && time >= std::int64_t{duration} * taken / pictures) {
      const std::string path = folder + "/frame-" + std::to_string(++taken) + ".ppm";
      if (!save(port, shown, path)) return false;
      std::printf("%5.1f s  %s\n", static_cast<double>(time) / GetMovieTimeScale(movie), path.c_str());
    }
    TimeValue wait = 0;
    KMGetTimeUntilNextTask(&wait, 1000);
    SleepMicroseconds(static_cast<std::uint64_t>(std::clamp(wait, 1, 100)) * 1000);
  }
  return true;
}

}  // namespace

OSErr play(const FSSpec& file, const std::string& folder) {
  // The movie draws where the current port is.
  constexpr Rect window{100, 100, 580, 740};
  const CGrafPtr port = NewScreenPort(&window);
  SetPort(port);
  OwnedHandle alias;
  Movie movie = nullptr;
  OSErr error = NewAliasMinimal(&file, alias.out());
  if (error == noErr) error = NewMovieFromDataRef(&movie, newMovieActive, nullptr, alias, 'alis');
  if (error == noErr) {
    describe(movie);
    Rect box;
    GetMovieBox(movie, &box);
    if (!EmptyRect(&box) && !playOn(movie, port, box, folder)) error = ioErr;
    DisposeMovie(movie);
  }
  DisposePort(port);
  return error;
}
