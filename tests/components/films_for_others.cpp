// What other programs show, play and tell of a film that was edited here and saved with all its data: at any
// moment the same as the library.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <sstream>

#include "host/fixed.h"
#include "host/grevel.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/ffmpeg.h"

namespace {

// Sound is counted in samples per second, pictures are squares of this many pixels, and the films
// last this many seconds. The title times are written as "00:00:0" and one digit, so a film has to
// stay shorter than ten seconds.
constexpr int rate = 48000, side = 32, seconds = 5;

// Chooses the ffmpeg arguments in picturesOf and the sound codec in makeFilms. With plain,
// pictures and sound are stored raw, and tests need no decoder in the library; the two others use
// H.264 and AAC and differ in how the pictures are grouped.
enum Codecs { plain, compressed, inOpenGroups };

// A tone that changes four times a second.
void writeTones(const char* name, int lowest) {
  std::string sound;
  double turns = 0;
  for (int i = 0; i < seconds * rate; ++i) {
    // One step for 12000 samples, a quarter of a second. Five seconds have the quarters 0 to 19,
    // so a tone that starts at 300 Hz ends at 300 + 1900 = 2200 Hz.
    const int quarter = i * 4 / rate;
    // The turns are added up sample by sample. A sine of frequency times time would jump where the
    // frequency changes, and such a click would disturb the crossings that toneAt counts.
    turns += (lowest + 100.0 * quarter) / rate;
    const auto level = static_cast<int>(8000 * std::sin(2 * std::numbers::pi * turns));
    // The low byte goes first, as the s16le in the ffmpeg arguments expects.
    sound += {static_cast<char>(level), static_cast<char>(level >> 8)};
  }
  write(name, sound);
}

std::string picturesOf(int size, int darkest, Codecs codecs) {
  // Open groups let pictures refer to pictures across a key frame, so a cut at a key frame may
  // still need what came before it.
  const std::string groups =
      codecs == inOpenGroups ? "-bf 3 -x264-params open-gop=1:b-pyramid=normal" : "-bf 2";
  // Picture N has the light darkest + 4 * N. With ten pictures a second for five seconds N ends at
  // 49: 20 grows to 216, and 40 to 236, both below 255. Neighbours differ by 4, so a tolerance of
  // 3 still tells them apart. The result ends with a space, so that a file name can follow it.
  return " -f lavfi -i \"color=black:r=10:s=" + std::to_string(size) + 'x' + std::to_string(size) +
         ",format=gray,geq=lum=" + std::to_string(darkest) + "+4*N\" -t " + std::to_string(seconds) +
         (codecs == plain
              ? " -c:v rawvideo -pix_fmt rgb24 "
              : " -vf scale=in_range=full:out_range=tv -c:v libx264 -g 12 -qp 10 -pix_fmt yuv420p " + groups +
                    ' ');
}

// Pictures that get lighter ten times a second, a Japanese and an English sound, and a title for most of each second.
void makeFilms(Codecs codecs) {
  // The two sounds have no tone in common: this one goes from 300 to 2200 Hz, the English one from
  // 2500 to 4400 Hz. Whoever plays the wrong language is found out at any moment.
  writeTones("usual.pcm", 300);
  writeTones("english.pcm", 2500);
  std::string titles;
  for (int i = 0; i < seconds; ++i) {
    const std::string time = "00:00:0" + std::to_string(i);
    // Title i is read from second i until 0.9 seconds later, then there is none for a tenth of a
    // second. The blank line ends an entry of the SRT file.
    titles +=
        std::to_string(i + 1) + '\n' + time + ",000 --> " + time + ",900\nT" + std::to_string(i) + "\n\n";
  }
  write("titles.srt", titles);
  const std::string sound = " -f s16le -ar 48000 -ac 1 -i ";
  // The inputs are numbered in the order in which they are given: 0 and 1 are the sounds, 2 the
  // titles and 3 the pictures. The -map arguments put the pictures first, so the tracks of
  // film.mov are pictures, Japanese, English and titles; a later test asks for the titles as track
  // 4.
  ASSERT_TRUE(
      ffmpeg(sound + "usual.pcm" + sound + "english.pcm -i titles.srt" + picturesOf(side, 20, codecs) +
             "-map 3 -map 0 -map 1 -map 2 -metadata:s:a:0 language=jpn -metadata:s:a:1 language=eng -c:a " +
             (codecs == plain ? "pcm_s16le" : "aac") + " -c:s mov_text film.mov"));
  // Half as wide and high, and 20 lighter at the same moment than the large pictures, so that the
  // two are not mistaken for each other.
  ASSERT_TRUE(ffmpeg(picturesOf(side / 2, 40, codecs) + "small.mov"));
}

// How high the tone is at a time: 0 when there is none, and -1 where it may just change.
int toneAt(const std::vector<float>& sound, double time) {
  constexpr int around = rate / 100;
  const int place = static_cast<int>(time * rate);
  // Both stretches have to lie inside of the sound, and the last crossing also looks one sample
  // further. Sound that is empty or too short gives -1, too, which the comparison takes as equal
  // to anything.
  if (place < around || place + around >= static_cast<int>(sound.size())) return -1;
  const auto heightOf = [&](int first, int last) {
    int crossings = 0;
    float loudest = 0;
    for (int i = first; i < last; ++i) {
      const auto at = static_cast<std::size_t>(i);
      crossings += (sound[at] < 0) != (sound[at + 1] < 0);
      loudest = std::max(loudest, std::abs(sound[at]));
    }
    // Below a twentieth of the full level it counts as silence, whatever its crossings are; the
    // tones written here reach 8000 / 32768, about 0.24. One crossing more or less changes the
    // quotient by a half, so callers allow a difference of 1.
    return loudest < 0.05 ? 0 : static_cast<int>(std::lround(crossings * 0.5 * rate / (last - first) / 100));
  };
  const int before = heightOf(place - around, place), behind = heightOf(place, place + around);
  // The steps inside of a tone are 100 Hz, which is 1 here, and pass. Where a gap or another clip
  // begins the two sides differ by more, and no tone is told.
  return std::abs(before - behind) <= 1 ? before : -1;
}

// What a film shows, reads and plays at a time in seconds, whoever plays it. Constructors of
// derived classes fill sound_ with one channel at 48000 samples a second; from then on sound()
// only looks into it, and needs no override.
class Played {
 public:
  virtual ~Played() = default;
  virtual int picture(double time) = 0;  // 0 for nothing
  virtual int small(double time) = 0;    // the one in the corner
  virtual std::string title(double time) = 0;
  int sound(double time) const { return toneAt(sound_, time); }

 protected:
  std::vector<float> sound_;
};

// The film as the library plays it, drawn into a world of its own. It owns the world but not the
// movie, which has to live longer, as the destructor still calls it. Pictures and titles are asked
// of the movie at each call, while the sound is taken once, here: after an edit a new object is
// needed to hear the difference.
class Here : public Played {
 public:
  explicit Here(Movie movie) : movie_(movie) {
    const Rect bounds{0, 0, side, side};
    EXPECT_EQ(NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0), noErr);
    SetMovieGWorld(movie, world_, nullptr);
    SetMovieActive(movie, true);
    const double length = static_cast<double>(GetMovieDuration(movie)) / GetMovieTimeScale(movie);
    sound_ = extractSound(movie, 0, static_cast<std::uint32_t>(length * rate));
    // From the last track to the first one, so that the first track with titles is the one that
    // remains in titles_.
    for (std::int32_t i = GetMovieTrackCount(movie); i > 0; --i) {
      OSType type = 0;
      GetMediaHandlerDescription(GetTrackMedia(GetMovieIndTrack(movie, i)), &type, nullptr, nullptr);
      if (type == 'text' || type == 'sbtl') titles_ = GetMovieIndTrack(movie, i);
    }
  }
  ~Here() override {
    // The movie lets go of the world before the world is disposed of, or it would keep drawing
    // into freed memory.
    SetMovieGWorld(movie_, nullptr, nullptr);
    DisposeGWorld(world_);
  }
  int picture(double time) override { return lightAt(time, 2); }
  // Near the lower right corner, at (30, 30), which lies in the quarter that addSmall covers;
  // picture() looks at (2, 2), which it leaves free. Without a small picture this is the light of
  // the large one, and compare() uses that to see whether there is one.
  int small(double time) override { return lightAt(time, side - 2); }
  std::string title(double time) override {
    const TimeValue moment = inMovie(time);
    // Behind the end of the track there is no title, so the media is asked for none. A pause gives
    // a negative media time and ends as an empty title as well.
    const TimeValue mediaTime =
        moment < GetTrackDuration(titles_) ? TrackTimeToMediaTime(moment, titles_) : -1;
    if (mediaTime < 0) return "";
    const OwnedHandle data(NewHandle(0));
    Size size = 0;
    EXPECT_EQ(GetMediaSample(GetTrackMedia(titles_), data, 0, &size, mediaTime, nullptr, nullptr, nullptr,
                             nullptr, 1, nullptr, nullptr),
              noErr);
    // A text sample begins with the length of its text in two bytes, the high one first. The low
    // one is enough for titles such as "T3". A length of 0 gives an empty title.
    const auto* const text = *Handle{data};
    return size < 2 ? "" : std::string(text + 2, static_cast<std::size_t>(text[1]));
  }

