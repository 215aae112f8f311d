/*
 * Drives audio contexts through the KM calls and compares the results with the component instances
 * behind them and with what the shared testSound recorded. A test creates contexts for a device, a
 * parent or a client, holds them in Owned handles, and asks for their root, messages, formats or
 * place in the tree. Letting go of a handle releases its context, so scopes decide when the counts
 * of opened and closed instances are read. The calls need EnterMovies first, which the fixture
 * sees to; two tests also end the engine midway.
 */
#include "kinemo/audio_contexts.h"

#include <gtest/gtest.h>

#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "kinemo/error_numbers.h"
#include "kinemo/library.h"
#include "output/audio_context.h"
#include "output/audio_context_manager.h"
#include "output/audio_engine.h"
#include "output/expanded_layout.h"
#include "tests/support/test_sound.h"

namespace {

using Context = Owned<KMAudioContext>;

// The constructor's order matters: movies are entered first, then the test sound is put in place.
// The locals of a test body are destroyed before this destructor runs, so contexts held there are
// released before ExitMovies.
class AudioContexts : public testing::Test {
 protected:
  AudioContexts() {
    EnterMovies();
    useTestSound();
  }
  ~AudioContexts() override { ExitMovies(); }
};

// A device of nullptr names no particular one. A failure is noted with EXPECT, since ASSERT cannot
// leave a function that returns a value, and the caller then gets whatever the handle holds.
Context createFor(MRStringRef device) {
  Context context;
  EXPECT_EQ(KMAudioContextCreateForAudioDevice(nullptr, device, nullptr, context.out()), noErr);
  return context;
}
ComponentInstance rootOf(KMAudioContext context) {
  ComponentInstance root = nullptr;
  AudioContextGetRootContextWithIndex(audioComponentOf(context), 0, &root);
  return root;
}

}  // namespace

TEST_F(AudioContexts, OfOneDeviceShareItsRoot) {
  {
    const Context first = createFor(nullptr), second = createFor(nullptr),
                  other = createFor(MRLiteral("other"));
    EXPECT_NE(audioComponentOf(first), audioComponentOf(second));
    EXPECT_EQ(rootOf(first), rootOf(second));
    EXPECT_NE(rootOf(first), rootOf(other));
    // The temporary context lives until the whole expression is evaluated, and `other` holds on to
    // the root meanwhile, so both sides can be compared.
    EXPECT_EQ(rootOf(other), rootOf(createFor(MRLiteral("other"))));
    // Four contexts were made, the temporary one included, over two different roots: 4 + 2 = 6.
    EXPECT_EQ(testSound.opened, 6);
    MRTypeRef device = nullptr;
    EXPECT_EQ(KMAudioContextGetClientInfo(other, kDeviceIAmASubContextOf, &device), noErr);
    EXPECT_TRUE(MREqual(device, MRLiteral("other")));
    EXPECT_EQ(KMAudioContextGetClientInfo(other, MRLiteral("unknown"), &device), noSuchProperty);
  }
  // Read after the inner scope, where the last handles let go, and before the fixture calls
  // ExitMovies, so it is the releases that closed all six.
  EXPECT_EQ(testSound.closed, 6);
}

TEST_F(AudioContexts, CanOutliveTheEngine) {
  const Context context = createFor(nullptr);
  // The context is still held here. The EnterMovies further down makes up for this call, because
  // the destructor of the fixture calls ExitMovies once more.
  ExitMovies();
  std::uint8_t runs = 0;
  EXPECT_EQ(KMAudioContextSendMessage(context, 'aelp', 'drun', getsAudioValue, nullptr, nullptr, &runs),
            notPossibleNow);
  EnterMovies();
  const Context second = createFor(nullptr);
  EXPECT_EQ(rootOf(context), rootOf(second));
}

TEST_F(AudioContexts, GetANewEngineWhenSomebodyEndedTheOld) {
  createFor(nullptr);
  AudioEngine* engine = nullptr;
  ASSERT_EQ(AudioEngineCreate(&engine), noErr);
  // This ends the engine directly instead of giving back a use of it as AudioEngineRelease does,
  // and the next context must still come into being.
  AudioEngineDispose(engine);
  EXPECT_NE(KMAudioContext(createFor(nullptr)), nullptr);
}

