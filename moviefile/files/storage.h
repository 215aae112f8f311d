// What holds a movie file: an open data fork, or whatever a data handler writes to.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "kinemo/types.h"

class MovieStorage {
 public:
  virtual ~MovieStorage() = default;
  // All of the bytes or an error.
  [[nodiscard]] virtual OSErr read(std::int64_t offset, void* bytes, Size count) = 0;
  [[nodiscard]] virtual OSErr write(std::int64_t offset, const void* bytes, Size count) = 0;
  [[nodiscard]] virtual OSErr getSize(std::int64_t* size) = 0;
  // A new copy of the data reference that leads here.
  [[nodiscard]] virtual OSErr getDataRef(Handle* dataRef, OSType* type) = 0;
  // Returns when the disk has what was written.
  [[nodiscard]] virtual OSErr flush() = 0;
  [[nodiscard]] virtual OSErr setSize(std::int64_t size) = 0;
  // fnfErr when this is a file that somebody else has deleted or replaced meanwhile, also when the movie
  // still plays from the one before: what is written then would be lost, or would take the place of something
  // else. `movie` may be NULL.
  [[nodiscard]] OSErr check(Movie movie);
  // Writes the movie atom to a place, before a position; 0 stands for any.
  [[nodiscard]] virtual OSErr putMovie(Movie movie, std::int64_t offset, std::int64_t limit) = 0;
  // The movie atom is written: media data that is appended from now on needs an atom of its own.
  virtual void movieWasWritten() = 0;
  // Whether others in this program may append to it through the shared forks.
  virtual bool isShared() = 0;
  // The file as it can be found now, fnfErr when that is not what is open here. `isFile`: it is one at all.
  [[nodiscard]] virtual OSErr findFile(FSRef* file, bool* isFile) = 0;
};

class ForkStorage : public MovieStorage {
 public:
  explicit ForkStorage(std::int16_t fork) : fork_(fork) {}
  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, Size count) override;
  [[nodiscard]] OSErr write(std::int64_t offset, const void* bytes, Size count) override;
  [[nodiscard]] OSErr getSize(std::int64_t* size) override;
  [[nodiscard]] OSErr getDataRef(Handle* dataRef, OSType* type) override;
  [[nodiscard]] OSErr putMovie(Movie movie, std::int64_t offset, std::int64_t limit) override;
  [[nodiscard]] OSErr flush() override;
  [[nodiscard]] OSErr setSize(std::int64_t size) override;
  void movieWasWritten() override;
  bool isShared() override { return true; }
  [[nodiscard]] OSErr findFile(FSRef* file, bool* isFile) override;

 private:
  std::int16_t fork_;
};

// Uses the calls for 32 bits where the handler has no others. -1310 for what is beyond them.
class HandlerStorage : public MovieStorage {
 public:
  explicit HandlerStorage(ComponentInstance dataHandler) : handler_(dataHandler) {}
  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, Size count) override;
  [[nodiscard]] OSErr write(std::int64_t offset, const void* bytes, Size count) override;
  [[nodiscard]] OSErr getSize(std::int64_t* size) override;
  [[nodiscard]] OSErr getDataRef(Handle* dataRef, OSType* type) override;
  [[nodiscard]] OSErr putMovie(Movie movie, std::int64_t offset, std::int64_t limit) override;
  [[nodiscard]] OSErr flush() override;
  [[nodiscard]] OSErr setSize(std::int64_t size) override;
  void movieWasWritten() override;
  bool isShared() override;
  [[nodiscard]] OSErr findFile(FSRef* file, bool* isFile) override;

 protected:
  ComponentInstance handler() const { return handler_; }

 private:
  ComponentInstance handler_;
};

// One of the atoms that a movie file consists of.
struct FileAtom {
  std::int64_t start, size;  // with its head
  OSType type;
  std::int32_t headSize;  // 8, or 16 when the size is a long one
  bool isOpen;            // the atom goes on to the end of the file
  bool isUsed;            // a free one or a movie that holds other data too; only readLayout finds that out
};
// The atom at a place. eofErr at the end, noMovieFound for what is no atom.
[[nodiscard]] OSErr getAtom(MovieStorage& storage, std::int64_t place, FileAtom* atom);

// The same, and goes on behind it. noMovieFound also for an open atom, whose size is 0. The last two may be
// NULL.
[[nodiscard]] OSErr getNextDataForkAtom_priv(std::int16_t fork, std::int64_t* place, OSType* type,
                                             std::int64_t* size, std::int32_t* headSize);
[[nodiscard]] OSErr getNextDataForkAtomUsingDataHandler_priv(ComponentInstance dataHandler,
                                                             std::int64_t* place, OSType* type,
                                                             std::int64_t* size, std::int32_t* headSize);
