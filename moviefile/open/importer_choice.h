// Which importer makes a movie of some data.
#pragma once

#include "host/components.h"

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

// The component, which is not opened. Data handler, file type, extension and MIME type are asked, in the
// order that the data handler wishes, and the importer that is surest of the data wins. noHandlerFound when
// none fits, componentNotThreadSafeErr when one may not run on this thread.
[[nodiscard]] OSErr GetMovieImporterForDataRef_priv(OSType dataRefType, Handle dataRef, std::uint32_t flags,
                                                    Component* importer);
