/*
 * Creates movie files in a scratch folder, saves movies into them and checks what the file then
 * holds, either atom by atom or by loading the movie again. The fixture starts the movie toolbox,
 * names one file for the tests to work on and deletes it afterwards. A typical test creates the
 * file, adds the movie, updates it after a change of size, reads it back, then disposes of the
 * movie and closes the fork. Movies are given exact byte counts, so places in the file can be
 * worked out by hand. Other tests let memory run short or put links, pipes and foreign files in
 * the way.
 */
#include "kinemo/movie_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

#include "host/components.h"
#include "host/resources.h"
#include "host/testing/memory.h"
#include "kinemo/data_handlers.h"
#include "moviefile/files/storage.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/host_folder.h"

namespace {

// gtest builds a new fixture for each test, so the toolbox is entered and left around every one of
// them, and the file of one test is deleted before the next begins.
class MovieFiles : public testing::Test {
 protected:
  // The file is only named here, not made. Tests that need it create it themselves, because the
  // way of creating it is often what they check.
  MovieFiles() {
    EnterMovies();
    const std::string path = (scratchFolder() / "saved.mov").string();
    NativePathNameToFSSpec(path.c_str(), &file_);
  }
  // The result of the deletion is not looked at, since some tests never make the file or have
  // deleted it already. It comes before ExitMovies because it is itself a call to the toolbox.
  ~MovieFiles() override {
    DeleteMovieFile(&file_);
    ExitMovies();
  }

  // A new file without resources, open for writing, and its movie.
  std::int16_t create(Movie* movie) {
    // The caller owns both results and has to dispose of the movie and close the fork. Because the
    // current file is deleted first, a test can call this again in a loop and start from an empty
    // file. The check is an EXPECT, as gtest's ASSERT cannot be used in a function that returns a
    // value.
    std::int16_t fork = 0;
    EXPECT_EQ(CreateMovieFile(&file_, 'test', 0,
                              createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &fork, movie),
              noErr);
    return fork;
  }
  // The file's atoms with their sizes.
  static std::string atomsOf(std::int16_t fork) {
    // Walks from atom to atom by adding each size to the place, and stops at the first place where
    // getAtom finds none. Bytes behind that place do not show up in the text, so a test that cares
    // about them has to look at sizes too.
    ForkStorage storage(fork);
    std::string text;
    FileAtom atom;
    for (std::int64_t place = 0; getAtom(storage, place, &atom) == noErr; place += atom.size) {
      // The type is taken apart from its highest byte down, so 'moov' comes out in reading order.
      // The "+" marks an atom that is still open, as the media data is while samples are being
      // appended.
      for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(atom.type >> shift);
      text += std::to_string(atom.size) + (atom.isOpen ? "+ " : " ");
    }
    return text;
  }
  static void append(std::int16_t fork, const std::string& bytes) {
    // The call takes the count by address, so it needs a variable of its own. Only the bare bytes
    // are passed: five of them in an otherwise finished file show up as "wide8 mdat13+", which is
    // 8 bytes of atom header and the 5 bytes.
    auto size = static_cast<Size>(bytes.size());
    EXPECT_EQ(DKAppend64(fork, &size, bytes.data(), nullptr), noErr);
  }
  // Lets the movie atom have so many bytes: 116 and more.
  static void setSize(Movie movie, std::int32_t size) {
    // A movie with nothing but its header takes 116 bytes, and the user data around the letters
    // another 20. For a size of 200 that leaves 64 letters. The item always has index 1, so a
    // later call replaces the text instead of adding a second one.
    const std::string rest(static_cast<std::size_t>(size - 116 - 20), 'x');
    SetUserDataItem(GetMovieUserData(movie), rest.data(), static_cast<std::int32_t>(rest.size()), 'test', 1);
  }

  FSSpec file_;
};

}  // namespace

