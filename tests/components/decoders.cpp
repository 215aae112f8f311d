// Films with the example's decoders show and play what ffmpeg finds in them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>

#include "host/testing/clock.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/patience.h"

#ifdef DECODER

namespace {

// Fixture for films made by ffmpeg and read back through the decoder plug-in. The tests write a
// film into the scratch folder, take reference pictures or sound from ffmpeg's own decoding, and
// compare them with what the Movie calls deliver. The link to the plug-in has to exist before
// EnterMovies(), so both stand in the constructor in this order.
class Decoders : public testing::Test {
 protected:
  // The registry looks for plug-ins with the first call.
  Decoders() {
    // This form of create_symlink throws when the link is there already or its folder is not. The
    // scratch folder therefore has to hold halden/Components and no link from another test.
    std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
    EnterMovies();
  }
  // Runs when the test body has returned, so films and screens that are locals of the test are
  // gone before ExitMovies().
  ~Decoders() override { ExitMovies(); }
};

using Pixels = std::string;  // alpha, red, green and blue of each

// Gives one string for each picture in the order of display, with rows packed without padding, as
// Screen::at() packs them too. A failure of ffmpeg is only noted by an EXPECT, so callers check
// the number of pictures before they index into the result.
std::vector<Pixels> decodedByFFmpeg(const std::string& film, int width, int height) {
  // Its quick way to colours makes them darker.
  constexpr const char* exact = " -sws_flags neighbor+accurate_rnd+full_chroma_int";
  // With passthrough ffmpeg neither repeats nor drops pictures to keep a steady rate, so the index
  // of a picture here is its index in the film.
  EXPECT_TRUE(
      ffmpeg("-i " + film + " -fps_mode passthrough" + exact + " -pix_fmt argb -f rawvideo pictures"));
  const std::string all = read("pictures");
  // Four bytes for each pixel: 320 by 240 makes 307200 bytes a picture. The size must not be zero,
  // or the loop below would not advance.
  const std::size_t size = std::size_t{4} * static_cast<std::size_t>(width * height);
  std::vector<Pixels> pictures;
  // An incomplete picture at the end is dropped, and an empty file gives an empty vector.
  for (std::size_t at = 0; at + size <= all.size(); at += size) pictures.push_back(all.substr(at, size));
  return pictures;
}

// Mean distance of the colour bytes at sampled places, on a scale of 0 to 255. The second picture
// must be at least as long as the first, and the first must have 61 bytes or more, since the sum
// is divided by size / 61.
double difference(const Pixels& a, const Pixels& b) {
  double sum = 0;
  // As 61 leaves 1 when divided by 4, the samples go round the channels: bytes 1, 62, 123 and 184
  // are red, green, blue and alpha. Any multiple of 4 would look at red alone.
  constexpr std::size_t step = 61;  // every so many bytes are enough
  for (std::size_t i = 1; i < a.size(); i += step)
    sum += i % 4 ? std::abs(static_cast<std::uint8_t>(a[i]) - static_cast<std::uint8_t>(b[i])) : 0;
  // Alpha adds nothing to the sum but is counted here, so a distance of 4 in all colours comes out
  // as about 3. The limits in the tests are meant for this scale.
  const std::size_t count = a.size() / step;
  return sum / static_cast<double>(count);
}

// An offscreen world into which a film draws, and from which its pixels are read. It owns the
// world but not the film. The film must outlive it, because the destructor still calls the film.
class Screen {
 public:
  Screen(Movie movie, int width, int height) : movie_(movie), width_(width), height_(height) {
    // A Rect is top, left, bottom, right, so the height comes before the width.
    const Rect bounds{0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)};
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    // The pixels stay locked as long as the world exists, so that row() can read from their base
    // address.
    LockPixels(GetPortPixMap(world_));
    SetMovieGWorld(movie, world_, nullptr);
    SetMovieActive(movie, true);
  }
  ~Screen() {
    // The film lets go of the world first; otherwise it would keep a port that the next line
    // frees.
    SetMovieGWorld(movie_, nullptr, nullptr);
    DisposeGWorld(world_);
  }
  Screen(const Screen&) = delete;
  Screen& operator=(const Screen&) = delete;

