// Which importer makes a movie of some data.
#pragma once

#include <cerrno>

#include "host/components.h"
#include "host/errors.h"

enum ImporterChoiceFlags : std::uint32_t {
  choiceTriesAllImages = 0x1,   // the search for a still image may look at the data with every plug-in
  choiceMayMakeFiles = 0x2,     // also importers that write a new file
  choiceWithoutImages = 0x4,    // still images do not count
  choiceWithoutFileType = 0x8,  // the keys that are not looked at
  choiceWithoutExtension = 0x10,
  choiceWithoutMIMEType = 0x20,
  choiceWithoutFileImporters = 0x40,  // of a file, only importers that take any data reference
  choiceOfFirst = 0x80,               // only importers that want to be asked first
  choiceDoesNotBlock = 0x200,
  choiceIsAutomatic = 0x400,  // no aggressive importers
};

// Without memory, or with too many files open, nobody can look whose data it is: that is no "no".
inline bool isShortage(OSErr error) { return error == memFullErr || error == errorFromErrno(EMFILE); }

// The component, which is not opened. Data handler, file type, extension and MIME type are asked, in the
// order that the data handler wishes, and the importer that is surest of the data wins. noHandlerFound when
// none fits, componentNotThreadSafeErr when one may not run on this thread, and a
// shortage when that kept one from looking.
[[nodiscard]] OSErr GetMovieImporterForDataRef_priv(OSType dataRefType, Handle dataRef, std::uint32_t flags,
                                                    Component* importer);
