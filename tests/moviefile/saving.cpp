// What is saved is never lost, whatever happens to the disk or the program meanwhile.
#include "tests/support/saving.h"

#include <unistd.h>

#include <fstream>
#include <functional>
#include <random>
#include <sstream>
#include <thread>
#include <utility>
#include <vector>

#include "host/aliases.h"
#include "host/contents_lock.h"
#include "host/testing/memory.h"
#include "kinemo/clipboard.h"
#include "kinemo/movie_files.h"
#include "kinemo/opening.h"
#include "tests/moviefile/saved_film.h"
#include "tests/support/failing_disk.h"

namespace fs = std::filesystem;

namespace {

// How he changes one and saves it again. `more`: a sample that he adds.
OSErr change(const char* name, std::size_t noteSize, const std::string& more = "") {
  // Opens for writing before it reads the movie, so the fork is held from the first look to the
  // save. NewMovieFromFile replaces the 0 in `id` by the number of the movie it found, and
  // UpdateMovieResource writes to that one.
  EnterMovies();
  const FSSpec file = fileNamed(name);
  std::int16_t fork = 0, id = 0;
  Movie movie = nullptr;
  OSErr error = OpenMovieFile(&file, &fork, 3);
  if (error == noErr) error = NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr);
  // The sample is left out when the film already ends with it, so the same change can be run again
  // on a film that has it. A film told as "a600 first" becomes "b700 first second" for a size of
  // 700 and "second"; a second run gives the same.
  if (error == noErr && !more.empty() && !toldBy(movie).ends_with(more)) error = record(movie, more);
  if (movie) setNote(movie, 'b', noteSize);
  if (error == noErr) error = UpdateMovieResource(movie, fork, id, nullptr);
  const OSErr closed = CloseMovieFile(fork);
  if (movie) DisposeMovie(movie);
  return error == noErr ? closed : error;
}

// The same through data handlers, for a film that is recorded on after it was saved.
OSErr recordOn(const char* name) {
  EnterMovies();
  const FSSpec file = fileNamed(name);
  OwnedHandle alias;
  ComponentInstance storage = nullptr;
  Movie movie = nullptr;
  // Opens the movie by an alias and the storage beside it, so the movie is read before there is a
  // right to write. Two rounds follow through one storage: the second update meets a file that the
  // first one has changed.
  OSErr error = KMNewAlias(&file, alias.out(), true);
  if (error == noErr) error = NewMovieFromDataRef(&movie, 0, nullptr, alias, 'alis');
  if (error == noErr) error = OpenMovieStorage(alias, 'alis', 9, &storage);
  for (const char* more : {"second", "third"}) {
    if (error == noErr && !toldBy(movie).ends_with(more)) error = record(movie, more);
    if (error == noErr) error = UpdateMovieInStorage(movie, storage);
  }
  const OSErr closed = storage ? CloseMovieStorage(storage) : noErr;
  if (movie) DisposeMovie(movie);
  return error == noErr ? closed : error;
}

// Leaves no file open for the caller, who only gets the movie and has to dispose of it. On failure
// it is null, and GetMoviesError can be asked why.
Movie openByAlias(const char* name) {
  const FSSpec file = fileNamed(name);
  OwnedHandle alias;
  Movie movie = nullptr;
  if (KMNewAlias(&file, alias.out(), true) == noErr) NewMovieFromDataRef(&movie, 0, nullptr, alias, 'alis');
  return movie;
}
// Opens the file for the moment of saving only. The movie stays the caller's, also on failure, so
// he can try again with it; several tests below depend on that.
OSErr update(Movie movie, const FSSpec& file, std::int16_t id) {
  std::int16_t fork = 0;
  OSErr error = OpenMovieFile(&file, &fork, 3);
  if (error != noErr) return error;
  error = UpdateMovieResource(movie, fork, id, nullptr);
  const OSErr closed = CloseMovieFile(fork);
  return error == noErr ? closed : error;
}
using SaveInStorage = OSErr (*)(Movie movie, ComponentInstance storage);
// The counterpart of `update` for storages. With AddMovieToStorage as the last argument it adds
// the movie instead of updating it, and opening and closing are the same.
OSErr updateStorage(Movie movie, const FSSpec& file, SaveInStorage save = UpdateMovieInStorage) {
  OwnedHandle alias;
  ComponentInstance storage = nullptr;
  OSErr error = KMNewAlias(&file, alias.out(), true);
  if (error == noErr) error = OpenMovieStorage(alias, 'alis', 9, &storage);
  if (error != noErr) return error;
  error = save(movie, storage);
  const OSErr closed = CloseMovieStorage(storage);
  return error == noErr ? closed : error;
}

// Asks for the right to write only when the film is open.
OSErr changeAndSave(const char* name, const std::string& more, std::int16_t id) {
  EnterMovies();
  // Unlike `change`, this leaves a gap between reading and saving in which another program can
  // save the film. The save then answers permErr, and the caller has to start again from here to
  // get the other's samples.
  Movie movie = openByAlias(name);
  if (!movie) return GetMoviesError();
  OSErr error = toldBy(movie).ends_with(more) ? OSErr{noErr} : record(movie, more);
  if (error == noErr) error = update(movie, fileNamed(name), id);
  DisposeMovie(movie);
  return error;
}

// Makes one file of the movie and its data.
OSErr flatten(const char* name, const char* to, bool intoResource = false) {
  EnterMovies();
  const FSSpec file = fileNamed(name), target = fileNamed(to);
  std::int16_t fork = 0;
  Movie movie = nullptr;
  OSErr error = OpenMovieFile(&file, &fork, 1);
  if (error == noErr) error = NewMovieFromFile(&movie, fork, nullptr, nullptr, 0, nullptr);
  // Closed before anything is written, since `to` may be the same film: FlatFileOverItself passes
  // one name twice.
  CloseMovieFile(fork);
  if (error != noErr) return error;
  // Marks the result. Whatever note the source had, a flattened film is told as "f500 ...", so a
  // look can tell it from the one that it replaced.
  setNote(movie, 'f', 500);
  Movie flat = nullptr;
  if (intoResource) {
    // This form puts the movie into a resource and returns none, so `flat` stays null. The other
    // form hands over a new movie that has to be disposed of once the error is read.
    FlattenMovie(movie, 0, &target, 'test', 0, createMovieFileDeleteCurFile, nullptr, nullptr);
  } else {
    flat =
        FlattenMovieData(movie, flattenAddMovieToDataFork, &target, 'test', 0, createMovieFileDeleteCurFile);
  }
  error = GetMoviesError();
  if (flat) DisposeMovie(flat);
  DisposeMovie(movie);
  return error;
}