 private:
  // Draws the film at a time and reads one pixel on the diagonal. The pictures are grey, so red
  // stands for all three colours; its 16 bits are cut to 8, to compare with the values that ffmpeg
  // was given.
  int lightAt(double time, std::int16_t place) {
    SetGWorld(world_, nullptr);
    const Rect bounds{0, 0, side, side};
    constexpr RGBColor black{};
    RGBBackColor(&black);
    // The ground is made black before each picture. Where the film shows nothing the result is
    // then 0, and not what the moment asked for before has left there. UpdateMovie makes the movie
    // draw again even if its picture has not changed, and MoviesTask does the drawing.
    EraseRect(&bounds);
    SetMovieTimeValue(movie_, inMovie(time));
    UpdateMovie(movie_);
    MoviesTask(movie_, 0);
    RGBColor color{};
    GetPixel(*GetPortPixMap(world_), place, place, &color);
    return color.red >> 8;
  }
  TimeValue inMovie(double time) const {
    return static_cast<TimeValue>(std::lround(time * GetMovieTimeScale(movie_)));
  }
  const Movie movie_;
  GWorldPtr world_ = nullptr;
  Track titles_ = nullptr;
};

// The film as ffmpeg plays it. The constructor finds the streams, decodes them in one run to files
// in the scratch folder and reads these into memory; the methods only search there. The files have
// the same names for each object, so nothing may be left to be read later, but the film itself may
// then be replaced.
class Elsewhere : public Played {
 public:
  // The filter for pauses begins anew where sound changes its rate or its channels.
  explicit Elsewhere(const std::string& file, bool hasPauses = true) {
    int pictures = 0, sounds = 0, english = 0;
    bool hasTitles = false;
    for (const std::string& stream : ffprobe(file, "stream=codec_type:stream_tags=language")) {
      pictures += stream.starts_with("video");
      // The number among the sound streams, taken before this one is counted: Japanese and English
      // in this order give 1. Without an English one it stays 0, the first.
      if (stream == "audio,eng") english = sounds;
      sounds += stream.starts_with("audio");
      hasTitles |= stream.starts_with("subtitle");
    }
    std::string outputs;
    for (int i = 0; i < pictures; ++i) {
      const std::string number = std::to_string(i);
      // Raw pictures carry no times, so each stream is written twice: its pixels to one file, and
      // a list with a line for each picture to another one. Passing all pictures through, none
      // doubled or dropped, keeps the two in step, and readPictures relies on that.
      const std::string shown = " -map 0:v:" + number + " -fps_mode passthrough -pix_fmt rgb24 ";
      outputs += shown + "-f rawvideo pictures" + number + shown +
                 "-enc_time_base 1:90000 -f framecrc times" + number;
    }
    if (sounds > 0) {
      // The filter puts silence where the time stamps have a gap, also at the beginning. Without
      // it the sound behind a pause would move forward, and the place of a sample in the file
      // would no longer be its time.
      outputs += " -map 0:a:" + std::to_string(english) +
                 (hasPauses ? " -af aresample=async=1:first_pts=0" : "") + " -ac 1 -ar 48000 -f s16le sound";
    }
    if (hasTitles) outputs += " -map 0:s -f srt titles";
    // With -copyts the times stay as the film has them. Otherwise ffmpeg may shift them, and a
    // film that begins with a pause would seem to begin with its first picture.
    EXPECT_TRUE(ffmpeg("-copyts -i " + file + outputs));
    if (pictures > 0) readPictures("0", &pictures_);
    if (pictures > 1) readPictures("1", &small_);
    const std::string sound = sounds > 0 ? read("sound") : "";
    for (std::size_t i = 0; i + 1 < sound.size(); i += 2) {
      // The low byte must not bring a sign of its own, or it would overwrite the high one. The
      // bytes 0x40 and 0xE0 make 0xE040, which is -8128.
      const auto level = static_cast<std::int16_t>(static_cast<std::uint8_t>(sound[i]) | sound[i + 1] << 8);
      sound_.push_back(static_cast<float>(level) / 32768);
    }
    if (hasTitles) readTitles();
  }
  int picture(double time) override { return lightAt(time, pictures_); }
  int small(double time) override { return lightAt(time, small_); }
  // Films in fragments do not tell it how long a title lasts.
  std::string title(double time) override {
    // Where several titles fit, the one that comes last in the file wins. So a title without a
    // length, which would stay for ever, gives way as soon as the next one begins.
    std::string shown;
    for (const Title& each : titles_) {
      if (each.begins <= time && (time < each.ends || each.ends == each.begins)) shown = each.text;
    }
    return shown;
  }

 private:
  using Pictures = std::vector<std::pair<double, int>>;
  struct Title {
    double begins, ends;
    std::string text;
  };

  // Brings the list of times and the raw pixels together, by their order alone. Each entry is the
  // time in seconds at which a picture begins, and its light.
  static void readPictures(const std::string& number, Pictures* pictures) {
    const std::string pixels = read(("pictures" + number).c_str());
    std::istringstream times(read(("times" + number).c_str()));
    double unit = 0, units = 1;
    for (std::string line; std::getline(times, line);) {
      long long decoded = 0, shown = 0;
      // The header "#tb 0: 1/90000" comes before the lines with pictures and gives the unit of
      // their times. A line such as "0, 45000, 45000, ..." then means 45000 * 1 / 90000 = 0.5
      // seconds; the third number is taken, when the picture is shown, and not the second, when it
      // is decoded.
      std::sscanf(line.c_str(), "#tb 0: %lf/%lf", &unit, &units);
      if (std::sscanf(line.c_str(), "0, %lld, %lld", &decoded, &shown) == 2)
        pictures->emplace_back(static_cast<double>(shown) * unit / units, 0);
    }
    // Also keeps the next line from dividing by zero.
    ASSERT_FALSE(pictures->empty());
    const std::size_t size = pixels.size() / pictures->size();
    // A remainder means that the two files disagree about the number of pictures, and the pixels
    // would be matched with wrong times.
    ASSERT_EQ(size * pictures->size(), pixels.size());
    // The first byte of a picture is the red of its upper left pixel, which is enough for pictures
    // of one even grey.
    for (std::size_t i = 0; i < pictures->size(); ++i)
      (*pictures)[i].second = static_cast<std::uint8_t>(pixels[i * size]);
  }
  void readTitles() {
    std::istringstream titles(read("titles"));
    for (std::string line; std::getline(titles, line);) {
      int h = 0, m = 0, s = 0, ms = 0, h2 = 0, m2 = 0, s2 = 0, ms2 = 0;
      // The numbers of the entries and blank lines do not give eight values and are passed over.
      // Hours are read but not added, as the films last seconds.
      if (std::sscanf(line.c_str(), "%d:%d:%d,%d --> %d:%d:%d,%d", &h, &m, &s, &ms, &h2, &m2, &s2, &ms2) != 8)
        continue;
      std::getline(titles, line);
      titles_.push_back({60 * m + s + ms / 1000.0, 60 * m2 + s2 + ms2 / 1000.0, line});
    }
  }
  // The light of the last picture that has begun, or 0 before the first one and for a film without
  // such a stream. The last one stays for ever, as no end is stored. A millisecond is allowed for
  // times that were rounded up.
  static int lightAt(double time, const Pictures& pictures) {
    int seen = 0;
    for (const auto& [begins, light] : pictures) {
      if (begins <= time + 0.001) seen = light;
    }
    return seen;
  }
  Pictures pictures_, small_;
  std::vector<Title> titles_;
};

// A smaller picture in the corner, in front of the others.
OSErr addSmall(Movie movie, TimeValue at, double length) {
  const MovieIn clip("small.mov");
  const Track from = GetMovieIndTrack(clip.movie, 1);
  Track made = nullptr;
  OSErr error = AddEmptyTrackToMovie(from, movie, nullptr, 0, &made);
  if (error != noErr) return error;
  const TimeScale scale = GetMovieTimeScale(clip.movie);
  // Takes the small film from its half second on, so the first light in the corner is 40 + 4 * 5 =
  // 60. Start and length count in the scale of the clip, while the place counts in that of the
  // movie.
  error = InsertTrackSegment(from, made, scale / 2, static_cast<TimeValue>(length * scale), at);
  MatrixRecord matrix;
  GetTrackMatrix(made, &matrix);
  // Offsets in a matrix are fixed-point numbers with 16 bits behind the point; this moves the
  // picture by 16 pixels to the right and down, into the lower right quarter.
  TranslateMatrix(&matrix, side / 2 << 16, side / 2 << 16);
  SetTrackMatrix(made, &matrix);
  // Lower layers lie further in front, and tracks have layer 0 unless told otherwise.
  SetTrackLayer(made, -1);
  return error;
}

