// The audio context, through the calls by which the library drives it.
#include "kinemo/audio_engine.h"

#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/calls/audio_context.h"
#include "kinemo/calls/clock.h"
#include "kinemo/library.h"
#include "kinemo/messages.h"

namespace {

// Wraps one property access in an 'aelp' message and returns the status of the receiver, while the
// result of making the message is only checked on the side. The third parameter holds the pointer
// itself, not what it points to, so the receiver reads or writes the caller's variable directly.
// No size travels with it, so the variable must have the type that the property uses.
std::int32_t send(ComponentInstance context, OSType value, std::uint32_t flags, void* data) {
  const void* element = nullptr;
  const ComponentMsgParam parameters[] = {{audioMessageFlags, 'ui32', sizeof flags, 0, &flags},
                                          {audioMessageElement, 'opaq', sizeof element, 0, &element},
                                          {audioMessageData, 'opaq', sizeof data, 0, &data}};
  ComponentMessage message = nullptr;
  EXPECT_EQ(CreateComponentMessage(&message, 0, nullptr, 'aelp', value, parameters, 3, 0), noErr);
  const std::int32_t status = SendComponentMessage(context, message, 0, nullptr, 0);
  MRRelease(message);
  return status;
}

// Of a context that expects a place for the number.
OSErr countHolds(Word, std::uint32_t* holds) {
  *holds = 1;
  return noErr;
}

}  // namespace

TEST(AudioContext, RunsAtOnceAndHasAClock) {
  const StoppedClock host;
  const OwnedInstance context(OpenDefaultComponent('acca', 'chnl'));
  ASSERT_NE(ComponentInstance{context}, nullptr);
  EXPECT_EQ(AudioContextStart(context, nullptr, 17), noErr);
  bool runs = false;
  EXPECT_EQ(send(context, 'drun', getsAudioValue, &runs), noErr);
  EXPECT_TRUE(runs);
  ComponentInstance clock = nullptr;
  EXPECT_EQ(send(context, 'aepc', getsAudioValue, &clock), noErr);
  TimeRecord time{};
  EXPECT_EQ(ClockGetTime(clock, &time), noErr);
  // The time begins as zero, so a clock that reports success without writing a time fails here.
  EXPECT_NE(time.value, 0);
  float speed = 2;
  EXPECT_EQ(send(context, 'vpit', setsAudioValue, &speed), noSuchProperty) << "the pitch follows the speed";
  EXPECT_EQ(send(context, 'none', getsAudioValue, &speed), noSuchProperty);
}

TEST(AudioContext, KeepsTheTreeAboveIt) {
  const ComponentDescription channel{'acca', 'chnl', 'vlmr', 0, 0};
  // This instance stays a bare pointer because the test gives up its hold itself further down. An
  // owner would let go of it a second time.
  const ComponentInstance device = OpenDefaultComponent('acca', 'chnl');
  ComponentInstance movie = nullptr, track = nullptr, found = nullptr;
  ASSERT_EQ(AudioContextCreateChildContext(device, &channel, &movie), noErr);
  ASSERT_EQ(AudioContextCreateChildContext(movie, &channel, &track), noErr);
  EXPECT_EQ(AudioContextGetParentContextWithIndex(track, 0, &found), noErr);
  EXPECT_EQ(found, movie);
  // The root is looked for all the way up: from the track it passes the movie and ends at the
  // device. The device itself has no parent, so asking for one is an error and not a null result.
  EXPECT_EQ(AudioContextGetRootContextWithIndex(track, 0, &found), noErr);
  EXPECT_EQ(found, device);
  EXPECT_EQ(AudioContextGetParentContextWithIndex(device, 0, &found), paramErr);

  const AudioProcessorDescription mixer{'acio', 'acmx', 'vlmr', 0x100, 0xFF00, 0, nullptr};
  EXPECT_EQ(AudioContextAddProcessor(device, 1, &mixer), noErr);
  EXPECT_EQ(AudioContextAddProcessor(device, 1, &mixer), paramErr) << "the device is set up already";

  // A child holds its parent. Letting go of the device and the movie therefore closes neither
  // while the track is open, and the last release closes the track, then what it held above it.
  AudioContextRelease(device, nullptr);
  AudioContextRelease(movie, nullptr);
  EXPECT_TRUE(isOpenInstance(device));
  // Starts at one so that a release which reports nothing cannot pass for one that reports zero.
  std::uint32_t left = 1;
  AudioContextRelease(track, &left);
  EXPECT_EQ(left, 0u);
  for (ComponentInstance each : {track, movie, device}) EXPECT_FALSE(isOpenInstance(each));
}

// Programs bring contexts of their own, which stand below the usual ones.
TEST(AudioContext, TakesContextsOfOthersBelowIt) {
  // The function behind both selectors writes through its pointer without looking at it. The
  // library must hand over a real place for the number even if it has no use for it, or the test
  // crashes.
  const ComponentOperation operations[] = {{AudioContextRetainSelector, receiveCall<countHolds>},
                                           {AudioContextReleaseSelector, receiveCall<countHolds>}};
  const ComponentDescription other{'acca', 'chnl', 'test', 0, 0};
  ASSERT_NE(RegisterComponent({other, 1, "Other", operations, {}}), nullptr);
  EnterMovies();
  Owned<KMAudioContext> device, child;
  ASSERT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, device.out()), noErr);
  EXPECT_EQ(KMAudioContextCreateSubContext(nullptr, device, &other, child.out()), noErr);
  EXPECT_NE(KMAudioContext(child), nullptr);
  // Both contexts go before the library is left. Without these lines their owners would let go at
  // the end of the scope, after ExitMovies.
  child.reset();
  device.reset();
  ExitMovies();
}

