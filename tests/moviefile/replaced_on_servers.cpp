// Films that are replaced on their server while somebody has them open. Whoever opens one anew gets what is
// there now; what is open, and every part that was copied from it, stays as it was.
#include <gtest/gtest.h>

#include <functional>

#include "host/scrap.h"
#include "host/testing/clock.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/editing/film.h"
#include "tests/support/patience.h"
#include "tests/support/server.h"

namespace {

// Lets a test server hand out a film, puts another in its place while movies from the first are
// still open, and compares what each movie shows. The server's answer is made from film and tag at
// the time of a request, so put changes what later requests get and nothing that was sent before.
// open gives a movie that may still be loading, openWhole waits for the rest, and seen writes the
// pictures as a string with a letter for each. save stores a movie and disposes of it, so the
// caller must not use it again.
class ReplacedOnServers : public testing::Test {
 protected:
  ReplacedOnServers() {
    EnterMovies();
    server.answer("/film.mov", [this](const std::string& request) {
      // Whoever names the current version gets 304 and no body. Without a tag no request matches,
      // and the whole film is sent each time.
      if (!tag.empty() && request.find("If-None-Match: " + tag) != request.npos) return Page{"", "", 304};
      return Page{film, "video/x-kinemo", 200, tag.empty() ? "" : "ETag: " + tag + "\r\n"};
    });
  }
  ~ReplacedOnServers() override { ExitMovies(); }

  // From now on the server has another film, which has other colours at the old places.
  void put(const std::string& frames, const std::string& newTag, int times = 1) {
    const Film made(frames);
    const Movie copy = NewMovie(0);
    // Each repetition adds the pictures once more as an edit of their own, which lengthens the
    // description of the movie but makes no other pictures.
    for (int i = 0; i < times; ++i) InsertMovieSegment(made, copy, 0, GetMovieDuration(made), 0);
    film = storedForServers(copy, "made.mov");
    std::filesystem::remove(pathOf("made.mov"));
    tag = newTag;
  }
  Movie open() const {
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, server.dataRef("/film.mov"), 'url '),
              noErr);
    return movie;
  }
  Movie openWhole() const {
    const Movie movie = open();
    EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(movie) == loadStateComplete; }));
    return movie;
  }
  static std::string seen(Movie movie) {
    // The pictures are played from a fresh film, so the movie that is asked about is not edited.
    const Film screen;
    EXPECT_EQ(LoadMovieIntoRam(movie, 0, GetMovieDuration(movie), 0), noErr);  // what is late is not drawn
    EXPECT_EQ(InsertMovieSegment(movie, screen, 0, GetMovieDuration(movie), 0), noErr);
    return screen.plays();
  }

  // A movie that is stored refers to the address, as long as that has its pictures.
  static void save(Movie movie, const char* name) {
    const FSSpec file = specOf(name);
    std::int16_t fork = 0, id = movieInDataForkResID;
    EXPECT_EQ(
        CreateMovieFile(&file, 'test', 0, createMovieFileDeleteCurFile | createMovieFileDontCreateResFile,
                        &fork, nullptr),
        noErr);
    EXPECT_EQ(AddMovieResource(movie, fork, &id, nullptr), noErr);
    EXPECT_EQ(CloseMovieFile(fork), noErr);
    DisposeMovie(movie);
  }
  // A movie that could not be opened gives a word that matches no pictures, so the comparison
  // fails and nothing is called with a null movie.
  static std::string seenIn(const MovieIn& file) { return file.movie ? seen(file.movie) : "nothing"; }
  // Takes the movie over, because save disposes of it. What is seen then comes from the stored
  // file and from the server.
  static std::string seenWhenSaved(Movie movie) {
    save(movie, "saved.mov");
    return seenIn(MovieIn("saved.mov"));
  }

  // Declared before the server and so destroyed after it, because the server's answer reads both.
  std::string film, tag;
  Server server;
};

