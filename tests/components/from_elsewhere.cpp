// Films that another program made open as that program describes them.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>

#include "host/big.h"
#include "host/clock.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/server.h"

namespace {

// One stream as either program sees it. The kind uses the words of ffprobe, which timesByUs has to
// spell alike because expectSame compares them as text. An empty kind marks a stream whose own
// line has not been read yet.
struct StreamTimes {
  std::string kind;           // with the size as displayed, of pictures
  std::vector<double> times;  // at which the samples are shown or heard, in seconds
};
using Times = std::vector<StreamTimes>;

// Reads packets first and streams last. A packet line is two numbers, such as "1,0.04", while a
// stream line starts with a word, so the first sscanf tells them apart. A stream line goes to the
// first entry without a kind, which works because streams are listed in the order of their indices
// and their packets have made the entries before.
Times timesByOther(const std::string& file) {
  Times all;
  for (const std::string& line :
       ffprobe(file, "stream=codec_type,width,height,sample_aspect_ratio:packet=stream_index,pts_time")) {
    int width = 0, height = 0, across = 1, down = 1, index = 0;
    double time = 0;
    if (std::sscanf(line.c_str(), "%d,%lf", &index, &time) == 2) {
      // Grows the list up to the highest index seen. Without the max, a packet of stream 0 behind
      // one of stream 1 would throw away the times already gathered for stream 1.
      all.resize(std::max(all.size(), static_cast<std::size_t>(index) + 1));
      all[static_cast<std::size_t>(index)].times.push_back(time);
      continue;
    }
    // The streams come last.
    StreamTimes& stream = all[static_cast<std::size_t>(
        std::find_if(all.begin(), all.end(), [](const StreamTimes& one) { return one.kind.empty(); }) -
        all.begin())];
    stream.kind = line.substr(0, line.find(','));
    // Two numbers are enough: where no aspect ratio can be read, across and down stay 1. With one,
    // the width is as displayed, so 72 pixels at 8:9 give 72 * 8 / 9 = 64 and the kind "video
    // 64x48". Sound has no size and keeps its bare word.
    if (std::sscanf(line.c_str(), "video,%d,%d,%d:%d", &width, &height, &across, &down) >= 2)
      stream.kind += ' ' + std::to_string(width * across / down) + 'x' + std::to_string(height);
    // Packets come in the order of decoding, which differs from that of display where pictures
    // refer to later ones.
    std::sort(stream.times.begin(), stream.times.end());
  }
  return all;
}

// Without the packets that come before the beginning, for the decoder alone.
Times played(Times all) {
  for (StreamTimes& stream : all) std::erase_if(stream.times, [](double time) { return time < -0.001; });
  return all;
}

// Where the track plays this moment of its media, also when no edit does.
double trackSeconds(Track track, TimeValue64 mediaTime) {
  // Looks for the first edit that plays something and whose media ends behind this moment, and
  // counts from the start of that edit. If an edit starts at 0.5 s and plays its media from 1 s
  // on, the moment 1.2 s is at 0.7 s. A moment before that media gives a time before the edit. One
  // behind the last edit goes on counting from it, as the loop leaves its numbers in place.
  TimeValue start = 0, duration = 0, mediaStart = 0, mediaDuration = 0;
  for (std::int32_t i = 1; i <= GetTrackEditCount(track); ++i) {
    GetTrackEditInfo(track, i, &start, &duration, &mediaStart, &mediaDuration, nullptr);
    if (mediaStart >= 0 && mediaTime < mediaStart + mediaDuration) break;
  }
  return static_cast<double>(start) / GetMovieTimeScale(GetTrackMovie(track)) +
         static_cast<double>(mediaTime - mediaStart) / GetMediaTimeScale(GetTrackMedia(track));
}

// Builds the same list as timesByOther from the calls of the library: a track for a stream, in the
// order of the tracks, with the display times of the samples carried through the edits by
// trackSeconds. Tracks, samples and edits count from 1.
Times timesByUs(Movie movie) {
  Times all;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    const Media media = GetTrackMedia(track);
    OSType type = 0;
    GetMediaHandlerDescription(media, &type, nullptr, nullptr);
    // A time code track is called data by ffprobe. Whatever is none of the three named kinds
    // counts as subtitles here, so a film with another kind of track needs a case of its own.
    StreamTimes stream{type == 'vide'   ? "video"
                       : type == 'soun' ? "audio"
                       : type == 'tmcd' ? "data"
                                        : "subtitle",
                       {}};
    Fixed width = 0, height = 0;
    GetTrackDimensions(track, &width, &height);
    if (type == 'vide') stream.kind += ' ' + std::to_string(width >> 16) + 'x' + std::to_string(height >> 16);
    for (std::int64_t sample = 1; sample <= GetMediaSampleCount(media); ++sample) {
      TimeValue64 time = 0;
      SampleNumToMediaDisplayTime(media, sample, &time, nullptr);
      const double seconds = trackSeconds(track, time);
      const double end = static_cast<double>(GetTrackDuration(track)) / GetMovieTimeScale(movie);
      // The comparison is strict, since a sample that begins exactly where the track ends is not
      // played.
      if (seconds < end) stream.times.push_back(seconds);  // a last empty text lies behind it
    }
    std::sort(stream.times.begin(), stream.times.end());
    all.push_back(stream);
  }
  return all;
}

// Gaps in the middle of tracks, which are heard as clicks.
int gapsIn(Movie movie) {
  int gaps = 0;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    // Begins with the second edit, as an empty first one merely lets the track join late. An empty
    // edit has a negative media start, and the comparison adds 1 for it.
    for (std::int32_t edit = 2; edit <= GetTrackEditCount(track); ++edit) {
      TimeValue mediaStart = 0;
      GetTrackEditInfo(track, edit, nullptr, nullptr, &mediaStart, nullptr, nullptr);
      gaps += mediaStart < 0;
    }
  }
  return gaps;
}

// Only the first picture is seen earlier than its file says: from the beginning.
void expectSame(const Times& ours, const Times& theirs, double tolerance) {
  // The numbers of streams and samples are checked with ASSERT before anything is indexed. A
  // failure leaves this function, but the test that called it goes on.
  ASSERT_EQ(ours.size(), theirs.size());
  for (std::size_t i = 0; i < ours.size(); ++i) {
    EXPECT_EQ(ours[i].kind, theirs[i].kind);
    ASSERT_EQ(ours[i].times.size(), theirs[i].times.size()) << ours[i].kind;
    for (std::size_t sample = 0; sample < ours[i].times.size(); ++sample) {
      const bool isFirstPicture = sample == 0 && ours[i].kind.starts_with("video");
      // For the first picture 0 is expected in place of what ffprobe says, so a film whose
      // pictures join 0.5 s late passes only if its first one is there at once.
      ASSERT_NEAR(ours[i].times[sample], isFirstPicture ? 0 : theirs[i].times[sample], tolerance)
          << ours[i].kind << ' ' << sample;
    }
  }
}

// The film as a file, by its URL, and from memory.
struct Way {
  const char* name;
  OSType type;
  // Makes a data reference of the kind that the type names. The two have to fit, as
  // NewMovieFromDataRef gets both.
  OwnedHandle (*makeRef)(const std::string& file);
} const ways[] = {
    {"file", 'alis', [](const std::string& file) { return refOf(file.c_str()); }},
    {"url", 'url ',
     [](const std::string& file) {
       const std::string url = "file://" + pathOf(file.c_str()).string();
       OwnedHandle ref;
       PtrToHand(url.c_str(), ref.out(), static_cast<Size>(url.size()) + 1);
       return ref;
     }},
    {"memory", 'hndl',
     [](const std::string& file) {
       const std::string bytes = read(file.c_str());
       Handle data = nullptr;
       PtrToHand(bytes.data(), &data, static_cast<Size>(bytes.size()));
       OwnedHandle ref;
       // The reference holds the handle, not the film: its size is that of a pointer, and the
       // bytes of the film lie in the inner handle.
       PtrToHand(&data, ref.out(), sizeof data);
       return ref;
     }},
};

// As from writers that do not say at which times fragments begin.
void loseTimes(const std::string& file) {
  std::string bytes = read(file.c_str());
  // Both types have four letters, so sizes and places in the file stay right, and readers pass
  // over a free atom. The next search may start at the same place, since the word found there is
  // gone.
  for (std::size_t at = 0; (at = bytes.find("tfdt", at)) != bytes.npos;) bytes.replace(at, 4, "free");
  write(file.c_str(), bytes);
}

// Takes a part out of the middle, as when a segment of a broadcast was lost.
void loseASegment(const std::string& file) {
  std::string bytes = read(file.c_str());
  std::vector<std::size_t> fragments;
  // The size of an atom stands in the four bytes before its type, so the atom starts there.
  for (std::size_t at = 0; (at = bytes.find("moof", at)) != bytes.npos; ++at) fragments.push_back(at - 4);
  ASSERT_GT(fragments.size(), 3u);
  // Takes out everything from the start of the second fragment to that of the third, header and
  // data together. As more than three are asked for, there is something on both sides of the hole.
  bytes.erase(fragments[1], fragments[2] - fragments[1]);
  write(file.c_str(), bytes);
}

}  // namespace

// The library is entered and left for each test. Movies that a test holds in local objects are
// gone before the destructor runs, since the body of the test has returned by then.
struct FilmsFromElsewhere : testing::Test {
  FilmsFromElsewhere() { EnterMovies(); }
  ~FilmsFromElsewhere() override { ExitMovies(); }
};

