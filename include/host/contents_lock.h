#pragma once

struct FSRef;

// Keeps apart who reads something in a file and who writes anew in its place, in all processes, as long as
// the object lives. On a volume without locks it does nothing.
class ContentsLock {
 public:
  ContentsLock() = default;
  ~ContentsLock();
  ContentsLock(const ContentsLock&) = delete;
  ContentsLock& operator=(const ContentsLock&) = delete;

  // Waits for a writer, though not for ever: he may have been stopped.
  void takeForReading(const FSRef& file);
  // false: somebody reads or writes.
  bool takeForWriting(const FSRef& file);

 private:
  int file_ = -1;
};