  // Moves the film and gives it a single turn, so the right picture has to be there at once.
  // Nothing here waits for a decoder that is late.
  Pixels at(TimeValue time) const {
    SetMovieTimeValue(movie_, time);
    MoviesTask(movie_, 0);
    Pixels pixels;
    // Rows in the world may be longer than their pixels. Copying them one by one leaves the
    // padding out, which makes the result comparable with ffmpeg's raw output.
    for (int y = 0; y < height_; ++y) pixels += row(y);
    return pixels;
  }
  Pixels row(int y = 0) const {
    const PixMapHandle map = GetPortPixMap(world_);
    // Pointer and length make the string, so zero bytes within the pixels do not end it.
    return {GetPixBaseAddr(map) + std::ptrdiff_t{y} * KMGetPixMapHandleRowBytes(map),
            4 * static_cast<std::size_t>(width_)};
  }

 private:
  Movie movie_;
  int width_, height_;
  GWorldPtr world_ = nullptr;
};

}  // namespace

// Goes through a film forwards, backwards and in leaps for many codecs and containers, and
// compares each place with ffmpeg's picture of the same number. Reordered frames, open groups and
// colours stated in different places are among the cases.
TEST_F(Decoders, ShowTheRightPictureWhereverOneGoes) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const struct {
    const char* options;
    int width, height;
    const char* colors = "";  // that only the container states
    const char* file = "film.mp4";
  } cases[] = {
      {"-c:v libx264 -bf 3 -g 25", 854, 480},
      {"-c:v libx264 -bf 3 -x264-params open-gop=1:keyint=12:min-keyint=12", 320, 240},
      {"-c:v libx264 -tag:v avc3", 320, 240},
      {"-c:v mpeg4 -bf 2 -g 12 -q:v 3", 320, 240},
      {"-c:v mjpeg -q:v 3 -strict unofficial", 320, 240},  // called by the same name as the one before
      {"-c:v libx265 -x265-params log-level=none -tag:v hvc1", 320, 240},
      {"-vf scale=out_color_matrix=bt709:out_range=full -c:v libx264 -colorspace bt709 -color_range pc", 320,
       240},
      {"-vf scale=out_color_matrix=bt709:out_range=full,format=yuv420p,setparams=range=unknown:"
       "colorspace=unknown -c:v libx264",
       320, 240, "-color_primaries bt709 -color_trc bt709 -colorspace bt709 -color_range pc"},
      {"-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -auto-alt-ref 1 -lag-in-frames 12", 320, 240},
      {"-c:v libaom-av1 -cpu-used 8 -g 25", 320, 240},
      {"-c:v mpeg2video -bf 2 -g 12 -q:v 3", 320, 240},
      {"-c:v mpeg2video -bf 2 -g 12 -q:v 3", 320, 240, "", "film.mov"},
      {"-c:v h263 -q:v 3", 352, 288, "", "film.3gp"},
      {"-c:v prores_ks -pix_fmt yuv422p10", 320, 240, "", "film.mov"},
  };
  for (const auto& [options, width, height, colors, file] : cases) {
    SCOPED_TRACE(options);
    const std::string size = std::to_string(width) + 'x' + std::to_string(height);
    ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc2=size=" + size + ":rate=25 -t 2 -pix_fmt yuv420p " + options +
                       ' ' + file));
    // The film is copied into a new container without encoding it again. Its frames go on saying
    // nothing of their colours, and what is stated stands in the container alone.
    if (*colors) {
      std::filesystem::rename(pathOf("film.mp4"), pathOf("plain.mp4"));
      ASSERT_TRUE(ffmpeg(std::string("-i plain.mp4 -c copy ") + colors + " film.mp4"));
    }
    const std::vector<Pixels> pictures = decodedByFFmpeg(file, width, height);
    // Two seconds at 25 pictures a second.
    ASSERT_EQ(pictures.size(), 50u);
    // The limit below is 1.0. If these two are more than 2.0 apart, a picture within 1.0 of one of
    // them cannot be within 1.0 of the other, so showing the neighbour would be noticed.
    ASSERT_GT(difference(pictures[20], pictures[21]), 2.0) << "neighbours must differ";
    const MovieIn film(file);
    ASSERT_TRUE(film.movie) << GetMoviesStickyError();
    ASSERT_EQ(GetMovieStatus(film.movie, nullptr), noErr);
    const Screen screen(film.movie, width, height);
    std::vector<int> order;
    for (int i = 0; i < 50; ++i) order.push_back(i);
    for (int i = 49; i >= 0; --i) order.push_back(i);
    // 37 and 50 have no common divisor, so this visits all 50 pictures once, in leaps: 0, 37, 24,
    // 11, 48 and so on.
    for (int i = 0; i < 50; ++i) order.push_back(i * 37 % 50);
    for (const int i : order) {
      // The middle of the picture, where rounding cannot lead to a neighbour. With a time scale of
      // 600, picture 3 lasts from 72 to 96 and is asked for at 84.
      const TimeValue time = static_cast<TimeValue>((i + 0.5) / 25 * GetMovieTimeScale(film.movie));
      ASSERT_LT(difference(screen.at(time), pictures[static_cast<std::size_t>(i)]), 1.0) << i;
    }
  }
}