// "gap", "cut", "clip", "small": at a time, so long; "speed" lets a stretch last so long instead.
void edit(Movie movie, const std::string& steps) {
  // Each step is a word and its numbers in seconds, and works on what the steps before it have
  // left. After "clip 1.5 1 cut 0 1.05" the clip that was put at 1.5 begins at 0.45. An empty
  // string changes nothing.
  const double scale = GetMovieTimeScale(movie);
  std::istringstream in(steps);
  for (std::string step; in >> step;) {
    double time = 0, length = 0, other = 0;
    in >> time >> length;
    const auto at = static_cast<TimeValue>(std::lround(time * scale)),
               duration = static_cast<TimeValue>(std::lround(length * scale));
    OSErr error = noErr;
    if (step == "gap") error = InsertEmptyMovieSegment(movie, at, duration);
    if (step == "cut") error = DeleteMovieSegment(movie, at, duration);
    if (step == "small") error = addSmall(movie, at, length);
    if (step == "speed") {
      in >> other;
      // "speed 1 1 2" takes the second that begins at 1 and lets it last 2, so it plays at half
      // its speed and all behind it comes a second later.
      error = ScaleMovieSegment(movie, at, duration, static_cast<TimeValue>(std::lround(other * scale)));
    }
    if (step == "clip") {
      const MovieIn clip("film.mov");
      const TimeScale clipScale = GetMovieTimeScale(clip.movie);
      // The clip begins at 0.7 seconds, with picture 7, which is no key frame in the compressed
      // films: decoders have to begin before the cut. Multiplying comes first, as 7 / 10 alone
      // would be 0 in whole numbers.
      error = InsertMovieSegment(clip.movie, movie, clipScale * 7 / 10,
                                 static_cast<TimeValue>(std::lround(length * clipScale)), at);
    }
    EXPECT_EQ(error, noErr) << step;
  }
}

// Four steps in the language of edit(). The generator is defined by the standard and the
// remainders are taken by hand, so a seed gives the same film with any library, and a failure can
// be repeated.
std::string randomSteps(std::mt19937& random) {
  const auto upTo = [&](int most) {
    return std::to_string((random() % static_cast<unsigned>(most)) / 100.0);
  };
  std::string steps;
  for (int i = 0; i < 4; ++i) {
    // From 0 to 2.99 seconds. The film has 5, and a step takes away half a second at most, so
    // after three of them 3.5 are left and the fourth still begins inside of the film.
    const std::string time = upTo(300) + ' ';
    switch (random() % 4) {
      case 0:
        steps += "gap " + time + "0.7 ";
        break;
      case 1:
        steps += "cut " + time + "0.45 ";
        break;
      case 2:
        steps += "clip " + time + "0.85 ";
        break;
      default:
        steps += "speed " + time + (random() % 2 ? "1 2 " : "1 0.5 ");
    }
  }
  return steps;
}

enum Way { inOnePiece, inFragments, onlySound };

// FlattenMovieDataWithProc asks this function for one property after the other. It answers 'mfrg'
// with 1, and both 'mfid' and 'mffd' with 3 units of half a second, which is 1.5 seconds. For
// anything else it says that it gives no answer.
OSErr answerWithFragments(OSType, OSType property, std::uint32_t, void* value, Word, Word) {
  if (property == 'mfrg') return *static_cast<std::uint8_t*>(value) = 1, noErr;
  if (property != 'mfid' && property != 'mffd') return flattenNotGiven;
  *static_cast<TimeRecord*>(value) = {3, 2, nullptr};
  return noErr;
}

// What has this name is removed first, so a film must be saved under another name than that of the
// file it was opened from: saved.mov becomes again.mov, and that one becomes half.mov.
OSErr save(Movie movie, Way way, const char* name) {
  std::filesystem::remove(pathOf(name));
  if (way == inFragments)
    return FlattenMovieDataWithProc(movie, refOf(name), 'alis', answerWithFragments, nullptr);
  return ConvertMovieToDataRef(movie, nullptr, refOf(name), 'alis', way == onlySound ? 'WAVE' : 'MooV', 0,
                               conversionReplacesFile, nullptr);
}

// Thirty moments of the film, here and as a file that was made of it.
class Comparison {
 public:
  // The movie has to be edited before this is made, since here_ takes its sound at once, and the
  // length and the steps are remembered, too.
  Comparison(Movie movie, const std::string& steps)
      : movie_(movie),
        here_(movie),
        length_(static_cast<double>(GetMovieDuration(movie)) / GetMovieTimeScale(movie)),
        hasSpeeds_(steps.find("speed") != steps.npos),
        hasSmall_(steps.find("small") != steps.npos) {}

  // Saves the film in one way, compares what ffmpeg makes of the file, and then opens it again
  // with the library and compares that. A sound file ends after the first half. Opened here,
  // fragments get no allowance, and sound is compared also where its speed was changed.
  void with(Way way) {
    const char* const name = way == onlySound ? "sound.wav" : "saved.mov";
    ASSERT_EQ(save(movie_, way, name), noErr);
    Elsewhere elsewhere(name);
    compare(elsewhere, way, way == onlySound || !hasSpeeds_);  // sound keeps its speed elsewhere
    if (way == onlySound) return;
    const MovieIn opened(name);
    ASSERT_TRUE(opened.movie);
    Here saved(opened.movie);
    compare(saved, inOnePiece, true);
  }

 private:
  void compare(Played& other, Way way, bool comparesSound) {
    SCOPED_TRACE(dynamic_cast<Here*>(&other) ? "opened here" : "elsewhere");
    constexpr int moments = 30;
    for (int i = 0; i < moments; ++i) {
      // The middle of thirty equal parts: a film of 6 seconds is looked at after 0.1, 0.3, 0.5 and
      // so on, so neither its very beginning nor its end is asked for.
      const double time = (i + 0.5) * length_ / moments;
      const auto expectSame = [&](const char* what, auto of, auto isSame) {
        // What begins in the time of one film is rounded to that of the other.
        constexpr double near = 0.03;
        // One of three moments has to fit: the same one, or 30 ms earlier or later. Only the film
        // that is kept here moves, and it is held inside of its length, where it still has
        // something to show.
        const bool isThere = std::ranges::any_of(std::array{0.0, -near, near}, [&](double by) {
          return isSame((other.*of)(time), (here_.*of)(std::clamp(time + by, 0.0, length_ - 0.01)));
        });
        EXPECT_TRUE(isThere) << time << ": " << what << ' ' << (other.*of)(time) << " not "
                             << (here_.*of)(time);
      };
      // A tone of -1 was not to be told, near a change or an end, and fits anything. A difference
      // of 1 is what one or two miscounted crossings make.
      const auto isSameTone = [](int a, int b) { return a < 0 || b < 0 || std::abs(a - b) <= 1; };
      if (comparesSound) expectSame("sound", &Played::sound, isSameTone);
      if (way == onlySound) continue;
      // In fragments the last picture and title stay where there is nothing.
      const bool mayStay = way == inFragments;
      // The second value is that of the film here. A picture that stays is excused only where
      // there is nothing here, not where another one should be seen.
      const auto isSameLight = [=](int a, int b) { return std::abs(a - b) <= 3 || (mayStay && b == 0); };
      const auto isSameTitle = [=](const std::string& a, const std::string& b) {
        return a == b || (mayStay && b.empty());
      };
      expectSame("picture", &Played::picture, isSameLight);
      expectSame("title", &Played::title, isSameTitle);
      // Others show one track at a time, and its last picture for ever.
      const bool isSeen = std::abs(here_.small(time) - here_.picture(time)) > 3;
      if (hasSmall_ && isSeen) expectSame("small picture", &Played::small, isSameLight);
    }
  }

  const Movie movie_;
  Here here_;
  const double length_;
  const bool hasSpeeds_, hasSmall_;
};

// Needs film.mov and small.mov from makeFilms. The list is taken as a copy, as a film with random
// steps from the seed is added to it. For each film the movie is opened anew, edited and saved in
// three ways, so no film sees the edits of another.
void compareFilms(std::vector<std::string> films, unsigned seed) {
  std::mt19937 random(seed);
  films.push_back(randomSteps(random));
  for (const std::string& steps : films) {
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    edit(film.movie, steps);
    Comparison comparison(film.movie, steps);
    for (const Way way : {inOnePiece, inFragments, onlySound}) {
      SCOPED_TRACE(steps + ", way " + std::to_string(way));
      comparison.with(way);
    }
  }
}

}  // namespace

// Raw pictures and sound, for which neither side needs a codec. The edits are none, a pause inside
// and one at the beginning, a clip with a cut and a small picture in front, and a slow stretch
// with a pause. In the fourth film 5 + 1 - 1.05 = 4.95 seconds remain, with the small picture from
// 0.7 to 2.2.
TEST(FilmsForOthers, PlayElsewhereAsTheyDoHere) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  makeFilms(plain);
  compareFilms(
      {"", "gap 2.35 1", "gap 0 2", "clip 1.5 1 cut 0 1.05 small 0.7 1.5", "speed 1 1 2 gap 3.5 0.5"}, 7);
  ExitMovies();
}

