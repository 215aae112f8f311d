/*
 * Checks how the open data fork of a movie file is shared: openings with like rights get the same
 * reference number, and each needs a close of its own. Appended data may wait in memory, yet reads
 * and sizes have to include it before the disk does. The fixture makes an empty file for each
 * test, and its helpers check the errors, so that the tests deal in places and texts. Some tests
 * start other threads from inside a disk hook or a completion procedure, to show which calls have
 * to wait for a slow disk and which must not.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <future>
#include <string>
#include <utility>

#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/files.h"
#include "kinemo/library.h"
#include "kinemo/movie_files.h"
#include "tests/moviefile/saved_film.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"
#include "tests/support/saving.h"

namespace {

// The helpers that read, append and measure are static, so that callbacks without captures can
// call them from other threads.
class SharedForks : public testing::Test {
 protected:
  SharedForks() {
    EnterMovies();
    const std::string path = (scratchFolder() / "shared.mov").string();
    NativePathNameToFSSpec(path.c_str(), &spec_);
    FSpCreate(&spec_, 'test', 'MooV', 0);
  }
  ~SharedForks() override {
    FSpDelete(&spec_);
    ExitMovies();
  }

  // A permission of 1 asks to read and 3 to read and write. 0 takes what can be had: the writer
  // where one is open, or a number that only reads while another program holds the file for
  // writing.
  std::int16_t open(std::uint32_t permission, OSErr expected = noErr) {
    std::int16_t reference = 0;
    EXPECT_EQ(DKOpenWithFlags(nullptr, permission, &reference, nullptr, &spec_, nullptr, 0), expected);
    return reference;
  }
  static std::int64_t append(std::int16_t reference, const std::string& text) {
    auto count = static_cast<Size>(text.size());
    std::int64_t offset = -1;
    EXPECT_EQ(DKAppend64(reference, &count, text.data(), &offset), noErr);
    EXPECT_EQ(count, static_cast<Size>(text.size()));
    return offset;
  }
  // Filled with question marks first, so that bytes the call did not deliver show up in the
  // comparison.
  static std::string read(std::int16_t reference, std::int64_t offset, Size count) {
    std::string text(static_cast<std::size_t>(count), '?');
    EXPECT_EQ(DKRead64(reference, &count, text.data(), offset, nullptr), noErr);
    return text;
  }
  static std::int64_t sizeOf(std::int16_t reference) {
    std::int64_t size = -1;
    EXPECT_EQ(DKGetEOF64(reference, &size), noErr);
    return size;
  }

  FSSpec spec_;
};

}  // namespace

// A film of another thread may go after the library.
TEST_F(SharedForks, CanBeReadAndClosedAfterTheLibraryWasLeft) {
  const std::int16_t reference = open(3);
  const std::int64_t place = append(reference, "picture");
  ExitMovies();
  EXPECT_EQ(read(reference, place, 7), "picture");
  EXPECT_EQ(DKClose(reference), noErr) << "else a program has too many open files one day";
  EXPECT_EQ(DKClose(reference), movieFileNotOpen);
  // Makes up for the ExitMovies above, since the destructor of the fixture leaves the library once
  // more.
  EnterMovies();
}

TEST_F(SharedForks, AreClosedAsOftenAsTheyWereOpened) {
  const std::int16_t reader = open(1), writer = open(3);
  EXPECT_NE(reader, writer);
  EXPECT_EQ(open(1), reader);
  EXPECT_EQ(open(0), writer);
  // Each number was opened twice. After the first close it still works, the second ends it, and
  // the third finds nothing open.
  for (std::int16_t reference : {reader, writer}) {
    EXPECT_EQ(DKClose(reference), noErr);
    EXPECT_EQ(sizeOf(reference), 0);
    EXPECT_EQ(DKClose(reference), noErr);
    EXPECT_EQ(DKClose(reference), movieFileNotOpen);
  }
  EXPECT_EQ(DKClose(0), noErr);
  std::int16_t none = 1;
  EXPECT_EQ(DKOpen(nullptr, 1, &none, nullptr), fnfErr);
  EXPECT_EQ(none, 0);
}

TEST_F(SharedForks, OneOfTheRestOfTheWorldMayWrite) {
  std::int16_t other = 0;
  ASSERT_EQ(FSpOpenDF(&spec_, openForReadingAndWriting, &other), noErr);
  open(3, permErr);
  const std::int16_t reader = open(0);
  EXPECT_NE(reader, 0);
  EXPECT_EQ(DKWrite64(reader, 1, "x", 0, nullptr) == noErr, false);
  EXPECT_EQ(DKClose(reader), noErr);
  FSCloseFork(other);
}

TEST_F(SharedForks, WhatWasAppendedIsReadFromMemory) {
  const std::int16_t writer = open(3), reader = open(1);
  // The file begins with an atom of 0x20 = 32 bytes, and a header of 16 follows, so data starts at
  // 48. The next text lands at 48 + 5 = 53, and the size is then 53 + 6 = 59.
  EXPECT_EQ(append(writer, "first"), 48) << "behind the beginning of a movie file";
  EXPECT_EQ(append(writer, "second"), 53);
  EXPECT_EQ(sizeOf(writer), 59);
  EXPECT_EQ(read(reader, 53, 6), "second");
  // Bytes 40 to 47 are a length of 0, which means up to the end of the file, and the type; the
  // text starts behind them.
  EXPECT_EQ(read(reader, 40, 10), std::string("\0\0\0\0mdatfi", 10)) << "partly in the file";
  EXPECT_EQ(read(reader, 0, 8), std::string("\0\0\0\x20mdat", 8));
  EXPECT_EQ(DKWrite64(writer, 1, "F", 48, nullptr), noErr);
  EXPECT_EQ(append(writer, std::string(300000, 'x')), 59);
  EXPECT_EQ(read(reader, 48, 12), "Firstsecondx");
  EXPECT_EQ(sizeOf(writer), 300059);
  EXPECT_EQ(DKFlush(writer), noErr);
  EXPECT_EQ(sizeOf(reader), 300059);
  DKClose(reader);
  EXPECT_EQ(DKClose(writer), noErr);

  // The next program to write begins an atom of its own.
  const std::int16_t next = open(3);
  EXPECT_EQ(sizeOf(next), 300059);
  // The new header takes 16 bytes, 8 for 'wide' and 8 for 'mdat', so the text lands at 300059 + 16
  // = 300075.
  EXPECT_EQ(append(next, "third"), 300075);
  EXPECT_EQ(read(next, 300059, 21), std::string("\0\0\0\x8wide\0\0\0\0mdatthird", 21));
  // Whoever wants to write at once gets the file as it should be.
  EXPECT_EQ(open(3 | appendsAtOnce), next);
  EXPECT_EQ(append(next, "!"), 300080);
  FSRef file;
  FSCatalogInfo info;
  FSpMakeFSRef(&spec_, &file);
  EXPECT_EQ(FSGetCatalogInfo(&file, 0, &info, nullptr, nullptr, nullptr), noErr);
  EXPECT_EQ(info.dataSize, 300081);
  DKClose(next);
  DKClose(next);
}

// The completion procedure stands for a disk that takes its time: it runs within the read.
// Who knows only places of 32 bits hears of it before anything is written.
TEST_F(SharedForks, AppendBeyondFourGigabytes) {
  constexpr std::int64_t large = 5'000'000'000;
  const std::int16_t fork = open(3);
  append(fork, "first");
  ASSERT_EQ(DKFlush(fork), noErr);
  // Makes the file longer without writing the bytes between, so the test needs no five gigabytes
  // of disk.
  ASSERT_EQ(truncate((scratchFolder() / "shared.mov").c_str(), large), 0);
  const std::int16_t again = open(3);
  const std::int64_t before = sizeOf(again);
  EXPECT_GE(before, large);
  Size count = 4;
  std::uint32_t place = 0;
  // A place of 32 bits ends at 4,294,967,295. The call is refused as a whole: it takes no bytes
  // and the size stays as it was.
  EXPECT_EQ(DKAppend(again, &count, "more", &place), needs64BitPlace);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(sizeOf(again), before);
  EXPECT_GE(append(again, "more"), large);
  DKClose(again);
  DKClose(fork);
}

TEST_F(SharedForks, CanBeReadWhileAnotherReadLasts) {
  static std::int16_t fork = 0;
  static std::future<void> other;
  fork = open(3);
  append(fork, "some data");
  ASSERT_EQ(DKFlush(fork), noErr);
  char letter = 0;
  Size count = 1;
  ForkRequest request{};
  // Runs before DKRead64 returns, so the second read has to finish while the first still lasts. It
  // is a plain function without captures, hence the static variables. If the two blocked each
  // other, the limit of 20 seconds would report it.
  request.completion = [](ForkRequest*) {
    other = std::async(std::launch::async, [] { EXPECT_EQ(read(fork, 48, 4), "some"); });
    EXPECT_EQ(other.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  };
  EXPECT_EQ(DKRead64(fork, &count, &letter, 48, &request), noErr);
  EXPECT_EQ(letter, 's');
  other.get();
  DKClose(fork);
}

// The disk of one file is slow: it goes on only when another thread has written another file.
TEST_F(SharedForks, DoNotWaitForTheDiskOfAnotherFile) {
  static std::int16_t other = 0;
  static std::future<void> job;
  const std::int16_t fork = open(3);
  const FSSpec beside = fileNamed("beside.mov");
  FSpCreate(&beside, 'test', 'MooV', 0);
  ASSERT_EQ(DKOpenWithFlags(nullptr, 3, &other, nullptr, &beside, nullptr, 0), noErr);
  // The order counts, because the cases share one fork: each uses what the ones before left in it,
  // and closing comes last. Each has to cause a write, even reading.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"beginning", [&] { append(fork, "first"); }},
      {"appending", [&] { append(fork, std::string(300000, 'x')); }},
      {"reading", [&] { read(fork, 40, 300000); }},
      {"flushing", [&] { EXPECT_EQ((append(fork, "more"), DKFlush(fork)), noErr); }},
      {"writing", [&] { EXPECT_EQ(DKWrite64(fork, 1, "F", 48, nullptr), noErr); }},
      {"closing", [&] { EXPECT_EQ(DKClose(fork), noErr); }},
  };
  for (const auto& [name, use] : cases) {
    SCOPED_TRACE(name);
    beforeWrite = [] {
      // Taken away first, so that the write of the other thread does not start the hook again;
      // null afterwards also proves that it ran.
      beforeWrite = nullptr;
      job = std::async(std::launch::async, [] { append(other, std::string(200000, 'y')); });
      EXPECT_EQ(job.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    };
    use();
    ASSERT_EQ(beforeWrite, nullptr) << "nothing was written";
    job.get();
  }
  // 48 bytes of beginning and one append of 200000 for each of the six cases make 1200048.
  EXPECT_EQ(sizeOf(other), 48 + 6 * 200000);
  DKClose(other);
  FSpDelete(&beside);
}

// A film is saved whose clip was deleted, so a long sample is copied piece by piece. Meanwhile others append to the
// same file, and to another one, which need not wait.
TEST_F(SharedForks, TakeCopiesOfClipsInOnePiece) {
  static std::int16_t fork = 0, other = 0;
  static std::future<void> same, another;
  const FSSpec clip = fileNamed("clip.mov"), film = fileNamed("film.mov");
  std::int16_t id = movieInDataForkResID;
  Movie movie = nullptr;
  ASSERT_EQ(CreateMovieFile(&clip, 'test', 0, withoutResources, &fork, &movie), noErr);
  std::string sample(5'000'000, '\0');
  // The letter changes every 1000 bytes, so a piece that is lost or out of place changes the
  // sample.
  for (std::size_t i = 0; i < sample.size(); ++i) sample[i] = static_cast<char>('a' + i / 1000 % 26);
  ASSERT_EQ(record(movie, sample), noErr);
  ASSERT_EQ(AddMovieResource(movie, fork, &id, nullptr), noErr);
  CloseMovieFile(fork);
  const std::string told = toldBy(movie);
  FSpDelete(&clip);

  ASSERT_EQ(CreateMovieFile(&film, 'test', 0, withoutResources, &fork, nullptr), noErr);
  other = open(3);
  // Lets the first large read pass and acts on the second, when the copy is under way. Only the
  // append to the other file must finish here. The one to the same file may have to wait for the
  // copy, so it is collected after the save.
  afterRead = [](ssize_t count) {
    static int pieces = 0;
    if (count < 1'000'000 || ++pieces < 2) return;
    afterRead = nullptr;
    same = std::async(std::launch::async, [] { append(fork, "more"); });
    another = std::async(std::launch::async, [] { append(other, "more"); });
    EXPECT_EQ(another.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  };
  EXPECT_EQ(AddMovieResource(movie, fork, &id, nullptr), noErr);
  ASSERT_EQ(afterRead, nullptr) << "nothing was copied";
  for (std::future<void>* each : {&same, &another}) each->get();
  DisposeMovie(movie);
  CloseMovieFile(fork);
  DKClose(other);
  EXPECT_TRUE(seenIn("film.mov", id) == told);
  FSpDelete(&film);
}

// The fork is longer than its data while some of it waits.
TEST_F(SharedForks, EndWithTheirData) {
  const std::int16_t writer = open(3);
  append(writer, "some");
  char byte = 0;
  Size count = 1;
  // The data ends at 48 + 4 = 52. Reading there has to report the end, even if the file has room
  // reserved behind it.
  EXPECT_EQ(DKRead64(writer, &count, &byte, 52, nullptr), eofErr);
  append(writer, "more");
  ExitMovies();
  std::int64_t size = 0;
  EXPECT_EQ(FSGetForkSize(writer, &size), noErr);
  EXPECT_EQ(size, 56);
  FSCloseFork(writer);
  EnterMovies();
  // They reserve room for more, and give it back at the latest when they are closed.
  const auto hasGivenItBack = [] {
    // Counts the blocks the disk has set aside, in units of 512 bytes, because the length of a
    // file does not show reserved room.
    struct stat info {};
    return stat((scratchFolder() / "shared.mov").c_str(), &info) == 0 && info.st_blocks * 512 < 65536;
  };
  EXPECT_TRUE(hasGivenItBack());
  const std::int16_t another = open(3 | appendsAtOnce);
  append(another, "and more");
  DKClose(another);
  EXPECT_TRUE(hasGivenItBack()) << "where nothing waits in memory";
}

// What finds no room on the disk waits in memory until there is some.
TEST_F(SharedForks, KeepWhatTheDiskRefuses) {
  const std::int16_t writer = open(3);
  append(writer, "first");
  EXPECT_EQ(inNewProcess([&] {
              // Leaves room for the 48 bytes before the data but for none of the text, so the
              // first flush fails and the second, without a limit, succeeds.
              limitRoom(48);
              std::string answers = std::to_string(DKFlush(writer));
              limitRoom(-1);
              answers += ' ' + read(writer, 48, 5) + ' ' + std::to_string(DKFlush(writer));
              return answers + ' ' + read(writer, 48, 5);
            }),
            std::to_string(dskFulErr) + " first 0 first");
  DKClose(writer);
}

// A file that another program puts in the place of one that is open here is a file of its own.
TEST_F(SharedForks, KnowFilesThatWereReplaced) {
  const std::int16_t old = open(3);
  append(old, "old");
  FSSpec beside;
  FSRef a, b, found;
  const std::string path = (scratchFolder() / "shared.mov").string();
  NativePathNameToFSSpec((path + ".new").c_str(), &beside);
  ASSERT_EQ(FSpCreate(&beside, 'test', 'MooV', 0), noErr);
  ASSERT_EQ(FSpMakeFSRef(&spec_, &a), noErr);
  EXPECT_EQ(PiltFSRefFromOpenFile(old, &found), noErr);
  std::filesystem::rename(path, path + ".old");
  EXPECT_EQ(PiltFSRefFromOpenFile(old, &found), noErr) << "a file that was renamed";
  ASSERT_EQ(FSPathMakeRef((path + ".old").c_str(), &b, nullptr), noErr);
  EXPECT_EQ(FSCompareFSRefs(&found, &b), noErr);

  std::filesystem::rename(path + ".new", path);
  // The name is the same but leads to another file now, so it has to get a new number and a size
  // of 0, not the old fork with its text.
  const std::int16_t another = open(3);
  EXPECT_NE(another, old);
  EXPECT_EQ(sizeOf(another), 0);
  std::filesystem::remove(path + ".old");
  EXPECT_EQ(PiltFSRefFromOpenFile(old, &found), fnfErr);
  // The last name of the old file is gone, so no reference to it can be made, but an open file can
  // be read until it is closed.
  EXPECT_EQ(read(old, 48, 3), "old");
  DKClose(another);
  DKClose(old);
}
