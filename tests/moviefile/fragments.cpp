// Movies that are written in fragments, read back atom by atom, and opened as any client does.
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <optional>

#include "foundation/aliases.h"
#include "host/aliases.h"
#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/flattening.h"
#include "kinemo/media_samples.h"
#include "kinemo/opening.h"
#include "moviefile/flattening/fragment_file.h"
#include "tests/editing/film.h"
#include "tests/output/keys.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/host_folder.h"

namespace {

// Reads four bytes, most significant first. The range is checked again before the copy, because
// EXPECT_LE reports a failure but does not leave the function.
std::uint32_t numberAt(const std::string& bytes, std::size_t at) {
  Big<std::uint32_t> number;
  EXPECT_LE(at + sizeof number, bytes.size());
  if (at + sizeof number <= bytes.size()) std::memcpy(&number, &bytes[at], sizeof number);
  return number;
}

// Calls see(type, contents, place of the contents) for each atom; they must fill the bytes exactly.
template <typename See>
void forEachAtom(const std::string& bytes, See see) {
  // A size counts its own eight bytes of header, so contents are size - 8 long. Sizes 0 and 1,
  // which have special meanings in the format, fail here like all others below 8; this also makes
  // sure that the loop moves on.
  for (std::size_t at = 0; at < bytes.size();) {
    const std::size_t size = numberAt(bytes, at);
    ASSERT_GE(size, 8u) << "at " << at;
    ASSERT_LE(at + size, bytes.size()) << bytes.substr(at + 4, 4);
    see(bytes.substr(at + 4, 4), bytes.substr(at + 8, size - 8), at + 8);
    at += size;
  }
}

// A letter for the colour of a picture, in lower case when it is no key frame.
char letterOf(const char* pixel, bool isSync) {
  // The first byte of a pixel is not looked at. The first of the next three that is not zero
  // decides, so 0 1 0 0 gives R and four zeros give K.
  const char letter = pixel[1] ? 'R' : pixel[2] ? 'G' : pixel[3] ? 'B' : 'K';
  return isSync ? letter : static_cast<char>(letter + 'a' - 'A');
}

// What a track shows at each moment.
std::string shownBy(Track track) {
  // One letter for each unit of the movie's time: a picture of 10 units gives ten equal letters, a
  // gap gives dots, and a sample that cannot be read gives a question mark. Strings made this way
  // can be compared, cut and joined by time.
  std::string all;
  const OwnedHandle data(QRMemNewHandle(0));
  for (TimeValue time = 0; time < GetTrackDuration(track); ++time) {
    const TimeValue mediaTime = TrackTimeToMediaTime(time, track);
    std::int16_t flags = 0;
    Size size = 0;
    // An empty edit has no media time, which the Movie Toolbox reports as a negative one.
    if (mediaTime < 0) {
      all += '.';
    } else if (GetMediaSample(GetTrackMedia(track), data, 0, &size, mediaTime, nullptr, nullptr, nullptr,
                              nullptr, 1, nullptr, &flags) == noErr) {
      all += letterOf(*Handle{data}, !(flags & sampleIsNotSync));
    } else {
      all += '?';
    }
  }
  return all;
}

// The movie of a file whose fragments do not count.
Movie firstPartOf(std::string bytes, const FSSpec& file) {
  // Renames the atom that announces fragments. The new name is as long as the old one, so the
  // offsets of the samples stay right. A file without that atom is opened as it is. The caller
  // disposes of the movie.
  if (const std::size_t extends = bytes.find("mvex"); extends != std::string::npos) {
    bytes.replace(extends, 4, "skip");
  }
  std::ofstream((scratchFolder() / "first.mov").string(), std::ios::binary) << bytes;
  FSSpec first = file;
  NativePathNameToFSSpec((scratchFolder() / "first.mov").c_str(), &first);
  OwnedHandle alias;
  EXPECT_EQ(NewAliasMinimal(&first, alias.out()), noErr);
  Movie movie = nullptr;
  EXPECT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, alias, 'alis'), noErr);
  return movie;
}

// What holds for a sample unless something nearer to it says otherwise: trex gives the values for
// a track, tfhd can replace them for one fragment, and trun for single samples.
struct Defaults {
  std::uint32_t duration, size, flags;
};

// Adds what the fragments of a file show to what the first part does.
class FragmentReader {
 public:
  // The whole file is read here, in its own order: moov has to come before the first moof, because
  // the fragments fall back on the defaults that readMovie collects. The reader keeps a reference
  // to the bytes, so they must live as long as the constructor runs.
  explicit FragmentReader(const std::string& bytes) : bytes_(bytes) {
    forEachAtom(bytes, [&](const std::string& type, const std::string& contents, std::size_t) {
      atoms += (atoms.empty() ? "" : " ") + type;
      if (type == "moov") readMovie(contents);
      if (type == "moof") readFragment(contents);
    });
  }
  // The names of the outermost atoms in the order of the file, with a space between them.
  std::string atoms;
  std::vector<std::uint32_t> numbers;          // of the fragments
  // Letters as in shownBy, but one for each unit of the media's time. They can be compared with
  // those of a movie where both scales are the same.
  std::map<std::uint32_t, std::string> shown;  // by track
  // From mehd; it stays 0 when the file has no such atom.
  std::uint32_t duration = 0;

 private:
  void readMovie(const std::string& movie) {
    forEachAtom(movie, [&](const std::string& type, const std::string& contents, std::size_t) {
      if (type != "mvex") return;
      forEachAtom(contents, [&](const std::string& part, const std::string& fields, std::size_t) {
        // The first four bytes of these atoms are version and flags, so the fields begin at 4.
        if (part == "mehd") duration = numberAt(fields, 4);
        if (part != "trex") return;
        EXPECT_EQ(numberAt(fields, 8), 1u);
        // The track is at 4, the number of its sample description at 8, then follow duration, size
        // and flags at 12, 16 and 20.
        defaults_[numberAt(fields, 4)] = {numberAt(fields, 12), numberAt(fields, 16), numberAt(fields, 20)};
      });
    });
  }

