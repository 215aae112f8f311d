// Films that play clips of other files, which are not where they were.
#include <chrono>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <initializer_list>
#include <utility>

#include "host/events.h"
#include "host/testing/input.h"
#include "tests/moviefile/saved_film.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/failing_disk.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/host_folder.h"
#include "tests/support/slowness.h"
#include "tests/support/sound_movie.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

using Samples = std::initializer_list<const char*>;
// The four samples of dog have 5, 5, 14 and 5 bytes, those of cat 8, 17, 2 and 16. Their sizes
// alone tell the two films apart, unlike those of beat, rumba and waltz below.
constexpr Samples dog = {"a dog", "barks", "at the postman", "again"};
constexpr Samples cat = {"some cat", "sleeps and sleeps", "on", "and on, for days"};
// It must stand before sleepy, which keeps a pointer into it from the moment it is initialised,
// and it must live as long.
const std::string night(2000, 'z');
const Samples sleepy = {"a dog", night.c_str()};
// Samples of one size lie alike in every film.
constexpr Samples beat = {"boom", "tick", "clap", "tick"};
// Four samples of four bytes like beat, so both films have the same sizes at the same places. Only
// the bytes differ, and some of the words are even shared.
constexpr Samples rumba = {"tick", "boom", "clap", "clap"};
// Its first four samples have the sizes of those in beat, and the first is the same word. The
// fifth makes it four bytes longer, 20 instead of 16.
constexpr Samples waltz = {"boom", "chk.", "chk.", "boom", "chk."};

// Each test follows one path: makeFilm or makeWave writes a clip, makeProject saves a film that
// refers to it, something happens to the clip on the disk, and plays() opens the project again and
// tells its samples. Clips mostly begin in disk/card, the project lies in home/project, and
// home/films is another place where a clip can turn up. Tests that keep a project open call toldBy
// or GetMovieStatus on it instead.
class LostClips : public testing::Test {
 protected:
  // folder_ is declared far below but has its value before this body runs, as members are
  // initialised first.
  LostClips() {
    EnterMovies();
    for (const char* each : {"disk/card", "home/films", "home/project"})
      fs::create_directories(folder_ / each);
  }
  // Only the two folders that the constructor filled are emptied away, so whatever a test puts
  // beside the scratch folder it has to move back itself, as those with a path ending in ".away"
  // do.
  ~LostClips() override {
    ExitMovies();
    for (const char* each : {"disk", "home"}) fs::remove_all(folder_ / each);
  }

  // Writes one sample for each text, then the movie that describes them, so the index lies behind
  // the data. A file of the name is replaced; renderAnew is for tests in which the file must stay
  // the same one. Several tests divide the duration by the number of texts to get one sample, so
  // all samples have to last equally long.
  void makeFilm(const std::string& name, Samples samples) const {
    const FSSpec file = specOf(name);
    // With this id AddMovieResource writes the movie into the data fork, beside the samples, and
    // not into a resource.
    std::int16_t fork = 0, id = movieInDataForkResID;
    Movie movie = nullptr;
    // A failed assertion leaves only this function, not the test that called it, which then goes
    // on without the film.
    ASSERT_EQ(
        CreateMovieFile(&file, 'test', 0, createMovieFileDeleteCurFile | withoutResources, &fork, &movie),
        noErr);
    for (const char* each : samples) EXPECT_EQ(record(movie, each), noErr);
    EXPECT_EQ(AddMovieResource(movie, fork, &id, nullptr), noErr);
    EXPECT_EQ(CloseMovieFile(fork), noErr);
    DisposeMovie(movie);
  }
  // A film that plays others.
  void makeProject(std::initializer_list<std::string> clips) const {
    // InsertMovieSegment takes references to the samples, so the saved project holds names, places
    // and sizes but not the clip's bytes. Each clip is appended at the duration reached so far:
    // the first at 0, the second where the first ends. The clips can be disposed of before the
    // project is saved.
    Movie movie = NewMovie(0);
    for (const std::string& each : clips) {
      Movie clip = open(each);
      EXPECT_EQ(InsertMovieSegment(clip, movie, 0, GetMovieDuration(clip), GetMovieDuration(movie)), noErr);
      DisposeMovie(clip);
    }
    saveNew(movie);
  }
  // And disposes of the movie.
  void saveNew(Movie movie, const std::string& name = "home/project/film.mov") const {
    // The movie must not be used after this call. Tests that go on with an open project call
    // save() instead.
    save(movie, name);
    DisposeMovie(movie);
  }
  // Writes the movie to a file of the name and leaves it open. The name may be that of the file
  // from which the movie was opened: several tests save an open project over itself this way.
  void save(Movie movie, const std::string& name) const {
    const OwnedHandle file(aliasOf(name));
    ComponentInstance storage = nullptr;
    ASSERT_EQ(CreateMovieStorage(file, 'alis', 'test', 0, createMovieFileDeleteCurFile, &storage, nullptr),
              noErr);
    EXPECT_EQ(AddMovieToStorage(movie, storage), noErr);
    EXPECT_EQ(CloseMovieStorage(storage), noErr);
  }
  void copy(const std::string& from, const std::string& to) const {
    // Without overwrite_existing this would throw where the target exists, and many tests copy a
    // clip back over another one. The copy gets a date of its own; copyWithDate is for those that
    // need the old one.
    fs::copy_file(folder_ / from, folder_ / to, fs::copy_options::overwrite_existing);
  }
  // As file managers and archives do, which keep the date.
  void copyWithDate(const std::string& from, const std::string& to) const {
    // The date has to be set after the bytes are written, since writing changes it.
    copy(from, to);
    setDateOf(to, fs::last_write_time(folder_ / from));
  }
  void setDateOf(const std::string& name, fs::file_time_type date) const {
    fs::last_write_time(folder_ / name, date);
  }
  void remove(const std::string& name) const { fs::remove(folder_ / name); }
  // As programs do that render into a file of the name: it stays the same file.
  void renderAnew(const std::string& name, Samples samples) const {
    // makeFilm would put another file in the place of the old one. So the film is made under
    // another name first, and then its bytes are written into the file that is there. A program
    // that has it open sees the new bytes under its open file. Where no file is there yet, one is
    // made.
    makeFilm("home/rendered", samples);
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // anything reads the file.
    std::ofstream(folder_ / name, std::ios::binary) << contentsOf(folder_ / "home/rendered");
    remove("home/rendered");
  }

  // Of 8,000 bytes in a second, with so many bytes of tags in front.
  void makeWave(const std::string& name, const std::string& data, std::uint32_t tags = 0) const {
    constexpr std::uint32_t head = 44;
    // Writes a number with its lowest byte first, as RIFF wants it: 600 is 0x258 and becomes 58 02
    // 00 00. The fourth byte is fixed at zero, so numbers must stay below 16,777,216.
    const auto size = [](std::size_t number) {
      return std::string{static_cast<char>(number), static_cast<char>(number >> 8),
                         static_cast<char>(number >> 16), '\0'};
    };
    std::ofstream file(folder_ / name, std::ios::binary);
    // The length of 16 is given because the text contains zeros, and a string made from the bare
    // literal would end at the first of them.
    file << "RIFF" << size(head + tags + data.size()) << "WAVEfmt " << size(16)
         << std::string("\1\0\1\0\x40\x1F\0\0\x40\x1F\0\0\1\0\x08\0", 16);
    if (tags > 0) file << "LIST" << size(tags) << std::string(tags, 't');
    file << "data" << size(data.size()) << data;
  }

  // Puts a title into a film, as a player does.
  void saveAgain(const std::string& name, bool withoutTrack = false) const {
    // Opens the film, changes it and updates the movie within the same file. The samples stay
    // where they are, which sets this apart from putIndexInFront and putTitle. It serves for clips
    // and also for the project itself, to see what a saved project still knows of clips that are
    // moved or missing.
    Movie movie = open(name);
    // Only the description of the track goes. Its samples still lie in the file, and so a project
    // that refers to them is expected to go on playing.
    if (withoutTrack) DisposeMovieTrack(GetMovieIndTrack(movie, 1));
    setNote(movie, 't', 1000);
    const OwnedHandle file(aliasOf(name));
    ComponentInstance storage = nullptr;
    EXPECT_EQ(OpenMovieStorage(file, 'alis', dataRefCanRead | dataRefCanWrite, &storage), noErr);
    EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
    EXPECT_EQ(CloseMovieStorage(storage), noErr);
    DisposeMovie(movie);
  }

  // And a title of so many letters, as other programs do. All data lies elsewhere then.
  void putIndexInFront(const std::string& name, std::size_t title) const {
    // The flattened film has its movie before its data, so the longer the title is, the farther
    // back all samples lie. A title of 0 letters moves them to the front again.
    Movie movie = open(name);
    setNote(movie, 't', title);
    // The film is still read while it is flattened, so the result needs a name of its own. The
    // rename then puts a new file in the place of the old one. Tests that need the old file to
    // remain copy the bytes back into it.
    const FSSpec file = specOf("home/rewritten.mov");
    DisposeMovie(FlattenMovieData(movie, flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData,
                                  &file, 'test', 0, createMovieFileDeleteCurFile));
    DisposeMovie(movie);
    fs::rename(folder_ / "home/rewritten.mov", folder_ / name);
  }

  // Its sound and its pictures lie in longer pieces than other programs write them.
  void renderJoined(const std::string& name, const std::string& codecs, const std::string& pictures,
                    const std::string& sound) const {
    // The names in pictures get their size and rate here, while sound must be a complete source
    // such as "anoisesrc=r=8000:seed=1". At ten pictures in a second for four seconds the film has
    // 40 of them.
    ASSERT_TRUE(ffmpeg("-f lavfi -i " + pictures + "=size=64x48:rate=10 -f lavfi -i " + sound + " -t 4 " +
                       codecs + ' ' + (folder_ / "home/made.mov").string()));
    Movie film = open("home/made.mov");
    const FSSpec file = specOf(name);
    // Flattening writes the pieces in its own arrangement. ffmpeg would lay them out as putTitle
    // does later, and then the title would only shift everything by one distance.
    DisposeMovie(
        FlattenMovieData(film, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile));
    DisposeMovie(film);
  }
  // As another program does, into a new file or into the same one.
  void putTitle(const std::string& name, std::size_t size, bool isNewFile = true) const {
    // ffmpeg chooses the format by the extension, so the temporary file must have that of the
    // clip.
    const fs::path titled = (folder_ / "disk/titled").string() + fs::path(name).extension().string();
    // The packets are copied as they are, so their bytes stay the same and only their places
    // change. With faststart the index goes to the front, and a longer title pushes the data
    // farther back.
    ASSERT_TRUE(ffmpeg("-i " + (folder_ / name).string() +
                       " -map 0 -c copy -movflags faststart -metadata title=" + std::string(size, 't') + ' ' +
                       titled.string()));
    // Writing into the file keeps it the same one for a program that has it open; the rename in
    // the next line puts another file under its name. Open projects have to cope with both.
    if (!isNewFile) std::ofstream(folder_ / name, std::ios::binary) << contentsOf(titled);
    if (isNewFile) fs::rename(titled, folder_ / name);
  }

  // Whether the movie can be copied with all that it plays.
  bool isExported(Movie movie) const {
    // Flattening has to read each piece of data that the movie plays, so it gives no movie when
    // one of them cannot be had. That makes it a stricter question than whether the project opens.
    // The pointer is only tested after DisposeMovie, not followed.
    const FSSpec file = specOf("home/exported.mov");
    const Movie exported =
        FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile);
    if (exported) DisposeMovie(exported);
    return exported;
  }
  bool isProjectExported() const {
    Movie movie = open("home/project/film.mov");
    const bool isIt = isExported(movie);
    DisposeMovie(movie);
    return isIt;
  }

  // What the project plays; nothing when its clip is not found.
  std::string plays(std::uint32_t flags = newMovieDontAskUnresolvedDataRefs) const {
    // A project of which nothing can be played does not open, and the answer is an empty text.
    // Where only some clips are missing it opens, and toldBy gives an error number in place of
    // each missing sample. Flags of 0 let the user be asked for the clip; the default does not.
    Movie movie = open("home/project/film.mov", flags);
    const std::string told = movie ? toldBy(movie) : "";
    if (movie) DisposeMovie(movie);
    return told;
  }

  // Names in this class are relative to this folder. It has to be set before the constructor
  // creates anything in it.
  const fs::path folder_ = scratchFolder();

  // The result of the conversion is not checked. makeFilm and save also pass names of files that
  // are yet to be written.
  FSSpec specOf(const std::string& name) const {
    FSSpec file;
    NativePathNameToFSSpec((folder_ / name).c_str(), &file);
    return file;
  }
  // The caller owns the handle; the callers here hand it to an OwnedHandle.
  Handle aliasOf(const std::string& name) const {
    const FSSpec file = specOf(name);
    Handle alias = nullptr;
    EXPECT_EQ(KMNewAlias(&file, &alias, true), noErr);
    return alias;
  }
  // Gives nullptr on an error, so callers that expect a clip to be missing must test the result.
  // The movie belongs to the caller, who disposes of it or passes it to saveNew.
  Movie open(const std::string& name, std::uint32_t flags = newMovieDontAskUnresolvedDataRefs) const {
    const OwnedHandle file(aliasOf(name));
    Movie movie = nullptr;
    const OSErr error = NewMovieFromDataRef(&movie, flags, nullptr, file, 'alis');
    return error == noErr ? movie : nullptr;
  }
};

