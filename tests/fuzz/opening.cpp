// A file from outside, of any format that opens or is imported: it is opened, drawn, and read. The last byte
// of the input says what it calls itself.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

namespace fs = std::filesystem;

const fs::path& folder() {
  static const fs::path& made =
      *new fs::path(fs::temp_directory_path() / ("opening-" + std::to_string(getpid())));
  return made;
}

Movie open(const std::string& path) {
  OwnedHandle dataRef;
  OSType type = 0;
  Movie movie = nullptr;
  std::int16_t id = 0;
  if (KMNewDataReferenceFromFullPath(path.c_str(), path.size(), posixPathStyle, 0, dataRef.out(), &type) ==
      noErr)
    NewMovieFromDataRef(&movie, newMovieActive, &id, dataRef, type);
  return movie;
}

void draw(Movie movie) {
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, 32, 32};
  if (KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0) != noErr) return;
  SetMovieGWorld(movie, world, nullptr);
  SetMovieBox(movie, &bounds);
  for (int third = 0; third < 3; ++third) {
    SetMovieTimeValue(movie, GetMovieDuration(movie) / 3 * third);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
  }
  SetMovieGWorld(movie, nullptr, nullptr);
  DisposeGWorld(world);
}

void readSamples(Media media) {
  constexpr Size longest = 1 << 20;
  const OwnedHandle data(QRMemNewHandle(0));
  for (const TimeValue time : {TimeValue{0}, GetMediaDuration(media) / 2, GetMediaDuration(media) - 1}) {
    Size size = 0;
    GetMediaSample(media, data, longest, &size, time, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                   nullptr);
  }
}

void readMetaData(Movie movie) {
  KMMetaDataContext metaData = nullptr;
  if (KMCopyMovieMetaData(movie, &metaData) != noErr) return;
  char value[256];
  std::uint32_t size = 0;
  for (KMMetaDataItem item = 0; KMMetaDataGetNextItem(metaData, 0, item, 0, nullptr, 0, &item) == noErr;)
    KMMetaDataGetItemValue(metaData, item, value, sizeof value, &size);
  KMMetaDataRelease(metaData);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  fs::create_directories(folder());
  std::atexit([] {
    std::error_code ignored;
    fs::remove_all(folder(), ignored);
  });
  return EnterMovies();
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr const char* extensions[] = {"mov", "mp4", "wav", "txt", "pct", "tif"};
  if (size == 0) return 0;
  const std::string path =
      folder() / (std::string("input.") + extensions[data[size - 1] % std::size(extensions)]);
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size - 1));
  if (Movie movie = open(path)) {
    draw(movie);
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      if (Media media = GetTrackMedia(GetMovieIndTrack(movie, i))) readSamples(media);
    }
    readMetaData(movie);
    DisposeMovie(movie);
  }
  unlink(path.c_str());
  return 0;
}
