/*
 * Opens movies from atoms in memory and checks what becomes of their data references, tracks and
 * selection. A typical test registers the word data handler, has a stored movie written with a
 * track for each word, and opens it through a read state made for that one call. The words found
 * afterwards tell whether a reference was resolved, replaced or left alone. Where a test enters
 * the library itself it does so first, because locals go in reverse order and the library has to
 * be left last.
 */
#include "movie/movie_opening.h"

#include <cstring>

#include "host/counting.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/testing/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/data_handlers.h"
#include "kinemo/editing.h"
#include "kinemo/media_data.h"
#include "kinemo/media_handlers.h"
#include "kinemo/media_samples.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "moviefile/movie_writer.h"
#include "moviefile/security_policy.h"
#include "moviefile/write_target.h"
#include "tests/movie/descriptions.h"
#include "tests/movie/edit_lists.h"
#include "tests/movie/test_handler.h"
#include "tests/support/bytes.h"

namespace {

// A data handler for references that are words: "lost" is not found, "moved" is found as "there", all others
// are where they are.
class WordDataHandler {
 public:
  // The count is static because the operations are plain functions without an object, so a new
  // handler has to start it again at 0.
  WordDataHandler() {
    resolved = 0;
    component_ = RegisterComponent({{'dhlr', 'word', 'test', 0, 0}, 1, "Words", operations});
  }
  ~WordDataHandler() { UnregisterComponent(component_); }
  static inline int resolved = 0;

 private:
  static OSErr canUse(Word, Handle, std::uint32_t* abilities) {
    *abilities = dataRefCanRead;
    return noErr;
  }
  static OSErr setDataRef(Word, Handle) { return noErr; }
  // Rewrites the reference in place: "moved" becomes the five bytes of "there" and is flagged as
  // changed. The count goes up whatever the result, so a 0 proves that nobody asked.
  static OSErr resolve(Word, Handle dataRef, bool* changed, bool) {
    ++resolved;
    const std::string_view word{*dataRef, static_cast<std::size_t>(QRMemGetHandleSize(dataRef))};
    *changed = word == "moved";
    if (*changed) QRMemPtrToXHand("there", dataRef, 5);
    return word == "lost" ? -43 : 0;
  }
  static constexpr ComponentOperation operations[] = {
      {DataHCanUseDataRefSelector, receiveCall<canUse>},
      {DataHSetDataRefSelector, receiveCall<setDataRef>},
      {DataHResolveDataRefSelector, receiveCall<resolve>},
  };
  Component component_;
};

// The data references of all tracks, "!" behind those that were not resolved.
std::string dataRefsOf(Movie movie) {
  // Words are parted by a space and follow the order of the tracks, whose index begins at 1. One
  // call thus compares the references of a whole movie.
  std::string all;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    std::int16_t count = 0;
    GetMediaDataRefCount(media, &count);
    for (const std::int16_t index : upTo(count)) {
      OwnedHandle dataRef;
      std::uint32_t attributes = 0;
      GetMediaDataRef(media, index, dataRef.out(), nullptr, &attributes);
      all += (all.empty() ? "" : " ") +
             std::string(*Handle{dataRef}, static_cast<std::size_t>(QRMemGetHandleSize(dataRef)));
      if (attributes & dataRefWasNotResolved) all += "!";
    }
  }
  return all;
}