TEST_F(FilmsFromElsewhere, OpenAsTheirMakerDescribesThem) {
  if (!hasFFmpeg()) GTEST_SKIP();
  write("text.srt", "1\n00:00:00,500 --> 00:00:01,000\nOne\n\n2\n00:00:02,000 --> 00:00:03,000\nTwo\n\n");
  // At 25 pictures a second, 3 seconds have 75 pictures with a key picture at least every 15, so
  // writing by key pictures gives the several fragments that loseASegment needs. The slow film
  // lasts 400 seconds, while at ten million units a second 31 bits end after about 214.
  const std::string pictures = "-f lavfi -i testsrc=size=72x48:rate=25 ",
                    sound = "-f lavfi -i sine=440:b=4:r=44100 ",
                    both = pictures + sound + "-t 3 -c:v libx264 -g 15 -bf 2 -c:a aac ",
                    slow =
                        "-f lavfi -i testsrc=size=72x48:rate=1/10 -f lavfi -i sine=440:r=8000 -t 400 "
                        "-c:v mjpeg -c:a aac ";
  const struct {
    const char* file;
    std::string options;
    // The one entry that allows 0.0415 adds the length of a picture, 0.04 seconds, to the usual
    // 0.0015.
    double tolerance = 0.0015;  // most files count a thousand in a second
    void (*change)(const std::string& file) = nullptr;
  } cases[] = {
      {"film.mov", both},
      {"film.mp4", both},
      {"film.m4v", both},
      {"mp3.mp4", sound + "-t 1 -c:a libmp3lame"},
      {"six.mov", sound + "-t 1 -af aformat=channel_layouts=5.1 -c:a aac"},
      {"wide.mp4", both + "-vf setsar=8/9"},
      {"wide.mov", both + "-vf setsar=8/9"},
      {"subtitles.mp4", pictures + "-i text.srt -t 3 -c:v mjpeg -c:s mov_text"},
      {"subtitles.mov", pictures + "-i text.srt -t 3 -c:v mjpeg -c:s mov_text"},
      {"timecode.mov", both + "-timecode 01:00:00:00"},
      {"fragments.mp4", both + "-movflags frag_keyframe"},
      {"fragments.mov", both + "-movflags frag_keyframe"},
      {"delayed.mp4", both + "-movflags frag_keyframe+delay_moov"},
      {"untimed.mp4", both + "-movflags frag_keyframe+delay_moov", 0.0015, loseTimes},
      // Where only the next frame tells how long one is, some are written with the time at which they end.
      {"frames.mp4", both + "-bf 0 -movflags empty_moov+frag_every_frame", 0.0415},
      {"broadcast.mp4", both + "-movflags empty_moov+frag_keyframe+default_base_moof", 0.0015, loseASegment},
      // Ten million units a second: 31 bits end after half of this.
      {"fine.mp4", slow + "-video_track_timescale 10000000"},
      {"streamed.mp4", slow + "-f ismv"},
  };
  for (const auto& one : cases) {
    ASSERT_TRUE(ffmpeg(one.options + ' ' + one.file));
    // The change comes before ffprobe looks, so that both programs judge the same damaged file.
    if (one.change) one.change(one.file);
    const Times expected = timesByOther(one.file);
    for (const Way& way : ways) {
      SCOPED_TRACE(std::string(one.file) + " from " + way.name);
      const OwnedHandle ref = way.makeRef(one.file);
      Movie movie = nullptr;
      EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, ref, way.type), noErr);
      if (!movie) continue;
      EXPECT_TRUE(GetMovieActive(movie));
      expectSame(timesByUs(movie), expected, one.tolerance);
      // The lost part leaves a hole in the pictures and one in the sound, which makes 2. In the
      // other films a fragment has to follow the one before without a gap.
      EXPECT_EQ(gapsIn(movie), one.change == loseASegment ? 2 : 0);
      TimeValue preview = -1, previewDuration = 0;
      GetMoviePreviewTime(movie, &preview, &previewDuration);
      EXPECT_EQ(preview, 0);
      // A film without a preview of its own gets its first five seconds, or the whole of it when
      // it is shorter: 5 of the 400 seconds of the slow one, but all of a film that lasts 3.
      EXPECT_EQ(previewDuration, std::min(GetMovieDuration(movie), 5 * GetMovieTimeScale(movie)));
      DisposeMovie(movie);
    }
  }
}

TEST_F(FilmsFromElsewhere, KeepThePreviewThatIsSavedWithThem) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(ffmpeg("-f lavfi -i color=gray:r=5:d=4:s=64x48 -c:v mjpeg film.mp4"));
  {
    // The block ends before the file is opened again, so the second look sees what is stored and
    // not the state of a movie in memory.
    const MovieIn film("film.mp4");
    SetMoviePreviewTime(film.movie, 1000, 2000);
    EXPECT_EQ(saveAgain(film.movie, "film.mp4"), noErr);
  }
  const MovieIn film("film.mp4");
  TimeValue start = 0, duration = 0;
  GetMoviePreviewTime(film.movie, &start, &duration);
  EXPECT_EQ(start, 1000);
  EXPECT_EQ(duration, 2000);
}

// Behind the last subtitle there is an empty one, which does not say how long it lasts.
TEST_F(FilmsFromElsewhere, EndWithTheirPicturesAlsoBehindALongSubtitle) {
  if (!hasFFmpeg()) GTEST_SKIP();
  write("text.srt", "1\n00:00:00,500 --> 00:00:03,500\nOne\n\n");
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i color=gray:r=5:d=4:s=64x48 -i text.srt -c:v mjpeg -c:s mov_text "
             "-movflags frag_keyframe+empty_moov film.mp4"));
  const MovieIn film("film.mp4");
  // Twenty pictures at 5 a second last 4 seconds. The empty text begins at 3.5, behind the words,
  // and must neither stretch the movie beyond the pictures nor end it before them.
  EXPECT_EQ(GetMovieDuration(film.movie), 4 * GetMovieTimeScale(film.movie));
}

// They count a thousand in a second, and a song is cut off or followed by a gap when we do so too.
TEST_F(FilmsFromElsewhere, EndWithTheLastSampleOfASong) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // This is no multiple of the 1024 or 1152 samples of a packet, so the packets hold more than the
  // song: 13 of 1024 would be 13312. Counted in thousandths, the end at 279.93 ms would become
  // 280, which is 12348 samples, three too many.
  constexpr std::uint32_t frames = 12345;
  for (const std::string song :
       {"-c:a aac song.m4a", "-c:a libmp3lame song.mp4", "-c:a pcm_s16le song.mov"}) {
    SCOPED_TRACE(song);
    ASSERT_TRUE(
        ffmpeg("-f lavfi -i sine=440:r=44100 -af atrim=end_sample=" + std::to_string(frames) + ' ' + song));
    const MovieIn film(song.substr(song.rfind(' ') + 1).c_str());
    EXPECT_EQ(GetMovieTimeScale(film.movie), 44100);
    EXPECT_EQ(GetMovieDuration(film.movie), TimeValue{frames});
  }
}

TEST_F(FilmsFromElsewhere, ShowTheirSubtitlesInTheLowestThird) {
  if (!hasFFmpeg()) GTEST_SKIP();
  write("text.srt", "1\n00:00:00,000 --> 00:00:01,000\nOne\n\n");
  for (const std::string size : {"640x360", "360x640"}) {
    ASSERT_TRUE(ffmpeg("-f lavfi -i color=gray:r=5:d=1:s=" + size +
                       " -i text.srt -c:v rawvideo -pix_fmt uyvy422 -c:s mov_text " + size + ".mov"));
  }
  ASSERT_TRUE(ffmpeg("-f lavfi -i sine=440:d=1 -i text.srt -c:a aac -c:s mov_text sound.mp4"));
  // Over a film, and black where there is none.
  for (const char* file : {"640x360.mov", "360x640.mov", "sound.mp4"}) {
    const MovieIn film(file);
    Rect all{};
    GetMovieBox(film.movie, &all);
    ASSERT_FALSE(EmptyRect(&all)) << file;
    GWorldPtr world = nullptr;
    ASSERT_EQ(KMNewGWorld(&world, 32, &all, nullptr, nullptr, 0), noErr);
    SetMovieGWorld(film.movie, world, nullptr);
    SetMovieActive(film.movie, true);
    MoviesTask(film.movie, 0);
    // Both limits start at the wrong end. If no bright pixel is found in a picture of 360 lines,
    // top stays 360 and bottom 0, which passes the first two checks but fails the third, as -360
    // is not above 8.
    int top = all.bottom, bottom = 0;
    for (std::int16_t v = 0; v < all.bottom; ++v) {
      for (std::int16_t h = 0; h < all.right; ++h) {
        RGBColor color;
        GetPixel(*GetPortPixMap(world), h, v, &color);
        // The gray of the film and the black behind plain sound stay below this, so what is left
        // are the words.
        if (color.red < 0xF000) continue;
        top = std::min<int>(top, v);
        bottom = std::max<int>(bottom, v);
      }
    }
    EXPECT_GT(top, all.bottom - 60) << file;
    EXPECT_LT(bottom, all.bottom - 2) << file;
    EXPECT_GT(bottom - top, 8) << file;
    EXPECT_LT(bottom - top, 24) << file << ": a line has room for words";
    SetMovieGWorld(film.movie, nullptr, nullptr);
    DisposeGWorld(world);
  }
}

// Each frame of plain sound is a sample, so what the other program calls a packet says nothing of them.
TEST_F(FilmsFromElsewhere, HavePlainSoundWhereTheirPicturesAre) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const char* flags :
       {"frag_keyframe", "frag_keyframe+delay_moov", "frag_keyframe+empty_moov", "dash"}) {
    ASSERT_TRUE(
        ffmpeg("-f lavfi -i testsrc=size=72x48:rate=25 -f lavfi -i sine=440:r=44100 -t 3 -c:v mjpeg "
               "-c:a pcm_s16be -movflags " +
               std::string(flags) + " film.mov"));
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie) << flags;
    EXPECT_EQ(GetMovieTrackCount(film.movie), 2) << flags;
    for (std::int32_t i = 1; i <= GetMovieTrackCount(film.movie); ++i) {
      const Track track = GetMovieIndTrack(film.movie, i);
      // A fragment that does not join the one before to the very sample would split the sound into
      // further edits, and the exact length below shows that nothing was added or lost in the sum.
      EXPECT_EQ(GetTrackEditCount(track), 1) << flags;
      EXPECT_EQ(GetTrackDuration(track), 3 * GetMovieTimeScale(film.movie)) << flags;
    }
  }
}