// Cuts off what stands before the first blank and keeps that blank, so "0 boom tick" becomes "
// boom tick". An empty text has no blank, and substr then throws, which fails the test: use it
// only where the project is expected to open.
std::string samplesIn(const std::string& told) { return told.substr(told.find(' ')); }

// The same seed gives the same text on each run, and a shorter text is the beginning of a longer
// one of that seed. Texts of different seeds stand for different contents that look alike in kind.
std::string letters(std::uint32_t seed, std::size_t count = 3000) {
  std::string text(count, ' ');
  for (char& letter : text) {
    // Unsigned arithmetic wraps around at 32 bits, as intended here. The lower bits of such a
    // sequence repeat soon, so the upper 16 are used. From seed 1 comes 1,103,527,590; shifted by
    // 16 that is 16,838, whose remainder by 26 is 16, the letter q.
    seed = seed * 1'103'515'245 + 12'345;
    letter = static_cast<char>('a' + (seed >> 16) % 26);
  }
  return text;
}

}  // namespace

// Cameras give many films the same name.
TEST_F(LostClips, AreFoundAgainButNeverReplacedByOthersOfTheirName) {
  // Three places for a clip of one name: where the project saw it, somewhere else, and beside the
  // project.
  const std::string clip = "disk/card/clip.mov", inHome = "home/films/clip.mov",
                    beside = "home/project/clip.mov";
  // What happens to the clip after the project was saved, and whether the project should then play
  // what it played before. If not, it must play nothing, not what lies there now. The steps within
  // one case are joined by commas, so they run from left to right.
  const struct {
    const char* name;
    Samples lost;
    std::function<void()> happens;
    bool isFound;
  } cases[] = {
      {"another elsewhere", dog, [&] { remove(clip), makeFilm(inHome, cat); }, false},
      {"another beside the project", dog, [&] { remove(clip), makeFilm(beside, cat); }, false},
      {"another in its place", dog, [&] { makeFilm(clip, cat); }, false},
      {"a copy elsewhere, another beside the project", dog,
       [&] { copy(clip, inHome), remove(clip), makeFilm(beside, cat); }, true},
      {"saved again, then copied", dog, [&] { saveAgain(clip), copy(clip, inHome), remove(clip); }, true},
      {"saved again in its place", dog, [&] { saveAgain(clip); }, true},
      // All samples have one size, so nothing tells the two apart.
      {"another that looks alike", beat, [&] { remove(clip), makeFilm(inHome, waltz); }, false},
      {"renamed, another that looks alike", beat,
       [&] { fs::rename(folder_ / clip, folder_ / "home/films/beat.mov"), makeFilm(beside, waltz); }, true},
      {"a copy that looks like others", beat, [&] { copyWithDate(clip, inHome), remove(clip); }, true},
      {"another of the same length and date", beat,
       [&] {
         // The date must be read before the clip is removed. The other film gets it, and has the
         // same sizes as well, so neither length nor date gives it away.
         const auto date = fs::last_write_time(folder_ / clip);
         remove(clip), makeFilm(inHome, rumba), setDateOf(inHome, date);
       },
       false},
      {"one that looks alike, of another date", beat,
       [&] { copy(clip, inHome), remove(clip), setDateOf(inHome, fs::file_time_type::clock::now() + 1h); },
       false},
      {"a link that leads nowhere", dog, [&] { remove(clip), fs::create_symlink("nowhere", folder_ / clip); },
       false},
      {"rendered anew", dog, [&] { renderAnew(clip, cat); }, false},
      {"... shorter, with the same beginning", sleepy, [&] { renderAnew(clip, {"a dog"}); }, false},
      {"... and moved", dog,
       [&] { renderAnew(clip, cat), fs::rename(folder_ / clip, folder_ / "home/films/cat.mov"); }, false},
      {"... as it was", dog, [&] { renderAnew(clip, dog); }, true},
      {"rendered anew in samples of another size", beat,
       [&] {
         // Samples of 4 and 10 bytes take the place of four with 4 bytes each: 14 bytes where 16
         // were.
         renderAnew(clip, {"long", "short ones"});
       },
       false},
      {"without its track, in its place", beat, [&] { saveAgain(clip, true); }, true},
      {"a copy in its place", beat, [&] { copy(clip, inHome), remove(clip), copy(inHome, clip); }, true},
  };
  for (const auto& c : cases) {
    // One case leaves a link in this place. Removing takes away the link itself, so that the next
    // film is not written to where it leads.
    fs::remove(folder_ / clip);
    makeFilm(clip, c.lost);
    makeProject({clip});
    const std::string before = plays();
    // Otherwise a project that never played would pass the cases in which nothing is expected.
    EXPECT_NE(before, "") << c.name;
    c.happens();
    EXPECT_EQ(plays(), c.isFound ? before : "") << c.name;
    // A film left here by one case could be found in the next one. The old project goes with its
    // folder.
    for (const char* each : {"home/films", "home/project"}) {
      fs::remove_all(folder_ / each);
      fs::create_directories(folder_ / each);
    }
  }
}

// Players that put a title into a film with its index in front, and programs that bring the index there, move all data.
TEST_F(LostClips, AreReadWhereAnotherProgramHasMovedTheirData) {
  // A film has its samples described one by one, while the sound of a wave file is one long run.
  // Both are moved by what is put in front of them.
  const std::string film = "disk/card/clip.mov", sound = "disk/card/clip.wav";
  const std::string start = letters(1), end = letters(2), other = letters(3);
  // 1,500 zeros and 3,000 letters, so the first half of the sound is mostly silence and only its
  // later bytes can identify it.
  const std::string heard = std::string(1500, '\0') + start;  // what it begins with says nothing
  const struct {
    const char* name;
    const std::string& clip;
    std::function<void()> happens;
    bool isFound;
  } cases[] = {
      {"index to the front", film, [&] { putIndexInFront(film, 1); }, true},
      {"a longer title", film, [&] { putIndexInFront(film, 5000); }, true},
      {"no title", film, [&] { putIndexInFront(film, 0); }, true},
      {"tags", sound, [&] { makeWave(sound, heard, 600); }, true},
      {"no tags", sound, [&] { makeWave(sound, heard); }, true},
      {"another end and a title", film,
       [&] {
         // The first half is what it was, only the second differs. The clip must still count as
         // missing, since the project plays both.
         renderAnew(film, {start.c_str(), other.c_str()}), putIndexInFront(film, 100);
       },
       false},
  };
  makeFilm(film, {start.c_str(), end.c_str()});
  makeWave(sound, heard);
  // Takes the second half, the first and the second again. So the order in the project is not that
  // in the file, and one stretch is used twice. With a film of two samples the project plays end,
  // start, end.
  const auto makeProjectOf = [&](const std::string& name) {
    Movie project = NewMovie(0);
    for (const int half : {1, 0, 1}) {
      Movie clip = open(name);
      const TimeValue duration = GetMovieDuration(clip) / 2;
      EXPECT_EQ(InsertMovieSegment(clip, project, half * duration, duration, GetMovieDuration(project)),
                noErr);
      DisposeMovie(clip);
    }
    saveNew(project);
  };
  // The cases build on each other: each changes the file that the last one left, and the project
  // stays the same as long as the clip does. It is made for the film, then for the sound, and once
  // more for the film in the last case. The strings are compared by address, which works because
  // clip is a reference.
  const std::string* played = nullptr;
  for (const auto& c : cases) {
    // A clip can get a title again after its project was saved.
    if (std::exchange(played, &c.clip) != &c.clip) makeProjectOf(c.clip);
    const std::string before = samplesIn(plays());
    c.happens();
    if (!c.isFound) {
      EXPECT_EQ(plays(), "") << c.name;
      continue;
    }
    EXPECT_EQ(samplesIn(plays()), before) << c.name;
    EXPECT_TRUE(isProjectExported()) << c.name;
    // Saving writes down where the data was found. Playing once more shows that these places are
    // right, and the next case starts from them.
    saveAgain("home/project/film.mov");
    EXPECT_EQ(samplesIn(plays()), before) << c.name << ", saved since";
  }
}

