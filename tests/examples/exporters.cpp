// What others see and hear of a film that the example's exporter has made, of clips that no copy could join.
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <fstream>

#include "kinemo/easy.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"

#ifdef EXPORTER

namespace {

// Both plug-ins are linked into the scratch folder before EnterMovies is called. create_symlink
// throws if the name is taken, so each test needs a folder without these links.
class Exporters : public testing::Test {
 protected:
  Exporters() {
    for (const char* const plugIn : {DECODER, EXPORTER}) {
      std::filesystem::create_symlink(
          plugIn, scratchFolder() / "halden/Components" / std::filesystem::path(plugIn).filename());
    }
    EnterMovies();
  }
  ~Exporters() override { ExitMovies(); }
};

// A clip whose pictures are a little brighter from one to the next.
bool makeClip(const std::string& name, const std::string& size, const std::string& rate, int first,
              const std::string& options) {
  // Picture N has the brightness first + 4 * N, so ten pictures from 60 go up to 96. The options
  // stand behind the input and before the name, and so apply to the file that is written.
  return ffmpeg("-f lavfi -i \"color=black:s=" + size + ":r=" + rate + ",format=gray,geq=lum=" +
                std::to_string(first) + "+4*N\" -frames:v 10 " + options + ' ' + name);
}

OSErr exportFilm(Movie film) {
  // No single track is named, so the whole film is exported, and no component is given, so the
  // library picks one for 'mpg4'. An all.mp4 that exists is replaced.
  return ConvertMovieToDataRef(film, nullptr, refOf("all.mp4"), 'alis', 'mpg4', 0, conversionReplacesFile,
                               nullptr);
}

}  // namespace

TEST_F(Exporters, MakeOneTrackOfPicturesAndOneOfSound) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string yuv = "-vf scale=in_range=full:out_range=tv -pix_fmt yuv420p ";
  ASSERT_TRUE(makeClip("title.mov", "65x49", "10", 60, "-c:v rawvideo -pix_fmt rgb24"));
  ASSERT_TRUE(makeClip("camera.mp4", "64x48", "25", 20, yuv + "-c:v libx264 -qp 5 -bf 2"));
  ASSERT_TRUE(makeClip("phone.mp4", "32x48", "30000/1001", 120,
                       yuv + "-c:v libx265 -x265-params log-level=none:qp=5 -tag:v hvc1"));
  ASSERT_TRUE(ffmpeg("-f lavfi -i sine=440:r=44100 -t 3 -c:a aac song.m4a"));
  const easy::Film film(NewMovie(newMovieActive));
  // In this scale the pictures of all clips last whole units: 1200 for 0.04 s, 1001 for 1001/30000
  // s and 3000 for 0.1 s. It is set before the first clip comes in, so that no time has to be
  // rounded.
  ASSERT_EQ(SetMovieTimeScale(film, 30000), noErr);
  std::vector<std::pair<double, int>> expected;  // when each picture begins, and how bright it is
  for (const auto& [name, first, length] : {std::tuple("camera.mp4", 20, 0.04),
                                            {"camera.mp4", 20, 0.04},
                                            {"phone.mp4", 120, 1001 / 30000.0},
                                            {"title.mov", 60, 0.1}}) {
    const MovieIn clip(name);
    ASSERT_TRUE(clip.movie) << name;
    const TimeValue end = GetMovieDuration(film);
    ASSERT_EQ(InsertMovieSegment(clip.movie, film, 0, GetMovieDuration(clip.movie), end), noErr);
    double start = 0;
    if (end > 0) {
      constexpr TimeValue pause = 3000;
      // The gap goes in where the new clip begins and pushes it back. The second clip is put at
      // 12000, then moves to 15000: black is expected at 0.4 s and its first picture at 0.5 s.
      ASSERT_EQ(InsertEmptyMovieSegment(film, end, pause), noErr);
      expected.emplace_back(end / 30000.0, 0);
      start = (end + pause) / 30000.0;
    }
    for (int i = 0; i < 10; ++i) expected.emplace_back(start + i * length, first + 4 * i);
  }
  const MovieIn song("song.m4a");
  // An empty selection at 0 lays the song beside the pictures from the start, and not behind them.
  // Its 3 s outlast the last clip, which ends at about 2.43 s.
  SetMovieSelection(film, 0, 0);
  ASSERT_EQ(AddMovieSelection(film, song.movie), noErr);
  ASSERT_EQ(exportFilm(film), noErr);

  const std::vector<std::string> streams = ffprobe("all.mp4", "stream=codec_name,width,height,channels");
  EXPECT_EQ(streams, (std::vector<std::string>{"h264,64,48", "aac,2"}));
  // With passthrough each picture is written once; a constant rate would repeat or drop some, as
  // the clips differ in rate. In gray, each takes 64 * 48 bytes.
  ASSERT_TRUE(ffmpeg("-i all.mp4 -fps_mode passthrough -pix_fmt gray -f rawvideo shown"));
  const std::string shown = read("shown");
  std::vector<double> times;
  for (const std::string& time : ffprobe("all.mp4", "frame=pts_time", "-select_streams v"))
    times.push_back(std::atof(time.c_str()));
  // More pictures are allowed than expected, because the film goes on without a clip until the
  // song ends.
  ASSERT_GE(times.size(), expected.size());
  ASSERT_EQ(shown.size(), times.size() * 64 * 48);
  for (std::size_t i = 0; i < expected.size(); ++i) {
    EXPECT_NEAR(times[i], expected[i].first, 0.0015) << i;
    // The first pixel of each picture is compared, so the narrow clip has to reach the upper left
    // corner too. The cast keeps values above 127 from being negative where char is signed.
    EXPECT_NEAR(static_cast<std::uint8_t>(shown[i * 64 * 48]), expected[i].second, 4) << i;
  }
  ASSERT_TRUE(ffmpeg("-i all.mp4 -ac 1 -f s16le sound"));
  // Two bytes for each sample at 44100 Hz, so 3 s are 264600 bytes. The tolerance leaves room for
  // what the sound codec adds at the ends.
  EXPECT_NEAR(static_cast<double>(read("sound").size()) / 2 / 44100, 3, 0.03);
  EXPECT_EQ(ffprobe("all.mp4", "stream=duration", "-select_streams v"), std::vector<std::string>{"3.000000"});
}

