// Stepping through films of another program, whose pictures, subtitles and chapters begin between two moments of
// the film: everybody comes to each of them once.
#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <vector>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"

namespace {

// Films made by ffmpeg, in several frame rates and time scales, are stepped through, searched for
// text and asked for their chapters, and each picture, text or chapter must turn up once. OpenFilm
// holds a movie with its controller: the tests move through the controller and then read the
// sample number or the movie time. Rates are 16.16 fixed point, so 0x10000 is normal speed
// forward.
constexpr Fixed forward = 0x10000, backward = -0x10000;

// Owns the movie and the controller and disposes of the controller first, since it was made for
// that movie. A copy would dispose of both a second time, so copying is forbidden.
class OpenFilm {
 public:
  explicit OpenFilm(const char* name) {
    // Fatal assertions return from the function, which a constructor does not allow, so failures
    // are only noted here and the test goes on.
    EXPECT_EQ(EnterMovies(), noErr);
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, refOf(name), 'alis'), noErr);
    const Rect place{0, 0, 80, 100};
    controller = NewMovieController(movie, &place, 0);
  }
  ~OpenFilm() {
    DisposeMovieController(controller);
    DisposeMovie(movie);
    ExitMovies();
  }
  OpenFilm(const OpenFilm&) = delete;
  OpenFilm& operator=(const OpenFilm&) = delete;
  operator Movie() const { return movie; }

  // The picture that is shown, from 1.
  std::int64_t picture() const {
    const Track track = GetMovieIndTrackType(movie, 1, 'vide', matchesMediaType);
    // At the end of the film the time equals the duration, which is one past the last moment of
    // the track. With a duration of 1000, time 1000 is looked up as 999 and gives the last
    // picture.
    const TimeValue end = GetTrackDuration(track) - 1;
    std::int64_t sample = 0;
    MediaDisplayTimeToSampleNum(
        GetTrackMedia(track), TrackTimeToMediaDisplayTime(std::min(GetMovieTime(movie, nullptr), end), track),
        &sample, nullptr, nullptr);
    return sample;
  }
  std::int64_t pictureAfter(int steps) const {
    MCDoAction(controller, controllerStep, steps);
    return picture();
  }
  // Searches by the visual characteristic, not by a media type. Without nextTimeEdgeOK the answer
  // lies beyond the given time; with it, that time itself may be the answer.
  TimeValue next(TimeValue from, int flags, Fixed rate) const {
    constexpr OSType visual = 'eyes';
    TimeValue found = -1;
    GetMovieNextInterestingTime(movie, static_cast<std::int16_t>(flags), 1, &visual, from, rate, &found,
                                nullptr);
    return found;
  }

  Movie movie = nullptr;
  ComponentInstance controller = nullptr;
};

}  // namespace

TEST(Stepping, ComesToEachPictureOnce) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const StoppedClock clock;
  constexpr int pictures = 40;
  // At 600 units a second, a picture of 24000/1001 lasts 25.025 units, so most pictures cannot
  // begin exactly on a unit of the movie. That is where a step could repeat or miss one.
  for (const char* rate : {"24000/1001", "30000/1001", "25", "60"}) {
    for (const char* options :
         {"film.mp4", "-movie_timescale 600 film.mp4", "-movie_timescale 10000000 film.mp4"}) {
      SCOPED_TRACE(std::string(rate) + ' ' + options);
      ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=32x32:rate=" + std::string(rate) + " -frames:v " +
                         std::to_string(pictures) + " -c:v mjpeg " + options));
      const OpenFilm film("film.mp4");
      for (int i = 1; i <= pictures; ++i) {
        ASSERT_EQ(film.picture(), i);
        const TimeValue now = GetMovieTime(film, nullptr);
        ASSERT_EQ(film.next(now, nextTimeStep | nextTimeEdgeOK, forward), now)
            << "a cut stays where it snapped";
        if (i < pictures) film.pictureAfter(1);
      }
      // The film stands on picture 40 here, so the first step back must give 39.
      for (int i = pictures - 1; i > 0; --i) ASSERT_EQ(film.pictureAfter(-1), i);

      // As after a pause, in the middle of a picture.
      const TimeValue third = film.next(film.next(0, nextTimeStep, forward), nextTimeStep, forward);
      // A hundredth of a second is less than the shortest picture, which lasts a sixtieth, so the
      // time is still within picture 3.
      SetMovieTimeValue(film, third + GetMovieTimeScale(film) / 100);
      ASSERT_EQ(film.picture(), 3);
      EXPECT_EQ(film.pictureAfter(-1), 2);
      GoToEndOfMovie(film);
      EXPECT_EQ(film.pictureAfter(-1), pictures - 1) << "the last one was seen";

      // The segment begins inside picture 3. Stepping back from 4 must still reach 3, although its
      // start lies before the segment.
      SetMovieActiveSegment(film, third + GetMovieTimeScale(film) / 100, GetMovieDuration(film) / 2);
      GoToBeginningOfMovie(film);
      ASSERT_EQ(film.pictureAfter(1), 4);
      EXPECT_EQ(film.pictureAfter(-1), 3) << "of which a part plays";

      // Two searches lead from the start of picture 3 to that of picture 5. The segment then holds
      // just pictures 3 and 4, and its end is the moment at which 5 would begin.
      TimeValue fifth = third;
      for (int i = 3; i < 5; ++i) fifth = film.next(fifth, nextTimeStep, forward);
      SetMovieActiveSegment(film, third, fifth - third);
      GoToEndOfMovie(film);
      EXPECT_EQ(film.pictureAfter(-1), 3) << "the fourth one was seen: the fifth is not played";
    }
  }
}

