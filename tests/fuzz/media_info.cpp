// A media information atom from outside becomes samples or an error. What was read is written and read again,
// and the media has the same samples then.
#include <cstdlib>
#include <cstring>

#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/stored_movies.h"
#include "movie/media_handlers.h"
#include "moviefile/write_target.h"

namespace {

// A video handler that belongs to no media.
class Reader {
 public:
  explicit Reader(Handle atom) {
    if (InitMediaProcs('vide', handler_.out()) != noErr) std::abort();
    MediaHandlerInit(handler_, nullptr, nullptr, 0);
    PublicMovieReadState state{};
    state.buffer = atom;
    state.dataEnd = static_cast<std::uint32_t>(QRMemGetHandleSize(atom));
    state.fillProc = getNoDataMH;
    error = static_cast<OSErr>(MediaGetMediaInfoAtom(handler_, &state, nullptr));
  }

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
  OwnedInstance handler_;
};

}  // namespace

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
