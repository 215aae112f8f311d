// Movie controllers, wired actions, and what else belongs to a movie that somebody uses.
#pragma once

#include "host/component_call.h"
#include "host/dialogs.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"
#include "kinemo/lists.h"
#include "kinemo/types.h"

// How a controller begins. It gets all flags when it is positioned.
enum NewControllerFlags : std::uint32_t {
  movieAtTopLeft = 0x1,
  controllerHidden = 0x8,
  controllerDetached = 0x400,
};

extern "C" {

// --- Controllers: components that give a movie its playback interface

// Puts a controller on the movie: the one that the movie asks for, else the standard one. The rectangle is in
// the movie's port. The caller disposes of it; NULL after a failure, which is recorded.
ComponentInstance NewMovieController(Movie movie, const Rect* rect, std::uint32_t flags);
void DisposeMovieController(ComponentInstance controller);
// Lets the controller be served whenever the movie must be, or with NULL no longer. The two calls above do so
// themselves. Always 0.
OSErr SetMovieMovieControllerAssociationForIdleManager(Movie movie, ComponentInstance controller);

// --- Wired actions: what interactive media want done. Clients can offer to do it.

// paramErr when the procedure is there already with this constant.
OSErr AddMovieExecuteWiredActionsProc(Movie movie, MovieExecuteWiredActionsUPP procedure, Word refCon);
OSErr RemoveMovieExecuteWiredActionsProc(Movie movie, MovieExecuteWiredActionsUPP procedure, Word refCon);
// Calls all procedures. Flag 0x1 tells those behind the first one that answered 0 that the actions are done.
// The result is 0 then, else that of the last procedure; noActionProcedure without procedures.
OSErr MovieExecuteWiredActions(Movie movie, std::int32_t flags, KMAtomContainer actions);

// --- The track of another movie in which this one is shown. paramErr when something is NULL.

OSErr SetMovieParentTrack(Movie movie, Track track);
OSErr GetMovieParentTrack(Movie movie, Track* track);

// The movie's list, which begins with what the movie was stored with. It stays the movie's.
OSErr GetMovieKMList(Movie movie, KMList* list);

// A dialog with the movie's poster, name, copyright and information.
void ShowMovieInformation(Movie movie, ModalFilter filter, Word refCon);

// --- Small services

OSErr KMTempNewHandle(Size size, Handle* handle);
// There are no such properties: always paramErr.
OSErr GetKMContextPropertyInfo(Word context, OSType propertyClass, OSType property, OSType* type,
                               std::uint32_t* size, std::uint32_t* flags);
OSErr GetKMContextProperty(Word context, OSType propertyClass, OSType property, std::uint32_t size,
                           void* value, std::uint32_t* sizeUsed);
OSErr SetKMContextProperty(Word context, OSType propertyClass, OSType property, std::uint32_t size,
                           const void* value);

}  // extern "C"