TEST(Stepping, ComesToEachTextOnce) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // Milliseconds; six values bound five texts. They fall between pictures: 1003 lies between those
  // that begin at 1001 and at about 1034.
  const int starts[] = {0, 1003, 1999, 3001, 4567, 5555};
  {
    // The inner block closes both streams, so the files are complete before ffmpeg reads them.
    std::ofstream texts(pathOf("texts.srt")), chapters(pathOf("chapters.txt"));
    chapters << ";FFMETADATA1\n";
    for (int i = 0; i < 5; ++i) {
      // Turns 4567 into 00:00:04,567. There is one digit for the seconds, so times must stay below
      // 10000.
      const auto time = [](int at) {
        char text[40];
        std::snprintf(text, sizeof text, "00:00:0%d,%03d", at / 1000, at % 1000);
        return std::string(text);
      };
      texts << i + 1 << '\n'
            << time(starts[i]) << " --> " << time(starts[i + 1] - 1) << "\nfish " << i << "\n\n";
      chapters << "[CHAPTER]\nTIMEBASE=1/1000\nSTART=" << starts[i] << "\nEND=" << starts[i + 1]
               << "\ntitle=Part " << i << '\n';
    }
  }
  for (const char* scale : {"600", "1000", "30000"}) {
    SCOPED_TRACE(scale);
    // The test source never ends by itself, so -t 6 limits it. Inputs count from 0: pictures come
    // from 0, texts from 1, chapters from 2.
    ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=32x32:rate=30000/1001 -i " + pathOf("texts.srt").string() +
                       " -i " + pathOf("chapters.txt").string() +
                       " -map_metadata 2 -map 0 -map 1 -t 6 -c:v mjpeg -c:s mov_text " + "-movie_timescale " +
                       scale + " film.mp4"));
    const OpenFilm film("film.mp4");
    const auto found = [&](std::uint32_t flags, TimeValue time) {
      std::string all;
      Track track = nullptr;
      std::int32_t offset = -1;
      // Each hit moves the time on for the next search. The limit of 20 characters ends a search
      // that keeps finding the same text; the expected lists have 16 and 18 characters and are not
      // cut short.
      while (all.size() < 20 && MovieSearchText(film, "fish", 4, flags | searchTextOneTrackOnly, &track,
                                                &time, &offset) == noErr) {
        // Hundredths of a second hide the rounding to the time scale: 4567 ms becomes 457 in each
        // of them.
        all += std::to_string(std::lround(100.0 * time / GetMovieTimeScale(film))) + ' ';
        offset = -1;
      }
      return all;
    };
    // A search forward from 0 does not report the text that begins there, while the search
    // backward does reach it.
    EXPECT_EQ(found(0, 0), "100 200 300 457 ");
    EXPECT_EQ(found(searchTextBackward, GetMovieDuration(film)), "457 300 200 100 0 ");

    std::string listed;
    // Asks for two more than the five chapters there are; an entry with a negative start is not
    // listed.
    for (std::uint32_t i = 0; i < 7; ++i) {
      ControllerChapter chapter{i, 7, {}};
      MCDoAction(film.controller, controllerGetChapter, &chapter);
      if (chapter.start >= 0)
        listed += std::to_string(std::lround(100.0 * chapter.start / GetMovieTimeScale(film))) +
                  std::string(chapter.name + 1, chapter.name + 1 + chapter.name[0]) + ' ';
    }
    EXPECT_EQ(listed, "0Part 0 100Part 1 200Part 2 300Part 3 457Part 4 ");

    // Also from where the last text goes, between two pictures.
    const auto stepped = [&](int step) {
      const TimeValue before = GetMovieTime(film, nullptr);
      MCDoAction(film.controller, controllerStep, step);
      return GetMovieTime(film, nullptr) != before;
    };
    GoToBeginningOfMovie(film);
    std::vector<TimeValue> times;
    // Notes each stop until a step no longer moves the film, which then stands at the last time
    // noted.
    do times.push_back(GetMovieTime(film, nullptr));
    while (stepped(1));
    // Six seconds at 30000/1001 hold about 180 pictures, so a larger count means stops that are
    // not starts of pictures.
    EXPECT_GT(times.size(), 180u);
    // Going back must meet the same times in reverse order, each once.
    for (; !times.empty(); times.pop_back(), stepped(-1))
      ASSERT_EQ(GetMovieTime(film, nullptr), times.back());
  }
}
