// Movies that stand for another one.
//
//   mdra  dref: type and bytes of the data reference to the movie
//   rmra  a list of movies of which the best one counts; see editing/reference_movies/reference_movies.h
#include <cstring>
#include <memory>
#include <utility>

#include "editing/reference_movies/reference_movies.h"
#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/play_hints.h"
#include "movie/process_properties.h"
#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/open/opening_instead.h"
#include "moviefile/security_policy.h"

namespace {

constexpr OSErr refusesReferenceMovies = -9467;

// Reads the data reference as one that is relative to the file of the movie that has it. A data handler opens what is there,
// so none gets what the movie may not use.
void resolve(const PublicMovieReadState& state, OwnedHandle* dataRef, OSType* type) {
  constexpr OSType relativeToResource = 'jrjr';
  // Every way out before the last two assignments leaves the reference and its type as they were,
  // and the caller goes on with those.
  if (whyNotUsed(state, *dataRef, *type) != noErr) return;
  Component component = nullptr;
  const OSType parentType = state.parentDataRefType;
  if (chooseDataHandler(state.parentDataRef, parentType, dataRefCanRead, &component) != noErr) return;
  OwnedInstance handler;
  if (OpenAComponent(component, handler.out()) != noErr) return;
  // The anchor is the movie that holds the reference, from which a relative path is counted.
  if (DataHSetDataRefWithAnchor(handler, state.parentDataRef, *type, *dataRef) != noErr) return;
  OwnedHandle resolved;
  OSType resolvedType = parentType;
  ComponentResult error = noErr;
  // A parent of this type gets the answer in the reference's own type and, if that fails, as a
  // URL. With another parent the handler answers in the parent's type, set above.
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

OSErr readDataRef(PublicMovieReadState* state, Word refCon) {
  Handle read = nullptr;
  OSErr error = GetHandleAtom_priv(state, &read);
  // Owned before the error is looked at, so that no way out loses the handle.
  OwnedHandle dataRef(read);
  Big<OSType> type;
  if (error != noErr || !read || QRMemGetHandleSize(read) < Size{sizeof type}) return error;
  std::memcpy(&type, *read, sizeof type);
  const Size size = QRMemGetHandleSize(read) - Size{sizeof type};
  // The reference has to begin at the front: of 20 bytes, 4 are the type and the other 16 move
  // down. The two ranges overlap, which memmove allows.
  std::memmove(*read, *read + sizeof type, static_cast<std::size_t>(size));
  error = QRMemSetHandleSize(read, size);
  if (error != noErr) return error;
  OSType targetType = type;
  resolve(*state, &dataRef, &targetType);
  return openInstead(state, refCon.to<MovieReading*>()->movie, dataRef, targetType);
}

// --- Reference movies

struct Choice {
  Big<std::uint32_t> flags;
  Big<OSType> type;
  Big<std::uint32_t> size;  // of the data reference behind it
};
constexpr std::uint32_t isMovieOfThisFile = 1;

// Lets the list be freed on every way out, unless openChoice releases it.
struct DisposeChoices {
  void operator()(MovieChoices* list) const { kmDisposeMovieChoiceList(list); }
};
using OwnedChoices = std::unique_ptr<MovieChoices, DisposeChoices>;

// Leaves `dataRef` empty for the movie in this file.
OSErr readChoice(KMAtomContainer choices, KMAtom atom, OwnedHandle* dataRef, OSType* type) {
  const OwnedHandle data(QRMemNewHandle(0));
  const OSErr error = data ? KMCopyAtomDataToHandle_priv(choices, atom, data) : OSErr{memFullErr};
  if (error != noErr) return error;
  Choice choice;
  const Size size = QRMemGetHandleSize(data);
  if (size < Size{sizeof choice}) return badMovieAtom;
  std::memcpy(&choice, *data, sizeof choice);
  // Nothing is opened for this file's own movie: the loop in openReferenceMovie ends with noErr,
  // and the reader goes on to the atoms that follow.
  if (choice.flags & isMovieOfThisFile) return noErr;
  // The test of the size above keeps the subtraction from wrapping. Data of 40 bytes leave room
  // for a reference of at most 28.
  if (choice.size > static_cast<std::size_t>(size) - sizeof choice) return badMovieAtom;
  *type = choice.type;
  return QRMemPtrToHand(*data + sizeof choice, dataRef->out(), static_cast<Size>(std::uint32_t{choice.size}));
}

OSErr openChoice(PublicMovieReadState* state, MovieReading* reading, OwnedChoices& list, OwnedHandle dataRef,
                 OSType type) {
  bool isMeasured = false;
  if (type == 'url ') {
    // The test may put another handle in the place of this one, so the owner lets go and takes
    // back what is there afterwards.
    Handle chosen = dataRef.release();
    const OSErr error = KMBandwidthTestPreMovieCreate(state, reading->movie, list.get(), &chosen);
    dataRef.reset(chosen);
    // Late data end the attempt; any other failure of the test only means that the choice is
    // opened unmeasured.
    if (error == dataStillArriving) return error;
    isMeasured = error == noErr;
    if (isMeasured) static_cast<void>(list.release());
  }
  if (const OSErr error = openInstead(state, reading->movie, dataRef, type)) return error;
  const Movie opened = state->existingMovie ? state->existingMovie : state->openedMovie;
  if (isMeasured)
    dropError("without it the speed is measured again",
              KMBandwidthTestPostMovieCreate(reading->movie, opened));
  if (state->existingMovie) SetMoviePlayHints_priv(opened, (*opened)->info.playHints, 0xFFFFFFFF);
  // Set after the opening has succeeded. From then on GetMovieHeaderAtom skips the rest of this
  // movie, and readMovie asks for no header.
  reading->hasAlias = reading->openedReference = true;
  return noErr;
}

// Opens the best movie that can be opened, up to one that the policy refuses.
OSErr openReferenceMovie(PublicMovieReadState* state, MovieReading* reading, Handle atom) {
  MovieChoiceList parsed = nullptr;
  OSErr error = kmParseReferenceAtom(atom, &parsed);
  OwnedChoices list(parsed);
  if (error != noErr || !list) return error;
  std::uint32_t speed = 0;
  OwnedContainer choices;
  error = kmGetReferenceDesiredSpeed(state, list.get(), &speed);
  // Puts the choices in the order in which the loop below tries them, for the speed just found.
  if (error == noErr) error = kmSortReferenceMoviesWithSpeed(list.get(), speed, choices.out());
  if (error != noErr) return error;

  MoviesErrorScope all;
  const OpeningOthers others;
  const std::int16_t count = KMCountChildrenOfType_priv(choices, rootAtom, 'rdrf');
  for (const std::int16_t i : upTo(count)) {
    const MoviesErrorScope one;
    if (others.areEnough()) return badMovieAtom;
    OwnedHandle dataRef;
    OSType type = 0;
    error =
        readChoice(choices, KMFindChildByIndex_priv(choices, rootAtom, 'rdrf', i, nullptr), &dataRef, &type);
    if (error == noErr && dataRef) {
      resolve(*state, &dataRef, &type);
      error = whyNotUsed(*state, dataRef, type);
      // A refusal ends the whole list, while a reference that leads nowhere gives way to the next:
      // if the first is unresolved and the second refused, a third is not tried.
      if (error != noErr && error != unresolvedDataRef) return error;
      if (error == noErr) error = openChoice(state, reading, list, std::move(dataRef), type);
    }
    if (error == noErr || error == dataStillArriving) break;  // it is not missing, only late
  }
  if (error == noErr || error == dataStillArriving) all.forget();
  // If every choice failed, this is the error of the last.
  return error;
}

}  // namespace

OSErr GetMovieDataRefAlias(PublicMovieReadState* state, Word refCon) {
  auto& reading = *refCon.to<MovieReading*>();
  // Set before the test, so that a header that comes later is refused just as an earlier one is
  // here.
  reading.hasAlias = true;
  if (reading.hasHeader || reading.hasCompressed) return badMovieAtom;
  AtomListEntry parts[] = {{'dref', atomIsSingle | atomIsRequired, readDataRef, refCon}};
  return GetAtomList_priv(state, 1, parts);
}

OSErr GetPublicRefMovieRecordAtom(PublicMovieReadState* state, Word refCon) {
  auto& reading = *refCon.to<MovieReading*>();
  if (processHas('spot')) return refusesReferenceMovies;
  if (reading.hasHeader || reading.hasCompressed) return badMovieAtom;
  Handle read = nullptr;
  const OSErr error = GetSizedPublic_priv(state, &read);
  const OwnedHandle atom(read);
  // hasAlias is not set here but in openChoice. A list that settles on the movie of this file
  // therefore leaves its header readable.
  return error == noErr && read ? openReferenceMovie(state, &reading, atom) : error;
}