TEST_F(FilmsFromElsewhere, JoinOthersWithAllThatTheyHave) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string both =
      "-f lavfi -i testsrc=size=72x48:rate=25 -f lavfi -i sine=440:b=4:r=44100 -t 3 -c:v mjpeg -g 15 -c:a "
      "aac ";
  for (const char* options :
       {"film.mp4", "-movflags frag_keyframe film.mp4", "-movflags frag_keyframe film.mov",
        "-movflags frag_keyframe+delay_moov film.mp4"}) {
    SCOPED_TRACE(options);
    ASSERT_TRUE(ffmpeg(both + options));
    const char* const name = std::strstr(options, "film.");
    const MovieIn alone(name), film(name);
    Movie movie = film.movie;
    ASSERT_TRUE(movie);
    // With this flag the file is put into the movie that is given instead of a new one, so two
    // tracks become four. The film still belongs to the object that opened it; movie is a copy of
    // its pointer because the call wants an address.
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieInPlaceOfThis, nullptr, refOf(name), 'alis'), noErr);
    ASSERT_EQ(GetMovieTrackCount(movie), 4);
    Times twice;
    for (int i = 0; i < 2; ++i) {
      // The tracks that were there come first, then the added ones. Both have the same times,
      // since what is added starts at 0 as well.
      for (const StreamTimes& stream : timesByUs(alone.movie)) twice.push_back(stream);
    }
    expectSame(timesByUs(movie), twice, 0.0015);
  }
}

// Their tracks are only said to belong to the movie.
TEST_F(FilmsFromElsewhere, HavePostersAndPreviews) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const char* name : {"film.mov", "film.mp4"}) {
    ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=72x48:rate=5 -t 1 -c:v " +
                       std::string(name == std::string("film.mov") ? "rawvideo -pix_fmt rgb24 " : "mjpeg ") +
                       name));
    const MovieIn film(name);
    ASSERT_TRUE(film.movie);
    EXPECT_EQ(GetTrackUsage(GetMovieIndTrack(film.movie, 1)), trackInMovie | trackInPreview | trackInPoster);
  }
  const MovieIn film("film.mov");
  const PicHandle poster = GetMoviePosterPict(film.movie);
  ASSERT_TRUE(poster);
  const Rect frame = (*poster)->frame;
  EXPECT_EQ(frame, (Rect{0, 0, 48, 72}));
  KillPicture(poster);
  const FSSpec file = specOf("film.mov");
  std::int16_t fork = 0;
  // The fork is open for reading only, and making the preview is still expected to succeed.
  ASSERT_EQ(FSpOpenDF(&file, openForReading, &fork), noErr);
  EXPECT_EQ(MakeFilePreview(fork, nullptr), noErr);
  FSCloseFork(fork);
}

// Its writer says neither how long the film will be, nor when it has ended.
TEST_F(FilmsFromElsewhere, GrowWhileTheyAreWritten) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=72x48:rate=25 -f lavfi -i sine=440:b=4:r=44100 -t 3 -c:v libx264 "
             "-g 15 -c:a aac -movflags empty_moov+frag_keyframe whole.mp4"));
  const std::string whole = read("whole.mp4");
  std::vector<std::size_t> fragments;
  for (std::size_t at = 0; (at = whole.find("moof", at)) != whole.npos; ++at) fragments.push_back(at - 4);
  // One for each group of 15 out of 75 pictures. The sizes written below are taken from these
  // places.
  ASSERT_EQ(fragments.size(), 5u);
  constexpr ComponentDescription wanted{'eat ', 'mpg4', 0, 0, 0};
  // Counts the open instances of importers for this kind of file. One stays open as long as the
  // film may still grow, so the count makes the end of the waiting visible from outside.
  const auto readers = [&] {
    int count = 0;
    for (Component next = nullptr; (next = FindNextComponent(next, &wanted));)
      count += CountComponentInstances(next);
    return count;
  };

  // Time stands still except where the test moves it, so the number of looks, not the speed of the
  // machine, decides when the waiting ends.
  StoppedClock clock;
  write("film.mp4", whole.substr(0, fragments[1]));
  const MovieIn film("film.mp4");
  ASSERT_TRUE(film.movie);
  const auto lookAgain = [&] {
    clock.advance(1);
    MoviesTask(film.movie, 0);
  };
  // The first fragment has 15 pictures, which last 0.6 seconds, or 600 thousandths. The sound need
  // not end with them, hence the wide tolerance.
  EXPECT_NEAR(GetMovieDuration(film.movie), 600, 100);
  SetMovieActive(film.movie, true);
  // Five seconds without news must not end the waiting, as the recorder may just be slow. Ten
  // seconds after the last part do.
  for (int pause = 0; pause < 5; ++pause) lookAgain();
  // In the middle of a fragment, too.
  for (const std::size_t size : {fragments[2] + 100, fragments[3], whole.size()}) {
    // First come two whole fragments and 100 bytes of the third, then three fragments, then the
    // whole file. The piece must not be taken for a fragment, nor be passed over once the rest of
    // it has come.
    write("film.mp4", whole.substr(0, size));
    lookAgain();
  }
  EXPECT_EQ(readers(), 1);
  for (int i = 0; i < 10; ++i) lookAgain();
  EXPECT_EQ(readers(), 0) << "nothing more has come";
  // What arrives by itself is no edit, so the movie does not count as changed.
  EXPECT_FALSE(HasMovieChanged(film.movie));
  expectSame(timesByUs(film.movie), timesByOther("whole.mp4"), 0.0015);
}

// A recording that broke off in the middle of a fragment, which can be as long as the film.
TEST_F(FilmsFromElsewhere, ShowAllThatWasRecorded) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=72x48:rate=25 -f lavfi -i sine=440:b=4:r=44100 -t 3 -c:v libx264 "
             "-bf 2 -c:a aac -movflags empty_moov+frag_keyframe whole.mp4"));
  const std::string whole = read("whole.mp4");
  // Three quarters of the bytes end within a fragment, whose header tells of samples that have no
  // data in the file yet.
  const std::size_t size = whole.size() * 3 / 4;
  std::int32_t there[2] = {};
  for (const std::string& packet : ffprobe("whole.mp4", "packet=stream_index,size,pos")) {
    std::size_t stream = 0, length = 0, place = 0;
    ASSERT_EQ(std::sscanf(packet.c_str(), "%zu,%zu,%zu", &stream, &length, &place), 3);
    // Counts a packet when its last byte lies before the cut. The movie must have just as many
    // samples in this track: one more would lie behind the end of the file, and one less would
    // keep something from the viewer that is there.
    there[stream] += place + length <= size;
  }
  ASSERT_GT(there[1], 10);
  write("film.mp4", whole.substr(0, size));
  StoppedClock clock;
  const MovieIn film("film.mp4");
  ASSERT_TRUE(film.movie);
  for (const std::int32_t i : {0, 1})
    EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(film.movie, i + 1))), there[i]);
  // It was only being copied.
  SetMovieActive(film.movie, true);
  // The rest of the file comes while the movie is active, and a single look one second later has
  // to find it.
  write("film.mp4", whole);
  clock.advance(1);
  MoviesTask(film.movie, 0);
  expectSame(timesByUs(film.movie), timesByOther("whole.mp4"), 0.0015);
}

// The movie stands where the file had no picture yet.
TEST_F(FilmsFromElsewhere, ShowWhatHasBeenCopiedMeanwhile) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i color=red:size=64x48:rate=5:duration=2 -c:v rawvideo -pix_fmt rgb24 "
             "-movflags faststart whole.mov"));
  const std::string whole = read("whole.mov");
  // With faststart the index comes before the data, so half of the file already describes 2
  // seconds of pictures, while the data of the later ones lies beyond its end.
  write("film.mov", whole.substr(0, whole.size() / 2));
  StoppedClock clock;
  const MovieIn film("film.mov");
  ASSERT_TRUE(film.movie);
  const Rect bounds{0, 0, 48, 64};
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  // Clears the world first, so that what was in its memory by chance cannot pass for a red
  // picture.
  EraseRect(&bounds);
  SetMovieGWorld(film.movie, world, nullptr);
  SetMovieActive(film.movie, true);
  // The last moment shows the last picture, whose data is in the half that is missing.
  SetMovieTimeValue(film.movie, GetMovieDuration(film.movie) - 1);
  const auto redAfterASecond = [&] {
    clock.advance(1);
    MoviesTask(film.movie, 0);
    RGBColor color{};
    GetPixel(*GetPortPixMap(world), 30, 20, &color);
    return color.red > 0xF000 && color.green < 0x1000;
  };
  EXPECT_FALSE(redAfterASecond());
  // The status tells of the picture that could not be read. It has to go back to noErr by itself
  // once the file is whole, without the movie being opened again.
  EXPECT_EQ(GetMovieStatus(film.movie, nullptr), eofErr);
  write("film.mov", whole);
  EXPECT_TRUE(redAfterASecond());
  EXPECT_EQ(GetMovieStatus(film.movie, nullptr), noErr);
  SetMovieGWorld(film.movie, nullptr, nullptr);
  DisposeGWorld(world);
}

TEST_F(FilmsFromElsewhere, SayWhenNotEvenTheirFirstFragmentIsWhole) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=72x48:rate=5 -t 1 -c:v rawvideo -pix_fmt rgb24 -movflags empty_moov "
             "whole.mov"));
  const std::string whole = read("whole.mov");
  StoppedClock clock;
  // The first size cuts into the header of the first fragment, the second into its data, where 100
  // bytes are less than a picture of 72 * 48 * 3. In both cases there is nothing to show.
  for (const std::size_t size : {whole.find("moof") + 100, whole.find("mdat") + 100}) {
    write("film.mov", whole.substr(0, size));
    const MovieIn film("film.mov");
    SetMovieActive(film.movie, true);
    EXPECT_EQ(GetMovieStatus(film.movie, nullptr), noErr) << "it may still come";
    for (int i = 0; i < 12; ++i) {
      clock.advance(1);
      MoviesTask(film.movie, 0);
    }
    EXPECT_EQ(GetMovieStatus(film.movie, nullptr), eofErr) << size;
  }
}

