// Movies that are copied into one file, with all their media data.
#include "moviefile/flattening/flattening.h"

#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "host/aliases.h"
#include "host/mirel/owned.h"
#include "kinemo/files.h"
#include "kinemo/movie_files.h"
#include "kinemo/opening.h"
#include "kinemo/text_descriptions.h"
#include "kinemo/track_references.h"
#include "movie/records.h"
#include "tests/editing/film.h"
#include "tests/movie/edit_lists.h"
#include "tests/support/bytes.h"
#include "tests/support/described_image.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/host_folder.h"
#include "tests/support/sound_movie.h"

namespace {

// Each test writes to one file, file_, and looks at it either as a movie or as the atoms it
// consists of. The file is deleted afterwards, so the next test begins without one.
class Flattening : public testing::Test {
 protected:
  Flattening() {
    EnterMovies();
    NativePathNameToFSSpec(path_.c_str(), &file_);
  }
  ~Flattening() override {
    FSpDelete(&file_);
    ExitMovies();
  }

  // The result is a new movie that plays from the file, and the caller has to dispose of it. It is
  // null on failure, with the reason in GetMoviesError. Without createMovieFileDeleteCurFile the
  // data is added to a file that exists.
  Movie flatten(Movie movie, std::uint32_t flags, std::uint32_t creationFlags = 0) const {
    return FlattenMovieData(movie, flags, &file_, 'test', 0, creationFlags);
  }

  // Which atoms the file consists of.
  std::string atoms() const {
    std::string all;
    forEachAtom([&](const std::string& type, const std::string&) { all += (all.empty() ? "" : " ") + type; });
    return all;
  }
  // The first letter of each colour, in the order in which the pictures lie in the file. The data handler
  // puts a head of its own before the first.
  std::string pictures() const {
    std::string all;
    forEachAtom([&](const std::string& type, const std::string& bytes) {
      constexpr std::size_t headSize = 16;
      // A picture is one pixel of four bytes, with red, green and blue after the first. So 00 FF
      // 00 00 gives 'r', and a pixel without colour gives 'k'. Atoms other than "mdat" are passed
      // over.
      for (std::size_t at = headSize; type == "mdat" && at + 4 <= bytes.size(); at += 4) {
        all += bytes[at + 1] ? 'r' : bytes[at + 2] ? 'g' : bytes[at + 3] ? 'b' : 'k';
      }
    });
    return all;
  }

  const std::string path_ = (scratchFolder() / "flat.mov").string();
  FSSpec file_;

 private:
  template <typename See>
  void forEachAtom(See see) const {
    std::ifstream stream(path_, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(stream), {}};
    // Walks over the outermost atoms: four bytes of size, big-endian and including the head, four
    // of type, then the contents. A failed assertion ends the walk, and the atoms seen so far
    // remain.
    for (std::size_t at = 0; at < bytes.size();) {
      Big<std::uint32_t> size;
      ASSERT_LE(at + 8, bytes.size());
      std::memcpy(&size, &bytes[at], sizeof size);
      // A smaller size would not even cover the head, and with 0 the walk would never move on.
      ASSERT_GE(size, 8u);
      ASSERT_LE(at + size, bytes.size());
      see(bytes.substr(at + 4, 4), bytes.substr(at + 8, size - 8));
      at += size;
    }
  }
};

// Plays a copy in a film of its own and gives a letter for each picture time, with a dot where
// there is nothing.
std::string seen(Movie movie) {
  Film screen;
  EXPECT_EQ(InsertMovieSegment(movie, screen, 0, GetMovieDuration(movie), 0), noErr);
  return screen.plays();
}

}  // namespace

TEST_F(Flattening, MakesAFileThatPlaysByItself) {
  {
    Film film("rgb");
    Track track = GetMovieIndTrack(film, 1);
    // A picture lasts 10. Green is cut out, a gap of the same length is put in its place, and blue
    // is stretched from 10 to 20, which gives "r.bb".
    DeleteTrackSegment(track, 10, 10);
    InsertEmptyTrackSegment(track, 10, 10);
    ScaleTrackSegment(track, 20, 10, 20);
    ASSERT_EQ(film.plays(), "r.bb");
    SetMovieSelection(film, 10, 20);
    Movie flat = flatten(film, flattenAddMovieToDataFork);
    ASSERT_NE(flat, nullptr) << GetMoviesError();
    EXPECT_EQ(seen(flat), "rkbb");  // other programs know no gaps
    DisposeMovie(flat);
  }
  // The film and the data it had in memory are gone with the block above, so whatever plays from
  // here on comes from the file.
  OwnedHandle alias;
  ASSERT_EQ(NewAliasMinimal(&file_, alias.out()), noErr);
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, alias, 'alis'), noErr);
  EXPECT_EQ(seen(movie), "rkbb");
  TimeValue start = 0, duration = 0;
  GetMovieSelection(movie, &start, &duration);
  EXPECT_EQ(start, 10);
  EXPECT_EQ(duration, 20);
  DisposeMovie(movie);
}

// Files have edits that begin where their media ends, since cuts are rounded. They show its last picture.
TEST_F(Flattening, SavesWhatBeginsWhereItsMediaEnds) {
  const Film film("rb");
  const Track track = GetMovieIndTrack(film, 1);
  // An entry gives the duration, the media time and the rate. Two pictures of 10 end at 20, so the
  // second edit begins where no picture is, and blue has to stay for it.
  setEdits(track, {{frame, 0, fixedOne}, {frame, 20, 2 * fixedOne}});
  ASSERT_EQ(film.plays(), "rb");
  Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  EXPECT_EQ(seen(flat), "rb");
  DisposeMovie(flat);
}

