/*
 * Runs exports as sessions that clients hold by pointer and by a count of holds.
 * KMExportSessionShowUI() lets the user choose the exporter and target, without which
 * KMExportSessionPerform() refuses to work; a session can also be stored in a handle and made
 * again from it. A pointer is looked up among the live sessions before it is used, mostly by
 * enterSession(), which also clears earlier errors. A Hold keeps the session alive while client
 * code may run.
 */
#include "editing/conversion/export_session.h"

#include <new>

#include "editing/conversion/exporters.h"
#include "editing/conversion/movie_export.h"
#include "editing/export_dialog.h"
#include "foundation/live_set.h"
#include "foundation/movies_error.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/valid.h"

namespace {

constinit LiveSet<KMExportSessionRecord> sessions;

// The lookup comes before the operation, so operations can use the session without checking it
// again; an unknown pointer gives paramErr.
template <typename Operation>
OSErr enterSession(KMExportSession session, Operation operation) {
  ZeroOutMoviesError();
  ClearMoviesStickyError_priv();
  if (!sessions.has(session)) return paramErr;
  return withoutExceptions([&]() -> OSErr { return operation(); });
}

// Dialogs and progress procedures run the client's code, which may release the session.
class Hold {
 public:
  explicit Hold(KMExportSession session) : session_(KMExportSessionRetain(session)) {}
  ~Hold() { KMExportSessionRelease(session_); }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;

 private:
  KMExportSession session_;
};

KMExportSession newSession() {
  auto* session = new (std::nothrow) KMExportSessionRecord;
  if (session && sessions.add(session)) return session;
  delete session;
  return nullptr;
}

OSErr choose(KMExportSessionRecord& session, Handle defaultRef, OSType defaultType, ComponentInstance given) {
  if (!isMovie(session.movie)) return invalidMovie;
  if (session.onlyTrack && !isTrack(session.onlyTrack)) return invalidTrack;
  if (QRGetComponentsThreadMode() != 0) return componentNotThreadSafeErr;
  ComponentDescription wanted{'spit', session.fileType, mediaTypeOf(session.onlyTrack), exportsMovies,
                              exportsMovies | exporterNamesMediaType};
  if (isExporter(given)) {
    const OSErr error = openGiven(given, &session.ownExporter, &session.exporter);
    if (error != noErr) return error;
    // Only an exporter that openGiven() put into ownExporter is begun here; any other given one is
    // just told the movie and track.
    if (session.ownExporter) beginExporter(session.exporter);
    tellExporter(session.exporter, session.movie, session.onlyTrack);
  }
  const ComponentInstance before = session.exporter;
  const bool isForMovies = session.fileType == 0 || session.fileType == 'MooV';
  SaveReply reply;
  const OSErr error = DoExportFileDialogDataRef(
      session.movie, session.onlyTrack, &wanted, defaultRef, defaultType, &session.exporter,
      isForMovies && !(session.flags & conversionOffersOnlyExporters), session.target.out(),
      &session.targetType, &reply);
  // A newly chosen exporter is taken over even if the dialog reports an error. One that was there
  // before is left alone, as it is either owned already or belongs to the client.
  if (isExporter(session.exporter) && session.exporter != before) session.ownExporter.reset(session.exporter);
  if (error != noErr) return error;
  // What the user agreed to in the dialog has to reach the later export, which learns it from the
  // flags.
  if (reply.isReplacing()) session.flags |= conversionReplacesFile;
  completeTypes(session.exporter, &session.fileType, &session.creator);
  reply.complete();
  return noErr;
}

}  // namespace

KMExportSessionRecord::~KMExportSessionRecord() {
  ownExporter.reset();  // it may look at the movie
  // Owning it is not enough: the movie may have been disposed of already.
  if (ownsMovie && isMovie(movie)) DisposeMovie_priv(movie);
}

KMExportSession KMExportSessionCreate() {
  ZeroOutMoviesError();
  ClearMoviesStickyError_priv();
  return newSession();
}

KMExportSession KMExportSessionRetain(KMExportSession session) {
  if (sessions.has(session)) ++session->holds;
  return session;
}

void KMExportSessionRelease(KMExportSession session) {
  withoutExceptions([&] {
    // The last release takes the session out of the set before deleting it, so that later calls
    // refuse the pointer.
    if (!sessions.has(session) || --session->holds > 0) return;
    if (sessions.remove(session)) delete session;
  });
}

OSErr KMExportSessionShowUI(KMExportSession session, Movie movie, Track onlyTrack, Handle defaultRef,
                            OSType defaultType, OSType fileType, OSType creator, std::uint32_t flags,
                            ComponentInstance exporter) {
  return enterSession(session, [&] {
    const Hold hold(session);
    // The old exporter goes before the old movie, which may be disposed of below. Showing the
    // dialog again for the same movie keeps that movie and the session's ownership of it.
    session->ownExporter.reset();
    session->exporter = nullptr;
    if (session->ownsMovie && isMovie(session->movie) && session->movie != movie)
      DisposeMovie_priv(session->movie);
    session->ownsMovie = session->ownsMovie && session->movie == movie;
    session->movie = movie;
    session->onlyTrack = onlyTrack;
    session->fileType = fileType;
    session->creator = creator;
    session->flags = flags;
    return choose(*session, defaultRef, defaultType, exporter);
  });
}

OSErr KMExportSessionGetTargetDataRef(KMExportSession session, Handle* target, OSType* type) {
  return enterSession(session, [&]() -> OSErr {
    if (type) *type = session->targetType;
    if (!target) return noErr;
    *target = session->target;
    // Before a target was chosen the caller gets a null handle and noErr.
    return *target ? QRMemHandToHand(target) : OSErr{noErr};
  });
}

OSErr KMExportSessionPerform(KMExportSession session, MovieProgressUPP progress, Word refCon) {
  return enterSession(session, [&]() -> OSErr {
    const Hold hold(session);
    if (!session->exporter || !Handle{session->target}) return paramErr;
    MovieExport request{
        session->movie,    session->onlyTrack, session->exporter, session->target, session->targetType,
        session->fileType, session->creator,   session->flags,    progress,        refCon};
    MoviesErrorScope steps;
    const OSErr error = runMovieExport(&request);
    steps.forget();
    if (error != noErr) return error;
    // Only a success is remembered: after an error the session keeps its former type and flags for
    // another try.
    session->fileType = request.fileType;
    session->flags |= conversionReplacesFile;  // the next time, what is there is its own
    return noErr;
  });
}

OSErr KMExportSessionConvertToHandle(KMExportSession session, Handle stored) {
  return enterSession(session, [&]() -> OSErr { return stored ? storeSession(*session, stored) : paramErr; });
}

KMExportSession KMExportSessionCreateFromHandle(Handle stored) {
  const KMExportSession session = KMExportSessionCreate();
  if (!session) return nullptr;
  const OSErr error = withoutExceptions(
      [&]() -> OSErr { return stored && *stored && restoreSession(stored, session) ? noErr : paramErr; });
  if (error == noErr) return session;
  // Gives up the only hold on the new session, so whatever was restored before the failure goes
  // with it.
  KMExportSessionRelease(session);
  return nullptr;
}
