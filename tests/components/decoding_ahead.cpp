// Films whose codec works ahead on threads of its own (std::thread) show the same pictures as all others.
#include "kinemo/decoding_ahead.h"

#include <gtest/gtest.h>

#include <string>

#include "host/grevel/owned_rgn.h"
#include "host/testing/clock.h"
#include "kinemo/kinemo.h"
#include "kinemo/own_plug_ins/tasking.h"
#include "tests/support/codec_ahead.h"
#include "tests/support/patience.h"

namespace {

// Rates have 16 bits for the fraction, so this is 1.0. Doubled it plays twice as fast, negated it
// plays backwards.
constexpr Fixed normalSpeed = 0x10000;

// A film, and the corner of it that is seen.
class Seen {
 public:
  // The value -1 means that no frame is damaged and that no other kind of clip follows. A world of
  // one row and 16 pixels is enough, because the tests read just the first pixel.
  explicit Seen(int damaged = -1, int other = -1, int firstWidth = CodecAhead::width)
      : movie(CodecAhead::film(3, damaged, other, firstWidth)) {
    const Rect bounds{0, 0, 1, 16};
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    LockPixels(GetPortPixMap(world_));
    SetMovieGWorld(movie, world_, nullptr);
    SetMovieActive(movie, true);
  }
  // The film goes before the world into which it draws.
  ~Seen() {
    DisposeMovie(movie);
    DisposeGWorld(world_);
  }
  Seen(const Seen&) = delete;
  Seen& operator=(const Seen&) = delete;

  // Bytes of the first pixel: index 1 is red and tells the picture, index 2 is green and tells for
  // which width it was made.
  int shade() const { return part(1); }
  int green() const { return part(2); }
  // Goes to the middle of the picture and takes one turn. Compared directly, the result says what
  // is there at once; within comesTrue() it is asked for again until it comes.
  int at(int picture) const {
    SetMovieTimeValue(movie, picture * CodecAhead::duration + CodecAhead::duration / 2);
    MoviesTask(movie, 0);
    return shade();
  }
  // Whoever waits for a codec moves the clock, so the film is put back to its time at each turn.
  void play(int first, int end) const {
    // The end is not included, and the direction follows from the two numbers: (22, 12) asks for
    // 22 down to 13. A failed ASSERT leaves this method alone, so a test that must stop looks at
    // HasFatalFailure().
    for (int i = first; i != end; i += first < end ? 1 : -1)
      ASSERT_TRUE(comesTrue([&] { return at(i) == CodecAhead::shadeOf(i); })) << i << " shows " << shade();
  }

  // Lets it play on until that is so.
  template <typename Condition>
  bool playUntil(Condition isSo) const {
    return comesTrue([&] {
      // The clock stands still otherwise, so the film moves by this tenth of a millisecond at each
      // turn and cannot run past a picture between two looks.
      StoppedClock().advance(0.0001);
      MoviesTask(movie, 0);
      return isSo();
    });
  }
  // While its codec is held up on the way to a picture, it keeps another one.
  void keeps(int picture, int wanted) const {
    // The caller has set stopsBefore already. First the codec has to have arrived there, then the
    // film gets 20 turns in which it could show something wrong, and after those the old picture
    // must still be seen.
    EXPECT_TRUE(playUntil([] { return CodecAhead::hasStopped.load(); }));
    int turns = 0;
    EXPECT_TRUE(playUntil([&] { return ++turns == 20; }));
    EXPECT_EQ(shade(), CodecAhead::shadeOf(picture));
    // The new value has to be stored before the notice; a thread that woke and found the old one
    // would wait again. Afterwards a later picture than the wanted one will do, because the film
    // plays on.
    CodecAhead::stopsBefore = -1;
    CodecAhead::stopsBefore.notify_all();
    EXPECT_TRUE(playUntil([&] { return shade() >= CodecAhead::shadeOf(wanted); }));
  }
  void showWindow(bool isSeen) const {
    const OwnedRgn visible(NewRgn());
    Rect bounds{};
    // A hidden window keeps the empty rectangle, so its visible region is empty.
    if (isSeen) GetPortBounds(world_, &bounds);
    RectRgn(visible.get(), &bounds);
    SetPortVisRgn(world_, visible.get());
  }