// The movie atom of a movie that has a track for each of these data references, and plays a sample there. The tracks have no
// numbers.
class StoredMovie {
 public:
  explicit StoredMovie(const std::vector<std::string>& dataRefs, std::uint32_t attributes = 0,
                       OSType type = 'word') {
    Movie movie = NewMovie(0);
    for (const std::string& word : dataRefs) {
      Track track = NewMovieTrack(movie, 0, 0, 0);
      Media media = NewTrackMedia(track, 'gnrc', 600, handleOf(word), type);
      SetMediaDataRefAttributes(media, 1, attributes);
      // The sample is only referred to, one byte at offset 0 that lasts 600 units; the test hands
      // over no data for it.
      EXPECT_EQ(AddMediaSampleReference(media, 0, 1, 600, Description(), 1, 0, nullptr), noErr);
      EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 600, 0x10000), noErr);
      (*track)->trackID = 0;
    }
    // The movie is written into a handle in memory. atom_ takes over that buffer, after which the
    // movie it was made from can go.
    PublicMovieWriteState target{};
    EXPECT_EQ(SetUpPutPartials_priv(&target, false, 0), noErr);
    EXPECT_EQ(PrivateMakePublicMovie_priv(movie, &target), noErr);
    atom_.reset(target.buffer);
    DisposeMovie(movie);
  }
  // Reading changes the state, so each opening gets a new one. It borrows the atom, and the stored
  // movie must therefore outlive it. dataEnd is the full size, since the whole atom is there from
  // the start.
  PublicMovieReadState state() const {
    PublicMovieReadState state{};
    state.buffer = atom_;
    state.dataEnd = static_cast<std::uint32_t>(QRMemGetHandleSize(atom_));
    state.fillProc = getNoDataMH;
    return state;
  }

 private:
  OwnedHandle atom_;
};

struct Opened {
  Movie movie = nullptr;
  // result is what the call returned, recorded what GetMoviesError told afterwards. They differ
  // when a movie opens with part of its data missing.
  OSErr result = 0, recorded = 0;
  bool ownFileChanged = false;
};

Opened open(const std::vector<std::string>& dataRefs, std::uint32_t flags = 0, Handle location = nullptr,
            std::uint32_t attributes = 0) {
  // The atom goes when this function returns, so the opened movie has to live without it.
  // Disposing of that movie is left to the caller.
  const StoredMovie stored(dataRefs, attributes);
  Opened opened;
  PublicMovieReadState state = stored.state();
  // Takes out an older error, so that the one read after the call belongs to this opening.
  GetMoviesError();
  opened.result = PrivateGetMoviePublicMovie_priv(&state, &opened.movie, flags, &opened.ownFileChanged,
                                                  location, 'word', nullptr);
  opened.recorded = GetMoviesError();
  return opened;
}

struct Library {
  Library() { EnterMovies(); }
  ~Library() { ExitMovies(); }
};

}  // namespace

TEST(MovieOpening, FindsTheDataOfAllMedia) {
  const Library library;
  const WordDataHandler words;
  // A reference that occurs twice is resolved twice. With two of three lost there is still a
  // movie, and the error is only recorded. Under the flag "moved" keeps its name and "lost" gets
  // no mark, since nobody looked for them.
  struct {
    std::vector<std::string> stored;
    std::uint32_t flags;
    const char* found;
    OSErr result, recorded;
    int resolved;
  } const cases[] = {
      {{"here", "moved", "moved"}, 0, "here there there", noErr, noErr, 3},
      {{"lost", "here", "lost"}, 0, "lost! here lost!", noErr, unresolvedDataRef, 3},
      {{"lost", "moved"}, newMovieDontResolveDataRefs, "lost moved", noErr, noErr, 0},
      {{}, 0, "", noErr, noErr, 0},
  };
  for (const auto& c : cases) {
    // One handler serves all cases, so the count has to begin again for each.
    WordDataHandler::resolved = 0;
    const Opened opened = open(c.stored, c.flags);
    ASSERT_NE(opened.movie, nullptr) << c.found;
    EXPECT_EQ(opened.result, c.result);
    EXPECT_EQ(opened.recorded, c.recorded);
    EXPECT_EQ(dataRefsOf(opened.movie), c.found);
    EXPECT_EQ(WordDataHandler::resolved, c.resolved);
    // The tracks were stored with ID 0, so the numbers must have been given by the opening.
    for (std::int32_t i = 1; i <= GetMovieTrackCount(opened.movie); ++i) {
      EXPECT_NE(GetTrackID(GetMovieIndTrack(opened.movie, i)), 0);
    }
    DisposeMovie(opened.movie);
  }
  // With every reference lost there is no movie, and the error is returned instead of only
  // recorded. The case without tracks above shows that having no references at all does not count
  // as this.
  const Opened lost = open({"lost", "lost"});
  EXPECT_EQ(lost.movie, nullptr);
  EXPECT_EQ(lost.result, unresolvedDataRef);
}

