// Movies that stand for another one.
//
//   mdra  dref: type and bytes of the data reference to the movie
//   rmra  a list of movies of which the best one counts; see editing/reference_movies/reference_movies.h
#include <optional>

#include "editing/reference_movies/reference_movies.h"
#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/opening.h"
#include "kinemo/work_context.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/play_hints.h"
#include "movie/process_properties.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/open/from_data_ref.h"
#include "moviefile/security_policy.h"
#include "output/audio_context.h"

namespace {

constexpr OSErr refusesReferenceMovies = -9467;

// Movies that lead to each other would do so for ever.
class Depth {
 public:
  Depth() {
    if (depth_++ == 0) opened_ = 0;
    ++opened_;
  }
  ~Depth() { --depth_; }
  // Each movie can name many others, so they are counted as well: all that one call comes to.
  bool isTooGreat() const { return depth_ > 8 || opened_ > 100; }

 private:
  static thread_local int depth_, opened_;
};
thread_local int Depth::depth_ = 0;
thread_local int Depth::opened_ = 0;

// What the client wants of its movie holds for the one that it gets instead.
template <typename Value>
void passOn(KMWorkContext context, Movie movie, OSType propertyClass, OSType property) {
  Value value{};
  if (KMWorkContextGetValue(context, propertyClass, property, sizeof value, &value, nullptr) == noErr) {
    KMSetMovieProperty_priv(movie, propertyClass, property, sizeof value, &value);
  }
}
void passOnWishes(const MovieCreationOptions& options, Movie movie) {
  if (const KMWorkContext context = options.workContext) {
    std::uint8_t caches = 1;
    KMWorkContextGetValue(context, 'cach', 'pers', sizeof caches, &caches, nullptr);
    if (caches == 0) KMSetMovieProperty_priv(movie, 'cach', 'pers', sizeof caches, &caches);
    passOn<std::uint32_t>(context, movie, 'netw', 'srto');
    for (OSType property : {'!url', '!wir', '!usr'}) passOn<std::uint8_t>(context, movie, 'wire', property);
  }
  if (const KMSecurityPolicy policy = options.securityPolicy) {
    KMSetMovieProperty_priv(movie, 'ctxt', 'cops', sizeof policy, &policy);
  }
}

// Sound goes to one movie at a time: the client's audio context leaves the movie that is read for the one
// that is opened instead, and comes back when there is none.
class LentAudioContext {
 public:
  LentAudioContext(Movie movie, MovieCreationOptions* options) : movie_(movie) {
    KMAudioContext current = nullptr;
    if (!options->audioContext) return;
    if (GetMovieAudioContext_priv(movie, &current) != noErr || current != options->audioContext) return;
    context_ = KMAudioContextRetain(current);
    SetMovieAudioContext_priv(movie, nullptr);
    options->audioContextIsShared = true;
  }
  ~LentAudioContext() {
    if (context_) KMAudioContextRelease(context_);
  }
  LentAudioContext(const LentAudioContext&) = delete;
  LentAudioContext& operator=(const LentAudioContext&) = delete;

  void giveBack() {
    if (context_) PrivateSetMovieAudioContext_priv(movie_, context_, true);
  }

