// A file from outside, of any format that opens or is imported: it is opened, drawn, and read. The last byte
// of the input says what it calls itself.
#include <iterator>
#include <string>

#include "film_files.h"
#include "kinemo/kinemo.h"

namespace {

// Set once before the first input, and shared by all of them.
std::filesystem::path folder;

// The error is ignored. The movie starts as null, and the caller goes on only if it gets one.
Movie open(const std::string& path) {
  Movie movie = nullptr;
  std::int16_t id = 0;
  NewMovieFromDataRef(&movie, newMovieActive, &id, referenceTo(path), 'alis');
  return movie;
}

void draw(Movie movie) {
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, 32, 32};
  if (KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0) != noErr) return;
  SetMovieGWorld(movie, world, nullptr);
  SetMovieBox(movie, &bounds);
  for (int third = 0; third < 3; ++third) {
    // The division comes first, in whole numbers: a duration of 100 is drawn at 0, 33 and 66.
    SetMovieTimeValue(movie, GetMovieDuration(movie) / 3 * third);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
  }
  // The movie lets go of the world before that is disposed, as the movie itself lives on in the
  // caller.
  SetMovieGWorld(movie, nullptr, nullptr);
  DisposeGWorld(world);
}

void readSamples(Media media) {
  constexpr Size longest = 1 << 20;
  const OwnedHandle data(QRMemNewHandle(0));
  // The start, the middle and the last unit of the media. With a duration of 0 this asks for 0, 0
  // and -1, so a time before the start is tried as well.
  for (const TimeValue time : {TimeValue{0}, GetMediaDuration(media) / 2, GetMediaDuration(media) - 1}) {
    Size size = 0;
    GetMediaSample(media, data, longest, &size, time, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                   nullptr);
  }
}

void readMetaData(Movie movie) {
  KMMetaDataContext metaData = nullptr;
  if (KMCopyMovieMetaData(movie, &metaData) != noErr) return;
  // Every item shares this buffer, and the call is told its size. Longer values are not fetched
  // again.
  char value[256];
  std::uint32_t size = 0;
  for (KMMetaDataItem item = 0; KMMetaDataGetNextItem(metaData, 0, item, 0, nullptr, 0, &item) == noErr;)
    KMMetaDataGetItemValue(metaData, item, value, sizeof value, &size);
  KMMetaDataRelease(metaData);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  folder = newFolder("opening");
  return EnterMovies();
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr const char* extensions[] = {"mov", "mp4", "wav", "txt", "pct", "tif"};
  if (size == 0) return 0;
  // A last byte of 8 gives 8 % 6 = 2, which is "wav". The contents need not fit the extension.
  const std::string path =
      folder / (std::string("input.") + extensions[data[size - 1] % std::size(extensions)]);
  // The last byte stays out of the file, so an input of one byte makes an empty file.
  writeFile(path, data, size - 1);
  if (Movie movie = open(path)) {
    draw(movie);
    // Tracks are counted from 1.
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      if (Media media = GetTrackMedia(GetMovieIndTrack(movie, i))) readSamples(media);
    }
    readMetaData(movie);
    DisposeMovie(movie);
  }
  unlink(path.c_str());
  return 0;
}