  const Movie movie;

 private:
  int part(int index) const {
    return static_cast<std::uint8_t>(GetPixBaseAddr(GetPortPixMap(world_))[index]);
  }
  GWorldPtr world_ = nullptr;
};

// Every test begins with a stopped clock and the test codec added after EnterMovies(). The state
// of CodecAhead is static, so the tests choose its manner before they make a film and set the
// counters they read to zero.
class DecodingAhead : public testing::Test {
 protected:
  DecodingAhead() {
    EnterMovies();
    CodecAhead::add();
  }
  ~DecodingAhead() override { ExitMovies(); }

  // As a member it is made before the constructor's body runs and goes after ExitMovies(), so no
  // film here meets a running clock.
  const StoppedClock clock_;
};

}  // namespace

TEST_F(DecodingAhead, ShowsTheRightPicturesHoweverFramesAreCompleted) {
  for (const auto manner : {CodecAhead::inOrder, CodecAhead::late, CodecAhead::twice,
                            CodecAhead::inAnotherOrder, CodecAhead::refuses}) {
    SCOPED_TRACE(manner);
    CodecAhead::manner = manner;
    const Seen film;
    SetMovieRate(film.movie, normalSpeed);
    film.play(0, 13);
    // The count has to be exactly 1 or 0: one codec at work ahead for the film, or none where it
    // refuses.
    EXPECT_EQ(CodecAhead::worksAhead, manner != CodecAhead::refuses);
    film.play(25, 40);
    film.play(0, 7);  // as in a loop
    SetMovieRate(film.movie, 2 * normalSpeed);
    film.play(7, 12);
    SetMovieRate(film.movie, 0);
    // Standing still, the film gets one turn for each picture and no second try.
    for (const int i : {12, 13, 14, 13, 12, 11, 10, 9, 30, 3}) EXPECT_EQ(film.at(i), CodecAhead::shadeOf(i));
    SetMovieRate(film.movie, -normalSpeed);
    film.play(22, 12);
    SetMovieRate(film.movie, normalSpeed);
    film.play(12, 14);
    if (HasFatalFailure()) return;
  }  // each film ends while its next pictures are made
}

// A jump can lead far from a key frame. The program's thread does nothing for that which takes long.
TEST_F(DecodingAhead, ShowsWhereAFilmThatStandsStillIsSent) {
  CodecAhead::manner = CodecAhead::inOrder;
  const Seen film;
  CodecAhead::drawn = 0;
  for (const int i : {35, 36, 18, 17, 16, 9, 10, 11, 2, 1, 0, 39}) {
    // The beginning of the picture, not its middle as in at().
    SetMovieTimeValue(film.movie, i * CodecAhead::duration);
    EXPECT_TRUE(comesTrue([&] {
      StoppedClock().advance(0.001);
      // With this flag a turn may leave work for later, so the picture is waited for. The call of
      // at() at the end uses MoviesTask() and must have its picture after a single turn.
      TaskMovie(film.movie, movieTaskGoesOnLater, nullptr);
      return film.shade() == CodecAhead::shadeOf(i);
    })) << i
        << " shows " << film.shade();
  }
  // All those jumps were served without one picture drawn through the counted way.
  EXPECT_EQ(CodecAhead::drawn, 0);
  EXPECT_EQ(film.at(25), CodecAhead::shadeOf(25)) << "who may read the picture now gets it now";
}