 private:
  const Movie movie_;
  KMAudioContext context_ = nullptr;
};

OSErr askPolicy(const PublicMovieReadState& state, Handle dataRef, OSType type) {
  const KMSecurityPolicy policy = state.options ? state.options->securityPolicy : nullptr;
  std::int32_t refusal = noErr;
  const bool isAllowed = KMSecurityPolicyCanUseDataRefWithParentDataRef(
      policy, state.parentDataRef, state.parentDataRefType, dataRef, type, &refusal);
  return isAllowed ? OSErr{noErr} : static_cast<OSErr>(refusal);
}

// Opens the movie that is to be had instead of the one that is read.
OSErr openInstead(PublicMovieReadState* state, Movie beingRead, Handle dataRef, OSType type) {
  constexpr std::uint32_t onlyForThisFile = 0x200;
  const Depth depth;
  if (depth.isTooGreat()) return badAtom;
  OSErr error = askPolicy(*state, dataRef, type);
  if (error != noErr) return error;
  MovieCreationOptions options = state->options ? *state->options : MovieCreationOptions{};
  std::optional<LentAudioContext> lent;
  if (!state->existingMovie) lent.emplace(beingRead, &options);
  Movie movie = state->existingMovie;
  const std::uint32_t flags = (state->flags & ~onlyForThisFile) | (movie ? newMovieInPlaceOfThis : 0u);
  error = NewMovieFromDataRefPriv_priv(&movie, flags, nullptr, dataRef, type,
                                       state->options ? &options : nullptr);
  if (error != noErr && lent) lent->giveBack();
  if (error != noErr) return error;
  if (!state->existingMovie) state->openedMovie = movie;
  if (state->options) passOnWishes(*state->options, movie);
  return noErr;
}

OSErr GetMovieDataRefAtom(PublicMovieReadState* state, Word refCon) {
  Handle read = nullptr;
  OSErr error = GetHandleAtom_priv(state, &read);
  const OwnedHandle dataRef(read);
  Big<OSType> type;
  if (error != noErr || !read || QRMemGetHandleSize(read) < Size{sizeof type}) return error;
  std::memcpy(&type, *read, sizeof type);
  const Size size = QRMemGetHandleSize(read) - Size{sizeof type};
  std::memmove(*read, *read + sizeof type, static_cast<std::size_t>(size));
  error = QRMemSetHandleSize(read, size);
  return error == noErr ? openInstead(state, refCon.to<MovieReading*>()->movie, dataRef, type) : error;
}

// --- Reference movies

struct Choice {
  Big<std::uint32_t> flags;
  Big<OSType> type;
  Big<std::uint32_t> size;  // of the data reference behind it
};
constexpr std::uint32_t isMovieOfThisFile = 1;

// Reads the data reference as one that is relative to the file of the reference movie.
void resolve(const PublicMovieReadState& state, OwnedHandle* dataRef, OSType* type) {
  constexpr OSType relativeToResource = 'jrjr';
  Component component = nullptr;
  const OSType parentType = state.parentDataRefType;
  if (chooseDataHandler(state.parentDataRef, parentType, dataRefCanRead, &component) != noErr) return;
  OwnedInstance handler;
  if (OpenAComponent(component, handler.out()) != noErr) return;
  if (DataHSetDataRefWithAnchor(handler, state.parentDataRef, *type, *dataRef) != noErr) return;
  OwnedHandle resolved;
  OSType resolvedType = parentType;
  ComponentResult error = noErr;
  if (parentType == relativeToResource) {
    resolvedType = *type;
    error = DataHGetDataRefAsType(handler, resolvedType, resolved.out());
    if (error != noErr && *type != 'url ') {
      resolvedType = 'url ';
      error = DataHGetDataRefAsType(handler, resolvedType, resolved.out());
    }
  } else {
    error = DataHGetDataRef(handler, resolved.out());
  }
  if (error != noErr || !resolved) return;
  *dataRef = std::move(resolved);
  *type = resolvedType;
}

class ReferenceMovie {
 public:
  ReferenceMovie(PublicMovieReadState* state, MovieReading* reading) : state_(state), reading_(reading) {}
  ~ReferenceMovie() { kmDisposeMovieChoiceList(list_); }
  ReferenceMovie(const ReferenceMovie&) = delete;
  ReferenceMovie& operator=(const ReferenceMovie&) = delete;

