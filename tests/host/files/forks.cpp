/*
 * Opens, reads, writes, flushes and closes forks on real files in a scratch folder, and checks the
 * result codes, the marks and what the files hold afterwards. The tests make and name files with
 * the helpers of items.h and then work with the reference numbers that openFile returns. Where a
 * second process matters, or a test would spoil the limits or streams of this one, the work runs
 * in a forked child, from which little more than an exit status comes back. The tests about pulled
 * disks mount an ext4 image through Card and skip themselves where that is not possible.
 */
#include <fcntl.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <set>
#include <thread>

#include "host/contents_lock.h"
#include "host/file_moves.h"
#include "host/resources.h"
#include "tests/host/files/items.h"
#include "tests/support/failing_disk.h"

namespace {

// A failed open is noted but does not end the test, so the caller goes on with whatever number the
// call left behind.
std::int16_t openFile(const FSRef& item, std::int8_t permission) {
  std::int16_t reference = 0;
  EXPECT_EQ(FSOpenFork(&item, permission, &reference), noErr);
  return reference;
}

// What a function answers in another process.
template <typename Function>
int inAnotherProcess(Function function) {
  const pid_t child = fork();
  // `_exit` leaves without running the test program's exit handlers or writing out its inherited
  // buffers a second time. Only the low 8 bits of the answer survive, so functions must return 0
  // to 255. Expectations that fail in the child are not counted here.
  if (child == 0) _exit(function());
  int status = 0;
  waitpid(child, &status, 0);
  // A child ended by a signal gives -1, which no function can answer.
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace

TEST(Forks, PlacesCountFromStartEndAndMark) {
  const std::int16_t file =
      openFile(refOf(writeFile(scratchFolder() / "data", "0123456789")), openForWriting);
  // The rows depend on their order, as each starts at the mark the one before has left. The first
  // reads 3 bytes from place 2 and leaves 5; `atMark` ignores its offset of 99 and reads place 5;
  // `fromMark` with -2 goes from 6 back to 4. From the end, -3 is 10 - 3 = 7. A read across the
  // end delivers what there is with eofErr, and one from place 1000 still moves the mark there.
  // Refused reads leave it alone, among them the one whose place, 10 + INT64_MAX, would overflow.
  const struct {
    std::uint16_t mode;
    std::int64_t offset;
    Size count;
    OSErr error;
    std::string text;
    std::int64_t mark;
  } reads[] = {
      {fromStart, 2, 3, noErr, "234", 5},
      {atMark, 99, 1, noErr, "5", 6},
      {fromMark, -2, 1, noErr, "4", 5},
      {fromEnd | 0x28, -3, 2, noErr, "78", 9},
      {fromStart, 7, 8, eofErr, "789", 10},
      {atMark, 0, 0, noErr, "", 10},
      {fromStart, 1000, 1, eofErr, "", 1000},
      {fromStart, -1, 1, paramErr, "", 1000},
      {fromEnd, INT64_MAX, 1, paramErr, "", 1000},
      {fromStart, 0, -1, paramErr, "", 1000},
  };
  for (const auto& read : reads) {
    char buffer[16];
    Size actual = -1;
    std::int64_t mark = -1;
    EXPECT_EQ(FSReadFork(file, read.mode, read.offset, read.count, buffer, &actual), read.error);
    // `actual` starts at -1, so a refused read must set it to 0 as well: otherwise the length here
    // would be enormous.
    EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(actual)), read.text);
    EXPECT_EQ(FSGetForkPosition(file, &mark), noErr);
    EXPECT_EQ(mark, read.mark);
  }

  // Beyond 4 GB, on both machines.
  const std::int64_t far = std::int64_t{5} << 30;
  Size count = 3;
  std::int64_t size = 0;
  // The mark may be set behind the end. The write then stretches the file over the gap, so its
  // size is 5 GB plus the 3 bytes written, and SetEOF cuts it back to 4.
  EXPECT_EQ(SetFPos(file, fromStart, far), noErr);
  EXPECT_EQ(FSWrite(file, &count, "end"), noErr);
  EXPECT_EQ(GetEOF(file, &size), noErr);
  EXPECT_EQ(size, far + 3);
  EXPECT_EQ(SetEOF(file, 4), noErr);
  EXPECT_EQ(FSFlushFork(file), noErr);
  EXPECT_EQ(FSClose(file), noErr);
  EXPECT_EQ(fs::file_size(scratchFolder() / "data"), 4u);
  EXPECT_EQ(FSClose(file), errForkNotOpen);
  EXPECT_EQ(GetEOF(file, &size), errForkNotOpen);
}

