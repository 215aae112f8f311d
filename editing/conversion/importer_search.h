// Which movie importer ('eat ') makes a movie of some data, and which one is next when that fails.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/files.h"
#include "host/memory.h"

struct ImportSource {
  Handle dataRef = nullptr;
  OSType dataRefType = 0;
  FSSpec file{};  // when it is one
  bool isFile = false;
  OSType fileType = 0, extension = 0;
};

class ImporterSearch {
 public:
  explicit ImporterSearch(const ImportSource& source);

  // Opens the best one that has not been tried. `isMovie`: none is needed, the data is a movie.
  // noHandlerFound, or the last failure, when there is no other one.
  [[nodiscard]] OSErr next(OwnedInstance* importer, bool* isMovie);
  void note(OSErr failure) { failure_ = failure; }

 private:
  bool wasTried(Component importer) const;
  std::uint8_t scoreOf(Component importer);
  Component findBest();
  bool findsImage() const;

  const ImportSource& source_;
  ComponentDescription wanted_;
  std::vector<Component> tried_;
  bool triedImages_ = false;
  OSErr failure_ = noErr;
};
