// Films that were cut off, as by a download that has stopped, are edited and saved in place. What they lack is found
// when it comes later, and until then nothing else lies there.
#include <algorithm>
#include <functional>

#include "kinemo/error_numbers.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/described_image.h"

namespace {

// Appends one sample of four bytes that lasts 600 units. The track's duration serves as the place
// in the track and as the time in the media, which works while both count 600 to the second and
// the track holds its samples without gaps: after four samples both are 2400, where the fifth
// begins.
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
  // A reference to memory holds the handle itself and not the data, so the bytes copied here are
  // those of the pointer.
  PtrToHand(&data, reference.out(), sizeof data);
  return addTrack(movie, reference, 'hndl');
}

// Makes the movie larger by more than the given number of bytes, so that it needs more room when
// it is saved.
void addNote(Movie movie, Size size) {
  const OwnedHandle note(NewHandleClear(size));
  EXPECT_EQ(AddUserData(GetMovieUserData(movie), note, 'note'), noErr);
}

// What all samples are. A question mark stands for each byte that is missing.
std::string told(Movie movie) {
  std::string all;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    for (std::int32_t sample = 0; sample < GetMediaSampleCount(media); ++sample) {
      const OwnedHandle data(NewHandle(0));
      // Samples last 600 units each, so the number of a sample times 600 is its time.
      const OSErr error = GetMediaSample(media, data, 0, nullptr, sample * 600, nullptr, nullptr, nullptr,
                                         nullptr, 1, nullptr, nullptr);
      // A sample that cannot be read is told by its error number. The blank added here follows the
      // one that is already part of 'one ' and 'two ', hence two blanks after these and one after
      // "four".
      all += (error == noErr ? contentsOf(data) : std::to_string(error)) + ' ';
    }
    all += "| ";
  }
  std::ranges::replace(all, '\0', '?');
  return all;
}

struct MissingData : testing::Test {
  MissingData() {
    EnterMovies();
    const Movie movie = NewMovie(0);
    const Track track = addTrackInMemory(movie);
    for (const OSType each : {'one ', 'two ', 'four', 'five'}) addSample(track, each);
    whole = storedForServers(movie, "served.mov");
    // The last six bytes are all of 'five' and the second half of 'four', so the file ends with
    // "fo". The movie itself lies before the data, or the shortened file could not be opened.
    cutOff = whole.substr(0, whole.size() - 6);
    write("film.mov", cutOff);
  }
  ~MissingData() override { ExitMovies(); }

  // As programs bring it that know where they had stopped.
  void bringTheRest() const {
    // Opening for reading as well as writing keeps what the file holds. The bytes go to their old
    // offset, even if the file has since grown past it, and have to fit the gap exactly.
    std::fstream file(pathOf("film.mov"), std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(static_cast<std::streamoff>(cutOff.size())) << whole.substr(cutOff.size());
  }

  std::string whole, cutOff;
};

}  // namespace

TEST_F(MissingData, KeepsItsPlace) {
  const struct {
    const char* what;
    std::function<void(Movie)> edit;
    // What is told after the first four samples. It begins with "| " where the first track ends
    // with them, and with "more" where that track got a fifth.
    std::string more;
  } cases[] = {
      {"something that needs more room", [](Movie movie) { addNote(movie, 5000); }, "| "},
      {"a sample", [](Movie movie) { addSample(GetMovieIndTrack(movie, 1), 'more'); }, "more | "},
      {"a track", [](Movie movie) { addSample(addTrack(movie, refOf("film.mov"), 'alis'), 'more'); },
       "| more | "},
      {"data in memory", [](Movie movie) { addSample(addTrackInMemory(movie), 'more'); }, "| more | "},
      {"a track that comes back when the movie was saved",
       [](Movie movie) {
         // The save happens while the movie has no track that refers to the missing bytes. Their
         // place must be kept all the same, because the edit state brings the track back
         // afterwards.
         const MovieEditState all = NewMovieEditState(movie);
         DisposeMovieTrack(GetMovieIndTrack(movie, 1));
         addNote(movie, 5000);
         EXPECT_EQ(saveAgain(movie), noErr);
         EXPECT_EQ(UseMovieEditState(movie, all), noErr);
         EXPECT_EQ(DisposeMovieEditState(all), noErr);
       },
       "| "},
  };
  const FSSpec flat = specOf("flat.mov");
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    write("film.mov", cutOff);
    const MovieIn opened("film.mov");
    // Nothing has been saved yet, so the file ends inside the third sample, and reading it or the
    // fourth fails with -39, the end of the file. Once a save has put something behind the gap,
    // the same reads succeed and give zeros for what is missing.
    EXPECT_EQ(told(opened.movie), "one  two  -39 -39 | ");
    one.edit(opened.movie);
    // The second round saves a movie that has already been moved once and has grown by another
    // note, and the gap has to survive that too.
    for (int i = 0; i < 2; ++i) {
      addNote(opened.movie, 5000);
      EXPECT_EQ(saveAgain(opened.movie), noErr);
      EXPECT_EQ(told(opened.movie), "one  two  fo?? ???? " + one.more);
      const MovieIn again("film.mov");
      EXPECT_EQ(told(again.movie), "one  two  fo?? ???? " + one.more);
      // Flattening copies the samples, so it has to cope with the gap as well. The flag replaces
      // the file that the round before left.
      DisposeMovie(FlattenMovieData(again.movie, 0, &flat, 'TEST', 0, createMovieFileDeleteCurFile));
      EXPECT_EQ(GetMoviesError(), noErr);
    }
    bringTheRest();
    // The movie that was open all along must find the late bytes, just as one opened afterwards
    // does.
    EXPECT_EQ(told(opened.movie), "one  two  four five " + one.more);
    EXPECT_EQ(told(MovieIn("film.mov").movie), "one  two  four five " + one.more);
  }
}