// As on a CD: a film is saved although its clips lie there.
TEST(Forks, AreFlushedWhereNothingCanBe) {
  // Files in /proc have nothing to synchronize, and `fsync` refuses them with EINVAL. A flush must
  // take that as done.
  const std::int16_t file = openFile(refOf("/proc/version"), openForReading);
  EXPECT_EQ(FSFlushFork(file), noErr);
  EXPECT_EQ(FSClose(file), noErr);
}

// A project has clips that others write, whose disk must have them before the project is saved.
TEST(Forks, ReadersWaitForWhatOthersHaveWritten) {
  // The three texts written in this test have six letters each, so the size never tells that the
  // file was changed.
  const fs::path path = writeFile(scratchFolder() / "clip", "before");
  const std::int16_t reader = openFile(refOf(path), openForReading);
  failDiskAt(DiskFailure::refuses, 0);
  // The list of operations grows through the whole test, so a flush is measured by what it adds.
  const auto flushes = [&] {
    const std::size_t before = diskOperations().size();
    EXPECT_EQ(FSFlushFork(reader), noErr);
    return diskOperations().size() - before;
  };
  EXPECT_EQ(flushes(), 1u);
  // Cards date files to two seconds: what is written now may get the same date.
  const auto date = fs::last_write_time(path);
  writeFile(path, "later.");
  fs::last_write_time(path, date);
  EXPECT_EQ(flushes(), 1u);

  // A date that lies a minute back is old enough to be relied on. The first flush still goes to
  // the disk because the date is another one; the second finds it unchanged and has nothing to do.
  fs::last_write_time(path, date - std::chrono::minutes(1));
  EXPECT_EQ(flushes(), 1u);
  EXPECT_EQ(flushes(), 0u);
  writeFile(path, "latest");
  EXPECT_EQ(flushes(), 1u);
  EXPECT_EQ(FSCloseFork(reader), noErr);
}

TEST(Forks, OneWriterAtATimeInAllProcesses) {
  const FSRef item = refOf(writeFile(scratchFolder() / "data"));
  // True when the open is refused with permErr, which arrives as 1 from another process.
  const auto openForWriter = [&] {
    std::int16_t reference;
    return FSOpenFork(&item, openForReadingAndWriting, &reference) == permErr;
  };
  EXPECT_FALSE(IsForkOpenForWriting(&item, false));
  // Nobody writes yet, so `openBestAllowed` makes this the writer. The same permission gives a
  // mere reader in the loop below.
  const std::int16_t writer = openFile(item, openBestAllowed);
  EXPECT_TRUE(openForWriter());
  // The child inherits the writer's descriptors and the memory of this process, and must be
  // refused all the same.
  EXPECT_EQ(inAnotherProcess(openForWriter), 1);
  EXPECT_TRUE(IsForkOpenForWriting(&item, false));
  // With true, the writer in this very process is not reported.
  EXPECT_FALSE(IsForkOpenForWriting(&item, true));
  EXPECT_EQ(inAnotherProcess([&] { return IsForkOpenForWriting(&item, false); }), 1);

  // Readers are welcome, and whoever takes what is allowed becomes one.
  Size count = 1;
  std::uint32_t flags;
  for (const std::int8_t permission : {openForReading, openBestAllowed}) {
    const std::int16_t reader = openFile(item, permission);
    char byte;
    EXPECT_EQ(FSRead(reader, &count, &byte), noErr);
    EXPECT_EQ(FSWrite(reader, &count, "x"), permErr);
    EXPECT_EQ(SetEOF(reader, 0), permErr);
    EXPECT_EQ(GetOpenFileInfo(reader, nullptr, nullptr, &flags), noErr);
    EXPECT_EQ(flags, 0u);
    EXPECT_EQ(FSCloseFork(reader), noErr);
  }
  FSSpec spec;
  EXPECT_EQ(GetOpenFileInfo(writer, &spec, nullptr, &flags), noErr);
  EXPECT_EQ(flags, openFileIsWritable);
  EXPECT_EQ(pathOf(spec), pathOf(item));
  EXPECT_EQ(FSCloseFork(writer), noErr);
  EXPECT_FALSE(IsForkOpenForWriting(&item, false));
  EXPECT_EQ(FSCloseFork(openFile(item, openForWriting)), noErr);

  // A child that was made meanwhile keeps nobody out.
  const std::int16_t last = openFile(item, openForWriting);
  int pipes[2];
  ASSERT_EQ(pipe(pipes), 0);
  const pid_t child = fork();
  if (child == 0) {
    // The child must give up its own writing end, or its read would never see the end of the pipe
    // and the parent would wait for it forever.
    close(pipes[1]);
    char byte;
    _exit(static_cast<int>(read(pipes[0], &byte, 1)));
  }
  EXPECT_EQ(FSCloseFork(last), noErr);
  EXPECT_EQ(FSCloseFork(openFile(item, openForWriting)), noErr);
  close(pipes[0]);
  // This was the last writing end: the child's read returns 0 and it exits.
  close(pipes[1]);
  EXPECT_EQ(waitpid(child, nullptr, 0), child);
}