// A media can count in seconds, as slides do.
TEST_F(Flattening, KeepsPicturesThatArePlayedFasterThanTheirMediaCounts) {
  Film film("rgb");
  const Track track = GetMovieIndTrack(film, 1);
  // The numbers in the media stay, so a picture of 10 units now lasts ten seconds. The edit has to
  // play it 600 times as fast to keep its place in the movie.
  ASSERT_EQ(SetMediaTimeScale(GetTrackMedia(track), 1), noErr);
  ASSERT_EQ(film.plays(), "rgb");
  // What plays as it is goes on through all slices.
  film.addTrack("k", 1);
  ASSERT_EQ(InsertMediaIntoTrack(track, -1, 0, 3, fixedOne), noErr);
  Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  // Only the beginning is compared, since the red that was added goes on for three seconds.
  EXPECT_EQ(seen(flat).substr(0, 4), "rgbr");
  // The text is the duration and the media time of an edit. The first pictures take 30 and three
  // seconds take 3 * 600, so a single edit of 1830 plays all from the beginning.
  EXPECT_EQ(editsOf(GetMovieIndTrack(flat, 1)), "1830@0");
  DisposeMovie(flat);
}

// In the time of the media each would be as long as its shortest moment.
TEST_F(Flattening, PlaysManyCutsThatAreShorterThanAPictureInTime) {
  std::string frames;
  for (int i = 0; i < 60; ++i) frames += "rgbk"[i % 4];
  const Film film(frames);
  const Track track = GetMovieIndTrack(film, 1);
  // One unit of the media now lasts as long as twelve of the movie, while each cut shows its
  // picture for ten. No cut has a length that the media could express.
  ASSERT_EQ(SetMediaTimeScale(GetTrackMedia(track), GetMovieTimeScale(film) / 12), noErr);
  std::vector<TrackEditEntry> cuts;
  for (TimeValue picture = 0; picture < 60; ++picture) cuts.push_back({frame, picture * frame, fixedOne});
  setEdits(track, cuts);
  ASSERT_EQ(film.plays(), frames);
  Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  EXPECT_EQ(seen(flat), frames);
  DisposeMovie(flat);
}

// Others leave out a picture of which an edit plays only the end, so none may begin inside of one.
TEST_F(Flattening, BeginsWithAPictureWhereTheSpeedChangesInsideOfOne) {
  const Film film("rgb");
  const Track source = GetMovieIndTrack(film, 1);
  // The media is inserted anew so that it plays at its own speed in the new time scale: 30 units,
  // each as long as 12 of the movie, make 360, or 120 for a picture.
  DeleteTrackSegment(source, 0, GetTrackDuration(source));
  ASSERT_EQ(SetMediaTimeScale(GetTrackMedia(source), GetMovieTimeScale(film) / 12), noErr);
  ASSERT_EQ(InsertMediaIntoTrack(source, 0, 0, 30, fixedOne), noErr);
  // The part from 65 to 185 begins inside of red, which ends at 120, and ends inside of green,
  // which ends at 240. Both changes of speed therefore fall into a picture.
  ASSERT_EQ(ScaleMovieSegment(film, 65, 120, 360), noErr);
  Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  const Track track = GetMovieIndTrack(flat, 1);
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const TimeValue64 begins = trackEdits(track)[i].mediaTime;
    TimeValue64 appears = -1;
    // Gives the time at which the picture that is shown at this moment first appears. If that is
    // earlier than the edit, the edit begins inside of the picture.
    MediaDisplayTimeToSampleNum(GetTrackMedia(track), begins, nullptr, &appears, nullptr);
    EXPECT_EQ(appears, begins) << i;
  }
  DisposeMovie(flat);
}

// Others read on until something is decoded behind the end of an edit. If the next one's first picture is not among that,
// they do not go back to its key frame, and show broken pictures.
TEST_F(Flattening, DecodesWhatACutBeginsWithBeforeTheCut) {
  const Film film("r");
  const Track source = GetMovieIndTrack(film, 1);
  const Media media = GetTrackMedia(source);
  const DescribedImage description;
  ASSERT_EQ(BeginMediaEdits(media), noErr);
  // Each second one needs the next, which is decoded before it.
  for (TimeValue i = 0; i < 250; ++i) {
    // The film's own picture comes first, so samples 0 to 4 are decoded at 1, 2, 3, 4 and 5
    // frames, and shown at 2, 4, 3, 6 and 5. That is why the first edit below begins at two
    // frames.
    const TimeValue later = i == 0 ? 1 : i % 2 ? 2 : 0;
    // Sample 0 is the one key frame among these, so a cut to any later picture depends on what was
    // decoded from there on.
    ASSERT_EQ(AddMediaSample2(media, "\0\0\0", 4, frame, later * frame, description, 1,
                              i == 0 ? 0U : sampleIsNotSync, nullptr),
              noErr);
  }
  ASSERT_EQ(EndMediaEdits(media), noErr);
  for (const TimeValue first : {5, 241}) {  // behind a few pictures that are not seen, and many
    SCOPED_TRACE(first);
    DeleteTrackSegment(source, 0, GetTrackDuration(source));
    ASSERT_EQ(InsertMediaIntoTrack(source, 0, 2 * frame, 5 * frame, fixedOne), noErr);
    // With 5 the second edit repeats pictures of the first, which plays the frames 2 to 6. With
    // 241 there are more than two hundred pictures between them.
    ASSERT_EQ(InsertMediaIntoTrack(source, 5 * frame, first * frame, 5 * frame, fixedOne), noErr);
    const Movie flat = flatten(film, flattenAddMovieToDataFork, createMovieFileDeleteCurFile);
    ASSERT_TRUE(flat) << GetMoviesError();
    const Track track = GetMovieIndTrack(flat, 1);
    const Media made = GetTrackMedia(track);
    ASSERT_GE((*track)->edits.count, 2);
    // The media time at which the first edit ends in the copy. Its five frames are counted in
    // movie time and have to be converted, as the copy's media may have another time scale.
    const TimeValue64 end =
        trackEdits(track)[0].mediaTime + 5 * frame * GetMediaTimeScale(made) / GetMovieTimeScale(flat);
    std::int64_t sample = 0;
    TimeValue64 decoded = 0;
    ASSERT_EQ(MediaDisplayTimeToSampleNum(made, trackEdits(track)[1].mediaTime, &sample, nullptr, nullptr),
              noErr);
    // The decode time is asked for, not the display time, because a picture can be decoded well
    // before it is shown.
    ASSERT_EQ(SampleNumToMediaDecodeTime(made, sample, &decoded, nullptr), noErr);
    EXPECT_LT(decoded, end);
    DisposeMovie(flat);
  }
}

