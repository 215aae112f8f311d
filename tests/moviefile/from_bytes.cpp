/*
 * Tests loading a movie from bytes held in memory, either through a data procedure or from a
 * handle. Both tests start from one small stored movie whose single 'test' user data item later
 * shows that its content really arrived.
 */
#include "kinemo/opening.h"

#include "movie/records.h"
#include "tests/moviefile/stored_movie.h"

namespace {

// The count constructor keeps all 100 zero bytes, where a plain literal would end at the first
// one.
const std::string empty = atom('moov', atom('mvhd', std::string(100, '\0')) + atom('udta', atom('test')));

OSErr bring(std::int32_t offset, std::int32_t size, void* destination, Word from) {
  // The reference is the address of a std::string, so that string must outlive the load.
  const auto& bytes = *from.to<const std::string*>();
  // A read that would pass the end fails whole, since copy alone would quietly deliver fewer
  // bytes.
  if (static_cast<std::size_t>(offset) + static_cast<std::size_t>(size) > bytes.size()) return eofErr;
  bytes.copy(static_cast<char*>(destination), static_cast<std::size_t>(size),
             static_cast<std::size_t>(offset));
  return noErr;
}

bool hasContent(Movie movie) { return movie && CountUserDataType(GetMovieUserData(movie), 'test') == 1; }

}  // namespace

TEST(MoviesFromBytes, AreWhatAProcedureBrings) {
  const Library library;
  struct {
    std::string bytes;
    OSErr result;
  } const cases[] = {
      {empty, noErr}, {atom('mdat', empty), -2048}, {"", -2048}, {empty.substr(0, empty.size() - 1), eofErr}};
  for (const auto& c : cases) {
    for (const bool isInPlace : {false, true}) {
      // In place, the caller supplies the movie to fill; otherwise the pointer starts null and the
      // load must set it.
      Movie own = isInPlace ? NewMovie(0) : nullptr, movie = own;
      bool changed = true;
      const std::uint32_t flags = newMovieWithoutUser | (isInPlace ? newMovieInPlaceOfThis : 0u);
      EXPECT_EQ(NewMovieFromUserProc(&movie, flags, &changed, bring, &c.bytes, nullptr, 0), c.result);
      EXPECT_EQ(GetMoviesError(), c.result);
      EXPECT_EQ(hasContent(movie), c.result == noErr);
      if (isInPlace) {
        EXPECT_EQ(movie, own) << "it stays the caller's";
      } else if (c.result != noErr) {
        EXPECT_EQ(movie, nullptr);
      }
      if (movie) {
        EXPECT_TRUE((*movie)->importing.suppressInteraction);
      }
      DisposeMovie(movie);
    }
  }
  Movie none = nullptr;
  // Loading in place needs an existing movie, and any load needs a procedure.
  EXPECT_EQ(NewMovieFromUserProc(&none, newMovieInPlaceOfThis, nullptr, bring, &empty, nullptr, 0), paramErr);
  EXPECT_EQ(NewMovieFromUserProc(&none, 0, nullptr, nullptr, &empty, nullptr, 0), paramErr);
}

TEST(MoviesFromBytes, KnowWhereTheirDataMayBe) {
  const Library library;
  OwnedHandle stored, place;
  QRMemPtrToHand(empty.data(), stored.out(), static_cast<Size>(empty.size()));
  // Five bytes leave out the literal's terminator, matching the comparison below.
  QRMemPtrToHand("place", place.out(), 5);
  for (const bool isKnown : {false, true}) {
    Movie movie = nullptr;
    const OSErr error = isKnown ? NewMovieForDataRefFromHandle(&movie, stored, 0, nullptr, place, 'test')
                                : NewMovieFromHandle(&movie, stored, 0, nullptr);
    EXPECT_EQ(error, noErr);
    ASSERT_TRUE(hasContent(movie));
    OwnedHandle dataRef;
    OSType type = 0;
    EXPECT_EQ(GetMovieDefaultDataRef(movie, dataRef.out(), &type), noErr);
    EXPECT_EQ(dataRef ? contentsOf(dataRef) : "", isKnown ? "place" : "");
    DisposeMovie(movie);
  }
}
