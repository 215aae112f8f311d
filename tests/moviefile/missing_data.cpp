// Films that were cut off, as by half a download or a full disk, and are then edited and saved in place.
#include <functional>

#include "kinemo/error_numbers.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/described_image.h"

namespace {

void addSample(Track track, OSType contents) {
  const Media media = GetTrackMedia(track);
  const DescribedImage description;
  const std::string data = bigEndian(contents);
  EXPECT_EQ(BeginMediaEdits(media), noErr);
  EXPECT_EQ(AddMediaSample2(media, data.data(), 4, 600, 0, description, 1, 0, nullptr), noErr);
  EXPECT_EQ(EndMediaEdits(media), noErr);
  EXPECT_EQ(InsertMediaIntoTrack(track, GetTrackDuration(track), GetTrackDuration(track), 600, 0x10000),
            noErr);
}

Track addTrack(Movie movie, Handle dataRef, OSType type) {
  const Track track = NewMovieTrack(movie, 0, 0, 0);
  NewTrackMedia(track, 'vide', 600, dataRef, type);
  return track;
}

Track addTrackInMemory(Movie movie) {
  const Handle data = NewHandle(0);  // the movie's data outlives the test's own
  OwnedHandle reference;
  PtrToHand(&data, reference.out(), sizeof data);
  return addTrack(movie, reference, 'hndl');
}

void addNote(Movie movie, Size size) {
  const OwnedHandle note(NewHandleClear(size));
  EXPECT_EQ(AddUserData(GetMovieUserData(movie), note, 'note'), noErr);
}

// What all samples are, or the error.
std::string told(Movie movie) {
  std::string all;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    for (std::int32_t sample = 0; sample < GetMediaSampleCount(media); ++sample) {
      const OwnedHandle data(NewHandle(0));
      const OSErr error = GetMediaSample(media, data, 0, nullptr, sample * 600, nullptr, nullptr, nullptr,
                                         nullptr, 1, nullptr, nullptr);
      all += (error == noErr ? contentsOf(data) : std::to_string(error)) + ' ';
    }
    all += "| ";
  }
  return all;
}

OSErr save(Movie movie) {
  const FSSpec file = specOf("film.mov");
  std::int16_t fork = 0;
  EXPECT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
  const OSErr error = UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr);
  EXPECT_EQ(CloseMovieFile(fork), noErr);
  return error;
}

struct MissingDataOfFilms : testing::Test {
  MissingDataOfFilms() {
    EnterMovies();
    const Movie movie = NewMovie(0);
    const Track track = addTrackInMemory(movie);
    for (const OSType each : {'one ', 'two ', 'four', 'five'}) addSample(track, each);
    whole = storedForServers(movie, "served.mov");
    write("film.mov", whole.substr(0, whole.size() - missing));
  }
  ~MissingDataOfFilms() override { ExitMovies(); }

  static constexpr std::size_t missing = 6;
  std::string whole;
};

}  // namespace

TEST_F(MissingDataOfFilms, StaysMissing) {
  const std::string before = "one  two  -39 -39 ";
  const struct {
    const char* what;
    std::function<void(Movie)> edit;
    std::string told;
  } cases[] = {
      {"something that needs more room", [](Movie movie) { addNote(movie, 5000); }, before + "| "},
      {"a sample", [](Movie movie) { addSample(GetMovieIndTrack(movie, 1), 'more'); }, before + "more | "},
      {"a track", [](Movie movie) { addSample(addTrack(movie, refOf("film.mov"), 'alis'), 'more'); },
       before + "| more | "},
      {"data in memory", [](Movie movie) { addSample(addTrackInMemory(movie), 'more'); },
       before + "| more | "},
      {"a track that comes back when the movie was saved",
       [](Movie movie) {
         const MovieEditState all = NewMovieEditState(movie);
         DisposeMovieTrack(GetMovieIndTrack(movie, 1));
         addNote(movie, 5000);
         EXPECT_EQ(save(movie), noErr);
         EXPECT_EQ(UseMovieEditState(movie, all), noErr);
         EXPECT_EQ(DisposeMovieEditState(all), noErr);
       },
       before + "| "},
  };
  const FSSpec flat = specOf("flat.mov");
  const std::string cutOff = read("film.mov");
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    write("film.mov", cutOff);
    {
      const MovieIn opened("film.mov");
      EXPECT_EQ(told(opened.movie), before + "| ");
      one.edit(opened.movie);
      EXPECT_EQ(save(opened.movie), noErr);
      EXPECT_EQ(told(opened.movie), one.told);
    }
    for (int i = 0; i < 2; ++i) {
      const MovieIn again("film.mov");
      EXPECT_EQ(told(again.movie), one.told);
      EXPECT_EQ(GetMovieStatus(again.movie, nullptr), eofErr);
      EXPECT_EQ(FlattenMovieData(again.movie, 0, &flat, 'TEST', 0, createMovieFileDeleteCurFile), nullptr);
      addNote(again.movie, 5000);
      EXPECT_EQ(save(again.movie), noErr);
    }
    EXPECT_LT(read("film.mov").size(), cutOff.size() + 60'000);
  }
}

// Nothing was put where the rest belongs.
TEST_F(MissingDataOfFilms, CanStillComeWhenTheMovieKeepsItsPlace) {
  {
    const MovieIn opened("film.mov");
    SetMoviePreferredVolume(opened.movie, 0x80);
    EXPECT_EQ(save(opened.movie), noErr);
  }
  write("film.mov", read("film.mov") + whole.substr(whole.size() - missing));
  EXPECT_EQ(told(MovieIn("film.mov").movie), "one  two  four five | ");
}
