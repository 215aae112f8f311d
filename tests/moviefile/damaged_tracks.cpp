// A film of which one track is damaged opens with the others, and is never saved without what there is of that one.
#include <algorithm>

#include "kinemo/error_numbers.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/described_image.h"
#include "tests/support/ffmpeg.h"

namespace {

// Each has one sample, whose data is the name of its kind.
constexpr OSType kinds[] = {'vide', 'soun', 'text'};

// Appends one sample of four bytes, which lasts 600 units, to the media and to the end of the
// track. The duration of the track serves as the start in the media too, which is right only while
// the track shows all of its media in order and both count alike: the second sample starts at 600
// in both.
void addSample(Track track, OSType kind, OSType contents, std::uint32_t flags = 0) {
  const Media media = GetTrackMedia(track);
  const TimeValue start = GetTrackDuration(track);
  const DescribedImage description;  // which is large enough for the others
  if (kind != 'vide') {
    // The handle holds a description of an image, whose bytes are used as one of sound. Its size
    // stays that of the image.
    auto& sound = *reinterpret_cast<SoundDescription*>(*Handle{description});
    sound.format = kind == 'soun' ? OSType{'twos'} : kind;
    sound.channelCount = 2;
    sound.sampleSize = 16;
    sound.sampleRate = 600 << 16;
  }
  // Stored with the first letter first, so the file has the readable bytes "vide", which the tests
  // compare.
  const std::string data = bigEndian(contents);
  EXPECT_EQ(BeginMediaEdits(media), noErr);
  EXPECT_EQ(AddMediaSample2(media, data.data(), 4, 600, 0, description, 1, flags, nullptr), noErr);
  EXPECT_EQ(EndMediaEdits(media), noErr);
  EXPECT_EQ(InsertMediaIntoTrack(track, start, start, 600, 0x10000), noErr);
}

Track addTrack(Movie movie, OSType kind) {
  const Track track = NewMovieTrack(movie, 0, 0, 0);
  NewTrackMedia(track, kind, 600, nullptr, 0);
  addSample(track, kind, kind);
  return track;
}

// Writes the film, with its data and movie atom in one fork, and returns its bytes, in which tests
// then damage something. The movie atom has to be added before the fork is closed.
template <typename Fill>
std::string makeFilm(Fill fill) {
  const FSSpec file = specOf("film.mov");
  std::int16_t fork = 0;
  Movie movie = nullptr;
  EXPECT_EQ(CreateMovieFile(&file, 'TEST', 0, createMovieFileDeleteCurFile | createMovieFileDontCreateResFile,
                            &fork, &movie),
            noErr);
  fill(movie);
  EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
  EXPECT_EQ(CloseMovieFile(fork), noErr);
  DisposeMovie(movie);
  return read("film.mov");
}

// With chapters.
std::string makeFilm() {
  return makeFilm([](Movie movie) {
    Track tracks[std::size(kinds)];
    std::ranges::transform(kinds, tracks, [&](OSType kind) { return addTrack(movie, kind); });
    // The texts are the chapters of the pictures. Whether this link survives damage and repair is
    // checked further below.
    EXPECT_EQ(AddTrackReference(tracks[0], tracks[2], 'chap', nullptr), noErr);
  });
}

// The data of all samples.
std::string toldBy(Movie movie) {
  // Takes the sample at time 0 of each track and puts a space behind it, so the undamaged film
  // gives "vide soun text ". It reads the media and not the edits, so deleting a part of the movie
  // does not change the result.
  std::string all;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const OwnedHandle data(NewHandle(0));
    Size size = 0;
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    EXPECT_EQ(
        GetMediaSample(media, data, 0, &size, 0, nullptr, nullptr, nullptr, nullptr, 1, nullptr, nullptr),
        noErr);
    all += contentsOf(data) + ' ';
  }
  return all;
}