namespace {

// A film that is large enough for a decoder to work ahead: a white bar stands further right in each picture.
class LargeFilm {
 public:
  // make() repeats these numbers as text in its filter, so both have to change together. The bar
  // is as wide as its step, and 50 steps of 40 pixels are 2000, which fits into the width.
  static constexpr int pictures = 50, rate = 25, width = 2048, height = 1200, step = 40;

  // A constructor cannot use ASSERT, which returns from the function, so a failure is only noted
  // here and the tests look at movie() themselves where they need it.
  explicit LargeFilm(const std::string& options) : made_(make(options)), screen_(file_.movie, width, height) {
    EXPECT_TRUE(made_);
  }
  Movie movie() const { return file_.movie; }

  // The time in the middle of a picture.
  TimeValue timeOf(int picture) const {
    return static_cast<TimeValue>((picture + 0.5) / rate * GetMovieTimeScale(movie()));
  }
  // Moves the film there and reads after one turn, without waiting. seen() leaves the time to its
  // caller instead.
  int seenAt(int picture) const {
    const Pixels pixels = screen_.at(timeOf(picture));
    return numberIn(pixels);
  }
  // The number of the picture that is there after a turn.
  int seen() const {
    UpdateMovie(movie());
    MoviesTask(movie(), 0);
    // The bar has the full height of the picture, so the first row tells the number. That spares a
    // copy of nearly 10 MB at each turn while a test waits.
    return numberIn(screen_.row());
  }

 private:
  // Looks at the red byte in the middle of each place where the bar can stand. For picture 3 that
  // is pixel 3 * 40 + 20 = 140, byte 561. The result is -1 if no place is bright, as in a world
  // that is still black.
  static int numberIn(const Pixels& pixels) {
    for (std::size_t i = 0; i < pictures; ++i)
      if (static_cast<std::uint8_t>(pixels[4 * (i * step + step / 2) + 1]) > 128) return static_cast<int>(i);
    return -1;
  }
  static bool make(const std::string& options) {
    const std::string source = ":r=25:d=2:s=";
    // The first picture has n = 1 here, which puts the bar at 0, where numberIn() looks for
    // picture 0. Picture 3 has it at 120.
    return ffmpeg("-f lavfi -i color=black" + source + "2048x1200 -f lavfi -i color=white" + source +
                  "40x1200 -filter_complex 'overlay=x=(n-1)*40' -pix_fmt yuv420p -c:v " + options +
                  " film.mp4");
  }

  // Members are initialised in the order of their declaration: the film is written, then opened,
  // then given a screen. Another order would open a file that is not there yet.
  const bool made_;
  const MovieIn file_{"film.mp4"};
  const Screen screen_;
};

}  // namespace

// The same film played, looped, stepped through while it stands still, and played backwards. All
// three encoders use B frames, so pictures are stored in another order than they are shown.
TEST_F(Decoders, ShowTheSamePicturesWhereTheyWorkAhead) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const char* const options :
       {"libx264 -preset ultrafast -bf 3 -x264-params open-gop=1:keyint=20", "mpeg4 -bf 2 -g 12",
        "libx265 -preset ultrafast -x265-params log-level=none:bframes=3:keyint=20 -tag:v hvc1"}) {
    SCOPED_TRACE(options);
    const StoppedClock clock;
    const LargeFilm film(options);
    const Movie movie = film.movie();
    ASSERT_TRUE(movie);
    // Whoever waits for a decoder moves the clock, so the film is put back to its time at each turn.
    const auto comes = [&](int picture) {
      return comesTrue([&] {
        SetMovieTimeValue(movie, film.timeOf(picture));
        return film.seen() == picture;
      });
    };
    // The end is not included, and a first number above the end goes backwards: (30, 20) asks for
    // 30 down to 21.
    const auto playFrom = [&](int first, int end) {
      for (int i = first; i != end; i += first < end ? 1 : -1) ASSERT_TRUE(comes(i)) << i;
    };
    ASSERT_EQ(film.seenAt(0), 0);
    // Rates are fixed-point numbers with 16 bits for the fraction, so 0x10000 is normal speed and
    // its negative plays backwards.
    SetMovieRate(movie, 0x10000);
    playFrom(0, 33);
    // Leaps over pictures 33 to 44, which a decoder may have been working on.
    playFrom(45, 50);
    playFrom(0, 15);  // as in a loop
    // An ASSERT within a lambda leaves the lambda alone. Without this the test would go on with a
    // film that has already failed.
    if (HasFatalFailure()) return;

    SetMovieRate(movie, 0);
    // No waiting here: one turn has to bring the exact picture, also for steps back and for leaps
    // such as 18 to 40.
    for (const int i : {15, 16, 17, 16, 15, 14, 18, 40, 3}) ASSERT_EQ(film.seenAt(i), i) << "standing still";

    SetMovieRate(movie, 0x10000);
    playFrom(4, 9);
    SetMovieRate(movie, -0x10000);
    playFrom(30, 20);
  }
}