  OSErr open(Handle atom) {
    std::uint32_t speed = 0;
    OSErr error = kmParseReferenceAtom(atom, &list_);
    if (error == noErr && list_) error = kmGetReferenceDesiredSpeed(state_, list_, &speed);
    if (error != noErr || !list_) return error;
    error = kmSortReferenceMoviesWithSpeed(list_, speed, choices_.out());
    if (error != noErr) return error;

    MoviesErrorScope choices;
    error = noErr;
    const std::int16_t count = KMCountChildrenOfType_priv(choices_, rootAtom, 'rdrf');
    for (std::int16_t i = 1; i <= count; ++i) {
      const MoviesErrorScope choice;
      error = openChoice(KMFindChildByIndex_priv(choices_, rootAtom, 'rdrf', i, nullptr));
      if (error == noErr || isRefused_) break;
    }
    if (error != noErr) return error;
    choices.forget();
    return noErr;
  }

 private:
  OSErr openChoice(KMAtom atom) {
    OwnedHandle data(QRMemNewHandle(0));
    OSErr error = data ? KMCopyAtomDataToHandle_priv(choices_, atom, data) : OSErr{memFullErr};
    if (error != noErr) return error;
    Choice choice;
    const Size size = QRMemGetHandleSize(data);
    if (size < Size{sizeof choice}) return badAtom;
    std::memcpy(&choice, *data, sizeof choice);
    if (choice.flags & isMovieOfThisFile) return noErr;
    if (choice.size > static_cast<std::size_t>(size) - sizeof choice) return badAtom;
    OwnedHandle dataRef;
    error =
        QRMemPtrToHand(*data + sizeof choice, dataRef.out(), static_cast<Size>(std::uint32_t{choice.size}));
    if (error != noErr) return error;
    OSType type = choice.type;
    resolve(*state_, &dataRef, &type);
    error = askPolicy(*state_, dataRef, type);
    isRefused_ = error != noErr;
    if (isRefused_) return error;

    bool isMeasured = false;
    if (type == 'url ') {
      Handle chosen = dataRef.release();
      isMeasured = KMBandwidthTestPreMovieCreate(state_, reading_->movie, list_, &chosen) == noErr;
      dataRef.reset(chosen);
      if (isMeasured) list_ = nullptr;
    }
    error = openInstead(state_, reading_->movie, dataRef, type);
    if (error != noErr) return error;
    const Movie opened = state_->existingMovie ? state_->existingMovie : state_->openedMovie;
    if (isMeasured) KMBandwidthTestPostMovieCreate(reading_->movie, opened);
    if (state_->existingMovie) SetMoviePlayHints_priv(opened, (*opened)->info.playHints, 0xFFFFFFFF);
    reading_->hasAlias = reading_->openedReference = true;
    return noErr;
  }

  PublicMovieReadState* const state_;
  MovieReading* const reading_;
  MovieChoiceList list_ = nullptr;
  OwnedContainer choices_;
  bool isRefused_ = false;
};

}  // namespace

OSErr GetMovieDataRefAlias(PublicMovieReadState* state, Word refCon) {
  auto& reading = *refCon.to<MovieReading*>();
  reading.hasAlias = true;
  if (reading.hasHeader || reading.hasCompressed) return badAtom;
  AtomListEntry parts[] = {{'dref', atomIsSingle | atomIsRequired, GetMovieDataRefAtom, refCon}};
  return GetAtomList_priv(state, 1, parts);
}

OSErr GetPublicRefMovieRecordAtom(PublicMovieReadState* state, Word refCon) {
  auto& reading = *refCon.to<MovieReading*>();
  bool isSearch = false;
  KMGetProcessProperty_priv('kges', 'spot', sizeof isSearch, &isSearch, nullptr);
  if (isSearch) return refusesReferenceMovies;
  if (reading.hasHeader || reading.hasCompressed) return badAtom;
  Handle read = nullptr;
  const OSErr error = GetSizedPublic_priv(state, &read);
  const OwnedHandle atom(read);
  return error == noErr && read ? ReferenceMovie(state, &reading).open(atom) : error;
}
