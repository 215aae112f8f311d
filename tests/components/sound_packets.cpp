// Sound in packets that build on those before them, decoded by a plug-in.
#include <algorithm>
#include <array>

#include "host/clock.h"
#include "host/sound_codecs.h"
#include "host/testing/clock.h"
#include "tests/support/bytes.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/sound_movie.h"

namespace {

// At the 32000 frames a second used below, a packet lasts 2 milliseconds. Expected levels are
// found by dividing a frame's index by this number.
constexpr std::uint32_t framesInPacket = 64;

// A packet is a number, which the decoder makes a level. Without the packet before it comes out as -1.
struct Decoder {
  // With -1 the packet that may follow is 0, which is right at any time anyway, so a new decoder
  // that starts at 57 gives -1 for it. It gives 58 correctly, since even a wrong packet becomes
  // the last one: a single packet decoded in advance is enough.
  int last = -1;
  std::uint32_t channels = 0;
};

// Shared by the decoders of all tests here, so a test sets its counter to 0 just before the step
// that it measures.
int opened = 0, decoded = 0;

// The decoder made here is the instance's storage, which the other operations take as their first
// argument. It belongs to the instance until close deletes it.
OSErr open(Word, ComponentInstance instance) {
  ++opened;
  SetComponentInstanceStorage(instance, new Decoder);
  return noErr;
}
OSErr close(Decoder* decoder, ComponentInstance) {
  delete decoder;
  return noErr;
}
// Has to come before decode, which would otherwise count with 0 channels and write nothing.
std::int32_t initialize(Decoder* decoder, const AudioStreamBasicDescription* from, Word) {
  decoder->channels = from->channelsPerFrame;
  return 0;
}
// On entry size is the room in bytes, on return the bytes written: 64 * 4 = 256 for one channel.
// With too little room it fails before it touches the counter or the last number, so the same
// packet can be tried again.
std::int32_t decode(Decoder* decoder, const std::uint8_t* packet, std::uint32_t, float* samples,
                    std::uint32_t* size) {
  const std::uint32_t count = framesInPacket * decoder->channels;
  if (*size < count * sizeof(float)) return paramErr;
  const int number = *packet;
  ++decoded;
  // All channels get the same level. Dividing by 256 is exact in a float and stays below 1, so a
  // right level cannot be taken for the -1 of a packet out of order.
  std::fill_n(samples, count,
              number == 0 || number == decoder->last + 1 ? static_cast<float>(number) / 256 : -1.0f);
  decoder->last = number;
  *size = static_cast<std::uint32_t>(count * sizeof(float));
  return 0;
}
std::int32_t reset(Decoder* decoder) {
  // No packet has the number -1 that would follow this, so after a reset packet 0 alone comes out
  // right until another packet has been decoded.
  decoder->last = -2;
  return 0;
}
constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                             {closeComponentSelector, receiveCall<close>},
                                             {audioCodecInitializeSelector, receiveCall<initialize>},
                                             {audioCodecDecodeSelector, receiveCall<decode>},
                                             {audioCodecResetSelector, receiveCall<reset>}};

constexpr double rate = 32000;
// The 0 bytes in a packet say that its size varies, and the 64 frames say how long it lasts. The
// sizes of a frame and of a sample are 0 too, as they have no meaning in packed sound.
AudioStreamBasicDescription packed(double sampleRate, std::uint32_t channels) {
  return {sampleRate, 'numb', 0, 0, framesInPacket, 0, channels, 0, 0};
}

// Movie and media both count 32000 a second, so that one unit of time is one frame in either,
// unless a test changes the movie's scale.
class SoundPackets : public testing::Test {
 protected:
  SoundPackets() {
    RegisterComponent({{'adec', 'numb', 'test', 0, 0}, 1, "Numbers", operations, {}});
    EnterMovies();
    movie = NewMovie(newMovieActive);
    SetMovieTimeScale(movie, static_cast<TimeScale>(rate));
    OwnedHandle reference;
    const Handle samples = data;
    // The data reference holds the handle itself and not the bytes in it, so samples added later
    // land in the same data. That data must live as long as the movie: as a member it goes after
    // the destructor's body has disposed of the movie.
    PtrToHand(&samples, reference.out(), sizeof samples);
    track = NewMovieTrack(movie, 0, 0, 0x100);
    media = NewTrackMedia(track, 'soun', static_cast<TimeScale>(rate), reference, 'hndl');
  }
  ~SoundPackets() override {
    DisposeMovie(movie);
    ExitMovies();
  }