// What is pasted comes from a film that is still being recorded.
OSErr pasteFromRecording(const char* name) {
  EnterMovies();
  const FSSpec clipFile = fileNamed("clip.mov");
  std::int16_t fork = 0;
  Movie clip = nullptr;
  // The clip's file gets data but no movie, as AddMovieResource is not called, and its fork stays
  // open to the end. The film thus takes a segment whose samples lie in a file that is unfinished.
  OSErr error =
      CreateMovieFile(&clipFile, 'test', 0, createMovieFileDeleteCurFile | withoutResources, &fork, &clip);
  if (error == noErr) error = record(clip, "clip");
  Movie movie = error == noErr ? openByAlias(name) : nullptr;
  // Asks first whether the clip is there, so a second run does not paste it twice. The 10 is the
  // duration that `record` gives to a sample, and the segment goes to the end.
  if (movie && !toldBy(movie).ends_with("clip"))
    error = InsertMovieSegment(clip, movie, 0, 10, GetMovieDuration(movie));
  if (movie && error == noErr) error = update(movie, fileNamed(name), movieInDataForkResID);
  // A film that could not be opened must not pass for a success, even when no other call had an
  // error.
  if (error == noErr && !movie) error = fnfErr;
  for (Movie each : {movie, clip}) {
    if (each) DisposeMovie(each);
  }
  CloseMovieFile(fork);
  return error;
}

// Reads the file past the toolbox, as it lies on the disk at this moment. A file that is not there
// gives an empty string.
std::string bytesOf(const char* name) {
  std::ostringstream bytes;
  bytes << std::ifstream(savingFolder() / name, std::ios::binary).rdbuf();
  return bytes.str();
}

// As films were saved that have their movie in the resource alone.
void forgetCopy(const char* name) { fs::resize_file(savingFolder() / name, bytesOf(name).rfind("moov") - 4); }

// Other programs refuse a film with fragments that its movie knows nothing of.
void appendFragment(const char* name) {
  // Two atoms: 16 bytes of "moof" and 12 of "mdat" with "data" in it, 28 together. The length has
  // to be given because the string begins with a zero.
  std::ofstream(savingFolder() / name, std::ios::binary | std::ios::app)
      << std::string("\0\0\0\x10moof\0\0\0\0\0\0\0\0\0\0\0\x0Cmdatdata", 28);
}
// Walks over the outermost atoms by their sizes and adds one word for each "moof", so two of them
// give " fragment fragment". Atoms inside others are not looked at.
std::string fragmentsIn(const char* name) {
  const std::string bytes = bytesOf(name);
  std::string found;
  for (std::size_t at = 0; at + 8 <= bytes.size();) {
    Big<std::uint32_t> size;
    std::memcpy(&size, &bytes[at], sizeof size);
    if (bytes.compare(at + 4, 4, "moof") == 0) found += " fragment";
    // A size below 8 cannot even cover the atom's own header. Stepping by 8 at least keeps a size
    // of 0 from holding the loop in one place forever.
    at += std::max<std::uint32_t>(size, 8);
  }
  return found;
}

// As a download leaves a film when it stops: a sample and a half are missing.
void makeCutOff(const char* name) {
  create("whole.mov", withoutResources, movieInDataForkResID, 600);
  for (const char* more : {"second", "third"}) change("whole.mov", 600, more);
  Movie movie = openByAlias("whole.mov");
  const FSSpec file = fileNamed(name);
  // The movie has to lie in front of the data. Otherwise cutting off the end would take the movie
  // away too, and the film could not be opened at all.
  constexpr auto inFront = flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData;
  DisposeMovie(FlattenMovieData(movie, inFront, &file, 'test', 0, 0));
  DisposeMovie(movie);
  // Flattening puts the samples next to each other, 16 bytes in all. Cut after 9 of them, the file
  // ends with "firstseco": the first sample is whole, the second lacks "nd" and the third is gone.
  fs::resize_file(savingFolder() / name, bytesOf(name).find("firstsecondthird") + 9);
}
// The film when the rest was brought to its place.
std::string seenWhole(const char* name) {
  std::fstream file(savingFolder() / name, std::ios::in | std::ios::out | std::ios::binary);
  // Puts the 7 missing bytes behind the 9 that were there. Whatever a save had written at that
  // place is destroyed by it, so the film only looks right when the place was left free. The flush
  // matters because seenIn reads through a file of its own.
  file.seekp(static_cast<std::streamoff>(bytesOf(name).find("firstseco") + 9)) << "ndthird" << std::flush;
  return seenIn(name);
}

// A test name and three functions, as the rows below fill them: what is there beforehand, the
// saving itself, and a look whose text tells the old film from the new one.
struct Case {
  const char* name;
  Saving saving;
};
// GoogleTest finds this by its name and type and prints the case with it, instead of the bytes of
// the struct.
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }
class SavingAlways : public testing::TestWithParam<Case> {};

constexpr const char* film = "film.mov";
// Captures nothing and names no file, so it serves both as the last function of a Saving and as
// the work of a new process.
const auto look = [] { return seenIn(film); };
constexpr auto inData = movieInDataForkResID;