// The data of all samples of the first track.
std::string shownBy(Movie movie) {
  std::string all;
  const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
  // Each sample lasts 600 units, so number i is found at i times 600. There are no spaces between
  // them, other than those in the data.
  for (std::int32_t i = 0; i < GetMediaSampleCount(media); ++i) {
    const OwnedHandle data(NewHandle(0));
    Size size = 0;
    EXPECT_EQ(GetMediaSample(media, data, 0, &size, i * 600, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                             nullptr),
              noErr);
    all += contentsOf(data);
  }
  return all;
}

OSErr flattenOverItself(Movie movie) {
  const FSSpec file = specOf("film.mov");
  const Movie flat = FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'TEST', 0,
                                      createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
  // Fetched before the movie is disposed of, as GetMoviesError tells only of the last call.
  const OSErr error = GetMoviesError();
  if (flat) DisposeMovie(flat);
  return error;
}

// Counted from the type of an atom.
struct Damage {
  const char* what;
  OSType atom;
  // At -4 lies the size of the atom, at 0 its type, at 4 its version and at 8 what follows the
  // flags, such as the number of edits. In a table of descriptions, 12 is the size of the first
  // one.
  int place;
  std::string bytes;
} const damages[] = {
    {"the header", 'tkhd', 4, "\1"},
    {"the edits", 'elst', 8, "\x7F"},
    {"the size of the media", 'mdia', -4, "\x7F"},
    {"the header of the media", 'mdhd', 4, "\1"},
    {"the kind of component", 'hdlr', 8, "lost"},
    {"the handler", 'hdlr', 0, "lost"},
    {"all of the samples", 'minf', 0, "lost"},
    {"the sample tables", 'stbl', 0, "lost"},
    {"the sample descriptions", 'stsd', 0, "lost"},
    {"a sample description", 'stsd', 12, "\x7F"},
    {"the size of a sample table", 'stts', -4, "\x7F"},
    {"a sample table", 'stsz', 0, "lost"},
};

// Finds the size of a track, which stands four bytes before its type. The search begins at the
// movie atom, and for index 1 it stops at the second "trak".
std::size_t placeOfTrack(const std::string& film, std::size_t index) {
  std::size_t place = film.find("moov");
  for (std::size_t i = 0; i <= index; ++i) place = film.find("trak", place + 1);
  return place - 4;
}
// Reads the length from the track itself, so its own size must be undamaged. The damages in the
// list leave it alone.
std::string trackIn(const std::string& film, std::size_t index) {
  const std::size_t place = placeOfTrack(film, index);
  return film.substr(place, reinterpret_cast<const Big<std::uint32_t>&>(film[place]));
}

// Changes the first atom of that type from the start of the track on, which may also lie behind
// the track. As many bytes are written as are replaced, so nothing in the file moves and all other
// sizes and places stay right.
void damage(std::string* film, std::size_t track, const Damage& how) {
  const std::size_t atom = film->find(bigEndian(how.atom), placeOfTrack(*film, track));
  // A place of -4 becomes a huge unsigned number, and the sum wraps around to four bytes before
  // the type.
  film->replace(atom + static_cast<std::size_t>(how.place), how.bytes.size(), how.bytes);
}

struct DamagedTracks : testing::Test {
  DamagedTracks() { EnterMovies(); }
  ~DamagedTracks() override { ExitMovies(); }
};

}  // namespace