#ifdef DECODER
// Pictures that build upon each other and are decoded in another order, and sound in packets.
TEST(FilmsForOthers, PlayElsewhereAlsoWhenTheyAreCompressed) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // Making the link fails with an exception if there is one already, and several tests make the
  // same one, so each of them needs a scratch folder of its own.
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  makeFilms(compressed);
  // With ten pictures a second, "cut 1 1.3" goes on with picture 23, and groups have up to 12
  // pictures: what it builds upon lies in the part that was cut out.
  compareFilms({"gap 2.35 1", "clip 1.5 1 cut 0 1.05", "cut 1 1.3", "speed 1.25 1 2 small 0.2 1",
                "speed 1 1 4 gap 0.1 0.7", "clip 1 1 cut 0 0.7 gap 1.4 0.1"},
               8);
  // As cameras write them: key frames are not where decoders forget what came before.
  makeFilms(inOpenGroups);
  compareFilms({"clip 1.3 0.85", "cut 1 1.3 gap 2 0.7"}, 9);
  ExitMovies();
}

// Most programs play one track of each kind, and H.264 and H.265 tell what their decoders need only beside the film.
TEST(FilmsForOthers, PlayClipsOfSeveralSourcesOneAfterTheOther) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  // The light at the beginning of the clip, which grows by 20 a second, and a tone in hertz. The
  // string for pictures is the frame rate, a colon and the encoder's arguments; that for sound
  // begins with its rate.
  struct Source {
    int darkest, tone;
    std::string pictures, sound;
  };
  const Source camera{40, 500, "25:-c:v libx264 -preset ultrafast", "48000 -metadata:s:a:0 language=eng"};
  // Against the camera these differ in frame rate, in the settings of the H.264 encoder, and in
  // the rate or the channels of the sound, so that joining them in one track cannot be a mere
  // copy.
  for (const Source& other : {Source{140, 900, "30000/1001:-c:v libx264 -bf 3", "48000"},
                              Source{140, 900, "25:-c:v libx264 -x264-params cabac=0:ref=5", "44100 -ac 1"},
                              Source{140, 900, "24:-c:v libx264 -bf 0", "48000 -ac 2"}}) {
    SCOPED_TRACE(other.pictures + ' ' + other.sound);
    const std::array<const Source*, 3> sources = {&camera, &other, &camera};
    const Movie film = NewMovie(newMovieActive);
    for (const Source* each : sources) {
      const std::string name = each == &camera ? "camera.mp4" : "other.mp4";
      // The first colon divides the string; the arguments behind it may have more of them, as
      // "cabac=0:ref=5".
      const std::size_t colon = each->pictures.find(':');
      ASSERT_TRUE(ffmpeg("-f lavfi -i \"color=black:s=32x32:r=" + each->pictures.substr(0, colon) +
                         ",format=gray,geq=lum=" + std::to_string(each->darkest) +
                         "+20*T\" -f lavfi -i sine=" + std::to_string(each->tone) +
                         " -t 2 -vf scale=in_range=full:out_range=tv -pix_fmt yuv420p -qp 10 " +
                         each->pictures.substr(colon + 1) + " -c:a aac -ar " + each->sound + ' ' + name));
      const MovieIn clip(name.c_str());
      // Put in at the present end of the film, so the clips follow each other at 0, 2 and 4
      // seconds.
      ASSERT_EQ(
          InsertMovieSegment(clip.movie, film, 0, 2 * GetMovieTimeScale(clip.movie), GetMovieDuration(film)),
          noErr);
    }
    ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
    DisposeMovie(film);
    EXPECT_EQ(ffprobe("saved.mov", "stream=codec_type"), (std::vector<std::string>{"video", "audio"}));
    const MovieIn saved("saved.mov");
    // Some begin to decode anew with each further one, and lose pictures.
    EXPECT_EQ(GetMediaSampleDescriptionCount(GetTrackMedia(GetMovieIndTrack(saved.movie, 1))), 1);
    Here here(saved.movie);
    Elsewhere elsewhere("saved.mov", false);
    // Shortly before and behind the joints at 2 and 4, and inside of the clips. Half the time, cut
    // to a whole number, is the clip: 2.9 seconds gives the second one, 0.9 after its beginning,
    // with the light 140 + 18 = 158 and the tone 9.
    for (const double time : {0.5, 1.9, 2.1, 2.9, 3.9, 4.1, 5.9}) {
      const Source& source = *sources[static_cast<std::size_t>(time / 2)];
      for (Played* const player : {static_cast<Played*>(&here), static_cast<Played*>(&elsewhere)}) {
        EXPECT_NEAR(player->picture(time), source.darkest + 20 * std::fmod(time, 2), 4) << time;
        EXPECT_NEAR(player->sound(time), source.tone / 100.0, 1) << time;
      }
    }
    // Its frames no longer have the settings that their description tells: a black one brings its own.
    edit(saved.movie, "gap 3 1");
    ASSERT_EQ(save(saved.movie, inOnePiece, "again.mov"), noErr);
    EXPECT_LT(Elsewhere("again.mov", false).picture(3.5), 8);
    // Nor are they read as those of the camera that the description is from.
    const Movie next = NewMovie(newMovieActive);
    // Seconds 2 to 3 of again.mov are the first half of the other clip, in front of its pause. The
    // camera follows, so this time the order of the sources is turned round: 140 + 10 is expected
    // at 0.5, and 40 + 10 at 1.5.
    for (const auto& [name, start] : {std::pair{"again.mov", 2}, {"camera.mp4", 0}}) {
      const MovieIn clip(name);
      const TimeScale scale = GetMovieTimeScale(clip.movie);
      ASSERT_EQ(InsertMovieSegment(clip.movie, next, start * scale, scale, GetMovieDuration(next)), noErr);
    }
    ASSERT_EQ(save(next, inOnePiece, "next.mov"), noErr);
    DisposeMovie(next);
    const MovieIn opened("next.mov");
    Here kept(opened.movie);
    Elsewhere shown("next.mov", false);
    for (Played* const player : {static_cast<Played*>(&kept), static_cast<Played*>(&shown)}) {
      EXPECT_NEAR(player->picture(0.5), other.darkest + 10, 4);
      EXPECT_NEAR(player->picture(1.5), camera.darkest + 10, 4);
    }
  }
  ExitMovies();
}

// Whether programs that play one track with sound take the first one of a film without pictures.
bool isFirstPlayed(const std::string& file) {
  // amovie without a stream number chooses by itself, as a player would, while si=0 names the
  // first sound stream. If both decode to the same bytes, the first one was chosen.
  const std::string output = " -ac 1 -ar 48000 -f s16le ";
  EXPECT_TRUE(ffmpeg("-f lavfi -i amovie=" + file + output + "played") &&
              ffmpeg("-f lavfi -i amovie=" + file + ":si=0" + output + "first"));
  return read("played") == read("first");
}