// Silence lies alike everywhere, and zeros can be room for what is yet to be recorded.
TEST_F(LostClips, AreKnownByTheLittleThatIsHeardWhereMostIsSilence) {
  const std::string sound = "disk/card/clip.wav";
  for (const char silence : {'\0', '\x80'}) {
    // 200 bytes are heard within 40,000, each time at another place, so that a few samples taken
    // at fixed places would miss them in some of the rounds.
    for (const std::size_t at : {13'000, 21'000, 34'000}) {
      std::string data(40'000, silence);
      data.replace(at, 200, letters(1, 200));
      makeWave(sound, data);
      makeProject({sound});
      const std::string before = samplesIn(plays());
      makeWave(sound, data, 600);
      EXPECT_EQ(samplesIn(plays()), before) << at << ", with tags";
      // The silence around it is the same as before, and only these 200 bytes differ. That has to
      // be enough to tell that it is another clip.
      data.replace(at, 200, letters(2, 200));
      makeWave(sound, data, 600);
      EXPECT_EQ(plays(), "") << at << ", another one";
    }
  }
  // Of another one that was copied only in part there is hardly more than the silence.
  const std::string silence(17'000, '\0');
  // The clip has 17,000 silent bytes and 23,000 others. The one that takes its place has the same
  // silence but ends after 3,000 other bytes, so a match in the silence alone must not count.
  makeWave(sound, silence + letters(1, 23'000));
  makeProject({sound});
  makeWave(sound, silence + letters(2, 3000));
  EXPECT_EQ(plays(), "");
  // A mark that begins with silence does not show where the clip is.
  const std::string knock = std::string(26'000, '\0') + letters(1, 200) + std::string(13'800, '\0');
  makeWave(sound, knock);
  Movie clip = open(sound), project = NewMovie(0);
  const TimeValue quarter = GetMovieDuration(clip) / 4;
  EXPECT_EQ(InsertMovieSegment(clip, project, quarter, 2 * quarter, 0), noErr);
  DisposeMovie(clip);
  saveNew(project);
  const std::string middle = samplesIn(plays());
  makeWave(sound, knock, 600);
  EXPECT_EQ(samplesIn(plays()), middle);
  // Where nothing at all is heard, or the same again and again, the clip begins where its file's sound does.
  std::string beats;
  while (beats.size() < 40'000) beats += letters(1, 250);
  // 250 letters repeated 160 times give 40,000 bytes that fit at many distances just as well as
  // silence does. Neither says where the clip begins, so the beginning of the sound in the file
  // has to decide.
  for (const std::string& data : {std::string(40'000, '\0'), beats}) {
    makeWave(sound, data);
    makeProject({sound});
    const std::string before = samplesIn(plays());
    makeWave(sound, data, 600);
    EXPECT_EQ(samplesIn(plays()), before);
  }
}

// What is silent there can seem to lie where it was, or anywhere; and pictures seem to be gone where there is silence now.
TEST_F(LostClips, AreReadWithTheirSilentSoundWhereAnotherProgramHasMovedBoth) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "disk/card/clip.mov", path = (folder_ / clip).string(),
                    titled = (folder_ / "home/titled.mov").string();
  // The order of the tracks varies, and in the last clip two tracks play the same silence. So the
  // pictures, which can be recognised, come before the silent sound in some clips and behind it in
  // others.
  const std::pair<std::string, std::string> clips[] = {{"r=8000:cl=mono", "-map 0 -map 1"},
                                                       {"r=8000:cl=mono", "-map 1 -map 0"},
                                                       {"r=44100:cl=stereo", "-map 0 -map 1"},
                                                       {"r=44100:cl=stereo", "-map 1 -map 1 -map 0"}};
  for (const auto& [sound, tracks] : clips) {
    ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=64x48:rate=10 -f lavfi -i anullsrc=" + sound + ' ' + tracks +
                       " -t 2 -c:v mjpeg -video_track_timescale 100 -c:a pcm_s16be " + path));
    makeProject({clip});
    const std::string before = samplesIn(plays());
    // The title grows and shrinks, so the data moves both back and forth. The project is saved
    // after each round, and the next one starts from the places written then, not from the first
    // ones.
    for (const std::size_t title : {5, 9000, 3000, 200}) {
      ASSERT_TRUE(ffmpeg("-i " + path + " -map 0 -c copy -movflags faststart -metadata title=" +
                         std::string(title, 't') + ' ' + titled));
      fs::rename(titled, path);
      // Comparing within EXPECT_TRUE keeps a failure from printing the bytes of whole pictures and
      // sounds.
      EXPECT_TRUE(samplesIn(plays()) == before) << sound << ' ' << tracks << ", a title of " << title;
      saveAgain("home/project/film.mov");
    }
  }
}

// Many pictures of a still scene, and many pieces of sound, have the size of their neighbours.
TEST_F(LostClips, AreReadInPartsThatBeginAmongSamplesOfOneSize) {
  const std::string film = "disk/card/clip.mov";
  // In the first film three neighbours have 300 bytes, so the sizes around the start of a part do
  // not say which of them it is. In the second film 300 and 400 take turns, and the same pattern
  // fits two samples further on as well.
  const std::vector<std::size_t> sizes[] = {{300, 300, 300, 400, 500}, {300, 400, 300, 400, 300}};
  const int starts[] = {10, 20};
  for (const std::size_t i : {0, 1}) {
    std::vector<std::string> samples;
    // The number of samples so far is the seed, so samples of the same size still have different
    // bytes.
    for (const std::size_t size : sizes[i])
      samples.push_back(letters(static_cast<std::uint32_t>(samples.size()), size));
    // The pointers stay valid because the vector does not grow any more.
    makeFilm(film, {samples[0].c_str(), samples[1].c_str(), samples[2].c_str(), samples[3].c_str(),
                    samples[4].c_str()});
    Movie clip = open(film), project = NewMovie(0);
    EXPECT_EQ(InsertMovieSegment(clip, project, starts[i], 20, 0), noErr);
    DisposeMovie(clip);
    saveNew(project);
    const std::string before = samplesIn(plays());
    putIndexInFront(film, 1000);
    EXPECT_EQ(samplesIn(plays()), before) << "from " << starts[i];
  }
}

// Programs that put a title into a film also write it in their own order: some of its sound, some pictures, and so on. The film
// that is joined here has them in longer pieces.
TEST_F(LostClips, AreReadWhereAnotherProgramHasMixedTheirSoundAndPicturesAnew) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // The first kind has pictures that stand alone and plain sound, the second has packed sound and
  // pictures that build on earlier ones. With -g 5 a part can begin between two complete pictures.
  const struct {
    std::string name, codecs;
  } kinds[] = {{"disk/card/clip.mov", "-c:v mjpeg -c:a pcm_s16be"},
               {"disk/card/clip.mp4", "-c:v mpeg4 -g 5 -c:a aac"}};
  struct Part {
    int start, duration;  // in tenths
  };
  // A tenth of the four seconds is 0.4 seconds, so {3, 4} plays 1.6 seconds from 1.2 on. The last
  // two projects have gaps between their parts, and the third one plays a later part first.
  const std::vector<Part> projects[] = {{{0, 10}}, {{3, 4}}, {{6, 3}, {0, 2}}, {{0, 2}, {4, 1}, {7, 3}}};
  for (const auto& [name, codecs] : kinds) {
    for (const std::vector<Part>& parts : projects) {
      const std::string what = name + " from " + std::to_string(parts.front().start);
      // Each round needs the film anew, since the one before ended with other pictures in its
      // place.
      renderJoined(name, codecs, "testsrc", "anoisesrc=r=8000:seed=1");
      Movie clip = open(name), made = NewMovie(0);
      const TimeValue tenth = GetMovieDuration(clip) / 10;
      for (const Part& each : parts) {
        EXPECT_EQ(
            InsertMovieSegment(clip, made, each.start * tenth, each.duration * tenth, GetMovieDuration(made)),
            noErr);
      }
      DisposeMovie(clip);
      saveNew(made);
      const std::string before = plays();
      // Compared below with the size after saving, to see that references were written and not the
      // pictures and sound themselves.
      const auto size = fs::file_size(folder_ / "home/project/film.mov");

      // Opened before the title is written, so this movie knows the old places while plays() reads
      // the file afresh. Saving it further below shows whether an open project also gets at the
      // new ones.
      Movie project = open("home/project/film.mov");
      putTitle(name, 1);
      EXPECT_TRUE(plays() == before) << what;
      EXPECT_TRUE(isProjectExported()) << what;
      saveNew(project);
      EXPECT_TRUE(plays() == before) << what << ", saved since";
      EXPECT_LT(fs::file_size(folder_ / "home/project/film.mov"), size + 5000) << what << ": copied";

      putTitle(name, 5000);
      EXPECT_TRUE(plays() == before) << what << ", with a longer title";

      // The same seed gives the same noise, so the sound could be found again. The pictures
      // cannot, and then the clip as a whole has to be missing.
      renderJoined(name, codecs, "testsrc2", "anoisesrc=r=8000:seed=1");
      putTitle(name, 1);
      EXPECT_TRUE(plays().empty()) << what << ", other pictures with the same sound";
    }
  }
}

// As cameras record them, of which one microphone is off.
TEST_F(LostClips, AreReadWithTheirTimecodeAndASilentTrack) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "disk/card/clip.mov";
  // The file gets pictures, noise and silence, and -timecode adds its start time as well. The
  // project then plays only the second of its six seconds.
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=64x48:rate=25 -f lavfi -i anoisesrc=r=8000:seed=1" +
             std::string(" -f lavfi -i anullsrc=r=8000:cl=mono -map 0 -map 1 -map 2 -t 6 -c:v mjpeg") +
             " -c:a pcm_s16le -timecode 10:00:00:00 " + (folder_ / clip).string()));
  Movie film = open(clip), project = NewMovie(0);
  const TimeValue second = GetMovieTimeScale(film);
  EXPECT_EQ(InsertMovieSegment(film, project, second, second, 0), noErr);
  DisposeMovie(film);
  saveNew(project);
  const std::string before = plays();
  putTitle(clip, 60);
  EXPECT_TRUE(plays() == before);
}

// Nobody sees it, but without pictures there is no film.
TEST_F(LostClips, AreExportedAfterTheyGotAnotherTimecodeOrNone) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "disk/card/clip.mov";
  // Renders beside the clip. The callers copy the result over it, so the clip stays the same file
  // while a project has it open.
  const auto render = [&](const std::string& pictures, const std::string& timecode) {
    return ffmpeg("-f lavfi -i " + pictures + "=size=64x48:rate=25 -t 1 -c:v mjpeg " + timecode + ' ' +
                  (folder_ / "home/rendered.mov").string());
  };
  ASSERT_TRUE(render("testsrc", "-timecode 10:00:00:00"));
  copy("home/rendered.mov", clip);
  makeProject({clip});
  Movie project = nullptr;
  // First the clip has another timecode, then none, while its pictures remain the same. The
  // project must be exported both times, by flattening and by conversion.
  for (const char* const timecode : {"-timecode 02:00:00:00", ""}) {
    DisposeMovie(project);
    ASSERT_TRUE(render("testsrc", timecode));
    copy("home/rendered.mov", clip);
    project = open("home/project/film.mov");
    EXPECT_TRUE(isExported(project)) << timecode;
    const OwnedHandle converted(aliasOf("home/converted.mov"));
    EXPECT_EQ(ConvertMovieToDataRef(project, nullptr, converted, 'alis', 'MooV', 'test',
                                    conversionReplacesFile, nullptr),
              noErr)
        << timecode;
  }
  // The project from the last round is still open here, so it has to notice the change of pictures
  // without being opened again.
  ASSERT_TRUE(render("testsrc2", ""));
  copy("home/rendered.mov", clip);
  EXPECT_FALSE(isExported(project));
  DisposeMovie(project);
}

// Nobody looks between the titles. Silence is known only by the pictures beside it.
TEST_F(LostClips, AreReadInPartsThatCameBeforeAndAfterTheirTitle) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // A second copy that gets no title. What the project should play is put together from it.
  const std::string clip = "disk/card/clip.mov", untouched = "disk/card/untouched.mov";
  for (const char* sound : {"anoisesrc=r=8000:seed=1", "anullsrc=r=8000:cl=mono"}) {
    renderJoined(clip, "-c:v mjpeg -c:a pcm_s16be", "testsrc", sound);
    copy(clip, untouched);
    // Appends a fifth of the film, beginning at the given tenth. Of four seconds, tenth 2 is the
    // stretch from 0.8 to 1.6 seconds and tenth 6 that from 2.4 to 3.2.
    const auto addPart = [&](const std::string& name, int tenth, Movie to) {
      Movie from = open(name);
      const TimeValue start = GetMovieDuration(from) / 10 * tenth, duration = GetMovieDuration(from) / 5;
      EXPECT_EQ(InsertMovieSegment(from, to, start, duration, GetMovieDuration(to)), noErr);
      DisposeMovie(from);
    };
    Movie project = NewMovie(newMovieActive), other = NewMovie(newMovieActive),
          expected = NewMovie(newMovieActive);
    for (const int tenth : {2, 6}) addPart(untouched, tenth, expected);
    // The first part is taken before any title, the second after the title of 100 letters, and
    // then a title of 5,000 moves everything again. So the project has two sets of places in one
    // and the same file, and neither is right any more. The title must go into the same file each
    // time, hence the false.
    addPart(clip, 2, project);
    putTitle(clip, 100, false);
    addPart(clip, 6, other);
    EXPECT_EQ(InsertMovieSegment(other, project, 0, GetMovieDuration(other), GetMovieDuration(project)),
              noErr);
    putTitle(clip, 5000, false);
    GetMovieStatus(project, nullptr);  // nobody can show such pictures here
    EXPECT_TRUE(toldBy(project) == toldBy(expected)) << sound;
    for (Movie each : {other, expected}) DisposeMovie(each);
    saveNew(project);
    EXPECT_FALSE(plays().empty()) << sound;
  }
}

// Nobody looks at either film between the titles.
TEST_F(LostClips, AreCopiedFromAnOpenProjectAfterEachOfTheirTitles) {
  const std::string clip = "disk/card/clip.mov", titled = "disk/card/titled.mov", film = letters(1, 9000),
                    credits = letters(2, 5000);
  makeFilm(clip, {film.c_str(), credits.c_str()});
  makeProject({clip});
  Movie project = open("home/project/film.mov"), other = NewMovie(newMovieActive);
  std::string expected = "0";
  for (const std::size_t title : {5000, 100, 3000}) {
    // putIndexInFront would put a new file in place of the clip. Working on a copy and writing its
    // bytes back keeps the file that the project has open.
    copy(clip, titled);
    putIndexInFront(titled, title);
    copy(titled, clip);
    // The project is appended after each title without having been looked at, so each of the three
    // copies has to get the places that are right at that moment. None may keep those of the round
    // before.
    EXPECT_EQ(InsertMovieSegment(project, other, 0, GetMovieDuration(project), GetMovieDuration(other)),
              noErr);
    expected += ' ' + film + ' ' + credits;
  }
  EXPECT_TRUE(toldBy(other) == expected);
  for (Movie each : {project, other}) DisposeMovie(each);
}