  void readFragment(const std::string& fragment) {
    forEachAtom(fragment, [&](const std::string& type, const std::string& contents, std::size_t) {
      if (type == "mfhd") numbers.push_back(numberAt(contents, 4));
      if (type != "traf") return;
      // These three outlive the calls for the single parts: tfhd sets them, and the runs behind it
      // in the same traf use them. A second run adds to the same track.
      Defaults own{};
      std::uint32_t track = 0;
      std::size_t base = 0;
      forEachAtom(contents, [&](const std::string& part, const std::string& fields, std::size_t) {
        std::size_t at = 4;
        // Moves on first and then reads where it was: the first call sets at to 8 and reads the
        // number at 4, just behind the flags.
        const auto next = [&] { return numberAt(fields, (at += 4) - 4); };
        const std::uint32_t flags = numberAt(fields, 0);
        if (part == "tfhd") {
          track = next();
          // A copy, so that what this fragment changes does not reach the next one.
          own = defaults_[track];
          // The offset has 64 bits. The files of these tests are small, so its upper half must be
          // zero and the lower one is enough.
          if (flags & 0x1) {
            EXPECT_EQ(next(), 0u);
            base = next();
          }
          // The number of the sample description is skipped, but it has to be read to get to the
          // fields behind it.
          if (flags & 0x2) next();
          if (flags & 0x8) own.duration = next();
          if (flags & 0x10) own.size = next();
          // This flag says that the fragment is a pause: it has a duration but no samples, and
          // gives as many dots.
          if (flags & 0x10000) shown[track] += std::string(own.duration, '.');
          return;
        }
        // The decode time is left out here. PlayAtTheSameTimesForOtherPrograms looks at what it
        // does. Whatever is neither tfhd nor tfdt is read as a run.
        if (part == "tfdt") return;
        const std::uint32_t count = next();
        // The offset in the run counts from the base that tfhd gave.
        std::size_t place = base + next();
        std::optional<std::uint32_t> first;
        if (flags & 0x4) first = next();
        for (std::uint32_t i = 0; i < count; ++i) {
          Defaults sample = own;
          // These flags are for the first sample alone, typically a key frame before a row of
          // differences.
          if (i == 0 && first) sample.flags = *first;
          if (flags & 0x100) sample.duration = next();
          if (flags & 0x200) sample.size = next();
          if (flags & 0x400) sample.flags = next();
          // The letter is taken from the first four bytes of a sample, so these must be in the
          // file.
          ASSERT_LE(place + 4, bytes_.size());
          // Flags of zero mean a key frame and give a capital letter. A sample of duration 10 adds
          // ten letters.
          shown[track] += std::string(sample.duration, letterOf(&bytes_[place], sample.flags == 0));
          // The samples of a run lie one behind the other, so the sizes alone lead to the next.
          place += sample.size;
        }
        // Fails also when a run has a field that is not read above, such as display offsets, since
        // its bytes would be left over.
        EXPECT_EQ(at, fields.size());
      });
    });
  }

  const std::string& bytes_;
  std::map<std::uint32_t, Defaults> defaults_;
};

// Writes a movie to one file in the scratch folder and reads it back. A test sets the members
// below before it calls flatten, and answer hands them to the flattening as it asks for them. They
// keep their values from one flatten to the next within a test.
class Fragments : public testing::Test {
 protected:
  // What the client's procedure answers.
  std::map<OSType, std::int64_t> durations{{'mfid', 30}, {'mffd', 20}};
  // A property that is missing here is passed on to others, which is not the same as answering
  // false.
  std::map<OSType, bool> switches{{'mfrg', true}};
  std::uint32_t trackFlags = 0;
  // Asked last, for properties that are in neither map and are not 'tfss'. When it is empty, the
  // answer is flattenNotGiven.
  std::function<OSErr(OSType, void*)> others;

  Fragments() {
    EnterMovies();
    NativePathNameToFSSpec(path_.c_str(), &file_);
    EXPECT_EQ(KMNewAlias_priv(&file_, alias_.out(), false), noErr);
  }
  ~Fragments() override {
    std::filesystem::remove(path_);
    ExitMovies();
  }

  // Hands over this object as the reference value, from which the static procedure gets back to
  // the members.
  OSErr flatten(Movie movie) {
    return FlattenMovieDataWithProc(movie, alias_, 'alis', answer, static_cast<Fragments*>(this));
  }
  std::string bytes() const {
    std::ifstream stream(path_, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  // The caller disposes of the movie.
  Movie open() const {
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, alias_, 'alis'), noErr);
    return movie;
  }
  // Other programs know no gaps: a film in one piece has black pictures there.
  std::string expectedOf(Track track) {
    std::string shown = shownBy(track);
    // With fragments the end is 0 and nothing is replaced. Otherwise only gaps between pictures
    // change, not those before the first or behind the last: "..RR..G." becomes "..RRKKG.", with a
    // first place of 2 and an end of 7.
    const std::size_t end = switches['mfrg'] ? 0 : shown.find_last_not_of('.') + 1;
    std::replace(shown.begin() + static_cast<std::ptrdiff_t>(std::min(shown.find_first_not_of('.'), end)),
                 shown.begin() + static_cast<std::ptrdiff_t>(end), '.', 'K');
    return shown;
  }
  // All tracks of the file show what those of the movie do.
  void expectSame(Movie movie, const std::string& what) {
    // Checks the file in two ways. First the letters of the first part and those of the fragments
    // are joined and compared, which does not depend on how the library opens fragments; then the
    // library opens the file as a whole.
    const std::string all = bytes();
    FragmentReader fragments(all);
    Movie first = firstPartOf(all, file_);
    ASSERT_NE(first, nullptr) << what;
    ASSERT_EQ(GetMovieTrackCount(first), GetMovieTrackCount(movie));
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      Track track = GetMovieIndTrack(movie, i);
      // The tracks of the fragments are found by ID, which the file must have kept. A track
      // without fragments gets an empty string.
      const std::string& later = fragments.shown[static_cast<std::uint32_t>(GetTrackID(track))];
      const std::string expected = expectedOf(track);
      // Who knows no fragments sees the last picture in their place.
      const std::size_t firstSize = expected.size() - std::min(expected.size(), later.size());
      EXPECT_EQ(shownBy(GetMovieIndTrack(first, i)).substr(0, firstSize) + later, expected)
          << what << ", track " << i;
    }
    DisposeMovie(first);
    Movie opened = open();
    ASSERT_EQ(GetMovieTrackCount(opened), GetMovieTrackCount(movie)) << what;
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      EXPECT_EQ(shownBy(GetMovieIndTrack(opened, i)), expectedOf(GetMovieIndTrack(movie, i)))
          << what << " opened";
    }
    // Adding the fragments while opening must not count as an edit by the client.
    EXPECT_FALSE(HasMovieChanged(opened)) << what;
    DisposeMovie(opened);
  }

  const std::string path_ = (scratchFolder() / "fragments.mov").string();
  FSSpec file_;
  OwnedHandle alias_;

 private:
  // Looks in durations, then in switches, then for the track settings, and asks others last. A
  // property that is in one of the maps therefore does not reach others.
  static OSErr answer(OSType, OSType property, std::uint32_t size, void* value, Word, Word refCon) {
    Fragments& test = *refCon.to<Fragments*>();
    if (const auto found = test.durations.find(property); found != test.durations.end()) {
      EXPECT_EQ(size, sizeof(TimeRecord));
      *static_cast<TimeRecord*>(value) = {found->second, 600, nullptr};
      return noErr;
    }
    if (const auto found = test.switches.find(property); found != test.switches.end()) {
      // A switch is a single byte.
      EXPECT_EQ(size, 1u);
      *static_cast<std::uint8_t*>(value) = found->second;
      return noErr;
    }
    if (property == 'tfss') {
      static_cast<FlattenTrackSettings*>(value)->flags = test.trackFlags;
      return noErr;
    }
    // flattenNotGiven says that the client has no opinion, so the flattening uses its own value.
    return test.others ? test.others(property, value) : flattenNotGiven;
  }
};