TEST_F(Exporters, TellTheTitleTheCoverAndTheChapters) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(ffmpeg("-f lavfi -i color=red:s=20x10 -frames:v 1 cover.png"));
  easy::NewFilm film(pathOf("film.mov"), 64, 48);
  film.add(easy::Canvas(64, 48), 3);
  film.addTitle("Ein Tag", "de");
  film.addTitle("Mar\u00eda's day", "");
  film.addChapter("Morning", 1);
  film.addChapter("Caf\u00e9", 1.5);
  film.save();
  const MovieIn saved("film.mov");
  KMMetaDataContext metaData = nullptr;
  ASSERT_EQ(KMCopyMovieMetaData(saved.movie, &metaData), noErr);
  constexpr OSType artwork = 'artw';
  const std::string cover = read("cover.png");
  // The cover is added only to the film in memory, after saving, so the exporter has to take it
  // from there and not from film.mov.
  EXPECT_EQ(KMMetaDataAddItem(metaData, 'tnrs', 'comn', &artwork, sizeof artwork, cover.data(),
                              static_cast<std::uint32_t>(cover.size()), metaDataPNG, nullptr),
            noErr);
  KMMetaDataRelease(metaData);
  ASSERT_EQ(exportFilm(saved.movie), noErr);

  EXPECT_EQ(ffprobe("all.mp4", "format_tags=title"), std::vector<std::string>{"Mar\u00eda's day"});
  // No chapter was set at 0, so a nameless one fills the first second. Each ends where the next
  // begins, and the last at the end of the film.
  EXPECT_EQ(ffprobe("all.mp4", "chapter=start_time,end_time:chapter_tags=title"),
            (std::vector<std::string>{"0.000000,1.000000", "1.000000,1.500000,Morning",
                                      "1.500000,3.000000,Caf\u00e9"}));
  // The cover is the second video stream. It is copied without decoding, so its bytes can be
  // compared with those of the PNG.
  ASSERT_TRUE(ffmpeg("-i all.mp4 -map 0:v:1 -c copy -f image2pipe shown.png"));
  EXPECT_EQ(read("shown.png"), cover);
}

// The library tells it in local time, and files have universal time.
TEST_F(Exporters, KeepTheDateOfTheFilm) {
  if (!hasFFmpeg()) GTEST_SKIP();
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  tzset();
  // In this zone both dates fall on the next day, with two hours added in July and one in
  // December: 00:11:12 on 6 July, and 00:30 on 1 January of the next year. A wrong offset or a
  // lost summer time would show.
  for (const std::string date : {"2024-07-05T22:11:12", "2024-12-31T23:30:00"}) {
    ASSERT_TRUE(makeClip("clip.mov", "64x48", "5", 60,
                         "-c:v rawvideo -pix_fmt rgb24 -metadata creation_time=" + date + "Z"));
    const MovieIn clip("clip.mov");
    ASSERT_EQ(exportFilm(clip.movie), noErr);
    EXPECT_EQ(ffprobe("all.mp4", "format_tags=creation_time"), std::vector<std::string>{date + ".000000Z"});
  }
}

