// Whatever saves is tried here with every failure of the disk at every moment.
#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "host/types.h"

// The three run in processes of their own, each a fresh one, in which the library is not entered yet.
struct Saving {
  // Makes what is there before. All files must lie in savingFolder().
  std::function<void()> prepare;
  // Opens, changes, saves and closes, and answers what a user is told.
  std::function<OSErr()> save;
  // What a user finds afterwards, as a text that tells the old from the new. Empty when nothing opens.
  std::function<std::string()> open;
};

const std::filesystem::path& savingFolder();

// Each write, flush, cut and rename fails in each way. Afterwards the old is there or the new, only the new
// when the save answered noErr, and the next save works. What was saved stays when the power goes then, also
// when a flush failed before. Nothing stays that was written beside the files.
void expectNothingIsLost(const Saving& saving);

// Runs in a new process, while this one goes on. The emulator of the second machine crashes when a process
// that has threads makes another one, so whoever needs several starts them one after the other.
class OtherProcess {
 public:
  explicit OtherProcess(const std::function<std::string()>& run);
  // Waits for the end and answers the text. `status`: how the process ended, -1 for a crash.
  std::string end(int* status = nullptr);

 private:
  int process_, answer_;
};

std::string inNewProcess(const std::function<std::string()>& run, int* status = nullptr);
