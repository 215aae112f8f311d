/*
 * Tells a movie's client how far an operation is, and passes on the reports of importers and
 * exporters. For a movie's own operations InitProgressProc_priv sets up the record in the movie,
 * CallKMProgressProc_priv adds to it and reports now and then, and CloseProgressProc_priv sends
 * the last messages and clears it. convertFileProgress does the like for reports from elsewhere,
 * with its state in a FileProgress. In both, defaultMovieProgress is a mere sign that is not
 * called: a component's procedure is opened in its place when there is something to show.
 */
#include "editing/progress.h"

#include <cmath>

#include "foundation/movies_error.h"
#include "host/clock.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/grevel/port_state.h"
#include "kinemo/calls/progress.h"
#include "kinemo/error_numbers.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

// At 60 ticks a second: nothing for the first one and a half seconds, then three reports a second
// at most.
constexpr std::uint32_t firstReportAfter = 90, reportsAfter = 20;  // ticks

struct Listener {
  MovieProgressUPP procedure;
  Word refCon;
};

// If the default component could not be opened its procedure is NULL, which tell() takes as nobody
// listening; the operation goes on in silence.
Listener listenerOf(const MovieProgress& progress) {
  if (progress.procedure != defaultMovieProgress) return {progress.procedure, progress.refCon};
  return {progress.defaultProcedure, progress.defaultComponent};
}

// On success the component is the caller's to close; it must stay open for as long as the
// procedure is called.
bool openDefault(MovieProgressUPP* procedure, ComponentInstance* component) {
  OwnedInstance opened(OpenDefaultComponent('prog', 0));
  if (!opened || ProgressGetMovieProc(opened, procedure) != noErr) return false;
  *component = opened.release();
  return true;
}

// Messages are drawn on the main screen, whatever the operation draws to.
OSErr tell(Movie movie, const Listener& listener, ProgressMessage message, Fixed done) {
  if (!listener.procedure) return noErr;
  const MovieProcedure call(movie);
  if (!call.mayRun()) return noErr;
  const SavedWorld world;
  const MoviesErrorKeeper error;
  SetGDevice(GetMainDevice());
  return listener.procedure(movie, message, (*movie)->progress.operation, done, listener.refCon);
}

// The first line also covers a total of 0, by which must not be divided. 1 of 4 gives 0.25 * 65536
// = 16384.
Fixed partDone(const MovieProgress& progress) {
  if (progress.done >= progress.total) return fixedOne;
  const double part = static_cast<double>(progress.done) / static_cast<double>(progress.total);
  return static_cast<Fixed>(std::lround(part * fixedOne));
}

}  // namespace

void SetMovieProgressProc_priv(Movie movie, MovieProgressUPP procedure, Word refCon) {
  if (!isValid(movie)) return;
  (*movie)->progress.procedure = procedure;
  (*movie)->progress.refCon = refCon;
}

void GetMovieProgressProc_priv(Movie movie, MovieProgressUPP* procedure, Word* refCon) {
  if (!isValid(movie)) return;
  if (procedure) *procedure = (*movie)->progress.procedure;
  if (refCon) *refCon = (*movie)->progress.refCon;
}

// Without a procedure the operation stays 0, and the later calls then do nothing. The movie must
// be valid, which is not checked here.
OSErr InitProgressProc_priv(Movie movie, ProgressOperation operation, std::int64_t amount) {
  MovieProgress& progress = (*movie)->progress;
  if (!progress.procedure) return noErr;
  if (progress.operation) {
    return recorded(paramErr);
  }
  progress.operation = operation;
  progress.isShown = false;
  progress.total = amount;
  progress.done = 0;
  progress.nextReport = TickCount() + firstReportAfter;
  return noErr;
}