// The last atom of such a file goes on to its end, and would hold all that follows.
TEST_F(Flattening, TellsOfTheFilmWhatIsStillTrue) {
  const Film film("rgb");
  const Movie movie = film;
  // A date long past, so a copy that got the present time instead would be noticed.
  constexpr std::uint32_t someDate = 1'000'000;
  const Track track = GetMovieIndTrack(movie, 1);
  (*movie)->creationTime = (*track)->creationTime = someDate;
  (*GetTrackMedia(track))->creationTime = someDate;
  (*movie)->info.otherAtoms = handleOf(atom('gps ', "offsets") + atom('uuid', "of the movie")).release();
  (*track)->otherAtoms = handleOf(atom('uuid', "of the track")).release();
  SetMovieSelection(movie, 0, 20);
  // A copied selection follows the same rules as a flattened movie.
  for (const Movie copy : {flatten(movie, flattenAddMovieToDataFork), CopyMovieSelection(movie)}) {
    ASSERT_NE(copy, nullptr);
    const Track copied = GetMovieIndTrack(copy, 1);
    EXPECT_EQ((*copy)->creationTime, someDate);
    EXPECT_EQ((*copied)->creationTime, someDate);
    EXPECT_EQ((*GetTrackMedia(copied))->creationTime, someDate);
    // The 'gps ' atom is left out and the 'uuid' atom behind it stays.
    EXPECT_EQ(contentsOf((*copy)->info.otherAtoms), atom('uuid', "of the movie"))
        << "others may say where something lies in their own file";
    EXPECT_EQ(contentsOf((*copied)->otherAtoms), atom('uuid', "of the track"));
    DisposeMovie(copy);
  }
}