const Case cases[] = {
    {"NewFile",
     {[] {}, [] { return create(film, createMovieFileDeleteCurFile | withoutResources, inData, 1000); },
      look}},
    {"LargerMovie",
     {[] { create(film, withoutResources, inData, 600); }, [] { return change(film, 3000); }, look}},
    {"SmallerMovie",
     {[] { create(film, withoutResources, inData, 3000); }, [] { return change(film, 1000); }, look}},
    {"FreePlace",
     {[] {
        // The note grows from 3000 to 5000 letters here, and the save under test brings it down to
        // 1500. By then the movie has been written twice, and the third is smaller than both.
        create(film, withoutResources, inData, 3000);
        change(film, 5000);
      },
      [] { return change(film, 1500); }, look}},
    {"RecordedOn",
     {[] { create(film, withoutResources, inData, 600); }, [] { return change(film, 700, "second"); }, look}},
    {"RecordedOnInAFileThatNobodyHolds",
     {[] { create(film, withoutResources, inData, 600); },
      [] { return changeAndSave(film, "second", inData); }, look}},
    {"GrownInItsRoom",  // which was left for it between the data
     {[] {
        create(film, withoutResources, inData, 600);
        change(film, 700, "second");
      },
      [] { return change(film, 1700, "third"); }, look}},
    {"Fragments",
     {[] {
        create(film, withoutResources, inData, 600);
        appendFragment(film);
        // Two fragments, so that a save that deals with one and stops is seen as well: the look
        // then ends with one word instead of two or none.
        appendFragment(film);
      },
      [] { return change(film, 700); }, [] { return look() + fragmentsIn(film); }}},
    {"CutOff",
     {[] { makeCutOff(film); }, [] { return change(film, 3000, "more"); }, [] { return seenWhole(film); }}},
    {"AddedResource", {[] {}, [] { return create(film, createMovieFileDeleteCurFile, 0, 1000); }, look}},
    {"ChangedResource", {[] { create(film, 0, 0, 600); }, [] { return change(film, 900, "second"); }, look}},
    {"FlatFileOverAnother",
     {[] {
        create(film, withoutResources, inData, 600);
        // Both films hold the same sample and note. They can still be told apart afterwards, as
        // flattening marks the new one: the old is "a600 first", the new "f500 first".
        create("other.mov", withoutResources, inData, 600);
      },
      [] { return flatten("other.mov", film); }, look}},
    {"FlatResourceOverAnother",
     {[] {
        create(film, 0, 0, 600);
        create("other.mov", 0, 0, 600);
      },
      [] { return flatten("other.mov", film, true); }, look}},
    {"FormerVersion",
     {[] {
        create(film, 0, 0, 600);
        // Cuts the file off where its last "moov" atom begins. From here on the resource is the
        // only place that has the movie, and the change under test must not lose it on the way.
        forgetCopy(film);
      },
      [] { return change(film, 900, "second"); }, look}},
    {"ClipsOfARecording",
     {[] { create(film, withoutResources, inData, 600); }, [] { return pasteFromRecording(film); }, look}},
    {"FlatFileOverItself",
     {[] { create(film, withoutResources, inData, 600); }, [] { return flatten(film, film); }, look}},
    {"FlatFileOverItselfOnAMemoryStick",
     {[] { create(film, withoutResources, inData, 600); },
      [] {
        // Set in the saving and not in the preparation, so the first film is made on a disk
        // without limits. The one thing that differs from the case before is that files can be
        // neither exchanged nor linked.
        limitDisk(cannotExchange | cannotLink);
        return flatten(film, film);
      },
      look}},
};
// The names of the cases become those of the tests, so a new case needs a name of its own made of
// letters, digits and underscores; GoogleTest accepts no others.
INSTANTIATE_TEST_SUITE_P(Of, SavingAlways, testing::ValuesIn(cases),
                         [](const auto& each) { return std::string(each.param.name); });

// Whether the data of a film belongs to it, and goes where its file goes.
bool isWhole(const char* name) {
  // Looks at the first data reference of the first track, so the film must open and have a track.
  // False means that the samples lie in some other file, and the film would lose them when it is
  // moved alone.
  Movie movie = openByAlias(name);
  OwnedHandle dataRef;
  OSType type = 0;
  std::uint32_t attributes = 0;
  GetMediaDataRef(GetTrackMedia(GetMovieIndTrack(movie, 1)), 1, dataRef.out(), &type, &attributes);
  DisposeMovie(movie);
  return attributes & dataRefIsSelfReference;
}

}  // namespace

TEST_P(SavingAlways, KeepsTheOldOrHasTheNew) {
  { const Library loadsPlugIns; }  // once for all processes
  expectNothingIsLost(GetParam().saving);
}

// A program that saves its film again and again dies at any moment, and the next one goes on with the film.
TEST(SavingOften, SurvivesAnyNumberOfDeaths) {
  { const Library loadsPlugIns; }
  // A fixed seed, so each run has the same series of deaths and a failure can be repeated. The
  // seed for the sizes is drawn here too, because numbers drawn in the new process do not advance
  // this generator.
  std::mt19937 random(1);
  inNewProcess([] { return std::to_string(create(film, withoutResources, inData, 600)); });
  for (int death = 0; death < 25; ++death) {
    const bool losesPower = random() % 2;
    const int moment = 1 + static_cast<int>(random() % 40);
    const unsigned seed = random();
    int status = 0;
    inNewProcess(
        [&] {
          std::mt19937 sizes(seed);
          failDiskAt(losesPower ? DiskFailure::losesOthers : DiskFailure::isLast, moment);
          // Nothing but the disk's failure ends this loop, which is why the status is checked
          // afterwards. About two thirds of the changes alter the note alone. "more" is recorded
          // once at most, since `change` skips a sample that the film ends with.
          for (;;) EXPECT_EQ(change(film, 1 + sizes() % 3000, sizes() % 3 ? "" : "more"), noErr);
          return std::string();
        },
        &status);
    ASSERT_EQ(status, endedByDisk);
    const std::string told = inNewProcess(look);
    ASSERT_NE(told.find(" first"), std::string::npos) << told << " after death " << death;
    // No sample and no note has a minus sign. One can only come from toldBy, which writes the
    // number of the error in place of a sample that it cannot read, and these numbers are
    // negative.
    ASSERT_EQ(told.find('-'), std::string::npos) << told << " after death " << death;
  }
}

TEST(SavingOften, WorksWhileAFilmIsRecordedOn) {
  // Runs a save in a process of its own and gives its error as text, so "0" is success. A later
  // step has to find the film on the disk, as nothing stays in memory from the one before.
  const auto run = [](OSErr (*save)(const char*)) {
    return inNewProcess([=] { return std::to_string(save(film)); });
  };
  EXPECT_EQ(run([](const char* name) { return create(name, withoutResources, inData, 600); }), "0");
  EXPECT_EQ(run(recordOn), "0");
  EXPECT_EQ(inNewProcess(look), "a600 first second third");
}

// Another program that pastes it looks into the file.
TEST(SavingOften, IsNotNeededToCopyFromAFilmThatIsRecorded) {
  const std::string data = inNewProcess([] {
    EnterMovies();
    const FSSpec file = fileNamed(film);
    std::int16_t fork = 0;
    Movie movie = nullptr;
    EXPECT_EQ(CreateMovieFile(&file, 'test', 0, createMovieFileDontCreateResFile, &fork, &movie), noErr);
    EXPECT_EQ(record(movie, "first"), noErr);
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
    EXPECT_EQ(BeginMediaEdits(media), noErr);
    // The edits are not ended and the sample is not put into the track, and the movie was never
    // saved. The film is in the middle of being recorded when it goes to the scrap.
    EXPECT_EQ(AddMediaSample2(media, "second", 6, 10, 0, DescribedImage(), 1, 0, nullptr), noErr);
    PutMovieOnScrap(movie, movieScrapOnlyPutMovie);
    // Read while the movie is still open. Afterwards the end of the process could have written the
    // sample, and the test would prove nothing.
    std::ostringstream bytes;
    bytes << std::ifstream(savingFolder() / film).rdbuf();
    return bytes.str();
  });
  EXPECT_NE(data.find("second"), std::string::npos);
}