// Programs that go on with a download where the file ends.
TEST_F(MissingData, FollowsTheFileWhereNothingWasPutBehindIt) {
  {
    const MovieIn opened("film.mov");
    // Changing the volume does not make the movie larger, so it can be saved where it was. The
    // file must keep its length, since the rest is appended at its end: a single byte added there
    // would shift "ur" and "five" away from where the samples are looked for.
    SetMoviePreferredVolume(opened.movie, 0x80);
    EXPECT_EQ(saveAgain(opened.movie), noErr);
  }
  EXPECT_EQ(read("film.mov").size(), cutOff.size());
  write("film.mov", read("film.mov") + whole.substr(cutOff.size()));
  EXPECT_EQ(told(MovieIn("film.mov").movie), "one  two  four five | ");
}

// What follows would lie over the new movie, or behind it, where nobody looks for fragments.
TEST_F(MissingData, KeepsAFilmInFragmentsAsItIs) {
  // Asks for fragments and gives 600 units at 600 to the second for both times, which is the
  // length of one sample. Other questions are answered with flattenNotGiven.
  const auto inFragments = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
    if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = 1;
    if (property == 'mfid' || property == 'mffd') *static_cast<TimeRecord*>(value) = {600, 600, nullptr};
    return property == 'mfrg' || property == 'mfid' || property == 'mffd' ? noErr : flattenNotGiven;
  };
  write("whole.mov", whole);
  EXPECT_EQ(
      FlattenMovieDataWithProc(MovieIn("whole.mov").movie, refOf("parts.mov"), 'alis', inFragments, nullptr),
      noErr);
  const std::string film = read("parts.mov");
  // An atom begins with four bytes of size, and its type follows, so the atom starts four bytes
  // before the name that was found.
  const std::size_t last = film.rfind("moof") - 4;
  // The file ends one byte into the type of the last fragment's atom, then 20 bytes into that
  // atom, then in the middle of the sample "four".
  for (const std::size_t end : {last + 5, last + 20, film.find("four") + 2}) {
    SCOPED_TRACE(end - last);
    const std::string begun = film.substr(0, end);
    write("film.mov", begun);
    {
      const MovieIn opened("film.mov");
      // Saving and adding samples are both refused, and the comparison below shows that neither
      // attempt changed a byte. Once the film is complete, saving works again.
      EXPECT_EQ(saveAgain(opened.movie), permErr);
      const Media media = GetTrackMedia(GetMovieIndTrack(opened.movie, 1));
      const DescribedImage description;
      EXPECT_EQ(BeginMediaEdits(media), noErr);
      EXPECT_EQ(AddMediaSample2(media, "more", 4, 600, 0, description, 1, 0, nullptr), permErr);
      EXPECT_EQ(EndMediaEdits(media), noErr);
    }
    EXPECT_EQ(read("film.mov"), begun);
    write("film.mov", film);
    const MovieIn opened("film.mov");
    EXPECT_EQ(told(opened.movie), "one  two  four five | ");
    EXPECT_EQ(saveAgain(opened.movie), noErr);
  }
}

// The film ends with its data, whose size is damaged or was never known.
TEST_F(MissingData, IsNotWhatNoFilmHas) {
  // The samples lie one behind another, so the first three can be searched for as one text. Eight
  // bytes of size and type come before them.
  const std::size_t data = whole.find("one two four") - 8;
  ASSERT_EQ(whole.substr(data + 4, 4), "mdat");
  ASSERT_EQ(whole.substr(data - 4, 4), "wide");
  const std::string room = whole.substr(data - 8, 8);
  // Each head is 16 bytes long, as are the "wide" atom and the data's own header that it replaces,
  // so the samples stay at their offsets. The first uses a size of 1, which means that a 64-bit
  // size follows the type. The others keep the "wide" atom and change the 32-bit size. All of them
  // claim far more than the file holds.
  for (const std::string& head : {bigEndian(1) + "mdat" + bigEndian(std::int64_t{1} << 60),
                                  room + bigEndian(INT32_MAX) + "mdat", room + bigEndian(-1) + "mdat"}) {
    write("film.mov", whole.substr(0, data - 8) + head + whole.substr(data + 8));
    {
      const MovieIn opened("film.mov");
      addSample(GetMovieIndTrack(opened.movie, 1), 'more');
      addNote(opened.movie, 5000);
      EXPECT_EQ(saveAgain(opened.movie), noErr);
    }
    EXPECT_EQ(told(MovieIn("film.mov").movie), "one  two  four five more | ");
    // The claimed size must not be kept free as if it were a download still to come. The limit
    // leaves ample room for the note of 5000 bytes and a new copy of the movie.
    EXPECT_LT(read("film.mov").size(), whole.size() + 50'000);
  }
}
