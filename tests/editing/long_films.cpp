// Films that are cut, joined and saved, and whose media may count so finely that 32 bits do not reach to its
// end. A plain list says which picture comes when, a number for each second.
#include <filesystem>

#include "editing/editing.h"
#include "foundation/aliases.h"
#include "host/aliases.h"
#include "host/grevel/port_state.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/host_folder.h"

namespace {

using Seconds = std::vector<int>;

// 21 pictures of 20 seconds make 420 seconds. At ten million units per second that is
// 4,200,000,000, more than a signed 32 bit number holds.
constexpr int pictures = 21, each = 20;  // seven minutes

Seconds part(const Seconds& all, int from, int to) { return {all.begin() + from, all.begin() + to}; }
Seconds operator+(Seconds first, const Seconds& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

// A film whose pictures have one pixel, which is as red as their number.
class LongFilm {
 public:
  // The media finds its data through a handle that contains the handle data_, so data_ is a
  // member, while the small outer handle goes at the end of the constructor. Pictures are numbered
  // from 0 to 20 or from 100 to 120, which fits into one byte of a pixel.
  LongFilm(TimeScale scale, int first) {
    SetMovieTimeScale(film_, 600);
    track_ = NewMovieTrack(film_, 1 << 16, 1 << 16, 0);
    const OwnedHandle reference(QRMemNewHandle(sizeof data_));
    std::memcpy(*Handle{reference}, &data_, sizeof data_);
    media_ = NewTrackMedia(track_, 'vide', scale, reference, 'hndl');
    for (int i = 0; i < pictures; ++i) record(first + i, each);
  }
  ~LongFilm() { QRMemDisposeHandle(data_); }
  operator Movie() const { return film_; }

 private:
  // As programs do that record, piece by piece.
  void record(int number, int seconds) {
    const DescribedImage description;
    const char pixel[] = {0, static_cast<char>(number), 0, 0};
    // Calculated in 64 bits, like the time at which the sample begins in its media: at the finest
    // scale picture 11 begins at 2,200,000,000, past the limit of 2,147,483,647.
    const TimeValue64 duration = TimeValue64{seconds} * GetMediaTimeScale(media_);
    TimeValue64 time = 0;
    ASSERT_EQ(BeginMediaEdits(media_), noErr);
    ASSERT_EQ(AddMediaSample2(media_, pixel, sizeof pixel, duration, 0, description, 1, 0, &time), noErr);
    ASSERT_EQ(EndMediaEdits(media_), noErr);
    // -1 puts the piece behind what the track has already.
    ASSERT_EQ(InsertMediaIntoTrack_priv(track_, -1, time, duration, 0x10000), noErr);
  }

  PictureMovie film_;
  Handle data_ = QRMemNewHandle(0);
  Track track_;
  Media media_;
};

Seconds secondsOf(int first) {
  Seconds all;
  for (int i = 0; i < pictures * each; ++i) all.push_back(first + i / each);
  return all;
}

// Draws the picture into a world of one pixel and reads back its red. Parts of a colour have 16
// bits, of which the upper eight are the number. No picture gives -1, which none of the films
// contains.
int numberIn(PicHandle picture) {
  const Rect bounds{0, 0, 1, 1};
  GWorldPtr world = nullptr;
  EXPECT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  const SavedWorld before;
  SetGWorld(world, nullptr);
  if (picture) DrawPicture(picture, &bounds);
  RGBColor color{};
  GetPixel(*GetPortPixMap(world), 0, 0, &color);
  DisposeGWorld(world);
  return picture ? color.red >> 8 : -1;
}

// Steps from picture to picture, as the arrow keys of a player do, and looks at each.
Seconds shownBy(Movie movie) {
  Seconds all;
  const TimeScale scale = GetMovieTimeScale(movie);
  const OSType video = 'vide';
  TimeValue time = 0, duration = 0;
  // nextTimeEdgeOK lets the first call answer the picture that begins right at 0. The calls in the
  // loop leave it out, or they would find the same picture again.
  GetMovieNextInterestingTime(movie, nextTimeMediaSample | nextTimeEdgeOK, 1, &video, 0, 0x10000, &time,
                              &duration);
  while (time >= 0 && duration > 0) {
    const PicHandle picture = GetMoviePict(movie, time);
    // Rounds to whole seconds, so that a duration which is a unit short still counts in full:
    // 11,999 units at scale 600 give (11,999 + 300) / 600 = 20.
    all.insert(all.end(), static_cast<std::size_t>((duration + scale / 2) / scale), numberIn(picture));
    if (picture) KillPicture(picture);
    GetMovieNextInterestingTime(movie, nextTimeMediaSample, 1, &video, time, 0x10000, &time, &duration);
  }
  return all;
}

// A film in a file of its own, written and opened.
class Saved {
 public:
  // The path is the same for each object, so there may be one of them at a time.
  Saved() {
    NativePathNameToFSSpec(path_.c_str(), &file_);
    EXPECT_EQ(KMNewAlias_priv(&file_, alias_.out(), false), noErr);
  }
  ~Saved() {
    if (movie_) DisposeMovie(movie_);
    std::filesystem::remove(path_);
  }
  // The movie belongs to this object, and callers must not dispose of it. Call this once, as a
  // second movie would take the place of the first in movie_.
  Movie open() {
    EXPECT_EQ(NewMovieFromDataRef(&movie_, newMovieActive, nullptr, alias_, 'alis'), noErr);
    return movie_;
  }
  Handle alias() const { return alias_; }
  const std::string& path() const { return path_; }

 private:
  const std::string path_ = (scratchFolder() / "long.mov").string();
  FSSpec file_;
  OwnedHandle alias_;
  Movie movie_ = nullptr;
};

// Answers the question for 'mfrg' with a single byte, and says of other properties that it gives
// no value.
OSErr wantsFragments(OSType, OSType property, std::uint32_t, void* value, Word, Word) {
  if (property != 'mfrg') return flattenNotGiven;
  *static_cast<std::uint8_t*>(value) = 1;
  return noErr;
}

void cut(Movie film, int from, int to) {
  // Seconds are converted with the scale that the film has at that moment: cut(film, 10, 11)
  // deletes 600 units from 6000 on, or 25 units from 250 on once the scale is 25.
  const TimeScale scale = GetMovieTimeScale(film);
  EXPECT_EQ(DeleteMovieSegment(film, from * scale, (to - from) * scale), noErr);
}

}  // namespace

TEST(LongFilms, KeepEachPicture) {
  const Seconds first = secondsOf(0), second = secondsOf(100);
  // Seconds 10 and 300 are missing, which leaves 10 + 289 + 119 = 418.
  const Seconds shorter = part(first, 0, 10) + part(first, 11, 300) + part(first, 301, 420);
  struct {
    const char* what;
    Seconds expected;
    // What is done with the film. It may answer another one in place of it.
    std::function<Movie(Movie film, Movie other, Saved& saved)> edit;
  } const cases[] = {
      {"recorded", first, [](Movie film, Movie, Saved&) { return film; }},
      {"cut early and late", shorter,
       [](Movie film, Movie, Saved&) {
         // The later second goes first. After a cut at 10, what was second 300 would be second
         // 299, and the wrong one would go.
         cut(film, 300, 301);
         cut(film, 10, 11);
         return film;
       }},
      {"copied", part(first, 390, 420) + first,
       [](Movie film, Movie, Saved&) {
         EXPECT_EQ(InsertMovieSegment(film, film, 390 * 600, 30 * 600, 0), noErr);
         return film;
       }},
      {"joined", first + second,
       [](Movie film, Movie other, Saved&) {
         EXPECT_EQ(InsertMovieSegment(other, film, 0, 420 * 600, 420 * 600), noErr);
         return film;
       }},
      {"time scale changed", shorter,
       [](Movie film, Movie, Saved&) {
         cut(film, 300, 301);
         EXPECT_EQ(SetMovieTimeScale(film, 25), noErr);
         cut(film, 10, 11);
         return film;
       }},
      {"undone", first,
       [](Movie film, Movie, Saved&) {
         const MovieEditState before = NewMovieEditState(film);
         cut(film, 300, 301);
         EXPECT_EQ(UseMovieEditState(film, before), noErr);
         DisposeMovieEditState(before);
         return film;
       }},
      {"saved with clips",
       part(first, 0, 100) + part(second, 200, 230) + part(first, 100, 420) + part(second, 0, 60),
       [](Movie film, Movie other, Saved& saved) {
         // The clip for the end goes in first, while 420 is still the end. The other one, 30
         // seconds at 100, then moves it on to 450.
         EXPECT_EQ(InsertMovieSegment(other, film, 0, 60 * 600, 420 * 600), noErr);
         EXPECT_EQ(InsertMovieSegment(other, film, 200 * 600, 30 * 600, 100 * 600), noErr);
         ComponentInstance storage = nullptr;
         EXPECT_EQ(CreateMovieStorage(saved.alias(), 'alis', 'test', 0, 0, &storage, nullptr), noErr);
         EXPECT_EQ(AddMovieToStorage(film, storage), noErr);
         EXPECT_EQ(CloseMovieStorage(storage), noErr);
         return saved.open();
       }},
      {"flattened", shorter,
       [](Movie film, Movie, Saved& saved) {
         cut(film, 300, 301);
         cut(film, 10, 11);
         // The movie that comes back is disposed of at once, so what is looked at afterwards was
         // read from the file.
         DisposeMovie(
             FlattenMovieDataToDataRef(film, flattenAddMovieToDataFork, saved.alias(), 'alis', 'test', 0, 0));
         return saved.open();
       }},
      {"flattened in fragments", first,
       [](Movie film, Movie, Saved& saved) {
         EXPECT_EQ(FlattenMovieDataWithProc(film, saved.alias(), 'alis', wantsFragments, nullptr), noErr);
         return saved.open();
       }},
  };
  for (const TimeScale scale : {600, 90'000, 1'000'000, 10'000'000}) {
    for (const auto& one : cases) {
      // The edits change the films, so each case gets new ones. Since saved is made last it goes
      // first, and with it the movie it opened and the file.
      const LongFilm film(scale, 0), other(scale, 100);
      Saved saved;
      EXPECT_EQ(shownBy(one.edit(film, other, saved)), one.expected) << one.what << ", " << scale;
    }
  }
}

// The part counts less finely than its film.
TEST(LongFilms, TakePartsBackIntoTheirTrack) {
  const LongFilm film(6'000'000, 0);
  const Movie clip = NewMovie(newMovieActive);
  SetMovieTimeScale(clip, 600);
  // At 6,000,000 units per second the film ends at 2,520,000,000, again past 32 bits. Its seconds
  // 100 to 130 go into the clip and come back at 420. The clip is gone before the film is looked
  // at, so the film has to manage without it.
  EXPECT_EQ(InsertMovieSegment(film, clip, 100 * 600, 30 * 600, 0), noErr);
  EXPECT_EQ(InsertMovieSegment(clip, film, 0, 30 * 600, 420 * 600), noErr);
  DisposeMovie(clip);
  EXPECT_EQ(GetMovieTrackCount(film), 1);
  EXPECT_EQ(shownBy(film), secondsOf(0) + part(secondsOf(0), 100, 130));
}

TEST(LongFilms, OtherProgramsFindEachPictureInItsPlace) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::vector<std::string> expected;
  // The 21 beginnings in seconds, from "0.000000" and "20.000000" to "400.000000". They must be
  // the same whatever the media count in.
  for (int i = 0; i < pictures; ++i) expected.push_back(std::to_string(i * each) + ".000000");
  for (const TimeScale scale : {600, 10'000'000}) {
    const LongFilm film(scale, 0);
    const Saved saved;
    DisposeMovie(
        FlattenMovieDataToDataRef(film, flattenAddMovieToDataFork, saved.alias(), 'alis', 'test', 0, 0));
    EXPECT_EQ(ffprobe(saved.path(), "packet=pts_time"), expected) << scale;
  }
}