// Until the new one is whole, also when the user has enough of it or a clip is missing.
TEST_F(Exporters, LeaveTheFilmThatWasThere) {
  if (!hasFFmpeg()) GTEST_SKIP();
  write("all.mp4", "old");
  for (const char* const name : {"clip.mov", "other.mov"})
    ASSERT_TRUE(makeClip(name, "64x48", "5", 60, "-c:v rawvideo -pix_fmt rgb24"));
  {
    const MovieIn film("clip.mov");
    SetMovieProgressProc(
        film.movie,
        [](Movie, std::int16_t, std::int16_t, Fixed done, Word) {
          return done > fixedOne / 2 ? userCanceledErr : OSErr{noErr};
        },
        nullptr);
    EXPECT_EQ(exportFilm(film.movie), stoppedByProgress);
    EXPECT_EQ(read("all.mp4"), "old");

    const easy::Film reference(NewMovie(newMovieActive));
    const MovieIn other("other.mov");
    // Both go in at 0, so other.mov ends up in front of clip.mov. The clip that is removed later
    // is thus the second half of the film.
    for (const Movie clip : {film.movie, other.movie})
      ASSERT_EQ(InsertMovieSegment(clip, reference, 0, GetMovieDuration(clip), 0), noErr);
    const OwnedHandle place = refOf("reference.mov");
    ComponentInstance storage = nullptr;
    ASSERT_EQ(CreateMovieStorage(place, 'alis', 'test', 0, 0, &storage, nullptr), noErr);
    EXPECT_EQ(AddMovieToStorage(reference, storage), noErr);
    EXPECT_EQ(CloseMovieStorage(storage), noErr);
  }
  // Removed only after the films above are closed. The reference film still opens without it, and
  // the export is what has to fail.
  std::filesystem::remove(pathOf("clip.mov"));
  const MovieIn film("reference.mov");
  ASSERT_TRUE(film.movie);
  EXPECT_EQ(exportFilm(film.movie), unresolvedDataRef);
  EXPECT_EQ(read("all.mp4"), "old");
}

// A card is pulled, or a server has a bad moment: the picture before would be seen for the rest of the film, or until then.
TEST_F(Exporters, TellThatPicturesWentMissingMeanwhile) {
  if (!hasFFmpeg()) GTEST_SKIP();
  static std::string clip;
  // Static, because the callback is a plain function pointer and its lambda can capture nothing.
  static double isBackAt;
  ASSERT_TRUE(makeClip("clip.mov", "320x240", "5", 60, "-c:v rawvideo -pix_fmt rgb24"));
  clip = read("clip.mov");
  for (const double back : {0.7, 2.0}) {
    SCOPED_TRACE(back);
    isBackAt = back;
    write("clip.mov", clip);
    write("all.mp4", "old");
    const MovieIn film("clip.mov");
    SetMovieProgressProc(
        film.movie,
        [](Movie, std::int16_t, std::int16_t, Fixed done, Word) {
          const double part = double(done) / fixedOne;
          // The file is cut to a third while the export runs. With 0.7 it is whole again before
          // the end, so a look at the file afterwards would find nothing wrong; with 2.0 it stays
          // short, as part does not go beyond 1.
          if (part > 0.3) write("clip.mov", part < isBackAt ? clip.substr(0, clip.size() / 3) : clip);
          return OSErr{noErr};
        },
        nullptr);
    EXPECT_EQ(exportFilm(film.movie), eofErr);
    EXPECT_EQ(read("all.mp4"), "old");
  }
}

// As cards that grow old leave them. The picture before is seen longer then, and all others are there.
TEST_F(Exporters, GoOnBehindADamagedPicture) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(makeClip("clip.mov", "64x48", "10", 60, "-c:v mjpeg -pix_fmt yuvj420p"));
  std::string clip = read("clip.mov");
  const std::string beginning = "\xFF\xD8";  // of each picture
  std::size_t place = 0;
  // Each search starts one byte behind the last find, so the fifth place found is the one damaged.
  for (int i = 0; i < 5; ++i) place = clip.find(beginning, place + 1);
  ASSERT_NE(place, clip.npos);
  // As many bytes go in as come out, so all the other pictures stay where the film's tables say.
  write("clip.mov", clip.replace(place, 100, 100, '\x11'));
  const MovieIn film("clip.mov");
  EXPECT_EQ(exportFilm(film.movie), noErr);
  // Ten pictures at 10 per second: the damaged one must not shorten the film.
  EXPECT_EQ(ffprobe("all.mp4", "format=duration"), std::vector<std::string>{"1.000000"});
}

#endif
