// The file behind one instance of the file data handler.
#pragma once

#include "host/memory.h"
#include "place.h"
#include "shared/transfers.h"

class DataFile {
 public:
  ~DataFile() { close(); }

  // Takes a copy of the alias. unresolvedDataRef, and the alias all the same, when the file is not there. One
  // that is there stays the file, however it is renamed and whatever takes its place.
  [[nodiscard]] OSErr setAlias(Handle alias);
  // The same for a reference that begins at another file: an alias or a URL.
  [[nodiscard]] OSErr setReference(Handle anchor, OSType type, Handle reference);
  [[nodiscard]] OSErr getAlias(Handle* copy) const;
  Handle alias() const { return alias_; }

  // Reading opens the file by itself, writing needs it to be open for that. Closing what is not open is no
  // error.
  [[nodiscard]] OSErr openForReading();
  // The fork that it reads from. Another data file can take it over: both have the same file then, whatever
  // became of its name.
  [[nodiscard]] OSErr getFork(std::int32_t* fork);
  [[nodiscard]] OSErr takeFork(std::int16_t fork);
  [[nodiscard]] OSErr openForWriting();
  [[nodiscard]] OSErr closeForReading();
  [[nodiscard]] OSErr closeForWriting();

  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, Size count);
  [[nodiscard]] OSErr write(std::int64_t offset, const void* bytes, Size count);
  [[nodiscard]] OSErr append(const void* bytes, Size count, std::int64_t* offset);
  [[nodiscard]] OSErr getSize(std::int64_t* size);
  [[nodiscard]] OSErr setSize(std::int64_t size);

  // A movie was written behind the media data, so what is appended from now on needs an atom of its own.
  void beginNewMediaData();
  // Returns when the disk has what was written, also by others.
  [[nodiscard]] OSErr flush();
  bool isOpen() const { return reader_ || writer_; }
  // Whether it is the file there that is open; true when none is.
  bool isOpenAt(const FSRef& file) const;
  // The file where it lies now.
  [[nodiscard]] OSErr find(FSRef* file) const;
  // Whether the file that is open was deleted. One whose disk was taken out may come back.
  bool isGone() const;

  // Keeps a file that is there already, unless it is to be replaced by an empty one.
  [[nodiscard]] OSErr create(OSType creator, bool replace);
  [[nodiscard]] OSErr remove();
  // From now on this is about a new file beside the old one. It has a name that is free, and is yet to be
  // made.
  [[nodiscard]] OSErr moveToTemporary();
  // Gives the other file's contents to this one and the other way round.
  [[nodiscard]] OSErr exchangeWith(Handle otherAlias);
  // Gives the file the name and place of the alias, where no file may be yet.
  [[nodiscard]] OSErr renameTo(Handle otherAlias);

  Requests requests;

 private:
  void close();
  // Before a fork is closed: without any other, the file will have to be looked for.
  void rememberPlace();
  [[nodiscard]] OSErr open(std::uint32_t permission, std::int16_t* reference) const;
  [[nodiscard]] static OSErr openAt(const FSRef& file, std::uint32_t permission, std::int16_t* reference);

  OwnedHandle alias_;
  OwnedHandle found_;  // knows the file by its number, while it is not open
  std::int16_t reader_ = 0, writer_ = 0;
};
