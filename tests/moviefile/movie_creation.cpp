/*
 * Opens movies through NewMovieFromProperties, which takes a list of wishes and a list of
 * questions, and checks the error, the resulting movie and the status left in the entries. The
 * status shows how far the call came: when a wish is refused, those after it stay marked as not
 * looked at. A movie is either made by the call or passed in through the last parameter and filled
 * in place. Listeners among the wishes are called while the movie is being opened, and may even
 * dispose of it.
 */
#include "kinemo/movie_creation.h"

#include <fstream>

#include "tests/moviefile/stored_movie.h"
#include "tests/support/host_folder.h"

namespace {

// Stores the address and not the value, so the variable has to live until the call is over. The
// size comes from the variable's type, which therefore has to be the one that the property
// expects.
template <typename Value>
KMNewMovieProperty wish(OSType propertyClass, OSType property, Value* value) {
  return {propertyClass, property, sizeof *value, value, 0};
}

}  // namespace

TEST(MovieCreation, EmptyWithoutWishes) {
  const Library library;
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromProperties(0, nullptr, 0, nullptr, &movie), noErr);
  EXPECT_EQ(GetMovieTimeScale(movie), 600);
  EXPECT_EQ(GetMovieTrackCount(movie), 0);
  DisposeMovie(movie);
  // A count without a list is refused.
  EXPECT_EQ(NewMovieFromProperties(1, nullptr, 0, nullptr, &movie), paramErr);
}

TEST(MovieCreation, OpensWhatIsWished) {
  const Library library;
  const OwnedHandle stored = handleOf(storedMovie());
  Handle handle = stored;
  bool yes = true;
  std::uint8_t notGiven = 0xFF;
  OSType mode = 'clea';
  std::int16_t id = 5;
  KMNewMovieProperty input[] = {
      wish('dloc', 'rezh', &handle), wish('mprp', 'actv', &yes),      wish('mins', 'rdrn', &yes),
      wish('visu', 'apmd', &mode),   wish('mins', 'pers', &notGiven), {'rloc', 'calb', 3, nullptr, 0},
  };
  KMNewMovieProperty output[] = {wish('rloc', 'rezi', &id), wish('abcd', 'efgh', &id)};
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromProperties(6, input, 2, output, &movie), noErr);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(input[i].status, noErr) << i;
  // An entry that is not looked at does not make the call fail. The same goes for the two
  // questions below, one without an answer and one that is unknown.
  EXPECT_EQ(input[5].status, propertyNotLookedAt);
  EXPECT_EQ(output[0].status, propertyNotLookedAt);  // it came from no file
  EXPECT_EQ(output[1].status, noSuchProperty);
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  EXPECT_TRUE(GetMovieActive(movie));
  // Asks the movie itself, since a status of noErr would not show that the mode was really set.
  OSType found = 0;
  EXPECT_EQ(KMGetMovieProperty(movie, 'visu', 'apmd', sizeof found, &found, nullptr), noErr);
  EXPECT_EQ(found, mode);
  DisposeMovie(movie);
}

TEST(MovieCreation, TellsThatAMovieInPlaceHasItsTracks) {
  const Library library;
  const OwnedHandle stored = handleOf(storedMovie());
  Handle handle = stored;
  bool yes = true;
  int told = 0;
  // The listener captures nothing, so the counter reaches it as the last argument. The track is
  // checked inside the call because the movie must already have it when the listener hears of it,
  // not just when the opening is over.
  NewMovieListener listener{[](Word movie, OSType, OSType, Word count) {
                              EXPECT_EQ(GetMovieTrackCount(movie.to<Movie>()), 1);
                              ++*count.to<int*>();
                            },
                            &told};
  KMNewMovieProperty input[] = {wish('dloc', 'rezh', &handle), wish('mprp', 'mvsc', &listener),
                                wish('mins', 'rdrn', &yes), wish('mins', 'uinp', &yes)};
  // The movie exists before the call, and the 'uinp' wish has it filled instead of a new one made.
  Movie movie = NewMovie(0);
  EXPECT_EQ(NewMovieFromProperties(4, input, 0, nullptr, &movie), noErr);
  EXPECT_EQ(told, 1);
  DisposeMovie(movie);
}

