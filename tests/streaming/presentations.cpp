#include "kinemo/presentations.h"

#include <fstream>

#include "foundation/app_globals.h"
#include "foundation/atoms.h"
#include "host/memory.h"
#include "host/semaphore.h"
#include "host/testing/clock.h"
#include "kinemo/calls/streaming.h"
#include "kinemo/library.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/streaming_logs.h"
#include "kinemo/time_bases.h"
#include "kinemo/time_callbacks.h"
#include "streaming/presentations/presentation.h"
#include "streaming/status/handler.h"
#include "tests/streaming/conductor.h"
#include "tests/support/host_folder.h"

namespace {

class Presentations : public testing::Test {
 protected:
  OSErr create(OSType type, const void* data, std::int64_t length, KMSPresentation* id) {
    return KMSNewPresentationFromData(type, data, &length, &conductor.params, id);
  }

  TestConductor conductor;
  KMSPresentation id = 0;
};

// Moves the clock on, lets the callbacks that are due then come, and serves them.
void advance(StoppedClock& clock, TimeBase base, std::int32_t milliseconds) {
  Semaphore isDue;
  const KMCallBack last = NewCallBack(base, callBackAtTime | callBackAtOnce);
  const TimeValue time = GetTimeBaseTime(base, 1000, nullptr) + milliseconds;
  const auto signal = [](KMCallBack, Word semaphore) { semaphore.to<Semaphore*>()->signal(); };
  EXPECT_EQ(CallMeWhen(last, signal, &isDue, callBackForward, time, 1000), noErr);
  clock.advance(milliseconds / 1000.0);
  isDue.wait();
  DisposeCallBack(last);
  MoviesTask(nullptr, 0);
}

// A container with a presentation: its head, and one more atom.
KMAtomContainer describe(std::uint32_t flags, OSType dataType, OSType atomType, std::string_view data) {
  KMAtomContainer container = nullptr;
  EXPECT_EQ(KMNewAtomContainer_priv(&container), noErr);
  KMAtom presentation = 0;
  const Big<std::uint32_t> head[] = {flags, dataType, atomType};
  EXPECT_EQ(KMInsertChild_priv(container, rootAtom, 'pres', 1, 0, 0, nullptr, &presentation), noErr);
  EXPECT_EQ(KMInsertChild_priv(container, presentation, 'phdr', 1, 0, sizeof head, head, nullptr), noErr);
  EXPECT_EQ(KMInsertChild_priv(container, presentation, 'here', 1, 0, static_cast<std::int32_t>(data.size()),
                               data.data(), nullptr),
            noErr);
  return container;
}

OSErr import(Word, OSType, const char* data, std::uint32_t size, std::uint32_t, KMAtomContainer* container) {
  *container = describe(0, 'test', 'here', std::string("imported ").append(data, size));
  return noErr;
}
constexpr ComponentOperation importerOperations[] = {
    {KMSImporterNewAtomContainerFromDataSelector, receiveCall<import>}};

}  // namespace

TEST_F(Presentations, AreMadeFromAllKindsOfData) {
  const Component importer = RegisterComponent({{'simp', 'tst ', 'test'}, 1, "", importerOperations, {}});
  const OwnedContainer direct(describe(0, 'test', 'here', "direct"));
  const OwnedContainer further(describe(0x100, 'tst ', 'here', "further"));
  const OwnedContainer nothing(describe(0, 'test', 'away', ""));
  OwnedContainer empty;
  EXPECT_EQ(KMNewAtomContainer_priv(empty.out()), noErr);
  // Names a container in which it is itself.
  // Addresses that the bytes of a file would bring along.
  const std::string anywhere(16, '\x11');
  const OwnedContainer pair(describe(0x100, 'kmat', 'here', anywhere)),
      alias(describe(0x100, 'alis', 'here', anywhere)), reference(describe(0, 'dref', 'here', anywhere));
  const OwnedContainer endless(describe(0x300, 'kmac', 'here', std::string(200, '\0')));
  const struct {
    OSType type;
    const void* data;
    std::int64_t length;
    OSErr error;
    const char* arrives;
  } cases[] = {{'test', "data", 4, noErr, "data"},
               {'test', "bad", 3, -1, "bad"},
               {'tst ', "text", 4, noErr, "imported text"},
               {'kmac', Handle{direct}, 0, noErr, "direct"},
               {'kmac', Handle{further}, 0, noErr, "imported further"},
               {'kmac', Handle{nothing}, 0, -5402, ""},
               {'kmac', Handle{empty}, 0, -5402, ""},
               {'kmac', Handle{endless}, 0, -5402, ""},
               {'kmac', Handle{pair}, 0, -5402, ""},
               {'kmac', Handle{alias}, 0, -5402, ""},
               {'kmac', Handle{reference}, 0, -5402, ""},
               {'none', "data", 4, -5403, ""}};
  for (const auto& one : cases) {
    conductor.data = "";
    EXPECT_EQ(create(one.type, one.data, one.length, &id), one.error);
    EXPECT_EQ(conductor.data, one.arrives);
    EXPECT_EQ(id != 0, one.error == noErr);
    EXPECT_EQ(KMSDisposePresentation(id, 0), noErr);
    EXPECT_EQ(conductor.open, 0);
  }
  conductor.params.flags = kmsNoStatusHandler;
  EXPECT_EQ(create('test', "data", 4, &id), paramErr) << "neither sends nor receives";
  EXPECT_EQ(KMSDisposePresentation(12345, 0), paramErr);

  // The name of a file says what is in it.
  conductor.params.flags = kmsSends;
  for (const char* name : {"a.movie.tst", "B.MOVIE.TST"}) {
    const std::string path = scratchFolder() / name;
    std::ofstream(path) << "from " << name;
    FSRef item;
    FSCatalogInfo info;
    FSSpec file;
    ASSERT_EQ(FSPathMakeRef(path.c_str(), &item, nullptr), noErr);
    ASSERT_EQ(FSGetCatalogInfo(&item, 0, &info, nullptr, &file, nullptr), noErr);
    EXPECT_EQ(KMSNewPresentationFromFile(&file, &conductor.params, &id), noErr);
    EXPECT_EQ(conductor.data, std::string("imported from ") + name);
    EXPECT_EQ(conductor.init.startMode, nullptr);
    KMSDisposePresentation(id, 0);
  }
  UnregisterComponent(importer);
}

