// Sound whose samples share packets and have less than a byte each: every way of saving keeps its packets
// whole.
#include <filesystem>
#include <functional>

#include "foundation/aliases.h"
#include "host/aliases.h"
#include "kinemo/flattening.h"
#include "kinemo/media_samples.h"
#include "kinemo/opening.h"
#include "tests/editing/film.h"
#include "tests/output/sound_descriptions.h"
#include "tests/support/host_folder.h"

namespace {

// Makes a movie with 900 packets of sound, 34 bytes for 64 samples each, and compares the packets
// that are read back with those that were put in. addSound lays the sound into a movie and appends
// its bytes to the fixture's own copy, and bytesOf collects them again from any movie. The second
// test saves to the fixture's one path in two ways and opens the result through the fixture's
// alias. As addSound appends, a test that calls it again has to clear bytes before.
constexpr std::int32_t samplesPerPacket = 64, bytesPerPacket = 34, packets = 900;
constexpr TimeScale rate = 22050;

class PackedSound : public testing::Test {
 protected:
  PackedSound() {
    EnterMovies();
    NativePathNameToFSSpec(path_.c_str(), &file_);
    EXPECT_EQ(KMNewAlias_priv(&file_, alias_.out(), false), noErr);
  }
  ~PackedSound() override {
    std::filesystem::remove(path_);
    ExitMovies();
  }

  // The last packet is not full.
  void addSound(Movie movie, OwnedHandle& data) {
    const SoundDescriptionV1 fields = packedSound('ima4', samplesPerPacket, bytesPerPacket);
    const std::string stored = std::string(reinterpret_cast<const char*>(&fields), sizeof fields);
    OwnedHandle description;
    PtrToHand(stored.data(), description.out(), static_cast<Size>(stored.size()));
    const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
    (*of)->size = static_cast<std::int32_t>(stored.size());
    // A data reference of type 'hndl' is a handle that contains the handle of the data, so the
    // value is copied here and not the sound. The data has to live as long as samples are read
    // from the movie.
    const Handle own = data;
    OwnedHandle reference;
    PtrToHand(&own, reference.out(), sizeof own);
    const Track track = NewMovieTrack(movie, 0, 0, 0x100);
    const Media media = NewTrackMedia(track, 'soun', rate, reference, 'hndl');
    // 7 * i alone would repeat after 256 bytes. The second term shifts the pattern after every
    // 251, so that displaced packets are noticed.
    for (int i = 0; i < packets * bytesPerPacket; ++i) bytes += static_cast<char>(i * 7 + i / 251);
    EXPECT_EQ(BeginMediaEdits(media), noErr);
    // Half of the bytes, rounded down to whole packets: 30600 / 2 / 34 is 450 packets, which are
    // 15300 bytes.
    const std::size_t first = bytes.size() / 2 / bytesPerPacket * bytesPerPacket;
    // Counts are in samples, not packets: 450 * 64 = 28800 for the first part, and 20 fewer for
    // the second, whose last packet has 44.
    for (const auto& [part, samples] :
         {std::pair{bytes.substr(0, first), packets / 2 * samplesPerPacket},
          std::pair{bytes.substr(first), packets / 2 * samplesPerPacket - 20}}) {
      EXPECT_EQ(
          AddMediaSample2(media, part.data(), static_cast<Size>(part.size()), 1, 0, of, samples, 0, nullptr),
          noErr);
    }
    EXPECT_EQ(EndMediaEdits(media), noErr);
    EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, GetMediaDuration(media), 0x10000), noErr);
  }

  // Reads on from where the last piece ended, by the number of samples times their duration. A
  // failure, a piece that starts elsewhere or an empty one ends the loop with a question mark, so
  // the comparison fails and the loop cannot run forever.
  std::string bytesOf(Movie movie) {
    const Media media = GetTrackMedia(GetMovieIndTrackType(movie, 1, 'soun', matchesMediaType));
    std::string all;
    const OwnedHandle data(NewHandle(0));
    for (TimeValue time = 0; time < GetMediaDuration(media);) {
      Size size = 0;
      TimeValue start = 0, duration = 0;
      std::int32_t count = 0;
      if (GetMediaSample(media, data, 0, &size, time, &start, &duration, nullptr, nullptr, 0, &count,
                         nullptr) ||
          start != time || count < 1) {
        return all + "?";
      }
      all.append(*Handle{data}, static_cast<std::size_t>(size));
      time += count * duration;
    }
    return all;
  }

  OSErr flattenInFragments(Movie movie) {
    // Answers what the flattener asks for: fragments are wanted, and both durations are given. For
    // other properties it says that nothing is given.
    const auto settings = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
      if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = true;
      const bool isDuration = property == 'mfid' || property == 'mffd';
      // 300 of 600 is half a second, or 11025 samples at this rate. That is 172 packets and 17
      // samples, so a fragment cut strictly by time would split a packet.
      if (isDuration) *static_cast<TimeRecord*>(value) = {300, 600, nullptr};
      return property == 'mfrg' || isDuration ? OSErr{noErr} : flattenNotGiven;
    };
    return FlattenMovieDataWithProc(movie, alias_, 'alis', settings, nullptr);
  }

  std::string bytes;
  const std::string path_ = (scratchFolder() / "packed.mov").string();
  FSSpec file_{};
  OwnedHandle alias_;
};

}  // namespace

TEST_F(PackedSound, IsReadInWholePackets) {
  const Film film;
  OwnedHandle data(NewHandle(0));
  addSound(film, data);
  EXPECT_EQ(bytesOf(film), bytes);
  const Media media = GetTrackMedia(GetMovieIndTrack(film, 1));
  const OwnedHandle sample(NewHandle(0));
  Size size = 0;
  TimeValue start = 0;
  std::int32_t count = 0;
  // Asks for one sample at time 70. It lies in the second packet, samples 64 to 127, and that
  // packet comes back whole with its bytes 34 to 67.
  EXPECT_EQ(
      GetMediaSample(media, sample, 0, &size, 70, &start, nullptr, nullptr, nullptr, 1, &count, nullptr),
      noErr);
  EXPECT_EQ(start, samplesPerPacket);
  EXPECT_EQ(count, samplesPerPacket);
  EXPECT_EQ(std::string(*Handle{sample}, static_cast<std::size_t>(size)), bytes.substr(34, 34));
}

TEST_F(PackedSound, IsWholeAfterEachWayOfSaving) {
  const std::pair<const char*, std::function<OSErr(Movie)>> ways[] = {
      {"flattened",
       [&](Movie movie) {
         if (Movie flat = FlattenMovieData(movie, flattenAddMovieToDataFork, &file_, 'test', 0,
                                           createMovieFileDeleteCurFile)) {
           DisposeMovie(flat);
         }
         return GetMoviesError();
       }},
      {"in fragments", [&](Movie movie) { return flattenInFragments(movie); }},
  };
  for (const auto& [way, save] : ways) {
    const Film film(std::string(160, 'r'));  // between whose frames the sound is laid
    OwnedHandle data(NewHandle(0));
    // The second way would otherwise be compared with the sound of both rounds.
    bytes.clear();
    addSound(film, data);
    ASSERT_EQ(save(film), noErr) << way;
    Movie movie = nullptr;
    ASSERT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, alias_, 'alis'), noErr) << way;
    // Compared as a condition, so that a failure prints two sizes and not 30600 bytes of sound.
    EXPECT_TRUE(bytesOf(movie) == bytes) << way << ": " << bytesOf(movie).size() << " of " << bytes.size();
    DisposeMovie(movie);
  }
}