TEST_F(MovieFiles, HaveTheMovieBehindItsData) {
  Movie movie = nullptr;
  const std::int16_t fork = create(&movie);
  EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
  EXPECT_EQ(atomsOf(fork), "ftyp32 moov116 ");
  append(fork, "media");
  EXPECT_EQ(atomsOf(fork), "ftyp32 moov116 wide8 mdat13+ ");
  setSize(movie, 200);
  EXPECT_TRUE(HasMovieChanged(movie));
  EXPECT_EQ(UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr), noErr);
  EXPECT_FALSE(HasMovieChanged(movie));
  // The data ends at 32 + 116 + 8 + 13 = 169. The old place has 116 bytes, too few for 200, so the
  // movie goes behind the data and its old place becomes free. The media data is closed by the
  // same update.
  EXPECT_EQ(atomsOf(fork), "ftyp32 free116 wide8 mdat13 moov200 free300 ") << "with room to grow";
  // What fits takes a free place: exactly, or with a free atom behind it.
  setSize(movie, 195);
  EXPECT_EQ(UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr), noErr);
  // The copy at 169 is not overwritten. The new one goes into the free 300 bytes at 369 and leaves
  // 300 - 195 = 105 of them; the 200 bytes of the earlier copy become free.
  EXPECT_EQ(atomsOf(fork), "ftyp32 free116 wide8 mdat13 free200 moov195 free105 ");
  setSize(movie, 150);
  EXPECT_EQ(UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr), noErr);
  // This time the free 200 bytes at 169 take the movie and 50 remain. The file still ends at 669,
  // as it did after the first update.
  EXPECT_EQ(atomsOf(fork), "ftyp32 free116 wide8 mdat13 moov150 free50 free195 free105 ");

  Movie again = nullptr;
  bool changed = true;
  EXPECT_EQ(NewMovieFromDataFork(&again, fork, 169, 0, &changed), noErr);
  ASSERT_NE(again, nullptr);
  EXPECT_EQ(CountUserDataType(GetMovieUserData(again), 'test'), 1);
  DisposeMovie(again);
  EXPECT_EQ(FSSetForkPosition(fork, fromStart, 169), noErr);
  EXPECT_EQ(NewMovieFromDataFork(&again, fork, -1, 0, &changed), noErr) << "at the present position";
  DisposeMovie(again);
  // At 0 lies the file type atom and not a movie. The call also has to set the result to null,
  // because the variable still holds the movie that was just disposed of.
  EXPECT_EQ(NewMovieFromDataFork(&again, fork, 0, 0, &changed), noMovieFound);
  EXPECT_EQ(again, nullptr);
  // The last argument limits the bytes that may be written. The movie needs 150, so 149 is one too
  // few. Other tests pass 0, which sets no limit.
  EXPECT_EQ(PutMovieIntoDataFork(movie, fork, 169, 149), dskFulErr);
  EXPECT_EQ(PutMovieIntoDataFork(movie, fork, 169, 150), noErr) << "it fits exactly";
  DisposeMovie(movie);
  EXPECT_EQ(CloseMovieFile(fork), noErr);
}

// Each size is too large for any single place that was left before.
TEST_F(MovieFiles, GrowWithoutLeavingGapsBehind) {
  // The second round appends media before each update, so the movie no longer lies at the end of
  // the file and cannot simply grow there. That is why its limit is more generous.
  for (const bool isRecordedOn : {false, true}) {
    Movie movie = nullptr;
    const std::int16_t fork = create(&movie);
    EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
    std::int64_t size = 0;
    for (int i = 1; i <= 50; ++i) {
      if (isRecordedOn) append(fork, "media");
      setSize(movie, 200 + 100 * i);
      EXPECT_EQ(UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr), noErr);
      EXPECT_EQ(FSGetForkSize(fork, &size), noErr);
      // The file may grow with the size of the movie but not with the number of saves. In the last
      // round the movie has 5200 bytes, which allows 10600 bytes without new media and 26200 with
      // it.
      EXPECT_LE(size, (isRecordedOn ? 5 : 2) * (200 + 100 * i) + 200) << atomsOf(fork);
    }
    Movie again = nullptr;
    EXPECT_EQ(NewMovieFromFile(&again, fork, nullptr, nullptr, 0, nullptr), noErr);
    DisposeMovie(again);
    DisposeMovie(movie);
    CloseMovieFile(fork);
  }
}

