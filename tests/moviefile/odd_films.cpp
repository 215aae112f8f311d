// Small films whose numbers are valid, and that nobody would make: to show, play, save and export them takes no more time
// and memory than for others.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "host/clock.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "kinemo/kinemo.h"
#include "moviefile/open/opening_instead.h"
#include "tests/support/bytes.h"
#include "tests/support/data_refs.h"
#include "tests/support/described_image.h"
#include "tests/support/host_folder.h"
#include "tests/support/slowness.h"

namespace {

using Numbers = std::initializer_list<std::uint32_t>;
using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;  // how many samples have which value

// The four bytes before the contents are one byte of version, here 0, and 24 bits of flags. A
// small number such as 1 or 15 therefore sets flags alone.
std::string fullAtom(OSType type, const std::string& contents, std::uint32_t flags = 0) {
  return atom(type, bigEndian(flags) + contents);
}
// The number of runs comes first, then each run as how many samples and which value. 'stts' and
// 'ctts' share this layout, so durations and offsets both go through here. {{2, 30'000}, {19'998,
// 0}} takes 4 + 2 * 8 = 20 bytes for 20'000 samples, not counting the header and flags.
std::string listAtom(OSType type, const Pairs& list) {
  std::string contents = bigEndian(static_cast<std::uint32_t>(list.size()));
  for (const auto& [count, value] : list) contents += bigEndian({count, value});
  return fullAtom(type, contents);
}
std::string zeros(std::size_t count) { return std::string(count, '\0'); }

// The first number is the size of the whole description: 13 numbers of four bytes, 28 zeros and
// the last 6 bytes make 86. The length 6 has to be given, since a literal that begins with a zero
// byte would otherwise end at once.
const std::string pictures =
    bigEndian<std::uint32_t>({86, 'raw ', 0, 1, 0, 0, 0, 0, 0x00100010, 72 << 16, 72 << 16, 0, 0x00010000}) +
    zeros(28) + std::string("\0\0\0\x20\xFF\xFF", 6);
// Nine numbers of four bytes make the 36. The seventh holds the channels in its upper half and the
// bits of a sample in its lower one, here 1 and 16.
const std::string sound = bigEndian<std::uint32_t>({36, 'twos', 0, 1, 0, 0, 0x00010010, 0, 8000 << 16});
// Of two channels that claim to lie apart from each other.
const std::string partedSound =
    bigEndian<std::uint32_t>({72, 'lpcm', 0, 1, 0x00020000, 0, 0x00030010, 0xFFFE0000, 0x00010000, 72,
                              0x40BF4000, 0, 2, 0x7F000000, 16, 0x2E, 4, 1});

// The counts in durations add up to the number of samples, and those in offsets come to the same
// number unless the list is empty. Durations, offsets and the start of an edit count in 8000ths of
// a second, but the length of an edit in 600ths.
struct Film {
  const char* name;
  OSType kind;
  std::string description;
  Pairs durations;
  std::uint32_t sampleSize;
  Pairs offsets = {};
  std::vector<std::uint32_t> edits = {600, 0, 0x10000};  // each: how long, from when on, and how fast
  std::uint32_t descriptionNumber = 1, tracks = 1;
};

// Writes 'mdat' first and 'moov' after it. The data is 8192 bytes for every film, however many
// samples the tables claim, so even a film of 1 << 30 samples is a small file and its later
// samples lie beyond the end of it.
std::string bytesOf(const Film& film) {
  constexpr std::uint32_t one = 0x10000;
  std::uint32_t count = 0;
  for (const auto& each : film.durations) count += each.first;
  const std::string matrix = bigEndian<std::uint32_t>({one, 0, 0, 0, one, 0, 0, 0, 1u << 30}),
                    data(0x2000, '\1');
  // Three numbers make one edit, so a list whose length is no multiple of three would give a wrong
  // count.
  std::string edits = bigEndian(static_cast<std::uint32_t>(film.edits.size() / 3));
  for (const std::uint32_t number : film.edits) edits += bigEndian(number);
  // All samples lie in one chunk: the only entry of 'stsc' gives it the whole count, and 'stco'
  // puts it at 8, just behind the header of 'mdat' with which the file starts. 'stsz' names one
  // size for all, so no list of sizes follows.
  const std::string samples =
      fullAtom('stsd', bigEndian(1u) + film.description) + listAtom('stts', film.durations) +
      (film.offsets.empty() ? "" : listAtom('ctts', film.offsets)) +
      fullAtom('stsc', bigEndian({1u, 1u, count, film.descriptionNumber})) +
      fullAtom('stsz', bigEndian({film.sampleSize, count})) + fullAtom('stco', bigEndian({1u, 8u}));
  const auto handler = [](OSType type, OSType kind) {
    return fullAtom('hdlr', bigEndian({type, kind}) + zeros(13));
  };
  const std::string head = film.kind == 'vide' ? fullAtom('vmhd', zeros(8), 1) : fullAtom('smhd', zeros(4));
  // The only entry of 'dref' has the flag 1, which says that the samples are in the same file as
  // the movie. Its alias can therefore be empty.
  const std::string media =
      fullAtom('mdhd', zeros(8) + bigEndian({8000u, 0u, 0u})) + handler('mhlr', film.kind) +
      atom('minf', head + handler('dhlr', 'alis') +
                       atom('dinf', fullAtom('dref', bigEndian(1u) + fullAtom('alis', "", 1))) +
                       atom('stbl', samples));
  std::string tracks;
  // Track IDs start at 1, because 0 is not a valid one. All tracks share the same media bytes, and
  // thus the same samples at 8.
  for (std::uint32_t number = 1; number <= film.tracks; ++number) {
    const std::string header = zeros(8) + bigEndian({number, 0u, 600u}) + zeros(12) + bigEndian(0x01000000u) +
                               matrix + bigEndian({16 * one, 16 * one});
    tracks += atom(
        'trak', fullAtom('tkhd', header, 15) + atom('edts', fullAtom('elst', edits)) + atom('mdia', media));
  }
  // The header claims 600 units of 600 a second, which is one second, whatever the edits add up
  // to. Its last number is the next free track ID, 61 for sixty tracks.
  return atom('mdat', data) +
         atom('moov', fullAtom('mvhd', zeros(8) + bigEndian({600u, 600u, one, 0x01000000u}) + zeros(8) +
                                           matrix + zeros(24) + bigEndian(film.tracks + 1)) +
                          tracks);
}

// An edit that starts at 0xFFFFFFFF shows nothing for its length: 60000 * 600 units are 60'000
// seconds, more than 16 hours. In the last film ten pictures of 200'000'000 units, 25'000 seconds
// each, come to 2'000'000'000, which still fits into a signed 32-bit number; its second edit
// starts inside the last picture.
const Film films[] = {
    {"a picture that is shown long after all others",
     'vide',
     pictures,
     {{1u << 30, 1}},
     1,
     {{1, 0x7FFFFFF0}, {(1u << 30) - 1, 0}},
     {600, 1u << 29, 0x10000}},
    {"sound that plays 32767 times as fast", 'soun', sound, {{1u << 30, 1}}, 2, {}, {600, 0, 0x7FFF0000}},
    {"sound that lies in two places", 'soun', partedSound, {{2000, 1}}, 4},
    {"pictures without a description", 'vide', pictures, {{10, 60}}, 4, {}, {600, 0, 0x10000}, 7},
    {"a silence of 65535 channels",
     'soun',
     bigEndian<std::uint32_t>({36, 'twos', 0, 1, 0, 0, 0xFFFF0010, 0, 8000 << 16}),
     {{4000, 1}},
     2,
     {},
     {300, 0, 0x10000, 6000, 0xFFFFFFFF, 0x10000, 300, 0, 0x10000}},
    {"a silence of hours before samples of another size",
     'soun',
     sound,
     {{4000, 1}},
     3,
     {},
     {600, 0, 0x10000, 60000 * 600, 0xFFFFFFFF, 0x10000, 600, 0, 0x10000}},
    {"sixty tracks of 65535 channels",
     'soun',
     bigEndian<std::uint32_t>({36, 'twos', 0, 1, 0, 0, 0xFFFF0010, 0, 8000 << 16}),
     {{8000, 1}},
     2,
     {},
     {600, 0, 0x10000},
     1,
     60},
    {"sixty tracks of 1000 channels",
     'soun',
     bigEndian<std::uint32_t>({36, 'twos', 0, 1, 0, 0, (1000 << 16) | 16, 0, 8000 << 16}),
     {{8000, 1}},
     2,
     {},
     {600, 0, 0x10000},
     1,
     60},
    {"a time code whose first samples are shown long after all others",
     'tmcd',
     bigEndian<std::uint32_t>({34, 'tmcd', 0, 1, 0, 0, 600, 20}) + std::string("\x1E\0", 2),
     {{20'000, 1}},
     4,
     {{2, 30'000}, {19'998, 0}},
     {3000, 100, 0x10000}},
    {"texts of which the first ones are shown long after all others",
     'text',
     bigEndian<std::uint32_t>({59, 'text', 0, 1, 0, 1, 0, 0, 40, 160u << 16, 0, 12u << 16, 0, 0}) + zeros(3),
     {{20'000, 1}},
     12,
     {{2, 30'000}, {19'998, 0}},
     {3000, 100, 0x10000}},
    {"the two ends of days of pictures",
     'vide',
     pictures,
     {{10, 200'000'000}},
     4,
     {},
     {300, 0, 0x10000, 300, 1'900'000'000, 0x10000}},
};

// A failing ASSERT leaves only this function, so the test goes on with the next time or step.
void draw(Movie movie, TimeValue time) {
  const Rect bounds{0, 0, 16, 16};
  GWorldPtr world = nullptr;
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetMovieGWorld(movie, world, nullptr);
  SetMovieTimeValue(movie, time);
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  // The movie has to let go of the world before that is disposed of, or it would be left with a
  // pointer to freed memory.
  SetMovieGWorld(movie, nullptr, nullptr);
  DisposeGWorld(world);
}

}  // namespace

TEST(OddFilms, TakeNoMoreTimeAndMemoryThanOthers) {
  EnterMovies();
  const auto place = [](const char* name) {
    FSSpec file{};
    NativePathNameToFSSpec((scratchFolder() / name).c_str(), &file);
    return file;
  };
  const FSSpec source = place("odd.mov"), flat = place("flat.mov"), wave = place("odd.wav"),
               copy = place("copy.mov");
  // Each film overwrites odd.mov, and the files that are made from it replace those of the film
  // before.
  for (const Film& film : films) {
    SCOPED_TRACE(film.name);
    std::ofstream(scratchFolder() / "odd.mov", std::ios::binary) << bytesOf(film);
    // This is processor time of the whole process, so time spent waiting does not count.
    const std::clock_t start = std::clock();
    std::int16_t fork = 0;
    Movie movie = nullptr;
    ASSERT_EQ(OpenMovieFile(&source, &fork, 1), noErr);
    NewMovieFromFile(&movie, fork, nullptr, nullptr, newMovieActive, nullptr);
    CloseMovieFile(fork);
    // A film may also be refused. Then there is nothing to play or export, but the limits below
    // hold for the refusal too.
    if (movie) {
      // These are the start, the middle and the last unit of the first second. At 300 the second
      // edit begins in those films that have a first edit of that length.
      for (const TimeValue time : {0, 300, 599}) draw(movie, time);
      PrerollMovie(movie, 0, fixedOne);
      if (const Movie made = FlattenMovieData(movie, flattenAddMovieToDataFork, &flat, 'test', 0,
                                              createMovieFileDeleteCurFile))
        DisposeMovie(made);
      // The call wants a file that it may change, while the constants have to serve for the next
      // film as well.
      FSSpec output = copy;
      ConvertMovieToFile(movie, nullptr, &output, 'MooV', 'test', 0, nullptr, conversionReplacesFile,
                         nullptr);
      // Only the first second goes into the sound file. Otherwise the film with hours of silence
      // would be written out in full.
      SetMovieSelection(movie, 0, 600);
      const Movie clip = CopyMovieSelection(movie);
      output = wave;
      ConvertMovieToFile(clip, nullptr, &output, 'WAVE', 'test', 0, nullptr, conversionReplacesFile, nullptr);
      DisposeMovie(clip);
      const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
      const DescribedImage description(16, 16);
      // This comes after the exports, so that they see the film as it was read. A sample of 3
      // bytes among 1 << 30 samples of 1 byte means that one common size no longer describes them
      // all when the movie is stored next.
      EXPECT_EQ(AddMediaSampleReference(media, 8, 3, 60, description, 1, 0, nullptr), noErr);
      PutMovieIntoHandle(movie, OwnedHandle(NewHandle(0)));
      DisposeMovie(movie);
    }
    // This is the peak since the process began, and it never falls. A film that goes over the
    // limit makes the later ones fail as well, so the first failure is the one to look at.
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    // The division drops fractions: 9.9 seconds count as 9 and pass, 10.0 fail.
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 10);
    EXPECT_LT(used.ru_maxrss, 500'000 * slownessOfTests) << "kB";  // the sanitizers take as much again
  }
  ExitMovies();
}

TEST(OddFilms, EndWithTheLastTimeThatThereIs) {
  EnterMovies();
  // The second edit would end at 600 + INT32_MAX, which a signed 32-bit time cannot hold. It is
  // expected to be cut so that it ends at INT32_MAX itself.
  std::ofstream(scratchFolder() / "long.mov", std::ios::binary)
      << bytesOf({"", 'vide', pictures, {{10, 60}}, 4, {}, {600, 0, 0x10000, INT32_MAX, 0, 0x10000}});
  const DataRef file = aliasOf(scratchFolder() / "long.mov");
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, file.handle, file.type), noErr);
  TimeValue start = 0, duration = 0;
  EXPECT_EQ(GetTrackEditInfo(GetMovieIndTrack(movie, 1), 2, &start, &duration, nullptr, nullptr, nullptr),
            noErr);
  EXPECT_EQ(start, 600);
  EXPECT_EQ(duration, INT32_MAX - 600);
  DisposeMovie(movie);
  ExitMovies();
}

// Many programs write 1 as the size of all plain samples. So does the library where they have several.
TEST(OddFilms, HaveSoundAsItsDescriptionsSay) {
  EnterMovies();
  // The size is given as 1, but the description says one channel of 16 bits, so each sample has 2
  // bytes and the million of them 2'000'000. The file holds far less, so the sum has to come from
  // the tables.
  std::ofstream(scratchFolder() / "plain.mov", std::ios::binary)
      << bytesOf({"", 'soun', sound, {{1'000'000, 1}}, 1});
  const DataRef file = aliasOf(scratchFolder() / "plain.mov");
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, file.handle, file.type), noErr);
  const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
  EXPECT_EQ(GetMediaDataSize(media, 0, GetMediaDuration(media)), 2'000'000);
  // Byte 25 is the lower half of the channel count, which begins at byte 24, after six numbers of
  // four bytes.
  const OwnedHandle inStereo = handleOf(sound);
  (*inStereo)[25] = 2;
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{inStereo});
  // In stereo a sample has 2 * 2 bytes, so 100 samples take 400.
  EXPECT_EQ(AddMediaSampleReference(media, 8, 400, 1, description, 100, 0, nullptr), noErr);
  const OwnedHandle stored(NewHandle(0));
  EXPECT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  DisposeMovie(movie);
  // A list with the size of each sample would need four bytes for each of 1'000'100 samples, some
  // 4 MB. The limit shows that the two kinds of sound are stored without one.
  EXPECT_LT(GetHandleSize(stored), 10'000);
  ASSERT_EQ(NewMovieFromHandle(&movie, stored, 0, nullptr), noErr);
  const Media again = GetTrackMedia(GetMovieIndTrack(movie, 1));
  // Both descriptions have to survive storing: 2'000'000 bytes in mono and 400 in stereo.
  EXPECT_EQ(GetMediaDataSize(again, 0, GetMediaDuration(again)), 2'000'400);
  DisposeMovie(movie);
  ExitMovies();
}

// Each can be on a server that never answers.
TEST(OddFilms, LeadToOthersForLessThanAMinute) {
  StoppedClock clock;
  // This one stays alive while those below are made and dropped at once. They have to count from
  // its start, since counted from their own no time would have passed. At 44 seconds others may
  // still be tried, at 46 no more.
  const OpeningOthers others;
  clock.advance(44);
  EXPECT_FALSE(OpeningOthers().areEnough());
  clock.advance(2);
  EXPECT_TRUE(OpeningOthers().areEnough());
}

// Archives of films can bring things that are called as the host's own folder. A film that has no place for resources there is
// saved in the file itself.
TEST(OddFilms, AreMadeBesideAnythingFromAnArchive) {
  EnterMovies();
  const std::filesystem::path folder = scratchFolder() / "unpacked", side = folder / ".halden";
  const std::pair<const char*, std::function<void()>> archives[] = {
      {"a folder", [&] { std::filesystem::create_directories(side / ".halden"); }},
      {"a file", [&] { std::ofstream(side) << "file"; }},
      {"a link that leads nowhere", [&] { std::filesystem::create_symlink("nowhere", side); }},
  };
  // The folder is emptied before each archive, because what the one before left in place of the
  // side folder would get in the way of the next.
  for (const auto& [name, unpack] : archives) {
    SCOPED_TRACE(name);
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    unpack();
    FSSpec file{};
    NativePathNameToFSSpec((folder / "film.mov").c_str(), &file);
    const DataRef other = aliasOf(folder / "other.mov");
    // The first round finds no film, the second replaces the one that the first has made. Both go
    // through a file and through a storage, with the odd thing still beside them.
    for (const std::uint32_t replaces : {0u, std::uint32_t{createMovieFileDeleteCurFile}}) {
      std::int16_t fork = 0;
      Movie movie = nullptr;
      ASSERT_EQ(CreateMovieFile(&file, 'test', 0, replaces, &fork, &movie), noErr);
      EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
      // The file is closed before it is opened again, so that what is read is what was saved.
      EXPECT_EQ(CloseMovieFile(fork), noErr);
      DisposeMovie(movie);
      ASSERT_EQ(OpenMovieFile(&file, &fork, 1), noErr);
      EXPECT_EQ(NewMovieFromFile(&movie, fork, nullptr, nullptr, 0, nullptr), noErr);
      EXPECT_EQ(CloseMovieFile(fork), noErr);
      DisposeMovie(movie);
      ComponentInstance storage = nullptr;
      ASSERT_EQ(CreateMovieStorage(other.handle, other.type, 'test', 0, replaces, &storage, &movie), noErr);
      EXPECT_EQ(AddMovieToStorage(movie, storage), noErr);
      EXPECT_EQ(CloseMovieStorage(storage), noErr);
      DisposeMovie(movie);
    }
  }
  ExitMovies();
}
