/*
 * Tests the references from one track to others, which a track keeps in one handle as a row of
 * atoms: size, type, then a track number for each place. Places count from 1 within their type,
 * and number 0 is an empty place. The tests go through the calls, look at the raw bytes, store and
 * reopen a movie, and damage a list by hand. What they guard most is that the places of the
 * remaining references hold when a track goes away.
 */
#include "movie/track_references.h"

#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "tests/movie/test_handler.h"
#include "tests/support/bytes.h"

TEST(TrackReferences, AreOrderedLists) {
  TestMovie movie;
  Track track = movie.addTrack(), first = movie.addTrack(), second = movie.addTrack();
  EXPECT_EQ(GetTrackReference(track, 0, 1), nullptr);
  EXPECT_EQ(GetMoviesError(), noErr) << "without references nothing is looked at";
  // Setting place 3 of a list that does not exist yet makes the list and fills places 1 and 2 with
  // nothing.
  EXPECT_EQ(SetTrackReference(track, first, 'chap', 3), noErr);
  EXPECT_EQ(GetTrackReferenceCount(track, 'chap'), 3);
  EXPECT_EQ(GetTrackReference(track, 'chap', 1), nullptr);
  EXPECT_EQ(GetTrackReference(track, 'chap', 3), first);
  std::int32_t index = 0;
  EXPECT_EQ(AddTrackReference(track, second, 'tmcd', &index), noErr);
  EXPECT_EQ(index, 1);
  EXPECT_EQ(AddTrackReference(track, second, 'chap', &index), noErr);
  // The index that comes back counts within the type: the first 'tmcd' was 1, and this 'chap'
  // follows three others.
  EXPECT_EQ(index, 4);
  EXPECT_EQ(GetTrackReference(track, 'tmcd', 1), second);

  // The three tracks have the numbers 1, 2 and 3. The 'chap' atom has 8 bytes of header and four
  // numbers, 0, 0, 2 and 3, hence 24; 'tmcd' has one number, hence 12. Both are big-endian.
  const unsigned char expected[] = {0, 0, 0, 24, 'c', 'h', 'a', 'p', 0, 0,  0,   0,   0,   0,   0, 0, 0, 0,
                                    0, 2, 0, 0,  0,   3,   0,   0,   0, 12, 't', 'm', 'c', 'd', 0, 0, 0, 3};
  Handle list = (*track)->trackReferences;
  ASSERT_EQ(QRMemGetHandleSize(list), static_cast<Size>(sizeof expected));
  EXPECT_EQ(std::memcmp(*list, expected, sizeof expected), 0);

  // Deleting closes the gap, so what was at place 3 is now at 2.
  EXPECT_EQ(DeleteTrackReference(track, 'chap', 1), noErr);
  EXPECT_EQ(GetTrackReference(track, 'chap', 2), first);
  // Type 0 starts the walk over the types. It ends with 0, which is also the answer for a type
  // that is not in the list.
  EXPECT_EQ(GetNextTrackReferenceType(track, 0), 'chap');
  EXPECT_EQ(GetNextTrackReferenceType(track, 'chap'), 'tmcd');
  EXPECT_EQ(GetNextTrackReferenceType(track, 'tmcd'), 0u);
  EXPECT_EQ(GetNextTrackReferenceType(track, 'none'), 0u);

  // Disposing of a track is not like deleting the reference: the place stays and is counted, but
  // leads to no track.
  DisposeMovieTrack(first);
  EXPECT_EQ(GetTrackReferenceCount(track, 'chap'), 3);
  EXPECT_EQ(GetTrackReference(track, 'chap', 2), nullptr);
}