// What finds no room in the buffer is written out, and sizes that are known later are put into the file.
TEST_F(MovieFiles, AreWrittenWhenMemoryIsShort) {
  Movie movie = nullptr;
  const std::int16_t fork = create(&movie);
  const std::string text(3000, 'x');
  // Forty tracks with 3000 letters each make a movie of more than 120000 bytes. The movie is
  // written at 100, a place with no atoms before it, since it is read back from that very place.
  constexpr std::int32_t count = 40, place = 100;
  for (std::int32_t i = 0; i < count; ++i) {
    Track track = NewMovieTrack(movie, 0, 0, 0);
    NewTrackMedia(track, 'vide', 600, nullptr, 0);
    SetUserDataItem(GetTrackUserData(track), text.data(), static_cast<std::int32_t>(text.size()), 'test', 1);
  }
  bool happened = true;
  int written = 0;
  // Each round lets a later request for memory fail, until a round ends without any failure. That
  // last round is still checked, because the condition is tested only after the body.
  for (int n = 1; happened; ++n) {
    OSErr error = noErr;
    {
      // The failure lasts only for this block. Reading the movie back happens outside it, so an
      // error there means that the bytes in the file are wrong.
      const MemoryFailure failure(n);
      error = PutMovieIntoDataFork(movie, fork, place, 0);
      happened = failure.happened();
    }
    // An error is a fair answer to missing memory. What must not happen is success with a damaged
    // movie, so only the rounds without an error are read back.
    if (error != noErr) continue;
    ++written;
    Movie again = nullptr;
    EXPECT_EQ(NewMovieFromDataFork(&again, fork, place, newMovieDontResolveDataRefs, nullptr), noErr) << n;
    ASSERT_EQ(GetMovieTrackCount(again), count) << n;
    for (std::int32_t i = 1; i <= count; ++i) {
      EXPECT_EQ(CountUserDataType(GetTrackUserData(GetMovieIndTrack(again, i)), 'test'), 1) << n;
    }
    DisposeMovie(again);
  }
  // No more than one round is without a failure, so more than two successes prove that the writer
  // coped with missing memory at least twice.
  EXPECT_GT(written, 2);
  DisposeMovie(movie);
  CloseMovieFile(fork);
}

// What the first attempt had worked out before it failed is not taken for all that there is.
TEST_F(MovieFiles, AreWholeWhenThereIsMemoryAgain) {
  constexpr std::int32_t count = 50, place = 100;
  SampleDescription description{};
  description.size = sizeof description;
  description.format = 'none';
  OwnedHandle handle;
  ASSERT_EQ(PtrToHand(&description, handle.out(), sizeof description), noErr);
  bool happened = true;
  for (int n = 1; happened; ++n) {
    // Every round needs a new movie. With the old one, the sample tables worked out in an earlier
    // round could hide what a failure leaves behind.
    Movie movie = nullptr;
    const std::int16_t fork = create(&movie);
    const Track track = NewMovieTrack(movie, 0, 0, 0);
    const Media media = NewTrackMedia(track, 'vide', 600, nullptr, 0);
    for (std::int32_t i = 0; i < count; ++i) {  // none of them lies beside the next
      // Each sample has 5 bytes and they lie at 500, 490 and so on down to 10, so no two can be
      // joined into one run. The flags alternate as well, which keeps neighbours from being alike.
      ASSERT_EQ(AddMediaSampleReference(media, 10 * (count - i), 5, 10,
                                        reinterpret_cast<SampleDescriptionHandle>(Handle{handle}), 1,
                                        static_cast<std::int16_t>(i % 2), nullptr),
                noErr);
    }
    {
      const MemoryFailure failure(n);
      // The result is ignored on purpose, as this attempt may fail or not. The same movie is then
      // written again with enough memory, and that must succeed.
      PutMovieIntoDataFork(movie, fork, place, 0);
      happened = failure.happened();
    }
    ASSERT_EQ(PutMovieIntoDataFork(movie, fork, place, 0), noErr);
    Movie again = nullptr;
    ASSERT_EQ(NewMovieFromDataFork(&again, fork, place, newMovieDontResolveDataRefs, nullptr), noErr) << n;
    const Media stored = GetTrackMedia(GetMovieIndTrack(again, 1));
    std::int64_t size = 0;
    // The 50 samples last 10 units each, so the range from 0 to 500 covers the whole media. It has
    // to hold 50 * 5 = 250 bytes.
    EXPECT_EQ(GetMediaDataSize64(stored, 0, 10 * count, &size), noErr);
    ASSERT_EQ(size, 5 * count) << n;
    ASSERT_EQ(GetMediaSampleCount(stored), count) << n;
    DisposeMovie(again);
    DisposeMovie(movie);
    CloseMovieFile(fork);
  }
}