TEST(Forks, DeletedFilesStayReadableUntilTheyAreClosed) {
  const FSRef item = refOf(writeFile(scratchFolder() / "data", "still here"));
  const std::int16_t file = openFile(item, openForReading);
  EXPECT_EQ(FSDeleteObject(&item), noErr);
  // Exactly the ten letters of the file, without a zero behind them, so the string below is made
  // with its length.
  char text[10];
  Size count = sizeof text;
  EXPECT_EQ(FSRead(file, &count, text), noErr);
  EXPECT_EQ(std::string(text, sizeof text), "still here");
  EXPECT_EQ(FSCloseFork(file), noErr);
}

// A card in a reader with a loose plug: it is gone for a moment, and comes back as another disk. Only the machine's
// administrator can make one.
class Card {
 public:
  // The mounts are kept in a namespace of their own, made private first: a shared one would pass
  // them on to the rest of the machine. Without the right to do so the constructor returns early,
  // and isThere() stays false. `kind` holds further options for mkfs.ext4 and needs a space at its
  // end, as the name of the image follows directly.
  explicit Card(const std::string& kind = "") {
    if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) return;
    fs::create_directory(folder_);
    isThere_ = run("truncate -s 2M " + image_ + " && mkfs.ext4 -qF " + kind + image_) && putBack();
  }
  bool isThere() const { return isThere_; }
  fs::path file() const { return folder_ / "data"; }
  void flush() const {  // the forks of a test do not wait for the disk
    const int disk = open(folder_.c_str(), O_RDONLY);
    // Writes out the whole file system, the folder's entry for the file included. What is only in
    // memory when the card is pulled does not reach the image that putBack() copies.
    syncfs(disk);
    close(disk);
  }
  bool pull() {
    constexpr unsigned long shutDown = _IOR('X', 125, std::uint32_t);
    std::uint32_t atOnce = 2;
    // The folder must be opened while the card is mounted; afterwards the same path leads to the
    // bare folder below.
    const int disk = open(folder_.c_str(), O_RDONLY);
    const bool isDown = ioctl(disk, shutDown, &atOnce) == 0;
    close(disk);
    // MNT_DETACH takes the card out of the folder although forks on it are still open, where a
    // plain unmount would fail as busy. The forks keep the old file system, which is already shut
    // down.
    return umount2(folder_.c_str(), MNT_DETACH) == 0 && isDown;
  }
  // Mounts a copy, so the files have the same numbers and contents but lie on another file system
  // than the one open forks still hold. Each call adds a hyphen to the name: the constructor
  // mounts "image-", the first call after a pull "image--". The former image is left as it is.
  bool putBack() {
    const std::string former = std::exchange(image_, image_ + "-");
    return run("cp " + former + ' ' + image_ + " && mount -o loop " + image_ + ' ' + folder_.string());
  }

 private:
  // Commands joined with && must all succeed for this to be true.
  static bool run(const std::string& command) { return std::system((command + " 2>/dev/null").c_str()) == 0; }

  const fs::path folder_ = scratchFolder() / "card";
  std::string image_ = scratchFolder() / "image";
  bool isThere_ = false;
};