// Who asks for a picture again and again sees the codec at each frame on the way there.
TEST_F(DecodingAhead, ComesToEachPictureWhileTurnsAreShorterThanFrames) {
  // Holds the codec back for as long as the object lives. It is declared behind the film, so the
  // codec runs freely again before the film is disposed of, also when a test ends early.
  struct OneFrameEachTurn {
    OneFrameEachTurn() { CodecAhead::give(CodecAhead::waits); }
    ~OneFrameEachTurn() { CodecAhead::give(CodecAhead::needsNone); }
  };
  // Far more frames than a direct way needs. A codec that starts over at each turn reaches this
  // limit instead of keeping the test waiting.
  constexpr int mostFrames = 100;
  for (const auto manner : {CodecAhead::inOrder, CodecAhead::inAnotherOrder}) {
    SCOPED_TRACE(manner);
    CodecAhead::manner = manner;
    const Seen film;
    film.at(0);
    const OneFrameEachTurn slow;
    for (const int i : {33, 32, 13}) {
      CodecAhead::made = 0;
      EXPECT_TRUE(comesTrue([&] {
        SetMovieTimeValue(film.movie, i * CodecAhead::duration);
        TaskMovie(film.movie, movieTaskGoesOnLater, nullptr);
        // One frame is granted when the codec has used up the last one and waits again, so a turn
        // brings at most one.
        if (CodecAhead::leave == CodecAhead::waits) CodecAhead::give(CodecAhead::isGiven);
        return film.shade() == CodecAhead::shadeOf(i) || CodecAhead::made >= mostFrames;
      }));
      // The loop also ends at the limit of frames, so the picture itself is checked once more.
      EXPECT_EQ(film.shade(), CodecAhead::shadeOf(i));
    }
  }
}

// Who wants to see the last moment once more.
TEST_F(DecodingAhead, GoesOnBehindAShortJumpBack) {
  CodecAhead::manner = CodecAhead::inOrder;
  const Seen film;
  SetMovieRate(film.movie, normalSpeed);
  film.play(0, 15);
  // Set to zero after playing to 14. What counts is that going back to 5 opens no further codec
  // and draws nothing anew.
  CodecAhead::opened = CodecAhead::drawn = 0;
  film.play(5, 10);
  EXPECT_EQ(CodecAhead::opened + CodecAhead::drawn, 0);
}

// Its threads need much memory, and films of several clips have a track for each kind.
TEST_F(DecodingAhead, EndsWithItsClip) {
  CodecAhead::manner = CodecAhead::inOrder;
  const Seen film;
  const TimeValue start = 10 * CodecAhead::duration;
  // Ten empty pictures in front give the film a place outside its clip; picture 18 of the clip is
  // then at 28.
  InsertEmptyMovieSegment(film.movie, 0, start);
  const auto goTo = [&](TimeValue time) {
    SetMovieTimeValue(film.movie, time);
    TaskMovie(film.movie, movieTaskGoesOnLater, nullptr);
  };
  for (const int picture : {18, 37}) {
    EXPECT_TRUE(comesTrue([&] {
      goTo(start + picture * CodecAhead::duration);
      return film.shade() == CodecAhead::shadeOf(picture);
    }));
    EXPECT_EQ(CodecAhead::worksAhead, 1);
    goTo(0);
    // Checked right after one turn in the gap: the codec has to be gone by then, not at some later
    // time.
    EXPECT_EQ(CodecAhead::worksAhead, 0);
    // One turn within the clip asks for a picture, and the film leaves before it can come.
    goTo(start + 7 * CodecAhead::duration);
    goTo(0);
    EXPECT_EQ(CodecAhead::worksAhead, 0) << "nor may it wait for a picture that nobody will see";
  }
}