TEST_F(Flattening, GoesOnBehindDataThatBelongsToNoMovieYet) {
  std::int16_t fork = 0;
  ASSERT_EQ(CreateMovieFile(&file_, 'test', 0, createMovieFileDontCreateResFile, &fork, nullptr), noErr);
  Size count = 8;
  // Eight bytes as a recording leaves them that has not stored its movie yet.
  ASSERT_EQ(DKAppend64(fork, &count, "recorded", nullptr), noErr);
  ASSERT_EQ(CloseMovieFile(fork), noErr);
  Movie flat = flatten(Film("rgb"), flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  DisposeMovie(flat);
  // The new movie begins at "ftyp". What was recorded before it stays, since nothing asked for the
  // file to be replaced.
  EXPECT_EQ(atoms(), "mdat wide mdat ftyp wide mdat moov");
}

// Nobody would find the new movie behind an older one, and other programs' files are no place for it.
TEST_F(Flattening, SpoilsNoFileThatMayNotBeReplaced) {
  const Film film("rgb");
  const auto contents = [&] {
    std::ifstream stream(path_, std::ios::binary);
    return std::string{std::istreambuf_iterator<char>(stream), {}};
  };
  // Tries both calls that write a movie, and compares the bytes before and after. The id sends the
  // movie of FlattenMovie to the data fork, so that it meets the same obstacle.
  const auto expectRefused = [&](OSErr error) {
    const std::string before = contents();
    EXPECT_EQ(flatten(film, flattenAddMovieToDataFork), nullptr);
    EXPECT_EQ(GetMoviesError(), error);
    std::int16_t id = movieInDataForkResID;
    FlattenMovie(film, 0, &file_, 'test', 0, 0, &id, nullptr);
    EXPECT_EQ(GetMoviesError(), error);
    EXPECT_TRUE(contents() == before) << error;
  };
  // The first call makes a proper movie file, and it is the second movie in it that is refused.
  DisposeMovie(flatten(film, flattenAddMovieToDataFork));
  expectRefused(dupFNErr);
  // "short" has five letters, fewer than the eight bytes of an atom's head, so it cannot even be
  // read as one.
  for (const char* text : {"%PDF-1.4 and so on", "short"}) {
    std::ofstream(path_) << text;
    expectRefused(noMovieFound);
    EXPECT_EQ(flatten(film, 0), nullptr) << "its data would spoil the file too";
  }
}

TEST_F(Flattening, PutsTheMovieWhereItIsWanted) {
  const Film film("rgb");
  const struct {
    std::uint32_t flags, creationFlags;
    const char* atoms;
  } cases[] = {
      {0, 0, "ftyp wide mdat"},
      {0, 0, "ftyp wide mdat ftyp wide mdat"},
      {flattenAddMovieToDataFork, 0, "ftyp wide mdat ftyp wide mdat ftyp wide mdat moov"},
      {flattenAddMovieToDataFork, createMovieFileDeleteCurFile | newMovieActive, "ftyp moov free wide mdat"},
      {0, createMovieFileDeleteCurFile, "ftyp wide mdat"},
      {flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData, 0,
       "ftyp wide mdat ftyp moov free wide mdat"},
  };
  // The file is not deleted between the cases, so the first three add to it and the third puts a
  // movie behind the data of all. The next two replace it, and the last one adds to what the fifth
  // has left.
  for (const auto& one : cases) {
    Movie flat = flatten(film, one.flags, one.creationFlags);
    ASSERT_NE(flat, nullptr) << GetMoviesError();
    EXPECT_EQ(atoms(), one.atoms);
    // The creation flags also decide whether the new movie is active.
    EXPECT_EQ(GetMovieActive(flat), (one.creationFlags & newMovieActive) != 0);
    EXPECT_EQ(seen(flat), "rgb") << one.atoms;
    DisposeMovie(flat);
  }
}

TEST_F(Flattening, LaysTogetherWhatPlaysTogether) {
  Film film("rgr");
  film.addTrack("bkb");
  // Sets how much of a track is written before the next one has its turn. Here it is 10, one
  // picture.
  ASSERT_EQ(KMSetMoviePrivateInfo('flti', static_cast<Movie>(film), 10), noErr);
  const struct {
    std::uint32_t flags;
    const char* pictures;
  } cases[] = {{0, "rbgkrb"}, {flattenDontInterleaveFlatten, "rgrbkb"}};
  for (const auto& one : cases) {
    DisposeMovie(flatten(film, one.flags, createMovieFileDeleteCurFile));
    EXPECT_EQ(pictures(), one.pictures);
  }
  // Tracks that are to be in memory come first.
  SetTrackLoadSettings(GetMovieIndTrack(film, 2), -1, 0, 1, 0);
  DisposeMovie(flatten(film, 0, createMovieFileDeleteCurFile));
  EXPECT_EQ(pictures(), "bkbrgr");
}

// Also when its beginning was copied before, for another edit.
TEST_F(Flattening, KeepsWhatAnEditPlaysInOnePiece) {
  Film film("rgb");
  film.addTrack("kkkkk");
  const Track track = GetMovieIndTrack(film, 1);
  // The edits play red, then blue, then all three pictures. Red and blue have been copied when the
  // third edit comes, but using those copies would break it into pieces, so they are written
  // again.
  setEdits(track, {{10, 0, 0x10000}, {10, 20, 0x10000}, {30, 0, 0x10000}});
  ASSERT_EQ(KMSetMoviePrivateInfo('flti', static_cast<Movie>(film), 10), noErr);
  const Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  // 10 + 10 + 30 make 50, all in a single edit from the start of the media.
  EXPECT_EQ(editsOf(GetMovieIndTrack(flat, 1)), "50@0") << "all lies in the order in which it plays";
  DisposeMovie(flat);
}

// Sound that is copied in slices goes on from each to the next without a lost sample.
TEST_F(Flattening, DoesNotCutSoundBetweenSlices) {
  const Film film;
  for (int i = 0; i < 2; ++i) addSoundTrack(film, 44100, 1, 90000, tone(440, 44100));
  ASSERT_EQ(SetMovieTimeScale(film, 1000), noErr);
  // A unit of the movie is now a millisecond, or 44.1 samples, so the cut and the ends of the
  // slices fall between samples and have to be rounded in the same way on both sides.
  ASSERT_EQ(DeleteMovieSegment(film, 52, 226), noErr);
  const Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  const Track track = GetMovieIndTrack(flat, 1);
  // Both moments, on either side of half a second, must belong to one edit. A second edit there
  // would mean that the sound was joined anew.
  EXPECT_EQ(GetTrackEditIndex(track, 499), GetTrackEditIndex(track, 500)) << editsOf(track);
  DisposeMovie(flat);
}

// Many programs know no gap inside of a track: they play one from its beginning again, or go on too early.
TEST_F(Flattening, FillsGapsInSoundWithSilence) {
  constexpr TimeValue second = 600, hour = 3600 * second;
  for (const std::uint32_t flags : {0u, std::uint32_t{flattenForceMovieResourceBeforeMovieData}}) {
    const Film film;
    for (int i = 0; i < 2; ++i) {
      const Track track = addSoundTrack(film, 8000, 1, 16000, tone(440, 8000));
      // 16000 samples at 8000 are two seconds. They get a gap of half a second after the first
      // half, and an hour of nothing at the second that follows the next full one.
      ASSERT_EQ(InsertEmptyTrackSegment(track, second / 2, second / 2), noErr);
      ASSERT_EQ(InsertEmptyTrackSegment(track, 2 * second, hour), noErr);
    }
    const Movie flat = flatten(film, flattenAddMovieToDataFork | flags, createMovieFileDeleteCurFile);
    ASSERT_NE(flat, nullptr) << GetMoviesError();
    // The hour, two seconds of sound and the shorter gap of half a second make hour + 5 * second /
    // 2, played by one edit without a gap.
    EXPECT_EQ(editsOf(GetMovieIndTrack(flat, 1)), std::to_string(hour + 5 * second / 2) + "@0");
    // An hour has 3600 * 8000 samples, nearly 29 million. The limit holds only if a stored piece
    // of silence is used again and again.
    EXPECT_LT(std::filesystem::file_size(path_), 300000u) << "the same second lasts for all";
    // 4000 samples last 300 units. The last two places lie 100 before the long gap begins and 100
    // before it ends, so each crosses a border between sound and silence.
    for (const TimeValue start : {0, 2 * second - 100, hour + 2 * second - 100})
      EXPECT_TRUE(extractSound(flat, start, 4000) == extractSound(film, start, 4000)) << start;
    DisposeMovie(flat);
  }
}

TEST_F(Flattening, LeavesOutDisabledTracks) {
  Film film("r");
  Track off = film.addTrack("g", 1), on = film.addTrack("b", -1), first = GetMovieIndTrack(film, 1);
  // The first reference points to the track that will be left out, and the second to one that
  // stays.
  AddTrackReference(first, off, 'chap', nullptr);
  AddTrackReference(first, on, 'chap', nullptr);
  SetTrackEnabled(off, false);
  Movie flat = flatten(film, flattenActiveTracksOnly);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  ASSERT_EQ(GetMovieTrackCount(flat), 2);
  EXPECT_EQ(GetTrackID(GetMovieIndTrack(flat, 2)), GetTrackID(on));
  EXPECT_EQ(GetTrackLayer(GetMovieIndTrack(flat, 2)), -1);
  // The second reference keeps its index although the target of the first is gone. Moving it up
  // would change what others find at index 2.
  EXPECT_EQ(GetTrackReference(GetMovieIndTrack(flat, 1), 'chap', 2), GetMovieIndTrack(flat, 2));
  DisposeMovie(flat);
}

// Of a clip's part there may be nothing left of the track that tells them.
TEST_F(Flattening, KeepsTheChaptersOfAPart) {
  Film film("rr");
  const Track rest = film.addTrack("b"), chapters = film.addTrack("kk");
  AddTrackReference(rest, chapters, 'chap', nullptr);
  // The track keeps its reference but plays nothing any more, so it does not get into the copy.
  ASSERT_EQ(DeleteTrackSegment(rest, 0, frame), noErr);
  const Movie flat = flatten(film, 0);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  ASSERT_EQ(GetMovieTrackCount(flat), 2);
  // The first track that is left has to name the chapters now, or they would belong to nobody.
  EXPECT_EQ(GetTrackReference(GetMovieIndTrack(flat, 1), 'chap', 1), GetMovieIndTrack(flat, 2));
  DisposeMovie(flat);
}

// The first clip goes on in the last one, which names others.
TEST_F(Flattening, KeepsTheChaptersThatAreSeen) {
  Film film("r");
  const Track clip = film.addTrack("g"), last = film.addTrack("b"), seen = film.addTrack("kkk"),
              others = film.addTrack("kkk");
  constexpr RGBColor half{0x8000, 0x8000, 0x8000};
  // Being blended sets this clip apart from the first and the last, so it stays a track of its own
  // while those two become one.
  ASSERT_EQ(MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(clip)), blendMode, &half), noErr);
  InsertEmptyTrackSegment(clip, 0, frame);
  InsertEmptyTrackSegment(last, 0, 2 * frame);
  // The clip is seen from the second frame on and the last one from the third, so the list that
  // the clip names is the earlier one.
  AddTrackReference(clip, seen, 'chap', nullptr);
  AddTrackReference(last, others, 'chap', nullptr);
  const Movie flat = flatten(film, 0);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  ASSERT_EQ(GetMovieTrackCount(flat), 4);
  std::int32_t chapters = 0;
  // Gives the id of the track that is taken for the list of chapters.
  EXPECT_EQ(KMGetMovieProperty(flat, 'chap', 'ctid', sizeof chapters, &chapters, nullptr), noErr);
  EXPECT_EQ(chapters, GetTrackID(seen));
  DisposeMovie(flat);
}

