/*
 * Checks the data a movie keeps for private callers: numbers under four-letter selectors, a
 * profile object and a property atom. Selectors are read either from a movie directly or, through
 * 'omgr', from a request that names a second selector and a movie. The profile is shared by
 * reference counting, whereas the atom is copied on the way in and out.
 */
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/testing/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/movie_properties.h"
#include "movie/records.h"
#include "tests/movie/test_handler.h"

namespace {

// T has to be as wide as what the selector writes, because no size is passed along.
template <typename T>
T get(OSType selector, Word owner) {
  T value{};
  EXPECT_EQ(KMGetMoviePrivateInfo(selector, owner, &value), noErr);
  return value;
}

// The owner is here the address of the request, not a movie. The request lives on the stack, which
// is enough as it is read during the call.
template <typename T>
T ask(OSType selector, Movie movie) {
  const MoviePrivateRequest request{selector, movie};
  return get<T>('omgr', &request);
}

}  // namespace

TEST(PrivateInformation, IsStoredWithTheMovie) {
  const TestMovie movie;
  const auto set = [&](OSType selector, std::uint32_t value) {
    EXPECT_EQ(KMSetMoviePrivateInfo(selector, movie.movie, value), noErr);
  };
  set('msta', 5);
  set('flti', 6);
  set('omgr', 7);
  set('isgo', 0x100);
  set('flpr', 0x101);
  EXPECT_EQ(get<std::uint32_t>('msta', movie.movie), 5u);
  EXPECT_EQ(get<std::uint32_t>('flti', movie.movie), 6u);
  // What was set as 'omgr' is read back as 'info' inside a request, since reading 'omgr' itself
  // expects a request.
  EXPECT_EQ(ask<std::uint32_t>('info', movie), 7u);
  EXPECT_FALSE(get<bool>('isgo', movie.movie)) << "only the low byte counts";
  EXPECT_TRUE(get<bool>('flpr', movie.movie));
  EXPECT_EQ(get<KMUUID>('mctx', movie.movie), (*movie)->movieUUID);
  EXPECT_TRUE(get<bool>('idon', movie.movie));

  set('dbcs', 0);
  set('dbcs', 1);
  // The first 0 came while nothing was frozen and must not count down; otherwise the 1 after it
  // would end at 0 instead of 1.
  EXPECT_EQ((*movie)->seedsFrozen, 1) << "it was not frozen before";
  set('dbcs', 0);
  EXPECT_EQ((*movie)->seedsFrozen, 0);

  std::uint32_t value = 0;
  EXPECT_EQ(KMGetMoviePrivateInfo('none', movie.movie, &value), paramErr);
  EXPECT_EQ(KMSetMoviePrivateInfo('none', movie.movie, 0), paramErr);
  EXPECT_EQ(KMSetMoviePrivateInfo('flti', nullptr, 0), paramErr);
}

TEST(PrivateInformation, FindsTheNextMovie) {
  const TestMovie first, second;
  Movie gone = NewMovie(0);
  DisposeMovie(gone);
  // Null starts the walk, which follows the order of creation. The last movie and a disposed one
  // both give null, with noErr.
  EXPECT_EQ(ask<Movie>('next', nullptr), first.movie);
  EXPECT_EQ(ask<Movie>('next', first), second.movie);
  EXPECT_EQ(ask<Movie>('next', second), nullptr);
  EXPECT_EQ(ask<Movie>('next', gone), nullptr);
  EXPECT_TRUE(ask<bool>('vlid', first));
  EXPECT_FALSE(ask<bool>('vlid', gone));
  EXPECT_FALSE(ask<bool>('vlid', nullptr));
}

TEST(ProfileInformation, IsRetainedByItsOwner) {
  const TestMovie movie;
  Track track = movie.addTrack();
  const Owned<MRMutableStringRef> profile(MRStringCreateMutable(nullptr, 0));
  // Starts out non-null, so that the null found afterwards must have been written by the call.
  MRTypeRef read = profile;
  EXPECT_EQ(KMCopyMovieProfileInformation(movie, &read), noErr);
  EXPECT_EQ(read, nullptr);
  EXPECT_EQ(KMSetMovieProfileInformation(movie, nullptr), noErr);
  EXPECT_EQ((*movie)->workContext, nullptr) << "there was nothing to store";

  EXPECT_EQ(KMSetMovieProfileInformation(movie, profile), noErr);
  EXPECT_EQ(KMSetTrackProfileInformation(track, profile), noErr);
  // One reference each for the test, the movie and the track.
  EXPECT_EQ(MRGetRetainCount(profile), 3);
  Owned<MRTypeRef> copy;
  EXPECT_EQ(KMCopyTrackProfileInformation(track, copy.out()), noErr);
  EXPECT_EQ(copy.get(), profile.get());
  EXPECT_EQ(KMCopyMovieProfileInformation(movie, copy.out()), noErr);
  // The copy adds a fourth. It was read twice, but out() gave up the first reference before the
  // second was taken.
  EXPECT_EQ(MRGetRetainCount(profile), 4);
  KMSetMovieProfileInformation(movie, nullptr);
  DisposeMovieTrack(track);
  // The movie let go when its profile was set to null, the track when it was disposed; the test's
  // own reference and the copy remain.
  EXPECT_EQ(MRGetRetainCount(profile), 2);
  EXPECT_EQ(KMCopyMovieProfileInformation(movie, nullptr), paramErr);
  EXPECT_EQ(KMCopyTrackProfileInformation(nullptr, copy.out()), invalidTrack);
}

TEST(MoviePropertyAtom, IsCopiedBothWays) {
  const TestMovie movie;
  KMAtomContainer read = nullptr;
  EXPECT_EQ(GetMoviePropertyAtom(movie, &read), noErr);
  EXPECT_EQ(read, nullptr);
  OwnedHandle atoms;
  QRMemPtrToHand("atoms", atoms.out(), 5);
  EXPECT_EQ(SetMoviePropertyAtom(movie, atoms), noErr);
  **Handle{atoms} = 'A';
  OwnedHandle copy;
  // The caller's handle now begins with 'A', so reading "atoms" shows that the movie had its own
  // copy.
  EXPECT_EQ(GetMoviePropertyAtom(movie, copy.out()), noErr);
  EXPECT_EQ(std::string(*Handle{copy}, 5), "atoms");
  {
    // Memory runs out within this block. The new copy must be made before the old atom is
    // released, or the movie would lose both.
    const MemoryFailure failure(1);
    EXPECT_EQ(SetMoviePropertyAtom(movie, atoms), memFullErr);
  }
  EXPECT_EQ(std::string(*(*movie)->info.propertyAtom, 5), "atoms") << "the old one stays";
  EXPECT_EQ(SetMoviePropertyAtom(movie, nullptr), noErr);
  EXPECT_EQ((*movie)->info.propertyAtom, nullptr);
}
