// A movie's sound as samples.
#include "kinemo/audio_extraction.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/quorel/record.h"
#include "host/system.h"
#include "host/testing/memory.h"
#include "kinemo/calls/standard.h"
#include "kinemo/movie_time.h"
#include "kinemo/time_callbacks.h"
#include "tests/support/sound_movie.h"

namespace {

using Samples = std::vector<float>;  // interleaved

// Starts with an empty movie whose time scale is 44100, so one unit of movie time is one frame at
// that rate. The destructor ends the extraction before the movie goes, and accepts that a test has
// already ended either: ending a null extraction gives noErr, and a null movie is skipped.
class AudioExtraction : public testing::Test {
 protected:
  AudioExtraction() {
    EnterMovies();
    movie = NewMovie(newMovieActive);
    SetMovieTimeScale(movie, 44100);
  }
  ~AudioExtraction() override {
    EXPECT_EQ(MovieAudioExtractionEnd(extraction), noErr);
    if (movie) DisposeMovie(movie);
    ExitMovies();
  }

  // The old extraction has to end first, because a movie refuses a second one while the first is
  // going on.
  void begin() {
    MovieAudioExtractionEnd(extraction);
    ASSERT_EQ(MovieAudioExtractionBegin(movie, 0, &extraction), noErr);
  }
  // The size comes from the type of the value, so callers must pass exactly the type the property
  // has.
  template <typename T>
  OSErr set(OSType propertyClass, OSType property, const T& value) const {
    return MovieAudioExtractionSetProperty(extraction, propertyClass, property, sizeof value, &value);
  }
  template <typename T>
  T get(OSType propertyClass, OSType property) const {
    // Stays zeroed if the call fails, so that a later comparison works on a defined value.
    T value{};
    EXPECT_EQ(
        MovieAudioExtractionGetProperty(extraction, propertyClass, property, sizeof value, &value, nullptr),
        noErr);
    return value;
  }
  // Asks for interleaved floats, 4 bytes a sample: two channels make frames of 8 bytes. The layout
  // has to agree with the channel count, or filling a buffer is refused, so both are set together.
  // extract() relies on the count noted here.
  void setFormat(double rate, std::uint32_t channels) const {
    const std::uint32_t size = 4 * channels;
    EXPECT_EQ(
        set('xaud', 'asbd',
            AudioStreamBasicDescription{rate, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian,
                                        size, 1, size, channels, 32, 0}),
        noErr);
    EXPECT_EQ(
        set('xaud', 'clay',
            AudioChannelLayout{
                channels == 1 ? std::uint32_t{audioLayoutMono} : std::uint32_t{audioLayoutStereo}, 0, 0}),
        noErr);
    channelCount = channels;
  }
  void setTime(wide value, TimeScale scale) const {
    EXPECT_EQ(set('xmov', 'time', TimeRecord{value, scale, nullptr}), noErr);
  }

  // Everything from here on, or so many frames, in pieces.
  Samples extract(std::uint32_t piece, std::uint32_t frames = UINT32_MAX) const {
    Samples all, buffer(std::size_t{piece} * channelCount);
    // The product is formed in 64 bits, since the default of UINT32_MAX frames would overflow 32.
    // Whole pieces are asked for, so the result can run past `frames` unless the piece divides it:
    // 100 frames in pieces of 30 would give 120.
    for (std::uint32_t flags = 0; all.size() < std::uint64_t{frames} * channelCount;) {
      // Made anew in each round, because the call overwrites the size with the number of bytes it
      // delivered.
      AudioBufferList list{1, {{channelCount, static_cast<std::uint32_t>(4 * buffer.size()), buffer.data()}}};
      std::uint32_t count = piece;
      EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &count, &list, &flags), noErr);
      EXPECT_EQ(list.buffers[0].size, 4 * count * channelCount);
      all.insert(all.end(), buffer.begin(), buffer.begin() + count * channelCount);
      // A count of 0 has to end the loop as well: a movie without sound delivers nothing and does
      // not set the complete flag.
      if (flags & movieAudioExtractionComplete || count == 0) break;
    }
    return all;
  }

  Movie movie = nullptr;
  MovieAudioExtraction extraction = nullptr;
  // Mutable so that the const helper setFormat() can note it.
  mutable std::uint32_t channelCount = 2;
};

