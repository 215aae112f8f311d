// Frames and texts from outside: a description, and behind it two samples, which are drawn. The last byte says which
// media they are of, the two bytes before it how long the first sample is.
#include <algorithm>
#include <cstring>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

// Made once and drawn into by every run, so pictures of earlier inputs may still be in it.
GWorldPtr world = nullptr;
constexpr Rect bounds{0, 0, 32, 32};
constexpr TimeValue duration = 300;

// Codecs make a picture of any size out of a few bytes.
bool takesMuchMemory(const ImageDescription& image) {
  constexpr int longestSide = 1000;
  return image.width > longestSide || image.height > longestSide;
}

void readDescription(ImageDescriptionHandle description) {
  for (const OSType property :
       {'clap', 'pasp', 'fiel', 'nclc', 'step', 'gama', 'iccp', 'pvcs', 'chrm', 'rowb', 'endi', 'cadi',
        'prdi', 'claw', 'clah', 'cacr', 'camx', 'pamx', 'isum'}) {
    std::uint32_t flags = 0;
    // Aligned for a reference, because some properties are objects and the bytes are then read as
    // a pointer.
    alignas(MRTypeRef) char value[64];
    // Information must be available for each property in the list, even where the description
    // lacks it. Getting the value below may fail.
    if (ICMImageDescriptionGetPropertyInfo(description, 'idsc', property, nullptr, nullptr, &flags) != noErr)
      __builtin_trap();
    if (ICMImageDescriptionGetProperty(description, 'idsc', property, sizeof value, value, nullptr) ==
            noErr &&
        flags & propertyIsRetained)
      MRRelease(*reinterpret_cast<MRTypeRef*>(value));
  }
}

void draw(Movie movie) {
  // The start of the first sample, the start of the second, and the last unit of the film: 0, 300
  // and 599.
  for (const TimeValue time : {0, duration, 2 * duration - 1}) {
    SetMovieTimeValue(movie, time);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
  }
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  if (EnterMovies() != noErr) __builtin_trap();
  return KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr OSType types[] = {'vide', 'text', 'sbtl'};
  constexpr std::size_t tail = 3;
  if (size < sizeof(SampleDescription) + tail + 2) return 0;
  // From here on size leaves out the last three bytes, so data[size] is the first of them.
  size -= tail;
  Big<std::uint32_t> stated;
  std::memcpy(&stated, data, sizeof stated);
  const OSType type = types[data[size + 2] % std::size(types)];
  const std::size_t head = type == 'vide' ? sizeof(ImageDescription) : sizeof(SampleDescription);
  // Makes sure that the upper limit of the clamp below is not under its lower one.
  if (size < head + 2) return 0;
  // At least two bytes stay behind the description, so each sample gets one or more. With 120
  // bytes and a stated size of 90, rest is 30. Length bytes of 1 and 0 give 256, whose remainder
  // by 29 is 24, so the samples have 25 and 5 bytes.
  const std::size_t length = std::clamp<std::size_t>(stated, head, size - 2), rest = size - length,
                    first = 1 + (data[size] << 8 | data[size + 1]) % (rest - 1);
  OwnedHandle described;
  // A data reference of type 'hndl' holds a handle to the memory where the samples go. That memory
  // starts empty, and both handles must outlive the film.
  const OwnedHandle storage(QRMemNewHandle(0)), dataRef(QRMemNewHandle(sizeof(Handle)));
  *reinterpret_cast<Handle*>(*Handle{dataRef}) = storage;
  if (QRMemPtrToHand(data, described.out(), static_cast<Size>(length)) != noErr) return 0;
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{described});
  (*description)->size = static_cast<std::int32_t>(length);

  const auto image = reinterpret_cast<ImageDescriptionHandle>(description);
  // Decided before anything is made, so there is nothing to dispose of.
  if (type == 'vide' && takesMuchMemory(**image)) return 0;

  const Movie movie = NewMovie(newMovieActive);
  SetMovieGWorld(movie, world, nullptr);
  const Track track = NewMovieTrack(movie, bounds.right << 16, bounds.bottom << 16, 0);
  const Media media = NewTrackMedia(track, type, 600, dataRef, 'hndl');
  // Samples can only be added between this call and EndMediaEdits.
  BeginMediaEdits(media);
  AddMediaSample2(media, data + length, static_cast<Size>(first), duration, 0, description, 1, 0, nullptr);
  AddMediaSample2(media, data + length + first, static_cast<Size>(rest - first), duration, 0, description, 1,
                  sampleIsNotSync, nullptr);
  EndMediaEdits(media);
  // The whole media goes in at the start of the track, at normal speed: 1 << 16 is 1.0 as a
  // fixed-point number.
  InsertMediaIntoTrack(track, 0, 0, GetMediaDuration(media), 1 << 16);
  if (type == 'vide') {
    readDescription(image);
  } else {
    // Text is searched as well as drawn, which reads the samples in another way.
    MovieSearchText(movie, "a", 1, 0, nullptr, nullptr, nullptr);
  }
  draw(movie);
  DisposeMovie(movie);
  return 0;
}