// One more picture, which is decoded after the one before it.
void addDifference(Track track, std::int32_t from) {
  Media media = GetTrackMedia(track);
  const OwnedHandle description(QRMemNewHandle(0));
  TimeValue time = 0, duration = 0;
  std::int32_t offset = 0;
  Size size = 0;
  const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  // Gets where the data of the sample at this time lies, how long it lasts and its description. No
  // data is copied: the new sample points to the same bytes, but is marked as not being a key
  // frame, so it shows the same colour in a small letter.
  ASSERT_EQ(GetMediaSampleReference(media, &offset, &size, from, nullptr, &duration, of, nullptr, 1, nullptr,
                                    nullptr),
            noErr);
  ASSERT_EQ(AddMediaSampleReference(media, offset, size, duration, of, 1, sampleIsNotSync, &time), noErr);
  // A start of -1 means the end of the track, and 0x10000 is the normal speed as a fixed-point
  // number.
  ASSERT_EQ(InsertMediaIntoTrack(track, -1, time, duration, 0x10000), noErr);
}

}  // namespace

// Each film has nine pictures of 10 units. The first part lasts 30 and each fragment 20, so the
// unchanged film has fragments at 30, 50 and 70. The edits that expect 0 are those for which the
// film is written in one piece although fragments were asked for; it must still show the same.
TEST_F(Fragments, ShowWhatTheMovieShows) {
  const struct {
    const char* what;
    void (*edit)(Track);
    // After 15 units are cut, 75 are left, and the last picture begins at 65. Nothing begins
    // between 70 and 75, so there are 2 fragments and not 3.
    std::size_t fragments;
  } cases[] = {
      {"as it is", [](Track) {}, 3},
      {"begins later, inside of a picture", [](Track track) { DeleteTrackSegment(track, 0, 15); }, 2},
      {"ends the first part inside of a picture", [](Track track) { DeleteTrackSegment(track, 0, 4); }, 3},
      {"put together from pieces",
       [](Track track) {
         // 90 - 14 + 25 makes 101 units, and fragments at 30, 50, 70 and 90.
         DeleteTrackSegment(track, 33, 14);
         InsertMediaIntoTrack(track, 36, 2, 25, 0x10000);
       },
       4},
      {"nothing around the end of the first part",
       [](Track track) { InsertEmptyTrackSegment(track, 20, 15); }, 4},
      {"nothing at first", [](Track track) { InsertEmptyTrackSegment(track, 0, 45); }, 5},
      {"slowed down before", [](Track track) { ScaleTrackSegment(track, 0, 10, 20); }, 4},
      {"slowed down later", [](Track track) { ScaleTrackSegment(track, 50, 10, 20); }, 0},
      {"begins between key frames later",
       [](Track track) {
         // The two differences last from 90 to 110. The cut from 80 to 95 makes an edit begin in
         // the middle of the first one, which cannot be decoded without the picture before it.
         addDifference(track, 0);
         addDifference(track, 10);
         DeleteTrackSegment(track, 80, 15);
       },
       0},
      {"shown in another order later",
       [](Track track) {
         // The samples are decoded at 90 and 100, and their offsets of 10 and -10 exchange the
         // order in which they are shown. No edit uses them; that the media has such samples is
         // enough for a film in one piece.
         Media media = GetTrackMedia(track);
         const OwnedHandle description(QRMemNewHandle(0));
         const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
         GetMediaSampleDescription(media, 1, of);
         BeginMediaEdits(media);
         for (const TimeValue64 offset : {10, -10}) {
           // The closing zero of the literal is the fourth byte of the pixel.
           AddMediaSample2(media, "\0\1\0", 4, 10, offset, of, 1, 0, nullptr);
         }
         EndMediaEdits(media);
       },
       0},
      {"short", [](Track track) { DeleteTrackSegment(track, 30, 60); }, 0},
  };
  // A fragment in which nothing begins is not there.
  for (const auto& [hasFragments, allowsFreeAtoms] : {std::pair{true, true}, {true, false}, {false, true}}) {
    switches['mfrg'] = hasFragments;
    switches['frea'] = allowsFreeAtoms;
    for (const auto& one : cases) {
      Film film("rgbkrgbkr");
      one.edit(GetMovieIndTrack(film, 1));
      ASSERT_EQ(flatten(film), noErr) << one.what;
      expectSame(film, one.what);
      const std::string all = bytes();
      const FragmentReader reader(all);
      const std::size_t fragments = hasFragments ? one.fragments : 0;
      EXPECT_EQ(reader.numbers.size(), fragments) << one.what;
      const auto duration = static_cast<std::uint32_t>(GetMovieDuration(film));
      // The length of the whole film is written for fragments; a film in one piece has no mehd,
      // and the reader says 0.
      EXPECT_EQ(reader.duration, fragments ? duration : 0) << one.what;
    }
  }
}