// Until its first picture came the film would stand still there.
TEST_F(DecodingAhead, BeginsBeforeItsClipIsSeen) {
  CodecAhead::manner = CodecAhead::late;
  constexpr TimeValue duration = CodecAhead::duration;
  const auto works = [](const Seen& film, int picture, int count) {
    return comesTrue([&] {
      film.at(picture);
      return CodecAhead::worksAhead == count;
    });
  };
  {
    const Seen film;
    InsertEmptyMovieSegment(film.movie, 0, 60 * duration);
    SetMovieRate(film.movie, normalSpeed);
    // The clip begins at 60. At 30 pictures before it nothing may be at work yet, and at 20 before
    // it the codec must have begun.
    film.at(30);
    EXPECT_EQ(CodecAhead::worksAhead, 0);
    film.at(40);
    // Reset after the codec has begun, so a second one for the same clip would be counted.
    CodecAhead::opened = 0;
    EXPECT_EQ(CodecAhead::worksAhead, 1) << "behind a gap";
    EXPECT_TRUE(comesTrue([&] { return film.at(60) == CodecAhead::shadeOf(0); }));
    EXPECT_EQ(CodecAhead::opened, 0) << "what was begun is seen";
  }
  for (const int firstWidth : {CodecAhead::width, CodecAhead::width / 4}) {
    SCOPED_TRACE(firstWidth);
    // From picture 30 on the film has another kind of clip. In the second round the first clip is
    // a quarter as wide, and too small to be worked on ahead.
    const Seen film(-1, 30, firstWidth);
    const int ofFirst = firstWidth == CodecAhead::width ? 1 : 0;  // small clips need none
    SetMovieRate(film.movie, normalSpeed);
    film.play(0, 4);
    EXPECT_EQ(CodecAhead::worksAhead, ofFirst);
    // Shortly before the change both are at work, or the second alone where the first is small.
    // From 30 on one is left.
    EXPECT_TRUE(works(film, 28, ofFirst + 1)) << "where another kind follows";
    CodecAhead::opened = CodecAhead::drawn = 0;
    film.play(30, 35);
    EXPECT_EQ(CodecAhead::worksAhead, 1);
    EXPECT_EQ(CodecAhead::opened + CodecAhead::drawn, 0);
  }
}

// A film that goes on elsewhere has the first pictures from there before it leaves, and needs no other codec for them.
TEST_F(DecodingAhead, GoesOnWithoutAStopBehindACutAndInALoop) {
  constexpr TimeValue duration = CodecAhead::duration;
  const struct {
    const char* name;
    // After the cut 15 to 24 are missing, so 25 follows 14 and place 20 shows 30. In the loop 0
    // follows the last picture and place 20 shows 20.
    int last, next, later;  // pictures; the last one is shown at 20
    void (*prepare)(Movie movie);
  } places[]{
      {"cut", 14, 25, 30, [](Movie movie) { DeleteMovieSegment(movie, 15 * duration, 10 * duration); }},
      {"loop", CodecAhead::pictures - 1, 0, 20,
       [](Movie movie) { SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseLoops); }},
  };
  for (const auto manner : {CodecAhead::inOrder, CodecAhead::late}) {
    for (const auto& place : places) {
      SCOPED_TRACE(std::string(place.name) + " " + std::to_string(manner));
      CodecAhead::manner = manner;
      const Seen film;
      place.prepare(film.movie);
      SetMovieRate(film.movie, normalSpeed);
      film.play(0, place.last + 1);
      CodecAhead::opened = 0;
      const int first = CodecAhead::shadeOf(place.next);
      // Stays at the last picture until the codec's latest is among the first ones of the next
      // place. The upper bound matters in a loop: shades from the end are above that of picture 0
      // too, but say nothing of a new start.
      const auto comesToNext = [&] {
        film.play(place.last, place.last + 1);
        return CodecAhead::latest >= first && CodecAhead::latest < first + 15;
      };
      EXPECT_TRUE(comesTrue(comesToNext));
      // Leaves for another place and comes back, so the preparation has to succeed a second time.
      EXPECT_TRUE(comesTrue([&] { return film.at(20) == CodecAhead::shadeOf(place.later); }));
      EXPECT_TRUE(comesTrue(comesToNext));
      // From here the codec makes nothing more. The clock moves by one picture, and the next one
      // can come just from what was ready.
      CodecAhead::give(CodecAhead::waits);
      StoppedClock().advance(duration / 600.0);
      MoviesTask(film.movie, 0);
      EXPECT_EQ(film.shade(), first) << "at once";
      CodecAhead::give(CodecAhead::needsNone);
      film.play(1, 10);
      EXPECT_EQ(CodecAhead::opened, 0);
    }
  }
}