// Programs that write titles often make a new file, which takes the place of the one that the open project reads.
TEST_F(LostClips, AreNotCopiedWhenTheyGetATitleInANewFile) {
  const std::string clip = "disk/card/clip.mov", film = letters(1, 9000), credits = letters(2, 5000);
  makeFilm(clip, {film.c_str(), credits.c_str()});
  Movie whole = open(clip), beginning = NewMovie(0);
  const TimeValue sample = GetMovieDuration(whole) / 2;
  // The whole clip is inserted and its second half deleted afterwards, so the project has once
  // referred to the end as well, though it plays only the beginning.
  EXPECT_EQ(InsertMovieSegment(whole, beginning, 0, 2 * sample, 0), noErr);
  DisposeMovie(whole);
  EXPECT_EQ(DeleteMovieSegment(beginning, sample, sample), noErr);
  saveNew(beginning);
  // In two rounds the end is what it was, in the other two it is something else. As the project
  // does not play it, that must make no difference.
  for (const std::string& end : {credits, letters(3, 9000)}) {
    for (const int title : {0, 5000}) {
      Movie project = open("home/project/film.mov");
      makeFilm("disk/card/titled.mov", {film.c_str(), end.c_str()});
      putIndexInFront("disk/card/titled.mov", title);
      fs::rename(folder_ / "disk/card/titled.mov", folder_ / clip);
      // The clip was replaced after the project was opened, and the project is now saved over its
      // own file. Finding the text of the film in there would mean that the clip was copied
      // instead of referred to.
      save(project, "home/project/film.mov");
      EXPECT_EQ(contentsOf(folder_ / "home/project/film.mov").find(film), std::string::npos) << title;
      EXPECT_TRUE(toldBy(project).starts_with("0 " + film + ' ')) << title;
      EXPECT_TRUE(plays().starts_with("0 " + film + ' ')) << title;
      DisposeMovie(project);
    }
  }
}

// Whoever tidies up gives films a title, and puts them into folders.
TEST_F(LostClips, AreFoundWhereTheyWereMovedAfterTheyGotATitle) {
  const std::string clip = "disk/card/clip.mov", other = "home/films/clip.mov";
  makeFilm(clip, {letters(1, 9000).c_str(), letters(2, 5000).c_str()});
  makeProject({clip});
  const std::string before = plays();
  // This one has the same name and the same second sample. Only the first tells that it is another
  // film, so finding the credits must not be enough.
  makeFilm(other, {letters(3, 9000).c_str(), letters(2, 5000).c_str()});
  for (const int title : {5000, 0}) {
    putIndexInFront(clip, title);
    // Once the clip goes into a folder below its old one, once beside the project. It is moved
    // back after each, as the next title is put into it at its first place.
    for (const std::string moved : {"disk/card/old/clip.mov", "home/project/clip.mov"}) {
      fs::create_directories((folder_ / moved).parent_path());
      fs::rename(folder_ / clip, folder_ / moved);
      EXPECT_TRUE(plays() == before) << moved << ", a title of " << title;
      EXPECT_TRUE(isProjectExported()) << moved << ", a title of " << title;
      fs::rename(folder_ / moved, folder_ / clip);
    }
  }
}

// A project that stays open refers to them by the names that they get later.
TEST_F(LostClips, AreNotCopiedWhenTheyAreRenamedAfterTheyGotATitleInANewFile) {
  const std::string clip = "disk/card/clip.mov", film = letters(1, 9000);
  makeFilm(clip, {film.c_str(), "the end"});
  makeProject({clip});
  const std::string before = plays();
  Movie project = open("home/project/film.mov");
  copy(clip, "disk/card/titled.mov");
  putIndexInFront("disk/card/titled.mov", 5000);
  // The project still has the former file open, while another with the same contents at other
  // places now has its name.
  fs::rename(folder_ / "disk/card/titled.mov", folder_ / clip);
  // The first save has to make the project refer to the new file. Only then can the second, after
  // the rename, write down the name birthday.mov.
  save(project, "home/project/film.mov");
  fs::rename(folder_ / clip, folder_ / "disk/card/birthday.mov");
  saveNew(project);
  EXPECT_EQ(contentsOf(folder_ / "home/project/film.mov").find(film), std::string::npos);
  EXPECT_EQ(plays(), before);
}

// Other pictures would be heard as noise in place of the silence between them.
TEST_F(LostClips, AreMissingWithTheirSilentSoundWhenTheyWereRenderedAnew) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "disk/card/clip.mov";
  const auto render = [&](const std::string& pictures) {
    return ffmpeg("-f lavfi -i " + pictures + "=size=64x48:rate=10 -f lavfi -i anullsrc=r=44100:cl=mono" +
                  " -t 1 -c:v mjpeg -c:a pcm_s16be " + (folder_ / "home/rendered.mov").string());
  };
  ASSERT_TRUE(render("testsrc"));
  copy("home/rendered.mov", clip);
  makeProject({clip});
  EXPECT_NE(plays(), "");
  // Bytes of the other pictures would be heard as noise.
  Movie project = NewMovie(newMovieActive), film = open(clip);
  EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film), 0), noErr);
  DisposeMovie(film);
  ASSERT_TRUE(render("testsrc2"));
  copy("home/rendered.mov", clip);
  EXPECT_EQ(plays(), "");
  // Track 2 is the silent one. A request for its first sample has to fail like one for the
  // pictures, although the place it names still lies within a readable file.
  const OwnedHandle data(QRMemNewHandle(0));
  Size size = 0;
  EXPECT_EQ(GetMediaSample(GetTrackMedia(GetMovieIndTrack(project, 2)), data, 0, &size, 0, nullptr, nullptr,
                           nullptr, nullptr, 1, nullptr, nullptr),
            unresolvedDataRef);
  DisposeMovie(project);
}

// Its pictures and its silent microphones lie in thousands of places: one search answers for all tracks.
TEST_F(LostClips, DoNotHoldUpTheProgramWhenLongOnesAreRenderedAnew) {
  // The limit below is a fixed amount of processor time, which says nothing on a slower setup.
  if (slownessOfTests > 1) GTEST_SKIP() << "the first machine tells how long it takes";
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "disk/card/clip.mov";
  // Twelve tracks of the same silence, and 60 seconds with 25 pictures each make 1,500 pictures.
  std::string microphones;
  for (int i = 0; i < 12; ++i) microphones += " -map 1";
  const auto render = [&](const std::string& pictures) {
    return ffmpeg("-f lavfi -i " + pictures + "=size=16x16:rate=25 -f lavfi -i anullsrc=r=8000:cl=mono" +
                  " -map 0" + microphones + " -t 60 -c:v mjpeg -c:a pcm_s16le " +
                  (folder_ / "home/rendered.mov").string());
  };
  ASSERT_TRUE(render("testsrc"));
  copy("home/rendered.mov", clip);
  makeProject({clip});
  Movie project = open("home/project/film.mov");
  ASSERT_TRUE(render("testsrc2"));
  copy("home/rendered.mov", clip);
  // std::clock counts the processor time of this process. Asking for the movie and then for each
  // of its 13 tracks has to stay below one second together, so the search must not start again for
  // each track.
  const std::clock_t start = std::clock();
  EXPECT_EQ(GetMovieStatus(project, nullptr), unresolvedDataRef);
  for (std::int32_t i = 1; i <= GetMovieTrackCount(project); ++i)
    EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(project, i)), unresolvedDataRef) << i;
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
  DisposeMovie(project);
}

// Nobody has heard it before, and the project is saved only then.
TEST_F(LostClips, LeaveNoNoiseInSavedProjectsWhereTheyWereSilent) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "disk/card/clip.mov";
  const auto render = [&](const std::string& pictures) {
    return ffmpeg("-f lavfi -i " + pictures + ":rate=10 -f lavfi -i anullsrc=r=8000:cl=mono -t 2" +
                  " -c:v mjpeg -c:a pcm_s16le " + (folder_ / "home/rendered.mov").string());
  };
  ASSERT_TRUE(render("testsrc=size=64x48"));
  copy("home/rendered.mov", clip);
  // The project is not saved before the clip changes, and its tracks are checked for the first
  // time afterwards.
  Movie project = NewMovie(newMovieActive), film = open(clip);
  EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film), 0), noErr);
  DisposeMovie(film);
  // Larger pictures take more bytes, so other bytes lie where the silence was.
  ASSERT_TRUE(render("testsrc2=size=320x240"));
  copy("home/rendered.mov", clip);
  EXPECT_EQ(GetMovieStatus(project, nullptr), unresolvedDataRef);
  saveNew(project);
  EXPECT_TRUE(plays().empty());
}

// Some programs make room for all of a file before they copy or download it.
TEST_F(LostClips, AreThereOnceTheRestOfThemHasArrivedInItsPlace) {
  const std::string clip = "disk/card/clip.mov", rest = letters(2, 5000);
  makeFilm(clip, {letters(1, 9000).c_str(), rest.c_str()});
  makeProject({clip});
  const std::string before = plays(), all = contentsOf(folder_ / clip);
  std::string some = all;
  // Puts as many zeros in place of the second sample, so the file keeps its length and its index
  // and only this sample is not there yet.
  some.replace(some.find(rest), rest.size(), rest.size(), '\0');
  const auto write = [&](const std::string& bytes) {
    std::ofstream(folder_ / clip, std::ios::binary) << bytes;
  };
  write(some);
  // The project takes in the clip while half of it is zeros, so it must not remember those zeros
  // as what the clip contains. Once the rest is written, it has to play all of it.
  Movie project = NewMovie(newMovieActive), film = open(clip);
  EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film), 0), noErr);
  DisposeMovie(film);
  EXPECT_NE(toldBy(project), before);
  write(all);
  EXPECT_EQ(GetMovieStatus(project, nullptr), noErr);
  EXPECT_TRUE(toldBy(project) == before);
  DisposeMovie(project);
}

// Then some of them seem to lie where they were.
TEST_F(LostClips, AreReadWhereAnotherProgramHasMixedTheirSoundAndPicturesALittleDifferently) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "disk/card/clip.mov", path = (folder_ / clip).string(),
                    mixed = (folder_ / "home/mixed.mov").string();
  ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc2=size=160x120:rate=25 -f lavfi -i anoisesrc=r=44100:seed=1 -t 3" +
                     std::string(" -c:v mjpeg -c:a aac -b:a 64k -audio_preload 700000 ") + path));
  Movie project = NewMovie(newMovieActive), film = open(clip);
  EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film) / 2, 0), noErr);
  DisposeMovie(film);
  const std::string before = toldBy(project);
  ASSERT_TRUE(ffmpeg("-i " + path + " -map 0 -c copy -max_interleave_delta 1 " + mixed));
  // Had the second run laid out everything as before, the test would prove nothing.
  EXPECT_NE(contentsOf(mixed), contentsOf(path));
  fs::rename(mixed, path);
  GetMovieStatus(project, nullptr);
  saveNew(project);
  EXPECT_TRUE(plays() == before);
}

TEST_F(LostClips, AreReadWhereTheyLieNowAlsoWhenWhatWasCutOffHasChanged) {
  const std::string clip = "disk/card/clip.mov";
  const std::string title = letters(1), film = letters(2, 9000), credits = letters(3, 5000);
  const std::string longer = letters(4, 7000), other = letters(5, 9000);
  makeFilm(clip, {title.c_str(), film.c_str(), credits.c_str()});
  Movie played = open(clip), project = NewMovie(0);
  const TimeValue sample = GetMovieDuration(played) / 3;
  EXPECT_EQ(InsertMovieSegment(played, project, 0, 3 * sample, 0), noErr);
  DisposeMovie(played);
  // The end is cut off first. Deleting the beginning first would move everything forward, and the
  // times for the other cut would be wrong. What remains is the middle sample.
  DeleteMovieSegment(project, 2 * sample, sample);
  DeleteMovieSegment(project, 0, sample);
  saveNew(project);
  const struct {
    const char* name;
    Samples samples;
    bool isThere;
  } cases[] = {
      {"longer credits", {title.c_str(), film.c_str(), longer.c_str()}, true},
      {"a longer title", {longer.c_str(), film.c_str(), credits.c_str()}, true},
      {"no credits", {title.c_str(), film.c_str()}, true},
      {"another film", {title.c_str(), other.c_str(), credits.c_str()}, false},
  };
  for (const auto& c : cases) {
    // Each case writes into the same file and then puts the index in front, so the film lies
    // elsewhere in addition to what changed around it. With the longer title it has 7,000 bytes
    // before it instead of 3,000.
    renderAnew(clip, c.samples);
    putIndexInFront(clip, 100);
    const std::string told = plays();
    // Looks for the film's text and not for the whole answer, as what was cut off may be told
    // differently from case to case.
    EXPECT_EQ(told.find(film) != told.npos, c.isThere) << c.name;
    for (const std::string* each : {&longer, &other})
      EXPECT_EQ(told.find(*each), told.npos) << c.name << ": nobody may take it for the film's";
  }
}