TEST_F(AudioContexts, RefuseWhatIsNone) {
  // A live object of the wrong type. Together with null it shows that the calls look at the kind
  // of object and do not just test for a null pointer.
  const auto string = reinterpret_cast<KMAudioContext>(const_cast<MRString*>(MRLiteral("text")));
  Context made;
  for (KMAudioContext none : {KMAudioContext{}, string}) {
    EXPECT_EQ(KMAudioContextStop(none, 0, 0), paramErr);
    EXPECT_EQ(KMAudioContextStartRootContext(none), paramErr);
    EXPECT_EQ(KMAudioContextSetProperty(none, 0, 0, 0, nullptr), paramErr);
    EXPECT_EQ(KMAudioContextCreateSubContext(nullptr, none, nullptr, made.out()), paramErr);
  }
  KMAudioContextRelease(nullptr);
  const ComponentDescription other{'acca', 'mix ', 'vlmr', 0, 0};
  ComponentInstance instance = nullptr;
  AudioEngine* engine = nullptr;
  EXPECT_EQ(AudioEngineCreate(&engine), noErr);
  EXPECT_EQ(AudioEngineCreateContext(engine, &other, &instance), paramErr);
  EXPECT_EQ(AudioEngineRelease(engine, nullptr), noErr);
}

TEST_F(AudioContexts, CloseAfterAFailure) {
  testSound.processorErrors['acxt'] = -1;
  Context context;
  EXPECT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, context.out()), -1);
  EXPECT_EQ(KMAudioContext(context), nullptr);
  EXPECT_EQ(testSound.opened, testSound.closed);
  // The assignment replaces the whole map, so 'acxt' succeeds again and the failure now comes from
  // 'acdv'. In both cases the error reaches the caller unchanged and what was opened is closed.
  testSound.processorErrors = {{'acdv', -2}};
  EXPECT_EQ(KMAudioDeviceContextCreate(nullptr, nullptr, nullptr, context.out()), -2);
  EXPECT_EQ(testSound.opened, testSound.closed);
}

TEST_F(AudioContexts, ChecksMessages) {
  const Context context = createFor(nullptr);
  const std::int64_t number = 0;
  // One row is one message and the answer it must get. Whether a parameter is allowed depends on
  // the class: 'aelp' with flags 0x10 refuses a pointer even to 0, while 'aelc' takes the same
  // flags and pointer.
  struct {
    OSType messageClass;
    std::uint32_t flags;
    const std::int64_t* parameter;
    OSErr error;
  } const cases[] = {{'aelb', 0x10, nullptr, -4},       {'aelp', 0x11, nullptr, noErr},
                     {'aelp', 0x12, nullptr, noErr},    {'aelp', 0x04, nullptr, paramErr},
                     {'aelp', 0x21, nullptr, paramErr}, {'aelp', 0x10, &number, paramErr},
                     {'aelc', 0x10, &number, noErr}};
  // It has to be a reference: the index printed on failure is the distance of its address from the
  // start of the table.
  for (const auto& each : cases) {
    float value = 1;
    EXPECT_EQ(KMAudioContextSendMessage(context, each.messageClass, 'test', each.flags, each.parameter,
                                        nullptr, &value),
              each.error)
        << &each - cases;
  }
  AudioProcessorInContext named{kAudioContextProcessorMute, context};
  EXPECT_EQ(KMAudioContextSendMessage(context, 'aelp', 'aepr', setsAudioValue, nullptr, nullptr, &named),
            noErr);
  // The caller's structure must still name the public context after the call, not the component
  // instance behind it.
  EXPECT_EQ(named.context, KMAudioContext(context));
  named.context = nullptr;
  EXPECT_EQ(KMAudioContextSendMessage(context, 'aelp', 'aepr', setsAudioValue, nullptr, nullptr, &named),
            paramErr);
}

TEST_F(AudioContexts, TakeAnInsert) {
  const Context context = createFor(nullptr);
  const AudioChannelLayout stereo{audioLayoutStereo, 0, 0};
  AudioInsert insert{};
  insert.inputLayoutSize = insert.outputLayoutSize = sizeof stereo;
  insert.inputLayout = insert.outputLayout = &stereo;
  insert.process = [](Word, std::uint32_t*, const AudioTimeStamp*, std::uint32_t, AudioBufferList*,
                      AudioBufferList*) { return std::int32_t{0}; };
  EXPECT_EQ(KMAudioContextRegisterInsert(context, sizeof insert, &insert), paramErr) << "it cannot be reset";
  insert.reset = [](Word, double, std::uint32_t, double*, double*) { return std::int32_t{0}; };
  EXPECT_EQ(KMAudioContextRegisterInsert(context, sizeof insert - 1, &insert), paramErr);
  // Drops what was recorded so far, so that the next told() lists just the calls made by the
  // registration.
  testSound.told();
  using Calls = TestSound::Calls;
  EXPECT_EQ(KMAudioContextRegisterInsert(context, sizeof insert, &insert), noErr);
  EXPECT_EQ(testSound.told(), (Calls{{'acis', 1}, {'istr', 0}}));
  EXPECT_EQ(KMAudioContextRegisterInsert(context, sizeof insert, &insert), noErr);
  EXPECT_EQ(testSound.told(), (Calls{{'istr', 0}})) << "its processor is there already";
  // Size 0 with a null insert is accepted, unlike a size that is one byte short. The processor is
  // not added again.
  EXPECT_EQ(KMAudioContextRegisterInsert(context, 0, nullptr), noErr);
  EXPECT_EQ(testSound.told(), (Calls{{'istr', 0}}));
}