// The decoder tells of a damaged frame when others are still to come out of it.
TEST_F(Decoders, ShowTheLastPictureBehindADamagedOne) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const StoppedClock clock;
  // With -g 1 all frames are key frames, so damage to one does not spread to others, and the
  // frames are stored in the order of display.
  const LargeFilm film("libx264 -preset ultrafast -g 1");
  const Movie movie = film.movie();
  const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
  const OwnedHandle frame(NewHandle(0));
  // Close to the end on purpose: just 47, 48 and 49 follow, and they must still come out.
  constexpr int damaged = 46;
  TimeValue64 time = 0;
  // Samples are numbered from 1, so picture 46 is sample 47.
  SampleNumToMediaDecodeTime(media, damaged + 1, &time, nullptr);
  ASSERT_EQ(GetMediaSample(media, frame, 0, nullptr, static_cast<TimeValue>(time), nullptr, nullptr, nullptr,
                           nullptr, 1, nullptr, nullptr),
            noErr);
  // The frame's own bytes are searched for in the file to learn where it lies. Its first 64 bytes
  // are then overwritten in place, so the file keeps its length and the tables of the container
  // stay right.
  const std::size_t place = read("film.mp4").find(contentsOf(frame));
  std::fstream(pathOf("film.mp4"), std::ios::in | std::ios::out | std::ios::binary)
          .seekp(static_cast<std::streamoff>(place))
      << std::string(64, '\xFF');
  ASSERT_EQ(film.seenAt(0), 0);
  SetMovieRate(movie, 0x10000);
  for (int i = 35; i < LargeFilm::pictures; ++i) {
    // What is seen in place of the damaged picture is left open. All the others from 35 on have to
    // appear.
    if (i == damaged) continue;
    ASSERT_TRUE(comesTrue([&] {
      SetMovieTimeValue(movie, film.timeOf(i));
      return film.seen() == i;
    })) << i;
  }
}

// Up to the last column, also of an odd width.
TEST_F(Decoders, KeepWhiteAndGreyAsTheyAre) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int height = 40;
  for (const int width : {32, 33}) {
    for (const int grey : {255, 128}) {
      SCOPED_TRACE(testing::Message() << grey << ", " << width << " wide");
      const std::string color = grey == 255 ? "white" : "0x808080", size = std::to_string(width) + "x40";
      ASSERT_TRUE(ffmpeg("-f lavfi -i color=" + color + ":size=" + size +
                         ":rate=5,format=rgb24 -t 1 -c:v mpeg4 -q:v 1 film.mp4"));
      const MovieIn film("film.mp4");
      ASSERT_TRUE(film.movie) << GetMoviesStickyError();
      // This Screen lives until the end of the statement, which is enough because at() returns a
      // copy of the pixels.
      const Pixels pixels = Screen(film.movie, width, height).at(0);
      for (int y = 0; y < height; ++y) {
        // The red byte of the last pixel in row y. For a width of 32 and row 0 that is 4 * 32 - 3
        // = 125, which is 4 * 31 + 1.
        const auto red = static_cast<std::size_t>(4 * width * (y + 1) - 3);
        ASSERT_NEAR(static_cast<std::uint8_t>(pixels[red]), grey, 1) << y;
      }
    }
  }
}

