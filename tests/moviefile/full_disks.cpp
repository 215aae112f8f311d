// What was recorded until the disk was full is saved by the next call.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>

#include "tests/moviefile/saved_film.h"
#include "tests/support/failing_disk.h"

// Records into movie files whose room is bounded, and checks that saving still succeeds afterwards
// and that the file holds what the movie in memory tells. Each case runs in a process of its own,
// where the file is created, the bound is set, samples are recorded until an error comes, and the
// movie is saved, closed and read again, in that order. The second test counts operations on the
// disk over a hundred edits.
TEST(FullDisks, HaveAllThatWasRecorded) {
  const struct {
    const char* name;
    std::size_t sampleSize,
        noteSize;  // the note makes a long movie, which is there already and is recorded on
    std::uint32_t flags = withoutResources;
    std::int16_t id = movieInDataForkResID;
    unsigned lacks = 0;
    bool limitsFiles = false;  // as a user can, and as disks do that take none beyond 4 GB
  } cases[] = {
      {"small samples", 30, 0},
      {"large samples", 300'000, 0},
      {"a long movie", 10'000, 500'000},
      {"resources", 10'000, 500'000, 0, 128},
      {"a disk that reserves nothing", 3'000, 0, withoutResources, movieInDataForkResID, cannotReserve},
      {"a file that may not be longer", 3'000, 0, withoutResources, movieInDataForkResID, 0, true},
      {"a long movie that may not be longer", 10'000, 500'000, withoutResources, movieInDataForkResID,
       cannotReserve, true}};
  for (const auto& one : cases) {
    const auto recordUntilFull = [&] {
      EnterMovies();
      const FSSpec file = fileNamed("recorded.mov");
      std::int16_t fork = 0, id = one.id;
      Movie movie = nullptr;
      OSErr error =
          CreateMovieFile(&file, 'test', 0, one.flags | createMovieFileDeleteCurFile, &fork, &movie);
      if (error == noErr && one.noteSize > 0) {
        setNote(movie, 'a', one.noteSize);
        error = record(movie, "first");
        if (error == noErr) error = AddMovieResource(movie, fork, &id, nullptr);
      }
      limitDisk(one.lacks);
      // A note of 500'000 gives 2'700'000 bytes, and no note 1'200'000. The cast comes first so
      // that the product is reckoned in 64 bits.
      const std::int64_t room = 3 * static_cast<std::int64_t>(one.noteSize) + 1'200'000;
      const rlimit length{static_cast<rlim_t>(room), RLIM_INFINITY};
      // This limit holds for every file that the process writes from now on, so it must not be set
      // in the process that runs the tests.
      one.limitsFiles ? void(setrlimit(RLIMIT_FSIZE, &length)) : limitRoom(room);
      // Only an error ends this loop. After z the letters begin again with a, so neighbouring
      // samples never have the same content.
      for (char letter = 'a'; error == noErr; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1))
        error = record(movie, std::string(one.sampleSize, letter));
      // With a note the movie was added above and its id is known, so it is replaced. Otherwise it
      // is saved here for the first time.
      const OSErr saved = one.noteSize > 0 ? UpdateMovieResource(movie, fork, id, nullptr)
                                           : AddMovieResource(movie, fork, &id, nullptr);
      // This has to be asked before the movie is disposed of, while the file is read only after it
      // is closed.
      const std::string recorded = toldBy(movie);
      DisposeMovie(movie);
      CloseMovieFile(fork);
      return std::to_string(error) + ' ' + std::to_string(saved) + ' ' +
             (seenIn("recorded.mov") == recorded ? "all is there" : "something is lost");
    };
    EXPECT_EQ(inNewProcess(recordUntilFull), std::to_string(dskFulErr) + " 0 all is there") << one.name;
  }
}

// Such a file is opened and closed for each edit, and the room that saving needs grows with the film.
TEST(FullDisks, AreNotForeseenAnewWithEachEdit) {
  const auto changeRoom = [] {
    EnterMovies();
    const FSSpec file = fileNamed("edited.mov");
    std::int16_t fork = 0;
    Movie movie = nullptr;
    OSErr error = CreateMovieFile(&file, 'test', 0, createMovieFileDeleteCurFile, &fork, &movie);
    if (error == noErr) error = record(movie, "first");
    failDiskAt(DiskFailure::refuses, 0);
    constexpr int edits = 100;
    for (int i = 0; error == noErr && i < edits; ++i) error = record(movie, "more");
    const std::string& done = diskOperations();
    // Up to 149 such entries for 100 edits count as once. From 150 on the number itself is
    // returned, so that a failure shows it.
    const auto changes = std::count(done.begin(), done.end(), 'r');
    return std::to_string(error) +
           (changes < edits * 3 / 2 ? " once" : " " + std::to_string(changes) + " times");
  };
  EXPECT_EQ(inNewProcess(changeRoom), "0 once");
}