TEST_F(MovieFiles, BeginWithTheDataThatWasWrittenFirst) {
  Movie movie = nullptr;
  const std::int16_t fork = create(&movie);
  append(fork, std::string(1000, 'm'));
  // With no movie yet, the file starts with an atom of 32 bytes that keeps room for the file type.
  // Adding the movie turns it into "ftyp32", and the data behind it does not move.
  EXPECT_EQ(atomsOf(fork), "mdat32 wide8 mdat1008+ ");
  EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
  EXPECT_EQ(atomsOf(fork), "ftyp32 wide8 mdat1008 moov116 ");
  OwnedHandle type;
  EXPECT_EQ(KMGetMovieFileTypePublicHandle(movie, type.out()), noErr);
  EXPECT_EQ(contentsOf(type).substr(4, 8), "ftypkm  ");
  // What is no atom is left alone.
  const std::int64_t end = 1164;
  EXPECT_EQ(DKWrite64(fork, 3, "bad", end, nullptr), noErr);
  Movie other = NewMovie(0);
  EXPECT_EQ(AddMovieResource(other, fork, nullptr, nullptr), eofErr);
  EXPECT_EQ(UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr), noErr) << "it has the same size";
  for (Movie each : {movie, other}) DisposeMovie(each);
  CloseMovieFile(fork);
}

TEST_F(MovieFiles, CanHaveMoviesAsResources) {
  std::int16_t file = 0;
  Movie movie = nullptr;
  ASSERT_EQ(CreateMovieFile(&file_, 'test', 0, 0, &file, &movie), noErr);
  std::int16_t ids[] = {0, 0};
  // An id of 0 asks for a free number, which is handed back through the pointer. Once it is set,
  // the id names the resource to be written.
  for (std::int16_t& id : ids) EXPECT_EQ(AddMovieResource(movie, file, &id, nullptr), noErr);
  EXPECT_EQ(ids[0], 128);
  EXPECT_EQ(ids[1], 129);
  EXPECT_EQ(AddMovieResource(movie, file, &ids[1], nullptr), noErr) << "in its own place";
  Movie other = NewMovie(0);
  // The number 128 belongs to a resource of the first movie, so another movie may not take it.
  EXPECT_EQ(AddMovieResource(other, file, &ids[0], nullptr), dupFNErr);
  DisposeMovie(other);
  {
    const CurrentResourceFile current(file);
    // There are two resources and no third, so adding the movie again under 129 has replaced its
    // own.
    EXPECT_EQ(Get1IndResource('moov', 3), nullptr);
  }
  setSize(movie, 300);
  EXPECT_EQ(UpdateMovieResource(movie, file, 129, nullptr), noErr);
  EXPECT_EQ(UpdateMovieResource(movie, file, 130, nullptr), resNotFound);
  EXPECT_EQ(RemoveMovieResource(file, 128), noErr);
  EXPECT_EQ(CloseMovieFile(file), noErr);

  // Permission 1 opens the file for reading only, and the update has to be refused.
  ASSERT_EQ(OpenMovieFile(&file_, &file, 1), noErr);
  EXPECT_EQ(UpdateMovieResource(movie, file, 129, nullptr), permErr);
  DisposeMovie(movie);
  {
    const CurrentResourceFile current(file);
    EXPECT_EQ(Get1Resource('moov', 128), nullptr);
    const Handle stored = Get1Resource('moov', 129);
    ASSERT_NE(stored, nullptr);
    Movie again = nullptr;
    EXPECT_EQ(NewMovieFromHandle(&again, stored, 0, nullptr), noErr);
    OwnedHandle dataRef;
    OSType type = 0;
    EXPECT_EQ(GetMovieDefaultDataRef(again, dataRef.out(), &type), noErr);
    EXPECT_EQ(type, OSType{'alis'}) << "the data may lie in the same file";
    DisposeMovie(again);
  }
  EXPECT_EQ(CloseMovieFile(file), noErr);
}