// Others play one track with sound, and none at other speeds.
TEST(FilmsForOthers, PlayClipsOfSeveralRatesBesideSlowAndFastOnes) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  const std::string tone = "-f lavfi -i sine=", sound = ",volume=4 -t 2 -c:a aac -ar ";
  // ffmpeg's sine has an eighth of the full level, and volume=4 makes that a half. So the tones
  // are far above what toneAt takes for silence. In hundreds of hertz they are 6 and 10.
  ASSERT_TRUE(ffmpeg(tone + "600" + sound + "48000 -ac 2 camera.mp4") &&
              ffmpeg(tone + "1000" + sound + "44100 telephone.mp4"));
  const Movie clips = NewMovie(newMovieActive);
  for (const char* const name : {"camera.mp4", "telephone.mp4", "camera.mp4"}) {
    const MovieIn clip(name);
    ASSERT_EQ(
        InsertMovieSegment(clip.movie, clips, 0, 2 * GetMovieTimeScale(clip.movie), GetMovieDuration(clips)),
        noErr);
  }
  // The same name is used twice: first in fragments, to hear the last clip at 5.9 seconds, then in
  // one piece, which is the source for the films below.
  ASSERT_EQ(save(clips, inFragments, "joined.mov"), noErr);
  EXPECT_NEAR(Elsewhere("joined.mov", false).sound(5.9), 6, 1);
  ASSERT_EQ(save(clips, inOnePiece, "joined.mov"), noErr);
  const MovieIn joined("joined.mov");
  // Tones in hundreds of hertz at a time of the edited film. Here a stretch at another speed
  // changes its pitch; elsewhere 0 is expected, since the others leave it silent.
  struct Moment {
    double time;
    int here, elsewhere;
  };
  struct Film {
    const char *steps, *back;
    std::vector<Moment> moments;
  };
  // In the first film the second from 0.5 to 1.5 lasts until 2.5: half the speed makes 600 Hz into
  // 300, a 3. The 1000 Hz that began at 2 now begin at 3. In the last one the fast stretch goes
  // from 1.5 to 2 and crosses a joint: 12 until 1.75, then 20.
  const Film films[] = {
      {"speed 0.5 1 2",
       "speed 0.5 2 1",
       {{0.4, 6, 6}, {0.6, 3, 0}, {2.4, 3, 0}, {2.6, 6, 6}, {3.1, 10, 10}, {6, 6, 6}}},
      {"speed 0 2 4", "speed 0 4 2", {{0.1, 3, 0}, {3.9, 3, 0}, {4.1, 10, 10}, {5.9, 10, 10}, {7, 6, 6}}},
      {"speed 1.5 1 0.5",
       "speed 1.5 0.5 1",
       {{1.4, 6, 6}, {1.6, 12, 0}, {1.9, 20, 0}, {2.1, 10, 10}, {3.4, 10, 10}, {3.6, 6, 6}}}};
  for (const auto& [steps, back, moments] : films) {
    // The same six seconds twice: put together from clips, and as read from a file where they were
    // joined before.
    for (const Movie source : {clips, joined.movie}) {
      SCOPED_TRACE(std::string(steps) + (source == clips ? "" : ", of a film that was saved before"));
      const Movie film = NewMovie(newMovieActive);
      ASSERT_EQ(InsertMovieSegment(source, film, 0, GetMovieDuration(source), 0), noErr);
      edit(film, steps);
      ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
      DisposeMovie(film);
      const MovieIn saved("saved.mov");
      Here here(saved.movie);
      Elsewhere elsewhere("saved.mov", false);
      for (const Moment& each : moments) {
        EXPECT_NEAR(here.sound(each.time), each.here, 1) << each.time;
        EXPECT_NEAR(elsewhere.sound(each.time), each.elsewhere, 1) << each.time;
      }
      EXPECT_TRUE(isFirstPlayed("saved.mov"));
      // A second slow stretch, behind the first one. There must still be just two sound tracks,
      // one for the normal speed and one for the others, with the normal one in front.
      edit(saved.movie, "speed 4.5 0.5 1");
      ASSERT_EQ(save(saved.movie, inOnePiece, "again.mov"), noErr);
      EXPECT_EQ(ffprobe("again.mov", "stream=codec_type").size(), 2U);
      EXPECT_TRUE(isFirstPlayed("again.mov"));
      // Taken back one after the other.
      const MovieIn again("again.mov");
      // Takes back the first stretch alone. The other one is still slow, so the second track has
      // to stay.
      edit(again.movie, back);
      ASSERT_EQ(save(again.movie, inOnePiece, "half.mov"), noErr);
      EXPECT_EQ(ffprobe("half.mov", "stream=codec_type").size(), 2U);
      EXPECT_TRUE(isFirstPlayed("half.mov"));
      // The later stretch is taken back first, while it is still at 4.5; taking back the earlier
      // one moves everything behind it. With no other speed left, one track is enough.
      edit(saved.movie, "speed 4.5 1 0.5");
      edit(saved.movie, back);
      ASSERT_EQ(save(saved.movie, inOnePiece, "normal.mov"), noErr);
      EXPECT_EQ(ffprobe("normal.mov", "stream=codec_type").size(), 1U);
      for (const char* const name : {"half.mov", "normal.mov"}) {
        const MovieIn film(name);
        Here here(film.movie);
        Elsewhere elsewhere(name, false);
        // All of these lie in front of the second stretch, which is at 3.5, 2.5 or 5 seconds once
        // the first one is taken back. So half.mov and normal.mov must sound alike here.
        for (const auto& [time, tone] : {std::pair(0.4, 6), {1.2, 6}, {1.8, 6}, {2.2, 10}}) {
          EXPECT_NEAR(here.sound(time), tone, 1) << name << ' ' << time;
          EXPECT_NEAR(elsewhere.sound(time), tone, 1) << name << ' ' << time;
        }
      }
    }
  }
  DisposeMovie(clips);
  ExitMovies();
}

// H.265's decoders forgive no wrong settings, what they need before a cut must not be seen, and they put pictures into their
// order by numbers, which go on in many clips.
TEST(FilmsForOthers, ShowEachPictureOfCutClips) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  constexpr int pictures = 50;
  constexpr double perSecond = 25;
  const std::string h265 = "libx265 -x265-params log-level=none:", h264 = "libx264 -x264-params ";
  constexpr int stillClip = 6;  // all but its first frame are equally large
  constexpr int largeClip = 7;
  constexpr int pause = -1;
  // The place in this list is the number of the clip in the pieces below. They differ in codec, in
  // how far apart key frames are, in whether pictures are reordered, and in size, colours and
  // range.
  const std::array<std::string, 14> encoders = {
      h265 + "keyint=20 -tag:v hvc1 -preset ultrafast",
      h265 + "keyint=50:bframes=3 -tag:v hev1 -preset medium",
      h265 + "keyint=12:open-gop=1 -tag:v hvc1 -preset fast",
      h264 + "keyint=12:bframes=0",
      h264 + "keyint=20:open-gop=1:bframes=3:b-adapt=0",
      h264 + "keyint=15:open-gop=1:bframes=2:b-adapt=0:ref=4:direct=temporal",
      h264 + "keyint=50:bframes=0:cabac=0",
      h265 + "keyint=30:bframes=8:b-adapt=0 -tag:v hvc1 -preset fast",
      "mpeg4 -q:v 2 -g 12",
      "mpeg4 -q:v 2 -g 25 -data_partitioning 1",
      h265 + "keyint=20:bframes=3:ref=4 -tag:v hev1 -preset medium -pix_fmt yuv420p10le " +
          "-color_primaries bt2020 -color_trc bt709 -colorspace bt2020nc",
      h265 + "keyint=20:range=full -tag:v hvc1 -preset fast -vf scale=in_range=full:out_range=full",
      h264 + "keyint=20:fullrange=on -vf scale=in_range=full:out_range=full",
      "mpeg4 -q:v 2 -g 25 -bf 2"};
  // What should be seen of a picture of a clip: nothing in a pause, 150 in the still one, and else
  // 20 + 4 * number, which ends at 216 for picture 49.
  const auto lightOf = [](int clip, int number) {
    return clip == pause ? 0 : clip == stillClip ? 150 : 20 + 4 * number;
  };
  for (std::size_t i = 0; i < encoders.size(); ++i) {
    // The encoder's own arguments come last, and ffmpeg takes the last of an option that is given
    // twice. So a -pix_fmt or -vf in the list replaces the usual one.
    ASSERT_TRUE(ffmpeg("-f lavfi -i \"color=black:s=" + std::string(i == largeClip ? "128x128" : "64x64") +
                       ":r=25,format=gray,geq=lum=" + std::string(i == stillClip ? "150" : "20+4*N") +
                       "\" -frames:v " + std::to_string(pictures) +
                       " -vf scale=in_range=full:out_range=tv -pix_fmt yuv420p -qp 10 -c:v " + encoders[i] +
                       " clip" + std::to_string(i) + ".mov"));
  }
  // A number of pictures of one clip, from the given one on. {0, 7, 20} shows the pictures 7 to 26
  // of clip 0, with lights from 48 to 124.
  struct Piece {
    int clip, first, count;
  };
  for (const std::vector<Piece>& pieces :
       {std::vector<Piece>{{0, 7, 20}, {1, 15, 20}, {2, 5, 20}},
        {{1, 30, 10}, {0, 0, 25}, {1, 8, 9}, {2, 17, 30}},
        // The first one needs a picture that comes behind it.
        {{4, 9, 1}, {3, 20, 15}, {4, 30, 2}, {4, 5, 9}},
        // The second one begins with a key frame, and seems to follow the first one.
        {{4, 5, 33}, {4, 20, 25}},
        // Its pictures build upon the next and the last one, which they find by their numbers.
        {{5, 7, 8}, {5, 31, 9}},
        {{2, 0, 12}, {2, 24, 20}},
        {{6, 0, 20}, {4, 5, 20}, {6, 20, 30}},
        // Others count frames to find where another size begins, and at a cut they read some twice.
        {{2, 7, 19}, {7, 3, 28}, {0, 2, 33}, {7, 11, 23}, {2, 5, 11}, {7, 9, 20}},
        {{7, 7, 33}, {1, 25, 12}},
        // So they find other colours, too, but no clip of another name. They read fewer where a clip ends
        // with a key frame or needs the next one, and some twice at a pause.
        {{2, 5, 33}, {10, 8, 42}, {0, 0, 15}},
        {{2, 5, 32}, {10, 7, 14}, {0, 0, 15}},
        {{2, 5, 20}, {pause, 0, 10}, {10, 0, 20}, {0, 0, 15}},
        {{1, 10, 12}, {7, 11, 14}, {pause, 0, 20}, {2, 28, 12}},
        // Cameras of some years ago. Only the last one has pictures in another order than they are shown.
        {{8, 7, 20}, {9, 15, 20}, {8, 3, 12}},
        {{8, 7, 20}, {13, 15, 20}, {8, 3, 12}},
        // Black pictures have to be made for the pauses.
        {{0, 7, 20}, {pause, 0, 10}, {0, 27, 9}, {pause, 0, 25}, {0, 20, 8}},
        {{1, 30, 15}, {pause, 0, 9}, {2, 5, 30}, {pause, 0, 8}, {2, 17, 9}, {0, 3, 12}},
        {{10, 7, 20}, {pause, 0, 10}, {10, 22, 20}},
        {{11, 7, 20}, {pause, 0, 10}, {11, 22, 20}},
        {{12, 7, 20}, {pause, 0, 10}, {12, 22, 20}}}) {
    // Names the case by its number of pieces and its first clip: 3000 are three pieces beginning
    // with clip 0.
    SCOPED_TRACE(pieces.size() * 1000 + static_cast<std::size_t>(pieces[0].first));
    const Movie film = NewMovie(newMovieActive);
    std::vector<int> expected;
    for (const auto& [number, first, count] : pieces) {
      // Pauses get their zeros in the list here, but are put into the film only after all clips
      // are there.
      for (int i = 0; i < count; ++i) expected.push_back(lightOf(number, first + i));
      if (number == pause) continue;
      const MovieIn clip(("clip" + std::to_string(number) + ".mov").c_str());
      // This clip is 128 pixels wide and is shown at half its size, so it fills the same square as
      // the others.
      if (number == largeClip) {
        MatrixRecord half;
        SetIdentityMatrix(&half);
        ScaleMatrix(&half, fixedOne / 2, fixedOne / 2, 0, 0);
        SetTrackMatrix(GetMovieIndTrack(clip.movie, 1), &half);
      }
      const TimeScale scale = GetMovieTimeScale(clip.movie);
      ASSERT_EQ(InsertMovieSegment(clip.movie, film, static_cast<TimeValue>(first * scale / perSecond),
                                   static_cast<TimeValue>(count * scale / perSecond), GetMovieDuration(film)),
                noErr);
    }
    const double inMovie = GetMovieTimeScale(film) / perSecond;
    int time = 0;
    // From front to back, counting the pauses, too. Each one moves what is behind it, so a later
    // place is right only when the earlier pauses are already in. For 20 pictures, a pause of 10
    // and more pictures, it goes in at picture 20.
    for (const Piece& each : pieces) {
      if (each.clip == pause) {
        ASSERT_EQ(InsertEmptyMovieSegment(film, static_cast<TimeValue>(time * inMovie),
                                          static_cast<TimeValue>(each.count * inMovie)),
                  noErr);
      }
      time += each.count;
    }
    ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
    DisposeMovie(film);
    EXPECT_EQ(ffprobe("saved.mov", "stream=codec_type"), std::vector<std::string>{"video"});
    // An encoder's notes are longer than all that its decoders need, and than most of these frames.
    EXPECT_LT(read("saved.mov").size(), 40'000U);
    Elsewhere elsewhere("saved.mov");
    const MovieIn saved("saved.mov");
    Here here(saved.movie);
    for (std::size_t i = 0; i < expected.size(); ++i) {
      // Shortly after a picture begins and shortly before it ends. Picture 10 is asked for at
      // 0.404 and 0.436 seconds, so one that comes late or goes early is noticed. The tolerance of
      // 2 is half the step between neighbours.
      for (const double within : {0.1, 0.9}) {
        const double moment = (static_cast<double>(i) + within) / perSecond;
        EXPECT_NEAR(elsewhere.picture(moment), expected[i], 2) << i;
        EXPECT_NEAR(here.picture(moment), expected[i], 2) << i;
      }
    }
  }
  ExitMovies();
}