// A new movie whose samples lie where those of the other one lie.
Movie madeByReferences(Movie from) {
  // Copies the data reference and the sample references but no pictures, so the new media depends
  // on the same address as the old one. It has room for eight references, which is enough for the
  // three pictures it is used with.
  const Media source = GetTrackMedia(GetMovieIndTrack(from, 1));
  OwnedHandle dataRef;
  OSType type = 0;
  EXPECT_EQ(GetMediaDataRef(source, 1, dataRef.out(), &type, nullptr), noErr);
  const Movie movie = NewMovie(0);
  const Track track = NewMovieTrack(movie, 1 << 16, 1 << 16, 0);
  const Media media = NewTrackMedia(track, 'vide', GetMediaTimeScale(source), nullptr, 0);
  std::int16_t index = 0;
  EXPECT_EQ(AddMediaDataRef(media, &index, dataRef, type), noErr);
  const OwnedHandle description(NewHandle(0));
  const auto sample = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  SampleRefRecord references[8];
  std::int32_t count = 0;
  // The call fills in the description as the source media has it. Its index is then set to the
  // reference that was just added, as the two media number theirs separately.
  EXPECT_EQ(GetMediaSampleReferences64(source, 0, nullptr, sample, nullptr, 8, &count, references), noErr);
  (*sample)->dataRefIndex = index;
  EXPECT_EQ(AddMediaSampleReferences64(media, sample, count, references, nullptr), noErr);
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, GetMediaDuration(media), 0x10000), noErr);
  return movie;
}

}  // namespace

TEST_F(ReplacedOnServers, AreOpenedAsTheyAreNow) {
  for (const std::string mark : {"", "\"1"}) {
    // With the second mark the versions are "11" and "12", in quotes. With the empty one the
    // server names no version in either round.
    const auto version = [&](char number) { return mark.empty() ? mark : mark + number + '"'; };
    put("rgb", version('1'));
    const Movie old = open();
    EXPECT_EQ(seen(old), "rgb");
    // Opening the unchanged film again may cost one request and no more, with versions or without.
    const std::size_t asked = server.requests().size();
    const Movie same = open();
    EXPECT_EQ(seen(same), "rgb");
    EXPECT_EQ(server.requests().size(), asked + 1) << "whether it is still the same";
    put("kkbbgg", version('2'));
    const Movie later = open();
    EXPECT_EQ(seen(later), "kkbbgg");
    // The movies from before still show the old film, although the address has had another since.
    for (const Movie each : {old, same}) {
      EXPECT_EQ(seen(each), "rgb");
      DisposeMovie(each);
    }
    DisposeMovie(later);
  }
}

// Some servers name no versions, or name the same film otherwise each time.
TEST_F(ReplacedOnServers, AreNotThoseThatAreSentOnceMore) {
  // The second film has the same bytes but no version, or another version than before. Either way
  // the tag cannot show that it is the same.
  for (const char* nextTag : {"", "\"2\""}) {
    put("rgb", *nextTag ? "\"1\"" : "");
    const Movie old = open();
    // Changes the tag alone; put would make the film anew.
    tag = nextTag;
    // Waits for the whole film, since without a matching tag just its bytes can tell that nothing
    // has changed.
    const Movie same = openWhole();
    const OwnedHandle stored(NewHandle(0));
    // A handle can hold where the pictures are, so this works only while the address still counts
    // as having them.
    EXPECT_EQ(PutMovieIntoHandle(old, stored), noErr) << "its address has it";
    for (const Movie each : {old, same}) DisposeMovie(each);
  }
}

TEST_F(ReplacedOnServers, LeaveWhatWasCopiedAsItWas) {
  const auto inserted = [](Movie from) {
    const Movie movie = NewMovie(0);
    EXPECT_EQ(InsertMovieSegment(from, movie, 0, GetMovieDuration(from), 0), noErr);
    return movie;
  };
  // Leaves the copy on the clipboard and returns null. The test then makes its movie from the
  // clipboard after the old one is gone.
  const auto viaClipboard = [](Movie from) {
    SetMovieSelection(from, 0, GetMovieDuration(from));
    const Movie copy = CopyMovieSelection(from);
    PutMovieOnScrap(copy, 0);
    EXPECT_EQ(GetMoviesError(), noErr);
    DisposeMovie(copy);
    return Movie{};
  };
  const struct {
    const char* how;
    std::function<Movie(Movie)> copy;  // NULL: it is on the clipboard
  } ways[] = {
      {"inserted", inserted}, {"by references", madeByReferences}, {"on the clipboard", viaClipboard}};
  for (const auto& way : ways) {
    for (const bool isEarly : {true, false}) {  // copied before anybody knows of the new film
      SCOPED_TRACE(std::string(way.how) + (isEarly ? ", before" : ", afterwards"));
      put("rgb", "\"1\"");
      const Movie old = open();
      Movie copy = isEarly ? way.copy(old) : nullptr;
      put("kkbbgg", "\"2\"");
      const Movie later = open();
      if (!isEarly) copy = way.copy(old);
      // Disposed of before the copy is looked at, so the copy cannot borrow the pictures from a
      // movie that is still open.
      DisposeMovie(old);
      if (!copy) copy = NewMovieFromScrap(0);
      ASSERT_NE(copy, nullptr);
      EXPECT_EQ(seen(copy), "rgb");
      EXPECT_EQ(seen(later), "kkbbgg");

      DisposeMovie(later);
      // The address has other pictures by now, so the saved movie shows the old ones only if it
      // does not rely on the address for them.
      EXPECT_EQ(seenWhenSaved(copy), "rgb");
    }
  }
}