// Every sample differs from its neighbours.
double noise(std::uint32_t frame, std::uint32_t channel) {
  // The product wraps in 32 bits and its upper 16 are kept, which gives values from -0.5 to just
  // below 0.5. Frame 0 has -0.5 on channel 0, and on channel 1 40503 / 65536 - 0.5, about 0.118.
  return static_cast<double>((frame * 2 + channel) * 2654435761u >> 16) / 65536 - 0.5;
}

}  // namespace

TEST_F(AudioExtraction, IsExactFromAnyStartAndInAnyPieces) {
  // The second track has another rate, and a way to go before each sample.
  for (const bool hasOtherRate : {false, true}) {
    // 16000 frames at 32000 last half a second, or 22050 units of movie time. That is less than
    // the 30000 of the first track, so the length of the movie stays the same in both rounds.
    if (hasOtherRate) addSoundTrack(movie, 32000, 1, 16000, tone(1000, 32000, 0.25));
    if (!hasOtherRate) addSoundTrack(movie, 44100, 2, 30000, noise);
    begin();
    setFormat(44100, 2);
    // The piece is longer than the movie, so the whole sound comes from one call and serves as the
    // reference for the rest.
    const Samples all = extract(100000);
    ASSERT_EQ(all.size(), 2 * 30000u);
    if (!hasOtherRate) {
      // Compared with the source in the first round alone, as the second track is mixed in later.
      for (std::uint32_t i = 0; i < 30000; ++i) ASSERT_NEAR(all[2 * i + 1], noise(i, 1), 0.0001) << i;
    }
    setTime(0, 44100);
    // 77 does not divide 30000: after 389 full pieces 47 frames are left. The samples must be
    // equal bit for bit, so nothing may be lost or smoothed where pieces meet.
    EXPECT_EQ(extract(77), all);
    for (const std::uint32_t start : {1u, 511u, 4097u, 20000u}) {
      setTime(start, 44100);
      const Samples some = extract(333, 3330);
      ASSERT_EQ(some.size(), 2 * 3330u);
      EXPECT_TRUE(std::equal(some.begin(), some.end(), all.begin() + 2 * start)) << start;
      EXPECT_EQ(get<TimeRecord>('xmov', 'time').value, start + 3330);
    }
    // The duration is what remains from the present position. The last start was 20000 and 3330
    // frames were read, which leaves 6670.
    EXPECT_EQ(get<TimeRecord>('xaud', 'dura').value, 30000 - 23330);
  }
}

// Plug-ins that play sound need no property for it.
TEST_F(AudioExtraction, TakesMediaWithoutProperties) {
  ComponentDescription description{'mhlr', 'soun', 0, 0, 0};
  const Component usual = FindNextComponent(nullptr, &description);
  // Fills in the complete description, so that the copy registered below answers to the same one.
  GetComponentInfo(usual, &description, nullptr);
  std::vector<ComponentOperation> operations;
  // Counts in an int, because a 16-bit counter could not get past INT16_MAX and the loop would not
  // end.
  for (int number = INT16_MIN; number <= INT16_MAX; ++number) {
    const auto selector = static_cast<std::int16_t>(number);
    const ComponentFunction function = recordOf(usual)->operations.find(selector);
    // Collects all that the usual handler can do except setting properties. This has to happen
    // before it is unregistered.
    if (function && selector != KMSetComponentPropertySelector) operations.push_back({selector, function});
  }
  UnregisterComponent(usual);
  RegisterComponent({description, 1, "Sound", operations, {}});
  addSoundTrack(movie, 44100, 2, 3000, noise);
  begin();
  setFormat(44100, 2);
  EXPECT_EQ(extract(1000).size(), 2 * 3000u);
}