// As when the user closes the window that is just to get the film.
TEST(MovieCreation, WhoHearsOfAFilmMayDisposeOfItWhileItIsOpened) {
  // Static because the listener is a plain function pointer without captures, and its last
  // argument is 0 here.
  static int told;
  const Library library;
  const OwnedHandle stored = handleOf(storedMovie());
  // The length is given because the bytes contain zeros, at the first of which a plain C string
  // would end.
  const std::string bytes(
      "RIFF\x28\0\0\0WAVEfmt "
      "\x10\0\0\0\1\0\1\0\x40\x1F\0\0\x40\x1F\0\0\1\0\x08\0data\4\0\0\0\x80\x90\x80\x70",
      48);
  const OwnedHandle sound = handleOf(bytes);
  // The reference made from this holds the handle and not the sound, so the sound has to stay
  // alive through all cases.
  const Handle memory = sound;
  OwnedHandle inMemory, file;
  PtrToHand(&memory, inMemory.out(), sizeof memory);
  const std::string path = (scratchFolder() / "sound.wav").string();
  std::ofstream(path, std::ios::binary) << bytes;
  OSType type = 0;
  ASSERT_EQ(KMNewDataReferenceFromFullPath(path.c_str(), static_cast<std::uint32_t>(path.size()),
                                           posixPathStyle, 0, file.out(), &type),
            noErr);
  constexpr KMMoviePropertyListenerUPP dispose = [](Word movie, OSType, OSType, Word) {
    ++told;
    DisposeMovie(movie.to<Movie>());
  };
  Handle handle = stored;
  bool yes = true;
  NewMovieListener listener{dispose, 0};
  NewMovieDataRef ofMemory{'hndl', inMemory}, ofFile{type, file};
  // The property 'mvsa' means that no listener is added besides the one among the wishes. With
  // 'flsc' a second one is attached beforehand, which needs a movie to attach it to, so those
  // cases are in place.
  const struct {
    const char* name;
    KMNewMovieProperty place;
    bool isInPlace;
    OSType property;
  } cases[] = {
      {"sound in memory", wish('dloc', 'dref', &ofMemory), false, 'mvsa'},
      {"a sound file", wish('dloc', 'dref', &ofFile), false, 'mvsa'},
      {"a sound file in place", wish('dloc', 'dref', &ofFile), true, 'mvsa'},
      {"a sound file in place, at its beginning", wish('dloc', 'dref', &ofFile), true, 'flsc'},
      {"a film in place", wish('dloc', 'rezh', &handle), true, 'mvsa'},
      {"a film in place, at its beginning", wish('dloc', 'rezh', &handle), true, 'flsc'},
  };
  for (const auto& one : cases) {
    told = 0;
    Movie movie = one.isInPlace ? NewMovie(0) : nullptr;
    if (one.property != 'mvsa') KMAddMoviePropertyListener(movie, 'moov', one.property, dispose, 0);
    // The wish to fill a movie in place comes last, so that a count of 3 leaves it out and a count
    // of 4 includes it.
    KMNewMovieProperty input[] = {one.place, wish('mins', 'rdrn', &yes), wish('mprp', 'mvsc', &listener),
                                  wish('mins', 'uinp', &yes)};
    EXPECT_EQ(NewMovieFromProperties(one.isInPlace ? 4 : 3, input, 0, nullptr, &movie), invalidMovie)
        << one.name;
    // The call must clear the caller's variable, even where the caller passed the movie in, or it
    // would still refer to a movie that is gone.
    EXPECT_EQ(movie, nullptr) << one.name;
    // Where two listeners are attached, the one called first disposes of the movie, and the other
    // must not be called with it any more.
    EXPECT_EQ(told, 1) << one.name;
  }
}

TEST(MovieCreation, RefusesWhatMakesNoSense) {
  const Library library;
  Handle handle = nullptr;
  NewMovieWorld world{};
  std::uint32_t number = 0;
  NewMovieDataRef dataRef{};
  // The status is that of the second wish; the call itself returns paramErr in each case. The
  // first four cases name two places to read from or two targets to draw to, the latter in both
  // orders. In the last case the number is 0, which is no mode, while 'clea' is accepted above.
  const struct {
    KMNewMovieProperty first, second;
    std::int32_t status;
  } cases[] = {
      {wish('dloc', 'dref', &dataRef), wish('dloc', 'rezh', &handle), paramErr},
      {{'dloc', 'scrp', 0, nullptr, 0}, wish('dloc', 'rezh', &handle), paramErr},
      {wish('ctxt', 'gwld', &world), wish('ctxt', 'visu', &handle), paramErr},
      {wish('ctxt', 'visu', &handle), wish('ctxt', 'gwld', &world), paramErr},
      {wish('mins', 'zone', &number), wish('mins', 'asok', &number), -2184},
      {wish('mins', 'zone', &number), wish('mins', 'what', &number), noSuchProperty},
      {wish('mins', 'zone', &number), wish('what', 'what', &number), -9465},
      {wish('mins', 'zone', &number), wish('visu', 'apmd', &number), paramErr},
  };
  for (const auto& one : cases) {
    // The first wish is repeated at the end, where it would be the third to be looked at. That it
    // stays untouched shows that the call stops at the second.
    KMNewMovieProperty input[] = {one.first, one.second, one.first};
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromProperties(3, input, 0, nullptr, &movie), paramErr);
    EXPECT_EQ(movie, nullptr);
    EXPECT_EQ(input[0].status, noErr);
    EXPECT_EQ(input[1].status, one.status);
    EXPECT_EQ(input[2].status, propertyNotLookedAt);
  }
}