TEST_F(LostClips, AreAskedForOnceWhereAFolderHasMoved) {
  makeFilm("disk/card/clip.mov", beat);
  makeFilm("disk/card/more.mov", waltz);
  makeProject({"disk/card/clip.mov", "disk/card/more.mov"});
  const std::string before = plays();
  fs::copy(folder_ / "disk/card", folder_ / "home/films");
  // The samples of both clips have one size, and only their date could vouch for the copies. With
  // another one they are not taken without asking.
  for (const char* each : {"home/films/clip.mov", "home/films/more.mov"})
    setDateOf(each, fs::file_time_type::clock::now() + 1h);
  fs::remove_all(folder_ / "disk/card");
  EXPECT_EQ(plays(), "");

  setenv("HOME", (folder_ / "home/films").c_str(), 1);  // where the panel begins
  // The script makes only one choice, of the file that begins with c. The second clip has to be
  // found from the folder of the first, or the project would not play as before.
  InputScript user;
  user.type(keyEscape, '\x1B').type(0, 'c').type(keyReturn, '\r');
  EXPECT_EQ(plays(0), before);
}

// It was read where it had lain before, which is something else now.
TEST_F(LostClips, AreReadWhereTheyLieNowWhenTheUserShowsThemWithANewNameAndTitle) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, {letters(1, 9000).c_str(), letters(2, 5000).c_str()});
  makeProject({clip});
  const std::string before = plays();
  putIndexInFront(clip, 5000);
  // Now name, folder and the places of the data are all different, so the project cannot find the
  // clip by itself.
  fs::rename(folder_ / clip, folder_ / "home/films/birthday.mov");
  EXPECT_EQ(plays(), "");

  setenv("HOME", (folder_ / "home/films").c_str(), 1);  // where the panel begins
  InputScript user;
  user.type(keyEscape, '\x1B').type(0, 'b').type(keyReturn, '\r');
  EXPECT_TRUE(plays(0) == before);
}

// Programs that put a title into a clip also mix its sound and pictures anew. All of it was noise.
TEST_F(LostClips, StayMissingWhenTheUserShowsAFileWithOtherSamplesInTheirPlaces) {
  const std::string clip = "disk/card/clip.mov";
  const std::string first = letters(1, 9000), second = letters(2, 5000), third = letters(3, 7000);
  makeFilm(clip, {first.c_str(), second.c_str(), third.c_str()});
  makeProject({clip});
  remove(clip);
  // The same three samples in another order: 7,000, 9,000 and 5,000 bytes where 9,000, 5,000 and
  // 7,000 lay. The project's places would cut across them, so even a file that the user chose must
  // be refused.
  makeFilm("home/films/birthday.mov", {third.c_str(), first.c_str(), second.c_str()});

  setenv("HOME", (folder_ / "home/films").c_str(), 1);  // where the panel begins
  InputScript user;
  user.type(keyEscape, '\x1B').type(0, 'b').type(keyReturn, '\r');
  EXPECT_EQ(plays(0), "");
}

TEST_F(LostClips, StayWhatTheyAreInFilmsThatAreSavedMeanwhile) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, dog);
  makeFilm("disk/card/more.mov", dog);
  // The second clip stays, so the project can always be opened and saved while the first one is
  // something else.
  makeProject({clip, "disk/card/more.mov"});
  const std::string before = plays();
  copy(clip, "home/kept");
  remove(clip);
  makeFilm(clip, cat);
  const std::string without = plays();
  EXPECT_NE(without, before);
  EXPECT_FALSE(isProjectExported()) << "with a part of the other film";
  // Saves the project while one clip is missing. It must neither forget that clip nor accept the
  // other film for it, which the last lines show when the right one is back.
  saveAgain("home/project/film.mov");
  EXPECT_EQ(samplesIn(plays()), samplesIn(without));
  copy("home/kept", clip);
  EXPECT_EQ(samplesIn(plays()), samplesIn(before));
  EXPECT_TRUE(isProjectExported());
}

// What was saved must not vouch for what the clip has become meanwhile.
TEST_F(LostClips, AreMissingWhenTheyWereRenderedAnewWhileTheirProjectWasOpen) {
  const std::string clip = "disk/card/clip.mov";
  for (const bool isNew : {false, true}) {
    makeFilm(clip, dog);
    makeProject({clip});
    Movie project = open("home/project/film.mov");
    // In the second round the project is not the one read from the disk but a new movie with the
    // clip inserted, which has not been saved yet.
    if (isNew) {
      DisposeMovie(std::exchange(project, NewMovie(0)));
      Movie film = open(clip);
      EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film), 0), noErr);
      DisposeMovie(film);
    }
    // The clip changes between opening and saving. If the project noted the bytes that it finds
    // while saving, it would take the cat for its clip from then on.
    renderAnew(clip, cat);
    saveNew(project);
    EXPECT_EQ(plays(), "") << isNew;
    // The path leads from home/project up to the common folder and down again, so the clip can
    // still be found after both folders have moved together.
    EXPECT_NE(contentsOf(folder_ / "home/project/film.mov").find("../../" + clip), std::string::npos)
        << "both folders can move before it is back";
    renderAnew(clip, dog);
    EXPECT_NE(plays(), "") << isNew;
  }
}

TEST_F(LostClips, AreKnownAgainWhenTheirProjectWasSavedWhileSilenceLayInTheirPlace) {
  const std::string clip = "disk/card/clip.mov", text = letters(1, 12000);
  makeFilm(clip, {text.c_str()});
  makeProject({clip});
  const std::string before = plays(), film = contentsOf(folder_ / clip);
  EXPECT_EQ(samplesIn(before), " " + text);
  Movie project = open("home/project/film.mov");
  // As long as the film, but zeros throughout except for 2,000 letters. These begin 8,500 bytes
  // into the sample and end at 10,500 of its 12,000.
  std::string other(film.size(), '\0');
  other.replace(film.find(text) + 8500, 2000, letters(2, 2000));
  std::ofstream(folder_ / clip, std::ios::binary) << other;
  EXPECT_EQ(GetMovieStatus(project, nullptr), unresolvedDataRef) << "something lies between the marks";
  // The project is saved while its clip is not there. What it knew of the clip from before has to
  // be kept, and not replaced by zeros.
  saveNew(project);
  std::ofstream(folder_ / clip, std::ios::binary) << film;
  EXPECT_EQ(plays(), before);
}

TEST_F(LostClips, AreMissingWhenOnlyTheirEndWasRenderedAnew) {
  const std::string clip = "disk/card/clip.mov";
  // Of 23,000 bytes only the last 3,000 differ, and the sizes are the same. Looking only at the
  // beginning of the clip would miss the change.
  const std::string film(20'000, 'f'), credits(3000, 'c'), corrected(3000, 'd');
  makeFilm(clip, {film.c_str(), credits.c_str()});
  makeProject({clip});
  renderAnew(clip, {film.c_str(), corrected.c_str()});
  EXPECT_EQ(plays(), "") << "other pictures end at other places, and would be noise";
  renderAnew(clip, {film.c_str(), credits.c_str()});
  EXPECT_NE(plays(), "");
}

// What nobody plays may change. But when it is played again, it must not be taken from the other clip.
TEST_F(LostClips, AreThereWhenOnlyWhatWasCutOffWasRenderedAnew) {
  const std::string clip = "disk/card/clip.mov";
  const std::string title = letters(1), film = letters(2, 9000), credits = letters(3, 9000),
                    more = letters(4, 9000), corrected = letters(5, 9000), other = letters(6, 9000),
                    retitled = letters(7);
  makeFilm(clip, {title.c_str(), film.c_str(), credits.c_str(), more.c_str()});
  makeProject({clip});
  Movie project = open("home/project/film.mov");
  const TimeValue sample = GetMovieDuration(project) / 4;
  // Remembers the project with all four samples. At the end of the test it is brought back, and
  // then the parts that were cut off count again.
  const MovieEditState before = NewMovieEditState(project);
  DeleteMovieSegment(project, 2 * sample, 2 * sample);
  DeleteMovieSegment(project, 0, sample);
  const OwnedHandle file(aliasOf("home/project/film.mov"));
  ComponentInstance storage = nullptr;
  // Updates the project on the disk while the movie stays open, so that each case can ask both:
  // the open one by its status, the saved one by plays().
  ASSERT_EQ(OpenMovieStorage(file, 'alis', dataRefCanRead | dataRefCanWrite, &storage), noErr);
  EXPECT_EQ(UpdateMovieInStorage(project, storage), noErr);
  EXPECT_EQ(CloseMovieStorage(storage), noErr);
  const struct {
    const char* name;
    Samples samples;
    bool isThere;
  } cases[] = {
      {"other credits", {title.c_str(), film.c_str(), corrected.c_str(), other.c_str()}, true},
      {"another title", {retitled.c_str(), film.c_str(), credits.c_str()}, true},
      {"without credits", {title.c_str(), film.c_str()}, true},
      {"another film", {title.c_str(), other.c_str(), credits.c_str(), more.c_str()}, false},
  };
  for (const auto& c : cases) {
    renderAnew(clip, c.samples);
    EXPECT_EQ(GetMovieStatus(project, nullptr), c.isThere ? noErr : unresolvedDataRef) << c.name;
    const std::string told = plays();
    EXPECT_EQ(told.find(film) != told.npos, c.isThere) << c.name;
    for (const std::string* each : {&corrected, &other, &retitled})
      EXPECT_EQ(told.find(*each), told.npos) << c.name << ": nobody may take it for the film's";
  }
  // The film is there but the credits are not. After the edit is undone the project plays both, so
  // what was accepted for the film alone must be checked again.
  renderAnew(clip, cases[0].samples);
  EXPECT_EQ(UseMovieEditState(project, before), noErr);
  EXPECT_EQ(GetMovieStatus(project, nullptr), unresolvedDataRef);
  DisposeMovieEditState(before);
  DisposeMovie(project);
}

// Its rate is not the film's, so a little more is read than what is played.
TEST_F(LostClips, AreHeardUpToACutBehindWhichTheyWereRenderedAnew) {
  const std::string clip = "disk/card/clip.mov";
  // The first 4,000 frames have the value 0.25, the others the one that is passed. The result is
  // written into the clip's own file.
  const auto render = [&](double behindCut) {
    Movie made = NewMovie(0);
    addSoundTrack(made, 8000, 1, 8000,
                  [=](std::uint32_t frame, auto) { return frame < 4000 ? 0.25 : behindCut; });
    const FSSpec file = specOf("home/rendered");
    DisposeMovie(
        FlattenMovieData(made, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile));
    DisposeMovie(made);
    std::ofstream(folder_ / clip, std::ios::binary) << contentsOf(folder_ / "home/rendered");
  };
  render(0.25);
  Movie film = open(clip), project = NewMovie(0);
  EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film) / 2, 0), noErr);
  DisposeMovie(film);
  saveNew(project);
  const auto hear = [&] {
    Movie opened = open("home/project/film.mov");
    EXPECT_TRUE(opened);
    // Adds a silent track of another rate. It changes nothing in the mix but makes the clip's
    // sound be converted, which needs frames from both sides of a place.
    addSoundTrack(opened, 16000, 1, 8000, [](auto, auto) { return 0; });
    std::vector<float> heard = extractSound(opened, 0, 8000);
    DisposeMovie(opened);
    return heard;
  };
  const std::vector<float> before = hear();
  render(-0.5);
  const std::vector<float> after = hear();
  ASSERT_EQ(after.size(), before.size());
  // A frame of -0.5 from behind the cut would pull the last values well away from 0.25, by more
  // than 0.01.
  for (std::size_t i = 0; i < after.size(); ++i) ASSERT_NEAR(after[i], before[i], 0.01) << i;
}

TEST_F(LostClips, AreOffInOpenProjectsAsLongAsAnotherFilmLiesInTheirFile) {
  const std::string clip = "disk/card/clip.mov";
  // Its movie atom comes last.
  const auto beginToRender = [&] {
    // The literal is split behind \x14 because an f would be read as a further hexadecimal digit
    // of it.
    constexpr char head[] =
        "\0\0\0\x14"
        "ftypqt  \0\0\2\0qt  \0\0\0\x08wide\0\0\0\0mdat";
    // The data follows without any movie, as in a file that is not finished. The length is given
    // because of the zeros, and without the one that ends the literal.
    std::ofstream(folder_ / clip, std::ios::binary).write(head, sizeof head - 1) << night;
  };
  const struct {
    const char* name;
    std::function<void()> happens;
    bool isOff;
  } cases[] = {
      {"rendered anew", [&] { renderAnew(clip, cat); }, true},
      {"as it was", [&] { renderAnew(clip, dog); }, false},
      {"still being rendered", beginToRender, true},
      {"shorter", [&] { renderAnew(clip, {"a dog"}); }, true},
      {"saved with a title", [&] { renderAnew(clip, dog), saveAgain(clip); }, false},
  };
  // The project is opened once and stays open through all cases, so it has to go off and on again
  // as the file changes under it.
  makeFilm(clip, dog);
  makeProject({clip});
  Movie project = open("home/project/film.mov");
  const std::string before = toldBy(project), gone = std::to_string(unresolvedDataRef);
  for (const auto& c : cases) {
    c.happens();
    // Each of the four samples is told as missing, also in the case of the shorter film, where the
    // first sample still is what it was.
    EXPECT_EQ(toldBy(project), c.isOff ? "0 " + gone + ' ' + gone + ' ' + gone + ' ' + gone : before)
        << c.name;
    EXPECT_EQ(GetMovieStatus(project, nullptr), c.isOff ? unresolvedDataRef : noErr) << c.name;
    EXPECT_EQ(isExported(project), !c.isOff) << c.name;
  }
  DisposeMovie(project);
}