OSErr CallKMProgressProc_priv(Movie movie, std::int64_t amount) {
  if (!isValid(movie)) return invalidMovie;
  MovieProgress& progress = (*movie)->progress;
  if (!progress.procedure || !progress.operation) return noErr;
  progress.done += amount;
  const std::uint32_t now = TickCount();
  // The signed difference stays right when the tick count wraps: with the next report at 5 and now
  // at 0xFFFFFFF0 it is -21, so it is too early.
  if (static_cast<std::int32_t>(now - progress.nextReport) < 0) return noErr;
  progress.nextReport = now + reportsAfter;
  const Fixed done = partDone(progress);
  if (!progress.isShown) {
    if (done > fixedOne / 2) return noErr;  // it is over before anybody has read the message
    progress.isShown = true;
    if (progress.procedure == defaultMovieProgress) {
      openDefault(&progress.defaultProcedure, &progress.defaultComponent);
    }
    // What the client answers here is not looked at; the update that follows at once gives it the
    // chance to stop.
    tell(movie, listenerOf(progress), progressOpen, 0);
  }
  // The record is reached through the movie again, since the client's procedure has run and the
  // old reference may no longer hold.
  const OSErr error = tell(movie, listenerOf((*movie)->progress), progressUpdate, done);
  // Results from 0 to 255 let the operation go on. A cancel gets a code of its own, and others are
  // handed on as they are.
  if (error >= 0 && error <= 0xFF) return noErr;
  return error == userCanceledErr ? stoppedByProgress : error;
}

// Clients that were never told of a beginning hear of no end either. The component is closed after
// the last message, as the procedure is its own; setting the operation to 0 lets the next one
// begin.
void CloseProgressProc_priv(Movie movie) {
  const Listener listener = listenerOf((*movie)->progress);
  if ((*movie)->progress.isShown) {
    tell(movie, listener, progressUpdate, fixedOne);
    tell(movie, listener, progressClose, 0);
  }
  MovieProgress& progress = (*movie)->progress;
  if (progress.defaultComponent) CloseComponent(progress.defaultComponent);
  progress.defaultComponent = nullptr;
  progress.defaultProcedure = nullptr;
  progress.operation = {};
  progress.isShown = false;
}

OSErr convertFileProgress(Movie movie, std::int16_t message, std::int16_t operation, Fixed done,
                          Word fileProgress) {
  FileProgress& progress = *fileProgress.to<FileProgress*>();
  const SavedWorld world;
  SetGDevice(GetMainDevice());
  // When this fails the procedure remains the mere sign, and the check below keeps it from being
  // called.
  if (message == progressOpen && progress.procedure == defaultMovieProgress &&
      openDefault(&progress.procedure, &progress.component)) {
    progress.refCon = progress.component;
  }
  OSErr error = noErr;
  const MovieProcedure call(progress.client);
  // A client that was named must still be able to take calls; with none named, the procedure is
  // called for the movie at work.
  const bool mayRun = !progress.client || call.mayRun();
  if (mayRun && progress.procedure && progress.procedure != defaultMovieProgress) {
    error = progress.procedure(progress.client ? progress.client : movie, message, operation, done,
                               progress.refCon);
  }
  if (message == progressClose && progress.component) {
    CloseComponent(progress.component);
    // Back to the state before the opening, so that a further operation with the same record opens
    // the component anew.
    progress = {defaultMovieProgress, nullptr, nullptr, progress.client};
  }
  return error == userCanceledErr ? stoppedByProgress : error;
}

// The movie gets the address of progress_, so this object must stay where it is until the
// destructor has put the old procedure back.
MovieProgressFor::MovieProgressFor(Movie movie, Movie client, MovieProgressUPP procedure, Word refCon)
    : movie_(movie), progress_{procedure, refCon, nullptr, client} {
  GetMovieProgressProc_priv(movie, &own_, &ownRefCon_);
  SetMovieProgressProc_priv(movie, convertFileProgress, &progress_);
}

MovieProgressFor::~MovieProgressFor() {
  // Whoever heard of it may have disposed of the movie, or given it another procedure.
  if (isMovie(movie_) && (*movie_)->progress.procedure == convertFileProgress)
    SetMovieProgressProc_priv(movie_, own_, ownRefCon_);
  // Still open when the operation ended without a closing message.
  if (progress_.component) CloseComponent(progress_.component);
}