// Tries twelve kinds of damage on three tracks. Each film is opened, changed, saved and opened
// again, and then the healthy track is put where the damaged one was kept.
TEST_F(DamagedTracks, AreMissingUntilSomebodyRepairsThem) {
  const std::string whole = makeFilm();
  for (const Damage& how : damages) {
    for (std::size_t track = 0; track < std::size(kinds); ++track) {
      SCOPED_TRACE(std::string(how.what) + " of track " + std::to_string(track + 1));
      std::string others, film = whole;
      // With the second track damaged, this is "vide text ".
      for (const OSType kind : kinds) others += kind == kinds[track] ? "" : bigEndian(kind) + ' ';
      damage(&film, track, how);
      write("film.mov", film);
      {
        const MovieIn opened("film.mov");
        // There is an error and a movie at once: the error tells of the damage, and the movie has
        // the rest.
        EXPECT_EQ(GetMoviesError(), badMovieAtom);
        ASSERT_TRUE(opened.movie);
        EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), badMovieAtom);
        EXPECT_EQ(toldBy(opened.movie), others);
        EXPECT_EQ(GetMovieDuration(opened.movie), 600);
        // Leaving out a track must not count as a change, or a film would seem edited as soon as
        // it is opened.
        EXPECT_FALSE(HasMovieChanged(opened.movie));
        // A real change, so that saving writes a new movie atom.
        EXPECT_EQ(DeleteMovieSegment(opened.movie, 0, 300), noErr);
        EXPECT_EQ(saveAgain(opened.movie), noErr);
      }
      std::string saved = read("film.mov");
      // The damaged track has to be in the new file byte for byte, or it will not be found.
      const std::size_t place = saved.find(trackIn(film, track));
      ASSERT_NE(place, saved.npos);
      EXPECT_EQ(toldBy(MovieIn("film.mov").movie), others);

      const std::string healthy = trackIn(whole, track);
      // Both have the same length, as damage moves nothing, so the atoms around the track still
      // fit.
      write("film.mov", saved.replace(place, healthy.size(), healthy));
      const MovieIn repaired("film.mov");
      EXPECT_EQ(GetMoviesError(), noErr);
      // The kept track now comes behind the others, so its sample is told last. For the same
      // reason the tracks are looked up by type below.
      EXPECT_EQ(toldBy(repaired.movie), others + bigEndian(kinds[track]) + ' ');
      const auto trackOf = [&](OSType kind) {
        return GetMovieIndTrackType(repaired.movie, 1, kind, matchesMediaType);
      };
      EXPECT_EQ(GetTrackReference(trackOf('vide'), 'chap', 1), trackOf('text'));
    }
  }
}

TEST_F(DamagedTracks, EndWhereTheNextOneBegins) {
  const std::string whole = makeFilm();
  for (std::size_t track = 0; track < std::size(kinds); ++track) {
    std::string film = whole;
    // The highest byte of the size makes the track claim more than 2 GB, far beyond the end of the
    // file. All three tracks have to be found nevertheless, also when it is the last one.
    film[placeOfTrack(film, track)] = 0x7F;
    write("film.mov", film);
    EXPECT_EQ(toldBy(MovieIn("film.mov").movie), "vide soun text ") << track;
  }
}

// In films by others some of it does no harm.
TEST_F(DamagedTracks, DoNotKeepFilmsByOthersFromOpening) {
  std::string whole = makeFilm();
  // Takes the brand "km  " out of the file, and with it the sign that the film is not by others. A
  // place that was replaced no longer matches, so the search can go on from there and still ends.
  for (std::size_t at = 0; (at = whole.find("km  ")) != whole.npos;) whole.replace(at, 4, "isom");
  for (const Damage& how : damages) {
    SCOPED_TRACE(how.what);
    std::string film = whole;
    damage(&film, 1, how);
    write("film.mov", film);
    std::string told;
    {
      const MovieIn opened("film.mov");
      const OSErr error = GetMoviesError();
      ASSERT_TRUE(opened.movie);
      told = toldBy(opened.movie);
      // Both outcomes are allowed, but they must agree with the error: without one all tracks are
      // there, with one the sound is missing.
      EXPECT_EQ(told, error == noErr ? "vide soun text " : "vide text ");
      EXPECT_EQ(saveAgain(opened.movie), noErr);
    }
    const MovieIn again("film.mov");
    // Saving must neither lose a track that could be read nor change what is told.
    EXPECT_EQ(toldBy(again.movie), told);
  }
}