TEST(MovieOpening, LosesNoTrackWhenMemoryIsShort) {
  const Library library;
  const WordDataHandler words;
  const StoredMovie stored({"here"});
  int n = 0;
  // Refuses the first memory request, then the second, and so on, until an opening ends before it
  // reaches the refused one.
  for (bool wasShort = true; wasShort;) {
    PublicMovieReadState state = stored.state();
    const MovieCreationOptions options{};
    Movie movie = nullptr;
    OSErr error = noErr;
    {
      // The refusal ends with this block, before the checks need memory of their own. Whether it
      // happened must be asked while the object still exists.
      const MemoryFailure failure(++n);
      error = PrivateGetMoviePublicMovie_priv(&state, &movie, 0, nullptr, nullptr, 0, &options);
      wasShort = failure.happened();
    }
    EXPECT_EQ(movie != nullptr, error == noErr) << n;
    if (movie) {
      // A movie that comes in spite of a refusal must be complete: an empty text would mean a lost
      // track, and "here!" a reference that was given up for want of memory.
      EXPECT_EQ(dataRefsOf(movie), "here") << n;
      DisposeMovie(movie);
    }
  }
}

TEST(MovieOpening, LetsTheMoviesOwnFileBeWhereItIsOpenedFrom) {
  const Library library;
  const WordDataHandler words;
  const OwnedHandle location = handleOf("copy");
  // The reference to the movie's own file is replaced by the location under both flags, even when
  // nothing is to be resolved.
  for (const std::uint32_t flags : {0u, std::uint32_t{newMovieDontResolveDataRefs}}) {
    const Opened opened = open({"original"}, flags, location, dataRefIsSelfReference);
    EXPECT_EQ(opened.result, noErr);
    EXPECT_EQ(dataRefsOf(opened.movie), "copy");
    EXPECT_TRUE(opened.ownFileChanged);
    DisposeMovie(opened.movie);
  }
  // Here the stored reference already equals the location, so no change may be reported.
  const Opened same = open({"copy"}, 0, location, dataRefIsSelfReference);
  EXPECT_FALSE(same.ownFileChanged);
  DisposeMovie(same.movie);
}

// Nothing from this machine is allowed.
TEST(MovieOpening, KeepsToTheSecurityPolicy) {
  const Library library;
  // The length is given because the reference ends in a zero byte, which a plain C string would
  // drop: 18 characters and the zero.
  const StoredMovie stored({std::string("file:///tmp/secret\0", 19)}, 0, 'url ');
  Owned<KMSecurityPolicy> policy;
  EXPECT_EQ(KMSecurityPolicyCreate(nullptr, policy.out()), noErr);
  const std::uint32_t noLocalData = 1;
  EXPECT_EQ(KMSecurityPolicySetProperty(policy, 'fbi ', 'zone', sizeof noLocalData, &noLocalData), noErr);
  MovieCreationOptions options;
  options.securityPolicy = policy;
  Movie movie = nullptr;
  const auto open = [&](std::uint32_t flags) {
    PublicMovieReadState state = stored.state();
    GetMoviesError();
    return PrivateGetMoviePublicMovie_priv(&state, &movie, flags, nullptr, nullptr, 0, &options);
  };
  // The only reference is refused, so there is no movie and the caller gets the policy's error.
  // When nothing is resolved the movie opens, and the refusal comes only when the data handler is
  // asked for.
  EXPECT_EQ(open(0), refusedByPolicy);
  EXPECT_EQ(movie, nullptr);
  ASSERT_EQ(open(newMovieDontResolveDataRefs), noErr);
  EXPECT_EQ(GetMediaDataHandler(GetTrackMedia(GetMovieIndTrack(movie, 1)), 1), nullptr)
      << "what was not looked for is not opened later";
  EXPECT_EQ(GetMoviesError(), refusedByPolicy);
  DisposeMovie(movie);
}