TEST_F(AudioExtraction, IsAsLongAsTheMovie) {
  addSoundTrack(movie, 44100, 2, 2858,
                noise);  // a length that binary fractions of a second only come near to
  begin();
  setFormat(44100, 2);
  // 2858 / 44100 has no finite binary form, so going by way of seconds and cutting off the rest
  // could yield 2857 frames.
  EXPECT_EQ(extract(5000).size(), 2 * 2858u);
}

TEST_F(AudioExtraction, ComesInTheFormatThatIsAskedFor) {
  addSoundTrack(movie, 44100, 2, 44100,
                [](std::uint32_t, std::uint32_t channel) { return channel ? 0.5 : 0.25; });
  begin();
  const auto usual = get<AudioStreamBasicDescription>('xaud', 'asbd');
  EXPECT_EQ(usual.sampleRate, 44100);
  EXPECT_EQ(usual.channelsPerFrame, 2u);
  EXPECT_TRUE(usual.formatFlags & audioIsNonInterleaved);
  EXPECT_EQ(get<std::uint32_t>('xaud', 'mssz'), 16u);

  // The movie lasts one second, so at half the rate its duration is 22050 frames: it is counted in
  // the rate of the output.
  setFormat(22050, 1);
  EXPECT_EQ(get<TimeRecord>('xaud', 'dura').value, 22050);
  EXPECT_EQ(get<TimeRecord>('xaud', 'dura').value, 22050) << "it is worked out anew each time";
  const Samples mono = extract(5000);
  ASSERT_EQ(mono.size(), 22050u);
  // One channel gets the mean of the two: (0.25 + 0.5) / 2 = 0.375.
  EXPECT_NEAR(mono[10000], 0.375, 0.001);
  // Once samples have been delivered the format is fixed. That is why the next format needs a new
  // extraction.
  EXPECT_EQ(set('xaud', 'asbd', usual), propertyIsReadOnly);

  begin();
  channelCount = 2;
  const AudioStreamBasicDescription shorts{
      44100, 'lpcm', audioIsSigned | audioIsPacked | audioIsNativeEndian, 4, 1, 4, 2, 16, 0};
  EXPECT_EQ(set('xaud', 'asbd', shorts), noErr);
  std::int16_t samples[8] = {};
  AudioBufferList list{1, {{2, sizeof samples, samples}}};
  std::uint32_t frames = 4;
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr), noErr);
  // Index 6 and 7 are the last of the four frames. Full scale is 32768, so 0.25 becomes 8192 and
  // 0.5 becomes 16384.
  EXPECT_EQ(samples[6], 8192);
  EXPECT_EQ(samples[7], 16384);
  frames = 5;
  // The earlier call may have changed the size, so it is set again. Five frames need 20 bytes and
  // the buffer has 16.
  list.buffers[0].size = sizeof samples;
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr), paramErr) << "too small";
}