// To the last picture and sample, however much plain sound its writer puts into one piece.
TEST_F(FilmsFromElsewhere, AreSavedAsTheyWereEditedWhileTheyCame) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::string samples;
  // A sample has its own number as its value, low byte first, so a single one that is lost or
  // moved makes the comparison fail. At 8000 a second, 16000 of them last the 2 seconds of the
  // pictures.
  for (int i = 0; i < 16000; ++i) samples += {static_cast<char>(i), static_cast<char>(i >> 8)};
  write("sound.pcm", samples);
  // At 8000 samples a second a picture lasts 320, so with the first size pieces and pictures end
  // together, and with 512 they do not.
  for (const char* piece : {"320", "512"}) {
    SCOPED_TRACE(piece);
    ASSERT_TRUE(ffmpeg(
        "-f lavfi -i testsrc=size=16x12:rate=25 -f s16le -ar 8000 -ac 1 -i sound.pcm -t 2 -c:v rawvideo "
        "-pix_fmt rgb24 -c:a pcm_s16le -af asetnsamples=" +
        std::string(piece) + ":p=0 -movflags empty_moov -frag_duration 500000 whole.mov"));
    const std::string whole = read("whole.mov");
    StoppedClock clock;
    // Stops before the second fragment, whose type is the second "moof" in the file.
    write("film.mov", whole.substr(0, whole.find("moof", whole.find("moof") + 4) - 4));
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    SetMovieActive(film.movie, true);
    const TimeScale scale = GetMovieTimeScale(film.movie);
    SetMovieSelection(film.movie, scale / 5,
                      GetMovieDuration(film.movie) - scale / 5);  // all behind 0.2 seconds
    // Taken before the cut, since afterwards the movie lasts just 0.2 seconds. It is the place in
    // the film from which the later fragments go on.
    const double there = static_cast<double>(GetMovieDuration(film.movie)) / scale;
    ClearMovieSelection(film.movie);
    // The rest comes after the edit and has to join behind it, without bringing back what was cut
    // out.
    write("film.mov", whole);
    for (int i = 0; i < 12; ++i) {
      clock.advance(1);
      MoviesTask(film.movie, 0);
    }
    const FSSpec file = specOf("saved.mov");
    const Movie saved = FlattenMovieData(film.movie, flattenAddMovieToDataFork, &file, 'KNPL', 0,
                                         createMovieFileDeleteCurFile);
    ASSERT_TRUE(saved);
    DisposeMovie(saved);
    const auto decoded = [](const std::string& name, const std::string& options) {
      EXPECT_TRUE(ffmpeg("-i " + name + ' ' + options + " decoded"));
      return read("decoded");
    };
    // What must remain: the first 0.2 seconds and what lies behind the part that was there before.
    // At the front this is 1600 samples of 2 bytes for the sound and 5 pictures of 576 bytes.
    // Rounding keeps a product such as 4.9999 from losing a picture.
    const auto cut = [&](const std::string& all, double perSecond, std::size_t size) {
      return all.substr(0, static_cast<std::size_t>(std::lround(0.2 * perSecond)) * size) +
             all.substr(static_cast<std::size_t>(std::lround(there * perSecond)) * size);
    };
    EXPECT_TRUE(decoded("saved.mov", "-f s16le") == cut(samples, 8000, 2));
    // Keeps ffmpeg from repeating or dropping pictures to even out their rate, which would change
    // the number of bytes.
    const std::string pictures = "-fps_mode passthrough -f rawvideo";
    EXPECT_TRUE(decoded("saved.mov", pictures) == cut(decoded("whole.mov", pictures), 25, 16 * 12 * 3));
  }
}

// Screen recordings and slides have pictures that stay for long. Other programs pass over one that was cut, and
// show those behind it too early, unless it begins where it is seen first.
TEST_F(FilmsFromElsewhere, KeepTimeWithTheirSoundWhenALongPictureIsCut) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const struct {
    const char* options;
    double start, end;  // what is cut out
    // The pictures begin at 0, 3, 6 and 9. Cutting 0 to 4.5 leaves 1.5 seconds of the second one,
    // so the next come at 1.5 and 4.5. Cutting 1 to 7 leaves one second of the first and two of
    // the third: 0, 1, 3. Cutting 3 to 6 takes one picture out whole.
    std::vector<double> times;
  } cases[] = {{"-c:v rawvideo -pix_fmt rgb24", 0, 4.5, {0, 1.5, 4.5}},
               {"-c:v libx264 -bf 0", 0, 4.5, {0, 1.5, 4.5}},
               {"-c:v libx264 -bf 0", 1, 7, {0, 1, 3}},
               {"-c:v libx264 -bf 0", 3, 6, {0, 3, 6}}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.options + std::string(", ") + std::to_string(one.end));
    ASSERT_TRUE(
        ffmpeg("-f lavfi -i testsrc=size=72x48:rate=1/3 -t 12 " + std::string(one.options) + " film.mov"));
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    const double scale = GetMovieTimeScale(film.movie);
    SetMovieSelection(film.movie, static_cast<TimeValue>(one.start * scale),
                      static_cast<TimeValue>((one.end - one.start) * scale));
    ClearMovieSelection(film.movie);
    const FSSpec file = specOf("cut.mov");
    DisposeMovie(FlattenMovieData(film.movie, flattenAddMovieToDataFork, &file, 'KNPL', 0,
                                  createMovieFileDeleteCurFile));
    std::vector<double> times;
    // Asks for frames rather than packets, because what counts is when a decoded picture is seen.
    for (const std::string& time : ffprobe("cut.mov", "frame=pts_time"))
      times.push_back(std::atof(time.c_str()));
    ASSERT_EQ(times.size(), one.times.size());
    for (std::size_t i = 0; i < times.size(); ++i) EXPECT_NEAR(times[i], one.times[i], 0.002);
  }
}

// From a server that says neither what its film is called nor how long it is, and has sent its beginning
// only.
TEST_F(FilmsFromElsewhere, OpenBeforeAllOfThemHasArrived) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=72x48:rate=25 -t 3 -c:v libx264 -g 15 -movflags "
             "empty_moov+frag_keyframe film.mp4"));
  const std::string whole = read("film.mp4");
  // Finds the third fragment, so two of them, 30 pictures at 15 each, come before this place.
  const std::size_t third = whole.find("moof", whole.find("moof", whole.find("moof") + 4) + 4) - 4;
  Server server;
  // The film is sent up to there, and then nothing comes until goOn. Opening has to succeed with
  // these two fragments, although the end of the film is neither there nor announced.
  server.answer("/stream", {whole, "video/mp4", 200, "", {sendBytes(third), standStill()}, noLength});
  server.answer("/whole", {whole, "video/mp4"});
  Component importer = nullptr;
  EXPECT_EQ(GetMovieImporterForDataRef('url ', server.dataRef("/whole"), 0, &importer), noErr)
      << "by its MIME type";
  Movie movie = nullptr;
  StoppedClock clock;
  EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive | newMovieIdleImportOK, nullptr,
                                server.dataRef("/stream"), 'url '),
            noErr);
  ASSERT_TRUE(movie);
  EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(movie, 1))), 30);
  server.goOn();
  // Ends as soon as the 75 pictures are there, or after 30 looks at a server with nothing left to
  // send. A film that stops growing then fails in the comparison below rather than keeping the
  // test waiting.
  for (int looks = 0; looks < 30 && GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(movie, 1))) < 75;) {
    // Time passes only when all has been sent.
    if (server.isLeftAlone()) {
      clock.advance(1);
      ++looks;
    }
    MoviesTask(movie, 0);
  }
  expectSame(timesByUs(movie), timesByOther("film.mp4"), 0.0015);
  DisposeMovie(movie);
}

TEST_F(FilmsFromElsewhere, ShowTheirPicturesWhateverTheirWritersForgot) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // Behind the type of an atom. The head of the movie has a number less.
  constexpr std::size_t ofTrack = 44, ofMovie = 40, matrixSize = 36;
  // Writes zeros and keeps the length, so that nothing behind them moves. From the type of a tkhd
  // to its matrix there are 44 bytes, and the width and height follow the 36 of the matrix, at 80.
  const auto clear = [](std::string& film, std::size_t place, std::size_t size) {
    film.replace(place, size, size, '\0');
  };
  const struct {
    const char* name;
    std::function<void(std::string& film)> change;
    const char* options = "";
  } cases[] = {
      {"nothing", [](std::string&) {}},
      {"the track's matrix",
       [&](std::string& film) { clear(film, film.find("tkhd") + ofTrack, matrixSize); }},
      {"the movie's matrix",
       [&](std::string& film) { clear(film, film.find("mvhd") + ofMovie, matrixSize); }},
      {"the size", [&](std::string& film) { clear(film, film.find("tkhd") + ofTrack + matrixSize, 8); }},
      {"that the data is here",
       [&](std::string& film) { clear(film, film.find("url ", film.find("dref")) + 4, 4); }},
      {"where the data is", [](std::string& film) { film.replace(film.find("dinf"), 4, "free"); }},
      {"to begin with the kind of media",
       [](std::string& film) {
         const auto place = [&](const char* type) {
           return film.begin() + static_cast<std::ptrdiff_t>(film.find(type, film.find("mdia")) - 4);
         };
         // Turns two neighbours round: what begins at minf goes first, then the hdlr. The udta is
         // not moved; it marks where the minf ends. The kind of media is then told only after the
         // atom whose contents depend on it, and the file keeps its length.
         std::rotate(place("hdlr"), place("minf"), place("udta"));
       }},
      {"parts of seconds", [](std::string&) {}, "-movie_timescale 1 "},
  };
  std::string expected;
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=72x48:rate=5 -t 1 -c:v rawvideo -pix_fmt rgb24 " +
                       std::string(one.options) + "film.mov"));
    std::string bytes = read("film.mov");
    one.change(bytes);
    write("film.mov", bytes);
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    // This is the fourth picture, seen from 0.6 to 0.8 seconds. In whole numbers a scale of 1
    // would give 1 * 7 / 10 = 0 and the first picture, so the last case passes only if the movie
    // counts finer than its file.
    const PicHandle picture = GetMoviePict(film.movie, GetMovieTimeScale(film.movie) * 7 / 10);
    ASSERT_TRUE(picture);
    const std::string shown(reinterpret_cast<char*>(*picture),
                            static_cast<std::size_t>(GetHandleSize(reinterpret_cast<Handle>(picture))));
    KillPicture(picture);
    // The untouched film sets the measure for the others, so it has to stay first in the table.
    if (expected.empty()) expected = shown;
    EXPECT_TRUE(shown == expected);
  }
}