// It has no more of them than the bytes on the clipboard.
TEST_F(ReplacedOnServers, AreNotTakenForWhatAnotherProgramHasCopied) {
  put("rgb", "\"1\"");
  const Movie movie = openWhole();
  const Film other("k");
  PutMovieOnScrap(movie, 0);
  const OwnedHandle clip(NewHandle(0));
  EXPECT_EQ(GetScrapFlavorData('moov', clip), noErr);
  // From here on the bytes in clip are the one trace of the copied movie, as another program would
  // have them.
  PutMovieOnScrap(other, 0);  // this program forgets the clip
  DisposeMovie(movie);
  Movie pasted = nullptr;
  EXPECT_EQ(NewMovieFromHandle(&pasted, clip, 0, nullptr), noErr);
  EXPECT_EQ(seen(pasted), "rgb");
  save(pasted, "saved.mov");
  EXPECT_EQ(read("saved.mov").find("vrsn"), std::string::npos) << "it refers to whatever is there";

  put("kkbbgg", "\"2\"");
  // Tried repeatedly, as the old film may stay around for a while. A movie that still opens is
  // disposed of at once, so that the attempts do not keep the film themselves.
  EXPECT_TRUE(comesTrue([&] {  // when the old film has gone from this program
    const OSErr error = NewMovieFromHandle(&pasted, clip, 0, nullptr);
    if (error == noErr) DisposeMovie(pasted);
    return error == unresolvedDataRef;
  }));
}

TEST_F(ReplacedOnServers, AreFoundByWhatWasMadeOfThemLater) {
  put("rgb", "\"1\"");
  const Movie old = open();
  put("kkbbgg", "\"2\"");
  // The old film is still open under the same address, and the saved movie must not be given its
  // pictures.
  EXPECT_EQ(seenWhenSaved(open()), "kkbbgg");
  EXPECT_EQ(seen(old), "rgb");
  DisposeMovie(old);
}

// The server goes before the last picture has come, and comes back with another film.
TEST_F(ReplacedOnServers, LeaveWhatHasComeOfThem) {
  put("rgb", "\"1\"");
  // The first request gets the film without its last byte and then loses the connection, later
  // ones get 404. So there is no way to fetch the rest.
  server.answer("/film.mov", [this, asked = 0](const std::string&) mutable {
    if (asked++ > 0) return Page{"", "", 404};
    return Page{film, "video/x-kinemo", 200, "", {sendBytes(film.size() - 1), cutConnection()}};
  });
  const Movie old = open();
  EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(old) == loadStateError; }));
  StoppedClock clock;
  clock.advance(2);
  const Movie copy = NewMovie(0);
  // Two thirds of the three pictures are r and g, which had come before the connection broke.
  EXPECT_EQ(InsertMovieSegment(old, copy, 0, GetMovieDuration(old) * 2 / 3, 0), noErr);
  EXPECT_EQ(seen(copy), "rg");
  put("kkbbgg", "\"2\"");
  server.answer("/film.mov", {film, "video/x-kinemo", 200, "ETag: \"2\"\r\n"});
  const Movie later = open();
  EXPECT_EQ(seen(later), "kkbbgg");
  for (const Movie each : {old, later}) DisposeMovie(each);
  // By then the address has another film and the old movie is closed, so the two pictures have to
  // be in what was saved.
  EXPECT_EQ(seenWhenSaved(copy), "rg");
}