// The old movie's place is the only one for the new one, and it is not written over before there is a copy.
TEST(SavingOften, GoesOnOnAFullDisk) {
  {
    const Library loadsPlugIns;
    const ComponentDescription compressor{'dcom', 'zlib', 0, 0, 0};
    if (!FindNextComponent(nullptr, &compressor)) GTEST_SKIP() << "the copy would have to be compressed";
  }
  const auto saved = [](std::size_t noteSize) {
    return inNewProcess([=] {
      // Set in the new process, so it holds for this save alone. The film itself is made below
      // without a limit.
      limitDisk(cannotGrow);
      return std::to_string(change(film, noteSize));
    });
  };
  inNewProcess([] { return std::to_string(create(film, withoutResources, inData, 5000)); });
  EXPECT_EQ(saved(3'000'000), std::to_string(dskFulErr));
  EXPECT_EQ(inNewProcess(look), "a5000 first");
  // Taken after the save that was refused. The next one has to fit into what is there, a note of
  // 4000 letters where there were 5000, and leave the file exactly as long.
  const auto size = fs::file_size(savingFolder() / film);
  EXPECT_EQ(saved(4000), "0");
  EXPECT_EQ(inNewProcess(look), "b4000 first");
  EXPECT_EQ(fs::file_size(savingFolder() / film), size);
  EXPECT_EQ(saved(9000), "0") << "where it is compressed there is room";
  EXPECT_EQ(inNewProcess(look), "b9000 first");
}

// Another program may have read the first half of the old movie.
TEST(SavingOften, WritesNothingOverAMovieThatIsRead) {
  { const Library loadsPlugIns; }
  inNewProcess([] { return std::to_string(create(film, withoutResources, inData, 3000)); });
  const std::string before = bytesOf(film);
  {
    const FSSpec file = fileNamed(film);
    FSRef item;
    ASSERT_EQ(FSpMakeFSRef(&file, &item), noErr);
    // Held by this process while another one saves. The save has to succeed all the same and find
    // another place for the movie.
    ContentsLock reading;
    reading.takeForReading(item);
    EXPECT_EQ(inNewProcess([] { return std::to_string(change(film, 1000)); }), "0");
  }
  // Begins behind the letters "moov" of the last movie, so the save may rename the old atom but
  // not touch a byte of its contents. Only the old range is compared; the file may have grown
  // behind it.
  const std::size_t contents = before.rfind("moov") + 4;
  EXPECT_EQ(bytesOf(film).substr(contents, before.size() - contents), before.substr(contents));
  EXPECT_EQ(inNewProcess(look), "b1000 first");
}

// Never the tables of one with the data of the other, which would be saved like that.
TEST(SavingOften, OpensTheFileBeforeOrAfterItIsReplaced) {
  { const Library loadsPlugIns; }
  // Two sources that differ in the number of samples, where flattening gives both the note "f500".
  // A look that mixes them would tell neither of the two texts, for example an error in place of a
  // sample.
  inNewProcess([] {
    create("short.mov", withoutResources, inData, 50);
    create("long.mov", withoutResources, inData, 5000);
    return std::to_string(change("long.mov", 5000, "second") + flatten("short.mov", film));
  });
  OtherProcess replaces([] {
    for (int i = 0; i < 60; ++i) EXPECT_EQ(flatten(i % 2 ? "short.mov" : "long.mov", film), noErr);
    return std::string();
  });
  inNewProcess([] {
    for (int i = 0; i < 300; ++i) {
      // An empty text counts as a failure too. At no moment may the film be missing or refuse to
      // open.
      const std::string told = seenIn(film);
      EXPECT_TRUE(told == "f500 first" || told == "f500 first second") << told;
    }
    return std::string();
  });
  replaces.end();
}

// Each opens the film, records and saves. Who finds another one at work is told so, and tries again.
TEST(SavingOften, LosesNothingToOtherPrograms) {
  { const Library loadsPlugIns; }
  for (const std::uint32_t flags : {withoutResources, 0u}) {
    inNewProcess([=] {
      // In the data fork the id is fixed. With resources 0 leaves the choice to the toolbox, which
      // takes 128, the number that changeAndSave is given below.
      return std::to_string(create(film, flags | createMovieFileDeleteCurFile, flags ? inData : 0, 5000));
    });
    constexpr int programs = 3, samples = 8;
    std::vector<OtherProcess> others;
    for (int program = 0; program < programs; ++program) {
      others.emplace_back([=] {
        for (int i = 0; i < samples; ++i) {
          // A text that occurs once: programs give the letters A to C and rounds the digits 0 to
          // 7, so 24 samples can be looked for one by one.
          const std::string sample{static_cast<char>('A' + program), static_cast<char>('0' + i)};
          OSErr error = permErr;
          // permErr means that another program was in the way or has saved in between. The whole
          // call is repeated, not just the save, because the movie has to be read again with the
          // other's samples in it.
          while (error == permErr) {
            // The first program holds the file from reading to saving, the others ask for it late,
            // so both kinds compete. The note goes through 1000, 1500 and 2000 letters, which
            // makes the movie grow and shrink.
            error = program == 0 ? change(film, 1000 + 500 * static_cast<std::size_t>(i % 3), sample)
                                 : changeAndSave(film, sample, flags ? inData : std::int16_t{128});
          }
          EXPECT_EQ(error, noErr);
        }
        return std::string();
      });
    }
    inNewProcess([] {
      // A reader goes along without asking for any right. The first sample has to be there at each
      // look, however the saves fall.
      for (int i = 0; i < 200; ++i) EXPECT_NE(seenIn(film).find(" first"), std::string::npos) << i;
      return std::string();
    });
    for (OtherProcess& program : others) program.end();
    const std::string told = inNewProcess(look);
    for (int i = 0; i < programs * samples; ++i) {
      // Counts through programs and rounds in one loop: 10 is program 1 and round 2, the sample
      // "B2".
      const std::string sample{static_cast<char>('A' + i / samples), static_cast<char>('0' + i % samples)};
      EXPECT_NE(told.find(' ' + sample), std::string::npos) << sample << " in " << told;
    }
  }
}