// The pauses of a film in front of another one stay: others read its first frames again at each, and count these.
TEST(FilmsForOthers, ShowOtherColoursInFrontOfAnotherFilm) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  const std::string pictures =
      "-f lavfi -i \"color=black:s=64x64:r=25,format=gray,geq=lum=20+4*N\" -frames:v 30 -vf "
      "scale=in_range=full:out_range=tv -c:v libx265 -x265-params log-level=none:keyint=12:open-gop=1 "
      "-qp 10 -tag:v hvc1 ";
  ASSERT_TRUE(ffmpeg(pictures + "-pix_fmt yuv420p usual.mov") &&
              ffmpeg(pictures + "-pix_fmt yuv420p10le -color_primaries bt2020 -color_trc arib-std-b67 "
                                "-colorspace bt2020nc bright.mov"));
  const Movie film = NewMovie(newMovieActive);
  std::vector<int> expected;
  // Twenty pictures of each: 0 to 19, 5 to 24, and 0 to 19 of the one with ten bits and other
  // colours.
  for (const auto& [name, first] : {std::pair{"usual.mov", 0}, {"usual.mov", 5}, {"bright.mov", 0}}) {
    const MovieIn clip(name);
    const TimeValue picture = GetMovieTimeScale(clip.movie) / 25;
    ASSERT_EQ(InsertMovieSegment(clip.movie, film, first * picture, 20 * picture, GetMovieDuration(film)),
              noErr);
    for (int i = first; i < first + 20; ++i) expected.push_back(20 + 4 * i);
  }
  const TimeValue clipLength = GetMovieDuration(film) / 3;
  ASSERT_EQ(InsertEmptyMovieSegment(film, clipLength, clipLength / 2), noErr);
  // The pause has the length of ten pictures but is expected as one black picture that lasts,
  // since the pictures are passed through below as they are stored. That makes 61 in all.
  expected.insert(expected.begin() + 20, 0);
  const MovieIn other("usual.mov");
  const Track from = GetMovieIndTrack(other.movie, 1);
  Track behind = nullptr;
  ASSERT_EQ(AddEmptyTrackToMovie(from, film, nullptr, 0, &behind), noErr);
  ASSERT_EQ(InsertTrackSegment(from, behind, 0, GetTrackDuration(from), clipLength / 2), noErr);
  // A higher layer lies further behind, so the first video stream is still the film itself, and
  // only that one is decoded below.
  SetTrackLayer(behind, 1);
  ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
  DisposeMovie(film);
  ASSERT_TRUE(ffmpeg("-i saved.mov -map 0:v:0 -fps_mode passthrough -pix_fmt gray -f rawvideo shown"));
  const std::string shown = read("shown");
  ASSERT_EQ(shown.size(), expected.size() * 64 * 64);
  for (std::size_t i = 0; i < expected.size(); ++i)
    EXPECT_NEAR(static_cast<std::uint8_t>(shown[i * 64 * 64]), expected[i], 2) << i;
  ExitMovies();
}

// So often that its frames are not stored each time.
TEST(FilmsForOthers, ShowAClipThatComesAgainAndAgainBesideAnother) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  const std::string pictures =
      "-f lavfi -i \"color=black:s=64x64:r=25,format=gray,geq=lum=20+4*N\" -frames:v 20 -vf "
      "scale=in_range=full:out_range=tv -pix_fmt yuv420p -qp 10 -c:v libx264 ";
  ASSERT_TRUE(ffmpeg(pictures + "-bf 0 other.mov") &&
              ffmpeg(pictures + "-x264-params bframes=3:b-adapt=0 clip.mov"));
  const Movie film = NewMovie(newMovieActive);
  // The first and the last clip are from the other source, and the 150 between them are the same
  // one. Half of the 20 pictures is used, which gives 1520 in the film.
  constexpr std::size_t clips = 152, seen = 10;  // pictures of each
  for (std::size_t i = 0; i < clips; ++i) {
    const MovieIn clip(i == 0 || i + 1 == clips ? "other.mov" : "clip.mov");
    ASSERT_EQ(
        InsertMovieSegment(clip.movie, film, 0, GetMovieDuration(clip.movie) / 2, GetMovieDuration(film)),
        noErr);
  }
  ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
  DisposeMovie(film);
  // Fewer than 40 bytes for each picture shown, which can be kept only if the frames of the
  // repeated clip are shared.
  EXPECT_LT(read("saved.mov").size(), 60'000U);
  ASSERT_TRUE(ffmpeg("-i saved.mov -r 25 -fps_mode cfr -pix_fmt gray -f rawvideo shown"));
  const std::string shown = read("shown");
  ASSERT_EQ(shown.size(), clips * seen * 64 * 64);
  // This one stops at the first wrong picture, as one mistake can move all that follow.
  for (std::size_t i = 0; i < clips * seen; ++i)
    ASSERT_NEAR(static_cast<std::uint8_t>(shown[i * 64 * 64]), 20 + 4 * (i % seen), 4) << i;
  ExitMovies();
}