// Nobody can tell which of the numbers is wrong.
TEST_F(DamagedTracks, KeepTablesThatContradictEachOther) {
  // The sound is added between the second and the third picture, so the pictures lie in two
  // chunks, of two samples and of one. Behind the first chunk come the four bytes "soun".
  const std::string whole = makeFilm([](Movie movie) {
    const Track pictures = addTrack(movie, 'vide');
    addSample(pictures, 'vide', 'two ');
    addTrack(movie, 'soun');
    addSample(pictures, 'vide', 'last');
  });
  // Counted from the type, these are the lowest bytes of the first numbers of samples in the two
  // tables. In the undamaged film they are 2 and 3.
  constexpr int samplesInFirstChunk = 19, samplesWithTimes = 15;
  // Some writers count samples that they never had: these have no times either.
  const struct {
    char samples, times;
    const char* shown;
    // With 1 in the first chunk, only "vide" and "last" have a place. Three times contradict that,
    // while two agree with it. With 3 in the first chunk, the third picture is read from behind
    // it, where the sound lies, and the three sizes are used up before the second chunk.
    OSErr status, flattening;
  } cases[] = {{1, 3, "videlast", badMovieAtom, permErr},
               {1, 2, "videlast", noErr, noErr},
               {3, 3, "videtwo soun", noErr, noErr}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.shown);
    std::string film = whole;
    damage(&film, 0, {"", 'stsc', samplesInFirstChunk, std::string(1, one.samples)});
    damage(&film, 0, {"", 'stts', samplesWithTimes, std::string(1, one.times)});
    write("film.mov", film);
    {
      const MovieIn opened("film.mov");
      EXPECT_EQ(shownBy(opened.movie), one.shown);
      EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), one.status);
      EXPECT_EQ(DeleteMovieSegment(opened.movie, 0, 300), noErr);
      EXPECT_EQ(saveAgain(opened.movie), noErr);
    }
    std::string repaired = read("film.mov");
    // The right numbers are put back into the saved file, which brings all three pictures back
    // only if saving kept the tables and the data.
    damage(&repaired, 0, {"", 'stsc', samplesInFirstChunk, "\2"});
    damage(&repaired, 0, {"", 'stts', samplesWithTimes, "\3"});
    write("film.mov", repaired);
    EXPECT_EQ(shownBy(MovieIn("film.mov").movie), "videtwo last");

    // What has no place is only in the old tables.
    write("film.mov", film);
    const MovieIn opened("film.mov");
    // Flattening over the film would lose the sample that has no place, so it is refused where the
    // tables disagree.
    EXPECT_EQ(flattenOverItself(opened.movie), one.flattening);
    if (one.flattening == noErr) continue;
    addSample(GetMovieIndTrack(opened.movie, 1), 'vide', 'more');
    EXPECT_EQ(saveAgain(opened.movie), permErr);
    // Only the old length is compared, since the data of the new sample may have been added behind
    // it.
    EXPECT_EQ(read("film.mov").substr(0, film.size()), film);
  }
}

// Without the type of its atom nobody knows a table that can be missing.
TEST_F(DamagedTracks, KeepTablesThatNobodyKnows) {
  // The second picture is no key frame, so the film needs a table of those that are. Without that
  // table every sample counts as one.
  std::string film = makeFilm([](Movie movie) {
    const Track pictures = addTrack(movie, 'vide');
    addSample(pictures, 'vide', 'two ', sampleIsNotSync);
  });
  damage(&film, 0, {"the key frames", 'stss', 0, "lost"});
  write("film.mov", film);
  {
    const MovieIn opened("film.mov");
    EXPECT_EQ(DeleteMovieSegment(opened.movie, 0, 300), noErr);
    EXPECT_EQ(saveAgain(opened.movie), noErr);
  }
  film = read("film.mov");
  // The saved film must still have the renamed table. With its old name back it says again that
  // one of the two pictures is a key frame.
  damage(&film, 0, {"the key frames", 'lost', 0, "stss"});
  write("film.mov", film);
  const MovieIn repaired("film.mov");
  EXPECT_EQ(GetMediaSyncSampleCount(GetTrackMedia(GetMovieIndTrack(repaired.movie, 1))), 1);
}