TEST_F(AudioExtraction, HasTheLayoutThatTheClientGaveToATrack) {
  const Track track = addSoundTrack(
      movie, 44100, 2, 44100, [](std::uint32_t, std::uint32_t channel) { return channel ? 0.5 : 0.25; });
  // The descriptions must follow the head directly in memory. They name channel label 2 before 1,
  // so the first channel of the track is heard on the right and the second on the left.
  struct {
    AudioChannelLayout head{audioLayoutByDescriptions, 0, 2};
    AudioChannelDescription channels[2]{{2, 0, {}}, {1, 0, {}}};
  } const reversed;
  EXPECT_EQ(KMSetTrackProperty(track, 'audi', 'tlay', sizeof reversed, &reversed), noErr);
  begin();
  setFormat(44100, 2);
  const Samples sound = extract(1000, 1000);
  // Index 1000 is the left sample of frame 500. It now has the 0.5 of the second channel.
  EXPECT_NEAR(sound[1000], 0.5, 0.001);
  EXPECT_NEAR(sound[1001], 0.25, 0.001);

  // A tag says everything, whatever stands for the number of descriptions.
  const AudioChannelLayout byTag{audioLayoutStereo, 0, 0x7FFFFFFF};
  EXPECT_EQ(KMSetTrackProperty(track, 'audi', 'tlay', sizeof byTag, &byTag), noErr);
  AudioChannelLayout found{};
  EXPECT_EQ(KMGetTrackProperty(track, 'audi', 'tlay', sizeof found, &found, nullptr), noErr);
  // The count comes back as 0, not as the huge number that was passed in with the tag.
  EXPECT_EQ(found.count, 0u);
  begin();
  setFormat(44100, 2);
  // The left side has the first channel again, so the tag has replaced the reversed layout.
  EXPECT_NEAR(extract(1000, 1000)[1000], 0.25, 0.001);
}

TEST_F(AudioExtraction, HasAllChannelsAlsoBehindAClipWithOne) {
  const auto level = [](std::uint32_t, std::uint32_t channel) { return channel ? 0.5 : 0.25; };
  const Track clips = addSoundTrack(movie, 44100, 1, 4410, level);
  const Track stereo = addSoundTrack(movie, 44100, 2, 4410, level);
  // Puts the stereo clip behind the mono one, which makes a single track of 8820 frames whose
  // channel count changes at 4410.
  EXPECT_EQ(InsertTrackSegment(stereo, clips, 0, 4410, 4410), noErr);
  // Without this the stereo track would sound along with the clips and alter the levels of the
  // first half.
  DisposeMovieTrack(stereo);
  begin();
  ASSERT_EQ(get<AudioStreamBasicDescription>('xaud', 'asbd').channelsPerFrame, 2u);
  setFormat(44100, 2);
  const Samples sound = extract(8820);
  ASSERT_EQ(sound.size(), 2 * 8820u);
  // Frame 2000 lies in the mono clip, whose one channel is heard on both sides, and frame 6000 in
  // the stereo clip.
  for (const auto& [frame, left, right] : {std::tuple(2000, 0.25, 0.25), {6000, 0.25, 0.5}}) {
    EXPECT_NEAR(sound[2 * static_cast<std::size_t>(frame)], left, 0.001) << frame;
    EXPECT_NEAR(sound[2 * static_cast<std::size_t>(frame) + 1], right, 0.001) << frame;
  }
}

TEST_F(AudioExtraction, HasAllChannelsOfSoundThatDoesNotSayWhereTheyAreHeard) {
  for (const std::uint32_t channels : {1u, 2u, 6u, 10u}) {
    const Track track = addSoundTrack(movie, 44100, channels, 4410, noise);
    begin();
    EXPECT_EQ(get<AudioStreamBasicDescription>('xaud', 'asbd').channelsPerFrame, channels);
    // Takes the track away so that the next round counts the channels of its own track and no
    // other.
    DisposeMovieTrack(track);
  }
}