// The codec has the next clip already, and still the last pictures of this one.
TEST_F(DecodingAhead, KeepsTheLastPicturesOfALoopThatIsStoppedThere) {
  CodecAhead::manner = CodecAhead::late;
  const Seen film;
  SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
  SetMovieRate(film.movie, normalSpeed);
  film.play(0, 29);
  // On a busy machine no more than the next picture is there, until that is seen.
  EXPECT_TRUE(comesTrue([] { return CodecAhead::latest >= CodecAhead::shadeOf(29); }));
  // Held back now, the codec can add nothing while the film stays at 29 and is stopped. What it
  // has of the next round is then of no use, but 30 and those after it must still come without
  // another codec.
  CodecAhead::give(CodecAhead::waits);
  for (int i = 0; i < 3; ++i) film.at(29);
  CodecAhead::opened = CodecAhead::drawn = 0;
  SetMovieRate(film.movie, 0);
  MoviesTask(film.movie, 0);
  CodecAhead::give(CodecAhead::needsNone);
  EXPECT_EQ(film.at(30), CodecAhead::shadeOf(30));
  SetMovieRate(film.movie, normalSpeed);
  film.play(31, CodecAhead::pictures);
  film.play(0, 5);
  EXPECT_EQ(CodecAhead::opened + CodecAhead::drawn, 0);
}

// Its first picture comes only behind others. A window that opens waits for no more than the one that it shows.
TEST_F(DecodingAhead, KeepsNobodyWaitingForTheFirstPicture) {
  CodecAhead::manner = CodecAhead::inOrder;
  const Seen film;
  CodecAhead::drawn = 0;
  TaskMovie(film.movie, movieTaskGoesOnLater, nullptr);
  EXPECT_EQ(film.shade(), CodecAhead::shadeOf(0));
  // One picture drawn, the one that is shown, and no others on the way.
  EXPECT_EQ(CodecAhead::drawn, 1);
}

TEST_F(DecodingAhead, LosesNoMoreThanADamagedFrame) {
  for (const auto manner : {CodecAhead::inOrder, CodecAhead::notAll}) {
    SCOPED_TRACE(manner);
    CodecAhead::manner = manner;
    // The manner notAll also loses each picture whose number leaves 6 when divided by 7, such as
    // 6, 13, 20 and 27; -1 stands for none.
    const int damaged = 14, lost = manner == CodecAhead::notAll ? 6 : -1;
    const Seen film(damaged);
    SetMovieRate(film.movie, normalSpeed);
    for (int i = 0; i < 30; ++i) {
      // Pictures 13 and 15 may be missing beside the damaged frame. At these places too the codec
      // must go on working, which the next line checks for all 30.
      if (i != damaged - 1 && i != damaged + 1 && (lost < 0 || i % 7 != lost)) film.play(i, i + 1);
      EXPECT_EQ(CodecAhead::worksAhead, 1) << i;
    }
  }
}

TEST_F(DecodingAhead, IsLeftAloneWhereThereIsNoMemoryForIt) {
  CodecAhead::manner = CodecAhead::lacksMemory;
  const Seen film;
  SetMovieRate(film.movie, normalSpeed);
  constexpr int last = CodecAhead::pictures - 1;
  EXPECT_TRUE(comesTrue([&] {
    // Time passes only where a test moves the clock, so each try adds a second for whatever the
    // film puts off.
    StoppedClock().advance(1);
    return film.at(last) == CodecAhead::shadeOf(last);
  })) << film.shade();
}