// Other programs write a type more than once.
TEST(TrackReferences, OfOneTypeAreOneList) {
  TestMovie movie;
  Track track = movie.addTrack(), first = movie.addTrack(), second = movie.addTrack();
  AddTrackReference(track, first, 'chap', nullptr);
  AddTrackReference(track, second, 'tmcd', nullptr);
  // A type as long as 'chap', so that it can be renamed in the stored bytes without touching any
  // size. The result is a second 'chap' atom behind 'tmcd'.
  AddTrackReference(track, nullptr, 'chaq', nullptr);
  AddTrackReference(track, second, 'chaq', nullptr);
  const OwnedHandle stored(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  std::string bytes = contentsOf(stored);
  bytes.replace(bytes.find("chaq"), 4, "chap");

  Movie again = nullptr;
  ASSERT_EQ(NewMovieFromHandle(&again, handleOf(bytes), 0, nullptr), noErr);
  track = GetMovieIndTrack(again, 1);
  // The walk names 'chap' once, although its second atom comes after 'tmcd'.
  EXPECT_EQ(GetNextTrackReferenceType(track, 0), 'chap');
  EXPECT_EQ(GetNextTrackReferenceType(track, 'chap'), 'tmcd');
  EXPECT_EQ(GetNextTrackReferenceType(track, 'tmcd'), 0u);
  // Places run on through both atoms: one from the first, then the empty one and the last from the
  // second.
  ASSERT_EQ(GetTrackReferenceCount(track, 'chap'), 3);
  EXPECT_EQ(GetTrackReference(track, 'chap', 1), GetMovieIndTrack(again, 2));
  EXPECT_EQ(GetTrackReference(track, 'chap', 2), nullptr);
  EXPECT_EQ(GetTrackReference(track, 'chap', 3), GetMovieIndTrack(again, 3));
  EXPECT_EQ(GetTrackReference(track, 'tmcd', 1), GetMovieIndTrack(again, 3));
  DisposeMovie(again);
}

// Other players look for the track of number 0. The places of the other references stay: input maps tell them by these.
TEST(TrackReferences, AreNotStoredToTracksThatAreGone) {
  TestMovie movie;
  Track track = movie.addTrack(), gone = movie.addTrack(), other = movie.addTrack();
  // The middle place is the one that must survive. The first has to be kept as 0 to hold it at 2,
  // while the last can be dropped.
  for (Track referred : {gone, other, gone}) AddTrackReference(track, referred, 'ssrc', nullptr);
  // Lists that lead to nothing but the lost track disappear whole, and so does the 'tref' of a
  // track that has no others.
  for (OSType type : {'chap', 'tmcd'}) AddTrackReference(track, gone, type, nullptr);
  AddTrackReference(other, gone, 'sync', nullptr);
  DisposeMovieTrack(gone);
  const OwnedHandle stored(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  const std::string bytes = contentsOf(stored);
  const std::size_t first = bytes.find("tref");
  ASSERT_NE(first, bytes.npos);
  // The size stands in the four bytes before the type. 'ssrc' takes 8 + 2 * 4 = 16 bytes with the
  // numbers 0 and 3, and 'tref' another 8 around it, 24. The length is passed along because the
  // text contains zero bytes.
  EXPECT_EQ(bytes.substr(first - 4, 24), std::string("\0\0\0\x18tref\0\0\0\x10ssrc\0\0\0\0\0\0\0\3", 24));
  EXPECT_EQ(bytes.find("tref", first + 1), bytes.npos);
}

TEST(TrackReferences, RefuseWhatIsNotThere) {
  TestMovie movie;
  Track track = movie.addTrack();
  EXPECT_EQ(DeleteTrackReference(track, 'chap', 1), paramErr);
  EXPECT_EQ(SetTrackReference(track, nullptr, 0, 1), paramErr);
  EXPECT_EQ(SetTrackReference(track, nullptr, 'chap', 0), paramErr);
  EXPECT_EQ(AddTrackReference(nullptr, track, 'chap', nullptr), invalidTrack);
  // No track is a valid thing to refer to, and makes an empty place; no track to refer from is an
  // error.
  EXPECT_EQ(AddTrackReference(track, nullptr, 'chap', nullptr), noErr);
  EXPECT_EQ(DeleteTrackReference(track, 'chap', 2), paramErr);
  // So many places of four bytes each would take about 8 GB, more than a 32-bit size can tell. The
  // list has to stay as it was, with its one place.
  EXPECT_EQ(SetTrackReference(track, nullptr, 'chap', INT32_MAX), memFullErr);
  EXPECT_EQ(GetTrackReferenceCount(track, 'chap'), 1);
}

TEST(TrackReferences, AreFoundFromTheOtherEnd) {
  TestMovie movie;
  Track a = movie.addTrack(), b = movie.addTrack(), target = movie.addTrack();
  AddTrackReference(target, target, 'chap', nullptr);
  AddTrackReference(a, target, 'chap', nullptr);
  AddTrackReference(b, a, 'tmcd', nullptr);
  AddTrackReference(b, target, 'tmcd', nullptr);
  Track referring = nullptr;
  OSType type = 0;
  std::int32_t index = 0;
  // Type 0 takes references of any type. The first is that of a, the second that of b, and the
  // index is the place in b's own 'tmcd' list, where place 1 leads to a.
  EXPECT_EQ(GetTrackIndReferenced(target, 0, 2, &referring, &type, &index), noErr);
  EXPECT_EQ(referring, b);
  EXPECT_EQ(type, 'tmcd');
  EXPECT_EQ(index, 2);
  // The target's 'chap' reference to itself does not count, so there is no second one. A failed
  // search also clears the track it was to give.
  EXPECT_EQ(GetTrackIndReferenced(target, 'chap', 2, &referring, nullptr, nullptr), noTrackReference);
  EXPECT_EQ(referring, nullptr);
}

// Lists from files: the walk ends at what is no atom, and new references go before it.
TEST(TrackReferences, EndAtADamagedAtom) {
  // 0 and 7 are smaller than the header of 8 bytes. 13 is one more than the 12 bytes that are
  // left, and the last size would overflow if it were added to the offset in 32 bits.
  for (std::uint32_t size : {0u, 7u, 13u, 0xFFFFFFFFu}) {
    TestMovie movie;
    Track track = movie.addTrack();
    AddTrackReference(track, track, 'chap', nullptr);
    AddTrackReference(track, track, 'tmcd', nullptr);
    TrackReferenceAtom damaged;
    damaged.size = size;
    damaged.type = 'tmcd';
    // The first atom takes 12 bytes, a header and one number, so this overwrites the header of the
    // second.
    std::memcpy(*(*track)->trackReferences + 12, &damaged, sizeof damaged);
    EXPECT_EQ(GetTrackReferenceCount(track, 'tmcd'), 0);
    EXPECT_EQ(GetNextTrackReferenceType(track, 'chap'), 0u);
    EXPECT_EQ(AddTrackReference(track, track, 'sync', nullptr), noErr);
    EXPECT_EQ(GetTrackReference(track, 'sync', 1), track);
  }
}

TEST(TrackReferences, TellTheMediaOfChanges) {
  TestHandler handler;
  TestMovie movie;
  Track track = movie.addMedia();
  (*movie)->tasking.referencesChanged = false;
  ClearMovieChanged(movie);
  AddTrackReference(track, nullptr, 'chap', nullptr);
  EXPECT_NE(GetTrackSeed(track), 0u);
  // Called to empty what the handler has heard so far.
  handler.told();
  trackRefsChanged_priv(movie);
  // The second call finds nothing new, so the media hears of the change once.
  trackRefsChanged_priv(movie);
  EXPECT_EQ(handler.told(), "references");
}
