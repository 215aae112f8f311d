/*
 * Checks the list of errors that a movie keeps, and when the user may be bothered with them.
 * Components register texts for their error numbers in a 'kmer' resource; the tests add errors and
 * read back the finished texts, ordered, filled in and cut to length. The later tests suppress
 * user interaction, in one thread and in several, and play a movie whose codec is missing to see
 * whether a notice is left pending.
 */
#include <gtest/gtest.h>

#include <semaphore>
#include <string>
#include <thread>

#include "foundation/atoms.h"
#include "host/big.h"
#include "host/counting.h"
#include "host/fixed.h"
#include "host/stored_names.h"
#include "host/text.h"
#include "kinemo/kinemo.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

std::string number(std::int32_t value) {
  const Big<std::int32_t> stored{value};
  return {reinterpret_cast<const char*>(&stored), sizeof stored};
}
// Gives an empty text if the stored form cannot be turned into a name.
std::string utf8Of(const std::string& stored) {
  char text[1024] = "";
  if (const auto name = nameFromStored(stored)) MRStringGetCString(name, text, sizeof text, encodingUTF8);
  return text;
}
// The length counts bytes, not letters, and has one byte to itself: "日本.mov" gives 10, and a text
// may have at most 255.
std::string pascal(const std::string& text) { return static_cast<char>(text.size()) + text; }

// A component with texts for two errors of its own.
class Reporter {
 public:
  Reporter() {
    const ComponentResource resources[] = {{'kmer', 1, texts_}};
    component = RegisterComponent({{'test', 'rprt', 'test'}, 1, "", {}, resources});
  }
  ~Reporter() { UnregisterComponent(component); }
  Component component;

 private:
  // A count of errors, then for each its number, its weight and three Pascal strings. The strings
  // of 7001 take 10 + 12 + 1 = 23 bytes, and the single zero makes them 24 before the next number;
  // those of 7002 take 2 + 1 + 1 = 4 and need none.
  const std::string texts_ = number(2) + number(7001) + number(errorIsNote) + pascal("^0 met ^1") +
                             pascal("^1, ^0, ^1.") + pascal("") + std::string(1, '\0') + number(7002) +
                             number(errorIsCaution) + pascal("b") + pascal("") + pascal("");
};

class MovieErrors : public testing::Test {
 protected:
  MovieErrors() {
    EnterMovies();
    movie = NewMovie(0);
  }
  ~MovieErrors() override {
    DisposeMovie(movie);
    ExitMovies();
  }
  // Joins the texts of one type in the order of the list, with a bar between them. The buffer
  // holds the longest Pascal string, 255 bytes and the length.
  std::string texts(KMAtomType type) const {
    KMAtomContainer list = KMGetMovieErrorList(movie);
    std::string all;
    for (const std::int16_t i : upTo(KMCountChildrenOfType(list, rootAtom, type))) {
      unsigned char text[256];
      KMCopyAtomDataToPtr(list, KMFindChildByIndex(list, rootAtom, type, i, nullptr), true, sizeof text, text,
                          nullptr);
      all += (i > 1 ? "|" : "") + std::string(text + 1, text + 1 + text[0]);
    }
    return all;
  }
  Movie movie = nullptr;
  // As a member it is registered before EnterMovies runs and is taken back only after ExitMovies,
  // so its texts are there as long as the movie is.
  const Reporter reporter;
};

}  // namespace

TEST_F(MovieErrors, AreListedByWeight) {
  const auto a = reinterpret_cast<const unsigned char*>("\5Alice"),
             b = reinterpret_cast<const unsigned char*>("\3Bob");
  struct {
    std::int32_t count;
    const unsigned char* texts[2];
  } const names{2, {a, b}};
  const auto* const replacements = reinterpret_cast<const ErrorReplacements*>(&names);
  EXPECT_EQ(KMAddMovieError(movie, reporter.component, 7001, replacements), noErr);
  EXPECT_EQ(KMAddMovieError(movie, reporter.component, 7002, nullptr), noErr);
  EXPECT_EQ(KMAddMovieError(movie, reporter.component, 7001, nullptr), noErr) << "known already";
  // The caution stands before the note although it was added later. The second 7001 left no entry,
  // even though it came without the names.
  EXPECT_EQ(texts('errs'), "b|Alice met Bob");
  EXPECT_EQ(texts('erre'), "|Bob, Alice, Bob.");
  // With this flag an equal error is not dropped, so there are two cautions now.
  EXPECT_EQ(KMAddMovieErrorWithFlags(movie, reporter.component, 7002, nullptr, keepEqualMovieErrors), noErr);
  EXPECT_EQ(KMCountMovieErrorsOfType(movie, errorIsCaution), 2);

  // An error that the component does not explain.
  EXPECT_EQ(KMAddMovieError(movie, reporter.component, -12345, nullptr), noErr);
  EXPECT_EQ(KMCountMovieErrorsOfType(movie, errorIsStop), 1);
  EXPECT_NE(texts('erre').find("(^ERRORNUMBER)"), std::string::npos);
  EXPECT_EQ(KMCountMovieErrorsOfType(nullptr, errorIsStop), 0) << "the thread's own list";

  // Who has no texts at all is named all the same; who does not know the error is not.
  EXPECT_EQ(KMClearMovieErrorList(movie), noErr);
  const Component silent = RegisterComponent({{'test', 'slnt', 'test'}, 1, "", {}, {}});
  // The same number three times gives two entries, one without a component and one for the silent
  // component; the reporter has texts but none for -54, and adds no third.
  for (const Component component : {Component{}, silent, reporter.component}) {
    EXPECT_EQ(KMAddMovieError(movie, component, -54, nullptr), noErr);
  }
  EXPECT_EQ(KMCountMovieErrorsOfType(movie, errorIsStop), 2);
  UnregisterComponent(silent);

  EXPECT_EQ(KMClearMovieErrorList(movie), noErr);
  // The numbers run from -1000 to -1069 and are all different, so none is dropped as known
  // already: it is the limit of 64 that stops the list.
  for (int i = 0; i < 70; ++i) KMAddMovieError(movie, nullptr, -1000 - i, nullptr);
  EXPECT_EQ(KMCountMovieErrorsOfType(movie, errorIsStop), 64);
}

