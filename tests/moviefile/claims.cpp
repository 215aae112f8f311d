// Films of a few kB that claim to have millions of things take no longer than others of their size.
#include <sys/resource.h>

#include "host/counting.h"
#include "kinemo/calls/movie_controller.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/slowness.h"

namespace {

using Numbers = std::initializer_list<std::uint32_t>;

std::string numbers(Numbers values) { return bigEndian<std::uint32_t>(values); }
// The first four bytes behind the type hold the version and, in the lower 24 bits, the flags, so
// one number writes both and the version stays 0. With flags 1 and no contents the atom has 12
// bytes: its size, its type, and 00 00 00 01.
std::string fullAtom(OSType type, const std::string& contents, std::uint32_t flags = 0) {
  return atom(type, bigEndian(flags) + contents);
}
// The thirteen zeros are manufacturer, flags and mask at four bytes each, and the length byte of
// an empty name.
std::string handler(OSType kind, OSType type) {
  return fullAtom('hdlr', bigEndian(kind) + bigEndian(type) + std::string(13, '\0'));
}
// Most of its numbers have 16 bits behind the point, but those of the last column have 30, so
// 0x40000000 is 1 there.
const std::string matrix = numbers({0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000});
// Flag 1 says that the data lies in the file of the movie itself, so the alias can be empty.
const std::string ownFile = fullAtom('alis', "", 1);

// Samples of one size, which last for a moment each. Their chunks lie in the same place, and can lie behind the file.
struct Samples {
  OSType kind;
  std::string description;
  // The place is counted from the start of the file. As makeFilm writes the data first, 8 is the
  // first byte behind the header of its atom.
  std::uint32_t chunks, inEach, size, place;
  // Each has a chunk and a description of its own; what is left lies behind the last one.
  std::uint16_t dataRefs = 1;

  std::uint32_t count() const { return chunks * inEach; }
  std::string table() const {
    std::string places, descriptions, runs;
    for (std::uint32_t i = 0; i < chunks; ++i) places += bigEndian(place);
    for (const std::uint16_t i : upTo(dataRefs)) {
      // A description begins with its length, which counts these four bytes as well: the 55 bytes
      // of a text are stored as 59. Bytes 10 and 11 are the number of the data reference, and i
      // takes their place.
      descriptions += bigEndian(static_cast<std::uint32_t>(description.size() + 4)) +
                      description.substr(0, 10) + bigEndian(i) + description.substr(12);
      // A run names its first chunk, the samples in each chunk and their description, and lasts
      // until the next run begins. With one data reference a single run therefore covers 1000
      // chunks.
      runs += numbers({i, inEach, i});
    }
    // One entry for the times and one common size stand for all samples, so 1 << 27 of them take
    // no more room than one. Only the list of places grows, by four bytes a chunk.
    return atom('stbl', fullAtom('stsd', numbers({dataRefs}) + descriptions) +
                            fullAtom('stts', numbers({1, count(), 1})) +
                            fullAtom('stsz', numbers({size, count()})) +
                            fullAtom('stsc', numbers({dataRefs}) + runs) +
                            fullAtom('stco', bigEndian(chunks) + places));
  }
};

std::string track(std::uint32_t id, const Samples& samples, const std::string& references = "",
                  const std::string& dataRefs = bigEndian(1) + ownFile) {
  // Movie and media both count 600 units a second and a sample lasts one unit, so the number of
  // samples is the duration here and in the header of the media.
  const std::string header =
      numbers({0, 0, id, 0, samples.count(), 0, 0, 0, 0x1000000}) + matrix + numbers({320 << 16, 240 << 16});
  const std::string settings = samples.kind == 'soun' ? fullAtom('smhd', numbers({0}))
                               : samples.kind == 'vide'
                                   ? fullAtom('vmhd', std::string(8, '\0'), 1)
                                   : atom('gmhd', fullAtom('gmin', std::string(12, '\0')));
  return atom('trak', fullAtom('tkhd', header, 15) + references +
                          atom('mdia', fullAtom('mdhd', numbers({0, 0, 600, samples.count(), 0})) +
                                           handler('mhlr', samples.kind) +
                                           atom('minf', settings + handler('dhlr', 'alis') +
                                                            atom('dinf', fullAtom('dref', dataRefs)) +
                                                            samples.table())));
}

// The usual 8000 bytes are one chunk of 4000 samples of 2 bytes. A text starts with its length in
// two bytes, so zeros make empty texts.
void makeFilm(const std::string& tracks, std::uint32_t duration, std::size_t dataSize = 8000) {
  const std::string header = numbers({0, 0, 600, duration, 0x10000}) + "\1" + std::string(11, '\0') + matrix +
                             std::string(24, '\0') + numbers({1000});
  write("film.mov",
        atom('mdat', std::string(dataSize, '\0')) + atom('moov', fullAtom('mvhd', header) + tracks));
}

const std::string textDescription = "text" + std::string(7, '\0') + "\1" + std::string(43, '\0');
// The length of 10 has to be given, as the literal would otherwise end at its first zero. It holds
// 16 bits a sample and, as 0xAC44, a rate of 44100.
std::string soundDescription(const std::string& channels) {
  return "twos" + std::string(7, '\0') + "\1" + std::string(8, '\0') + channels +
         std::string("\0\x10\0\0\0\0\xAC\x44\0\0", 10);
}

// A picture of 16 by 16 pixels at 24 bits, which is 768 bytes when it is stored raw.
const std::string pictureDescription = "raw " + std::string(7, '\0') + "\1" + std::string(16, '\0') +
                                       numbers({16 << 16 | 16, 72 << 16, 72 << 16, 0}) +
                                       std::string("\0\1", 2) + std::string(32, '\0') +
                                       std::string("\0\x18\xFF\xFF", 4);

struct Claims : testing::Test {
  // Who works for longer is ended, however busy the machine is.
  Claims() {
    constexpr rlim_t seconds = 60 * slownessOfTests;
    const rlimit patience{seconds, RLIM_INFINITY};
    // The limit counts the processor time of the whole process, so tests that run in one process
    // share it. Reaching it sends SIGXCPU, which ends the process unless somebody handles it.
    setrlimit(RLIMIT_CPU, &patience);
    EnterMovies();
  }
  ~Claims() override { ExitMovies(); }