TEST(MovieOpening, LeavesTracksWithoutDataDisabled) {
  const Library library;
  const WordDataHandler words;
  Opened opened = open({"here", "lost"});
  Movie movie = opened.movie;
  // The track without data is disabled by the time this returns, and that does not count as a
  // change to the movie.
  EXPECT_EQ(PrivateGetMoviePublicMovieComplete_priv(&movie, newMovieActive), noErr);
  ASSERT_NE(movie, nullptr);
  EXPECT_TRUE(GetMovieActive(movie));
  EXPECT_FALSE(HasMovieChanged(movie));
  Track lost = GetMovieIndTrack(movie, 2);
  EXPECT_TRUE(GetTrackEnabled(GetMovieIndTrack(movie, 1)));
  EXPECT_FALSE(GetTrackEnabled(lost));
  SetTrackEnabled(lost, true);
  EXPECT_EQ(GetMoviesError(), trackDataMissing);
  // A reference that can be found lifts the block: the call that failed above now enables the
  // track.
  EXPECT_EQ(SetMediaDataRef(GetTrackMedia(lost), 1, handleOf("here"), 'word'), noErr);
  SetTrackEnabled(lost, true);
  EXPECT_TRUE(GetTrackEnabled(lost));
  DisposeMovie(movie);
}

TEST(MovieOpening, AddsToAnEmptyMovie) {
  const TestMovie existing;
  const WordDataHandler words;
  const StoredMovie stored({"here"});
  PublicMovieReadState state = stored.state();
  Movie movie = existing;
  // Without a read state there is nothing to add. The call fails, and the movie passed in must
  // stay in the variable.
  EXPECT_EQ(
      PrivateGetMoviePublicMovie_priv(nullptr, &movie, addToExistingMovie, nullptr, nullptr, 0, nullptr),
      -2002);
  EXPECT_EQ(movie, existing.movie);
  GetMoviesError();
  EXPECT_EQ(PrivateGetMoviePublicMovie_priv(&state, &movie, addToExistingMovie, nullptr, nullptr, 0, nullptr),
            noErr);
  EXPECT_EQ(movie, existing.movie);
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  // An empty movie is read into directly. Once it has a track, the next one is read apart and
  // joined behind it, which makes 1 + 2 = 3 tracks and leaves the flag false.
  EXPECT_TRUE(state.readIntoMovie);

  // Behind what is there comes the movie of the read state, wherever that has it from.
  const StoredMovie other({"here", "there"});
  state = other.state();
  EXPECT_EQ(PrivateGetMoviePublicMovie_priv(&state, &movie, addToExistingMovie, nullptr, nullptr, 0, nullptr),
            noErr);
  EXPECT_EQ(GetMovieTrackCount(movie), 3);
  EXPECT_FALSE(state.readIntoMovie);
}

// Ten hours in 90,000 parts of a second would be more than a time can tell.
TEST(MovieOpening, GoesIntoAMovieThatIsTooLongForItsScale) {
  const TestMovie existing;
  // 36,000 seconds are 21,600,000 units at 600. At 90,000 they would be 3,240,000,000, more than
  // the 2,147,483,647 that a signed number of 32 bits can hold.
  setEdits(existing.addTrack(), {{600 * 36000, -1, 0}});
  const Movie other = NewMovie(0);
  setEdits(NewMovieTrack(other, 0, 0, 0), {{1200, -1, 0}});
  (*other)->duration = 1200;
  // The 1200 units become 180,000 at the new scale, so a selection from 90,000 to 135,000 lies
  // inside the movie.
  SetMovieTimeScale(other, 90000);
  SetMovieSelection(other, 90000, 45000);
  GetMoviesError();
  EXPECT_EQ(moveInto(existing, other), noErr);
  EXPECT_EQ(GetMoviesError(), noErr);
  TimeValue start = 0, duration = 0;
  GetMovieSelection(existing, &start, &duration);
  // The receiving movie keeps its scale, and the selection is converted to it: 90,000 units are
  // one second or 600, and 45,000 are half a second or 300.
  EXPECT_EQ(GetMovieTimeScale(existing), 600);
  EXPECT_EQ(start, 600);
  EXPECT_EQ(duration, 300);
}