TEST_F(AudioContexts, KnowTheDevicesFormat) {
  const Context context = createFor(nullptr);
  AudioStreamBasicDescription format{};
  AudioChannelLayout* layout = nullptr;
  std::uint32_t size = 0;
  ASSERT_EQ(KMAudioContextGetParentContextFormat(context, &format, &layout, &size), noErr);
  // The caller owns the layout it is given, and this handle frees it. The 52 bytes are a head of
  // 12 and two descriptions of 20.
  const OwnedLayout owned(layout);
  EXPECT_EQ(size, 52u);
  EXPECT_EQ(format.sampleRate, 48000);
  EXPECT_EQ(layout->tag, audioLayoutStereo);
}

TEST_F(AudioContexts, TakeTheOptionsOfTheDevice) {
  const double wanted = 96000, none = 0;
  const Owned<MRMutableDictionaryRef> options(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  const auto createWithRate = [&](const double& rate) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberFloat64, &rate));
    // The same dictionary serves both calls, and setting the key again replaces the rate of the
    // call before.
    MRDictionarySetValue(options, MRLiteral("SampleRate"), number);
    Context context;
    return KMAudioDeviceContextCreate(nullptr, nullptr, options, context.out());
  };
  EXPECT_EQ(createWithRate(wanted), noErr);
  EXPECT_EQ(createWithRate(none), paramErr);
  Context context;
  EXPECT_EQ(KMAudioDeviceContextCreate(nullptr, nullptr, reinterpret_cast<MRDictionaryRef>(MRLiteral("text")),
                                       context.out()),
            paramErr);
}

TEST_F(AudioContexts, RenderForAClient) {
  const double rate = 44100;
  const AudioChannelLayout mono{audioLayoutMono, 0, 0};
  Context context;
  ASSERT_EQ(KMAudioOutputProcContextCreate(nullptr, &rate, &mono, 512, context.out()), noErr);
  EXPECT_EQ(testSound.format.outputRate, 44100);
  // Compares addresses: the client's own layout is handed on, not a copy of it.
  EXPECT_EQ(testSound.format.inputLayout, &mono);
}

TEST_F(AudioContexts, AreFoundInTheirTree) {
  using Manager = IAudioContextManagerPrivate;
  Context track;
  const Context movie = createFor(nullptr);
  ASSERT_EQ(KMAudioContextCreateSubContext(nullptr, movie, nullptr, track.out()), noErr);
  Manager& manager = AudioContextManager::instance();
  const auto proxyOf = [](KMAudioContext context) {
    return test_sound::proxies.at(audioComponentOf(context));
  };
  std::vector<ComponentInstance> found;
  // A plain function pointer cannot capture, so the list travels through the first of the two
  // untyped arguments.
  const Manager::Procedure note = [](ComponentInstance each, void* list, void*) {
    static_cast<std::vector<ComponentInstance>*>(list)->push_back(each);
    return OSErr{noErr};
  };
  const auto findFrom = [&](KMAudioContext context, std::uint32_t target) {
    found.clear();
    EXPECT_EQ(manager.Invoke(proxyOf(context), note, target, &found, nullptr), noErr);
    return found;
  };
  using Instances = std::vector<ComponentInstance>;
  EXPECT_EQ(findFrom(movie, Manager::itself), Instances{audioComponentOf(movie)});
  EXPECT_EQ(findFrom(track, Manager::parent), Instances{audioComponentOf(movie)});
  EXPECT_EQ(findFrom(track, Manager::root), Instances{rootOf(movie)});
  EXPECT_EQ(findFrom(movie, Manager::children), Instances{audioComponentOf(track)});
  EXPECT_EQ(findFrom(track, Manager::children), Instances{});

  AudioContextProxy* const above = proxyOf(movie);
  AudioContextProxy* const below = proxyOf(track);
  // The first call for the parent takes away the child below it, which is why the child is then
  // unknown. The parent itself is still accepted a second time, and after that Invoke refuses it.
  EXPECT_EQ(manager.UnregisterContext(above), noErr);
  EXPECT_EQ(manager.UnregisterContext(below), paramErr) << "it went first";
  EXPECT_EQ(manager.UnregisterContext(above), noErr);
  EXPECT_EQ(manager.Invoke(above, note, Manager::itself, &found, nullptr), paramErr);
}
