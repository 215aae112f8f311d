// Media that must fetch their data before they can preroll: the movie waits until all have answered, or one
// has failed.
#include <algorithm>
#include <span>
#include <utility>

#include "foundation/library_in_use.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "movie/activation.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/tasking/pass.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

constexpr OSErr wasReplaced = -1;
constexpr OSErr stillRuns = 1;

std::span<ComponentInstance> handlersIn(Handle list) { return rowsIn<ComponentInstance>(list); }

OSErr append(Handle list, ComponentInstance handler) {
  return QRMemPtrAndHand(&handler, list, sizeof handler);
}

bool remove(Handle list, ComponentInstance handler) {
  const std::span all = handlersIn(list);
  const auto found = std::find(all.begin(), all.end(), handler);
  if (found == all.end()) return false;
  std::copy(found + 1, all.end(), found);
  QRMemSetHandleSize(list, static_cast<Size>((all.size() - 1) * sizeof handler));
  return true;
}

// The answer for a client that waits in the call.
struct Outcome {
  bool isKnown = false;
  OSErr error = noErr;
};

void keepOutcome(Movie, OSErr error, Word outcome) { *outcome.to<Outcome*>() = {true, error}; }

void complete(Movie movie, OSErr error, PrePrerollCompleteUPP completion, Word refCon) {
  if (!completion) return;
  const MovieProcedure call(movie);
  if (call.mayRun() || completion == keepOutcome) completion(movie, error, refCon);
}

void myPrePrerollComplete(ComponentInstance handler, OSErr error, Word reference) {
  const auto movie = reference.to<Movie>();
  if (!isMovie(movie) || !(*movie)->preroll.waitingMedia) return;
  Handle list = (*movie)->preroll.waitingMedia;
  if (remove(list, handler) && error != noErr) {
    AbortPrePrerollMovie_priv(movie, error);
    return;
  }
  if (!handlersIn(list).empty()) return;
  QRMemDisposeHandle(list);
  (*movie)->preroll.waitingMedia = nullptr;
  const MoviePreroll& preroll = (*movie)->preroll;
  complete(movie, noErr, preroll.completionProc, preroll.completionRefCon);
}

// Begins with every media. It ends early when one fails at once, since that ends all of them.
void beginAll(Movie movie, Handle list, TimeValue time, Fixed rate) {
  const auto isOver = [=] { return !isMovie(movie) || (*movie)->preroll.waitingMedia != list; };
  for (std::int32_t i = 0; !isOver() && i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    if (!handler || !((*track)->versionFlags & trackEnabled) || append(list, handler) != noErr) continue;
    const ComponentResult result = MediaPrePrerollBegin(handler, time, rate, myPrePrerollComplete, movie);
    if (result != noErr && !isOver()) remove(list, handler);
  }
}

// An inactive movie, and one in the middle of a pass, is not served: its media would wait for ever.
void serveWaiting(Movie movie) {
  if (!isMovie(movie) || ((*movie)->active && !(*movie)->tasking.inTask)) return;
  MoviePass pass{.movie = movie, .flags = 0, .outFlags = nullptr};
  pass.readTime();
  for (std::int32_t i = 0; *movie && i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    Handle list = (*movie)->preroll.waitingMedia;
    if (!list) return;
    const std::span waiting = handlersIn(list);
    const bool waits =
        std::find(waiting.begin(), waiting.end(), GetTrackMediaComponent_priv(track)) != waiting.end();
    if (waits) pass.task(track, pass.mediaFlags | mediaTaskIdlePass | mediaTaskPreflight);
  }
}

}  // namespace

OSErr PrePrerollMovie_priv(Movie movie, TimeValue time, Fixed rate, PrePrerollCompleteUPP completion,
                           Word refCon) {
  if (!isValid(movie)) return invalidMovie;
  AbortPrePrerollMovie_priv(movie, wasReplaced);
  if (!isMovie(movie)) return invalidMovie;
  Outcome outcome;
  MoviePreroll& preroll = (*movie)->preroll;
  preroll.completionProc = completion ? completion : keepOutcome;
  preroll.completionRefCon = completion ? refCon : Word(&outcome);
  preroll.waitingRate = rate;
  // The first entry stands for this call, so that nothing is over before all media have begun.
  OSErr error = noErr;
  Handle list = QRMemNewHandleClear(sizeof(ComponentInstance), &error);
  if (!list) return error;
  (*movie)->preroll.waitingMedia = list;
  beginAll(movie, list, time, rate);
  if (*movie && (*movie)->preroll.waitingMedia == list) myPrePrerollComplete(nullptr, noErr, movie);
  if (completion) return *movie && (*movie)->preroll.waitingMedia == list ? stillRuns : OSErr{noErr};
  while (!outcome.isKnown && isMovie(movie)) {
    if (isLibraryLeft()) {  // the movie gets no more turns
      AbortPrePrerollMovie_priv(movie, wasReplaced);
      return wasReplaced;
    }
    TaskMovie_priv(movie, 0, nullptr);
    serveWaiting(movie);
  }
  return outcome.error;
}

void AbortPrePrerollMovie_priv(Movie movie, OSErr error) {
  if (!isValid(movie)) return;
  const OwnedHandle list(std::exchange((*movie)->preroll.waitingMedia, nullptr));
  if (!list) return;
  const PrePrerollCompleteUPP completion = (*movie)->preroll.completionProc;
  const Word refCon = (*movie)->preroll.completionRefCon;
  // The client may begin anew at once, so the media must have ended before it hears of it.
  for (std::size_t i = 0; i < handlersIn(list).size(); ++i) {
    if (ComponentInstance handler = handlersIn(list)[i]) MediaPrePrerollCancel(handler, 0);
  }
  complete(movie, error, completion, refCon);
}
