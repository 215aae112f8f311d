// Films that another program made open as that program describes them.
#include <gtest/gtest.h>

#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"

struct FilmsFromElsewhere : testing::Test {
  FilmsFromElsewhere() { EnterMovies(); }
  ~FilmsFromElsewhere() override { ExitMovies(); }
};

TEST_F(FilmsFromElsewhere, HaveTheirSamples) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=64x48:rate=10 -t 1 -c:v mjpeg film.mp4"));
  const MovieIn film("film.mp4");
  ASSERT_TRUE(film.movie) << GetMoviesStickyError();
  const Media pictures = GetTrackMedia(GetMovieTrack(film.movie, 1));
  const std::vector<std::string> found = ffprobe("film.mp4", "stream=nb_frames");
  EXPECT_EQ(found, std::vector{std::to_string(GetMediaSampleCount(pictures))});
}