  // Packets with these numbers.
  void add(const AudioStreamBasicDescription& format, int first, int last) const {
    SoundDescriptionHandle description = nullptr;
    ASSERT_EQ(KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvny', &description), noErr);
    const OwnedHandle owned(reinterpret_cast<Handle>(description));
    ASSERT_EQ(BeginMediaEdits(media), noErr);
    // Each packet is one sample of a single byte, so numbers must stay within 0 to 255.
    for (int number = first; number <= last; ++number) {
      const auto packet = static_cast<std::uint8_t>(number);
      // In units of the media, whatever the rate of the format: 64 at 32000 frames a second, 128
      // at 16000.
      const auto duration = static_cast<TimeValue64>(framesInPacket * rate / format.sampleRate);
      ASSERT_EQ(AddMediaSample2(media, &packet, 1, duration, 0,
                                reinterpret_cast<SampleDescriptionHandle>(description), 1, 0, nullptr),
                noErr);
    }
    ASSERT_EQ(EndMediaEdits(media), noErr);
  }
  // The start is in the movie's time, the other two times are in the media's. The speed is fixed
  // point with 16 bits of fraction: 0x10000 is normal, and 0x20000 makes the passage last half as
  // long.
  void play(TimeValue start, TimeValue mediaStart, TimeValue duration, Fixed speed) const {
    ASSERT_EQ(InsertMediaIntoTrack(track, start, mediaStart, duration, speed), noErr);
  }

  const OwnedHandle data{NewHandle(0)};  // what the movie plays
  Movie movie = nullptr;
  Track track = nullptr;
  Media media = nullptr;
};

// The length of a packet in units of time, where framesInPacket counts frames. The two agree at
// this rate.
constexpr TimeValue packet = framesInPacket;
float levelOf(int number) { return static_cast<float>(number) / 256; }

}  // namespace

TEST_F(SoundPackets, AreRightFromWhereverSoundIsAsked) {
  add(packed(rate, 1), 0, 199);
  play(0, 0, 200 * packet, 0x10000);
  EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr);
  // The order jumps forward and back, so a decoder left over from the last request has the wrong
  // number behind it. To start at 57 after 100 to 119, packet 56 must be decoded first and its
  // sound dropped.
  for (const int first : {0, 1, 100, 57, 3}) {
    const std::vector<float> sound = extractSound(movie, first * packet, 20 * framesInPacket);
    ASSERT_EQ(sound.size(), 20 * framesInPacket);
    for (std::size_t i = 0; i < sound.size(); ++i)
      ASSERT_FLOAT_EQ(sound[i], levelOf(first + static_cast<int>(i / framesInPacket))) << first << ' ' << i;
  }
}

