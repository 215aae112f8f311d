// The sample of a sprite track: images, sprites, and the tweens that move them. It is drawn at several times.
#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

// Made once and drawn into by every input, so pixels of earlier inputs may still be there.
GWorldPtr world = nullptr;
constexpr Rect bounds{0, 0, 32, 32};
constexpr TimeValue duration = 600;

void draw(Movie movie) {
  // The start, a third, and the last unit before the end: 0, 200 and 599.
  for (const TimeValue time : {0, duration / 3, duration - 1}) {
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
  const OwnedHandle storage(QRMemNewHandle(0)), dataRef(QRMemNewHandle(sizeof(Handle)));
  // The description is cleared, so only its size and format have to be set.
  const OwnedHandle description(QRMemNewHandleClear(sizeof(SampleDescription)));
  *reinterpret_cast<Handle*>(*Handle{dataRef}) = storage;
  SampleDescription& head = *reinterpret_cast<SampleDescription*>(*Handle{description});
  head.size = sizeof head;
  head.format = 'sprt';
  const Movie movie = NewMovie(newMovieActive);
  SetMovieGWorld(movie, world, nullptr);
  const Track track = NewMovieTrack(movie, bounds.right << 16, bounds.bottom << 16, 0);
  // The duration serves as the time scale too, so the media lasts 600 / 600 = 1 second.
  const Media media = NewTrackMedia(track, 'sprt', duration, dataRef, 'hndl');
  BeginMediaEdits(media);
  // The whole input is one sample that lasts for the entire track, so all three times of draw fall
  // into it.
  AddMediaSample2(media, data, static_cast<Size>(size), duration, 0,
                  reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr);
  EndMediaEdits(media);
  InsertMediaIntoTrack(track, 0, 0, duration, 1 << 16);
  draw(movie);
  // The movie goes first. The handles its media refers to are freed by their owners on return.
  DisposeMovie(movie);
  return 0;
}