  static void play(Movie movie) {
    // The order is top, left, bottom, right: 320 wide and 240 high, like the tracks.
    constexpr Rect place{0, 0, 240, 320};
    const ComponentInstance controller = NewMovieController(movie, &place, 0);
    ASSERT_TRUE(controller);
    MCDoAction(controller, controllerPlay, 0x10000);
    for (int i = 0; i < 5; ++i) MCIdle(controller);
    DisposeMovieController(controller);
  }
  // Opens, plays, copies and begins to extract sound, as each of these may walk through all
  // samples. A copy that fails is accepted here: what counts is that the work ends within the
  // limit of the constructor.
  void useFilm() {
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    play(film.movie);
    const FSSpec copy = specOf("copy.mov");
    if (const Movie saved = FlattenMovieData(film.movie, flattenAddMovieToDataFork, &copy, 'KNPL', 0, 0))
      DisposeMovie(saved);
    MovieAudioExtraction extraction = nullptr;
    if (MovieAudioExtractionBegin(film.movie, 0, &extraction) == noErr) MovieAudioExtractionEnd(extraction);
  }
};

}  // namespace

TEST_F(Claims, TextsWithoutData) {
  // 1 << 27 samples of 16 bytes claim 2 GB, from a place 256 MB into a file that has little more
  // than 8000 bytes.
  const Samples texts{'text', textDescription, 1, 1 << 27, 16, 0x10000000};
  makeFilm(track(1, texts, atom('tref', atom('chap', numbers({2})))) + track(2, texts), texts.count());
  useFilm();
}

TEST_F(Claims, TextsThatShareTheirData) {
  // 4,000,000 samples claim 8 MB, but all 1000 chunks are the same 8000 bytes.
  const Samples texts{'text', textDescription, 1000, 4000, 2, 8};
  makeFilm(track(1, texts, atom('tref', atom('chap', numbers({2})))) + track(2, texts), texts.count());
  useFilm();
}

TEST_F(Claims, TextsOfManyTracks) {
  constexpr std::uint32_t size = 250'000;
  // Each track has 125,000 samples that are really in the file, and 99 tracks share them:
  // 12,375,000 samples from 250,000 bytes.
  const Samples texts{'text', textDescription, 1, size / 2, 2, 8};
  std::string tracks;
  for (std::uint32_t id = 1; id <= 99; ++id) tracks += track(id, texts);
  makeFilm(tracks, texts.count(), size);
  useFilm();
}

// Whether the file still has their data is asked once, and not for each: that opens all of the film again.
TEST_F(Claims, TracksOfOneFile) {
  const Samples text{'text', textDescription, 1, 1, 2, 8};
  std::string tracks;
  // Opening the film again for each track would mean reading 2500 times 2500 tracks, which is
  // 6,250,000.
  for (std::uint32_t id = 1; id <= 2500; ++id) tracks += track(id, text);
  makeFilm(tracks, text.count());
  const MovieIn film("film.mov");
  const OwnedHandle stored(QRMemNewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(film.movie, stored), noErr);
  Movie copy = nullptr;
  EXPECT_EQ(NewMovieFromHandle(&copy, stored, 0, nullptr), noErr);
  DisposeMovie(copy);
  EXPECT_EQ(ConvertMovieToDataRef(film.movie, nullptr, refOf("copy.mov"), 'alis', 'MooV', 0, 0, nullptr),
            noErr);
}