// The first part ends with a picture of which an edit shows only a part, and a gap follows it.
TEST_F(Fragments, HaveTheirPausesOnce) {
  // Times in units of the track, as they are when the edit is made.
  struct Stretch {
    TimeValue start, duration;
  };
  const struct {
    Stretch cuts[2], gap;
  } cases[] = {{{{47, 1}, {6, 12}}, {59, 14}}, {{{37, 2}, {19, 1}}, {38, 10}}};
  for (const auto& one : cases) {
    const Film film("rgbkrgbkr");
    const Track track = GetMovieIndTrack(film, 1);
    // The later cut comes first, so that it does not move the place of the other one. In the
    // second film the picture that began at 30 then begins at 29, runs over the end of the first
    // part at 30, and has a break between two edits at 36.
    for (const Stretch& cut : one.cuts) DeleteTrackSegment(track, cut.start, cut.duration);
    InsertEmptyTrackSegment(track, one.gap.start, one.gap.duration);
    ASSERT_EQ(flatten(film), noErr);
    Movie opened = open();
    // A pause that is counted twice would show as more dots and a longer track.
    EXPECT_EQ(shownBy(GetMovieIndTrack(opened, 1)), shownBy(track));
    DisposeMovie(opened);
  }
}

TEST_F(Fragments, LieBehindWhatDescribesThem) {
  const Film film("rgbkr");
  ASSERT_EQ(flatten(film), noErr);
  // 50 units make a first part of 30 and one fragment of 20. The reader is done with the bytes
  // when its constructor returns, so a temporary string is enough.
  EXPECT_EQ(FragmentReader(bytes()).atoms, "moov free free mdat moof free free mdat");
  switches['frea'] = false;
  // The shorter file replaces the longer one; nothing of the former may be left at its end.
  ASSERT_EQ(flatten(film), noErr);
  EXPECT_EQ(FragmentReader(bytes()).atoms, "moov mdat moof mdat");
  switches['mfrg'] = false;
  ASSERT_EQ(flatten(film), noErr);
  EXPECT_EQ(FragmentReader(bytes()).atoms, "moov mdat");
  expectSame(film, "without fragments");
}

TEST_F(Fragments, CanBeWrittenInManyWays) {
  Film film("rgbkrgb");
  Track first = GetMovieIndTrack(film, 1);
  // Four differences in a row make the track 110 units long, with fragments that do not begin with
  // a key frame.
  for (const TimeValue from : {0, 0, 10, 20}) addDifference(first, from);
  film.addTrack("bbbbbbrgbkrg", 1);
  // The other track is 113 units long after this and its pictures no longer begin at the same
  // times as those of the first.
  DeleteTrackSegment(GetMovieIndTrack(film, 2), 50, 7);
  durations['indr'] = 10;
  for (const bool interleaves : {true, false}) {
    switches['inlt'] = interleaves;
    // Single flags first; the last value has all of them together.
    for (const std::uint32_t flags :
         {0u, 0x4u, 0x8u, 0x10u, 0x40u, 0x80u, 0x200u, 0x2000u, 0x4000u, 0x62DCu}) {
      trackFlags = flags;
      ASSERT_EQ(flatten(film), noErr);
      expectSame(film, "flags " + std::to_string(flags));
    }
  }
}

// A sound has many samples in a run, and times that the movie cannot tell.
TEST_F(Fragments, KeepSoundWithThePictures) {
  Film film("rgbkrgb");
  // An empty track, which makes the sound the third one. It must be kept in the file, as the sound
  // is looked for at the same place there.
  ASSERT_NE(NewMovieTrack(film, 0, 0, 0), nullptr);
  const MemoryTrack sound(film, 'soun', Rect{});
  const OwnedHandle description(QRMemNewHandleClear(sizeof(SoundDescription)));
  auto& format = **reinterpret_cast<SoundDescriptionHandle>(Handle{description});
  format.size = sizeof format;
  format.format = 'twos';
  format.channelCount = 2;
  format.sampleSize = 16;
  // The rate is a fixed-point number with 16 bits for the fraction.
  format.sampleRate = 1500u << 16;
  ASSERT_EQ(SetMediaTimeScale(sound.media, 1500), noErr);
  std::string samples;
  // One sample has two channels of two bytes and so looks like a pixel: the first 25 give R, the
  // next 25 give G, and so on. The length is given because the literals contain zeros.
  for (int i = 0; i < 175; ++i) samples += std::string(i % 50 < 25 ? "\0\1\0\0" : "\0\0\1\0", 4);
  ASSERT_EQ(BeginMediaEdits(sound.media), noErr);
  ASSERT_EQ(AddMediaSample2(sound.media, samples.data(), 700, 1, 0,
                            reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 175, 0, nullptr),
            noErr);
  ASSERT_EQ(EndMediaEdits(sound.media), noErr);
  // 175 samples at 1500 per second last 70 units of the movie, 2.5 samples for each unit.
  ASSERT_EQ(InsertMediaIntoTrack(sound, 0, 0, 175, 0x10000), noErr);
  DeleteTrackSegment(sound, 41, 7);
  // The cut from 41 to 48 leaves 41 units from sample 0 and 22 units from sample 120, which is 48
  // times 2.5.
  ASSERT_EQ(editsOf(sound), "41@0 22@120");

  durations['mfid'] = 33;
  ASSERT_EQ(flatten(film), noErr);
  const std::string all = bytes();
  FragmentReader fragments(all);
  Movie first = firstPartOf(all, file_);
  ASSERT_NE(first, nullptr);
  // 33 units of the movie are 82.5 samples. The one that is cut there belongs to the first part.
  EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(first, 3))), 83);
  const std::string& later = fragments.shown[static_cast<std::uint32_t>(GetTrackID(sound))];
  std::string expected;
  for (int i = 83; i < 175; ++i) {
    // The first edit ends after 102.5 samples, so sample 102 is still in and 103 is out. The
    // second begins at 120. That leaves 20 and 55 samples for the fragments.
    if (i < 103 || i >= 120) expected += i % 50 < 25 ? 'R' : 'G';
  }
  EXPECT_EQ(later, expected);
  DisposeMovie(first);
}