// A clip can bring an older list, which goes on where the one that is seen has an end, or says nothing.
TEST_F(Flattening, ShowsNoHiddenChapters) {
  for (const bool saysNothing : {false, true}) {
    Film film("rr");
    const Track seen = film.addTrack("k"), hidden = film.addTrack("b"), pictures = GetMovieIndTrack(film, 1);
    for (const Track list : {seen, hidden}) {
      SetTrackEnabled(list, false);
      AddTrackReference(pictures, list, 'chap', nullptr);
    }
    // The older list now begins just where the other one ends, and could be mistaken for its
    // continuation.
    ASSERT_EQ(InsertEmptyTrackSegment(hidden, 0, frame), noErr);
    // Deleting a length of 0 changes nothing. Otherwise the list is empty, and no other list may
    // step in for it.
    DeleteTrackSegment(seen, 0, saysNothing ? frame : 0);
    const Movie flat = flatten(film, 0);
    ASSERT_NE(flat, nullptr) << GetMoviesError();
    std::int32_t chapters = 0;
    // The result is not checked because a movie without chapters may have no such property. The 0
    // from above then stands.
    KMGetMovieProperty(flat, 'chap', 'ctid', sizeof chapters, &chapters, nullptr);
    EXPECT_EQ(chapters, saysNothing ? 0 : GetTrackID(seen));
    EXPECT_EQ(GetMovieTrackCount(flat), saysNothing ? 2 : 3);
    DisposeMovie(flat);
  }
}

// A film can have got chapters of its own, while the sound of its clip still names the clip's.
TEST_F(Flattening, LeavesOutChaptersThatWereReplaced) {
  const Film film("rr");
  const Track sound = addSoundTrack(film, 8000, 1, 16000, tone(440, 8000));
  TextDescription look{};
  look.size = sizeof look;
  look.type = 'text';
  OwnedHandle description;
  PtrToHand(&look, description.out(), sizeof look);
  const MemoryTrack seen(film, 'text', {}), replaced(film, 'text', {});
  for (const MemoryTrack* list : {&seen, &replaced}) {
    SetTrackEnabled(*list, false);
    // A text sample is a length of two bytes and then the text. The size of the string is given
    // because it begins with a zero.
    list->add(description, std::string("\0\1a", 3), 20);
  }
  AddTrackReference(GetMovieIndTrack(film, 1), seen, 'chap', nullptr);
  AddTrackReference(sound, replaced, 'chap', nullptr);
  const Movie flat = flatten(film, 0);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  // Pictures, sound and the list that the pictures name. The one that only the sound names is
  // gone.
  EXPECT_EQ(GetMovieTrackCount(flat), 3);
  // Tracks keep their ids in the copy, so the list can be looked up by the id it had.
  EXPECT_EQ(GetTrackReference(GetMovieIndTrack(flat, 1), 'chap', 1), GetMovieTrack(flat, GetTrackID(seen)));
  DisposeMovie(flat);
}

