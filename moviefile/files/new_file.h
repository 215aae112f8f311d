// An empty movie file, which may take the place of an older one.
#pragma once

#include "host/files.h"

class NewFile {
 public:
  // Finds out where an alias leads, or would lead, as DKFindPlace does.
  [[nodiscard]] OSErr begin(Handle alias);
  // Keeps a file that is there, unless it is to be replaced. The flags are those of kinemo/movie_files.h.
  [[nodiscard]] OSErr make(OSType creator, std::uint32_t flags);
  [[nodiscard]] OSErr makeAlias(Handle* alias) const;
  // All else has succeeded: the older file is deleted. Until then it comes back when this object goes.
  void keep();

  NewFile() = default;
  ~NewFile();
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

 private:
  [[nodiscard]] OSErr replace(OSType creator, std::uint32_t flags);
  [[nodiscard]] OSErr getItem(FSRef* item) const;

  FSRef folder_{};
  HFSUniStr255 name_{};
  FSRef former_{};  // the older file
  bool hasFormer_ = false;
};
