// An importer for pictures as many programs write them: PPM files, whose head says how large the picture is, and
// whose pixels follow as they are. The film refers to them where they lie.
//
// As a shared object in ~/.local/lib/halden/Components it serves every program of this user.
#include <host/components.h>
#include <host/fixed.h>
#include <host/memory.h>
#include <kinemo/calls/data_handler.h>
#include <kinemo/calls/movie_importer.h>
#include <kinemo/kinemo.h>

#include <algorithm>

namespace {

OSErr readHead(Handle file, OSType type, int* width, int* height, int* length) {
  ComponentInstance reader = nullptr;
  OSErr error = OpenADataHandler(file, type, nullptr, 0, nullptr, dataRefCanRead, &reader);
  const OwnedInstance owned(reader);
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForRead(reader));
  std::int64_t size = 0;
  if (error == noErr) error = static_cast<OSErr>(DataHGetFileSize64(reader, &size));
  char head[40]{};
  constexpr std::int64_t start = 0, most = sizeof head - 1;
  if (error == noErr)
    error = static_cast<OSErr>(
        DataHScheduleData64(reader, head, &start, std::min(size, most), 0, nullptr, nullptr));
  if (error != noErr) return error;
  // Whatever the file says, a size must be one, and the pixels must be there.
  const bool isHead = std::sscanf(head, "P6 %5d %5d 255%*c%n", width, height, length) == 2 && *length > 0;
  const bool isSize = isHead && *width > 0 && *height > 0 && *width <= INT16_MAX && *height <= INT16_MAX;
  return isSize && size - *length >= std::int64_t{3} * *width * *height ? OSErr{noErr} : OSErr{noMovieFound};
}

OSErr import(Word, Handle file, OSType type, Movie movie, Track, Track* used, TimeValue, TimeValue* duration,
             std::uint32_t, std::uint32_t* did) {
  int width = 0, height = 0, length = 0;
  if (const OSErr error = readHead(file, type, &width, &height, &length)) return error;
  ImageDescription image{};
  image.size = sizeof image;
  image.codec = 'raw ';
  image.width = static_cast<std::int16_t>(width);
  image.height = static_cast<std::int16_t>(height);
  image.depth = 24;
  image.colorTableID = -1;
  OwnedHandle description;
  if (const OSErr error = PtrToHand(&image, description.out(), sizeof image)) return error;

  constexpr TimeScale second = 600;
  const Track track = NewMovieTrack(movie, width << 16, height << 16, 0);
  const Media media = NewTrackMedia(track, 'vide', second, file, type);
  if (!media) return GetMoviesError();
  const SampleRefRecord pixels{length, std::uint32_t{3} * std::uint32_t(width * height), second, 1, 0};
  OSErr error = AddMediaSampleReferences64(
      media, reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, &pixels, nullptr);
  if (error == noErr) error = InsertMediaIntoTrack(track, 0, 0, second, fixedOne);
  *used = track;
  *duration = GetTrackDuration(track);
  *did = 0;  // all is there
  return error;
}

constexpr ComponentOperation operations[] = {{MovieImportDataRefSelector, receiveCall<import>}};
// It is asked for all files whose names end in ".ppm".
constexpr std::uint32_t flags =
    importsFiles | importsDataRefs | importsInPlace | subtypeIsExtension | componentIsThreadSafe;
const ComponentRegistration importer{{'eat ', 'PPM ', 'demo', flags, 0}, 1, "PPM Pictures", operations, {}};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = 1;
  return &importer;
}