// Telephones record so: HLG, some of them PQ. An ordinary white leaves room for what is brighter.
TEST_F(Decoders, ShowFilmsOfHighDynamicRangeAsTheyWereRecorded) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int side = 32, colors = 6;
  // Six colours, matched by position: each of the tables below holds what is stored so that the
  // colour at the same index here is shown. The greys agree in the three HLG tables, as primaries
  // do not change them; the last two colours differ.
  constexpr int shown[colors] = {0x404040, 0x808080, 0xB4B4B4, 0xE7E7E7, 0xC8785A, 0x3C5AA0};
  constexpr int inHLG[colors] = {0x424242, 0x787878, 0x9D9D9D, 0xBFBFBF, 0x9F7557, 0x4C5797};
  constexpr int inP3[colors] = {0x424242, 0x787878, 0x9D9D9D, 0xBFBFBF, 0xA87257, 0x405798};
  constexpr int inBT709[colors] = {0x424242, 0x787878, 0x9D9D9D, 0xBFBFBF, 0xAF6E51, 0x3A579C};
  constexpr int inPQ[colors] = {0x4D4D4D, 0x6D6D6D, 0x808080, 0x949494, 0x7E6D5F, 0x565C77};
  const struct {
    const int* stored;
    // The text for the frames is put at the end of the x265 parameters, so it can bring further
    // ones along, as atc-sei does. The word unknown means that the frames say nothing.
    std::string encoder, frames, film;  // what these say of their colours
    std::string primaries = "bt2020";
  } cases[] = {
      {inHLG, "libx265 -tag:v hvc1", "arib-std-b67", "arib-std-b67"},
      {inHLG, "libx265 -tag:v hvc1", "bt2020-10:atc-sei=18", "arib-std-b67"},  // for older players
      {inHLG, "libx264", "unknown", "arib-std-b67"},
      {inP3, "libx265 -tag:v hvc1", "arib-std-b67", "arib-std-b67", "smpte432"},
      {inBT709, "libx264", "unknown", "arib-std-b67", "bt709"},
      {inPQ, "libx265 -tag:v hvc1", "smpte2084", "smpte2084"},
      {inPQ, "libx264", "unknown", "smpte2084"},
  };
  for (const auto& [stored, encoder, frames, film, primaries] : cases) {
    SCOPED_TRACE(encoder + ", " + frames + ", " + film + ", " + primaries);
    std::string picture;
    // Draws six upright stripes, each 32 pixels wide, in rows of 192. Pixel 200 is the ninth of
    // the second row: 200 / 32 is 6, and 6 % 6 gives stripe 0.
    for (int i = 0; i < side * side * colors; ++i)
      for (const int shift : {16, 8, 0}) picture += static_cast<char>(stored[i / side % colors] >> shift);
    write("picture", picture);
    const bool isSilent = frames == "unknown";
    const std::string parameters =
        isSilent ? ""
                 : " -x265-params log-level=none:colormatrix=bt2020nc:colorprim=" + primaries +
                       ":transfer=" + frames;
    // The colours are only mixed into the BT.2020 matrix here; no transfer curve is applied, so
    // the numbers of the table reach the film as they are. One raw picture repeated four more
    // times at 5 a second makes one second.
    ASSERT_TRUE(
        ffmpeg("-f rawvideo -pix_fmt rgb24 -s 192x32 -r 5 -stream_loop 4 -i picture -vf "
               "scale=out_color_matrix=bt2020:out_range=tv,format=yuv420p10le,setparams=colorspace=" +
               std::string(isSilent ? "unknown" : "bt2020nc") + " -crf 1 -c:v " + encoder + parameters +
               " plain.mp4"));
    // A second step writes the container's statement without touching the frames, so that the two
    // can differ or one can be silent.
    ASSERT_TRUE(ffmpeg("-i plain.mp4 -c copy -colorspace bt2020nc -color_primaries " + primaries +
                       " -color_trc " + film + " film.mp4"));
    const MovieIn movie("film.mp4");
    ASSERT_TRUE(movie.movie) << GetMoviesStickyError();
    const Screen screen(movie.movie, side * colors, side);
    for (const int second : {0, 1}) {  // the first picture, and others
      // Despite its name, second counts halves: the value 1 means half a second, which lies in
      // picture 2 of 5.
      const Pixels pixels = screen.at(second * GetMovieTimeScale(movie.movie) / 2);
      // Reads the first row in the middle of each stripe, such as pixel 80 for colour 2. Parts 1,
      // 2 and 3 shift the expected value by 16, 8 and 0 bits, so they are red, green and blue.
      for (std::size_t i = 0; i < colors; ++i)
        for (const std::size_t part : {1, 2, 3})
          EXPECT_NEAR(static_cast<std::uint8_t>(pixels[4 * (i * side + side / 2) + part]),
                      shown[i] >> (24 - 8 * part) & 255, 4)
              << "colour " << i << " at " << second;
    }
  }
}