// The last one has replaced what the others made, and nobody is told of a film that is not there.
TEST(SavingOften, LeavesOneFilmOfTwoThatAreMadeAtOnce) {
  { const Library loadsPlugIns; }
  for (int round = 0; round < 20; ++round) {
    std::vector<OtherProcess> programs;
    for (const std::size_t noteSize : {100u, 200u}) {
      programs.emplace_back([=] {
        const OSErr error = create(film, withoutResources | createMovieFileDeleteCurFile, inData, noteSize);
        // Answers with the text that a look at this film would give. "not made" can never be such
        // a text, so at least one program must succeed and the film must be that of one who did.
        return error == noErr ? 'a' + std::to_string(noteSize) + " first" : std::string("not made");
      });
    }
    const std::string made[] = {programs[0].end(), programs[1].end()};
    const std::string told = inNewProcess(look);
    EXPECT_TRUE(told == made[0] || told == made[1]) << told << ", " << made[0] << ", " << made[1];
  }
}

// Who opened the film before somebody else saved it knows nothing of what is new there.
TEST(SavingOften, TakesNothingFromAFilmThatSomebodyElseHasChanged) {
  { const Library loadsPlugIns; }
  const auto save = [](Movie movie, const char* name, bool byStorage, std::int16_t id) {
    return byStorage ? updateStorage(movie, fileNamed(name)) : update(movie, fileNamed(name), id);
  };
  for (const bool inResource : {false, true}) {
    for (const bool byStorage : {false, true}) {
      SCOPED_TRACE(std::string(inResource ? "resource" : "data fork") + (byStorage ? ", storage" : ""));
      const std::int16_t id = inResource ? std::int16_t{128} : inData;
      inNewProcess([=] {
        create(film, createMovieFileDeleteCurFile | (inResource ? 0 : withoutResources),
               inResource ? std::int16_t{0} : inData, 600);
        // Both movies are read from the same state of the film, before either is saved.
        Movie one = openByAlias(film), other = openByAlias(film);
        EXPECT_EQ(record(one, "second"), noErr);
        // The second save meets a file that has changed since the movie was opened, but by this
        // same movie. Refusing it would make it impossible to save twice.
        for (const std::size_t size : {700u, 800u}) {  // his own changes are no surprise
          setNote(one, 'b', size);
          EXPECT_EQ(save(one, film, byStorage, id), noErr);
        }
        const std::string saved = bytesOf(film);
        setNote(other, 'c', 50);
        // Refused, and the file is the same byte by byte. An error that came after part of the
        // movie was written would show in the next line.
        EXPECT_EQ(save(other, film, byStorage, id), permErr);
        EXPECT_EQ(bytesOf(film), saved);
        fs::rename(savingFolder() / film, savingFolder() / "renamed.mov");
        // Another name does not help: it is still the file that was changed. The id is that of the
        // data fork even for films with resources, because only the file itself was renamed and
        // what lies beside it kept the old name.
        EXPECT_EQ(save(other, "renamed.mov", byStorage, inData), permErr);
        EXPECT_EQ(bytesOf("renamed.mov"), saved);
        DisposeMovie(one);
        DisposeMovie(other);
        return std::string();
      });
      EXPECT_EQ(inNewProcess([] { return seenIn("renamed.mov"); }), "b800 first second");
    }
  }
}

// Two programs save one film at the same moment. Whoever is told that he did finds his work there.
TEST(SavingOften, TakesNothingFromWhoeverSavesWhileTheFilmIsReplaced) {
  { const Library loadsPlugIns; }
  // Static, because the function given to beforeFlush captures nothing and has to reach both.
  static int flushesLeft;
  static std::function<void()> saveMeanwhile;
  std::string told;
  // Each round lets the other program save at a later flush of the flattening: the first, the
  // second and so on. When there is no such flush any more, the other one answers "never" and the
  // loop ends.
  for (int flush = 1; told != "never"; ++flush) {
    inNewProcess([] {
      return std::to_string(create(film, createMovieFileDeleteCurFile | withoutResources, inData, 600));
    });
    told = inNewProcess([&] {
      int begin[2] = {};
      if (pipe(begin) != 0) return std::string("never");
      OtherProcess other([&] {
        // Without this the other process would hold a writing end itself. Its read would then wait
        // forever in the round where no byte is sent, instead of seeing the end of the pipe.
        close(begin[1]);
        char word = 0;
        return read(begin[0], &word, 1) == 1 ? std::to_string(change(film, 700, "second")) : "never";
      });
      close(begin[0]);
      std::string answer;
      flushesLeft = flush;
      saveMeanwhile = [&] {
        // Wakes the other program and waits for it to finish. Its whole save thus falls into one
        // flush, while the flattening stands still.
        if (write(begin[1], "", 1) == 1) answer = other.end();
      };
      beforeFlush = [] {
        // Is 0 once only and negative afterwards, so the later flushes pass. The other process was
        // started before this was set, and its own flushes do not get here.
        if (--flushesLeft == 0) saveMeanwhile();
      };
      flatten(film, film);  // whether it may or not
      beforeFlush = nullptr;
      // Closing the last writing end is the sign that nothing will come. If the save has taken
      // place, the answer is already there and end() is not called a second time.
      close(begin[1]);
      return answer.empty() ? other.end() : answer;
    });
    // Asks for nothing when the other one was refused. If he was told "0", his sample must be the
    // last in the film, whichever of the two was done first.
    EXPECT_TRUE(told != "0" || inNewProcess(look).ends_with("second")) << flush;
  }
}

// Whatever was missing once, the same movie can be saved when there is memory again.
TEST(SavingOften, GoesOnWhenMemoryWasShort) {
  failDiskAt({}, 0);  // no flush takes time
  const Library library;
  for (const SaveInStorage save : {UpdateMovieInStorage, AddMovieToStorage}) {
    ASSERT_EQ(create(film, createMovieFileDeleteCurFile | withoutResources, inData, 600), noErr);
    const FSSpec file = fileNamed(film);
    Movie movie = openByAlias(film);
    bool happened = true;
    // Lets the first request for memory fail, then the second, and so on, until a save needs fewer
    // than n and nothing happens. Each place where memory can be short is met once in this way.
    for (int n = 1; happened; ++n) {
      // Another size in each round: 101, 102 and so on. Otherwise a save that did nothing would
      // look like one that succeeded.
      setNote(movie, 'm', 100 + static_cast<std::size_t>(n));
      OSErr error = noErr;
      {
        // Lives for the save alone, so the checks below have all the memory they need.
        const MemoryFailure failure(n);
        error = updateStorage(movie, file, save);
        happened = failure.happened();
      }
      // A shortage may be overcome, and then success is told. It must be a true one: the new movie
      // is in the file, and its data belongs to that file.
      if (error == noErr) {
        EXPECT_TRUE(isWhole(film)) << n;
        ASSERT_EQ(seenIn(film), toldBy(movie)) << n;
      }
      // The same movie object again, not one that was opened anew. Whatever the failed save left
      // in it or in the file must not stand in the way.
      ASSERT_EQ(updateStorage(movie, file, save), noErr) << n;
      ASSERT_EQ(seenIn(film), toldBy(movie)) << n;
    }
    DisposeMovie(movie);
  }
}

