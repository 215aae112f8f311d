// The one table of open forks and resource files. Their references are positive and never shared.
#pragma once

#include <fcntl.h>

#include <memory>
#include <string>
#include <vector>

#include "host/files.h"
#include "host/files/descriptor.h"
#include "host/files/items.h"

// Forks and resource files derive from this. The table keeps it alive until it is closed, and every call
// that uses it for as long as it does.
class OpenFile {
 public:
  OpenFile(const std::string& path, bool writable, bool resourceFork)
      : openedAt(path), writable(writable), resourceFork(resourceFork) {}
  virtual ~OpenFile() = default;
  OpenFile(const OpenFile&) = delete;
  OpenFile& operator=(const OpenFile&) = delete;

  // Returns when the disk has what was written so far.
  [[nodiscard]] virtual OSErr flush() { return noErr; }

  // Where the file lies now; empty when it has no name any more.
  virtual std::string path() { return openedAt; }
  // Whether it is the file with this number on its disk.
  virtual bool is(dev_t disk, ino_t number) = 0;

  const std::string openedAt;
  const bool writable;
  const bool resourceFork;
};

// A new reference; 0 when all are in use. A number that was closed comes back as late as possible.
std::int16_t addOpenFile(std::shared_ptr<OpenFile> file);

// NULL when nothing is open under that reference.
std::shared_ptr<OpenFile> findOpenFile(std::int16_t reference);

// Takes the file out of the table and answers it, so that the caller can finish with it.
std::shared_ptr<OpenFile> removeOpenFile(std::int16_t reference);

// All that are open now.
std::vector<std::shared_ptr<OpenFile>> allOpenFiles();

// The lock on a file's contents, which like the rights below lies far behind its end.
struct flock contentsLock(short type);
// That of the program which writes a temporary file.
struct flock temporaryLock();

// The right to write one fork of a file, which one open file at a time has, in all processes. For both forks
// it lies on the file itself, not on its side file, and ends when the object goes. It stays with the bytes:
// whoever puts a new file in the old one's place takes the right to the new one first.
class WritingRight {
 public:
  WritingRight() = default;
  // A child process may have the descriptor too, and with it the right, unless that is given up before.
  ~WritingRight();
  WritingRight(WritingRight&&) noexcept = default;
  WritingRight& operator=(WritingRight&&) noexcept = default;

  // permErr when somebody else has it, or when the file may not be written.
  [[nodiscard]] static OSErr take(const std::string& path, bool resourceFork, WritingRight* right);

  // Whether it is the right to this very file. Another one may have taken the name meanwhile.
  bool isFor(const struct stat& file) const;

  // Whether anybody has it.
  static bool isTaken(const char* path, bool resourceFork);

 private:
  Descriptor file_;
};