// What another program finds in the film when it has gone through a movie of ours.
TEST_F(FilmsFromElsewhere, GoBackAsTheyCame) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string both = "-f lavfi -i testsrc=size=72x48:rate=25 -f lavfi -i sine=440:b=4:r=44100 -t 2 ";
  const struct {
    const char* file;
    std::string options;
  } cases[] = {
      {"film.mov", both + "-c:v libx264 -g 15 -bf 2 -c:a aac"},
      {"film.mp4", both + "-c:v libx264 -g 15 -bf 2 -c:a aac"},
      {"mp3.mp4", both + "-c:v mjpeg -c:a libmp3lame"},
      {"wide.mp4", both + "-vf setsar=8/9 -c:v mjpeg -c:a aac"},
      {"fragments.mp4", both + "-c:v libx264 -g 15 -bf 2 -c:a aac -movflags frag_keyframe"},
      {"late.mp4", both + "-c:v libx264 -g 15 -bf 2 -r 30000/1001 -c:a aac -use_editlist 0"},
  };
  // Answers the questions of the writer: yes to 'mfrg', half a second, as 1 in a scale of 2, for
  // the two times, and flattenNotGiven for whatever else is asked.
  const auto inFragments = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
    if (property == 'mfid' || property == 'mffd') {
      *static_cast<TimeRecord*>(value) = {1, 2, nullptr};
      return noErr;
    }
    if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = true;
    return property == 'mfrg' ? OSErr{noErr} : flattenNotGiven;
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.file);
    ASSERT_TRUE(ffmpeg(one.options + ' ' + one.file));
    // Packets before the beginning serve the decoder, and a film that was written anew may hold
    // more or fewer of them, so they are left out on both sides.
    const Times expected = played(timesByOther(one.file));
    const MovieIn film(one.file);
    ASSERT_TRUE(film.movie);
    const Movie flat =
        FlattenMovieDataToDataRef(film.movie, flattenAddMovieToDataFork, refOf("flat.mov"), 'alis', 0, 0,
                                  createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
    EXPECT_EQ(GetMoviesError(), noErr);
    if (flat) DisposeMovie(flat);
    expectSame(played(timesByOther("flat.mov")), expected, 0.0015);
    // The same movie is written a second time, now in parts, and held against the same times as
    // the flat one.
    EXPECT_EQ(FlattenMovieDataWithProc(film.movie, refOf("parts.mov"), 'alis', inFragments, nullptr), noErr);
    expectSame(played(timesByOther("parts.mov")), expected, 0.0015);
  }
}

// Lists the edits of a movie, track by track, so that two states can be compared as a whole. The
// last number is the track, which shows an edit that has moved to another one. Times are in the
// units of the movie and its media, so a changed scale shows as well.
std::vector<std::array<TimeValue, 4>> editsOf(Movie movie) {
  std::vector<std::array<TimeValue, 4>> all;
  for (std::int32_t track = 1; track <= GetMovieTrackCount(movie); ++track) {
    for (std::int32_t edit = 1; edit <= GetTrackEditCount(GetMovieIndTrack(movie, track)); ++edit) {
      auto& [start, duration, media, index] = all.emplace_back();
      GetTrackEditInfo(GetMovieIndTrack(movie, track), edit, &start, &duration, &media, nullptr, nullptr);
      index = track;
    }
  }
  return all;
}

TEST_F(FilmsFromElsewhere, AreChangedInTheirOwnFiles) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // Goes the way of an editor: open the file for reading and writing, cut the first second, store
  // the movie where it came from. The result of the last step alone is returned. Movie and file
  // are closed before that, so that ffprobe can look at the file.
  const auto removeASecond = [](const char* name) {
    const FSSpec file = specOf(name);
    std::int16_t fork = 0, id = 0;
    Movie movie = nullptr;
    EXPECT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
    EXPECT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr), noErr);
    EXPECT_EQ(DeleteMovieSegment(movie, 0, GetMovieTimeScale(movie)), noErr);
    const OSErr error = UpdateMovieResource(movie, fork, id, nullptr);
    DisposeMovie(movie);
    CloseMovieFile(fork);
    return error;
  };
  const std::string pictures = "-f lavfi -i testsrc=size=72x48:rate=25 -t 3 -g 5 -c:v mjpeg ";
  for (const char* options : {"film.mov", "film.mp4", "-movflags frag_keyframe film.mp4"}) {
    ASSERT_TRUE(ffmpeg(pictures + options));
    const char* const name = std::strstr(options, "film");
    EXPECT_EQ(removeASecond(name), noErr) << options;
    // Of 3 seconds 2 are left, also for a program that has nothing but the file to go by.
    EXPECT_EQ(ffprobe(name, "format=duration"), std::vector<std::string>{"2.000000"}) << options;
  }
  // All of its pictures are shown later than they are decoded, and one track plays nothing any more.
  ASSERT_TRUE(ffmpeg(
      "-f lavfi -i testsrc=size=72x48:rate=25 -f lavfi -i sine=440:r=44100 -t 3 -c:v libx264 -g 10 -bf "
      "2 -c:a aac film.mov"));
  const FSSpec file = specOf("film.mov");
  std::int16_t fork = 0, id = 0;
  Movie movie = nullptr;
  ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
  ASSERT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr), noErr);
  const TimeScale scale = GetMovieTimeScale(movie);
  // Puts the last second of the movie into itself at half a second. The pictures then play 0 to
  // 0.5, 2 to 3 and 0.5 to 3, which are 3 edits. The sound has none once its track is emptied
  // below.
  EXPECT_EQ(InsertMovieSegment(movie, movie, 2 * scale, scale, scale / 2), noErr);
  EXPECT_EQ(DeleteTrackSegment(GetMovieIndTrack(movie, 2), 0, INT32_MAX), noErr);
  const auto edits = editsOf(movie);
  EXPECT_EQ(edits.size(), 3u);
  EXPECT_EQ(UpdateMovieResource(movie, fork, id, nullptr), noErr);
  DisposeMovie(movie);
  CloseMovieFile(fork);
  EXPECT_EQ(editsOf(MovieIn("film.mov").movie), edits);

  ASSERT_TRUE(ffmpeg("-f lavfi -i sine -t 2 sound.wav"));
  const std::string sound = read("sound.wav");
  // Such a file has no movie in it that could be replaced, so the update has to fail without
  // changing a byte.
  EXPECT_EQ(removeASecond("sound.wav"), resNotFound);
  EXPECT_TRUE(read("sound.wav") == sound);
}

// The last picture stays until the sound ends, also after the film was saved. It is not the one that is decoded last.
TEST_F(FilmsFromElsewhere, EndWithAPictureWhenTheyWereSaved) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(ffmpeg(
      "-f lavfi -t 1 -i testsrc=size=72x48:rate=10 -f lavfi -t 2 -i sine=440:r=44100 -c:v libx264 -bf 2 "
      "-c:a aac film.mp4"));
  const FSSpec file = specOf("film.mp4");
  std::int16_t fork = 0, id = 0;
  Movie movie = nullptr;
  ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
  ASSERT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr), noErr);
  const auto edits = editsOf(movie);
  // Nothing is edited here, so a list that differs afterwards comes from saving and reading back.
  // The pictures end after 1 second and the sound after 2.
  EXPECT_EQ(UpdateMovieResource(movie, fork, id, nullptr), noErr);
  DisposeMovie(movie);
  CloseMovieFile(fork);
  EXPECT_EQ(editsOf(MovieIn("film.mp4").movie), edits);
}

// Pictures of another kind have a track of their own, which ends before the sound does, and more sound leaves
// the pictures as they are.
TEST_F(FilmsFromElsewhere, KeepClipsAsLongAsTheyAre) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string pictures = "-f lavfi -i testsrc=size=72x48:rate=25 ", sound = "-f lavfi -i sine=r=44100 ";
  const struct {
    std::string clip;
    TimeValue time;
    // The clip of pictures splits the film's own pictures and sound and leaves a gap in both: 3
    // edits each, and 2 for the new track, a gap and the clip, which makes 8. The clip of sound
    // goes on in the track that is there, so pictures and sound have one edit each.
    std::size_t edits;
  } cases[] = {{pictures + "-c:v png", 400, 8}, {sound + "-c:a pcm_s16le", 800, 2}};
  for (const auto& [options, time, count] : cases) {
    SCOPED_TRACE(options);
    ASSERT_TRUE(ffmpeg(pictures + sound + "-t 0.8 -c:v mjpeg -c:a pcm_s16le film.mov"));
    ASSERT_TRUE(ffmpeg(options + " -t 0.2 clip.mov"));
    const FSSpec file = specOf("film.mov");
    std::int16_t fork = 0, id = 0;
    Movie movie = nullptr;
    ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
    ASSERT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr), noErr);
    const MovieIn clip("clip.mov");
    EXPECT_EQ(InsertMovieSegment(clip.movie, movie, 0, GetMovieDuration(clip.movie), time), noErr);
    const auto edits = editsOf(movie);
    EXPECT_EQ(edits.size(), count);
    EXPECT_EQ(UpdateMovieResource(movie, fork, id, nullptr), noErr);
    DisposeMovie(movie);
    CloseMovieFile(fork);
    EXPECT_EQ(editsOf(MovieIn("film.mov").movie), edits);
  }
}

// A film and a clip of another kind of file, neither of which names its language, go on in the same tracks:
// other programs play only the first ones.
TEST_F(FilmsFromElsewhere, GoOnWithClipsOfOtherFiles) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string both =
      "-f lavfi -i testsrc=size=72x48:rate=25 -f lavfi -i sine=r=44100 -t 1 -c:v mjpeg -c:a aac ";
  ASSERT_TRUE(ffmpeg(both + "film.mp4"));
  ASSERT_TRUE(ffmpeg(both + "clip.mov"));
  const MovieIn film("film.mp4"), clip("clip.mov");
  ASSERT_EQ(InsertMovieSegment(clip.movie, film.movie, 0, GetMovieDuration(clip.movie),
                               GetMovieDuration(film.movie)),
            noErr);
  // A clip that found no tracks to match would have brought its own two, and there would be 4.
  EXPECT_EQ(GetMovieTrackCount(film.movie), 2);
}