TEST_F(Presentations, PlayAndStop) {
  const TestPresentation presentation(conductor);
  EXPECT_EQ(conductor.take(), "<nprs0> ");
  const std::int64_t time = 300;
  TimeBase base = nullptr;
  ASSERT_EQ(KMSPresGetTimeBase(presentation, &base), noErr);
  EXPECT_EQ(KMSPresPreroll64(presentation, 0, &time, 0x10000, 0), noErr);
  EXPECT_EQ(KMSPresStart(presentation, 0, 0), noErr) << "the client's procedure hears of the error";
  EXPECT_EQ(conductor.take(), "preroll,300 <sack-5401> ");
  conductor.report(noErr, 'pack', nullptr);
  KMSPresStart(presentation, 0, 0);
  EXPECT_EQ(GetTimeBaseRate(base), 0);
  conductor.report(noErr, 'sack', nullptr);
  EXPECT_EQ(GetTimeBaseRate(base), 0x10000);
  EXPECT_EQ(conductor.take(), "<pack0> start,0 rate,65536 <sack0> ");
  EXPECT_EQ(KMSPresStop(presentation, 0, 0), noErr);
  EXPECT_EQ(GetTimeBaseRate(base), 0);
  EXPECT_EQ(conductor.take(), "stop,0 rate,0 ");

  conductor.answer = -7;
  KMSPresPreview(presentation, 0, &time, 0x10000, 0);
  conductor.answer = noErr;
  KMSPresPreview(presentation, 0, &time, 0x10000, 0);
  KMSPresPreview(presentation, 0, &time, 0x10000, 0);
  EXPECT_EQ(conductor.take(), "preview,300 <pvak-7> preview,300 <pvak-5401> ");

  const std::int64_t early = -600;
  EXPECT_EQ(KMSPresSkipTo64(presentation, &early), noErr);
  EXPECT_EQ(GetTimeBaseTime(base, 600, nullptr), -600);
  EXPECT_EQ(KMSPresStart(12345, 0, 0), paramErr);
}

