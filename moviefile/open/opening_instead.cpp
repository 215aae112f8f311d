#include "moviefile/open/opening_instead.h"

#include <cstring>
#include <optional>

#include "foundation/movies_error.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/opening.h"
#include "kinemo/work_context.h"
#include "movie/movie_properties.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/open/from_data_ref.h"
#include "moviefile/security_policy.h"
#include "output/audio_context.h"

namespace {

// Movies that lead to each other would do so for ever. Each can name many others, so they are counted as well: all
// that one call comes to.
thread_local struct {
  int depth, callers, opened;
  std::uint64_t begin;  // of the call, in the host's nanoseconds
} otherMovies;

struct Deeper {
  Deeper() { ++otherMovies.depth, ++otherMovies.opened; }
  ~Deeper() { --otherMovies.depth; }
};

// What the client wants of its movie holds for the one that it gets instead.
template <typename Value>
void passOn(KMWorkContext context, Movie movie, OSType propertyClass, OSType property) {
  Value value{};
  if (KMWorkContextGetValue(context, propertyClass, property, sizeof value, &value, nullptr) == noErr) {
    dropError("the movie opens without it",
              KMSetMovieProperty_priv(movie, propertyClass, property, sizeof value, &value));
  }
}
[[nodiscard]] OSErr passOnWishes(const MovieCreationOptions& options, Movie movie) {
  if (const KMWorkContext context = options.workContext) {
    std::uint8_t caches = 1;
    KMWorkContextGetValue(context, 'cach', 'pers', sizeof caches, &caches, nullptr);
    if (caches == 0)
      dropError("the movie opens without it",
                KMSetMovieProperty_priv(movie, 'cach', 'pers', sizeof caches, &caches));
    passOn<std::uint32_t>(context, movie, 'netw', 'srto');
    for (OSType property : {'!url', '!wir', '!usr'}) passOn<std::uint8_t>(context, movie, 'wire', property);
  }
  const KMSecurityPolicy policy = options.securityPolicy;
  return policy ? KMSetMovieProperty_priv(movie, 'ctxt', 'cops', sizeof policy, &policy) : OSErr{noErr};
}

// Sound goes to one movie at a time: the client's audio context leaves the movie that is read for the one
// that is opened instead, and comes back unless that keeps it.
class LentAudioContext {
 public:
  LentAudioContext(Movie movie, MovieCreationOptions* options) : movie_(movie) {
    KMAudioContext current = nullptr;
    if (!options->audioContext) return;
    if (GetMovieAudioContext_priv(movie, &current) != noErr || current != options->audioContext) return;
    context_ = KMAudioContextRetain(current);
    dropError("it was the movie's a moment ago", SetMovieAudioContext_priv(movie, nullptr));
    options->audioContextIsShared = true;
  }
  ~LentAudioContext() {
    if (!context_) return;
    if (!isKept)
      dropError("the movie is silent without it", PrivateSetMovieAudioContext_priv(movie_, context_, true));
    KMAudioContextRelease(context_);
  }
  LentAudioContext(const LentAudioContext&) = delete;
  LentAudioContext& operator=(const LentAudioContext&) = delete;

  bool isKept = false;

 private:
  const Movie movie_;
  KMAudioContext context_ = nullptr;
};

}  // namespace

OpeningOthers::OpeningOthers() {
  if (otherMovies.callers++ > 0) return;
  otherMovies.opened = 0;
  otherMovies.begin = HostNanoseconds();
}
OpeningOthers::~OpeningOthers() { --otherMovies.callers; }
bool OpeningOthers::areEnough() const {
  constexpr std::uint64_t longest = 45'000'000'000;
  return otherMovies.opened > 100 || HostNanoseconds() - otherMovies.begin > longest;
}

OSErr openInstead(PublicMovieReadState* state, Movie beingRead, Handle dataRef, OSType type) {
  constexpr std::uint32_t onlyForThisFile = 0x200;
  const OpeningOthers others;
  const Deeper deeper;
  if (otherMovies.depth > 8 || others.areEnough()) return badMovieAtom;
  // What stands behind an address would be for who reads the same in this process.
  if (type == 'url ' && dataRef) {
    const Size size = QRMemGetHandleSize(dataRef);
    const auto text = static_cast<Size>(strnlen(*dataRef, static_cast<std::size_t>(size)));
    if (text + 1 < size) QRMemSetHandleSize(dataRef, text + 1);
  }
  OSErr error = whyNotUsed(*state, dataRef, type);
  if (error != noErr) return error;
  MovieCreationOptions options = state->options ? *state->options : MovieCreationOptions{};
  Movie movie = state->existingMovie;
  std::optional<LentAudioContext> lent;
  if (!movie) lent.emplace(beingRead, &options);
  const std::uint32_t flags = (state->flags & ~onlyForThisFile) | (movie ? newMovieInPlaceOfThis : 0u);
  error = NewMovieFromDataRefPriv_priv(&movie, flags, nullptr, dataRef, type, &options);
  if (error == noErr) error = passOnWishes(options, movie);
  if (error != noErr) {
    if (movie && lent) DisposeMovie_priv(movie);
    return error;
  }
  if (lent) {
    lent->isKept = true;
    state->openedMovie = movie;
  }
  return noErr;
}