// They can be opened, but nobody can tell what their sound is.
TEST_F(DamagedTracks, AreNotFlattenedWithoutTheirDescription) {
  std::string film = makeFilm([](Movie movie) {
    const Track track = NewMovieTrack(movie, 0, 0, 0);
    NewTrackMedia(track, 'soun', 9000, nullptr, 0);  // in which a sample lasts no longer than a packet
    addSample(track, 'soun', 'soun');
  });
  // Byte 23 is the lowest of the number of the description in the first run. The track has a
  // single description, so 2 names none.
  damage(&film, 0, {"the number of the description", 'stsc', 23, "\2"});
  write("film.mov", film);
  const MovieIn opened("film.mov");
  EXPECT_EQ(flattenOverItself(opened.movie), noSuchSampleDescription);
  // The film was to be replaced by its own copy, so a failure must leave every byte as it was.
  EXPECT_TRUE(read("film.mov") == film);
}

TEST_F(DamagedTracks, MayNameNoDescriptionOfTheirSamples) {
  std::string film = makeFilm();
  for (std::size_t track = 0; track < std::size(kinds); ++track)
    damage(&film, track, {"the number of the description", 'stsc', 23, std::string(1, '\0')});
  write("film.mov", film);
  const MovieIn opened("film.mov");
  ASSERT_TRUE(opened.movie);
  MoviesTask(opened.movie, 0);
  EXPECT_EQ(GetMovieTrackCount(opened.movie), std::int32_t{std::size(kinds)});
}

TEST_F(DamagedTracks, AreAnErrorWhenThereAreNoOthers) {
  std::string film = makeFilm();
  // Each track gets a damage of its own: the header, the edits, and the size of the media.
  for (std::size_t track = 0; track < std::size(kinds); ++track) damage(&film, track, damages[track]);
  write("film.mov", film);
  Movie movie = nullptr;
  EXPECT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, refOf("film.mov"), 'alis'), badMovieAtom);
  EXPECT_EQ(movie, nullptr);
}

TEST_F(DamagedTracks, AreAnErrorWhenTheHeaderOfTheMovieHidesThem) {
  std::string film = makeFilm();
  // Adds one to the size of the header, so that whatever follows it is read from one byte too
  // late.
  ++film[film.find("mvhd") - 1];
  for (const char* brand : {"km  ", "isom"}) {
    // The first brand replaces itself, so the search has to step over it, or it would find the
    // same place forever.
    for (std::size_t at = 0; (at = film.find("km  ", at)) != film.npos; at += 4) film.replace(at, 4, brand);
    write("film.mov", film);
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, refOf("film.mov"), 'alis'), badMovieAtom) << brand;
    EXPECT_EQ(movie, nullptr);
  }
  // A film whose tracks were all removed is none of these, whatever its title is.
  std::string empty = makeFilm([](Movie movie) {
    UserData texts = GetMovieUserData(movie);
    const OwnedHandle title(NewHandle(0));
    // The title contains the letters "trak". Finding them anywhere in the file is therefore no
    // proof of a hidden track.
    PtrAndHand("Kontrakt", title, 8);
    EXPECT_EQ(AddUserDataText(texts, title, 'name', 1, 0), noErr);
  });
  for (std::size_t at = 0; (at = empty.find("km  ", at)) != empty.npos; at += 4) empty.replace(at, 4, "isom");
  write("film.mov", empty);
  EXPECT_TRUE(MovieIn("film.mov").movie);
}