// The last packet of a clip can be as short as one frame.
TEST(FilmsForOthers, AreSavedWithSoundOfSeveralRates) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  const Movie film = NewMovie(newMovieActive);
  // The first five characters are the rate and also name the file. 40996 samples are 40 AAC
  // packets of 1024 and 36 more, so the last packet holds very little. What matters is that saving
  // succeeds; nothing is played.
  for (const std::string sound : {"48000,atrim=end_sample=48000", "44100,atrim=end_sample=40996"}) {
    const std::string name = sound.substr(0, 5) + ".mp4";
    ASSERT_TRUE(ffmpeg("-f lavfi -i sine=r=" + sound + " -c:a aac " + name));
    const MovieIn clip(name.c_str());
    ASSERT_EQ(InsertMovieSegment(clip.movie, film, 0, GetMovieDuration(clip.movie), GetMovieDuration(film)),
              noErr);
  }
  EXPECT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
  DisposeMovie(film);
  ExitMovies();
}

// A black picture may lie between them, and the first one begins inside of a picture.
TEST(FilmsForOthers, ShowEachClipUntilTheNextOneBegins) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  makeFilms(inOpenGroups);
  const Movie film = NewMovie(newMovieActive);
  {
    const MovieIn source("film.mov");
    const TimeScale scale = GetMovieTimeScale(source.movie);
    // With the scale of the source the film's times need no further rounding, and the clips begin
    // at exactly 0, 0.5 and 0.8 seconds.
    SetMovieTimeScale(film, scale);
    for (const auto& [start, length] : {std::pair{0.59, 0.5}, {1.8, 0.3}, {3.0, 0.5}}) {
      ASSERT_EQ(
          InsertMovieSegment(source.movie, film, static_cast<TimeValue>(std::lround(start * scale)),
                             static_cast<TimeValue>(std::lround(length * scale)), GetMovieDuration(film)),
          noErr);
    }
  }
  ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
  DisposeMovie(film);
  const MovieIn saved("saved.mov");
  Here here(saved.movie);
  Elsewhere elsewhere("saved.mov");
  // At 0.49 the first clip is at 0.59 + 0.49 = 1.08 seconds of the source, in picture 10. 0.75 and
  // 0.79 are 2.05 and 2.09, both picture 20, up to the end of the second clip. 1.29 is 3.49,
  // picture 34.
  for (const auto& [time, picture] : {std::pair{0.49, 10}, {0.75, 20}, {0.79, 20}, {1.29, 34}}) {
    EXPECT_NEAR(here.picture(time), 20 + 4 * picture, 3) << time;
    EXPECT_NEAR(elsewhere.picture(time), 20 + 4 * picture, 3) << time;
  }
  ExitMovies();
}

// Nobody here makes a black picture of this codec, and the last one must not stay where it is seen.
TEST(FilmsForOthers, ShowNothingNewBehindATranslucentClip) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  ASSERT_TRUE(ffmpeg("-f lavfi -i color=gray:s=32x32:r=10 -t 1 -c:v mpeg4 clip.mov"));
  const Movie film = NewMovie(newMovieActive);
  // Three clips of a second, and only the middle one is blended by half with what is behind it,
  // which is black.
  for (const bool isTranslucent : {false, true, false}) {
    const MovieIn clip("clip.mov");
    constexpr RGBColor half{0x8000, 0x8000, 0x8000};
    MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(GetMovieIndTrack(clip.movie, 1))),
                         isTranslucent ? blendMode : copyMode, &half);
    ASSERT_EQ(InsertMovieSegment(clip.movie, film, 0, GetMovieDuration(clip.movie), GetMovieDuration(film)),
              noErr);
  }
  ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
  // What the film shows before it is saved is the measure. The player is gone at the end of this
  // line, before the movie is disposed of.
  const int light = Here(film).picture(1.5);
  DisposeMovie(film);
  const MovieIn saved("saved.mov");
  Here here(saved.movie);
  // Makes sure that the blending can be seen at all; if both clips had the same light, the next
  // line would prove nothing.
  EXPECT_GT(std::abs(light - here.picture(0.5)), 20);
  EXPECT_NEAR(here.picture(1.5), light, 4);
  ExitMovies();
}

// A packet also plays the end of the one before it.
TEST(FilmsForOthers, EndCompressedSoundWhereAGapBegins) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  writeTones("tones.pcm", 300);
  for (const std::string codec : {"libmp3lame", "aac"}) {
    ASSERT_TRUE(ffmpeg("-f s16le -ar 48000 -ac 1 -i tones.pcm -c:a " + codec + " film.mov"));
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    edit(film.movie, "gap 2 1");
    ASSERT_EQ(save(film.movie, inOnePiece, "saved.mov"), noErr);
    const MovieIn saved("saved.mov");
    ASSERT_TRUE(saved.movie);
    const std::vector<float> sound = extractSound(saved.movie, 0, 3 * rate);
    const auto loudest = [&](int from, int to) {
      return *std::max_element(sound.begin() + from, sound.begin() + to);
    };
    constexpr int packet = 1152;  // it goes on for less than one
    // There has to be sound in 10 ms that end one packet before the gap, samples 94368 to 94848,
    // and silence from one packet behind its beginning to one before its end. Between them the
    // codec may fade. 1152 samples are a packet of MP3; those of AAC have 1024.
    EXPECT_GT(loudest(2 * rate - packet - rate / 100, 2 * rate - packet), 0.1) << codec;
    EXPECT_LT(loudest(2 * rate + packet, 3 * rate - packet), 0.01) << codec;
  }
  ExitMovies();
}

// A packet builds upon those before it, which are missing there: each clip began with silence and noise.
TEST(FilmsForOthers, PlayCompressedSoundFromTheBeginningOfEachClip) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_symlink(DECODER, scratchFolder() / "halden/Components/decoder.so");
  EnterMovies();
  writeTones("tones.pcm", 300);
  // The clip that follows has the rate of the film or another one, and so can or cannot share the
  // description of its sound.
  for (const auto& [codec, next] :
       {std::pair{"libmp3lame", "48000"}, {"libmp3lame", "44100"}, {"aac", "48000"}, {"aac", "44100"}}) {
    SCOPED_TRACE(std::string(codec) + ' ' + next);
    const std::string tones = "-f s16le -ar 48000 -ac 1 -i tones.pcm -c:a " + std::string(codec) + " -ar ";
    ASSERT_TRUE(ffmpeg(tones + "48000 film.mov") && ffmpeg(tones + next + " clip.mov"));
    const MovieIn film("film.mov"), clip("clip.mov");
    ASSERT_TRUE(film.movie && clip.movie);
    // 2.017 seconds are 96816 samples, no multiple of 1024 or 1152, so the sound goes on in the
    // middle of a packet.
    edit(film.movie, "gap 2.017 1");
    ASSERT_EQ(InsertMovieSegment(clip.movie, film.movie, 0, GetMovieDuration(clip.movie),
                                 GetMovieDuration(film.movie)),
              noErr);
    ASSERT_EQ(save(film.movie, inOnePiece, "saved.mov"), noErr);
    const MovieIn saved("saved.mov");
    ASSERT_TRUE(saved.movie);
    const std::vector<float> sound = extractSound(saved.movie, 0, 8 * rate);
    // toneAt looks 10 ms to both sides, so this hears the stretch from 24 to 44 ms after the
    // beginning. Behind the gap the film goes on at 2.017, in quarter 8, with 300 + 800 Hz, an 11.
    // The clip begins at 6 seconds with its lowest tone, a 3.
    constexpr double soon = 0.034;
    EXPECT_NEAR(toneAt(sound, 3.017 + soon), 11, 1);
    EXPECT_NEAR(toneAt(sound, 1 + seconds + soon), 3, 1);
  }
  ExitMovies();
}
#endif

// Played by ffmpeg alone, so it needs no decoder in the library. The MP3 and AAC streams differ in
// rate and channels, and with them in what a silent packet has to look like.
TEST(FilmsForOthers, AreSilentInGapsOfCompressedSound) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  writeTones("tones.pcm", 300);
  for (const std::string codec :
       {"libmp3lame", "libmp3lame -ac 2 -ar 44100", "libmp3lame -ar 22050", "aac"}) {
    SCOPED_TRACE(codec);
    ASSERT_TRUE(ffmpeg("-f s16le -ar 48000 -ac 1 -i tones.pcm -c:a " + codec + " film.mov"));
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    edit(film.movie, "gap 2 1");
    ASSERT_EQ(save(film.movie, inOnePiece, "saved.mov"), noErr);
    Elsewhere before("film.mov"), saved("saved.mov");
    EXPECT_EQ(saved.sound(2.5), 0);
    EXPECT_EQ(saved.sound(1.6), before.sound(1.6));
    // Behind the gap everything is a second later than in the film before. In front of it the same
    // time is compared.
    EXPECT_EQ(saved.sound(3.6), before.sound(2.6));
  }
  ExitMovies();
}