// Its recorder would write over what was saved, and nothing of the film could be read any more.
TEST_F(FilmsFromElsewhere, AreNotSavedWhileTheyAreRecorded) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=72x48:rate=25 -t 1 -c:v mjpeg -movflags frag_keyframe film.mp4"));
  const std::string whole = read("film.mp4");
  const std::size_t lastFragment = whole.rfind("moof") - 4;
  write("film.mp4", whole.substr(0, lastFragment));
  const FSSpec file = specOf("film.mp4");
  std::int16_t fork = 0, id = 0;
  Movie movie = nullptr;
  ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
  ASSERT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr), noErr);
  // Adds the last fragment while the movie is open, as a recorder does. The stream is a temporary
  // object, so it has written and closed the file at the end of this statement, before the library
  // looks.
  std::ofstream(pathOf("film.mp4"), std::ios::binary | std::ios::app) << whole.substr(lastFragment);
  EXPECT_EQ(UpdateMovieResource(movie, fork, id, nullptr), permErr);
  // A new file in the place of the old one would destroy the recording just as well, so this way
  // is refused too.
  EXPECT_FALSE(
      FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile));
  EXPECT_EQ(GetMoviesError(), permErr);
  EXPECT_TRUE(read("film.mp4") == whole);
  DisposeMovie(movie);
  CloseMovieFile(fork);
}

TEST_F(FilmsFromElsewhere, KeepTheirColoursAndSounds) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=72x48:rate=5 -f lavfi -i sine=440:r=44100 -t 1 "
             "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le film.mov"));
  const MovieIn film("film.mov");
  ASSERT_TRUE(film.movie);
  for (const char* output : {"out.mov", "out.wav"}) {
    const bool isSound = std::string_view(output) == "out.wav";
    EXPECT_EQ(ConvertMovieToDataRef(film.movie, nullptr, refOf(output), 'alis', isSound ? 'WAVE' : 'MooV', 0,
                                    conversionReplacesFile, nullptr),
              noErr);
    const std::string what = isSound ? " -map 0:a -f s16le " : " -map 0:v -pix_fmt rgb24 -f rawvideo ";
    ASSERT_TRUE(ffmpeg("-i film.mov" + what + "before.raw"));
    ASSERT_TRUE(ffmpeg("-i " + std::string(output) + what + "after.raw"));
    // Guards against two empty files that agree. Five pictures of 72 * 48 * 3 bytes are 51840, and
    // a second of sound is 88200.
    EXPECT_GT(read("before.raw").size(), 50'000u);
    EXPECT_TRUE(read("after.raw") == read("before.raw")) << output;
  }
}

// Clips of them, too.
TEST_F(FilmsFromElsewhere, KeepTheFontOfTheirTimeCode) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=72x48:rate=25 -t 1 -c:v mjpeg -timecode 01:00:00:00 film.mov"));
  const MovieIn film("film.mov");
  SetMovieSelection(film.movie, 0, GetMovieDuration(film.movie) / 2);
  const Movie clip = CopyMovieSelection(film.movie);
  const FSSpec file = specOf("out.mov");
  DisposeMovie(FlattenMovieData(clip, flattenAddMovieToDataFork, &file, 'test', 0, 0));
  EXPECT_EQ(GetMoviesError(), noErr);
  DisposeMovie(clip);
  const std::string before = read("film.mov");
  const std::size_t type = before.find("tcmi");
  ASSERT_NE(type, before.npos);
  // The atom begins with its size, of which the last byte is enough as long as it is below 256.
  // The cast matters: in a signed char a size above 127 would be negative.
  const std::string atom = before.substr(type - 4, static_cast<std::uint8_t>(before[type - 1]));
  EXPECT_NE(read("out.mov").find(atom), std::string::npos);
}

// Broadcasts that were copied, fragments whose pictures change places, and tracks that join late.
TEST_F(FilmsFromElsewhere, ShowTheirFirstPictureFromTheBeginning) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // The sound is the first input and the pictures are the second, to which the offset applies.
  // With this order of maps the picture track is the second one in the film, so it is looked for
  // by its kind below.
  const std::string inputs = "-f lavfi -i sine=440:r=44100 -itsoffset ",
                    pictures = " -f lavfi -i testsrc=size=64x48:rate=25 -t 2 -map 0 -map 1 ";
  const struct {
    const char *late, *options, *name;
  } cases[] = {{"0.023", "-c:v mjpeg -c:a aac", "film.mov"},
               {"0.5", "-c:v libx264 -bf 2", "film.mp4"},
               {"0", "-c:v libx264 -bf 2 -movflags empty_moov+frag_keyframe", "film.mp4"},
               {"0.3", "-c:v mjpeg -movflags empty_moov+frag_keyframe", "film.mp4"},
               {"0.3", "-c:v mjpeg -movflags delay_moov+frag_keyframe", "film.mp4"}};
  for (const auto& [late, options, name] : cases) {
    SCOPED_TRACE(std::string(options) + ", " + late);
    ASSERT_TRUE(ffmpeg(inputs + late + pictures + options + ' ' + name));
    const MovieIn film(name);
    ASSERT_TRUE(film.movie);
    expectSame(timesByUs(film.movie), timesByOther(name), 0.0015);
    const Track track = GetMovieIndTrackType(film.movie, 1, 'vide', matchesMediaType);
    // A track that plays nothing at this time gives a negative media time, so this finds a gap at
    // the very beginning, which gapsIn leaves out.
    EXPECT_GE(TrackTimeToMediaTime(0, track), 0) << "something is seen at once";
    EXPECT_EQ(gapsIn(film.movie), 0);
  }
}

// Behind the first one come pictures that are shown before it, and need some that were cut off.
TEST_F(FilmsFromElsewhere, ShowWhatIsWholeWhereTheyWereCut) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // A key picture every 28 at 25 a second puts one at 1.12 seconds, which is where the copies
  // begin. Open groups let pictures behind it refer to the group before, which the copy does not
  // have.
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=64x48:rate=25 -f lavfi -i sine=440:r=44100 -t 4 -c:v libx264 -bf 3 -g "
             "28 -x264-params open-gop=1:b-adapt=0 whole.mp4"));
  for (const char* options : {"-ss 1.12 -i whole.mp4", "-ss 1.12 -i whole.mp4 -movflags frag_keyframe",
                              "-ss 1.12 -i whole.mp4 -movflags frag_keyframe+empty_moov",
                              "-ss 1.12 -i whole.mp4 -use_editlist 0"}) {
    SCOPED_TRACE(options);
    ASSERT_TRUE(ffmpeg(options + std::string(" -c copy film.mp4")));
    std::vector<double> expected;
    // Frames are what ffprobe could decode, so pictures that lack others they need are not
    // expected of us either.
    for (const std::string& time : ffprobe("film.mp4", "frame=pts_time", "-select_streams v"))
      if (!time.empty()) expected.push_back(std::atof(time.c_str()));
    const MovieIn film("film.mp4");
    ASSERT_TRUE(film.movie);
    EXPECT_EQ(gapsIn(film.movie), 0);
    const std::vector<double> shown = played(timesByUs(film.movie))[0].times;
    ASSERT_EQ(shown.size(), expected.size());
    EXPECT_NEAR(shown[0], 0, 0.0015);
    // Begins at 1, since the first picture has its place at the beginning and was checked above.
    for (std::size_t i = 1; i < shown.size(); ++i) ASSERT_NEAR(shown[i], expected[i], 0.0015) << i;
  }
}

// In seconds, as the film's own header has it.
static double statedLength(const std::string& film) {
  Big<std::uint32_t> scaleAndDuration[2];
  // From the start of the type there are 4 bytes for itself, 4 for version and flags and two times
  // of 4, so scale and duration follow at 16. This holds for a header with times of 32 bits. The
  // numbers are copied out because they may lie at any address.
  std::memcpy(scaleAndDuration, film.data() + film.find("mvhd") + 16, sizeof scaleAndDuration);
  return static_cast<double>(scaleAndDuration[1]) / scaleAndDuration[0];
}