// Clips often end a moment after their last chapter. Other programs would list that as one without a name.
TEST_F(Flattening, ListsNoChaptersForMoments) {
  TextDescription look{};
  look.size = sizeof look;
  look.type = 'text';
  OwnedHandle description;
  PtrToHand(&look, description.out(), sizeof look);
  const Film film(std::string(20, 'r'));
  const MemoryTrack chapters(film, 'text', {});
  SetTrackEnabled(chapters, false);
  for (int i = 0; i < 3; ++i) chapters.add(description, std::string("\0\1a", 3), 40);
  ASSERT_EQ(AddTrackReference(GetMovieIndTrack(film, 1), chapters, 'chap', nullptr), noErr);
  constexpr TimeValue moment = 5, clipWithoutChapters = 75;
  // The later gap is put in first, while 80 is still the end of the second chapter. The list is
  // then 40, a gap of 5, 40, a gap of 75 and 40, as long as the film with its 200.
  ASSERT_EQ(InsertEmptyTrackSegment(chapters, 80, clipWithoutChapters), noErr);
  ASSERT_EQ(InsertEmptyTrackSegment(chapters, 40, moment), noErr);
  const Movie flat = flatten(film, 0);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  // The long gap gets a sample of its own without a name. The gap of 5 gets none, and the chapter
  // before it lasts longer instead.
  EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(flat, 2))), 3 + 1);
  EXPECT_EQ(editsOf(GetMovieIndTrack(flat, 2)), "200@0");
  DisposeMovie(flat);
}

// Clips that follow each other become one track.
TEST_F(Flattening, KeepsTheNamesAndDataOfAllClips) {
  Film film("r");
  const Track first = GetMovieIndTrack(film, 1), second = film.addTrack("b");
  InsertEmptyTrackSegment(second, 0, frame);
  ASSERT_EQ(film.plays(), "rb");
  // Gives a clip a name and an author that differ from the other's, and one item that is the same
  // in both.
  const auto say = [](Track track, const std::string& name, const std::string& author) {
    EXPECT_EQ(SetUserDataItem(GetTrackUserData(track), name.data(), static_cast<std::int32_t>(name.size()),
                              'name', 1),
              noErr);
    EXPECT_EQ(SetUserDataItem(GetMediaUserData(GetTrackMedia(track)), "same", 4, 'ours', 1), noErr);
    Owned<KMMetaDataContext> metaData;
    EXPECT_EQ(KMCopyTrackMetaData(track, metaData.out()), noErr);
    constexpr std::string_view key = "test.author";
    EXPECT_EQ(KMMetaDataAddItem(metaData, 'mdta', 'mdta', key.data(), key.size(), author.data(),
                                static_cast<std::uint32_t>(author.size()), metaDataUTF8, nullptr),
              noErr);
  };
  say(first, "beach", "Ann");
  say(second, "dunes", "Bob");
  const Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  ASSERT_EQ(GetMovieTrackCount(flat), 1);
  const Track track = GetMovieIndTrack(flat, 1);
  const OwnedHandle name(NewHandle(0));
  // The second name is the one of the second clip, so both were kept in their order.
  EXPECT_EQ(GetUserData(GetTrackUserData(track), name, 'name', 2), noErr);
  EXPECT_EQ(contentsOf(name), "dunes");
  // An item that is equal in both clips is kept once.
  EXPECT_EQ(CountUserDataType(GetMediaUserData(GetTrackMedia(track)), 'ours'), 1);
  Owned<KMMetaDataContext> metaData;
  KMCopyTrackMetaData(track, metaData.out());
  std::string authors;
  // The search begins with 0 and goes on from the last item found, until no more is found and an
  // error ends the loop.
  for (KMMetaDataItem item = 0;
       KMMetaDataGetNextItem(metaData, 'mdta', item, 0, nullptr, 0, &item) == noErr;) {
    char author[3];
    EXPECT_EQ(KMMetaDataGetItemValue(metaData, item, author, sizeof author, nullptr), noErr);
    authors.append(author, sizeof author);
  }
  EXPECT_EQ(authors, "AnnBob");
  DisposeMovie(flat);
}

// The third clip goes on in the first one's track, and so comes to lie behind the others.
TEST_F(Flattening, ShowsWhatLiesBehindAClipThatPausesThere) {
  Film film("r");
  const Track others = film.addTrack("bb"), last = film.addTrack("g");
  constexpr RGBColor whole{0xFFFF, 0xFFFF, 0xFFFF};
  // This covers as fully as a plain copy would, but the mode is still another one, which keeps
  // this track from being joined with the others.
  ASSERT_EQ(MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(others)), blendMode, &whole), noErr);
  InsertEmptyTrackSegment(others, 0, frame);
  // The two pictures now play in the second and fourth frame, with a pause in the third, where
  // green is shown.
  InsertEmptyTrackSegment(others, 2 * frame, frame);
  InsertEmptyTrackSegment(last, 0, 2 * frame);
  ASSERT_EQ(film.plays(), "rbgb");
  const Movie flat = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  // Red and green share a track behind the blue one, and green is seen through the pause.
  EXPECT_EQ(GetMovieTrackCount(flat), 2);
  EXPECT_EQ(seen(flat), "rbgb");
  DisposeMovie(flat);
}

TEST_F(Flattening, KeepsTracksWithoutMedia) {
  Film film("rgb");
  ASSERT_NE(NewMovieTrack(film, 0, 0, 0), nullptr);
  // The track has edits with no media that they could play, and the copy has to cope with them in
  // both ways of writing.
  DisposeTrackMedia(GetTrackMedia(film.addTrack("b", 1)));  // its edits stay
  for (const std::uint32_t flags : {0u, std::uint32_t{flattenDontInterleaveFlatten}}) {
    Movie flat = flatten(film, flags | flattenAddMovieToDataFork, createMovieFileDeleteCurFile);
    ASSERT_NE(flat, nullptr) << GetMoviesError();
    EXPECT_EQ(GetMovieTrackCount(flat), 3);
    EXPECT_EQ(seen(flat), "rgb");
    DisposeMovie(flat);
  }
}