// People give clips a title, and tidy their folders, while the editor is open.
TEST_F(LostClips, AreReadWhereTheirDataLiesWhenTheyGetATitleWhileTheirProjectIsOpen) {
  const std::string film = "disk/card/clip.mov", sound = "disk/card/clip.wav", titled = "home/titled";
  const std::string start = letters(1), end = letters(2);
  const auto writeOver = [&](const std::string& name, const std::string& contents) {
    std::ofstream(folder_ / name, std::ios::binary) << contents;
  };
  const struct {
    const char* name;
    const std::string& clip;
    std::function<void()> makeTitled;
  } cases[] = {
      {"a film", film,
       [&] {
         makeFilm(titled, {start.c_str(), end.c_str()}), putIndexInFront(titled, 5000);
       }},
      {"sound", sound, [&] { makeWave(titled, start, 600); }},
  };
  for (const auto& c : cases) {
    // The title is written into the clip where it lies, into the clip after it was moved to
    // another folder, and into a new file that takes its place.
    const std::pair<const char*, bool> places[] = {
        {"disk/card/", false}, {"home/films/", false}, {"disk/card/", true}};
    for (const auto& [place, isNewFile] : places) {
      makeFilm(film, {start.c_str(), end.c_str()});
      makeWave(sound, start);
      makeProject({c.clip});
      Movie project = open("home/project/film.mov");
      // A second track that uses the same media as the first. Both have to follow when the data is
      // found elsewhere.
      EXPECT_EQ(AddClonedTrackToMovie(GetMovieIndTrack(project, 1), project, 0, nullptr), noErr);
      const std::string before = toldBy(project), contents = contentsOf(folder_ / c.clip),
                        now = place + fs::path(c.clip).filename().string();
      c.makeTitled();
      fs::rename(folder_ / c.clip, folder_ / now);
      writeOver(now, contentsOf(folder_ / titled));
      // Some programs write a second title into a new file.
      if (isNewFile) fs::rename(folder_ / titled, folder_ / now);
      // Up to here the open project still reads at the old places. GetMovieStatus is what makes it
      // look for the data, after which it plays as before.
      EXPECT_NE(toldBy(project), before) << c.name << " in " << place;
      EXPECT_EQ(GetMovieStatus(project, nullptr), noErr) << c.name << " in " << place;
      EXPECT_EQ(toldBy(project), before) << c.name << " in " << place;
      // The title goes again, and nobody looks before the project is saved. A copy of the clip has only its name.
      writeOver(now, contents);
      saveNew(project);
      // Copying and renaming back gives a file with the same name and bytes that is nevertheless
      // another one, so the saved project cannot rely on the file's identity.
      copy(now, "home/copy"), remove(now), fs::rename(folder_ / "home/copy", folder_ / now);
      EXPECT_EQ(samplesIn(plays()), samplesIn(before)) << c.name << " in " << place << ", saved";
      // Otherwise the next round could find this clip in place of its own.
      remove(now);
    }
  }
}

// Only saving marks what is played of a clip.
TEST_F(LostClips, AreReadWhereTheirDataLiesWhenTheyGetATitleBeforeTheirProjectIsSaved) {
  const std::string first = "disk/card/first.wav", clip = "disk/card/clip.wav", sound = letters(1, 64'000);
  makeWave(first, letters(2));
  makeWave(clip, sound);
  Movie project = NewMovie(newMovieActive), song = open(first), whole = open(clip);
  const TimeValue second = GetMovieTimeScale(whole);
  EXPECT_EQ(InsertMovieSegment(song, project, 0, GetMovieDuration(song), 0), noErr);
  // The clip lasts eight seconds, 64,000 bytes. The project plays seconds 5 to 7 of it, bytes
  // 40,000 to 56,000 of the sound, behind another clip. So neither its place in the project nor
  // the beginning of the file matches.
  EXPECT_EQ(InsertMovieSegment(whole, project, 5 * second, 2 * second, GetMovieDuration(project)), noErr);
  for (Movie each : {song, whole}) DisposeMovie(each);
  makeWave("home/titled", sound, 600);
  // The tags move the sound by 608 bytes before the project was ever saved, so it has no marks yet
  // by which to find it.
  std::ofstream(folder_ / clip, std::ios::binary) << contentsOf(folder_ / "home/titled");
  EXPECT_EQ(GetMovieStatus(project, nullptr), noErr);
  EXPECT_TRUE(isExported(project));
  saveNew(project);
  project = open("home/project/film.mov");
  EXPECT_EQ(GetMovieStatus(project, nullptr), noErr);
  DisposeMovie(project);
}

// A copied part has all tracks of its film, and some of them have nothing there.
TEST_F(LostClips, AreNotMissedInCopiedPartsThatPlayNothingOfThem) {
  const std::string clip = "disk/card/clip.mov", sound = "disk/card/clip.wav";
  makeFilm(clip, dog);
  makeWave(sound, letters(1));
  makeProject({clip, sound});
  Movie project = open("home/project/film.mov"), film = open(clip), part = NewMovie(newMovieActive);
  const TimeValue start = GetMovieDuration(film);
  // Only the stretch behind the film is taken. The new movie gets a track for the film too, but
  // one that plays nothing, so removing the film must not make it incomplete.
  EXPECT_EQ(InsertMovieSegment(project, part, start, GetMovieDuration(project) - start, 0), noErr);
  for (Movie each : {project, film}) DisposeMovie(each);
  saveNew(part);
  remove(clip);
  part = open("home/project/film.mov");
  EXPECT_EQ(GetMovieStatus(part, nullptr), noErr);
  EXPECT_TRUE(isExported(part));
  DisposeMovie(part);
}

// Nobody can copy what is not there any more, nor may what was there last go into the project for good.
TEST_F(LostClips, AreSavedByTheirNamesWhenTheirFileWentAfterItWasRenderedAnew) {
  const std::string clip = "disk/card/clip.mov", gone = std::to_string(unresolvedDataRef);
  const struct {
    const char* name;
    std::function<void()> happens;
    bool isBack;
  } cases[] = {
      {"deleted", [&] { renderAnew(clip, cat), remove(clip); }, false},
      {"cut short and deleted", [&] { fs::resize_file(folder_ / clip, 50), remove(clip); }, false},
      {"the old file came back",
       [&] { renderAnew(clip, cat), fs::rename(folder_ / "home/kept", folder_ / clip); }, true},
  };
  for (const auto& c : cases) {
    makeFilm(clip, dog);
    makeProject({clip});
    // Kept so that the clip can come back later, with the same bytes in another file.
    copy(clip, "home/kept");
    const std::string before = plays();
    Movie project = open("home/project/film.mov");
    c.happens();
    // The project is saved without having been looked at since the clip changed. It still has the
    // old file open, whose present contents must not be copied into the project.
    saveNew(project);
    EXPECT_EQ(plays(), c.isBack ? before : "") << c.name;
    if (!c.isBack) copy("home/kept", clip);
    EXPECT_EQ(plays(), before) << c.name;
  }
}

// The open file has another clip then, or a part of this one, and may have been put aside.
TEST_F(LostClips, ComeBackAsNewFilesWhereTheyWere) {
  const std::string clip = "disk/card/clip.mov", broken = "home/films/broken.mov";
  // Moves the changed file away while the project still has it open, so that nothing is left under
  // the clip's name.
  const auto putAside = [&] { fs::rename(folder_ / clip, folder_ / broken); };
  const struct {
    const char* name;
    std::function<void()> happens;
  } cases[] = {
      {"rendered anew", [&] { renderAnew(clip, cat); }},
      {"rendered anew and put aside", [&] { renderAnew(clip, cat), putAside(); }},
      {"cut short", [&] { fs::resize_file(folder_ / clip, 60); }},
      {"cut short and put aside", [&] { fs::resize_file(folder_ / clip, 60), putAside(); }},
      {"cut to nothing and put aside", [&] { fs::resize_file(folder_ / clip, 12), putAside(); }},
  };
  // The clip is copied under another name first and then renamed, so it arrives whole and as a new
  // file, whatever lies in its place.
  const auto bringBack = [&] {
    copy("home/kept", "disk/card/new");
    fs::rename(folder_ / "disk/card/new", folder_ / clip);
  };
  for (const auto& c : cases) {
    makeFilm(clip, dog);
    makeProject({clip});
    copy(clip, "home/kept");
    Movie project = open("home/project/film.mov");
    const std::string before = toldBy(project);
    c.happens();
    // Looks at the project while the clip is broken, so that it notices the loss before the clip
    // is back. The second half of the loop does without this look and saves instead.
    EXPECT_NE(toldBy(project), before) << c.name;
    bringBack();
    EXPECT_EQ(toldBy(project), before) << c.name;
    saveNew(project);
    EXPECT_EQ(plays(), before) << c.name;

    project = open("home/project/film.mov");
    c.happens();
    saveNew(project);
    bringBack();
    EXPECT_EQ(plays(), before) << c.name << ", saved meanwhile";
    // Some cases put nothing aside; removing a file that does not exist is no error.
    remove(broken);
  }
}

// All samples have one size, so only their bytes tell the two apart.
TEST_F(LostClips, StayMissingInWhatIsCopiedFromTheirProject) {
  makeFilm("disk/card/clip.mov", beat);
  makeFilm("disk/card/more.mov", dog);
  makeProject({"disk/card/clip.mov", "disk/card/more.mov"});
  renderAnew("disk/card/clip.mov", rumba);
  const std::string without = plays();
  // Both beat and rumba contain "boom", so its absence shows that neither the old clip nor the new
  // one is played.
  EXPECT_EQ(without.find("boom"), std::string::npos);
  Movie project = open("home/project/film.mov"), made = NewMovie(0);
  // The copy is saved in place of the project. It has to take over what the project knew of the
  // clip's bytes, as otherwise it would accept the rumba, which has the same sizes.
  EXPECT_EQ(InsertMovieSegment(project, made, 0, GetMovieDuration(project), 0), noErr);
  DisposeMovie(project);
  saveNew(made);
  EXPECT_EQ(plays(), without);
}

// Nobody can look at its bytes then, but the project knows some.
TEST_F(LostClips, AreKnownAgainInWhatIsCopiedWhileTheirDiskIsAway) {
  makeFilm("disk/card/clip.mov", beat);
  makeFilm("home/films/more.mov", dog);
  makeProject({"disk/card/clip.mov", "home/films/more.mov"});
  const std::string before = plays();
  const fs::path away = folder_.string() + ".away";
  // The whole folder goes out of the scratch folder. The other clip stays, so the project can
  // still be opened.
  fs::rename(folder_ / "disk/card", away);
  Movie project = open("home/project/film.mov"), made = NewMovie(0);
  EXPECT_NE(toldBy(project), before);
  EXPECT_EQ(InsertMovieSegment(project, made, 0, GetMovieDuration(project), 0), noErr);
  DisposeMovie(project);
  saveNew(made);
  fs::rename(away, folder_ / "disk/card");
  EXPECT_EQ(plays(), before);
  // What the project knew of the bytes went along into the copy: the right clip was accepted when
  // the disk came back, and another with the same sizes is not.
  renderAnew("disk/card/clip.mov", rumba);
  EXPECT_EQ(plays().find("boom"), std::string::npos);
}

// It has no movie yet that could be read.
TEST_F(LostClips, AreThereWhileAnotherProgramRecordsThem) {
  const std::string clip = "disk/card/clip.mp4";
  std::ofstream file(folder_ / clip, std::ios::binary);
  // The literal is split because the f behind \x14 would otherwise belong to the number. What
  // follows mdat is data up to the end of the file, and there is no index.
  constexpr char head[] =
      "\0\0\0\x14"
      "ftypisom\0\0\2\0mp41\0\0\0\0mdat";
  file.write(head, sizeof head - 1);
  Movie movie = NewMovie(0);
  const Track track = NewMovieTrack(movie, 0, 0, 0);
  const OwnedHandle alias(aliasOf(clip));
  const Media media = NewTrackMedia(track, 'vide', 600, alias, 'alis');
  const DescribedImage description;
  std::string told = "0";
  for (const std::string frame : {"one", "two, longer", "three"}) {
    // The place has to be asked for before the frame is written. The head has 28 bytes, so the
    // first frame lies at 28 with 3 bytes, the second at 31 with 11 and the third at 42 with 5.
    const SampleRefRecord sample{static_cast<std::int64_t>(file.tellp()),
                                 static_cast<std::uint32_t>(frame.size()), 10, 1, 0};
    // Without the flush the bytes could still be in the stream's buffer when the movie reads them
    // from the file.
    file << frame << std::flush;
    EXPECT_EQ(AddMediaSampleReferences64(media, description, 1, &sample, nullptr), noErr);
    told += ' ' + frame;
    EXPECT_EQ(toldBy(movie), told);
  }
  // The samples were only added to the media so far, and the track plays them from here on. The
  // rate 0x10000 is 1.0 as a fixed-point number.
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, GetMediaDuration(media), 0x10000), noErr);
  saveNew(movie);
  file << "four" << std::flush;  // and then the recorder crashes
  EXPECT_EQ(plays(), told);
}