// The decoder gets whole packets, and only when somebody wants to hear them.
TEST_F(SoundPackets, MayHaveAsManyBytesAsFrames) {
  constexpr int packets = 100;
  AudioStreamBasicDescription format = packed(rate, 1);
  format.bytesPerPacket = framesInPacket;
  SoundDescriptionHandle description = nullptr;
  ASSERT_EQ(KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvny', &description), noErr);
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  std::string bytes;
  // Packet 3 is 64 bytes of value 3. With as many bytes as frames, 100 * 64 = 6400 of each, the
  // data could be mistaken for plain samples of one byte.
  for (int number = 0; number < packets; ++number) bytes.append(framesInPacket, static_cast<char>(number));
  opened = 0;
  BeginMediaEdits(media);
  // Added as 6400 samples of one byte and one unit of time, so it is the format that tells where
  // packets begin and not the samples.
  ASSERT_EQ(
      AddMediaSample2(media, bytes.data(), static_cast<Size>(bytes.size()), 1, 0,
                      reinterpret_cast<SampleDescriptionHandle>(description), packets * packet, 0, nullptr),
      noErr);
  EndMediaEdits(media);
  // Neither describing nor adding the sound may open a decoder; extracting it below is what needs
  // one.
  EXPECT_EQ(opened, 0);
  play(0, 0, packets * packet, 0x10000);
  const std::vector<float> sound = extractSound(movie, 0, packets * framesInPacket);
  ASSERT_EQ(sound.size(), packets * framesInPacket);
  for (std::size_t i = 0; i < sound.size(); ++i)
    ASSERT_FLOAT_EQ(sound[i], levelOf(static_cast<int>(i / framesInPacket))) << i;
}

// Where they vary, nothing says how long they can be. Decoding is all that a codec must do.
TEST_F(SoundPackets, MayBeLong) {
  constexpr std::uint32_t frames = 20000;
  constexpr auto fill = [](Word, Word, std::uint32_t, float* samples, std::uint32_t* size) {
    // One packet needs 20000 * 4 = 80000 bytes. The test passes only if the converter offers that
    // much room, although the format names no length.
    if (*size < frames * sizeof(float)) return std::int32_t{paramErr};
    std::fill_n(samples, frames, 0.5f);
    *size = frames * sizeof(float);
    return std::int32_t{0};
  };
  // Without an open operation there is no storage, so fill ignores its first argument.
  static constexpr ComponentOperation longPackets[] = {{audioCodecDecodeSelector, receiveCall<fill>}};
  RegisterComponent({{'adec', 'long', 'test', 0, 0}, 1, "Long", longPackets, {}});
  const AudioStreamBasicDescription from{rate, 'long', 0, 0, 0, 0, 1, 0, 0},
      to{rate, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, 4, 1, 4, 1, 32, 0};
  AudioConverter* converter = nullptr;
  ASSERT_EQ(AudioConverterNew(&from, &to, &converter), 0);
  const auto feed = [](AudioConverter*, std::uint32_t*, AudioBufferList* data, AudioStreamPacketDescription**,
                       Word) -> std::int32_t {
    // Static, because the converter reads the byte after this function has returned.
    static char packetNow = 0;
    data->buffers[0] = {1, 1, &packetNow};
    return 0;
  };
  std::vector<float> samples(frames);
  std::uint32_t made = frames;
  AudioBufferList buffer{1, {{1, frames * std::uint32_t{sizeof(float)}, samples.data()}}};
  EXPECT_EQ(AudioConverterFillComplexBuffer(converter, feed, {}, &made, &buffer, nullptr), 0);
  EXPECT_EQ(made, frames);
  // The vector begins as zeros, so the last sample shows that the packet was written to its end.
  EXPECT_EQ(samples.back(), 0.5f);
  AudioConverterDispose(converter);
}

// People open films to look at them, and jump through them.
TEST_F(SoundPackets, AreNotDecodedWhileAFilmStandsStill) {
  add(packed(rate, 1), 0, 199);
  play(0, 0, 200 * packet, 0x10000);
  decoded = 0;
  SetMovieActive(movie, true);
  SetMovieTimeValue(movie, 20 * packet);
  MoviesTask(movie, 0);
  // Making the movie active, jumping to packet 20 and giving it time are all steps that a film
  // standing still goes through.
  EXPECT_EQ(decoded, 0);
  StartMovie(movie);
  // From packet 20 there are 200 - 20 = 180 left, and StartMovie has them decoded before any
  // further call to MoviesTask.
  EXPECT_GE(decoded, 180);
}

TEST_F(SoundPackets, AreHeardOnceTheirDecoderIsInstalled) {
  StoppedClock clock;
  AudioStreamBasicDescription format = packed(rate, 1);
  // A format of its own, since the fixture registers the decoder of the usual one before the test
  // begins.
  format.format = 'late';
  add(format, 0, 255);
  play(0, 0, 256 * packet, 0x10000);
  SetMovieActive(movie, true);
  // The movie starts while nothing can decode its sound. The 256 packets last 256 * 64 / 32000 =
  // 0.512 seconds, and with the clock stopped none of that passes before the decoder is
  // registered.
  StartMovie(movie);
  RegisterComponent({{'adec', 'late', 'test', 0, 0}, 1, "Numbers", operations, {}});
  decoded = 0;
  clock.advance(0.3);
  MoviesTask(movie, 0);
  EXPECT_GT(decoded, 0);
}

// The movie counts 600 a second, so that most cuts lie between two frames of the sound.
TEST_F(SoundPackets, PlayOnWithoutAClickWhereTheyWereCutAndJoined) {
  // One unit is now 32000 / 600 = 53.33 frames, so the first cut, at 7, lies at frame 373.33.
  SetMovieTimeScale(movie, 600);
  add(packed(rate, 1), 0, 199);
  play(0, 0, 200 * packet, 0x10000);
  const std::vector<float> before = extractSound(movie, 0, 180 * framesInPacket);
  const Movie other = NewMovie(newMovieActive);
  const OwnedHandle bytes(NewHandle(0));
  const Handle samples = bytes;
  OwnedHandle reference;
  PtrToHand(&samples, reference.out(), sizeof samples);
  const Track joined = NewMovieTrack(other, 0, 0, 0x100);
  const Media copies = NewTrackMedia(joined, 'soun', static_cast<TimeScale>(rate), reference, 'hndl');
  BeginMediaEdits(copies);
  // Pieces of 7 to 17 units, each put at the time it was taken from: 0 to 7, 7 to 21, 21 to 38 and
  // so on up to 233. That is beyond the 216 units, or 180 packets, compared below.
  for (TimeValue time = 0, length = 7; time < 230; time += length, length = 7 + time % 11)
    ASSERT_EQ(InsertTrackSegment(track, joined, time, length, time), noErr);
  EndMediaEdits(copies);
  // Had the pieces been merged into one edit again, the comparison below would show nothing about
  // joins.
  EXPECT_GT(GetTrackEditCount(joined), 10);
  // Equal to the last bit: a decoder begun anew at a join without the packet before, or a cut
  // rounded by a frame, would show.
  EXPECT_EQ(extractSound(other, 0, 180 * framesInPacket), before);
  DisposeMovie(other);
}

TEST_F(SoundPackets, ThatAreMissingAreAnError) {
  add(packed(rate, 1), 0, 99);
  play(0, 0, 100 * packet, 0x10000);
  // One byte is one packet, so packets 50 to 99 lose their data while the media still lists them.
  SetHandleSize(data, 50);
  const OwnedHandle wave(NewHandle(0));
  PutMovieIntoTypedHandle(movie, nullptr, 'WAVE', wave, 0, 100 * packet, 0, nullptr);
  EXPECT_EQ(GetMoviesError(), ioErr);
}

TEST_F(SoundPackets, PlayAtOtherSpeedsAndInOtherForms) {
  add(packed(rate, 1), 0, 99);
  add(packed(rate / 2, 1), 100, 149);  // lasts twice as long
  // At double speed 100 packets take the time of 50, with 32 frames for each. The 50 slow ones
  // then take 128 frames each, which makes 150 * 64 frames in all.
  play(0, 0, 100 * packet, 0x20000);
  play(50 * packet, 100 * packet, 100 * packet, 0x10000);
  const std::vector<float> sound = extractSound(movie, 0, 150 * framesInPacket);
  ASSERT_EQ(sound.size(), 150 * framesInPacket);
  // In the middle of each packet, since rates that are converted are smooth at the edges.
  for (int number = 0; number < 99; ++number)
    EXPECT_NEAR(sound[static_cast<std::size_t>(number * 32 + 16)], levelOf(number), 0.01) << number;
  // Packet 101 begins at 3200 + 128 and is tested at 3392. Packets 99 and 100, on both sides of
  // the join, and the last one are left out.
  for (int number = 101; number < 149; ++number)
    EXPECT_NEAR(sound[static_cast<std::size_t>(50 * 64 + (number - 100) * 128 + 64)], levelOf(number), 0.01)
        << number;
}

// Stored films can have such edits, which no call makes. Each time that the sound is asked for, a decoder begins anew.
TEST_F(SoundPackets, PlayBackwardManyFramesAtOnce) {
  constexpr int packets = 100;
  add(packed(rate, 1), 0, packets - 1);
  play(0, 0, packets * packet, 0x10000);
  const OwnedHandle stored(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  std::string atoms = contentsOf(stored);
  constexpr std::size_t beforeTime = 16;  // behind the atom's type
  const std::size_t edits = atoms.find("elst");
  ASSERT_NE(edits, atoms.npos);
  // Behind the type come version, count and duration, four bytes each, then the media time and the
  // speed replaced here. The edit now starts at the last frame, 6399, and runs at -1.
  atoms.replace(edits + beforeTime, 8, bigEndian({std::uint32_t{packets * packet - 1}, 0xFFFF0000}));
  OwnedHandle changed;
  PtrToHand(atoms.data(), changed.out(), static_cast<Size>(atoms.size()));
  Movie backward = nullptr;
  ASSERT_EQ(NewMovieFromHandle(&backward, changed, newMovieActive, nullptr), noErr);
  decoded = 0;
  const std::vector<float> sound = extractSound(backward, 0, packets * framesInPacket);
  // Going back to packet 0 for each of the 100 would take 1 + 2 + ... + 100 = 5050 decodings, far
  // above this limit of 1000.
  EXPECT_LT(decoded, 10 * packets);
  ASSERT_EQ(sound.size(), packets * framesInPacket);
  for (std::size_t i = 0; i < sound.size(); ++i)
    ASSERT_NEAR(sound[i], levelOf(packets - 1 - static_cast<int>(i / framesInPacket)), 0.001) << i;
  DisposeMovie(backward);
}

// In packets the centre often comes first.
TEST_F(SoundPackets, BecomeChannelsInTheOrderOfTheLoudspeakers) {
  add(packed(rate, 3), 0, 1);
  const OwnedHandle handle(NewHandle(0));
  const auto stored = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
  GetMediaSampleDescription(media, 1, stored);
  constexpr AudioChannelLayout centreLeftRight{114 << 16 | 3, 0, 0};
  EXPECT_EQ(KMSoundDescriptionSetProperty(reinterpret_cast<SoundDescriptionHandle>(stored), 'sdes', 'clay',
                                          sizeof centreLeftRight, &centreLeftRight),
            noErr);
  // The handle is a copy, so the new layout counts for the track once it is written back to the
  // media.
  EXPECT_EQ(SetMediaSampleDescription(media, 1, stored), noErr);
  AudioChannelLayout layout{};
  EXPECT_EQ(KMGetTrackProperty(track, 'audi', 'tlay', sizeof layout, &layout, nullptr), noErr);
  EXPECT_EQ(layout.tag, audioLayoutByBitmap);
  // Left, right and centre are the three lowest bits. A bitmap says which loudspeakers there are
  // but has no order of its own, so centre first cannot be expressed in it.
  EXPECT_EQ(layout.bitmap, 0x7u);

  // What nobody knows is no reason for silence.
  constexpr AudioChannelLayout unknown{131 << 16 | 3, 0, 0};
  EXPECT_EQ(KMSoundDescriptionSetProperty(reinterpret_cast<SoundDescriptionHandle>(stored), 'sdes', 'clay',
                                          sizeof unknown, &unknown),
            noErr);
  EXPECT_EQ(SetMediaSampleDescription(media, 1, stored), noErr);
  // Cleared, so that the 0x7 from the first request cannot pass for an answer to the second.
  layout = {};
  EXPECT_EQ(KMGetTrackProperty(track, 'audi', 'tlay', sizeof layout, &layout, nullptr), noErr);
  EXPECT_EQ(layout.bitmap, 0x7u);
}

TEST_F(SoundPackets, ComeAlongWhenACopyNeedsThem) {
  add(packed(rate, 1), 0, 199);
  play(0, 0, 200 * packet, 0x10000);
  Movie const copy = NewMovie(newMovieActive);
  SetMovieTimeScale(copy, static_cast<TimeScale>(rate));
  // Packet 100 needs packet 99, which lies outside the segment. The copy must still be able to
  // reach it, or its first 64 frames come out as -1.
  ASSERT_EQ(InsertMovieSegment(movie, copy, 100 * packet, 50 * packet, 0), noErr);
  const std::vector<float> sound = extractSound(copy, 0, 50 * framesInPacket);
  ASSERT_EQ(sound.size(), 50 * framesInPacket);
  for (std::size_t i = 0; i < sound.size(); ++i)
    ASSERT_FLOAT_EQ(sound[i], levelOf(100 + static_cast<int>(i / framesInPacket))) << i;
  DisposeMovie(copy);
}

TEST_F(SoundPackets, BecomeWholeNumbersForTheHostsConverter) {
  const AudioStreamBasicDescription from = packed(rate, 1),
                                    to{rate, 'lpcm', audioIsSigned | audioIsPacked | audioIsNativeEndian,
                                       2,    1,      2,
                                       1,    16,     0};
  AudioConverter* converter = nullptr;
  ASSERT_EQ(AudioConverterNew(&from, &to, &converter), 0);
  std::uint8_t next = 0;
  const auto feed = [](AudioConverter*, std::uint32_t* packets, AudioBufferList* data,
                       AudioStreamPacketDescription**, Word refCon) -> std::int32_t {
    static std::uint8_t packetNow;
    // After ten packets the count given back is 0, which ends the sound. The number itself is
    // static because the converter reads it after the return.
    packetNow = (*refCon.to<std::uint8_t*>())++;
    *packets = packetNow < 10;
    data->buffers[0] = {1, 1, &packetNow};
    return 0;
  };
  // Pieces that end within a packet.
  std::vector<std::int16_t> all;
  // 640 frames come as six pieces of 100 and one of 40; the next call makes 0 and ends the loop.
  // Packet 1 ends at frame 128, within the second piece, so the converter has to keep the rest of
  // a packet between calls.
  for (std::uint32_t frames = 100; frames > 0;) {
    std::array<std::int16_t, 100> samples{};
    frames = 100;
    AudioBufferList buffer{1, {{1, sizeof samples, samples.data()}}};
    ASSERT_EQ(AudioConverterFillComplexBuffer(converter, feed, &next, &frames, &buffer, nullptr), 0);
    all.insert(all.end(), samples.begin(), samples.begin() + frames);
  }
  ASSERT_EQ(all.size(), 10 * framesInPacket);
  // A level of number / 256 times 32768 is number * 128, so frame 130, in packet 2, is 256.
  for (std::size_t i = 0; i < all.size(); ++i) ASSERT_EQ(all[i], i / framesInPacket * 128) << i;
  AudioConverterDispose(converter);
}

// --- A medley: at the end of each passage a callback sets the time of the next one.

namespace {

class MedleyThreads : public SoundPackets {
 protected:
  static void playNext(KMCallBack callBack, Word medley) {
    auto& self = *medley.to<MedleyThreads*>();
    // The order matters: 0 keeps the test's loop from moving the clock while the callback is armed
    // again and the movie is moved, and the true end is stored last.
    self.end_ = 0;
    // The first passage runs from packet 37 to 57. A start is at most packet 149 and an end at
    // most 169, so passages stay within the 200 packets.
    const TimeValue next = ++self.passages_ * 37 % 150 * packet, end = next + 20 * packet;
    CallMeWhen(callBack, playNext, medley, callBackForward, end, static_cast<TimeScale>(rate));
    // Every fifth passage plays at one and a half times the speed.
    SetMovieRate(self.movie, self.passages_ % 5 == 0 ? 0x18000 : 0x10000);
    SetMovieTimeValue(self.movie, next);
    self.end_ = end;
  }

  StoppedClock clock_;
  // Atomic, as the callback changes both values while the test's loop reads them.
  std::atomic<int> passages_{0};
  std::atomic<TimeValue> end_{packet};  // of the passage; 0 while the next one is set
};

}  // namespace

TEST_F(MedleyThreads, ReadTheSoundOfAFilmOneAfterTheOther) {
  add(packed(rate, 1), 0, 199);
  play(0, 0, 200 * packet, 0x10000);
  StartMovie(movie);
  const KMCallBack end = NewCallBack(GetMovieTimeBase(movie), callBackAtTime | callBackAtOnce);
  // The first end is one packet, the value that end_ begins with, so the loop moves the clock just
  // until this callback is due.
  CallMeWhen(end, playNext, this, callBackForward, packet, static_cast<TimeScale>(rate));
  while (passages_ < 40) {
    // It stands until its thread has set the next passage, however busy the machine is.
    if (GetMovieTime(movie, nullptr) < end_) clock_.advance(0.01);
    MoviesTask(movie, 0);
  }
  // The callback belongs to the movie's time base and holds a pointer to this test, so it goes
  // before the fixture disposes of the movie.
  DisposeCallBack(end);
}