// Films that do not say how their colours are mixed.
TEST_F(Decoders, KnowTheColorsOfOldAndOfHDFilms) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // Nothing but the height can tell the two films apart, as setparams removes the statement of the
  // matrix.
  for (const auto& [height, matrix] : {std::pair(480, "bt601"), std::pair(720, "bt709")}) {
    ASSERT_TRUE(ffmpeg("-f lavfi -i color=red:size=64x" + std::to_string(height) +
                       ":rate=5,format=rgb24 -vf scale=out_color_matrix=" + matrix +
                       ",format=yuv420p,setparams=colorspace=unknown -t 1 -c:v libx264 film.mp4"));
    const MovieIn film("film.mp4");
    ASSERT_TRUE(film.movie) << GetMoviesStickyError();
    const Pixels pixels = Screen(film.movie, 64, height).at(0);
    // The first pixel has to be pure red. Taking one matrix for the other would miss the
    // tolerance: bt601 read as bt709 gives a green of about 24, and the reverse lowers the red to
    // about 233.
    for (const auto& [place, part] : {std::pair(1, 255), std::pair(2, 0), std::pair(3, 0)})
      EXPECT_NEAR(static_cast<std::uint8_t>(pixels[static_cast<std::size_t>(place)]), part, 4) << height;
  }
}

// What a film lacks since it was cut off reads as zeros when something was saved behind it. No frame of them is seen, nor
// a part of one, and they are not heard.
TEST_F(Decoders, ShowTheLastWholePictureWhereAFilmWasCutOff) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const char* const options :
       {"-c:v mjpeg -c:a pcm_u8", "-c:v rawvideo -pix_fmt uyvy422 -c:a pcm_mulaw", "-c:v libx264 -c:a aac"}) {
    SCOPED_TRACE(options);
    // faststart puts the tables in front of the media, so a cut in the later part takes away
    // frames and sound but not the description of the film.
    ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc2=size=320x240:rate=10 -f lavfi -i sine -t 2 " +
                       std::string(options) + " -movflags faststart film.mov"));
    const std::string whole = read("film.mov");
    for (const std::size_t part : {60, 65, 70}) {
      // Three cuts, to meet different places within a frame or between two. The film that is
      // really shorter shows what the one filled up with zeros has to show.
      const std::string there = whole.substr(0, whole.size() * part / 100);
      write("cut.mov", there);
      write("zeros.mov", there + std::string(whole.size() - there.size(), '\0'));
      const MovieIn cut("cut.mov"), zeros("zeros.mov");
      const Screen expected(cut.movie, 320, 240), screen(zeros.movie, 320, 240);
      const TimeValue scale = GetMovieTimeScale(zeros.movie);
      for (int picture = 0; picture < 20; ++picture) {
        // The middle of a picture at 10 a second: picture 3 is asked for at 7/20 of a second.
        const TimeValue time = (2 * picture + 1) * scale / 20;
        // Equal to the last byte, not just similar, since both films go through the same decoder.
        EXPECT_TRUE(screen.at(time) == expected.at(time)) << part << ", picture " << picture;
      }
      // Starts at 1.6 of 2 seconds, well behind the largest part of 70 per cent, and has to be
      // pure silence.
      for (const float sample : extractSound(zeros.movie, scale * 8 / 5, 4410)) ASSERT_EQ(sample, 0);
    }
  }
}

// Its deepest samples are zeros, as is what a film lacks.
TEST_F(Decoders, PlayAllOfLowAndLoudSound) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const std::string codec : {"pcm_u8", "pcm_mulaw"}) {
    // A square wave of 25 Hz at full level. The phase of 1 keeps the sine from being exactly 0 at
    // a sample, where sgn would give 0. A low half lasts 882 samples, stored as a long run of zero
    // bytes that must not be taken for missing data.
    ASSERT_TRUE(
        ffmpeg("-f lavfi -i aevalsrc='sgn(sin(50*PI*t+1))':s=44100 -t 2 -c:a " + codec + " film.mov"));
    const MovieIn film("film.mov");
    // 88200 frames are the whole two seconds at 44100.
    const std::vector<float> sound = extractSound(film.movie, 0, 88200);
    EXPECT_EQ(std::ranges::count_if(sound, [](float sample) { return std::abs(sample) < 0.9f; }), 0) << codec;
  }
}

