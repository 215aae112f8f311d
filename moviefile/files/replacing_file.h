// A file that takes the place of another one when it is whole. Until then the old one is there, and whoever
// has it open keeps it also afterwards.
#pragma once

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/types.h"

class ReplacingFile {
 public:
  // Finds a place beside what is to be replaced. dupFNErr when the data handler cannot do that; permErr when
  // the file may not be changed; fnfErr when there is nothing to replace. The data reference stays the
  // caller's.
  [[nodiscard]] OSErr begin(Handle target, OSType type);
  // The same also where there is nothing yet: the file gets its name when it is whole.
  [[nodiscard]] OSErr beginAlsoNew(Handle target, OSType type);
  // Where to write meanwhile.
  Handle dataRef() const { return dataRef_; }
  // The new file is written, and all that wrote to it have closed it.
  [[nodiscard]] OSErr takePlace();
  // The same for a file that the movie was written into. When its own film is replaced, it keeps the old
  // data, and may be saved over the new film. permErr when somebody else has changed or replaced that film
  // meanwhile, or saves it now, and when the film has damaged tracks, which the new one lacks.
  [[nodiscard]] OSErr takePlace(Movie movie);

  ReplacingFile() = default;
  ~ReplacingFile();
  ReplacingFile(const ReplacingFile&) = delete;
  ReplacingFile& operator=(const ReplacingFile&) = delete;

 private:
  [[nodiscard]] OSErr findPlace(Handle target, OSType type);

  Handle target_ = nullptr;
  OSType type_ = 0;
  bool useExchange_ = false;
  OwnedHandle dataRef_;
  OwnedInstance handler_;
};

// Whether media of the movie lie there. Those open their data, so that they keep it when it is replaced.
bool keepsDataOf(Movie movie, Handle dataRef, OSType type);

// Lets all media of the movie find their data there.
[[nodiscard]] OSErr moveDataRefs(Movie movie, Handle dataRef, OSType type);