// The copy's new track begins with a name that leads nowhere.
TEST_F(LostClips, StayMissingInCopiesWhenTheyWereRenderedAnewAndDeleted) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, beat);
  makeProject({clip});
  Movie project = open("home/project/film.mov");
  renderAnew(clip, rumba);
  remove(clip);
  const std::string missing = toldBy(project);
  // CopyMovieSelection takes only what is selected, so all of the project is.
  SetMovieSelection(project, 0, GetMovieDuration(project));
  Movie copied = CopyMovieSelection(project);
  EXPECT_EQ(toldBy(copied), missing);
  DisposeMovie(copied);
  DisposeMovie(project);
}

// Both lie in one file for the program that has it open.
TEST_F(LostClips, ArePlayedBesideWhatTheyWereWhenTheyAreInsertedAgain) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, dog);
  Movie project = NewMovie(0);
  const auto insert = [&] {
    Movie film = open(clip);
    EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film), GetMovieDuration(project)), noErr);
    DisposeMovie(film);
  };
  insert();
  // The same file now has the cat in it. The clip inserted before must be told as missing, and the
  // one inserted next must play, although both refer to one name.
  renderAnew(clip, cat);
  insert();
  const std::string gone = ' ' + std::to_string(unresolvedDataRef), lost = gone + gone + gone + gone,
                    now = " some cat sleeps and sleeps on and on, for days";
  EXPECT_EQ(toldBy(project), "0" + lost + now);
  saveNew(project);
  EXPECT_EQ(plays(), "0" + lost + now);

  // Both have one name, by which each is found in its new folder.
  for (const char* each : {"disk", "home/project"}) {
    // The clip's folder and the project's keep their places relative to each other, below a new
    // common folder. For the project's own folder the parent home has to be made first.
    fs::create_directories((folder_ / "home/films/moved" / each).parent_path());
    fs::rename(folder_ / each, folder_ / "home/films/moved" / each);
  }
  const auto playsThere = [&] {
    Movie film = open("home/films/moved/home/project/film.mov");
    const std::string told = film ? toldBy(film) : "";
    if (film) DisposeMovie(film);
    return told;
  };
  EXPECT_EQ(playsThere(), "0" + lost + now);
  renderAnew("home/films/moved/" + clip, dog);
  // With the dog back it is the other way round. The first four samples play and the later four
  // are missing, so each part is checked against its own bytes.
  EXPECT_EQ(playsThere(), "0 a dog barks at the postman again" + lost);
}

// The later clip was exported in the place of the earlier one.
TEST_F(LostClips, AreMissingInCopiesBesideADeletedClipThatHadTheirName) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, beat);
  Movie project = NewMovie(0);
  // The first round inserts beat and then writes rumba over it. The second inserts rumba and
  // writes the same again, so the file ends up with the later clip and the earlier one is lost.
  for (const Samples& next : {rumba, rumba}) {
    Movie film = open(clip);
    EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film), GetMovieDuration(project)), noErr);
    DisposeMovie(film);
    renderAnew(clip, next);
  }
  saveNew(project);
  project = open("home/project/film.mov");
  // The project is open already, so it can still read the later clip from the deleted file. The
  // copy has to tell the same of both clips as the project does.
  remove(clip);
  const std::string told = toldBy(project);
  SetMovieSelection(project, 0, GetMovieDuration(project));
  Movie copied = CopyMovieSelection(project);
  EXPECT_EQ(toldBy(copied), told);
  EXPECT_FALSE(isExported(project));
  DisposeMovie(copied);
  DisposeMovie(project);
}

TEST_F(LostClips, DoNotHideThoseInTheirPlaceThatAnotherTrackPlays) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, dog);
  makeFilm("disk/card/more.mov", beat);
  makeProject({"disk/card/more.mov", clip});
  Movie project = open("home/project/film.mov");
  renderAnew(clip, cat);
  saveNew(project);
  project = open("home/project/film.mov");
  Movie film = open(clip);
  Track from = GetMovieIndTrack(film, 1), added = nullptr;
  // The film in the clip's place gets a track of its own, beside the one whose clip is missing.
  // Both name the same file, and the missing one must not switch off the other.
  EXPECT_EQ(AddEmptyTrackToMovie(from, project, nullptr, 0, &added), noErr);
  EXPECT_EQ(InsertTrackSegment(from, added, 0, GetTrackDuration(from), 0), noErr);
  DisposeMovie(film);
  const std::string before = toldBy(project);
  EXPECT_TRUE(before.ends_with(" some cat sleeps and sleeps on and on, for days")) << before;
  saveNew(project);
  EXPECT_EQ(plays(), before);
}

TEST_F(LostClips, AreNotTakenForOthersOfTheirNameWhereTheyAreFound) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, dog);
  copy(clip, "home/kept");
  makeProject({clip});
  Movie project = open("home/project/film.mov");
  renderAnew(clip, cat);
  Movie film = open(clip);
  Track from = GetMovieIndTrack(film, 1), added = nullptr;
  EXPECT_EQ(AddEmptyTrackToMovie(from, project, nullptr, 0, &added), noErr);
  EXPECT_EQ(InsertTrackSegment(from, added, 0, GetTrackDuration(from), 0), noErr);
  DisposeMovie(film);
  saveNew(project);
  // The old clip turns up elsewhere while another film has its former place. Each track has to
  // choose by contents: the dog from home/films, the cat from disk/card.
  copy("home/kept", "home/films/clip.mov");
  EXPECT_EQ(plays(), "0 a dog barks at the postman again some cat sleeps and sleeps on and on, for days");
}

// Cameras give the same names again on each card.
TEST_F(LostClips, AreNotLookedForAmongThoseBesideWhichTheirProjectIsSaved) {
  makeFilm("disk/card/clip.mov", dog);
  makeFilm("home/project/clip.mov", cat);
  saveNew(open("disk/card/clip.mov"), "disk/card/film.mov");
  // The project now lies beside a film that has the name of its clip. A name noted relative to the
  // old folder must not be looked up in the new one.
  saveNew(open("disk/card/film.mov"));
  EXPECT_EQ(plays(), "0 a dog barks at the postman again");
  makeProject({"disk/card/film.mov"});
  EXPECT_EQ(plays(), "0 a dog barks at the postman again");
}

// All of it was white, also what was still there.
TEST_F(LostClips, AreFoundWhereTheyWereMovedAlsoWithoutTheirEnd) {
  const std::string clip = "disk/card/clip.mov", moved = "disk/card/old/clip.mov";
  makeFilm(clip, dog);
  makeFilm("home/films/here.mov", cat);
  makeProject({clip, "home/films/here.mov"});
  const std::string film = contentsOf(folder_ / clip);
  fs::create_directories(folder_ / "disk/card/old");
  fs::rename(folder_ / clip, folder_ / moved);
  // Cuts the clip within its third sample. The first two can still be read, the third and the
  // fourth end behind the file and give -39, the error for its end.
  fs::resize_file(folder_ / moved, film.find("postman"));
  EXPECT_EQ(plays(), "0 a dog barks -39 -39 some cat sleeps and sleeps on and on, for days");
  // Where nothing is left of it, the clip may still come back to its own place.
  fs::resize_file(folder_ / moved, 12);
  // The project is opened while the moved file is only 12 bytes long, and stays open as the whole
  // clip is written to its first place. That one has to win over the remains elsewhere.
  Movie project = open("home/project/film.mov");
  std::ofstream(folder_ / clip, std::ios::binary) << film;
  EXPECT_EQ(toldBy(project),
            "0 a dog barks at the postman again some cat sleeps and sleeps on and on, for days");
  DisposeMovie(project);
}

TEST_F(LostClips, AreSeenWhenTheirDiskIsPluggedInWhileTheProjectIsOpen) {
  makeFilm("disk/card/clip.mov", beat);
  makeFilm("disk/card/more.mov", dog);
  makeFilm("home/films/here.mov", cat);
  const fs::path away = folder_.string() + ".away";
  // Of the first project one clip is missing, of the second a whole track.
  for (const bool isOneTrack : {true, false}) {
    makeProject({"disk/card/clip.mov", isOneTrack ? "home/films/here.mov" : "disk/card/more.mov"});
    if (!isOneTrack) {
      Movie project = open("home/project/film.mov"), film = open("home/films/here.mov");
      // The selection is empty and lies at the beginning, so the other film is added beside the
      // clips and not behind them. That gives a track whose clips are all on the disk that goes
      // away.
      SetMovieSelection(project, 0, 0);
      EXPECT_EQ(AddMovieSelection(project, film), noErr);
      DisposeMovie(film);
      saveNew(project);
    }
    const std::string before = plays();
    fs::rename(folder_ / "disk/card", away);
    Movie project = open("home/project/film.mov", newMovieActive | newMovieDontAskUnresolvedDataRefs);
    ASSERT_TRUE(project);
    EXPECT_EQ(GetMovieStatus(project, nullptr), unresolvedDataRef);
    // A track of which nothing is there is switched off on opening. One that still has another
    // clip stays on.
    EXPECT_EQ(GetTrackEnabled(GetMovieIndTrack(project, 1)), isOneTrack);
    // Taken while the disk is away. Going back to it later must not switch the track off again,
    // since that was not an edit of the user.
    const MovieEditState state = NewMovieEditState(project);
    fs::rename(away, folder_ / "disk/card");
    // MoviesTask is what notices the disk here. That the clips are back must not mark the project
    // as changed.
    MoviesTask(project, 0);
    EXPECT_TRUE(GetTrackEnabled(GetMovieIndTrack(project, 1)));
    EXPECT_EQ(GetMovieStatus(project, nullptr), noErr);
    EXPECT_EQ(toldBy(project), before);
    EXPECT_FALSE(HasMovieChanged(project));
    // Who takes back an edit keeps the clips.
    EXPECT_EQ(UseMovieEditState(project, state), noErr);
    EXPECT_TRUE(GetTrackEnabled(GetMovieIndTrack(project, 1)));
    EXPECT_EQ(toldBy(project), before);
    DisposeMovieEditState(state);
    DisposeMovie(project);
  }
}

TEST_F(LostClips, AreSeenWhenTheyFollowTheirMovedProjectWhileThatIsOpen) {
  makeFilm("home/project/clip.mov", beat);
  makeFilm("home/films/here.mov", cat);
  makeProject({"home/project/clip.mov", "home/films/here.mov"});
  const std::string before = plays();
  const fs::path away = folder_.string() + ".away";
  fs::rename(folder_ / "home/project/clip.mov", away);
  fs::rename(folder_ / "home/project", folder_ / "home/moved");
  Movie project = open("home/moved/film.mov");
  ASSERT_TRUE(project);
  EXPECT_EQ(GetMovieStatus(project, nullptr), unresolvedDataRef);
  // The clip was out of reach when its project moved, and follows it later. The open project has
  // to look beside its present file and not where it lay when it was saved.
  fs::rename(away, folder_ / "home/moved/clip.mov");
  EXPECT_EQ(GetMovieStatus(project, nullptr), noErr);
  EXPECT_EQ(toldBy(project), before);
  DisposeMovie(project);
}