// Compares sound from the beginning, from further on and from a place before that with ffmpeg's
// decoding, sample by sample, so an error in the encoder's delay or in a seek shows.
TEST_F(Decoders, PlayTheRightSoundFromWherever) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int rate = 48000;
  for (const char* const options :
       {"-c:a aac -b:a 128k film.mp4", "-c:a libmp3lame film.mp4", "-c:a libmp3lame film.mov",
        "-c:a ac3 film.mp4", "-c:a eac3 film.mp4", "-c:a libopus film.mp4", "-c:a flac -strict -2 film.mp4",
        "-c:a flac -sample_fmt s32 -strict -2 film.mp4", "-c:a alac film.mp4", "-c:a alac film.mov"}) {
    SCOPED_TRACE(options);
    // The name of the film is the last word of the options, so it has to stay there, behind a
    // space.
    const std::string name = std::strrchr(options, ' ') + 1;
    // A tone that rises, so that each moment is another one.
    ASSERT_TRUE(
        ffmpeg(std::string("-f lavfi -i aevalsrc='0.5*sin(2*PI*(300+100*t)*t)':s=48000 -t 4 ") + options));
    // The source has one channel, so one float in the raw output is one moment of the film.
    ASSERT_TRUE(ffmpeg("-i " + name + " -f f32le sound"));
    const std::string bytes = read("sound");
    std::vector<float> decoded(bytes.size() / sizeof(float));
    std::memcpy(decoded.data(), bytes.data(), decoded.size() * sizeof(float));
    const MovieIn film(name.c_str());
    ASSERT_TRUE(film.movie) << GetMoviesStickyError();
    ASSERT_EQ(GetMovieStatus(film.movie, nullptr), noErr);
    for (const double second : {0.0, 2.0, 1.0}) {
      const std::vector<float> sound =
          extractSound(film.movie, static_cast<TimeValue>(second * GetMovieTimeScale(film.movie)), 20000);
      ASSERT_EQ(sound.size(), 20000u);
      // Second 2 begins at sample 96000, and the 20000 compared from there end well before the
      // 192000 of the film.
      const auto first = static_cast<std::size_t>(second * rate);
      float most = 0;
      for (std::size_t i = 0; i < sound.size(); ++i)
        most = std::max(most, std::abs(sound[i] - decoded[first + i]));
      // A decoder makes up its noise anew each time; one sample too early would differ by 0.02.
      EXPECT_LT(most, 0.005) << second;
    }
  }
}

// What was decoded for another place must not get into a part that was pasted.
TEST_F(Decoders, ShowAndPlayPartsThatWerePasted) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int width = 320, height = 240, framesInPicture = 44100 / 25;
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc2=size=320x240:rate=25 "
             "-f lavfi -i aevalsrc='0.5*sin(2*PI*(300+100*t)*t)':s=44100 -t 4 -c:v libx264 -bf 3 "
             "-x264-params open-gop=1:keyint=25 -pix_fmt yuv420p -c:a libmp3lame film.mov"));
  const std::vector<Pixels> pictures = decodedByFFmpeg("film.mov", width, height);
  ASSERT_EQ(pictures.size(), 100u);
  const MovieIn film("film.mov");
  ASSERT_TRUE(film.movie);
  // Taken before the edits from the film itself, so the comparison below concerns the pasting and
  // not differences between decoders.
  const std::vector<float> sound = extractSound(film.movie, 0, 100 * framesInPicture);
  const auto timeOf = [&](double picture) {
    return static_cast<TimeValue>(picture / 25 * GetMovieTimeScale(film.movie));
  };
  std::vector<int> order;  // of the pictures after the edits
  for (int i = 0; i < 100; ++i) order.push_back(i);
  // Each edit works on the result of those before it. The first one puts a copy of 5 to 16 in
  // front of place 50, and all four make 148 places of 100.
  for (const auto& [from, to] : {std::pair{5, 50}, {60, 20}, {33, 110}, {80, 3}}) {
    constexpr int length = 12;
    SetMovieSelection(film.movie, timeOf(from), timeOf(length));
    const Movie part = CopyMovieSelection(film.movie);
    // A selection without length makes the paste an insertion; nothing is replaced.
    SetMovieSelection(film.movie, timeOf(to), 0);
    PasteMovieSelection(film.movie, part);
    // The copied part goes at once, so the film has to manage without it from here on.
    DisposeMovie(part);
    // A copy is needed, because a vector must not insert a range of its own elements.
    const std::vector<int> copied(order.begin() + from, order.begin() + from + length);
    order.insert(order.begin() + to, copied.begin(), copied.end());
  }
  const Screen screen(film.movie, width, height);
  const int count = static_cast<int>(order.size());
  for (int i = 0; i < count; ++i) {
    // 61 and 148 have no common divisor, so each place is visited once, mostly far from the one
    // before.
    const int place = i * 61 % count;
    const auto expected = static_cast<std::size_t>(order[static_cast<std::size_t>(place)]);
    ASSERT_LT(difference(screen.at(timeOf(place + 0.5)), pictures[expected]), 1.0) << place;
    const std::vector<float> heard = extractSound(film.movie, timeOf(place), framesInPicture);
    float most = 0;
    // Leaves out 20 samples at either end, where parts may meet, and compares the 1724 between
    // them.
    for (std::size_t at = 20; at + 20 < heard.size(); ++at)
      most = std::max(most, std::abs(heard[at] - sound[expected * framesInPicture + at]));
    ASSERT_LT(most, 0.03) << place;
  }
}

