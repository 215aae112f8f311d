// Showing errors to the user: all of a list in a dialog, or one of them in a part of a port.
#pragma once

#include "host/events.h"
#include "host/grevel/ports.h"
#include "kinemo/errors.h"
#include "kinemo/movie_errors.h"

using KinemoErrorDialog = struct ErrorDialogRecord*;

extern "C" {

// Shows the errors of a list. Then hand it every event until the user has answered, and dispose of it. The
// list stays the client's; its texts get the names that belong into them. Title and file name may be NULL.
// memFullErr where nobody could answer, too.
OSErr CreateKinemoErrorDialog(KinemoErrorDialog* dialog, ConstStr255Param title, ConstStr255Param fileName,
                              bool hasOkButton, bool hasCancelButton, KMAtomContainer errors);
// 1 for OK, or for the only button, 2 for Cancel, 0 for everything else. An event that was the dialog's own
// can become a null event.
std::int16_t ProcessOneKinemoErrorDialogEvent(KinemoErrorDialog dialog, EventRecord* event);
OSErr DisposeKinemoErrorDialog(KinemoErrorDialog dialog);

// Erases the rectangle, NULL: the whole port, and draws icon, message and details there as large as they fit.
// The texts are found as for KMAddMovieError. The first replacement is also the name of the file.
OSErr KMDrawErrorIntoGWorld(CGrafPtr port, const Rect* rect, Component component, std::int32_t number,
                            const ErrorReplacements* replacements);

}  // extern "C"