// Who does not say where its channels are heard has loudspeakers, or one.
TEST_F(AudioExtraction, GivesOneOrTwoChannelsOfEverySound) {
  for (const std::uint32_t channels : {1u, 2u, 6u}) {
    // The first two channels carry 0.25 and the others are silent. The expected level is then the
    // same for one channel and for two, since the mean of 0.25 and 0.25 is 0.25.
    const Track track = addSoundTrack(movie, 44100, channels, 4410, [](std::uint32_t, std::uint32_t channel) {
      return channel < 2 ? 0.25 : 0;
    });
    for (const std::uint16_t wanted : {1, 2}) {
      SCOPED_TRACE(std::to_string(channels) + " channels as " + std::to_string(wanted));
      begin();
      // Two bytes a sample: 2 for one channel, 4 for two.
      const std::uint32_t size = 2u * wanted;
      EXPECT_EQ(
          set('xaud', 'asbd',
              AudioStreamBasicDescription{44100, 'lpcm', audioIsSigned | audioIsPacked | audioIsNativeEndian,
                                          size, 1, size, wanted, 16, 0}),
          noErr);
      std::int16_t samples[2000] = {};
      AudioBufferList list{1, {{wanted, sizeof samples, samples}}};
      std::uint32_t frames = 1000;
      EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr), noErr);
      EXPECT_EQ(frames, 1000u);
      // Looks at frame 500, where 0.25 of 32768 is 8192, and allows two steps of the 16-bit scale
      // for rounding.
      for (std::uint32_t i = 0; i < wanted; ++i) EXPECT_NEAR(samples[500u * wanted + i], 8192, 2) << i;
    }
    DisposeMovieTrack(track);
  }
}

TEST_F(AudioExtraction, HearsOnlyWhatIsWanted) {
  const auto level = [](double value) { return [=](std::uint32_t, std::uint32_t) { return value; }; };
  const Track first = addSoundTrack(movie, 44100, 1, 44100, level(0.125));
  const Track second = addSoundTrack(movie, 44100, 1, 22050, level(0.25));
  // Twice as long as the first track but disabled, so it must neither be heard nor make the sound
  // longer: 44100 frames are expected below, not 88200.
  SetTrackEnabled(addSoundTrack(movie, 44100, 1, 88200, level(0.5)), false);
  begin();
  setFormat(44100, 1);
  Samples sound = extract(10000);
  ASSERT_EQ(sound.size(), 44100u);
  EXPECT_NEAR(sound[1000], 0.375, 0.001);
  // The second track ended at frame 22050, so of 0.125 + 0.25 the first track's 0.125 is left.
  EXPECT_NEAR(sound[30000], 0.125, 0.001);

  begin();
  EXPECT_EQ(set('xmov', '1trk', first), noErr);
  setFormat(44100, 1);
  EXPECT_NEAR(extract(10000, 10000)[1000], 0.125, 0.001);

  begin();
  // Keeps the channels of the tracks apart. The two enabled mono tracks then give two channels
  // instead of one mixed sound.
  EXPECT_EQ(set('xmov', 'disc', true), noErr);
  const auto format = get<AudioStreamBasicDescription>('xaud', 'asbd');
  ASSERT_EQ(format.channelsPerFrame, 2u);
  std::vector<float> channels[2] = {Samples(100), Samples(100)};
  // AudioBufferList has room for one buffer, so the second is placed right behind it. Each takes
  // 100 floats, or 400 bytes.
  struct {
    AudioBufferList list;
    AudioBuffer second;
  } buffers{{2, {{1, 400, channels[0].data()}}}, {1, 400, channels[1].data()}};
  std::uint32_t frames = 100;
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &buffers.list, nullptr), noErr);
  EXPECT_NEAR(channels[0][99], 0.125, 0.001);
  EXPECT_NEAR(channels[1][99], 0.25, 0.001);

  // With the gain of 2 the first track gives 0.25, and the muted one adds nothing. The changes are
  // made before begin(), so the new extraction starts out with them.
  EXPECT_EQ(SetTrackAudioGain(first, 2, 0), noErr);
  EXPECT_EQ(SetTrackAudioMute(second, true, 0), noErr);
  begin();
  setFormat(44100, 1);
  EXPECT_NEAR(extract(10000, 10000)[1000], 0.25, 0.001);
}