// Some know no edits, and show all pictures that lead to a cut, one after the other.
TEST(FilmsForOthers, HardlyFallBehindTheirSoundWhereEditsAreUnknown) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=s=64x64:r=25 -frames:v 200 -pix_fmt yuv420p -c:v libx264 -g 250 clip.mov"));
  const Movie film = NewMovie(newMovieActive);
  // 40 clips of 5 pictures are 200, or 8 seconds. Each begins at picture 190, far behind the
  // beginning of its group: if all that leads there were stored each time, a player without edits
  // could show nearly 200 pictures for 5.
  constexpr int cuts = 40, perCut = 5;
  for (int i = 0; i < cuts; ++i) {
    const MovieIn clip("clip.mov");
    const TimeScale scale = GetMovieTimeScale(clip.movie);
    ASSERT_EQ(
        InsertMovieSegment(clip.movie, film, 190 * scale / 25, perCut * scale / 25, GetMovieDuration(film)),
        noErr);
  }
  ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
  DisposeMovie(film);
  // ffmpeg is told to leave the edits aside, and shows all that the track holds. At most 4
  // pictures more or less than the edited film are allowed.
  ASSERT_TRUE(ffmpeg("-ignore_editlist 1 -i saved.mov -r 25 -fps_mode cfr -pix_fmt gray -f rawvideo shown"));
  EXPECT_NEAR(static_cast<double>(read("shown").size()) / (64 * 64), cuts * perCut, 4);
  ExitMovies();
}

// Some play all packets, one after the other, and know neither edits nor times.
TEST(FilmsForOthers, HaveHardlyMorePacketsThanSoundThatIsHeard) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  writeTones("tones.pcm", 300);
  ASSERT_TRUE(ffmpeg("-f s16le -ar 48000 -ac 1 -i tones.pcm -c:a aac camera.mov"));
  ASSERT_TRUE(ffmpeg("-f s16le -ar 48000 -ac 1 -i tones.pcm -c:a aac -ar 44100 -ac 2 telephone.mov"));
  struct Case {
    const char* second;
    int clips;
    double start, length, pause;  // of each clip, in seconds
    double most;                  // what may be too much or too little in the whole film
  };
  // 0.31 seconds at 48000 are about 14.5 packets of 1024 samples. Fifteen for each clip would be
  // 10 ms too many, and 0.2 seconds after 20 clips, more than the 0.07 allowed: what one clip has
  // too much, others have to make up for. The other cases have whole files, long pauses, and two
  // rates with tiny pauses.
  for (const Case& one : {Case{"camera.mov", 20, 1, 0.31, 0, 0.07},
                          {"camera.mov", 8, 0, seconds, 0, 0.07},
                          {"camera.mov", 4, 1, 0.7, 0.5, 0.07},
                          {"telephone.mov", 16, 1, 0.83, 0.01, 0.05}}) {
    SCOPED_TRACE(std::to_string(one.clips) + ' ' + std::to_string(one.pause));
    const Movie film = NewMovie(newMovieActive);
    for (int i = 0; i < one.clips; ++i) {
      const MovieIn clip(i % 2 ? one.second : "camera.mov");
      const double scale = GetMovieTimeScale(clip.movie);
      const TimeValue end = GetMovieDuration(film);
      ASSERT_EQ(InsertMovieSegment(clip.movie, film, static_cast<TimeValue>(std::lround(one.start * scale)),
                                   static_cast<TimeValue>(std::lround(one.length * scale)), end),
                noErr);
      const auto pause = static_cast<TimeValue>(std::lround(one.pause * GetMovieTimeScale(film)));
      if (pause > 0 && i > 0) {
        // The clip was put in at this place a moment ago; the pause moves it back and comes to lie
        // between it and the one before.
        ASSERT_EQ(InsertEmptyMovieSegment(film, end, pause), noErr);
      }
    }
    const double length = static_cast<double>(GetMovieDuration(film)) / GetMovieTimeScale(film);
    ASSERT_EQ(save(film, inOnePiece, "saved.mov"), noErr);
    DisposeMovie(film);
    ASSERT_TRUE(ffmpeg("-ignore_editlist 1 -i saved.mov -ac 1 -ar 48000 -f s16le sound"));
    // Two bytes are a sample. The length contains the pauses, 4 * 0.7 + 3 * 0.5 = 4.3 seconds in
    // the third case, so they have to be there as packets, too.
    EXPECT_NEAR(static_cast<double>(read("sound").size()) / 2 / rate, length, one.most);
  }
  ExitMovies();
}

// Also where the titles have a ground of their own, and behind pauses.
TEST(FilmsForOthers, TellHowLongTheLastTitleIsRead) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  makeFilms(plain);
  for (const std::string steps : {"gap 0 3", "gap 2 3 gap 1 0.5", "gap 0 1 gap 3 4 gap 1.5 0.5"}) {
    SCOPED_TRACE(steps);
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    // makeFilms puts the titles behind the pictures and the two sounds. Changing their graphics
    // mode gives them a ground.
    const Media titles = GetTrackMedia(GetMovieIndTrack(film.movie, 4));
    const RGBColor black{};
    ASSERT_EQ(MediaSetGraphicsMode(GetMediaHandler(titles), copyMode, &black), noErr);
    edit(film.movie, steps);
    ASSERT_EQ(save(film.movie, inOnePiece, "saved.mov"), noErr);
    // The length of each title packet as it is stored. The gaps move the last title but do not
    // divide it, so it still lasts from 4 to 4.9 seconds of the source, which is 0.9.
    const std::vector<std::string> lengths =
        ffprobe("saved.mov", "packet=duration_time", "-select_streams s");
    ASSERT_FALSE(lengths.empty());
    EXPECT_NEAR(std::atof(lengths.back().c_str()), 0.9, 0.01);
  }
  ExitMovies();
}

TEST(FilmsForOthers, HaveNoTrackWithoutSamples) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  makeFilms(plain);
  const MovieIn film("film.mov");
  // What remains are 0.05 seconds behind the end of the last title at 4.9, so the track of the
  // titles has nothing left to store.
  edit(film.movie, "cut 0 4.95");  // there was the last title
  ASSERT_EQ(save(film.movie, inOnePiece, "saved.mov"), noErr);
  EXPECT_TRUE(ffmpeg("-i saved.mov -map 0 -c copy copied.mov"));
  ExitMovies();
}

TEST(FilmsForOthers, HaveTheTimeCodeOfTheirFirstPicture) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  ASSERT_TRUE(ffmpeg(
      "-f lavfi -i color=s=32x32:r=25 -t 20 -c:v rawvideo -pix_fmt rgb24 -timecode 01:00:00:00 film.mov"));
  // At 25 pictures a second 3.52 seconds are 88 pictures, 3 seconds and 13. In the last film only
  // the cut at 0 moves the beginning; those at the end and in the middle must not change the code.
  for (const auto& [steps, code] : {std::pair{"", "01:00:00:00"},
                                    {"cut 0 3.52", "01:00:03:13"},
                                    {"cut 12 8 cut 2 1 cut 0 1", "01:00:01:00"}}) {
    const MovieIn film("film.mov");
    edit(film.movie, steps);
    ASSERT_EQ(save(film.movie, inOnePiece, "saved.mov"), noErr);
    EXPECT_EQ(ffprobe("saved.mov", "stream_tags=timecode", "-select_streams v"),
              std::vector<std::string>{code})
        << steps;
  }
  ExitMovies();
}

// The times of pictures are rounded in the film: what begins with one begins with it for all.
TEST(FilmsForOthers, BeginClipsWithTheSamePicture) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  // Raw pictures, with a light that grows by 1 for each, so a clip that begins one picture too
  // early or late is seen as a difference of 1, and the values are compared exactly.
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i \"color=black:s=32x32:r=30000/1001,format=gray,geq=lum=20+N\" -f lavfi -i "
             "anullsrc=r=48000 -t 5 -c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le film.mov"));
  for (const int first : {31, 32, 33}) {
    SCOPED_TRACE(first);
    const MovieIn clip("film.mov"), film("film.mov");
    ASSERT_TRUE(clip.movie && film.movie);
    const TimeScale scale = GetMovieTimeScale(film.movie);
    // The first whole unit of the film's time at which the picture has begun. Rounding down would
    // fall into the one before: picture 31 begins at 1.03437 seconds, in a scale of 600 that is
    // 620.62, so 621 is taken.
    const auto start = static_cast<TimeValue>(std::ceil(first * 1001 / 30000.0 * scale));
    ASSERT_EQ(InsertMovieSegment(clip.movie, film.movie, start, scale / 2, scale), noErr);
    ASSERT_EQ(save(film.movie, inOnePiece, "saved.mov"), noErr);
    Elsewhere elsewhere("saved.mov");
    // Looks at the middle of the first, the second and the eleventh picture of the clip, which was
    // put in at 1 second. The last of them, at about 1.35, is still inside of its half second.
    for (const int later : {0, 1, 10})
      EXPECT_EQ(elsewhere.picture(1 + (later + 0.5) * 1001 / 30000), 20 + first + later) << later;
  }
  ExitMovies();
}