TEST(Forks, GoOnWhenADiskWasPulledAndPutBack) {
  Card card;
  if (!card.isThere()) GTEST_SKIP() << "there can be no other disk in this place";
  const FSRef item = refOf(writeFile(card.file(), "saved"));
  // Both forks stay open through every pull below, and none of the tests' calls opens them anew.
  const std::int16_t reader = openFile(item, openForReading),
                     writer = openFile(item, openForReadingAndWriting);
  EXPECT_EQ(FSFlushFork(writer), noErr);
  // FSFlushFork alone does not bring the bytes into the image here, so the card is flushed as
  // well.
  card.flush();
  char text[5];
  const auto read = [&](std::int16_t file) {
    return FSReadFork(file, fromStart, 0, sizeof text, text, nullptr);
  };
  const auto write = [&] { return FSWriteFork(writer, fromStart, 0, 1, "S", nullptr); };

  if (!card.pull()) GTEST_SKIP() << "this disk cannot be pulled";
  EXPECT_EQ(read(reader), ioErr);
  EXPECT_EQ(write(), ioErr);
  ASSERT_TRUE(card.putBack());
  // The same references work again once the file is found on the card that was put back.
  EXPECT_EQ(read(reader), noErr);
  EXPECT_EQ(std::string(text, sizeof text), "saved");
  EXPECT_EQ(write(), noErr);
  // The writer has its exclusive right on the new disk too, not only on the one that is gone.
  std::int16_t other;
  EXPECT_EQ(FSOpenFork(&item, openForReadingAndWriting, &other), permErr);
  EXPECT_EQ(FSFlushFork(writer), noErr);
  card.flush();
  EXPECT_EQ(contentsOf(card.file()), "Saved");

  // What the disk did not get is missing there, and whoever wrote it hears of that.
  failDiskAt(DiskFailure::refuses, 2);
  // The write succeeds because its byte is only in memory. The pull loses it, and the flush
  // reports the loss.
  EXPECT_EQ(write(), noErr);
  EXPECT_TRUE(card.pull());
  EXPECT_EQ(FSFlushFork(writer), ioErr);
  EXPECT_TRUE(card.putBack());
  // The card is back, yet the writer keeps failing: going on would hide that earlier bytes are
  // missing.
  EXPECT_EQ(write(), ioErr);

  // Somebody else has changed the file meanwhile.
  EXPECT_EQ(read(reader), noErr);
  EXPECT_TRUE(card.pull() && card.putBack());
  // As long as "Saved", so the size gives no hint of the change.
  writeFile(card.file(), "other");
  EXPECT_EQ(read(reader), ioErr);
  for (const std::int16_t file : {reader, writer}) EXPECT_EQ(FSCloseFork(file), noErr);
}

// Disks that don't know when a file was made have one of the same number, often of the same name and size.
TEST(Forks, AnotherDiskWithTheSameNamesIsNotTakenForTheOneThatWasPulled) {
  // Ext4 inodes of 128 bytes have no room for the time a file was made, and keep other times in
  // whole seconds.
  Card card("-I 128 ");
  if (!card.isThere()) GTEST_SKIP() << "there can be no other disk in this place";
  const std::int16_t writer = openFile(refOf(writeFile(card.file(), "saved")), openForReadingAndWriting);
  card.flush();
  if (!card.pull()) GTEST_SKIP() << "this disk cannot be pulled";
  ASSERT_TRUE(card.putBack());
  writeFile(card.file(), "other");
  // Both texts have five letters and may be written within the same second. The date, moved back a
  // day, is what tells the files apart, and an earlier date must count as a difference just as a
  // later one does.
  fs::last_write_time(card.file(), fs::last_write_time(card.file()) - std::chrono::hours(24));
  EXPECT_EQ(FSWriteFork(writer, fromStart, 0, 1, "S", nullptr), ioErr);
  EXPECT_EQ(contentsOf(card.file()), "other");
  EXPECT_EQ(FSCloseFork(writer), noErr);
}