TEST_F(AudioExtraction, LetsTheClientChangeTheSound) {
  const Track track =
      addSoundTrack(movie, 44100, 1, 44100, [](std::uint32_t, std::uint32_t) { return 0.25; });
  // The factors show that both inserts ran: 0.25 * 2 * -1 = -0.5. Leaving out either would give
  // -0.25 or 0.5.
  struct Client {
    float factor;
    int ends = 0;
  } ofTrack{2}, ofMix{-1};
  const AudioChannelLayout mono{audioLayoutMono, 0, 0};
  AudioInsert insert{};
  insert.inputLayout = insert.outputLayout = &mono;
  insert.inputLayoutSize = insert.outputLayoutSize = sizeof mono;
  insert.process = [](Word client, std::uint32_t*, const AudioTimeStamp*, std::uint32_t frames,
                      AudioBufferList* input, AudioBufferList* output) {
    const auto* const from = static_cast<const float*>(input->buffers[0].data);
    auto* const to = static_cast<float*>(output->buffers[0].data);
    for (std::uint32_t i = 0; i < frames; ++i) to[i] = from[i] * client.to<Client*>()->factor;
    return std::int32_t{0};
  };
  insert.reset = [](Word, double, std::uint32_t, double*, double*) { return std::int32_t{0}; };
  insert.finalize = [](Word client) { ++client.to<Client*>()->ends; };
  begin();
  insert.refCon = &ofTrack;
  EXPECT_EQ(set('xaud', 'regt', TrackAudioInsert{track, insert}), noErr);
  // The same structure is used again with another client. The track's insert has to keep the
  // values it was registered with.
  insert.refCon = &ofMix;
  EXPECT_EQ(set('xmov', 'regi', insert), noErr);
  setFormat(44100, 1);
  EXPECT_NEAR(extract(1000, 1000)[500], -0.5, 0.001);
  // The insert is still in use after a buffer was filled. Its finalize runs when the extraction
  // ends, and once.
  EXPECT_EQ(ofMix.ends, 0);
  // Clears the member too, so that the fixture does not end the same extraction again.
  MovieAudioExtractionEnd(std::exchange(extraction, nullptr));
  EXPECT_EQ(ofTrack.ends, 1);
  EXPECT_EQ(ofMix.ends, 1);
}

// An insert is foreign code too.
TEST_F(AudioExtraction, MayBeEndedByItsInserts) {
  addSoundTrack(movie, 44100, 2, 3000, noise);
  struct Client {
    MovieAudioExtraction* extraction;
    bool endsAtReset;
    int calls = 0, ends = 0;
    // Sets the fixture's handle to null before the extraction is ended, so code that runs during
    // the end finds none.
    void end() const { EXPECT_EQ(MovieAudioExtractionEnd(std::exchange(*extraction, nullptr)), noErr); }
  };
  const AudioChannelLayout stereo{audioLayoutStereo, 0, 0};
  AudioInsert insert{};
  insert.inputLayout = insert.outputLayout = &stereo;
  insert.inputLayoutSize = insert.outputLayoutSize = sizeof stereo;
  insert.process = [](Word refCon, std::uint32_t*, const AudioTimeStamp*, std::uint32_t, AudioBufferList*,
                      AudioBufferList*) {
    auto* const client = refCon.to<Client*>();
    std::uint32_t frames = 1;
    float samples[2];
    AudioBufferList list{1, {{2, sizeof samples, samples}}};
    // While a buffer is being filled, a second request from inside the insert is refused.
    EXPECT_EQ(MovieAudioExtractionFillBuffer(*client->extraction, &frames, &list, nullptr), paramErr);
    if (++client->calls == 1) client->end();
    return std::int32_t{0};
  };
  insert.reset = [](Word refCon, double, std::uint32_t, double*, double*) {
    const auto* const client = refCon.to<Client*>();
    // The handle is tested because reset may run again after the extraction was ended, and ending
    // a null one would prove nothing.
    if (client->endsAtReset && *client->extraction) client->end();
    return std::int32_t{0};
  };
  insert.finalize = [](Word client) { ++client.to<Client*>()->ends; };
  for (const bool endsAtReset : {false, true}) {
    begin();
    setFormat(44100, 2);
    Client client{&extraction, endsAtReset};
    insert.refCon = &client;
    EXPECT_EQ(set('xmov', 'regi', insert), noErr);
    std::vector<float> samples(6000);
    std::uint32_t frames = 3000;
    AudioBufferList list{1, {{2, 4 * 6000, samples.data()}}};
    // The call that was under way returns an error instead of going on with an extraction that is
    // gone.
    EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr), paramErr);
    EXPECT_EQ(extraction, nullptr);
    // In the second round the end comes at reset, before process has had a turn. The client is
    // finalized once either way.
    EXPECT_EQ(client.calls, endsAtReset ? 0 : 1);
    EXPECT_EQ(client.ends, 1);
  }
}