TEST_F(Presentations, TellWhenTheyAreOver) {
  StoppedClock clock;
  const TestPresentation presentation(conductor);
  KMSDurationNotification duration{0, 90000, INT64_MAX};
  conductor.report(noErr, 'dura', &duration);
  duration.duration = 90000 * 2;
  conductor.report(noErr, 'dura', &duration);
  KMSPresStart(presentation, 0, 0);
  conductor.report(noErr, 'sack', nullptr);
  conductor.take();
  TimeBase base = nullptr;
  KMSPresGetTimeBase(presentation, &base);
  advance(clock, base, 1500);
  EXPECT_EQ(conductor.take(), "");
  advance(clock, base, 1000);
  EXPECT_EQ(conductor.take(), "<pdon0> ");
  // Seven hours, which are more units than 32 bits hold.
  duration.duration = std::int64_t{90000} * 7 * 3600;
  conductor.report(noErr, 'dura', &duration);
  conductor.take();
  advance(clock, base, 6 * 3600'000);
  EXPECT_EQ(conductor.take(), "");
  advance(clock, base, 3600'000);
  EXPECT_EQ(conductor.take(), "<pdon0> ");

  // A client without movies, and one who skips behind the end.
  for (const bool skips : {false, true}) {
    const std::int64_t start = 0, behind = 600 * 60;
    KMSPresSkipTo64(presentation, &start);
    duration.duration = 90000 * 2;
    conductor.report(noErr, 'dura', &duration);
    conductor.take();
    KMSPresIdle(presentation, nullptr);
    EXPECT_EQ(conductor.take().find("pdon"), std::string::npos);
    if (skips) KMSPresSkipTo64(presentation, &behind);
    if (!skips) clock.advance(2.5);
    for (int i = 0; i < 2; ++i) KMSPresIdle(presentation, nullptr);
    const std::string told = conductor.take();
    EXPECT_NE(told.find("pdon"), std::string::npos) << skips;
    EXPECT_EQ(told.find("pdon"), told.rfind("pdon")) << skips;
  }
}

TEST_F(Presentations, ShowAnErrorUntilTheNextTryWorks) {
  const TestPresentation presentation(conductor);
  const auto shown = [&] { return findStatusHandler(findPresentation(presentation)->statusHandler)->error; };
  conductor.answer = -7;
  KMSPresStart(presentation, 0, 0);
  EXPECT_EQ(shown(), -7);
  conductor.answer = noErr;
  KMSPresStart(presentation, 0, 0);
  conductor.report(noErr, 'sack', nullptr);
  EXPECT_EQ(shown(), noErr);
}

TEST_F(Presentations, FollowTheClockOfAStream) {
  const OwnedInstance first(OpenDefaultComponent('clok', 'micr')),
      second(OpenDefaultComponent('clok', 'micr'));
  const TestPresentation presentation(conductor);
  TimeBase base = nullptr;
  KMSPresGetTimeBase(presentation, &base);
  const struct {
    KMSClockNotification reported;
    ComponentInstance clock;  // NULL: one of its own
  } cases[] = {{{1, first}, first},
               {{2, second}, first},
               {{2, nullptr}, first},
               {{1, nullptr}, nullptr},
               {{2, second}, second}};
  for (auto one : cases) {
    conductor.report(noErr, 'clok', &one.reported);
    const ComponentInstance clock = GetTimeBaseMasterClock(base);
    EXPECT_EQ(clock == first || clock == second ? clock : nullptr, one.clock);
  }
}

TEST_F(Presentations, HaveStreams) {
  const TestPresentation other(conductor);
  const ComponentInstance otherConductor = conductor.self;
  const TestPresentation presentation(conductor);
  KMSStream stream = 0;
  ASSERT_EQ(KMSPresNewStream(presentation, 'vide', "x", 1, 0, &stream), noErr);
  conductor.answer = -9;
  KMSStream failed = 1;
  EXPECT_EQ(KMSPresNewStream(presentation, 'vide', "x", 1, 0, &failed), -9);
  conductor.answer = noErr;
  EXPECT_EQ(failed, 0u);
  KMSNewStreamNotification wanted{'soun', "x", 1, nullptr, 0, 0};
  conductor.report(noErr, 'mnst', &wanted);
  EXPECT_EQ(KMSPresGetNumStreams(presentation), 2);
  EXPECT_EQ(KMSPresGetIndStream(presentation, 1), stream);
  EXPECT_EQ(KMSPresGetIndStream(presentation, 2), wanted.stream);
  EXPECT_EQ(KMSPresGetIndStream(presentation, 3), 0u);
  EXPECT_EQ(KMSGetStreamPresentation(stream), presentation);
  EXPECT_EQ(KMSGetConductorPresentation(otherConductor), other);
  EXPECT_EQ(KMSGetConductorPresentation(nullptr), 0u);

  KMSStreamNotification changed{stream, conductor.self};
  conductor.report(noErr, 'stch', &changed);
  EXPECT_EQ(KMSGetStreamMediaComponent(stream), conductor.self);
  EXPECT_EQ(KMSDisposeStream(stream, 0), noErr);
  EXPECT_EQ(KMSGetStreamPresentation(stream), presentation) << "until the conductor says so";
  conductor.report(noErr, 'stgn', &changed);
  EXPECT_EQ(KMSGetStreamPresentation(stream), 0u);
  EXPECT_EQ(KMSDisposeStream(stream, 0), paramErr);
}

TEST_F(Presentations, TheClientMayDisposeOfThemWhileItHearsOfThem) {
  StoppedClock clock;
  conductor.params.notification = [](Word, Word type, Word, Word refCon) -> ComponentResult {
    const bool isOver = type.to<OSType>() == 'gone' || type.to<OSType>() == 'pdon';
    if (isOver) KMSDisposePresentation(*refCon.to<KMSPresentation*>(), 0);
    return noErr;
  };
  conductor.params.refCon = &id;
  ASSERT_EQ(create('test', "data", 4, &id), noErr);
  conductor.report(noErr, 'gone', nullptr);
  EXPECT_EQ(KMSPresGetConductor(id), nullptr);
  EXPECT_EQ(conductor.open, 0);

  // Also inside the callback of its own time base.
  ASSERT_EQ(create('test', "data", 4, &id), noErr);
  TimeBase base = nullptr;
  KMSPresGetTimeBase(id, &base);
  KMSDurationNotification duration{0, 1000, 500};
  conductor.report(noErr, 'dura', &duration);
  SetTimeBaseRate(base, 0x10000);
  advance(clock, base, 600);
  EXPECT_EQ(KMSPresGetConductor(id), nullptr);

  conductor.params.notification = [](Word, Word type, Word parameters, Word) -> ComponentResult {
    if (type.to<OSType>() == 'nprs') KMSDisposePresentation(parameters.to<KMSPresentation>(), 0);
    return noErr;
  };
  EXPECT_EQ(create('test', "data", 4, &id), paramErr) << "it is gone before it is finished";
  EXPECT_EQ(id, 0u);
}

TEST_F(Presentations, SayNothingOnceTheyAreDisposedOf) {
  ASSERT_EQ(create('test', "data", 4, &id), noErr);
  conductor.take();
  conductor.answer = -7;
  conductor.meanwhile = [&] { KMSDisposePresentation(id, 0); };
  const std::int64_t time = 0;
  KMSPresPreview(id, 0, &time, 0x10000, 0);
  EXPECT_EQ(conductor.take(), "preview,0 closing ");
}

TEST_F(Presentations, LetTheirClientLeaveTheLibrary) {
  ASSERT_EQ(EnterMovies(), noErr);
  ASSERT_EQ(create('test', "data", 4, &id), noErr);
  EXPECT_EQ(KMSDisposePresentation(id, 0), noErr);
  ExitMovies();
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);
}

TEST_F(Presentations, StayBehindWhenTheLibraryIsLeft) {
  ASSERT_EQ(EnterMovies(), noErr);
  ASSERT_EQ(create('test', "data", 4, &id), noErr);
  conductor.take();
  conductor.meanwhile = [] { ExitMovies(); };
  KMSPresIdle(0, nullptr);
  conductor.report(noErr, 'dura', nullptr);
  EXPECT_EQ(conductor.take(), "idle,0 ") << "the program may have freed what its procedure uses";
  ASSERT_EQ(EnterMovies(), noErr);
  KMSPresIdle(0, nullptr);
  EXPECT_EQ(KMSPresStart(id, 0, 0), paramErr);
  EXPECT_EQ(KMSDisposePresentation(id, 0), noErr);
  EXPECT_EQ(conductor.take(), "closing ");
  ExitMovies();
}

TEST_F(Presentations, EndWithTheProcess) {
  const auto leave = [&] {
    create('test', "data", 4, &id);
    conductor.meanwhile = [&] {
      conductor.report(noErr, 'stgn', &id);
      std::fputs(conductor.take().c_str(), stderr);
    };
    std::exit(0);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "closing");
}

TEST_F(Presentations, AnInstantOnOneSaysLittleAtFirst) {
  StoppedClock clock;
  KMSStartMode mode{};
  mode.references = 2;
  mode.mode = 'inst';
  mode.timeout = 4000;
  mode.secondTimeout = 2000;
  conductor.params.version = 2;
  conductor.params.startMode = &mode;
  const TestPresentation presentation(conductor);
  KMSPresPreroll(presentation, 0, 0, 0x10000, 0);
  conductor.take();
  KMSStatusRecord connecting{6, nullptr, 0, nullptr}, notice{50, nullptr, 0, nullptr};
  conductor.report(noErr, 'stat', &connecting);  // the second timeout does not matter any more
  conductor.report(noErr, 'stat', &notice);
  EXPECT_EQ(conductor.take(), "<stat0> ");
  clock.advance(3);
  KMSPresIdle(0, nullptr);
  conductor.take();
  conductor.report(noErr, 'stat', &connecting);
  EXPECT_EQ(conductor.take(), "");
  clock.advance(2);
  KMSIdleParams params{0, 55, 0, 0};
  KMSPresIdle(0, &params);
  EXPECT_EQ(params.result, 3u) << "the status handler has drawn too";
  conductor.report(noErr, 'stat', &connecting);
  EXPECT_EQ(conductor.take(), "idle,55 <stat0> ");
}