TEST_F(ReplacedOnServers, AreThereWhenBothFilmsAre) {
  put("rgbrgb", "\"1\"");
  const Movie old = open();
  put("kk", "\"2\"");
  // Holds back the last byte of the new film until goOn, so that one part of the joint movie is
  // whole while the other still loads.
  server.answer("/film.mov",
                {film, "video/x-kinemo", 200, "ETag: \"2\"\r\n", {sendBytes(film.size() - 1), standStill()}});
  const Movie later = open(), both = NewMovie(0);
  // Each film is appended at the end of what is there: first the one that still loads, then the
  // old one.
  for (const Movie each : {later, old})
    EXPECT_EQ(InsertMovieSegment(each, both, 0, GetMovieDuration(each), GetMovieDuration(both)), noErr);
  EXPECT_LT(GetMovieLoadState(both), loadStateComplete);
  server.goOn();
  EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(both) == loadStateComplete; }));
  for (const Movie each : {old, later, both}) DisposeMovie(each);
}

// Whoever made the movies that refer to them knew when each film was there.
TEST_F(ReplacedOnServers, AreSeenAsTheyAreNowByMoviesThatReferToThem) {
  put("rgb", "\"1\"");
  save(open(), "old.mov");
  put("kkbbgg", "\"2\"");
  save(open(), "new.mov");
  // The films change places again, so each of the two stored movies is opened when its own film is
  // at the address.
  put("rgb", "\"1\"");
  const MovieIn old("old.mov");
  EXPECT_EQ(seenIn(old), "rgb");
  put("kkbbgg", "\"2\"");
  EXPECT_EQ(seenIn(MovieIn("new.mov")), "kkbbgg");
  // It was opened while its film was there, and keeps it although the address has changed since.
  EXPECT_EQ(seen(old.movie), "rgb");
}

// What was copied meanwhile is still found by its address then, in every program.
TEST_F(ReplacedOnServers, AreFoundAgainWhenTheyComeBack) {
  put("rgb", "\"1\"");
  const Movie old = open();
  put("kkbbgg", "\"2\"");
  const Movie later = open(), copy = NewMovie(0);
  EXPECT_EQ(InsertMovieSegment(old, copy, 0, GetMovieDuration(old), 0), noErr);
  DisposeMovie(later);
  put("rgb", "\"1\"");
  const Movie again = open();
  EXPECT_EQ(seen(again), "rgb");
  // Saved when the first film is back, so the address is good again for what was copied from it.
  save(copy, "saved.mov");
  EXPECT_EQ(read("saved.mov").find("srce"), std::string::npos) << "a number of this process";
  // With these closed, the saved movie can get its pictures just from the server.
  for (const Movie each : {old, again}) DisposeMovie(each);
  EXPECT_EQ(seenIn(MovieIn("saved.mov")), "rgb");
}

// The new film's description lies where the old one's pictures were.
TEST_F(ReplacedOnServers, AreNoPartOfMoviesThatReferToEarlierOnes) {
  put("rgb", "\"1\"");
  save(open(), "old.mov");
  const FSSpec file = specOf("whole.mov");
  // Flattening copies the pictures into the new file, so it succeeds only if they can really be
  // had.
  const auto isSavedWhole = [&](Movie movie) {
    const Movie whole =
        FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile);
    if (whole) DisposeMovie(whole);
    return whole != nullptr;
  };
  EXPECT_TRUE(isSavedWhole(MovieIn("old.mov").movie));
  put("k", "\"2\"", 100);  // each time is an edit
  const MovieIn old("old.mov");
  // That the address has another film may be known only after a while, so the state is asked for
  // repeatedly.
  EXPECT_TRUE(comesTrue([&] { return GetMovieStatus(old.movie, nullptr) == unresolvedDataRef; }));
  EXPECT_FALSE(isSavedWhole(old.movie));
  put("rgb", "\"1\"");
  // The failure does not stick: with the right film back at the address, the same stored movie can
  // be copied whole again.
  EXPECT_TRUE(isSavedWhole(MovieIn("old.mov").movie));
}