// Wherever it was put when it was saved, no older one comes to light.
TEST_F(MovieFiles, AreGoneWhenTheyAreRemoved) {
  std::int16_t file = 0, id = 0;
  Movie movie = nullptr, again = nullptr;
  ASSERT_EQ(CreateMovieFile(&file_, 'test', 0, createMovieFileDeleteCurFile, &file, &movie), noErr);
  EXPECT_EQ(AddMovieResource(movie, file, &id, nullptr), noErr);
  // The movie grows twice and then shrinks three times, so its saves need different amounts of
  // room and may end up in different places.
  for (const std::int32_t size : {300, 500, 250, 180, 150}) {
    setSize(movie, size);
    EXPECT_EQ(UpdateMovieResource(movie, file, id, nullptr), noErr);
  }
  EXPECT_EQ(RemoveMovieResource(file, id), noErr);
  // Without this the search would ask for the number just removed, and an older copy under another
  // one would go unnoticed.
  id = 0;
  EXPECT_EQ(NewMovieFromFile(&again, file, &id, nullptr, 0, nullptr), noMovieFound);
  DisposeMovie(movie);
  EXPECT_EQ(CloseMovieFile(file), noErr);
}

// A storage is reached through a data handler; here it is the file's.
TEST_F(MovieFiles, AreStoragesToo) {
  OwnedHandle alias;
  ASSERT_EQ(KMNewAlias(&file_, alias.out(), true), noErr);
  ComponentInstance handler = nullptr;
  Movie movie = nullptr;
  ASSERT_EQ(CreateMovieStorage(alias, 'alis', 'test', 0, 0, &handler, &movie), noErr);
  EXPECT_EQ(AddMovieToStorage(movie, handler), noErr);
  setSize(movie, 250);
  EXPECT_EQ(UpdateMovieInStorage(movie, handler), noErr);
  DisposeMovie(movie);
  // The first movie lay at 32 with 116 bytes. The larger one did not fit there and begins right
  // behind it, at 148.
  EXPECT_EQ(NewMovieFromStorageOffset(&movie, handler, 148, 0, nullptr), noErr);
  EXPECT_NE(movie, nullptr);
  DisposeMovie(movie);
  // This place lies inside the 250 bytes of the movie, 4 before their end, so no atom begins here.
  EXPECT_EQ(NewMovieFromStorageOffset(&movie, handler, 394, 0, nullptr), eofErr);
  EXPECT_EQ(CloseMovieStorage(handler), noErr);
  EXPECT_EQ(DeleteMovieStorage(alias, 'alis'), noErr);
  OwnedInstance missing;
  // Opening a handler succeeds although the file has been deleted. Only the attempt to read a
  // movie reports that it is missing.
  ASSERT_EQ(
      OpenADataHandler(alias, 'alis', nullptr, 0, nullptr, dataRefCanRead | dataRefCanWrite, missing.out()),
      noErr);
  EXPECT_EQ(NewMovieFromStorage(&movie, 0, missing), fnfErr);
}

// Also of one on another disk. A link that leads nowhere is replaced itself.
TEST_F(MovieFiles, TakeThePlaceOfTheFilmBehindALink) {
  namespace fs = std::filesystem;
  constexpr std::uint32_t flags = createMovieFileDeleteCurFile | createMovieFileDontCreateResFile |
                                  createMovieFileDontOpenFile | createMovieFileDontCreateMovie;
  enum { file, storage, flattening, ways };
  const fs::path link = scratchFolder() / "saved.mov",
                 disk = fs::is_directory("/dev/shm") ? "/dev/shm" : scratchFolder(),
                 folder = disk / ("films" + std::to_string(getpid())), film = folder / "film.mov";
  fs::create_directory(folder);
  Movie movie = NewMovie(0);
  OwnedHandle alias;
  for (const bool isThere : {true, false}) {
    for (int way = 0; way < ways; ++way) {
      SCOPED_TRACE(std::to_string(way) + (isThere ? "" : " leads nowhere"));
      // Removing a link does not touch what it points to, so link and film have to be removed
      // separately before each way is tried.
      fs::remove(link);
      fs::remove(film);
      if (isThere) std::ofstream(film) << "an old film";
      fs::create_symlink(film, link);
      ASSERT_EQ(KMNewAlias(&file_, alias.out(), true), noErr);
      if (way == file) {
        EXPECT_EQ(CreateMovieFile(&file_, 'test', 0, flags, nullptr, nullptr), noErr);
      } else if (way == storage) {
        EXPECT_EQ(CreateMovieStorage(alias, 'alis', 'test', 0, flags, nullptr, nullptr), noErr);
      } else {
        // Flattening returns a movie and no error code, so the error has to be fetched afterwards.
        DisposeMovie(FlattenMovieData(movie, flattenAddMovieToDataFork, &file_, 'test', 0, flags));
        EXPECT_EQ(GetMoviesError(), noErr);
      }
      // If the film exists, the link stays and the film is replaced. If not, a file takes the
      // place of the link and nothing is made where it pointed. The old text has 11 bytes, so
      // another size shows that it is gone.
      EXPECT_EQ(fs::is_symlink(link), isThere);
      EXPECT_NE(fs::file_size(link), 11u);
      EXPECT_EQ(fs::exists(film), isThere);
    }
  }
  DisposeMovie(movie);
  // The folder may lie outside the scratch folder, so it is removed here.
  fs::remove_all(folder);
}