// The copy that is mixed gets its time when the first buffer is wanted, and other callbacks that are due run then.
TEST_F(AudioExtraction, MayBeEndedByCallbacks) {
  addSoundTrack(movie, 44100, 2, 3000, noise);
  struct Client {
    Movie* movie;
    MovieAudioExtraction* extraction;
    bool endsMovie;
    int calls = 0;
    OSErr answer = noErr;
  };
  // The round that keeps the movie has to come first, as begin() needs a movie and the other round
  // disposes of it.
  for (const bool endsMovie : {false, true}) {
    begin();
    setFormat(44100, 2);
    Client client{&movie, &extraction, endsMovie};
    for (int i = 0; i < 2; ++i) {
      const KMCallBack callBack = NewCallBack(GetMovieTimeBase(movie), callBackAtTimeJump | callBackAtOnce);
      // Both callbacks share this function, and the order of their calls decides their part. The
      // first asks for a buffer, and while that request runs the second ends the movie or the
      // extraction beneath it.
      const KMCallBackUPP called = [](KMCallBack, Word refCon) {
        auto* const is = refCon.to<Client*>();
        if (++is->calls == 1) {
          std::vector<float> samples(200);
          std::uint32_t frames = 100;
          AudioBufferList list{1, {{2, 800, samples.data()}}};
          is->answer = MovieAudioExtractionFillBuffer(*is->extraction, &frames, &list, nullptr);
        } else if (is->endsMovie) {
          DisposeMovie(std::exchange(*is->movie, nullptr));
        } else {
          MovieAudioExtractionEnd(std::exchange(*is->extraction, nullptr));
        }
      };
      EXPECT_EQ(CallMeWhen(callBack, called, &client, 0, 0, 0), noErr);
    }
    SetMovieTimeValue(movie, 1000);
    EXPECT_EQ(client.calls, 2);
    EXPECT_EQ(client.answer, endsMovie ? noErr : paramErr) << "the movie stays until the call returns";
    // Asks for no frames, just to learn the state: an extraction whose movie is gone is still
    // known, one that was ended is not.
    std::uint32_t frames = 0;
    AudioBufferList list{1, {}};
    EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr),
              endsMovie ? invalidMovie : paramErr);
  }
}

// Each request for memory is refused once while the first buffer is prepared, and the next one is filled.
TEST_F(AudioExtraction, GoesOnAfterShortMemory) {
  addSoundTrack(movie, 44100, 2, 3000, noise);
  std::vector<float> samples(2 * 1000);
  AudioBufferList list{1, {{2, 4 * 2000, samples.data()}}};
  // Bounds the loop in case the failures do not stop.
  constexpr int most = 5000;
  int n = 1;
  // Round n refuses the nth request. The first round in which nothing was refused ends the loop,
  // since all requests have then had their turn.
  for (bool happened = true; happened && n < most; ++n) {
    begin();
    setFormat(44100, 2);
    // With 0 frames the call prepares everything but takes no samples, so the position stays at
    // the start.
    std::uint32_t frames = 0;
    {
      // Lives in its own block so that memory is available again for the second call. The result
      // of the first is ignored, as a refusal may or may not make it fail.
      const MemoryFailure failure(n);
      MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr);
      happened = failure.happened();
    }
    list.buffers[0].size = 4 * 2000;
    frames = 1000;
    ASSERT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr), noErr) << n;
    ASSERT_EQ(frames, 1000u);
    // The right sample of frame 500 must match the source, so the failed attempt has neither moved
    // the position nor left half-made state behind.
    ASSERT_NEAR(samples[2 * 500 + 1], noise(500, 1), 0.0001) << n;
  }
  // More than ten rounds show that requests were really refused, and fewer than the bound that the
  // loop ended by itself.
  EXPECT_GT(n, 10);
  EXPECT_LT(n, most);
}

