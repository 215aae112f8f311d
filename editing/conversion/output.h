// Where a conversion writes. What is there already is replaced by the new file when that is whole; until then
// the file lies beside it, if the data handler can do that.
#pragma once

#include "host/files.h"
#include "moviefile/files/replacing_file.h"

class ConversionOutput {
 public:
  ConversionOutput() = default;
  ~ConversionOutput();
  ConversionOutput(const ConversionOutput&) = delete;
  ConversionOutput& operator=(const ConversionOutput&) = delete;

  // The target stays the caller's. Nothing is touched yet.
  [[nodiscard]] OSErr begin(Handle target, OSType type, bool replaces);
  // Whether something is there that nobody wants replaced.
  bool isTaken() const { return exists_ && !replaces_; }
  // Whether an old file goes before the new one is written.
  bool losesOldFirst() const { return replaces_ && !isBeside_ && exists_; }

  // Whether there is something in the file that is replaced.
  bool losesOldData() const;
  // Whether it would be replaced by an empty file.
  bool losesOldForNothing();

  // Where to write, from now on. What was made there goes again at the end unless it is kept.
  Handle dataRef();
  OSType type() const { return type_; }
  [[nodiscard]] OSErr getFile(FSSpec* file);
  std::uint32_t creationFlags() const;

  // All that wrote to it have closed it. The movie, which may be NULL, is the one that was written.
  [[nodiscard]] OSErr keep(Movie movie);

 private:
  ReplacingFile beside_;
  Handle target_ = nullptr;
  OSType type_ = 0;
  bool replaces_ = false, isBeside_ = false, exists_ = false;
  bool isWritten_ = false, isKept_ = false;
};

// Whether both are the same file, or the same other data.
bool isSameData(Handle a, OSType typeA, Handle b, OSType typeB);