TEST_F(MovieFiles, TakeThePlaceOfNoPipe) {
  const std::filesystem::path path = scratchFolder() / "saved.mov";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  std::int16_t fork = 0;
  // Opening a pipe can wait for somebody at its other end, so both ways of making a file have to
  // refuse it before they get that far.
  EXPECT_EQ(CreateMovieFile(&file_, 'test', 0, createMovieFileDeleteCurFile, &fork, nullptr), paramErr);
  const Movie movie = NewMovie(0);
  EXPECT_EQ(
      FlattenMovieData(movie, flattenAddMovieToDataFork, &file_, 'test', 0, createMovieFileDeleteCurFile),
      nullptr);
  EXPECT_EQ(GetMoviesError(), paramErr);
  EXPECT_TRUE(std::filesystem::is_fifo(path));
  DisposeMovie(movie);
}

TEST_F(MovieFiles, SayWhereTheirMoviesBelong) {
  Movie movie = NewMovie(0);
  OwnedHandle found;
  // Both start as 1, so the zeros below must have been written by the call.
  OSType type = 1;
  std::uint32_t flags = 1;
  EXPECT_EQ(GetMovieAnchorDataRef(movie, found.out(), &type, &flags), noErr);
  EXPECT_EQ(Handle{found}, nullptr);
  EXPECT_EQ(type + flags, 0u);
  // The handles differ in size, which tells them apart later: a size of 1 means the default
  // reference was found. A flag of 1 says that it stands in for a missing anchor, and with an
  // anchor of its own the movie reports 0.
  const OwnedHandle one(QRMemNewHandle(1)), two(QRMemNewHandle(2));
  EXPECT_EQ(SetMovieDefaultDataRef(movie, nullptr, 'test'), paramErr);
  EXPECT_EQ(SetMovieDefaultDataRef(movie, one, 'one '), noErr);
  EXPECT_EQ(GetMovieAnchorDataRef(movie, found.out(), &type, &flags), noErr);
  EXPECT_EQ(QRMemGetHandleSize(found), 1);
  EXPECT_EQ(flags, 1u);
  EXPECT_EQ(SetMovieAnchorDataRef(movie, two, 'two '), noErr);
  EXPECT_EQ(GetMovieAnchorDataRef(movie, found.out(), &type, &flags), noErr);
  EXPECT_EQ(type, OSType{'two '});
  EXPECT_EQ(flags, 0u);
  DisposeMovie(movie);
}

// The folder and a name, or an alias, name files that do not exist yet.
TEST_F(MovieFiles, AreMadeWhereverTheyShallBe) {
  FSSpec folder;
  FSRef folderRef, item;
  NativePathNameToFSSpec(scratchFolder().c_str(), &folder);
  ASSERT_EQ(FSpMakeFSRef(&folder, &folderRef), noErr);
  const std::u16string name = u"saved.mov";
  OwnedHandle alias;
  ASSERT_EQ(KMNewAlias(&file_, alias.out(), true), noErr);
  for (bool byAlias : {false, true}) {
    // The second round, without the flag for deleting, finds the file that the first one left and
    // must succeed as well.
    for (std::uint32_t flags : {createMovieFileDeleteCurFile, 0u}) {
      SCOPED_TRACE(byAlias);
      std::int16_t fork = 0;
      Movie movie = nullptr;
      ASSERT_EQ(byAlias ? PrivateCreateMovieAlias(alias, 'test', flags, &fork, &movie)
                        : CreateMovieFileUnicode(&folderRef, name.size(), name.data(), 'test', 0, flags,
                                                 &fork, &movie),
                noErr);
      OSType type = 0;
      EXPECT_EQ(GetMovieDefaultDataRef(movie, nullptr, &type), noErr);
      EXPECT_EQ(type, OSType{'alis'});
      EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
      DisposeMovie(movie);
      EXPECT_EQ(CloseMovieFile(fork), noErr);

      // An FSRef can only name a file that exists, so it is made after the movie was saved. It is
      // used once more after the loop to delete the file, so that the rounds with the alias start
      // without one.
      ASSERT_EQ(FSpMakeFSRef(&file_, &item), noErr);
      ASSERT_EQ(OpenMovieFileUnicode(&item, &fork, 1), noErr);
      EXPECT_EQ(NewMovieFromFile(&movie, fork, nullptr, nullptr, 0, nullptr), noErr);
      EXPECT_NE(movie, nullptr);
      DisposeMovie(movie);
      EXPECT_EQ(CloseMovieFile(fork), noErr);
    }
    EXPECT_EQ(DeleteMovieFileUnicode(&item), noErr);
  }
}