// Pictures of H.265 have numbers, which come again with the same frames.
TEST_F(Decoders, ShowPartsOfAClipTwice) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int width = 96, height = 64;
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc2=size=96x64:rate=25 -t 4 -pix_fmt yuv420p -c:v libx265 -preset fast "
             "-x265-params log-level=none:open-gop=1:bframes=8:b-adapt=0:keyint=60 -tag:v hvc1 film.mov"));
  const std::vector<Pixels> pictures = decodedByFFmpeg("film.mov", width, height);
  ASSERT_EQ(pictures.size(), 100u);
  const MovieIn clip("film.mov");
  ASSERT_TRUE(clip.movie);
  const TimeValue frame = GetMovieTimeScale(clip.movie) / 25;
  struct Part {
    int first, length;
  };
  // The parts are lists of first picture and length in the clip. The first film shows 89 to 97 and
  // then 89 to 99; the second shows 60 to 62, then 60 alone, then 0.
  const std::vector<Part> films[] = {
      {{89, 9}, {89, 11}},          // its end
      {{60, 3}, {60, 1}, {0, 1}}};  // a single key frame, with another one behind it
  for (const std::vector<Part>& parts : films) {
    const Movie film = NewMovie(newMovieActive);
    std::vector<std::size_t> order;
    for (const Part& part : parts) {
      // The place is the present duration of the film, so each part goes behind those before it.
      EXPECT_EQ(InsertMovieSegment(clip.movie, film, part.first * frame, part.length * frame,
                                   GetMovieDuration(film)),
                noErr);
      for (int i = 0; i < part.length; ++i) order.push_back(static_cast<std::size_t>(part.first + i));
    }
    // A new movie has a time scale of its own, so places in it are not counted in the frame length
    // of the clip.
    const double scale = GetMovieTimeScale(film) / 25.0;
    {
      // Its own block ends the screen before DisposeMovie(), as its destructor still uses the
      // film.
      const Screen screen(film, width, height);
      for (std::size_t i = 0; i < order.size(); ++i) {
        const auto time = static_cast<TimeValue>((static_cast<double>(i) + 0.5) * scale);
        EXPECT_LT(difference(screen.at(time), pictures[order[i]]), 1.0) << i << " of " << order.size();
      }
    }
    DisposeMovie(film);
  }
}

// Who copies a clip anew while its project is open sees it whole again, also where he looked meanwhile.
TEST_F(Decoders, ShowAClipThatIsWholeAgain) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int width = 96, height = 64, shown = 7;
  // With keyint=60 and 25 pictures, later frames build on the one key frame at the start.
  // faststart keeps the tables in the half of the file that is left.
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc2=size=96x64:rate=25 -t 1 -pix_fmt yuv420p -c:v libx265 "
             "-x265-params log-level=none:keyint=60 -tag:v hvc1 -movflags faststart clip.mov"));
  const std::string whole = read("clip.mov");
  const std::vector<Pixels> pictures = decodedByFFmpeg("clip.mov", width, height);
  ASSERT_EQ(pictures.size(), 25u);
  const MovieIn clip("clip.mov");
  const Movie film = NewMovie(newMovieActive);
  ASSERT_EQ(InsertMovieSegment(clip.movie, film, 0, GetMovieDuration(clip.movie), 0), noErr);
  const auto timeOf = [&](std::size_t i) {
    return static_cast<TimeValue>((static_cast<double>(i) + 0.5) * GetMovieTimeScale(film) / 25);
  };
  {
    const Screen screen(film, width, height);
    EXPECT_EQ(GetMovieStatus(film, nullptr), noErr);
    // The file shrinks while the film that refers to it stays open.
    std::filesystem::resize_file(pathOf("clip.mov"), whole.size() / 2);
    // The picture has to be clearly wrong now; otherwise the check after the repair would prove
    // nothing.
    EXPECT_GT(difference(screen.at(timeOf(shown)), pictures[shown]), 10.0);
    write("clip.mov", whole);
    EXPECT_EQ(GetMovieStatus(film, nullptr), noErr);
    // Begins with the very picture that was just seen broken, so a result kept from that moment
    // would be noticed.
    for (std::size_t i = shown; i < pictures.size(); ++i)
      EXPECT_LT(difference(screen.at(timeOf(i)), pictures[i]), 1.0) << i;
  }
  DisposeMovie(film);
}

#endif
