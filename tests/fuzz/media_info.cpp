// A media information atom from outside becomes samples or an error. What was read is written and read again,
// and the media has the same samples then.
#include <cstdlib>
#include <cstring>

#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/kinemo.h"
#include "kinemo/stored_movies.h"
#include "movie/media_handlers.h"
#include "moviefile/write_target.h"

namespace {

// The handler of a media that has nothing yet.
class Reader {
 public:
  explicit Reader(Handle atom) {
    Media media = NewTrackMedia(NewMovieTrack(movie_, 0, 0, 0), 'vide', 600, nullptr, 0);
    if (!media) std::abort();
    handler_ = GetMediaHandler(media);
    PublicMovieReadState state{};
    state.buffer = atom;
    state.dataEnd = static_cast<std::uint32_t>(QRMemGetHandleSize(atom));
    state.fillProc = getNoDataMH;
    error = static_cast<OSErr>(MediaGetMediaInfoAtom(handler_, &state, media));
  }
  ~Reader() { DisposeMovie(movie_); }
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  OwnedHandle written() const {
    OwnedHandle atom(QRMemNewHandle(0));
    PublicMovieWriteState state{};
    state.buffer = atom;
    SetUpPutPartials_priv(&state, false, 0);
    if (MediaPutMediaInfoAtom(handler_, &state) != noErr) __builtin_trap();
    return atom;
  }

  std::int32_t sampleCount() const {
    std::int32_t count = 0;
    MediaGetSampleCount(handler_, &count);
    return count;
  }
  std::int64_t dataSize() const {
    std::int64_t size = 0;
    MediaSTGetSizeOfSamples64(handler_, 1, sampleCount(), &size);
    return size;
  }

  OSErr error;

 private:
  const Movie movie_ = NewMovie(0);
  ComponentInstance handler_ = nullptr;
};

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  EnterMovies();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  OwnedHandle atom;
  QRMemPtrToHand(data, atom.out(), static_cast<Size>(size));
  const Reader first(atom);
  // Lists of millions of samples would only cost time.
  if (first.error != noErr || first.sampleCount() < 0 || first.sampleCount() > 100000) return 0;
  const Reader second(first.written());
  if (second.error != noErr || second.sampleCount() != first.sampleCount() ||
      second.dataSize() != first.dataSize()) {
    __builtin_trap();
  }
  return 0;
}