// Another program saves its file under the name of one that is open here. Neither movie is lost.
TEST_F(MovieFiles, AreNotSavedOverThoseOfOthers) {
  Movie movie = nullptr;
  const std::int16_t fork = create(&movie);
  OwnedHandle alias;
  OSType type = 0;
  EXPECT_EQ(GetMovieDefaultDataRef(movie, alias.out(), &type), noErr);
  Media media = NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'vide', 600, alias, type);
  EXPECT_EQ(BeginMediaEdits(media), noErr);
  EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);

  const std::filesystem::path path = scratchFolder() / "saved.mov";
  // The copy has the same bytes but is a different file. After the renaming, the path leads to the
  // copy, while the open fork still belongs to the first file, which no longer has a name.
  std::filesystem::copy(path, scratchFolder() / "other");
  std::filesystem::rename(scratchFolder() / "other", path);
  setSize(movie, 900);
  EXPECT_EQ(UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr), fnfErr) << "the file is gone";
  std::int16_t other = 0;
  ASSERT_EQ(OpenMovieFile(&file_, &other, 3), noErr);
  const std::string before = atomsOf(other);
  EXPECT_EQ(UpdateMovieResource(movie, other, movieInDataForkResID, nullptr), fnfErr)
      << "its data is elsewhere";
  // The refusal has to come before anything is written, so the other file keeps all of its atoms.
  EXPECT_EQ(atomsOf(other), before);
  Movie its = nullptr;
  EXPECT_EQ(NewMovieFromFile(&its, other, nullptr, nullptr, 0, nullptr), noErr);
  // A movie that was read from the file under this name does belong there and can be saved, even
  // when it needs more room.
  setSize(its, 1200);
  EXPECT_EQ(UpdateMovieResource(its, other, movieInDataForkResID, nullptr), noErr);
  for (Movie each : {movie, its}) DisposeMovie(each);
  for (std::int16_t each : {fork, other}) EXPECT_EQ(CloseMovieFile(each), noErr);
}

// Bytes behind the last atom may be samples of a movie that nobody could save any more.
TEST_F(MovieFiles, KeepWhatLiesBehindTheMovie) {
  Movie movie = nullptr;
  const std::int16_t fork = create(&movie);
  EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
  const std::int64_t end = 148;
  // The place is 32 + 116, right behind the movie. The 13 bytes are the 12 characters and the zero
  // that ends the literal. Read as the size of an atom, the first four would reach far beyond the
  // end of the file.
  EXPECT_EQ(DKWrite64(fork, 13, "\xFF\xFF samples\xFF\xFF", end, nullptr), noErr);
  Movie other = NewMovie(0);
  EXPECT_EQ(AddMovieResource(other, fork, nullptr, nullptr), eofErr) << "the movie before stays";
  DisposeMovie(other);
  setSize(movie, 200);
  EXPECT_EQ(UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr), noErr);
  // The old movie's 116 bytes and the 13 behind it become one atom of media data with 129 bytes.
  // The new movie follows it, and nothing is overwritten.
  EXPECT_EQ(atomsOf(fork), "ftyp32 mdat129 moov200 ");
  DisposeMovie(movie);
  EXPECT_EQ(CloseMovieFile(fork), noErr);
}