// The media has no exact times for these cuts.
TEST_F(Fragments, LastAsLongAsTheirEdits) {
  Film film("r");
  const MemoryTrack pictures(film, 'vide', Rect{0, 0, 1, 1});
  ASSERT_EQ(SetMediaTimeScale(pictures.media, 60), noErr);
  // At a scale of 60 a picture of one unit lasts 10 units of the movie, 400 for the track.
  for (int i = 0; i < 40; ++i) pictures.add(std::vector{i % 2 ? red : green}, 1);
  // Each cut takes 6 units, which is 0.6 of a media unit. The 17 cuts leave 298 units.
  for (TimeValue time = 35; time < 235; time += 12) DeleteTrackSegment(pictures, time, 6);
  ASSERT_EQ(flatten(film), noErr);
  Movie opened = open();
  // Without this the test could pass with a film in one piece.
  EXPECT_NE(bytes().find("moof"), std::string::npos);
  // The tolerance is one unit of the media. It is for the whole track, so the roundings of the
  // single edits must not add up.
  EXPECT_NEAR(GetTrackDuration(GetMovieIndTrack(opened, 2)), GetTrackDuration(pictures), 10);
  DisposeMovie(opened);
}

// Neither do they run away from the other tracks at each gap.
TEST_F(Fragments, GoOnAfterGapsWhereTheirEditsDo) {
  Film film("r");
  const MemoryTrack pictures(film, 'vide', Rect{0, 0, 1, 1});
  ASSERT_EQ(SetMediaTimeScale(pictures.media, 30), noErr);
  for (int i = 0; i < 60; ++i) pictures.add(std::vector{i % 2 ? red : green}, 1);
  // A media unit is 20 units of the movie here, so a gap of 25 lasts 1.25 of them.
  for (TimeValue time = 31; time < 1500; time += 80) InsertEmptyTrackSegment(pictures, time, 25);
  const auto gapsOf = [](Track track) {
    std::vector<TimeValue> ends;
    for (std::int32_t i = 1; i < GetTrackEditCount(track); ++i) {
      TimeValue start = 0, duration = 0, mediaTime = 0;
      GetTrackEditInfo(track, i, &start, &duration, &mediaTime, nullptr, nullptr);
      // The end of a gap is where the next picture has to begin, and the comparison below allows
      // no difference there.
      if (mediaTime < 0) ends.push_back(start + duration);
    }
    return ends;
  };
  ASSERT_EQ(flatten(film), noErr);
  Movie opened = open();
  EXPECT_NE(bytes().find("moof"), std::string::npos);
  EXPECT_EQ(gapsOf(GetMovieIndTrack(opened, 2)), gapsOf(pictures));
  // Makes sure that the lists that were compared are not empty.
  EXPECT_GT(gapsOf(pictures).size(), 10u);
  DisposeMovie(opened);
}