// Whoever cuts a clip out of a film gets subtitles or chapters that last longer than its pictures and sound.
TEST_F(FilmsFromElsewhere, ShowTheirLastPictureUntilTheyEnd) {
  if (!hasFFmpeg()) GTEST_SKIP();
  write("text.srt", "1\n00:00:00,500 --> 00:00:04,000\nOne\n\n");
  write("chapter.txt", ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1\nSTART=0\nEND=4\ntitle=One\n");
  const std::string plain = " -c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le ",
                    subtitles = "-i text.srt -map 0 -map 1 -map 2 -c:s mov_text",
                    chapters = "-i chapter.txt -map 0 -map 1 -map_chapters 2";
  // The pictures last for the first number of seconds, the sound for 2, and a subtitle or chapter
  // until 4. The track of the pictures has to reach the last of these ends. Where seconds is 0,
  // the length in the film's own header is the measure.
  const struct {
    const char* pictures;
    std::string options;
    const char* name;
    double seconds;
  } cases[] = {
      {"1.8", "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le", "film.mov", 2},
      {"1.8", "-c:v libx264 -bf 3", "film.mp4", 2},
      {"1.2", "-c:v libx264 -bf 3", "film.mp4", 2},
      {"1.9", "-vf \"select='not(mod(n,3))+not(mod(n,5))'\" -fps_mode vfr -c:v libx264 -bf 3", "film.mp4", 2},
      {"1.8", "-vf \"select='not(mod(n,3))+not(mod(n,5))'\" -fps_mode vfr -c:v libx264 -bf 3", "film.mp4", 2},
      // The last ones follow more slowly, as in the dark. Makers differ in how long the very last one stays.
      {"4",
       "-vf \"settb=1/600,setpts='12*N+if(gt(N,97),12*(N-97))'\" -fps_mode passthrough -enc_time_base 1:600 "
       "-c:v libx264 -bf 3",
       "film.mp4", 0},
      {"0.04", "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le", "film.mov", 2},
      {"1.96", "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le -movflags frag_keyframe+empty_moov", "film.mov",
       2},
      {"1.8", "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le -movflags frag_keyframe", "film.mov", 2},
      // Its writer lets the sound begin when the first picture does, which was moved.
      {"1.8", "-c:v libx264 -bf 3 -g 20 -movflags frag_keyframe+empty_moov", "film.mp4", 2.08},
      {"1.8", subtitles + plain, "film.mov", 4},
      {"2", subtitles + " -c:v libx264 -bf 3", "film.mp4", 4},
      {"2", subtitles + plain + "-movflags frag_keyframe", "film.mov", 4},
      {"2", subtitles + plain + "-movflags frag_keyframe+empty_moov", "film.mov", 4},
      {"2", chapters + plain, "film.mov", 4}};
  for (const auto& [pictures, options, name, seconds] : cases) {
    SCOPED_TRACE(options + ", " + pictures);
    ASSERT_TRUE(ffmpeg("-f lavfi -i color=red:size=64x48:rate=25:duration=" + std::string(pictures) +
                       " -f lavfi -i sine=440:r=44100:duration=2 " + options + ' ' + name));
    const MovieIn film(name);
    ASSERT_TRUE(film.movie);
    const Track track = GetMovieIndTrack(film.movie, 1);
    const TimeScale scale = GetMovieTimeScale(film.movie);
    EXPECT_NEAR(static_cast<double>(GetTrackDuration(track)) / scale,
                seconds > 0 ? seconds : statedLength(read(name)), 0.002);
    // All that is played is there, also in a copy.
    const Movie copy = NewMovie(0);
    // With the scale of the film the copy needs no rounding of times, so its last edit can be held
    // to the same rule.
    SetMovieTimeScale(copy, scale);
    EXPECT_EQ(InsertMovieSegment(film.movie, copy, 0, GetMovieDuration(film.movie), 0), noErr);
    for (const Track each : {track, GetMovieIndTrack(copy, 1)}) {
      TimeValue mediaStart = 0, mediaLength = 0;
      GetTrackEditInfo(each, GetTrackEditCount(each), nullptr, nullptr, &mediaStart, &mediaLength, nullptr);
      // The last picture has to be kept with media that exists: an edit that goes beyond the end
      // of its media would have nothing to play there.
      EXPECT_LE(mediaStart + mediaLength, GetMediaDisplayEndTime(GetTrackMedia(each)));
    }
    DisposeMovie(copy);
    // The films with this name have plain pictures, which can be drawn here; the others would need
    // a decoder.
    if (std::string_view(name) != "film.mov") continue;
    const Rect bounds{0, 0, 48, 64};
    GWorldPtr world = nullptr;
    ASSERT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
    SetMovieGWorld(film.movie, world, nullptr);
    SetMovieActive(film.movie, true);
    // One unit before the end, where the last picture must still be seen. Red can come from
    // nothing else, as the film has no other colour.
    SetMovieTimeValue(film.movie, GetMovieDuration(film.movie) - 1);
    MoviesTask(film.movie, 0);
    RGBColor color{};
    GetPixel(*GetPortPixMap(world), 30, 20, &color);
    EXPECT_GT(color.red, 0xF000);
    EXPECT_LT(color.green, 0x1000);
    SetMovieGWorld(film.movie, nullptr, nullptr);
    DisposeGWorld(world);
  }
}

// Nobody here can read such sound. A file of zeros would look like a success, and the film might be deleted.
TEST_F(FilmsFromElsewhere, AreNotExportedAsSilence) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=64x48 -f lavfi -i sine -t 1 -c:v libx264 -c:a aac film.mp4"));
  const MovieIn film("film.mp4");
  ASSERT_TRUE(film.movie);
  constexpr OSErr noCodec = -8961;
  EXPECT_EQ(ConvertMovieToDataRef(film.movie, nullptr, refOf("film.wav"), 'alis', 'WAVE', 0,
                                  conversionReplacesFile, nullptr),
            noCodec);
  EXPECT_FALSE(std::filesystem::exists(pathOf("film.wav")));
  MovieAudioExtraction extraction = nullptr;
  EXPECT_EQ(MovieAudioExtractionBegin(film.movie, 0, &extraction), noErr);
  AudioStreamBasicDescription format{};
  // Beginning an extraction is no error, and neither is asking for its format. A count of 0
  // channels is how a caller learns that nothing can be had.
  EXPECT_EQ(MovieAudioExtractionGetProperty(extraction, 'xaud', 'asbd', sizeof format, &format, nullptr),
            noErr);
  EXPECT_EQ(format.channelsPerFrame, 0u) << "there is nothing to extract";
  MovieAudioExtractionEnd(extraction);
  // Its pictures need a decoder too, and the movie is not active.
  EXPECT_FALSE(GetMoviePict(film.movie, 0));
  EXPECT_NE(GetMoviesError(), noErr);
}

TEST_F(FilmsFromElsewhere, AreHeardWithoutTheSoundsThatAreMissing) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const Movie both = NewMovie(0);
  for (const char* name : {"one.mov", "two.mov"}) {
    ASSERT_TRUE(ffmpeg("-f lavfi -i sine=440:r=44100 -t 1 -c:a pcm_s16le " + std::string(name)));
    const MovieIn source(name);
    SetMovieSelection(source.movie, 0, GetMovieDuration(source.movie));
    // Puts the sound beside what is there, not behind it, as a track of its own. The selection is
    // then set back to an empty one at 0, so that the second sound begins at 0 too.
    AddMovieSelection(both, source.movie);
    SetMovieSelection(both, 0, 0);
  }
  const FSSpec file = specOf("both.mov");
  std::int16_t fork = 0, id = movieInDataForkResID;
  ASSERT_EQ(CreateMovieFile(&file, 'test', 0, createMovieFileDontCreateResFile, &fork, nullptr), noErr);
  EXPECT_EQ(AddMovieResource(both, fork, &id, nullptr), noErr);
  CloseMovieFile(fork);
  DisposeMovie(both);
  // The movie only refers to the two files, so from here on the data of one of its tracks is
  // missing.
  std::filesystem::remove(pathOf("two.mov"));
  const MovieIn film("both.mov");
  ASSERT_TRUE(film.movie);
  ASSERT_EQ(GetMovieTrackCount(film.movie), 2);
  // The movie with a missing track has to give the same bytes as the first sound alone: what is
  // missing neither stops the export nor makes the rest quieter.
  for (const char* name : {"one.mov", "both.mov"}) {
    const MovieIn source(name);
    EXPECT_EQ(ConvertMovieToDataRef(source.movie, nullptr, refOf("out.wav"), 'alis', 'WAVE', 0,
                                    conversionReplacesFile, nullptr),
              noErr);
    ASSERT_TRUE(ffmpeg("-i out.wav -f s16le " + std::string(name) + ".raw"));
  }
  // A second of this sound is 88200 bytes. Without this check two empty files would pass.
  EXPECT_GT(read("one.mov.raw").size(), 80'000u);
  EXPECT_TRUE(read("both.mov.raw") == read("one.mov.raw"));
}

TEST_F(FilmsFromElsewhere, ConvertToMovies) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const char* name : {"film.mov", "film.mp4", "film.m4v", "film.m4a", "film.3gp"}) {
    const bool hasPictures = std::string_view(name) != "film.m4a";
    ASSERT_TRUE(
        ffmpeg("-f lavfi -i sine=440:r=44100 " +
               std::string(hasPictures ? "-f lavfi -i testsrc=size=176x144:rate=10 -c:v libx264 " : "") +
               "-t 1 -c:a aac " + name));
    bool isMovie = false;
    const FSSpec input = specOf(name), output = specOf("converted.mov");
    EXPECT_EQ(CanKinemoOpenFile(&input, 0, 0, nullptr, &isMovie, nullptr, canOpenWithoutReading), noErr);
    EXPECT_TRUE(isMovie) << name;
    EXPECT_EQ(ConvertFileToMovieFile(&input, &output, 0, 0, nullptr, conversionReplacesFile, nullptr, nullptr,
                                     nullptr),
              noErr)
        << name;
    const MovieIn converted("converted.mov");
    ASSERT_TRUE(converted.movie) << name;
    EXPECT_EQ(GetMovieTrackCount(converted.movie), hasPictures ? 2 : 1) << name;
    ConvertDataRefToMovieDataRef(refOf(name), 'alis', refOf("converted.mov"), 'alis', 0,
                                 conversionReplacesFile, nullptr, nullptr, nullptr);
    EXPECT_EQ(GetMoviesError(), noErr) << name;
  }
}

