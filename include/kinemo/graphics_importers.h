// Finding the plug-in that reads a still image. What it can do then is in kinemo/calls/graphics_importer.h.
#pragma once

#include "host/components.h"
#include "host/files.h"

enum GraphicsImporterSearch : std::uint32_t {
  withoutTryingAll = 1,
  withoutFileType = 2,
  withoutExtension = 4,
  withoutMIMEType = 8,
};

extern "C" {

// An open importer for the image, which the caller closes. It is found by the file's type, by the extension
// of its name, by its MIME type, and at last by asking every importer about the data; the flags leave steps
// out. NULL and noHandlerFound when there is none; when the data cannot be read, NULL and the error of that.
OSErr GetGraphicsImporterForDataRefWithFlags(Handle dataRef, OSType type, ComponentInstance* importer,
                                             std::uint32_t flags);
OSErr GetGraphicsImporterForDataRef(Handle dataRef, OSType type, ComponentInstance* importer);
OSErr GetGraphicsImporterForFileWithFlags(const FSSpec* file, ComponentInstance* importer,
                                          std::uint32_t flags);
OSErr GetGraphicsImporterForFile(const FSSpec* file, ComponentInstance* importer);

}  // extern "C"