TEST(Forks, OnlyFilesHaveForks) {
  std::int16_t reference;
  const FSRef folder = refOf(scratchFolder());
  EXPECT_EQ(FSOpenFork(&folder, openForReading, &reference), paramErr);
  // A missing file still gets a usable FSSpec, so it is the open that reports fnfErr.
  const FSSpec missing = specOf(scratchFolder() / "missing");
  EXPECT_EQ(FSpOpenDF(&missing, openBestAllowed, &reference), fnfErr);
}

// Opened and closed again, a pipe ends the program that waits there to write.
TEST(Forks, APipeIsNeverOpened) {
  const fs::path path = scratchFolder() / "pipe", link = scratchFolder() / "link";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  fs::create_symlink(path, link);
  // The watch notes each opening of the pipe without opening it. Nonblocking, its read fails at
  // once when nothing was noted instead of waiting.
  const int watch = inotify_init1(IN_NONBLOCK);
  // The watch is on the pipe itself, so it also notices openings by way of the link.
  ASSERT_GE(inotify_add_watch(watch, path.c_str(), IN_OPEN), 0);
  for (const fs::path& name : {path, link}) {
    const FSRef pipe = refOf(name), file = refOf(writeFile(scratchFolder() / "file")),
                folder = refOf(scratchFolder());
    const FSSpec spec = specOf(name);
    // Not 0, to show that the refused open sets it.
    std::int16_t reference = -1;
    EXPECT_EQ(FSOpenFork(&pipe, openForReading, &reference), paramErr);
    EXPECT_EQ(reference, 0);
    EXPECT_EQ(FSOpenFork(&pipe, openBestAllowed, &reference), paramErr);
    EXPECT_EQ(FSOpenResFile(&pipe, openForReading), -1);
    EXPECT_NE(FSpCreateResFile(&spec, 'KNPL', 'MooV', 0), noErr);
    EXPECT_EQ(infoOf(pipe).resourceSize, 0);
    EXPECT_FALSE(IsForkOpenForWriting(&pipe, false));
    EXPECT_NE(FSExchangeObjects(&pipe, &file), noErr);
    EXPECT_NE(FSMoveObjectUnicode(&pipe, &folder, 5, u"moved", nullptr), noErr);
    // Each lock is a temporary that ends with its statement, so the two never exist together.
    ContentsLock().takeForReading(pipe);
    ContentsLock().takeForWriting(pipe);
    // An event for a watched file takes 16 bytes. A buffer too small for one would make the read
    // fail too, and look as if nothing had been opened.
    char event[200];
    EXPECT_LT(read(watch, event, sizeof event), 0) << name;
  }
  close(watch);
}

TEST(Forks, MessagesOfAProgramWithoutStandardErrorDoNotGoIntoThem) {
  const fs::path path = writeFile(scratchFolder() / "data", "0123456789");
  inAnotherProcess([&] {
    // The system gives out the lowest free number, so the next file opened would become number 2,
    // to which messages are written. This is done in a child because the tests need their own
    // standard error.
    close(STDERR_FILENO);
    openFile(refOf(path), openForWriting);
    return static_cast<int>(write(STDERR_FILENO, "lost", 4));
  });
  EXPECT_EQ(contentsOf(path), "0123456789");
}

TEST(Forks, MoreAreOpenThanLinuxUsuallyAllows) {
  // FD_SETSIZE is 1024 on Linux, which makes 1124 forks. The hard limit must allow twice that,
  // 2248.
  constexpr int count = FD_SETSIZE + 100;
  const FSRef item = refOf(writeFile(scratchFolder() / "data", "0123456789"));
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  if (limit.rlim_max < 2 * count) GTEST_SKIP() << "this machine allows no more";
  enum { none, refusesFiles, leavesNoLowNumbers };  // `select` knows no others
  const int problem = inAnotherProcess([&] {
    // With this soft limit 1124 forks cannot have a descriptor each unless the limit is raised on
    // the way.
    limit.rlim_cur = FD_SETSIZE;
    setrlimit(RLIMIT_NOFILE, &limit);
    std::int16_t reference = 0;
    for (int i = 0; i < count; ++i) {
      if (FSOpenFork(&item, openForReading, &reference) != noErr) return refusesFiles;
    }
    // Takes the lowest free number, which shows whether the forks have left one below 1024 for
    // others.
    const int next = open("/dev/null", O_RDONLY);
    return next < FD_SETSIZE ? none : leavesNoLowNumbers;
  });
  EXPECT_EQ(problem, none);
}