// The new file takes its place only when all else has succeeded.
TEST(SavingOften, KeepsAFilmThatCouldNotBeMadeAnew) {
  const Library library;
  const FSSpec file = fileNamed(film);
  OwnedHandle alias;
  ASSERT_EQ(create(film, withoutResources, inData, 600), noErr);
  ASSERT_EQ(KMNewAlias(&file, alias.out(), true), noErr);
  const std::string old = seenIn(film);
  for (const bool byStorage : {false, true}) {
    bool happened = true;
    for (int n = 1; happened && n < 150; ++n) {
      std::int16_t fork = 0;
      ComponentInstance storage = nullptr;
      Movie movie = nullptr;
      OSErr error = noErr;
      {
        const MemoryFailure failure(n);
        constexpr std::uint32_t flags = createMovieFileDeleteCurFile | withoutResources;
        // Only the making of the file is tested; no movie is added to it. Both calls may replace
        // the film, and that is the step at which the old one would be lost.
        error = byStorage ? CreateMovieStorage(alias, 'alis', 'test', 0, flags, &storage, &movie)
                          : CreateMovieFile(&file, 'test', 0, flags, &fork, &movie);
        happened = failure.happened();
      }
      if (movie) DisposeMovie(movie);
      if (storage) CloseMovieStorage(storage);
      CloseMovieFile(fork);
      if (error != noErr) {
        ASSERT_EQ(seenIn(film), old) << n;
      } else {
        // A success has put a file without a movie in the film's place. The film is made again
        // just as it was, so that `old` holds for the next round.
        ASSERT_EQ(create(film, createMovieFileDeleteCurFile | withoutResources, inData, 600), noErr);
      }
    }
  }
}

// Also when only the second of two places could not be written.
TEST(SavingOften, GoesOnWhenTheDiskHasRefusedOnce) {
  const Library library;
  for (const bool inResource : {false, true}) {
    const std::int16_t id = inResource ? std::int16_t{128} : inData;
    ASSERT_EQ(create(film, createMovieFileDeleteCurFile | (inResource ? 0 : withoutResources),
                     inResource ? std::int16_t{0} : inData, 600),
              noErr);
    const FSSpec file = fileNamed(film);
    Movie movie = openByAlias(film);
    bool happened = true;
    for (int n = 1; happened; ++n) {
      setNote(movie, 'd', 100 + static_cast<std::size_t>(n));
      // The count of operations goes on through the whole test, so the n-th one of this save is
      // the count so far plus n. With 40 done and n at 3 it is the 43rd.
      const int moment = static_cast<int>(diskOperations().size()) + n;
      failDiskAt(DiskFailure::refuses, moment);
      update(movie, file, id);
      // When fewer operations were needed, the failure has not come and the last round is over. It
      // has to be taken back in any case before the save is repeated.
      happened = static_cast<int>(diskOperations().size()) >= moment;
      failDiskAt({}, 0);
      ASSERT_EQ(update(movie, file, id), noErr) << n << (inResource ? " in the resource" : "");
    }
    const std::string told = toldBy(movie);
    DisposeMovie(movie);
    EXPECT_EQ(seenIn(film), told);
  }
}

// Memory sticks and servers: only the last change has a date, files get new numbers when nobody has them open, and
// some cannot wait for their disk.
TEST(SavingOften, GoesOnWhereNobodyKnowsWhenFilesWereMade) {
  const Library library;
  const auto forgetNumbers = [] { limitDisk(knowsNoBirth | cannotWait); };
  forgetNumbers();
  const FSSpec file = fileNamed(film);
  std::int16_t fork = 0, id = inData;
  Movie movie = nullptr;
  ASSERT_EQ(CreateMovieFile(&file, 'test', 0, withoutResources, &fork, &movie), noErr);
  ASSERT_EQ(record(movie, "first"), noErr);
  ASSERT_EQ(AddMovieResource(movie, fork, &id, nullptr), noErr);
  for (int hours = 1; hours <= 2; ++hours) {
    EXPECT_EQ(record(movie, "next"), noErr);
    // Changes the date of the file and nothing else, an hour ahead and then two. Where no other
    // date is known, this must not be taken for somebody else's save, and the film is still held
    // open here.
    fs::last_write_time(savingFolder() / film, fs::file_time_type::clock::now() + std::chrono::hours(hours));
    EXPECT_EQ(UpdateMovieResource(movie, fork, id, nullptr), noErr);
  }
  EXPECT_EQ(CloseMovieFile(fork), noErr);
  // Repeated because the file has just been closed, and a number lasts only while somebody has the
  // file open. The movie must still be known as the film's own.
  forgetNumbers();
  EXPECT_EQ(record(movie, "last"), noErr);
  setNote(movie, 'a', 10);
  EXPECT_EQ(updateStorage(movie, file, AddMovieToStorage), noErr);
  EXPECT_EQ(seenIn(film), "a10 first next next last");
  FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile);
  EXPECT_EQ(GetMoviesError(), noErr);
  forgetNumbers();
  setNote(movie, 'b', 20);
  // Saves the movie from before the flattening, not the flat one, into the file that has replaced
  // its own. The last look shows that it is accepted and that its four samples can still be read.
  EXPECT_EQ(update(movie, file, id), noErr);
  DisposeMovie(movie);
  EXPECT_EQ(seenIn(film), "b20 first next next last");
}

