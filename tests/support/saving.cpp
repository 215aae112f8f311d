/*
 * Repeats one save, each time with another failure at another disk operation, and compares what
 * can be opened afterwards. A first run without failures records the operations as letters; the
 * loop then pairs each letter with the failures that list it. OtherProcess forks for each step and
 * hands a text back through a pipe, so a step may die without taking the test along. The files in
 * savingFolder() are what passes from one process to the next, and they are put back from a copy
 * before each try.
 */
#include "tests/support/saving.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>

#include "host/errors.h"
#include "host/grevel/devices.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"
#include "tests/support/slowness.h"

namespace fs = std::filesystem;

namespace {

// What can happen to which operations. A process that dies loses nothing that is written, so a flush matters
// only to those behind it.
constexpr struct {
  DiskFailure failure;
  // The letters are those of diskOperations(): "wWcr" leaves flushes out.
  const char *name, *operations;
} failures[] = {
    {DiskFailure::refuses, "refuses", "wWfcr"},
    {DiskFailure::refusesTwice, "refuses twice", "f"},
    {DiskFailure::cutsShort, "cuts short", "W"},
    {DiskFailure::isLast, "is last", "wWcr"},
    {DiskFailure::losesOthers, "loses others", "wWcr"},
    {DiskFailure::keepsFirstSector, "keeps first sector", "W"},
    {DiskFailure::keepsLastSector, "keeps last sector", "W"},
};

void copyFolder(const fs::path& from, const fs::path& to) {
  fs::remove_all(to);
  fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::copy_symlinks);
}

// Hidden files that were written beside others.
std::string unfinishedFiles() {
  std::string names;
  for (const auto& entry : fs::directory_iterator(savingFolder())) {
    const std::string name = entry.path().filename();
    if (name[0] == '.' && name.find(' ') != name.npos) names += name + ' ';
  }
  return names;
}

}  // namespace

const fs::path& savingFolder() {
  static const fs::path folder = [] {
    const fs::path made = scratchFolder() / "saving";
    fs::create_directories(made);
    return made;
  }();
  return folder;
}

OtherProcess::OtherProcess(const std::function<std::string()>& run) {
  int ends[2];
  if (pipe(ends) != 0) std::abort();
  // Text still buffered here would otherwise be printed by both processes.
  std::fflush(nullptr);
  process_ = fork();
  if (process_ == 0) {
    close(ends[0]);
    const bool hadFailed = testing::Test::HasFailure();  // the test that began this one
    const std::string answer = run();
    std::fflush(nullptr);
    const bool isWhole =
        ::write(ends[1], answer.data(), answer.size()) == static_cast<ssize_t>(answer.size());
    // _exit() runs no exit handlers or static destructors, which are the parent's business, and
    // flushes nothing, hence the flush above.
    _exit(isWhole && testing::Test::HasFailure() == hadFailed ? 0 : 1);
  }
  // While the parent holds this end open, end() cannot reach the end of the text.
  close(ends[1]);
  answer_ = ends[0];
}

std::string OtherProcess::end(int* status) {
  std::string answer;
  char part[4096];
  // Reading comes before waitpid(): a child with more text than the pipe holds cannot end until
  // somebody reads.
  for (ssize_t count; (count = read(answer_, part, sizeof part)) > 0;)
    answer.append(part, static_cast<std::size_t>(count));
  close(answer_);
  int ended = 0;
  waitpid(process_, &ended, 0);
  const int code = WIFEXITED(ended) ? WEXITSTATUS(ended) : -1;
  if (status) {
    *status = code;
  } else {
    EXPECT_EQ(code, 0);
  }
  return answer;
}

std::string inNewProcess(const std::function<std::string()>& run, int* status) {
  return OtherProcess(run).end(status);
}

void expectNothingIsLost(const Saving& saving) {
  GetMainDevice();  // its pixels are made white once, not in each of some thousand processes
  const fs::path& folder = savingFolder();
  const fs::path before = folder.string() + ".before";
  for (const auto& entry : fs::directory_iterator(folder)) fs::remove_all(entry);
  inNewProcess([&] { return saving.prepare(), std::string(); });
  copyFolder(folder, before);
  const std::string old = inNewProcess(saving.open);
  std::string operations;
  // The first round gives the letters. The second leaves the folder as it is after a loss of
  // power, and `saved` is read from that.
  for (const bool losesPower : {false, true}) {
    copyFolder(before, folder);
    int status = 0;
    const std::string done = inNewProcess(
        [&] {
          failDiskAt({}, 0);
          EXPECT_EQ(saving.save(), noErr);
          if (losesPower) losePower();
          return diskOperations();
        },
        &status);
    ASSERT_EQ(status, losesPower ? endedByDisk : 0);
    if (!losesPower) operations = done;
  }
  const std::string saved = inNewProcess(saving.open);
  ASSERT_NE(saved, old) << "what was saved is there, also when the power goes afterwards";

  int tried = 0;
  for (std::size_t n = 1; n <= operations.size(); ++n) {
    for (const auto& [failure, name, which] : failures) {
      // Only pairs that fit are counted, as || stops before tried++. With slownessOfTests at 3,
      // the pairs 0, 3 and 6 run.
      if (!std::strchr(which, operations[n - 1]) || tried++ % slownessOfTests != 0) continue;
      SCOPED_TRACE(std::string(name) + " at " + std::to_string(n) + " of " + operations);
      copyFolder(before, folder);
      int status = 0;
      const bool isFlush = operations[n - 1] == 'f';
      std::string told = inNewProcess(
          [&, failure = failure] {
            failDiskAt(failure, static_cast<int>(n));
            OSErr error = saving.save();
            // After a failed flush a second save may answer noErr only if the data is really on
            // the disk, which the loss of power puts to the test.
            if (isFlush && error != noErr) error = saving.save();
            if (isFlush && error == noErr) losePower();
            return std::to_string(error);
          },
          &status);
      // The process ended in losePower() before it could answer, and it gets there only with
      // noErr.
      if (isFlush && status == endedByDisk) told = "0";
      EXPECT_TRUE(status == 0 || status == endedByDisk) << status;
      const std::string next = inNewProcess([&] {
        const std::string found = saving.open();
        return std::to_string(saving.save()) + ' ' + found;
      });
      const std::string found = next.substr(next.find(' ') + 1);
      // A process that died otherwise told nothing, so `told` is empty and the old is allowed too.
      // After "0" only the new is.
      EXPECT_TRUE(found == saved || (found == old && told != "0"))
          << "found: " << found << ", told: " << told;
      EXPECT_TRUE(next.starts_with("0 ")) << "the next save answers " << next;
      EXPECT_EQ(inNewProcess(saving.open), saved) << "after the next save";
      EXPECT_EQ(unfinishedFiles(), "") << "what was left by a program that was killed goes too";
      if (testing::Test::HasFailure()) return;  // one place is enough to look at
    }
  }
  fs::remove_all(before);
}