// Without descriptions, anything may stand for their number.
TEST(AudioContext, TakesALayoutByItsTagAlone) {
  const ComponentDescription channel{'acca', 'chnl', 'vlmr', 0, 0};
  const OwnedInstance root(OpenDefaultComponent('acca', 'chnl'));
  ComponentInstance movie = nullptr;
  ASSERT_EQ(AudioContextCreateChildContext(root, &channel, &movie), noErr);
  // Only the tag describes this layout. A reader that believed the last number and walked or
  // copied that many descriptions would run far past the end of the object.
  const AudioChannelLayout mono{audioLayoutMono, 0, 0x7FFFFFFF};
  AudioChannelFormat format{{}, 48000, 48000, &mono, &mono};
  EXPECT_EQ(send(movie, 'cfmt', setsAudioValue, &format), noErr);
  EXPECT_EQ(send(root, 'cfmt', setsAudioValue, &format), noErr);
  // The receiver is not told how much room there is, so the array is much larger than the one
  // layout whose tag is compared.
  AudioChannelLayout found[64]{};
  EXPECT_EQ(send(movie, 'ovly', getsAudioValue, found), noErr);
  EXPECT_EQ(found->tag, std::uint32_t{audioLayoutMono});
  AudioContextRelease(movie, nullptr);
}

// Repeats the release of a track with the nth request for memory failing, for n = 1, 2 and so on,
// until a round passes without a failure. If a release made two requests, rounds 1 and 2 would
// fail one each and round 3 would be the last.
TEST(AudioContext, CallsNobodyWhoHasGoneAlsoWhenMemoryIsShort) {
  const ComponentDescription channel{'acca', 'chnl', 'vlmr', 0, 0};
  const OwnedInstance root(OpenDefaultComponent('acca', 'chnl'));
  ComponentInstance movie = nullptr;
  ASSERT_EQ(AudioContextCreateChildContext(root, &channel, &movie), noErr);
  AudioSupplier renderer{};
  // The root hands out its own procedure and refCon. Calling these plays the part of the device
  // and pulls sound through the tree.
  ASSERT_EQ(send(root, 'supp', getsAudioValue, &renderer), noErr);

  int calls = 0;
  // Captures nothing, so it converts to a plain procedure; the counter comes in through refCon
  // instead.
  const auto supply = [](Word refCon, std::uint32_t* flags, const AudioTimeStamp*, std::uint32_t,
                         std::uint32_t, AudioBufferList*) {
    ++*refCon.to<int*>();
    *flags = audioIsSilent;
    return std::int32_t{0};
  };
  AudioSupplier supplier{sizeof supplier, 0, supply, &calls};
  const auto render = [&] {
    // The list type has room for one buffer, and the second must follow it directly in memory. The
    // struct supplies that place, so a count of two is true for whoever walks the list.
    struct {
      AudioBufferList list;
      AudioBuffer second;
    } sound{};
    float left[64], right[64];
    sound.list = {2, {{1, sizeof left, left}}};
    sound.second = {1, sizeof right, right};
    std::uint32_t flags = 0;
    const AudioTimeStamp start{};
    renderer.procedure(renderer.refCon, &flags, &start, 0, 64, &sound.list);
    // Hands back the calls of this rendering alone and sets the counter to zero for the next one.
    return std::exchange(calls, 0);
  };
  bool happened = true;
  for (int n = 1; happened; ++n) {
    ComponentInstance track = nullptr;
    ASSERT_EQ(AudioContextCreateChildContext(movie, &channel, &track), noErr);
    ASSERT_EQ(send(track, 'supp', setsAudioValue, &supplier), noErr);
    // Shows that the supplier is reached while the track lives. Otherwise the zero after the
    // release would prove nothing.
    EXPECT_GT(render(), 0);
    {
      // Lives only inside these braces, so it covers the release and not the rendering that
      // follows. Whether it struck has to be asked before it is gone.
      const MemoryFailure failure(n);
      AudioContextRelease(track, nullptr);
      happened = failure.happened();
    }
    EXPECT_EQ(render(), 0) << "request " << n;
  }
  AudioContextRelease(movie, nullptr);
}

TEST(AudioContext, IsSharedByAllWhoAskForTheDevice) {
  EnterMovies();
  using Context = Owned<KMAudioContext>;
  Context device, first, second;
  EXPECT_EQ(KMAudioDeviceContextCreate(nullptr, nullptr, nullptr, device.out()), noErr);
  EXPECT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, first.out()), noErr);
  EXPECT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, second.out()), noErr);
  const ComponentDescription channel{'acca', 'chnl', 'vlmr', 0, 0};
  const Component component = FindNextComponent(nullptr, &channel);
  // Three requests leave exactly three open instances. A separate device made beneath the first or
  // the second context would raise the number.
  EXPECT_EQ(CountComponentInstances(component), 3);
  EXPECT_EQ(KMAudioContextAddProcessor(first, 1, &kAudioContextProcessorVariSpeed), noErr);
  constexpr AudioProcessorDescription unknown{'acfx', 'none', 'vlmr', 0, 0, 0, nullptr};
  // Any error will do here; what matters is that a processor which cannot work is refused when it
  // is added.
  for (const auto* cannot : {&kAudioContextProcessorTreble, &kAudioContextProcessorBass,
                             &kAudioContextProcessorMultibandEQ, &unknown}) {
    EXPECT_NE(KMAudioContextAddProcessor(first, 1, cannot), noErr) << "promises only what it does";
  }
  for (Context* each : {&device, &first, &second}) each->reset();
  EXPECT_EQ(CountComponentInstances(component), 0);
  ExitMovies();
}