// What one thread records lies where it was told, while another one saves the movie into the same file.
TEST(SavingThreads, RecordAndSaveAtOnce) {
  const Library library;
  const FSSpec file = fileNamed("both.mov");
  std::int16_t fork = 0;
  Movie movie = nullptr;
  ASSERT_EQ(CreateMovieFile(&file, 'test', 0, createMovieFileDeleteCurFile | withoutResources, &fork, &movie),
            noErr);
  // One place for each sample, set by the recorder alone. Nobody reads them before it has been
  // joined, so no lock is needed.
  std::vector<std::int64_t> places(400);
  std::thread recorder([&] {
    for (std::size_t i = 0; i < places.size(); ++i) {
      const std::string sample(1000, static_cast<char>('a' + i % 26));
      Size count = 1000;
      // Tells where the sample went, and that answer is what is tested. Were the movie written to
      // the same spot meanwhile, the bytes read there later would differ. The count is set anew
      // each time, as the call gets its address.
      EXPECT_EQ(DKAppend64(fork, &count, sample.data(), &places[i]), noErr);
    }
  });
  EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
  for (std::size_t i = 0; i < 30; ++i) {
    // Sizes from 100 to 299 that go up and down: 137 for 1, 285 for 5, 122 for 6. The movie
    // therefore sometimes needs a larger place and sometimes a smaller one.
    setNote(movie, 'n', 100 + i * 37 % 200);
    EXPECT_EQ(UpdateMovieResource(movie, fork, inData, nullptr), noErr);
  }
  recorder.join();
  for (std::size_t i = 0; i < places.size(); ++i) {
    // Filled with a sign that no sample has, so bytes that were not read cannot pass for the right
    // ones.
    std::string sample(1000, '?');
    Size count = 1000;
    EXPECT_EQ(DKRead64(fork, &count, sample.data(), places[i], nullptr), noErr);
    ASSERT_EQ(sample, std::string(1000, static_cast<char>('a' + i % 26))) << i;
  }
  DisposeMovie(movie);
  movie = nullptr;
  EXPECT_EQ(NewMovieFromFile(&movie, fork, nullptr, nullptr, 0, nullptr), noErr);
  // The last round was 29, and 29 times 37 is 1073, which leaves 73: the text is "n173". No sample
  // follows, since the recorder wrote to the file without telling the movie.
  EXPECT_EQ(toldBy(movie), "n" + std::to_string(100 + 29 * 37 % 200));
  DisposeMovie(movie);
  EXPECT_EQ(CloseMovieFile(fork), noErr);
}

// They know nothing of resources, and copy and move the data fork alone.
TEST(FilmsInResources, SurviveOtherPrograms) {
  { const Library loadsPlugIns; }
  const auto seen = [](const char* name) { return inNewProcess([=] { return seenIn(name); }); };
  const auto path = [](const char* name) { return savingFolder() / name; };
  inNewProcess([] { return std::to_string(create(film, 0, 0, 600) + create("other.mov", 0, 0, 900)); });
  const std::string first = seen(film), other = seen("other.mov");
  ASSERT_EQ(first, "a600 first");
  ASSERT_EQ(other, "a900 first");

  // The copy has the data fork alone. That it tells the same film shows that the movie is there as
  // well as in the resource.
  fs::copy_file(path(film), path("copy.mov"));
  EXPECT_EQ(seen("copy.mov"), first);
  // Now the data is that of the other film, while the resource beside it is still the one of the
  // film before. The next look must go by the data.
  fs::copy_file(path("other.mov"), path(film), fs::copy_options::overwrite_existing);
  EXPECT_EQ(seen(film), other) << "not the old movie in the resource";
  EXPECT_EQ(inNewProcess([] { return std::to_string(change(film, 700)); }), "0");
  EXPECT_EQ(seen(film), "b700 first");
  // The same by renaming: "other.mov" gets a new file, and the resource under that name belongs to
  // the one it replaced.
  fs::rename(path("copy.mov"), path("other.mov"));
  EXPECT_EQ(seen("other.mov"), first);
}

// What is told to be saved is what opens, and the file can be saved again.
TEST(FilmsInResources, AreSavedOrNotWhenMemoryIsShort) {
  const Library library;
  for (const bool isAdded : {false, true}) {
    std::int16_t id = 0;
    ASSERT_EQ(create(film, createMovieFileDeleteCurFile, id, 600), noErr);
    const FSSpec file = fileNamed(film);
    std::int16_t fork = 0;
    Movie movie = nullptr;
    ASSERT_EQ(OpenMovieFile(&file, &fork, 1), noErr);
    // Leaves the number of the resource in `id`, and each save below names the same one.
    ASSERT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr), noErr);
    ASSERT_EQ(CloseMovieFile(fork), noErr);
    const auto save = [&] {
      // A copy, because AddMovieResource gets its address and could change it, while `id` must
      // hold for all rounds.
      std::int16_t writing = 0, same = id;
      OSErr error = OpenMovieFile(&file, &writing, 3);
      if (error != noErr) return error;
      error = isAdded ? AddMovieResource(movie, writing, &same, nullptr)
                      : UpdateMovieResource(movie, writing, id, nullptr);
      const OSErr closed = CloseMovieFile(writing);
      return error == noErr ? closed : error;
    };
    bool happened = true;
    for (int n = 1; happened; ++n) {
      // Each round ends with a save that succeeded, so this is also what the file has now.
      const std::string before = toldBy(movie);
      setNote(movie, 'm', 100 + static_cast<std::size_t>(n));
      OSErr error = noErr;
      {
        const MemoryFailure failure(n);
        error = save();
        happened = failure.happened();
      }
      const std::string found = seenIn(film), now = toldBy(movie);
      // Three outcomes are right: the new movie with or without an error, and the old one with an
      // error. The old one without an error would be a save that was told and did not happen.
      EXPECT_TRUE(found == now || (found == before && error != noErr)) << n << ": " << error << ' ' << found;
      ASSERT_EQ(save(), noErr) << n;
      ASSERT_EQ(seenIn(film), now) << n;
    }
    DisposeMovie(movie);
  }
}

TEST(FilmsInResources, AreSavedInBothPlaces) {
  { const Library loadsPlugIns; }
  // Looks for the movie under a given number and tells which number it was found under. 0 stands
  // for the first one, and an error comes as its number alone.
  const auto seenWith = [](std::int16_t wanted) {
    return inNewProcess([=] {
      EnterMovies();
      const FSSpec file = fileNamed(film);
      std::int16_t fork = 0, id = wanted;
      Movie movie = nullptr;
      OpenMovieFile(&file, &fork, 1);
      const OSErr error = NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr);
      return error == noErr ? toldBy(movie) + ", " + std::to_string(id) : std::to_string(error);
    });
  };
  inNewProcess([] { return std::to_string(create(film, createMovieFileDeleteCurFile, 0, 600)); });
  EXPECT_EQ(seenWith(0), "a600 first, 128");
  EXPECT_EQ(inNewProcess([] { return std::to_string(recordOn(film)); }), "0");  // through a data handler
  // Asked for the first movie or for the resource itself, the answer is the same, so the data
  // handler has not saved into the data fork only. The line after it finds the same samples there.
  for (const std::int16_t id : {0, 128}) EXPECT_EQ(seenWith(id), "a600 first second third, 128");
  EXPECT_EQ(seenWith(movieInDataForkResID), "a600 first second third, -1");

  const std::string removed = inNewProcess([] {
    EnterMovies();
    const FSSpec file = fileNamed(film);
    std::int16_t fork = 0;
    OpenMovieFile(&file, &fork, 3);
    const OSErr error = RemoveMovieResource(fork, 128);
    CloseMovieFile(fork);
    return std::to_string(error);
  });
  EXPECT_EQ(removed, "0");
  // Removing the resource has to take the copy in the data fork along. Otherwise the film would
  // come back at the next look.
  EXPECT_EQ(seenIn(film), "");
}