// Other programs know nothing of the pauses, but of the time at which each fragment is decoded. Films without
// these times open as they always did.
TEST_F(Fragments, PlayAtTheSameTimesForOtherPrograms) {
  const struct {
    const char* what;
    void (*edit)(Track);
    std::vector<TimeValue> begin;  // the samples of the fragments
    // How long its edits last, where they play other times of the media: a first picture that is cut begins when
    // it is seen, and one that is slowed down lasts longer itself.
    std::vector<TimeValue> lengths = {};
  } cases[] = {
      {"as it is", [](Track) {}, {30, 40, 50}},
      {"nothing at first",
       [](Track track) { InsertEmptyTrackSegment(track, 0, 45); },
       {45, 55, 65, 75, 85, 95}},
      {"nothing in the first part",
       [](Track track) { InsertEmptyTrackSegment(track, 10, 10); },
       {30, 40, 50, 60}},
      {"nothing later, twice",
       [](Track track) {
         // The later gap is made first, as it would be moved by the other. The result has pictures
         // at 30, 55 and 90, with gaps from 40 to 55 and from 65 to 90.
         InsertEmptyTrackSegment(track, 50, 25);
         InsertEmptyTrackSegment(track, 40, 15);
       },
       {30, 55, 90}},
      {"nothing for a day",
       [](Track track) { InsertEmptyTrackSegment(track, 40, 51'840'000); },
       {30, 51'840'040, 51'840'050}},
      {"the first part ends with half a picture",
       [](Track track) {
         // 25 to 30 shows the first half of the picture that began at 30; the second half is cut
         // out, so the next picture begins at 30.
         DeleteTrackSegment(track, 0, 5);
         DeleteTrackSegment(track, 30, 5);
       },
       {30, 40},
       {50}},
      {"slowed down before",
       [](Track track) { ScaleTrackSegment(track, 0, 10, 20); },
       {30, 40, 50, 60},
       {70}},
  };
  // Once the media counts as the movie does, and once 150 times as finely. A picture lasts 10
  // units of the movie in both.
  for (const TimeScale scale : {600, 90'000}) {
    for (const auto& one : cases) {
      SCOPED_TRACE(one.what + (" " + std::to_string(scale)));
      Film film("rgbkrgbkr");
      const MemoryTrack pictures(film, 'vide', Rect{0, 0, 1, 1});
      ASSERT_EQ(SetMediaTimeScale(pictures.media, scale), noErr);
      for (int i = 0; i < 6; ++i) pictures.add(std::vector{i % 2 ? red : green}, scale / 60);
      one.edit(pictures);
      ASSERT_EQ(flatten(film), noErr);
      const std::string all = bytes();
      std::string former = all;
      // A name of the same length leaves all offsets as they are, and readers pass over the atom.
      for (std::size_t at = 0; (at = former.find("tfdt", at)) != all.npos;) former.replace(at, 4, "skip");
      // The file with the times has to come last, because ffprobe reads what is left in it below.
      for (const std::string& film : {former, all}) {
        std::ofstream(path_, std::ios::binary) << film;
        Movie opened = open();
        const Track track = GetMovieIndTrack(opened, 2);
        if (one.lengths.empty()) {
          EXPECT_EQ(editsOf(track), editsOf(pictures)) << (film == all);
        } else {
          std::vector<TimeValue> lengths;
          for (std::int32_t i = 0; i < (*track)->edits.count; ++i)
            lengths.push_back(trackEdits(track)[i].trackDuration);
          EXPECT_EQ(lengths, one.lengths) << (film == all);
        }
        DisposeMovie(opened);
      }
      if (!hasFFmpeg()) continue;
      std::vector<TimeValue> begin;
      // ffprobe counts streams from 0, so this is the second track. Its seconds are turned into
      // units of the movie.
      for (const std::string& time : ffprobe(path_, "packet=pts_time", "-select_streams 1"))
        begin.push_back(static_cast<TimeValue>(std::lround(std::stod(time) * 600)));
      ASSERT_GE(begin.size(), one.begin.size());
      // The first packets belong to the first part of the file. Those of the fragments are at the
      // end, as many as are expected.
      begin.erase(begin.begin(), begin.end() - static_cast<std::ptrdiff_t>(one.begin.size()));
      EXPECT_EQ(begin, one.begin);
    }
  }
}

// Other players stop where the edits end. Films of other brands are opened in another way.
TEST_F(Fragments, HaveAnEditAsLongAsTheFilm) {
  const Film film("rgbkr");
  others = [](OSType property, void* value) -> OSErr {
    if (property != 'ftyp') return flattenNotGiven;
    return QRMemPtrToHand("\0\0\0\024ftypkm  \0\0\0\0km  ", static_cast<Handle*>(value), 20);
  };
  // All these times lie behind the first 30 units, so they are right only if they are not cut to
  // the length of the first part.
  SetMoviePosterTime(film, 45);
  SetMoviePreviewTime(film, 35, 10);
  SetMovieSelection(film, 40, 5);
  ASSERT_EQ(flatten(film), noErr);
  Movie marked = open();
  TimeValue preview = 0, selection = 0, previewed = 0, selected = 0;
  GetMoviePreviewTime(marked, &preview, &previewed);
  GetMovieSelection(marked, &selection, &selected);
  EXPECT_EQ((std::vector{GetMoviePosterTime(marked), preview, previewed, selection, selected}),
            (std::vector{45, 35, 10, 40, 5}));
  DisposeMovie(marked);
  std::string all = bytes();
  const std::size_t edits = all.find("elst");
  ASSERT_NE(edits, all.npos);
  // The place found is that of the name. Version and flags follow at 4, the number of edits at 8
  // and the duration of the first at 12. It counts all five pictures, though the first part has
  // three.
  EXPECT_EQ(numberAt(all, edits + 8), 1u);
  EXPECT_EQ(numberAt(all, edits + 12), 50u);
  for (const std::string brand : {"km  ", "isom"}) {
    // The file begins with ftyp, which has its main brand at 8 and the compatible one at 16.
    all.replace(8, 4, brand).replace(16, 4, brand);
    std::ofstream(path_, std::ios::binary) << all;
    Movie opened = open();
    EXPECT_EQ(shownBy(GetMovieIndTrack(opened, 1)), shownBy(GetMovieIndTrack(film, 1))) << brand;
    DisposeMovie(opened);
  }
}

// A picture that is shown for days takes no longer than any other.
TEST_F(Fragments, OnlyCountThoseInWhichNothingBegins) {
  Film film;
  const MemoryTrack pictures(film, 'vide', Rect{0, 0, 1, 1});
  // The pictures begin at 0, 20 and 2,000,000,020.
  for (const TimeValue duration : {20, 2'000'000'000, 20}) pictures.add(std::vector{red}, duration);
  durations = {{'mfid', 10}, {'mffd', 10}};
  ASSERT_EQ(flatten(film), noErr);
  const std::string all = bytes();
  std::vector<std::uint32_t> numbers;
  // Not done with FragmentReader, which would make a string with a letter for each of the two
  // thousand million units.
  for (std::size_t at = 0; (at = all.find("mfhd", at)) != all.npos; ++at)
    numbers.push_back(numberAt(all, at + 8));
  // The first part ends at 10 and fragments last 10. Fragment 1 would be from 10 to 20, where
  // nothing begins. The picture at 20 is in number 2, and the one at 2,000,000,020 in number
  // 200,000,002. Numbers without a fragment are counted but not written.
  EXPECT_EQ(numbers, (std::vector<std::uint32_t>{2, 200'000'002}));
}

TEST_F(Fragments, LetTheClientChangeTheAtoms) {
  const Film film("rgbkr");
  const auto atomOf = [](const std::string& bytes) {
    Handle atom = nullptr;
    QRMemPtrToHand(bytes.data(), &atom, static_cast<Size>(bytes.size()));
    return atom;
  };
  const std::string more("\0\0\0\014skipmore", 12);
  others = [&](OSType property, void* value) -> OSErr {
    if (property == 'ftyp')
      *static_cast<Handle*>(value) = atomOf(std::string("\0\0\0\024ftypkm  \0\0\0\0km  ", 20));
    if (property == 'uuid') *static_cast<Handle*>(value) = atomOf(std::string("\0\0\0\010uuid", 8));
    // The client announces here how much longer it will make the movie atom, 12 bytes, and adds
    // them when it gets the atom itself. ReplaceAFileOnlyWhenTheyAreWhole shows that an atom that
    // grows unannounced is an error.
    if (property == 'cfml') static_cast<FlattenMovieAtom*>(value)->length += 12;
    if (property == 'cfma') {
      const Handle atom = *static_cast<Handle*>(value);
      // Growing the handle can move its contents, so they are looked up afterwards, to write the
      // new size into the first four bytes.
      QRMemPtrAndHand(more.data(), atom, 12);
      *reinterpret_cast<Big<std::uint32_t>*>(*atom) = static_cast<std::uint32_t>(QRMemGetHandleSize(atom));
    }
    const bool isGiven = property == 'ftyp' || property == 'uuid' || property == 'cfml' || property == 'cfma';
    return isGiven ? OSErr{noErr} : flattenNotGiven;
  };
  ASSERT_EQ(flatten(film), noErr);
  EXPECT_EQ(FragmentReader(bytes()).atoms, "ftyp uuid moov free free mdat moof free free mdat");
  EXPECT_NE(bytes().find(more), std::string::npos);
  // The longer movie atom moves the data, and the offsets must have followed.
  expectSame(film, "changed");
}

// Another program reads the file while it is being written: it has whole fragments only, and goes on when
// there are more.
TEST_F(Fragments, ArriveWhileTheFileGrows) {
  Film film("rgbkrgbkr");
  film.addTrack("bbbkkbbgg", 1);
  ASSERT_EQ(flatten(film), noErr);
  const std::string all = bytes();
  std::vector<std::size_t> ends;
  forEachAtom(all, [&](const std::string& type, const std::string& contents, std::size_t at) {
    // The place is that of the contents, so this is the first byte behind the atom: once for the
    // first part and once for each of three fragments.
    if (type == "mdat") ends.push_back(at + contents.size());
  });
  ASSERT_EQ(ends.size(), 4u);
  const auto write = [&](const std::string& now) { std::ofstream(path_, std::ios::binary) << now; };
  const auto shown = [](Movie movie) {
    return shownBy(GetMovieIndTrack(movie, 1)) + ' ' + shownBy(GetMovieIndTrack(movie, 2));
  };
  const std::string whole = shown(film);
  // Each track has 90 letters, so the second one begins at 91, behind the space.
  const auto until = [&](std::size_t time) { return whole.substr(0, time) + ' ' + whole.substr(91, time); };

  StoppedClock clock;
  write(all.substr(0, ends[0]));
  Movie follower = open();
  ASSERT_NE(follower, nullptr);
  StartMovie(follower);
  TimeValue played = 30;
  for (std::size_t part = 0; part < ends.size(); ++part) {
    // What can be shown after each part: 30, 50, 70 and 90 units.
    const std::size_t time = std::min<std::size_t>(30 + 20 * part, 90);
    const std::string now = all.substr(0, ends[part]);
    // The next part has room for its atom, which comes last, and some data.
    for (const bool isBegun : {false, true}) {
      // Three empty atoms of 8 bytes, a head of 8 whose size is still 0, and 9 bytes of data make
      // 41. Nothing of this may be shown or stop the reading of what comes later.
      const std::string room("\0\0\0\010free\0\0\0\010free\0\0\0\010free\0\0\0\0mdatsome data", 41);
      write(isBegun ? now + room : now);
      clock.advance(1);
      MoviesTask(follower, 0);
      EXPECT_EQ(shown(follower), until(time)) << part << isBegun;
      // A second is far more than a part lasts, so the movie has played to the end of what it had
      // before this call and waits there. It must not jump to the end of what has just arrived:
      // after the second part it is at 30, and at 50 one step later.
      EXPECT_EQ(GetMovieTime(follower, nullptr), played) << "nothing is left out";
      played = static_cast<TimeValue>(time);
      EXPECT_EQ(GetMovieLoadState(follower), loadStateComplete) << "nobody knows whether more will come";
      Movie now = open();
      EXPECT_EQ(shown(now), until(time)) << part << isBegun;
      DisposeMovie(now);
    }
  }
  EXPECT_FALSE(HasMovieChanged(follower));
  constexpr ComponentDescription wanted{'idlr', 'moof', 0, 0, 0};
  // The component that watches the file is closed when there is nothing more to wait for.
  EXPECT_EQ(CountComponentInstances(FindNextComponent(nullptr, &wanted)), 0) << "it has all";
  DisposeMovie(follower);
}

TEST_F(Fragments, AreNotAllThereWhileOneTrackIsStillMissingItsEnd) {
  Film film("rgbkrgbkr");
  film.addTrack("bbbkkbbgg", 1);
  ASSERT_EQ(flatten(film), noErr);
  const std::string all = bytes();
  // The size stands four bytes before the name and leads to the end of the last atom.
  const std::size_t last = all.rfind("mdat") - 4, end = last + numberAt(all, last);
  StoppedClock clock;
  std::ofstream(path_, std::ios::binary) << all.substr(0, end - 1);
  Movie movie = open();
  const auto missing = [&] {
    return std::max(
        GetTrackDuration(GetMovieIndTrack(film, 1)) - GetTrackDuration(GetMovieIndTrack(movie, 1)),
        GetTrackDuration(GetMovieIndTrack(film, 2)) - GetTrackDuration(GetMovieIndTrack(movie, 2)));
  };
  // A movie is as long as its longest track, so one track is whole already. The length of the
  // movie alone therefore does not tell that everything has arrived.
  EXPECT_EQ(GetMovieDuration(movie), GetMovieDuration(film));
  EXPECT_GT(missing(), 0);
  std::ofstream(path_, std::ios::binary) << all;
  clock.advance(1);
  MoviesTask(movie, 0);
  EXPECT_EQ(missing(), 0);
  DisposeMovie(movie);
}

TEST_F(Fragments, FollowATrackThatIsThereUntilTheEndFromEarlyOn) {
  Film film("rgbkrgbkr");
  const MemoryTrack title(film, 'vide', Rect{0, 0, 1, 1});
  // One sample that lasts as long as the film. It begins in the first part, which gives the movie
  // its full length before a fragment is read.
  title.add({blue}, 9 * frame);
  ASSERT_EQ(flatten(film), noErr);
  const std::string all = bytes();
  StoppedClock clock;
  std::ofstream(path_, std::ios::binary) << all.substr(0, all.find("moof") - 4);
  Movie movie = open();
  const Track pictures = GetMovieIndTrack(movie, 1);
  EXPECT_EQ(GetMovieDuration(movie), GetMovieDuration(film));
  EXPECT_LT(GetTrackDuration(pictures), GetMovieDuration(film));
  // The file is written after the call, so the first call finds nothing new and must go on
  // waiting. The second reads what the first round wrote, and the call behind the loop reads the
  // rest.
  for (const std::string& now : {all.substr(0, all.rfind("moof") - 4), all}) {
    clock.advance(1);
    MoviesTask(movie, 0);
    std::ofstream(path_, std::ios::binary) << now;
  }
  clock.advance(1);
  MoviesTask(movie, 0);
  EXPECT_EQ(shownBy(pictures), shownBy(GetMovieIndTrack(film, 1)));
  DisposeMovie(movie);
}

TEST_F(Fragments, KeepTheirSpeedWhenTheMediaCountsInAnotherScale) {
  const Film film("rgbkrgbkr");
  ASSERT_EQ(flatten(film), noErr);
  const std::string all = bytes();
  StoppedClock clock;
  std::ofstream(path_, std::ios::binary) << all.substr(0, all.find("moof") - 4);
  Movie movie = open();
  const Track track = GetMovieIndTrack(movie, 1);
  // The fragments in the file still count in units of 1/600. Taken as they are, their pictures
  // would last half as long, 5 units and not 10.
  ASSERT_EQ(SetMediaTimeScale(GetTrackMedia(track), 1200), noErr);
  std::ofstream(path_, std::ios::binary) << all;
  clock.advance(1);
  MoviesTask(movie, 0);
  EXPECT_EQ(shownBy(track), shownBy(GetMovieIndTrack(film, 1)));
  DisposeMovie(movie);
}

// Times are rounded: the tracks can end a unit before what the file says of the whole movie.
TEST_F(Fragments, AreAllThereWhenNothingButAUnitIsMissing) {
  const auto readers = [] {
    constexpr ComponentDescription wanted{'idlr', 'moof', 0, 0, 0};
    return CountComponentInstances(FindNextComponent(nullptr, &wanted));
  };
  ASSERT_EQ(flatten(Film("rgbkrgbkr")), noErr);
  std::string all = bytes();
  // The last byte of the duration: 4 bytes of name, 4 of version and flags, and 4 of the number.
  // The file now promises 91 units where the tracks have 90.
  ++all[all.find("mehd") + 11];
  std::ofstream(path_, std::ios::binary) << all;
  StoppedClock clock;
  Movie movie = open();
  EXPECT_EQ(readers(), 1) << "a short sample may still come";
  for (int second = 0; second < 10; ++second) {
    clock.advance(1);
    MoviesTask(movie, 0);
  }
  // When nothing has come for a while, the missing unit is taken for a rounding and the reader
  // gives up.
  EXPECT_EQ(readers(), 0);
  DisposeMovie(movie);
}

TEST_F(Fragments, AreLoggedOnDemand) {
  registerKey("SpitFragLog", "on");
  registerKey("SpitFragLog_Detailed", "on");
  ASSERT_EQ(flatten(Film("rgbkr")), noErr);
  // The second film is shorter than the first part and has a message of its own. The messages of
  // the first must still be there after it.
  ASSERT_EQ(flatten(Film("r")), noErr);
  std::string all;
  for (const auto& one : std::filesystem::recursive_directory_iterator(scratchFolder())) {
    if (!one.path().filename().string().starts_with("SpitFrag")) continue;
    std::ifstream stream(one.path());
    all.append(std::istreambuf_iterator<char>(stream), {});
  }
  for (const char* line :
       {"----- Generating fragments, initial dur=30, subseq dur=20, interleave dur=300, timescale 600",
        "------- Processing fragment, start 30, end 50", "\ttrack 1, inEndTime =50", "\t\tsampleref i=0",
        "\t\t\tsampleref count=2", "\t\t\tsampleref flags=0", "write, origoffset=60, dest ",
        "----- Fragments enabled, but movie duration 10 < initial dur =30, subseq dur=20, interleave ",
        "----- Turning off fragments for this movie"}) {
    EXPECT_NE(all.find(line), std::string::npos) << line << "\n" << all;
  }
}

TEST_F(Fragments, ReplaceAFileOnlyWhenTheyAreWhole) {
  const Film film("rgbkr");
  ASSERT_EQ(flatten(film), noErr);
  const std::string before = bytes();
  const struct {
    OSType property;
    OSErr answer, error;
  } cases[] = {{'ftyp', -50, -50}, {'cfml', noErr, -123}, {'cfma', noErr, -333}};
  // An error of the client is handed on as it is. The other two answer noErr but break the atom:
  // its length becomes 7, less than its own head, or its contents grow without notice.
  for (const auto& one : cases) {
    others = [&](OSType property, void* value) -> OSErr {
      if (property != one.property) return flattenNotGiven;
      if (property == 'cfml') static_cast<FlattenMovieAtom*>(value)->length = 7;
      if (property == 'cfma') QRMemSetHandleSize(*static_cast<Handle*>(value), 100'000);
      return one.answer;
    };
    EXPECT_EQ(flatten(film), one.error);
    EXPECT_EQ(GetMoviesError(), one.error);
    EXPECT_TRUE(bytes() == before);
  }
  // What is written in its place stays as far as it got.
  std::filesystem::remove(path_);
  // The procedure of the last case is still in use, so the same error comes again, now with no
  // file to keep.
  EXPECT_EQ(flatten(film), -333);
  EXPECT_FALSE(bytes().empty());
  EXPECT_EQ(FlattenMovieDataWithProc(nullptr, alias_, 'alis', nullptr, nullptr), invalidMovie);
  EXPECT_EQ(FlattenMovieDataWithProc(film, alias_, 0, nullptr, nullptr), paramErr);
}

// The size of the data atom that begins there, and where it ends, counted from the end of the other atom.
TEST(FragmentHeads, ReachToTheEndOfTheData) {
  // The values lie around the limits of a size of 32 bits: with a head of 8 bytes, large - 9 is
  // the most that fits, and with 16 bytes it is large - 17. Beyond that the size needs 64 bits.
  constexpr std::int64_t large = 1LL << 32;
  for (const std::int64_t rest : {0, 1, 7, 8, 100}) {
    for (const std::int64_t data : {std::int64_t{0}, large - 200, large - 17, large - 9, large - 8, large}) {
      for (const bool isFree : {true, false}) {
        const PartHeads heads = makePartHeads(rest, data, isFree);
        std::string bytes(static_cast<std::size_t>(rest) + 16, '\0');
        // Both heads are put where they belong in the file, one behind the room and one at its
        // beginning. With little room they overlap, and the one at the beginning is written last
        // and counts.
        std::copy(heads.behindRoom.begin(), heads.behindRoom.end(), bytes.begin() + rest);
        std::copy(heads.behindAtom.begin(), heads.behindAtom.end(), bytes.begin());
        std::size_t at = 0;
        while (bytes.substr(at + 4, 4) == "free") at += numberAt(bytes, at);
        ASSERT_EQ(bytes.substr(at + 4, 4), "mdat");
        std::int64_t size = numberAt(bytes, at);
        // A size of 1 says that the real one follows the name, in 64 bits.
        if (size == 1) size = std::int64_t{numberAt(bytes, at + 8)} << 32 | numberAt(bytes, at + 12);
        // The end must be the same whichever head is reached: the room, 16 bytes and the data.
        EXPECT_EQ(static_cast<std::int64_t>(at) + size, rest + 16 + data) << rest << ' ' << data << isFree;
      }
    }
  }
}