TEST_F(AudioExtraction, RefusesWhatItCannotDo) {
  MovieAudioExtraction second = nullptr;
  EXPECT_EQ(MovieAudioExtractionBegin(nullptr, 0, &second), invalidMovie);
  EXPECT_EQ(MovieAudioExtractionBegin(movie, 1, &second), paramErr);
  begin();
  EXPECT_EQ(MovieAudioExtractionBegin(movie, 0, &second), notPossibleNow);
  // The flags start as 7, so the 0 expected afterwards shows that the call wrote them.
  std::uint32_t frames = 10, flags = 7;
  float samples[20];
  AudioBufferList list{1, {{2, sizeof samples, samples}}};
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, &flags), noErr) << "there is no sound";
  EXPECT_EQ(frames, 0u);
  EXPECT_EQ(flags, 0u);
  EXPECT_EQ(set('xmov', 'time', TimeRecord{1, 0, nullptr}), paramErr);
  EXPECT_EQ(set('xmov', 'none', 1), noSuchProperty);
  EXPECT_EQ(set('xaud', 'mssz', 1), propertyIsReadOnly);
  // Two channels of 32 bits need 8 bytes a frame, and this format claims 4.
  EXPECT_EQ(set('xaud', 'asbd', AudioStreamBasicDescription{44100, 'lpcm', audioIsFloat, 4, 1, 4, 2, 32, 0}),
            paramErr);
  const LogRecorder log;
  EXPECT_EQ(MovieAudioExtractionSetProperty(extraction, 'xaud', 'clay', 0, nullptr), badPropertySize);
  EXPECT_TRUE(log.contains("channel layout"));

  setFormat(44100, 2);
  const AudioChannelLayout mono{audioLayoutMono, 0, 0};
  // One channel does not fit the two of the format, yet the layout is taken. The conflict is
  // reported when a buffer is wanted.
  EXPECT_EQ(set('xaud', 'clay', mono), noErr);
  frames = 10;
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr), notPossibleNow);
  // Static because the callback is a plain function pointer and cannot capture a local variable.
  static OSErr atDisposal = noErr;
  const auto beginLate = [](KMCallBack, Word going) {
    MovieAudioExtraction late = nullptr;
    atDisposal = MovieAudioExtractionBegin(going.to<Movie>(), 0, &late);
  };
  // Runs while the movie is being disposed of and tries to begin an extraction at that moment.
  CallMeWhen(NewCallBack(GetMovieTimeBase(movie), callBackAtDisposal | callBackAtOnce), beginLate, movie, 0,
             0, 0);
  DisposeMovie(std::exchange(movie, nullptr));
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr), invalidMovie);
  EXPECT_EQ(atDisposal, notPossibleNow) << "the extraction would go on with a movie that is gone";
  // The extraction outlives its movie and still has to be ended by the client. A second end of the
  // same handle is recognized and refused, and the member is null by then for the fixture.
  MovieAudioExtraction const ended = std::exchange(extraction, nullptr);
  EXPECT_EQ(MovieAudioExtractionEnd(ended), noErr);
  EXPECT_EQ(MovieAudioExtractionEnd(ended), paramErr);
}
