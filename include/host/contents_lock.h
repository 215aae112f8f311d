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

// Whether another program has the file open for writing, such as a recorder, or this one past the host's calls, as when
// it downloads a film by its own means. Programs of other users are not seen. Looks through all open files of the machine.
bool isWrittenByOthers(const FSRef& file);

// Keeps apart programs that read a file in a folder, change what they read, and replace the file with that.
// Nothing goes by itself: `give` it back.
class FolderLock {
 public:
  // Waits for whoever has it, though not for ever: he may have been stopped. Without locks it does nothing.
  static constexpr int usualWait = 2'000, longWait = 60'000;  // milliseconds
  void take(const FSRef& folder, int longest = usualWait);
  void give();

 private:
  int folder_ = -1;
};