// The movie that is copied plays on from the old file, and the copy from the new one.
TEST_F(Flattening, MayReplaceTheFileThatItReads) {
  const Film film("rgb");
  Movie old = flatten(film, flattenAddMovieToDataFork);
  ASSERT_NE(old, nullptr) << GetMoviesError();
  // The old movie no longer plays red, so the copy leaves it out, and after that only the old file
  // has it.
  DeleteTrackSegment(GetMovieIndTrack(old, 1), 0, 10);
  Movie flat = flatten(old, flattenAddMovieToDataFork, createMovieFileDeleteCurFile);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  const OwnedHandle data(QRMemNewHandle(0));
  Size size = 0;
  // The sample at media time 0 is the red one. It can be read only if the old movie still has hold
  // of the file that was replaced.
  EXPECT_EQ(GetMediaSample(GetTrackMedia(GetMovieIndTrack(old, 1)), data, 0, &size, 0, nullptr, nullptr,
                           nullptr, nullptr, 1, nullptr, nullptr),
            noErr);
  // The length is given because the string has zeros in it.
  EXPECT_EQ(std::string(*Handle{data}, 4), std::string("\0\xFF\0\0", 4)) << "red, which is only there";
  EXPECT_EQ(seen(flat), "gb");
  EXPECT_EQ(pictures(), "gb");
  DisposeMovie(old);
  DisposeMovie(flat);
  const std::filesystem::directory_iterator all(scratchFolder());
  EXPECT_TRUE(std::none_of(begin(all), end(all), [](const auto& entry) {
    return entry.path().filename().string().starts_with(".flat");
  })) << "nothing is left beside it";
}

TEST_F(Flattening, LeavesNoHalfFile) {
  const Film film("rgb");
  OwnedHandle dataRef;
  ASSERT_EQ(GetMediaDataRef(GetTrackMedia(GetMovieIndTrack(film, 1)), 1, dataRef.out(), nullptr, nullptr),
            noErr);
  // The reference is a handle that contains the handle with the data. With four bytes left, the
  // first picture can be read and the next cannot, so copying fails when it has already begun.
  QRMemSetHandleSize(**reinterpret_cast<Handle**>(Handle{dataRef}), 4);  // the data of the others is lost
  EXPECT_EQ(flatten(film, flattenAddMovieToDataFork), nullptr);
  EXPECT_NE(GetMoviesError(), noErr);
  // The head of the file may stay, but neither half of the data nor a movie that refers to it.
  EXPECT_EQ(atoms(), "ftyp");

  // A disk that is full while data waits to be written.
  const Film large;
  const MemoryTrack first(large, 'vide', Rect{0, 0, 1, 1}), second(large, 'vide', Rect{0, 0, 1, 1});
  for (int i = 0; i < 100; ++i) {
    for (const MemoryTrack* track : {&first, &second}) track->add(std::vector(200, red), 10);
  }
  // Writing beyond the limit sends this signal, which would end the process. When it is ignored,
  // the write fails with an error instead, as on a full disk.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  // Only the soft limit is lowered, since a process may raise that again up to the hard one.
  const rlim_t before = std::exchange(limit.rlim_cur, 50'000);
  setrlimit(RLIMIT_FSIZE, &limit);
  // The file from above is removed, so that the "ftyp" below is what the second attempt left.
  FSpDelete(&file_);
  EXPECT_EQ(flatten(large, flattenAddMovieToDataFork), nullptr);
  // The limit holds for the whole process, so it is put back before anything else is written.
  limit.rlim_cur = before;
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_EQ(atoms(), "ftyp");

  EXPECT_EQ(flatten(nullptr, 0), nullptr);
  EXPECT_EQ(GetMoviesError(), invalidMovie);
}

TEST_F(Flattening, StoresTheMovieAsAResource) {
  const Film film("rgb");
  const std::filesystem::path folder = scratchFolder() / "resources";
  // A plain name, one of 43 characters, which is more than the 31 of an old Mac file name, and one
  // that is not Latin.
  for (const char* name :
       {"film.mov", "a film with a name as cameras give them.mov", "\u0444\u0438\u043B\u044C\u043C.mov"}) {
    std::filesystem::create_directory(folder);
    std::ofstream(folder / name) << "an old film";
    FSSpec file;
    NativePathNameToFSSpec((folder / name).c_str(), &file);
    std::int16_t id = 0, fork = 0;
    FlattenMovie(film, 0, &file, 'test', 0, createMovieFileDeleteCurFile, &id, nullptr);
    ASSERT_EQ(GetMoviesError(), noErr);
    // A file that was created under a shortened or converted name would lie beside the right one
    // and be counted here.
    EXPECT_EQ(std::count_if(std::filesystem::directory_iterator(folder), {},
                            [](const auto& entry) { return entry.is_regular_file(); }),
              1)
        << name << " has its data elsewhere";
    ASSERT_EQ(OpenMovieFile(&file, &fork, openForReading), noErr);
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr), noErr);
    // The movie plays on after this, since it reads its data by its own reference and not through
    // this fork.
    CloseMovieFile(fork);
    EXPECT_EQ(seen(movie), "rgb");
    DisposeMovie(movie);
    std::filesystem::remove_all(folder);
  }
}

TEST_F(Flattening, PutsOneMovieIntoTheDataFork) {
  const Film film("rgb");
  // Whether the caller asks for a resource or for the data fork, the flag already puts the movie
  // there, and it must not be written twice.
  for (std::int16_t wanted : {std::int16_t{0}, std::int16_t{movieInDataForkResID}}) {
    std::int16_t id = wanted;
    FlattenMovie(film, flattenAddMovieToDataFork, &file_, 'test', 0, createMovieFileDeleteCurFile, &id,
                 nullptr);
    ASSERT_EQ(GetMoviesError(), noErr);
    const std::string found = atoms();
    EXPECT_NE(found.find("moov"), found.npos) << found;
    // The first and the last place are the same only if there is one.
    EXPECT_EQ(found.find("moov"), found.rfind("moov")) << wanted << ": " << found;
  }
}