TEST_F(LostClips, AreToldFromThoseInTheirPlaceAlsoWhenBothAreGoneFromTheFile) {
  const std::string clip = "disk/card/clip.mov";
  Movie project = NewMovie(0), made = NewMovie(0);
  for (const Samples& samples : {dog, cat}) {
    renderAnew(clip, samples);
    Movie film = open(clip);
    EXPECT_EQ(InsertMovieSegment(film, project, 0, GetMovieDuration(film), GetMovieDuration(project)), noErr);
    DisposeMovie(film);
  }
  // Cuts the file under the open project, so neither clip can be read when the parts are copied.
  // The copy has to rely on what was learnt when each was inserted, and the last lines check that
  // it tells the two apart both ways.
  fs::resize_file(folder_ / clip, 12);
  EXPECT_EQ(InsertMovieSegment(project, made, 0, GetMovieDuration(project), 0), noErr);
  DisposeMovie(project);
  saveNew(made);
  renderAnew(clip, cat);
  const std::string gone = ' ' + std::to_string(unresolvedDataRef);
  EXPECT_EQ(plays(), "0" + gone + gone + gone + gone + " some cat sleeps and sleeps on and on, for days");
  renderAnew(clip, dog);
  EXPECT_EQ(plays(), "0 a dog barks at the postman again" + gone + gone + gone + gone);
}

// A damaged project tells of their bytes in any order.
TEST_F(LostClips, GetMoreSamplesWhateverTheirProjectTellsOfThem) {
  makeFilm("disk/card/clip.mov", {night.c_str(), night.c_str()});
  makeProject({"disk/card/clip.mov"});
  std::string film = contentsOf(folder_ / "home/project/film.mov");
  constexpr std::size_t type = 4, versionAndCount = 8, dataRef = 2;
  const std::size_t marks = film.find("dmrk");
  ASSERT_NE(marks, film.npos);
  // The byte to change is 4 + 8 + 2 = 14 behind the beginning of the type. The film keeps its
  // length, so everything else in it can still be read.
  film[marks + type + versionAndCount + dataRef] = 1;  // the first one lies behind all others
  std::ofstream(folder_ / "home/project/film.mov", std::ios::binary) << film;
  Movie project = open("home/project/film.mov");
  ASSERT_TRUE(project);
  const DescribedImage description;
  // Eight bytes at the beginning of the clip, before the place that the changed mark names. Adding
  // them must work although the marks are not in order.
  const SampleRefRecord sample{0, 8, 10, 1, 0};
  EXPECT_EQ(AddMediaSampleReferences64(GetTrackMedia(GetMovieIndTrack(project, 1)), description, 1, &sample,
                                       nullptr),
            noErr);
  DisposeMovie(project);
}

// Where the former clip's part lay is nothing now.
TEST_F(LostClips, AreSavedWithAShorterOneThatTookTheirPlaceAndWasDeleted) {
  const std::string clip = "disk/card/clip.mov", hour(20'000, 'z');
  makeFilm(clip, {hour.c_str(), "a dog"});
  Movie project = NewMovie(0);
  const auto insertEnd = [&] {
    Movie film = open(clip);
    const TimeValue half = GetMovieDuration(film) / 2;
    EXPECT_EQ(InsertMovieSegment(film, project, half, half, GetMovieDuration(project)), noErr);
    DisposeMovie(film);
  };
  // The first "a dog" lies behind 20,000 bytes. The file that replaces it is much shorter, so that
  // place is behind its end, while "sleeps" can still be read from the open file.
  insertEnd();
  renderAnew(clip, {"some cat", "sleeps"});
  insertEnd();
  remove(clip);
  saveNew(project);
  // The lost clip stays an error. The later one has no file any more, so it plays only if its
  // bytes went into the project when that was saved.
  EXPECT_EQ(plays(), "0 " + std::to_string(unresolvedDataRef) + " sleeps");
}

// The film goes on with what it plays of them, and can be saved again and again.
TEST_F(LostClips, AreSavedWithWhatIsPlayedWhenTheyWereCutShortAndDeleted) {
  const std::string clip = "disk/card/clip.mov", played = letters(1), cutOff = letters(2, 9000);
  makeFilm(clip, {played.c_str(), cutOff.c_str(), "the end"});
  copy(clip, "home/kept");
  const auto makeProjectOfBeginning = [&] {
    Movie film = open(clip), beginning = NewMovie(0);
    const TimeValue duration = GetMovieDuration(film);
    EXPECT_EQ(InsertMovieSegment(film, beginning, 0, duration, 0), noErr);
    DisposeMovie(film);
    // Leaves the first of three samples, after the whole clip was inserted.
    EXPECT_EQ(DeleteMovieSegment(beginning, duration / 3, duration - duration / 3), noErr);
    saveNew(beginning);
  };
  const auto cutShort = [&] {
    // Cuts 1,500 bytes into the second sample. The first, which is all that the project plays,
    // stays whole.
    fs::resize_file(folder_ / clip, contentsOf(folder_ / clip).find(cutOff) + 1500);
  };
  makeProjectOfBeginning();
  Movie project = open("home/project/film.mov");
  cutShort();
  remove(clip);
  // The file has no name any more but is still open, so this is the last chance to take its first
  // sample into the project. Below, the project is opened again and needs no clip.
  saveNew(project);
  project = open("home/project/film.mov");
  EXPECT_EQ(GetMovieStatus(project, nullptr), noErr);
  EXPECT_TRUE(toldBy(project).starts_with("0 " + played + ' '));
  saveNew(project, "home/project/again.mov");
  EXPECT_TRUE(isProjectExported());
  // Nothing is copied when the whole clip is back in its place.
  copy("home/kept", clip);
  makeProjectOfBeginning();
  project = open("home/project/film.mov");
  cutShort();
  // Here a whole clip is back under the name before the project is saved, so a reference is enough
  // and the bytes must not be copied.
  fs::rename(folder_ / "home/kept", folder_ / clip);
  saveNew(project);
  EXPECT_EQ(contentsOf(folder_ / "home/project/film.mov").find(played), std::string::npos);
}

// Many cameras write no edit list. Then nothing of a clip lies before what is heard first, but in its project the end of
// another one does, which is gone.
TEST_F(LostClips, AreNotNeededForTheSoundOfThoseBehindThem) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "home/films/clip.mp4", gone = "disk/card/gone.mp4";
  for (const char* codec : {"aac", "libmp3lame"}) {
    for (const std::string& each : {clip, gone}) {
      ASSERT_TRUE(ffmpeg(
          std::string("-f lavfi -i sine=duration=2 -use_editlist 0 -avoid_negative_ts make_zero -c:a ") +
          codec + " " + (folder_ / each).string()));
    }
    for (const bool isJoined : {false, true}) {
      Movie project = NewMovie(0);
      const auto insert = [&](const std::string& name, double length) {
        Movie film = open(name);
        const auto duration = static_cast<TimeValue>(length * GetMovieTimeScale(film));
        EXPECT_EQ(InsertMovieSegment(film, project, 0, duration, GetMovieDuration(project)), noErr);
        DisposeMovie(film);
      };
      // With this the other clip lies between two parts of the clip that remains, and without it
      // at the very beginning. Then it is cut out, so the part behind it gets a neighbour that it
      // did not have in its own file.
      if (isJoined) insert(clip, 0.5);
      const TimeValue start = GetMovieDuration(project);
      insert(gone, 1);
      const TimeValue end = GetMovieDuration(project);
      insert(clip, 1.5);
      EXPECT_EQ(DeleteMovieSegment(project, start, end - start), noErr);
      saveNew(project);
      copy(gone, "home/kept");
      remove(gone);
      EXPECT_TRUE(isProjectExported()) << codec << ' ' << isJoined;
      copy("home/kept", gone);
    }
    // Of a clip that is played to its end the last packet need not be over where that ends.
    Movie project = NewMovie(0), film = open(clip), other = open(gone);
    const TimeScale second = GetMovieTimeScale(film);
    // With the time scale of the clip its duration is not rounded when it is inserted, and the cut
    // below hits the end exactly.
    SetMovieTimeScale(project, second);
    const TimeValue length = GetMovieDuration(film);
    EXPECT_EQ(InsertMovieSegment(film, project, 0, length, 0), noErr);
    EXPECT_EQ(InsertMovieSegment(other, project, 0, length, GetMovieDuration(project)), noErr);
    // Puts ever shorter ends of the clip at the beginning, from half a second on in steps of a
    // seventh. They begin at many different places within a packet, and push the other clip on,
    // which stays the last one and is cut off below.
    for (TimeValue start = second / 2; start < length; start += second / 7)
      EXPECT_EQ(InsertMovieSegment(film, project, start, length - start, 0), noErr);
    const TimeValue end = GetMovieDuration(project);
    EXPECT_EQ(DeleteMovieSegment(project, end - length, length), noErr);
    for (Movie each : {film, other}) DisposeMovie(each);
    saveNew(project);
    remove(gone);
    EXPECT_TRUE(isProjectExported()) << codec << ", to its end";
    copy("home/kept", gone);
  }
}

// The place of its sound in the project tells nothing of that in the clip.
TEST_F(LostClips, AreWholeWhenTheyWereCutShortBehindAllThatIsHeard) {
  const std::string sound = "disk/card/clip.wav";
  makeWave(sound, letters(1, 40'000));
  Movie clip = open(sound), project = NewMovie(0);
  const TimeValue second = GetMovieTimeScale(clip);
  // The part from second 3 comes first, that from second 1 behind it. Deleting the first half
  // leaves only bytes 8,000 to 16,000 of the sound.
  EXPECT_EQ(InsertMovieSegment(clip, project, 3 * second, second, 0), noErr);
  EXPECT_EQ(InsertMovieSegment(clip, project, second, second, GetMovieDuration(project)), noErr);
  DisposeMovie(clip);
  EXPECT_EQ(DeleteMovieSegment(project, 0, GetMovieDuration(project) / 2), noErr);
  saveNew(project);
  // With its head of 44 bytes the part ends at 16,044, before the cut at 20,000. Its place in the
  // project before the deletion would point to other bytes, and must not decide.
  fs::resize_file(folder_ / sound, 20'000);
  project = open("home/project/film.mov");
  EXPECT_EQ(GetMovieStatus(project, nullptr), noErr);
  DisposeMovie(project);
}

// Cameras call the films on all their cards alike.
TEST_F(LostClips, AreSavedByTheirNamesWhenAnotherCardTookThePlaceOfTheirs) {
  const std::string clip = "disk/card/clip.mov";
  makeFilm(clip, dog);
  makeFilm("home/films/more.mov", beat);
  makeProject({clip, "home/films/more.mov"});
  Movie project = open("home/project/film.mov");
  // Keeps the clip with its date, so that it can come back as the same card would bring it.
  copyWithDate(clip, "home/kept");
  remove(clip);
  makeFilm(clip, cat);
  // Only the saving happens in this state. It must end before plays() reads the files again.
  limitDisk(wasPulledOut);
  saveNew(project);
  limitDisk(0);
  const std::string gone = ' ' + std::to_string(unresolvedDataRef);
  // The film on the other card must not be played, though it has the clip's name and place. The
  // project refers to the clip still, as the last line shows.
  EXPECT_EQ(plays(), "0" + gone + gone + gone + gone + " boom tick clap tick");
  remove(clip);
  copyWithDate("home/kept", clip);
  EXPECT_EQ(plays(), "0 a dog barks at the postman again boom tick clap tick");
}

// Packed sound of a part of a clip lies in other runs than that of the clip.
TEST_F(LostClips, AreTheSameWithAnotherDateAlsoWhenTheirSoundIsPacked) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string clip = "home/films/clip.wav";
  ASSERT_TRUE(ffmpeg("-f lavfi -i sine=duration=2 -c:a adpcm_ima_wav " + (folder_ / clip).string()));
  // The date is set back two days now and to the present below, so that the two surely differ
  // although the test takes only a moment.
  setDateOf(clip, fs::file_time_type::clock::now() - 48h);
  Movie whole = open(clip), part = NewMovie(0);
  ASSERT_TRUE(whole);
  const TimeValue duration = GetMovieDuration(whole);
  // Multiplying first keeps the fractions from becoming zero in whole numbers. Of two seconds the
  // part takes about 0.62 from 0.61 on, so it hardly begins or ends where a packet of the sound
  // does.
  EXPECT_EQ(InsertMovieSegment(whole, part, duration * 7 / 23, duration * 9 / 29, 0), noErr);
  DisposeMovie(whole);
  saveNew(part);
  setDateOf(clip, fs::file_time_type::clock::now());
  Movie project = open("home/project/film.mov");
  EXPECT_TRUE(project);
  if (project) DisposeMovie(project);
}