// What a decoder gets that somebody installs.
TEST_F(FilmsFromElsewhere, DescribeTheirSound) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const struct {
    const char *file, *options;
    OSType format;
    // A packet of AAC has 1024 samples, one of MP3 1152, or 576 at the lower rates, and a packet
    // of plain sound is a single one. 0 is expected where the description leaves the number open.
    // The rates of 96000 and 192000 do not fit into the 16 bits that the old form of a description
    // has for whole samples a second, so they have to be found elsewhere.
    std::uint32_t channels, framesPerPacket;
    bool hasSettings, hasLayout;
    double rate = 44100;
  } cases[] = {
      {"mono.mp4", "-ac 1 -c:a aac", 'aac ', 1, 1024, true, false},
      {"mp3.mp4", "-ac 2 -c:a libmp3lame", '.mp3', 2, 1152, false, false},
      {"low.mp4", "-ac 2 -ar 16000 -c:a libmp3lame", '.mp3', 2, 576, false, false, 16000},
      {"six.mov", "-af aformat=channel_layouts=5.1 -c:a pcm_s16le", 'lpcm', 6, 1, false, true},
      {"six.mp4", "-af aformat=channel_layouts=5.1 -c:a ac3", 'ac-3', 6, 0, true, false},
      {"dialogue.mp4", "-af aformat=channel_layouts=5.1 -c:a eac3", 'ec-3', 6, 0, true, false},
      {"fine.mp4", "-ac 2 -ar 96000 -c:a alac", 'alac', 2, 0, true, false, 96000},
      {"parts.mp4", "-ac 2 -ar 192000 -c:a alac -movflags empty_moov", 'alac', 2, 0, true, false, 192000},
  };
  for (const auto& one : cases) {
    ASSERT_TRUE(ffmpeg(std::string("-f lavfi -i sine=440:r=44100 -t 1 ") + one.options + ' ' + one.file));
    const MovieIn film(one.file);
    ASSERT_TRUE(film.movie) << one.file;
    const OwnedHandle handle(NewHandle(0));
    GetMediaSampleDescription(GetTrackMedia(GetMovieIndTrack(film.movie, 1)), 1,
                              reinterpret_cast<SampleDescriptionHandle>(Handle{handle}));
    const auto description = reinterpret_cast<SoundDescriptionHandle>(Handle{handle});
    AudioStreamBasicDescription format{};
    EXPECT_EQ(KMSoundDescriptionGetProperty(description, 'sdes', 'asbd', sizeof format, &format, nullptr),
              noErr);
    EXPECT_EQ(format.format, one.format) << one.file;
    EXPECT_EQ(format.sampleRate, one.rate) << one.file;
    EXPECT_EQ(format.channelsPerFrame, one.channels) << one.file;
    EXPECT_EQ(format.framesPerPacket, one.framesPerPacket) << one.file;
    const auto has = [&](OSType property) {
      std::uint32_t size = 0;
      // A property of no size counts as missing, so both a success and some bytes are needed.
      return KMSoundDescriptionGetPropertyInfo(description, 'sdes', property, nullptr, &size, nullptr) ==
                 noErr &&
             size > 0;
    };
    EXPECT_EQ(has('kuki'), one.hasSettings) << one.file;
    EXPECT_EQ(has('clay'), one.hasLayout) << one.file;
  }
}

// Sound that takes a byte or less for each sample, also once it is stored here.
TEST_F(FilmsFromElsewhere, AreHeardAsTheirPackedSamplesSay) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const struct {
    const char *file, *codec;
  } cases[] = {
      {"mu.wav", "pcm_mulaw"}, {"a.wav", "pcm_alaw"}, {"ima.wav", "adpcm_ima_wav"}, {"mu.mov", "pcm_mulaw"}};
  // One second out of 1.1, so that the end of the last packet, which may be filled up, is not
  // compared.
  constexpr std::uint32_t frames = 22050;
  for (const auto& one : cases) {
    SCOPED_TRACE(one.file);
    // The two channels differ and the first one rises in pitch, so swapped channels or a shift by
    // a few samples would show.
    ASSERT_TRUE(ffmpeg(std::string("-f lavfi -i aevalsrc='sin(2000*t*t)|sin(900*t)':s=22050 -t 1.1 -c:a ") +
                       one.codec + ' ' + one.file));
    const FSSpec stored = specOf("stored.mov");
    {
      const MovieIn film(one.file);
      ASSERT_TRUE(film.movie);
      DisposeMovie(FlattenMovieData(film.movie, flattenAddMovieToDataFork, &stored, 'test', 0,
                                    createMovieFileDeleteCurFile));
    }
    for (const char* const file : {one.file, "stored.mov"}) {
      // Keeps the first channel alone, as numbers of 16 bits with the high byte first, which is
      // how they are read below.
      ASSERT_TRUE(
          ffmpeg(std::string("-i ") + file + " -af 'pan=mono|c0=c0' -f s16be -c:a pcm_s16be expected"));
      const std::string expected = read("expected");
      ASSERT_GE(expected.size(), 2 * frames);
      const MovieIn film(file);
      ASSERT_TRUE(film.movie);
      const std::vector<float> sound = extractSound(film.movie, 0, frames);
      for (std::size_t i = 0; i < frames; ++i) {
        Big<std::int16_t> sample;
        std::memcpy(&sample, expected.data() + 2 * i, sizeof sample);
        // Equality may be asked for without a tolerance: a number of 16 bits divided by 32768 fits
        // into a float exactly, and so does the product here.
        ASSERT_EQ(sound[i] * 32768, +sample) << file << ' ' << i;
      }
    }
  }
}

TEST_F(FilmsFromElsewhere, AreHeardFromTheRightLoudspeakers) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // Bits 0, 1 and 2 are left, right and centre, and 0x100 is the one in the middle behind: 1 + 2 +
  // 4 + 256 = 0x107.
  constexpr std::uint32_t leftRightCentreBehind = 0x107;
  const struct {
    const char *file, *options;
    AudioChannelLayout layout;
  } cases[] = {
      // Only the settings of the decoder say that these are no four corners.
      {"four.mp4",
       "-af aformat=channel_layouts=4.0 -c:a aac",
       {audioLayoutByBitmap, leftRightCentreBehind, 0}},
      // Its film says that it is for the loudspeaker in the centre.
      {"mono.mov", "-ac 1 -c:a pcm_mulaw", {audioLayoutMono, 0, 0}},
  };
  for (const auto& one : cases) {
    ASSERT_TRUE(ffmpeg(std::string("-f lavfi -i sine=440:r=44100 -t 1 ") + one.options + ' ' + one.file));
    const MovieIn film(one.file);
    ASSERT_TRUE(film.movie) << one.file;
    AudioChannelLayout layout{};
    EXPECT_EQ(
        KMGetTrackProperty(GetMovieIndTrack(film.movie, 1), 'audi', 'tlay', sizeof layout, &layout, nullptr),
        noErr);
    EXPECT_EQ(layout.tag, one.layout.tag) << one.file;
    EXPECT_EQ(layout.bitmap, one.layout.bitmap) << one.file;
  }
}

// Pixels that are indices, in a film that brings no colours for them.
TEST_F(FilmsFromElsewhere, HaveTheUsualColoursWhereTheyNameNone) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int side = 16;
  for (const char depth : {4, 8}) {
    ASSERT_TRUE(ffmpeg(
        "-f lavfi -i color=gray:size=16x16 -frames:v 1 -c:v rawvideo -pix_fmt gray -movflags faststart "
        "film.mov"));
    std::string film = read("film.mov");
    constexpr std::size_t depthPlace = 79;  // behind the format
    // The depth is a number of 16 bits that starts 78 bytes behind the beginning of the format, so
    // its low byte is at 79 and is enough for 4 or 8. It turns the gray values into indices, while
    // width and height stay.
    film[film.find("raw ", film.find("stsd")) + depthPlace] = depth;
    // The bytes run from 0x00, 0x11 up to 0xFF and begin again. At 4 bits a byte is two pixels
    // with the same index, so 0 to 15 all occur. At 8 bits it is one pixel, with the indices 0, 17
    // and so on to 255.
    for (std::size_t i = 0, start = film.find("mdat") + 4; i < side * side; ++i)
      film[start + i] = static_cast<char>(i % 16 * 0x11);
    write("film.mov", film);
    ASSERT_TRUE(ffmpeg("-i film.mov -pix_fmt rgb24 -f rawvideo expected"));
    const std::string expected = read("expected");
    ASSERT_EQ(expected.size(), std::size_t{3 * side * side});

    const MovieIn opened("film.mov");
    ASSERT_TRUE(opened.movie);
    const Rect bounds{0, 0, side, side};
    GWorldPtr world = nullptr;
    ASSERT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
    SetMovieGWorld(opened.movie, world, nullptr);
    SetMovieActive(opened.movie, true);
    MoviesTask(opened.movie, 0);
    std::string shown;
    for (std::int16_t v = 0; v < side; ++v) {
      for (std::int16_t h = 0; h < side; ++h) {
        RGBColor color{};
        GetPixel(*GetPortPixMap(world), h, v, &color);
        // Colours have 16 bits for each part here and 8 in the expected bytes, so the upper half
        // is kept, in the order red, green, blue.
        for (const std::uint16_t part : {color.red, color.green, color.blue})
          shown += static_cast<char>(part >> 8);
      }
    }
    EXPECT_TRUE(shown == expected) << int{depth};
    SetMovieGWorld(opened.movie, nullptr, nullptr);
    DisposeGWorld(world);
  }
}

TEST_F(FilmsFromElsewhere, MayBeOnePicture) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i color=red:size=40x30 -frames:v 1 -pix_fmt rgb24 -compression_algo raw slide.tiff"));
  bool isMovie = false;
  EXPECT_EQ(
      CanKinemoOpenDataRef(refOf("slide.tiff"), 'alis', nullptr, &isMovie, nullptr, canOpenImageAsMovie),
      noErr);
  EXPECT_TRUE(isMovie);
  const FSSpec input = specOf("slide.tiff"), output = specOf("slide.mov");
  EXPECT_EQ(ConvertFileToMovieFile(&input, &output, 0, 0, nullptr, conversionReplacesFile, nullptr, nullptr,
                                   nullptr),
            noErr);
  // The picture itself and the movie made from it have to behave alike.
  for (const char* name : {"slide.tiff", "slide.mov"}) {
    const MovieIn film(name);
    ASSERT_TRUE(film.movie) << name;
    Rect box;
    GetMovieBox(film.movie, &box);
    EXPECT_EQ(box, (Rect{0, 0, 30, 40})) << name;
    // A single picture has no length of its own, so it is shown for one second.
    EXPECT_EQ(GetMovieDuration(film.movie), GetMovieTimeScale(film.movie)) << name;
    GWorldPtr world = nullptr;
    ASSERT_EQ(NewGWorld(&world, 32, &box, nullptr, nullptr, 0), noErr);
    SetMovieGWorld(film.movie, world, nullptr);
    SetMovieActive(film.movie, true);
    UpdateMovie(film.movie);
    MoviesTask(film.movie, 0);
    RGBColor color{};
    GetPixel(*GetPortPixMap(world), 20, 15, &color);
    EXPECT_GT(color.red, 0xF000) << name;
    EXPECT_LT(color.green, 0x1000) << name;
    SetMovieGWorld(film.movie, nullptr, nullptr);
    DisposeGWorld(world);
  }
}