// No camera makes such, but a small film can have millions of them.
TEST_F(Flattening, CopiesPicturesThatOverlapOnce) {
  // 3000 pictures of 2000 bytes are 6 million bytes if each is copied by itself, but they all lie
  // within the same 5000.
  static constexpr std::uint32_t count = 3000, size = 2000;
  const std::string folder = scratchFolder().string(), path = folder + "/data";
  std::string bytes(count + size, 0);
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * i >> 7);
  std::ofstream(path, std::ios::binary) << bytes;
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  OwnedHandle alias;
  ASSERT_EQ(NewAliasMinimal(&file, alias.out()), noErr);

  using Place = std::pair<std::uint32_t, std::uint32_t>;  // and the size
  const struct {
    const char* name;
    Place (*sample)(std::uint32_t i);
  } films[] = {
      {"each a byte later", [](std::uint32_t i) { return Place(i, size); }},
      {"each a byte earlier", [](std::uint32_t i) { return Place(count - i, size); }},
      {"each a byte longer", [](std::uint32_t i) { return Place(0, i + 1); }},
      {"side by side, then across",
       [](std::uint32_t i) { return i < 10 ? Place(i * 100, 100) : Place(i - 10, size); }},
  };
  for (const auto& [name, sample] : films) {
    SCOPED_TRACE(name);
    const Movie movie = NewMovie(0);
    const Track track = NewMovieTrack(movie, 0, 0, 0);
    const Media media = NewTrackMedia(track, 'vide', 600, alias, 'alis');
    std::vector<SampleRefRecord> samples;
    for (std::uint32_t i = 0; i < count; ++i) {
      // In the last film picture 5 lies at 500 with 100 bytes, and picture 11 at 1 with 2000, so
      // it reaches across many of the earlier ones.
      const auto [offset, length] = sample(i);
      samples.push_back({offset, length, 1, 1, 0});
    }
    ASSERT_EQ(AddMediaSampleReferences64(media, DescribedImage(), count, samples.data(), nullptr), noErr);
    ASSERT_EQ(InsertMediaIntoTrack(track, 0, 0, count, fixedOne), noErr);
    const Movie flat = flatten(movie, flattenAddMovieToDataFork, createMovieFileDeleteCurFile);
    ASSERT_TRUE(flat);
    // 3 * 5000 + 3000 * 12 allow 51000 bytes: room for some repetition and for twelve bytes of
    // tables for each picture.
    EXPECT_LT(std::filesystem::file_size(path_), 3 * bytes.size() + count * 12);
    const Media copy = GetTrackMedia(GetMovieIndTrack(flat, 1));
    // Each picture lasts one unit, so its number is also its media time. These are the ends, the
    // middle, and one from either kind of the last film.
    for (const std::uint32_t i : {0U, 5U, 11U, count / 2, count - 1}) {
      const OwnedHandle data(NewHandle(0));
      Size length = 0;
      EXPECT_EQ(GetMediaSample(copy, data, 0, &length, static_cast<TimeValue>(i), nullptr, nullptr, nullptr,
                               nullptr, 1, nullptr, nullptr),
                noErr);
      EXPECT_EQ(contentsOf(Handle{data}),
                bytes.substr(static_cast<std::size_t>(samples[i].dataOffset), samples[i].dataSize));
    }
    DisposeMovie(flat);
    DisposeMovie(movie);
  }
}

// Two parts of a recording that was added at once.
TEST_F(Flattening, KeepsLongSoundsThatOverlap) {
  constexpr std::uint32_t rate = 8000, seconds = 25;
  const Movie clip = NewMovie(0), movie = NewMovie(0);
  addSoundTrack(clip, rate, 1, 2 * seconds * rate,
                [](std::uint32_t frame, std::uint32_t) { return frame * 7919 % 65536 / 65536.0 - 0.5; });
  const TimeValue half = GetMovieDuration(clip) / 2;
  ASSERT_EQ(InsertMovieSegment(clip, movie, 0, half, 0), noErr);
  // The second part begins 600 units, one second, before the first one ends, so that second is
  // played twice from data that was added once.
  ASSERT_EQ(InsertMovieSegment(clip, movie, half - 600, half, half), noErr);
  const Movie flat = flatten(movie, flattenAddMovieToDataFork, createMovieFileDeleteCurFile);
  ASSERT_TRUE(flat);
  // The samples differ from their neighbours, so a shift by a single one anywhere in the 50
  // seconds would fail here.
  EXPECT_TRUE(extractSound(flat, 0, 2 * seconds * rate) == extractSound(movie, 0, 2 * seconds * rate));
  for (const Movie each : {flat, movie, clip}) DisposeMovie(each);
}

// As for two microphones that shall agree. What follows was played a sample late, or the sample was not repeated.
TEST_F(Flattening, KeepsCutsOfASingleSample) {
  constexpr std::uint32_t rate = 8000;
  const Movie movie = NewMovie(0);
  addSoundTrack(movie, rate, 1, 3000,
                [](std::uint32_t frame, std::uint32_t) { return frame * 7919 % 65536 / 65536.0 - 0.5; });
  // One unit of the movie is now one sample, so the edits below can cut exactly one.
  ASSERT_EQ(SetMovieTimeScale(movie, rate), noErr);
  ASSERT_EQ(DeleteMovieSegment(movie, 1000, 1), noErr);
  // After sample 1000 is gone, the time 1999 holds sample 2000. It is put in once more behind
  // itself, which brings the length back to 3000.
  ASSERT_EQ(InsertMovieSegment(movie, movie, 1999, 1, 2000), noErr);
  const Movie flat = flatten(movie, flattenAddMovieToDataFork, createMovieFileDeleteCurFile);
  ASSERT_TRUE(flat);
  EXPECT_TRUE(extractSound(flat, 0, 3000) == extractSound(movie, 0, 3000));
  for (const Movie each : {flat, movie}) DisposeMovie(each);
}