// Its data is in no other file.
TEST_F(DamagedTracks, AreNotReplacedByAFilmWithoutThem) {
  std::string film = makeFilm();
  damage(&film, 1, damages[0]);
  write("film.mov", film);
  const MovieIn opened("film.mov");
  // Replacing the film itself is refused, as the damaged track would be gone. A new file may lack
  // it, as the old one still has it.
  for (const char* name : {"film.mov", "new.mov"}) {
    const FSSpec file = specOf(name);
    const Movie flat = FlattenMovieData(opened.movie, flattenAddMovieToDataFork, &file, 'TEST', 0,
                                        createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
    const bool isNew = name == std::string("new.mov");
    EXPECT_EQ(GetMoviesError(), isNew ? noErr : permErr);
    EXPECT_EQ(flat != nullptr, isNew);
    if (flat) DisposeMovie(flat);
  }
  EXPECT_EQ(read("film.mov"), film);
  EXPECT_EQ(toldBy(MovieIn("new.mov").movie), "vide text ");
}

// Only they say where the rest of the track lies.
TEST_F(DamagedTracks, KeepTheirFragments) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // Ten pictures a second for two seconds are 20. With an empty movie atom, all samples are
  // described by the fragments only.
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=16x16:rate=10 -f lavfi -i sine=440:r=8000 -t 2 -c:v mjpeg -g 5 "
             "-c:a aac -movflags frag_keyframe+empty_moov film.mov"));
  const std::string whole = read("film.mov");
  const struct {
    Damage how;
    std::int32_t tracks, pictures;
  } cases[] = {{{"a track", 'mdhd', 0, "lost"}, 1, 20},
               {{"the number of a track", 'tkhd', 16, "\x7F"}, 2, 20},
               {{"that there are fragments", 'mvex', 0, "lost"}, 2, 0},
               {{"what they leave out", 'trex', 0, "lost"}, 2, 0}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.how.what);
    std::string film = whole;
    // The last two atoms lie behind the second track, so the search goes past it. Without them not
    // even the pictures of the first track can be found.
    damage(&film, 1, one.how);
    write("film.mov", film);
    const MovieIn opened("film.mov");
    ASSERT_EQ(GetMovieTrackCount(opened.movie), one.tracks);
    EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(opened.movie, 1))), one.pictures);
    // In all four cases saving would lose what the fragments say, so it is refused and the file
    // stays as it is.
    EXPECT_EQ(saveAgain(opened.movie), permErr);
    EXPECT_EQ(read("film.mov"), film);
  }

  // Of a track that somebody removed they say nothing that anybody misses.
  {
    std::string film = whole;
    film.replace(placeOfTrack(film, 1) + 4, 4, "free");
    // The last of these atoms has the defaults of the second track. It goes together with the
    // track, so nothing is left that speaks of it.
    film.replace(film.rfind("trex"), 4, "free");
    write("film.mov", film);
    // The second round opens what the first one saved, so the pictures must have survived that as
    // well.
    for (int i = 0; i < 2; ++i) {
      const MovieIn opened("film.mov");
      EXPECT_EQ(GetMovieTrackCount(opened.movie), 1);
      EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(opened.movie, 1))), 20);
      EXPECT_EQ(saveAgain(opened.movie), noErr);
    }
  }

  // A film in their place needs none, whatever else it has.
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=16x16:rate=10 -t 1 -c:v mjpeg -movflags +faststart other.mp4"));
  std::string other = read("other.mp4");
  // An atom of an unknown type, of the same length as before, which must not keep the film from
  // being saved.
  other.replace(other.find("udta"), 4, "else");
  write("other.mp4", other);
  write("film.mov", whole);
  EXPECT_EQ(saveAgain(MovieIn("other.mp4").movie), noErr);
}

// Old cameras write no edits, and programs that added a longer song wrote some for that only.
TEST_F(DamagedTracks, LastsAsLongAsItsLongestTrackWhereTheFirstHasNoEdits) {
  std::string film = makeFilm([](Movie movie) {
    addTrack(movie, 'vide');
    // The sound gets a second sample and lasts 1200 units, while the pictures last 600.
    addSample(addTrack(movie, 'soun'), 'soun', 'more');
  });
  // The first edits in the file are those of the pictures. Renamed, they are skipped, and the
  // movie must still last as long as the sound.
  film.replace(film.find("edts"), 4, "free");
  write("film.mov", film);
  EXPECT_EQ(GetMovieDuration(MovieIn("film.mov").movie), 1200);
}