// They had their movie in the resource alone, and a copy of the file was none of the film.
TEST(FilmsInResources, OfFormerVersionsGetTheirCopy) {
  { const Library loadsPlugIns; }
  const auto makeOld = [] {
    inNewProcess([] { return std::to_string(create(film, createMovieFileDeleteCurFile, 0, 600)); });
    forgetCopy(film);
    // copy_file refuses to replace a file, so the copy of the round before has to go.
    fs::remove(savingFolder() / "copy.mov");
  };
  const auto copied = [] {
    fs::copy_file(savingFolder() / film, savingFolder() / "copy.mov");
    return inNewProcess([] { return seenIn("copy.mov"); });
  };
  makeOld();
  EXPECT_EQ(inNewProcess(look), "a600 first");
  EXPECT_EQ(copied(), "") << "nothing is written while it is only read";

  makeOld();
  inNewProcess([] {
    EnterMovies();
    const FSSpec file = fileNamed(film);
    std::int16_t fork = 0;
    Movie movie = nullptr;
    // Opening for writing and reading the movie is enough here; nothing is updated. The look at
    // the copy then shows that its data fork has the movie.
    OpenMovieFile(&file, &fork, 3);
    EXPECT_EQ(NewMovieFromFile(&movie, fork, nullptr, nullptr, 0, nullptr), noErr);
    EXPECT_EQ(CloseMovieFile(fork), noErr);
    return std::string();
  });
  EXPECT_EQ(copied(), "a600 first");

  // Another movie in the data fork is not taken for a newer version of it.
  makeOld();
  inNewProcess([] { return std::to_string(create(film, withoutResources, inData, 50)); });
  for (const std::int16_t id : {0, 128}) {
    EXPECT_EQ(inNewProcess([=] { return seenIn(film, id); }), "a600 first") << id;
  }
  EXPECT_EQ(copied(), "a600 first");
}

// Whatever the side file has, a movie that the data fork alone has is not given up for it.
TEST(FilmsInResources, LeaveOtherMoviesAlone) {
  { const Library loadsPlugIns; }
  // Runs a step with the film open for writing and gives the first error as text. It takes a plain
  // function pointer, so the steps may not capture anything; that is why `add` is reached through
  // a static below.
  const auto withFile = [](OSErr (*run)(std::int16_t fork)) {
    return inNewProcess([=] {
      EnterMovies();
      const FSSpec file = fileNamed(film);
      std::int16_t fork = 0;
      OSErr error = OpenMovieFile(&file, &fork, 3);
      if (error == noErr) error = run(fork);
      const OSErr closed = CloseMovieFile(fork);
      return std::to_string(error == noErr ? closed : error);
    });
  };
  const auto add = [](std::int16_t fork, std::int16_t id) {
    // A movie without tracks, told as "z50" and nothing else, so it cannot be mixed up with a film
    // that `create` has made.
    Movie movie = NewMovie(0);
    setNote(movie, 'z', 50);
    const OSErr error = AddMovieResource(movie, fork, &id, nullptr);
    DisposeMovie(movie);
    return error;
  };
  static const auto addTo = add;
  inNewProcess([] {
    return std::to_string(create(film, createMovieFileDeleteCurFile, 0, 600) +
                          create("other.mov", createMovieFileDeleteCurFile, 0, 900));
  });
  // A further movie in the data fork is not the first one.
  EXPECT_EQ(withFile([](std::int16_t fork) { return addTo(fork, inData); }), "0");
  for (const std::int16_t id : {0, 128}) {
    EXPECT_EQ(inNewProcess([=] { return seenIn(film, id); }), "a600 first") << id;
  }
  // The resource is that of the film before.
  fs::copy_file(savingFolder() / "other.mov", savingFolder() / film, fs::copy_options::overwrite_existing);
  // Takes away a resource that was made for other data. The film keeps the movie in its data fork,
  // as the next look shows.
  EXPECT_EQ(withFile([](std::int16_t fork) { return RemoveMovieResource(fork, 128); }), "0");
  EXPECT_EQ(inNewProcess(look), "a900 first");

  // A film of another format gets a resource, and keeps its own movie.
  const std::string foreign(
      "\0\0\0\x14"
      "ftypmp42\0\0\0\0mp42"
      "\0\0\0\x10moovforeign!",
      36);
  inNewProcess([] { return std::to_string(create(film, createMovieFileDeleteCurFile, 0, 600)); });
  EXPECT_EQ(withFile([](std::int16_t fork) { return RemoveMovieResource(fork, 128); }), "0");
  std::ofstream(savingFolder() / film, std::ios::binary) << foreign;
  EXPECT_EQ(withFile([](std::int16_t fork) { return addTo(fork, 0); }), "0");
  // Not one byte of the foreign film may change. Its own "moov" is not a movie that could be
  // updated, so the new one goes to the resource alone.
  EXPECT_EQ(bytesOf(film), foreign);
  EXPECT_EQ(inNewProcess(look), "z50");

  // Another program puts such a film in the place of one that has a resource, and knows nothing of that.
  inNewProcess([] { return std::to_string(create(film, createMovieFileDeleteCurFile, 0, 600)); });
  const std::string other = bytesOf("other.mov");
  // The first 20 bytes of the foreign film, then the last movie of other.mov from its size field
  // on. The samples do not come along, so only the note "a900" is compared below.
  std::ofstream(savingFolder() / film, std::ios::binary)
      << foreign.substr(0, 20) << other.substr(other.rfind("moov") - 4);
  EXPECT_EQ(inNewProcess(look).substr(0, 4), "a900");
  // The resource of the former film is still beside the file. The movie added now must be the one
  // that opens, neither that old one nor the one in the data.
  EXPECT_EQ(withFile([](std::int16_t fork) { return addTo(fork, 0); }), "0");
  EXPECT_EQ(inNewProcess(look), "z50") << "this one was made of the new film";
}