TEST_F(DecodingAhead, BeginsBeforeTheClockRuns) {
  CodecAhead::manner = CodecAhead::late;
  const Seen film;
  // StartMovie() has to prepare the codec itself: it is at work on return, and the first three
  // pictures come without waiting.
  StartMovie(film.movie);
  EXPECT_EQ(CodecAhead::worksAhead, 1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(film.at(i), CodecAhead::shadeOf(i)) << "at once";
}

// While a film is late, some of those on the way are seen. Before that place they would race past.
TEST_F(DecodingAhead, ShowsNothingBeforeThePlaceWhereAFilmIsSent) {
  CodecAhead::manner = CodecAhead::inOrder;
  const Seen film;
  SetMovieRate(film.movie, normalSpeed);
  film.play(0, 5);
  constexpr int sentTo = 37;
  // The codec halts one picture short of the goal. Had the film shown those on the way, one of
  // them would be seen now instead of 4, the last that was played.
  CodecAhead::stopsBefore = sentTo - 1;
  SetMovieTimeValue(film.movie, sentTo * CodecAhead::duration);
  film.keeps(4, sentTo);
}

// Nor does it race through what was played while nobody saw it.
TEST_F(DecodingAhead, GoesOnWhereAFilmIsSeenAgain) {
  CodecAhead::manner = CodecAhead::inOrder;
  const struct {
    const char* name;
    void (*show)(const Seen& film, bool isSeen);
  } roads[]{
      {"inactive", [](const Seen& film, bool isSeen) { SetMovieActive(film.movie, isSeen); }},
      {"track switched off",
       [](const Seen& film, bool isSeen) { SetTrackEnabled(GetMovieIndTrack(film.movie, 1), isSeen); }},
      {"window hidden", [](const Seen& film, bool isSeen) { film.showWindow(isSeen); }},
  };
  constexpr int last = CodecAhead::pictures - 1, stop = 36;
  for (const auto& road : roads) {
    // Playing stopped at 4. After 32 missed pictures the film is at 36, where the codec halts;
    // after 40 it has run past its end, and the last picture is wanted.
    for (const int missed : {stop - 4, CodecAhead::pictures}) {
      SCOPED_TRACE(std::string(road.name) + " for " + std::to_string(missed));
      const Seen film;
      SetMovieRate(film.movie, normalSpeed);
      film.play(0, 5);
      road.show(film, false);
      for (int i = 0; i < missed; ++i) {
        StoppedClock().advance(CodecAhead::duration / 600.0);
        MoviesTask(film.movie, 0);
      }
      // Cleared before the new stop is set, so that keeps() does not take an earlier halt for this
      // one.
      CodecAhead::hasStopped = false;
      CodecAhead::stopsBefore = stop;
      road.show(film, true);
      film.keeps(4, missed == CodecAhead::pictures ? last : 4 + missed);
    }
  }
}

TEST_F(DecodingAhead, MakesPicturesAsLargeAsTheyAreSeen) {
  CodecAhead::manner = CodecAhead::inOrder;
  const Seen film;
  const Rect whole{0, 0, CodecAhead::height, CodecAhead::width};
  const Rect half{0, 0, CodecAhead::height / 2, CodecAhead::width / 2};
  SetMovieBox(film.movie, &half);
  SetMovieRate(film.movie, normalSpeed);
  film.play(0, 5);
  // The green tells that the codec made the picture at half the width, for the box as it is seen.
  EXPECT_EQ(film.green(), CodecAhead::greenOf(half.right));
  // Kept to compare at the end: none of the changes of size that follow may raise it.
  const int drawn = CodecAhead::drawn;
  SetMovieBox(film.movie, &whole);
  EXPECT_EQ(film.at(4), CodecAhead::shadeOf(4));
  EXPECT_EQ(film.green(), CodecAhead::greenOf(whole.right)) << "the same picture";
  film.play(5, 10);
  EXPECT_EQ(film.green(), CodecAhead::greenOf(whole.right));

  SetMovieBox(film.movie, &half);
  film.play(10, 25);
  // Asks for picture 26 as a Pict between two turns, which must not disturb the pictures made
  // ahead. The Pict belongs to the caller, who disposes of it.
  SetMovieTimeValue(film.movie, 26 * CodecAhead::duration);
  KillPicture(GetMoviePict(film.movie, GetMovieTime(film.movie, nullptr)));
  film.play(26, 27);
  SetMovieRate(film.movie, 0);
  SetMovieBox(film.movie, &whole);
  EXPECT_EQ(film.at(26), CodecAhead::shadeOf(26));
  EXPECT_EQ(film.green(), CodecAhead::greenOf(whole.right));
  EXPECT_EQ(CodecAhead::drawn, drawn) << "nothing is decoded once more";
}

TEST_F(DecodingAhead, TakesAPlaceThatBecomesFree) {
  CodecAhead::manner = CodecAhead::refuses;
  const Seen film;
  StartMovie(film.movie);
  film.play(0, 5);
  EXPECT_EQ(CodecAhead::worksAhead, 0);
  CodecAhead::manner = CodecAhead::inOrder;
  // The film stays open while the codec changes its mind. Two seconds pass on the clock before the
  // test expects that it is at work.
  StoppedClock().advance(2);
  film.play(5, 12);
  EXPECT_EQ(CodecAhead::worksAhead, 1);
}