// The texts of a component are in Halden Roman, and a name is in whatever has its letters.
TEST_F(MovieErrors, HaveNamesInAnyLetters) {
  const Owned<MRStringRef> message(MRStringCreateWithCString(nullptr, "“^0” ä", encodingUTF8));
  // One byte for each of the six characters; the same text has 11 bytes in UTF-8.
  ASSERT_EQ(storedFormOf(message).size(), 6u);
  const std::string stored = number(1) + number(7001) + number(errorIsNote) + pascal(storedFormOf(message)) +
                             pascal(std::string(250, '.') + "^0") + pascal("");
  const ComponentResource resources[] = {{'kmer', 1, stored}};
  const Component component = RegisterComponent({{'test', 'lttr', 'test'}, 1, "", {}, resources});
  const std::string name = pascal("日本.mov");
  const ErrorReplacements replacements{1, {reinterpret_cast<const unsigned char*>(name.data())}};
  EXPECT_EQ(KMAddMovieError(movie, component, 7001, &replacements), noErr);
  EXPECT_EQ(utf8Of(texts('errs')), "“日本.mov” ä");
  // In UTF-8 the dots and the first letter make 250 + 3 = 253 bytes. The second letter would make
  // 256, more than a length byte can tell, so it is left out whole.
  EXPECT_EQ(utf8Of(texts('erre')), std::string(250, '.') + "日") << "cut between letters";
  UnregisterComponent(component);
}

TEST_F(MovieErrors, AreNotShownWhileTheUserIsLeftAlone) {
  EXPECT_TRUE(KMIsUserInteractionAllowed());
  // Each Begin returns what its own End must be given, and the pairs are nested: outer begins
  // first and ends last.
  const std::int32_t outer = KMBeginUserInteractionSuppression(), inner = KMBeginUserInteractionSuppression();
  KMEndUserInteractionSuppression(inner);
  EXPECT_FALSE(KMIsUserInteractionAllowed()) << "the outer one goes on";
  KMEndUserInteractionSuppression(outer);
  EXPECT_TRUE(KMIsUserInteractionAllowed2());

  // Another thread opens a film without the user, and is still at it when this one is ready.
  std::binary_semaphore hasBegun(0), mayEnd(0);
  const std::int32_t own = KMBeginUserInteractionSuppression();
  std::thread other([&] {
    const std::int32_t before = KMBeginUserInteractionSuppression();
    hasBegun.release();
    mayEnd.acquire();
    KMEndUserInteractionSuppression(before);
  });
  hasBegun.acquire();
  // The other thread is held at mayEnd until this thread has been asked, so the two suppressions
  // overlap without being nested.
  KMEndUserInteractionSuppression(own);
  EXPECT_TRUE(KMIsUserInteractionAllowed());
  mayEnd.release();
  other.join();
  // If the threads shared one state, the other one's End could put back the suppression that it
  // found at its beginning.
  EXPECT_TRUE(KMIsUserInteractionAllowed());

  std::thread([] {
    EnterMoviesOnThread(0);
    EXPECT_FALSE(KMIsUserInteractionAllowed());
    ExitMoviesOnThread();
  }).join();
}

// A codec is missing: the user is to hear of it, unless the movie was opened without the user.
TEST_F(MovieErrors, AreNotShownForMoviesThatWereOpenedWithoutTheUser) {
  const std::uint8_t isOn = 1;
  KMSetProcessProperty('kges', 'miss', sizeof isOn, &isOn);
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  track.add(DescribedImage(1, 1, 'zzzz'), "data", GetMovieTimeScale(movie));
  const OwnedHandle stored(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  // Opens the stored movie with the given flags and derives two more from it: a copy of its
  // selection, and a new movie with the same flags that gets its segment. All three are prerolled,
  // served and asked for a picture, since each could be the one to report the missing codec.
  const auto use = [&](MovieFlags flags) {
    Movie opened = nullptr;
    EXPECT_EQ(NewMovieFromHandle(&opened, stored, newMovieActive | flags, nullptr), noErr);
    const TimeValue duration = GetMovieDuration(opened);
    SetMovieSelection(opened, 0, duration);
    const Movie copy = CopyMovieSelection(opened), other = NewMovie(newMovieActive | flags);
    EXPECT_EQ(InsertMovieSegment(opened, other, 0, duration, 0), noErr);
    for (const Movie each : {opened, copy, other}) {
      SetMovieActive(each, true);
      PrerollMovie(each, 0, fixedOne);
      MoviesTask(each, 0);
      if (const PicHandle picture = GetMoviePict(each, 0)) KillPicture(picture);
      DisposeMovie(each);
    }
    std::uint32_t isPending = 0;
    KMGetMissingSoftwareNotificationInfo(nullptr, &isPending, nullptr, nullptr);
    return isPending != 0;
  };
  // The quiet run comes first, as a notice left pending by the other one could be taken for its
  // own.
  EXPECT_FALSE(use(newMovieWithoutUser));
  EXPECT_TRUE(use({}));
}
