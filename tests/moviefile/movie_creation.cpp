#include "kinemo/movie_creation.h"

#include "tests/moviefile/stored_movie.h"

namespace {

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
  EXPECT_EQ(input[5].status, propertyNotLookedAt);
  EXPECT_EQ(output[0].status, propertyNotLookedAt);  // it came from no file
  EXPECT_EQ(output[1].status, noSuchProperty);
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  EXPECT_TRUE(GetMovieActive(movie));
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
  NewMovieListener listener{[](Word movie, OSType, OSType, Word count) {
                              EXPECT_EQ(GetMovieTrackCount(movie.to<Movie>()), 1);
                              ++*count.to<int*>();
                            },
                            &told};
  KMNewMovieProperty input[] = {wish('dloc', 'rezh', &handle), wish('mprp', 'mvsc', &listener),
                                wish('mins', 'rdrn', &yes), wish('mins', 'uinp', &yes)};
  Movie movie = NewMovie(0);
  EXPECT_EQ(NewMovieFromProperties(4, input, 0, nullptr, &movie), noErr);
  EXPECT_EQ(told, 1);
  DisposeMovie(movie);
}

TEST(MovieCreation, RefusesWhatMakesNoSense) {
  const Library library;
  Handle handle = nullptr;
  NewMovieWorld world{};
  std::uint32_t number = 0;
  NewMovieDataRef dataRef{};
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
    KMNewMovieProperty input[] = {one.first, one.second, one.first};
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromProperties(3, input, 0, nullptr, &movie), paramErr);
    EXPECT_EQ(movie, nullptr);
    EXPECT_EQ(input[0].status, noErr);
    EXPECT_EQ(input[1].status, one.status);
    EXPECT_EQ(input[2].status, propertyNotLookedAt);
  }
}