TEST(Forks, TooManyOpenFilesAreNoDamagedDisk) {
  const FSRef item = refOf(writeFile(scratchFolder() / "data", "0123456789"));
  const int error = inAnotherProcess([&] {
    constexpr rlimit none{};
    // Files already open stay open, but no new descriptor can be had: opening fails with EMFILE.
    setrlimit(RLIMIT_NOFILE, &none);
    std::int16_t reference = 0;
    // Errors are negative and an exit status is not, so -42 travels as 42 and is turned back
    // below.
    return -FSOpenFork(&item, openForReading, &reference);
  });
  EXPECT_EQ(-error, -42);
}

TEST(Forks, RequestsEndWithTheirCompletion) {
  struct Request : ForkRequest {
    // A value that no result here has: still 1 means that the completion did not run.
    OSErr seen = 1;
  } request;
  char buffer[20];
  const std::int16_t file =
      openFile(refOf(writeFile(scratchFolder() / "data", "0123456789")), openForReading);
  // Only the base part is assigned, so `seen` keeps its value. The completion may cast back
  // because it is only ever given this Request.
  static_cast<ForkRequest&>(request) = {
      [](ForkRequest* done) { static_cast<Request*>(done)->seen = done->result; },
      0,
      file,
      fromStart,
      4,
      buffer,
      20,
      0};
  // The call itself succeeds; that only 6 of the 20 bytes exist behind place 4 is reported in the
  // request. The completion has run by the time the call returns.
  EXPECT_EQ(PBReadForkAsync(&request), noErr);
  EXPECT_EQ(request.seen, eofErr);
  EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(request.actual)), "456789");
  request.seen = 1;
  request.reference = 0;
  // A request that cannot start is answered by the call alone, without its completion.
  EXPECT_EQ(PBWriteForkAsync(&request), errForkNotOpen);
  EXPECT_EQ(request.seen, 1);
}

TEST(Forks, RequestsMayAskForTheNextPieceWhenTheyEnd) {
  struct Request : ForkRequest {
    int pieces = 0;
  } request;
  char byte;
  // If each completion ran inside the one before, 200000 of them would share the stack: with the
  // usual 8 MB about 41 bytes each, far too few. The pieces must be worked off one after another.
  constexpr int size = 200000;
  static_cast<ForkRequest&>(request) = {
      [](ForkRequest* done) {
        // The read behind the last byte ends with eofErr and asks for no more, which ends the
        // chain without being counted.
        if (done->result != noErr) return;
        ++static_cast<Request*>(done)->pieces;
        PBReadForkAsync(done);
      },
      0,
      openFile(refOf(writeFile(scratchFolder() / "data", std::string(size, 'x'))), openForReading),
      atMark,
      0,
      &byte,
      1,
      0};
  EXPECT_EQ(PBReadForkAsync(&request), noErr);
  EXPECT_EQ(request.pieces, size);
  EXPECT_EQ(request.result, eofErr);
}

TEST(ForksThreads, ReadingAtTheMarkGivesEveryByteOnce) {
  std::string text(20000, 0);
  // Every four bytes hold their own place, so the file consists of 5000 different values.
  for (std::size_t i = 0; i < text.size(); i += 4) std::memcpy(&text[i], &i, 4);
  const std::int16_t file = openFile(refOf(writeFile(scratchFolder() / "data", text)), openForReading);
  std::set<std::uint32_t> seen[4];
  std::thread threads[4];
  for (int t = 0; t < 4; ++t) {
    // Each thread fills a set of its own, so the sets need no lock. The mark of the one fork is
    // all they share.
    threads[t] = std::thread([file, &mine = seen[t]] {
      std::uint32_t value;
      for (Size count = 4; FSRead(file, &count, &value) == noErr;) mine.insert(value);
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::set<std::uint32_t> all;
  for (auto& mine : seen) all.merge(mine);
  // Two threads that read the same place and both move the mark would leave another value unread,
  // and the count would fall below 5000.
  EXPECT_EQ(all.size(), text.size() / 4);
}
