// The procedures that clients offer for wired actions.
#include <cstring>

#include "foundation/movie_list.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/controllers.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

constexpr std::int32_t actionsAreDone = 0x1;

// Both fields make up the identity of an entry: one procedure may be in the list several times, as
// long as each refCon differs.
struct WiredActionsProc {
  MovieExecuteWiredActionsUPP procedure;
  Word refCon;
  bool operator==(const WiredActionsProc& other) const {
    return procedure == other.procedure && refCon == other.refCon;
  }
};
constexpr Size entrySize = sizeof(WiredActionsProc);

// The size of the handle is the only record of the count. A movie without a list counts 0.
Size countOf(Movie movie) {
  Handle list = (*movie)->controller.wiredActionProcs;
  return list ? QRMemGetHandleSize(list) / entrySize : 0;
}
// Reads the handle anew at each call. Don't keep the pointer across anything that may resize the
// list, such as a client's procedure.
WiredActionsProc* entries(Movie movie) {
  return reinterpret_cast<WiredActionsProc*>(*(*movie)->controller.wiredActionProcs);
}
// The entry's place, or the count when it is not there.
Size find(Movie movie, const WiredActionsProc& entry) {
  const Size count = countOf(movie);
  Size i = 0;
  while (i < count && !(entries(movie)[i] == entry)) ++i;
  return i;
}

}  // namespace

OSErr AddMovieExecuteWiredActionsProc_priv(Movie movie, MovieExecuteWiredActionsUPP procedure, Word refCon) {
  if (!isValid(movie)) return invalidMovie;
  const WiredActionsProc entry{procedure, refCon};
  // A find below the count means that the same pair is there already, so a second registration
  // gets paramErr.
  if (!procedure || find(movie, entry) < countOf(movie)) return recorded(paramErr);
  Handle& list = (*movie)->controller.wiredActionProcs;
  return recorded(list ? QRMemPtrAndHand(&entry, list, entrySize) : QRMemPtrToHand(&entry, &list, entrySize));
}

OSErr RemoveMovieExecuteWiredActionsProc_priv(Movie movie, MovieExecuteWiredActionsUPP procedure,
                                              Word refCon) {
  if (!isValid(movie)) return invalidMovie;
  if (FindMovieInGlobals_priv(movie) == 0) return recorded(invalidMovie);
  const Size place = find(movie, {procedure, refCon}), count = countOf(movie);
  if (place == count) return recorded(paramErr);
  WiredActionsProc* entry = entries(movie) + place;
  // With 3 entries and place 1, one entry moves down; for the last place nothing moves.
  std::memmove(static_cast<void*>(entry), entry + 1,
               static_cast<std::size_t>((count - place - 1) * entrySize));
  // After the last removal the handle stays, with size 0, and the next addition appends to it.
  return recorded(QRMemSetHandleSize((*movie)->controller.wiredActionProcs, (count - 1) * entrySize));
}

OSErr MovieExecuteWiredActions_priv(Movie movie, std::int32_t flags, KMAtomContainer actions) {
  if (!isValid(movie)) return invalidMovie;
  if (!actions) return recorded(paramErr);
  OSErr result = noActionProcedure;
  Size i = 0;
  // A procedure may end the movie or change the list, so both are looked at again before each
  // round.
  while (*movie && i < countOf(movie)) {
    const MovieProcedure call(movie);
    if (!call.mayRun()) break;
    // A copy, because the call may move or remove the entry, and the comparison afterwards needs
    // its old value.
    const WiredActionsProc entry = entries(movie)[i];
    const OSErr answer = entry.procedure(movie, entry.refCon, flags, actions);
    // The first noErr settles the result. Later procedures still run, with the flag set, but their
    // answers are dropped; if none succeeds, the last answer counts.
    if (!(flags & actionsAreDone)) {
      result = answer;
      if (answer == noErr) flags |= actionsAreDone;
    }
    // One that has removed itself has left its place to the next.
    if (*movie && i < countOf(movie) && entries(movie)[i] == entry) ++i;
  }
  return recorded(result);
}