// Texts take memory for what is seen of them: not behind others, and not beyond the display.
TEST_F(Claims, TextsThatAreNotSeen) {
  const Samples text{'text', textDescription, 1, 600, 2, 8};
  std::string tracks;
  for (std::uint32_t id = 1; id <= 1350; ++id) tracks += track(id, text);
  const auto most = [] {
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    // Linux gives the peak in kB, so this is MB. A peak never falls, so a difference shows only
    // what goes beyond all that was used before.
    return used.ru_maxrss / 1024;
  };
  // At four bytes a pixel, 1350 layers of 320 by 240 would take about 400 MB, and one text
  // enlarged a hundred times, to 32000 by 24000, about 3 GB.
  for (const bool isHuge : {false, true}) {
    makeFilm(isHuge ? track(1, text) : tracks, text.count());
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    MatrixRecord matrix = identityMatrix;
    if (isHuge) ScaleMatrix(&matrix, 100 * 0x10000, 100 * 0x10000, 0, 0);
    SetMovieMatrix(film.movie, &matrix);
    // Taken after the film is open, so that only playing it counts.
    const auto before = most();
    play(film.movie);
    EXPECT_LT(most() - before, 150) << isHuge;
  }
}

TEST_F(Claims, ManyTracksOfChapters) {
  const Samples text{'text', textDescription, 1, 100, 2, 8},
      chapters{'text', textDescription, 1, 1 << 27, 16, 0x10000000};
  std::string numbersOfTracks, tracks;
  // One track names 97 others as its chapters, and each of those claims 1 << 27 texts behind the
  // end of the file.
  for (std::uint32_t id = 2; id <= 98; ++id) {
    numbersOfTracks += bigEndian(id);
    tracks += track(id, chapters);
  }
  makeFilm(track(1, text, atom('tref', atom('chap', numbersOfTracks))) + tracks, chapters.count());
  useFilm();
}

// Nor does a copy become as large as what they claim to be, which is 8 MB.
TEST_F(Claims, PicturesThatShareTheirData) {
  const Samples pictures{'vide', pictureDescription, 1000, 4000, 2, 8};
  makeFilm(track(1, pictures), pictures.count());
  useFilm();
  // The copy has to share the data as the film does: written out, 4,000,000 pictures of 2 bytes
  // would be 8,000,000 bytes.
  EXPECT_LT(read("copy.mov").size(), 1'000'000U);
}

// A short clip that goes on under a long song lies beside it again and again, for players that read a film as it arrives.
TEST_F(Claims, FewPicturesThatShareTheirData) {
  constexpr std::uint32_t size = 16 * 16 * 3;
  const Samples pictures{'vide', pictureDescription, 4, 2, size, 8};
  makeFilm(track(1, pictures), pictures.count(), 2 * std::size_t{size});
  useFilm();
  // Here the 1536 bytes of the one chunk are written for each of its four uses, so the copy is
  // larger than 8 times 768, or 6144 bytes.
  EXPECT_GT(read("copy.mov").size(), pictures.count() * size);
}

TEST_F(Claims, Channels) {
  // The channels are 65535, so a single moment of 16-bit sound would take 131,070 bytes, and the
  // 600 of one track 79 MB.
  const Samples sound{'soun', soundDescription("\xFF\xFF"), 1, 600, 1, 8};
  std::string tracks;
  for (std::uint32_t id = 1; id <= 50; ++id) tracks += track(id, sound);
  makeFilm(tracks, sound.count());
  useFilm();
}

static int openDataHandlers() {
  // Zeros in a description match anything, so this finds data handlers of every kind.
  ComponentDescription kind{'dhlr', 0, 0, 0, 0};
  int count = 0;
  for (Component each = nullptr; (each = FindNextComponent(each, &kind));)
    count += CountComponentInstances(each);
  return count;
}

// One more would be a negative number of them.
TEST_F(Claims, DataReferences) {
  if (slownessOfTests > 1) GTEST_SKIP() << "the first machine needs ten seconds for them";
  std::string all = bigEndian(INT16_MAX);
  for (int i = 0; i < INT16_MAX; ++i) all += fullAtom('url ', "x" + std::to_string(i));
  // The first film uses one of its 32767 references, the second uses all, with a chunk and a
  // description for each.
  const Samples oneIsUsed{'text', textDescription, 1, 1, 2, 8},
      allAreUsed{'text', textDescription, INT16_MAX, 1, 2, 8, INT16_MAX};
  for (const Samples& texts : {oneIsUsed, allAreUsed}) {
    makeFilm(track(1, texts, "", all), texts.count());
    {
      // The handlers are counted while the film is open, and the block closes it before useFilm
      // opens it again.
      const MovieIn film("film.mov");
      EXPECT_LT(openDataHandlers(), 10) << "the program can open only so many components";
    }
    useFilm();
  }
}
