// Finding the plug-in that reads a still image.
#pragma once

#include "host/components.h"
#include "host/files.h"

enum GraphicsImporterSearch : std::uint32_t {
  withoutTryingAll = 1,
  withoutFileType = 2,
  withoutExtension = 4,
  withoutMIMEType = 8,
};

// An open importer for the image, which the caller closes. NULL and -2003 when there is none.
OSErr GetGraphicsImporterForDataRefWithFlags(Handle dataRef, OSType type, ComponentInstance* importer,
                                             std::uint32_t flags);
OSErr GetGraphicsImporterForFileWithFlags(const FSSpec* file, ComponentInstance* importer,
                                          std::uint32_t flags);
