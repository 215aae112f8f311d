// A turn of a presentation that plays, with a status handler and without one: the first must not take more
// than 1.5 times as long.
#include <benchmark/benchmark.h>

#include <thread>

#include "host/grevel.h"
#include "kinemo/calls/stream_conductor.h"
#include "kinemo/conductors.h"
#include "kinemo/kinemo.h"

namespace {

KMSCondInitParams conductor;

OSErr initialize(Word, const KMSCondInitParams* params) {
  conductor = *params;
  return noErr;
}
OSErr start(Word, KMSStream, std::uint32_t) { return noErr; }
OSErr idle(Word, Word, const std::int64_t*, Word, std::uint32_t* result) {
  *result = 0;
  return noErr;
}
OSErr hasCharacteristic(Word, KMSStream, OSType, bool* answer) {
  *answer = true;
  return noErr;
}
constexpr ComponentOperation operations[] = {
    {KMSCondInitializeSelector, receiveCall<initialize>},
    {KMSCondStartSelector, receiveCall<start>},
    {KMSCondIdleSelector, receiveCall<idle>},
    {KMSCondHasCharacteristicSelector, receiveCall<hasCharacteristic>},
};

void idlePresentation(benchmark::State& state) {
  static const Component registered = RegisterComponent({{'conr', 'test', 'test'}, 1, "", operations, {}});
  static_cast<void>(registered);
  // Locks cost more as soon as there was a second thread, and every real program has some.
  std::thread([] {}).join();
  EnterMovies();
  constexpr Rect bounds{0, 0, 240, 320};
  GWorldPtr port = nullptr;
  NewGWorld(&port, 32, &bounds, nullptr, nullptr, 0);
  KMSMediaParams media{320 << 16, 240 << 16, identityMatrix, port};
  media.graphicsMode = ditherMode;
  const KMSNewPresentationParams params{
      1, nullptr, kmsReceives | (state.range(0) ? 0 : std::uint32_t{kmsNoStatusHandler}), 0, &media};
  const std::int64_t length = 4;
  KMSPresentation presentation = 0;
  if (KMSNewPresentationFromData('test', "data", &length, &params, &presentation) != noErr) {
    state.SkipWithError("no presentation");
  }
  KMSStreamNotification video{1, nullptr};
  conductor.notification(noErr, 'stch', &video, conductor.refCon);
  KMSPresStart(presentation, 0, 0);
  conductor.notification(noErr, 'sack', nullptr, conductor.refCon);
  for (auto _ : state) KMSPresIdle(presentation, nullptr);
  KMSDisposePresentation(presentation, 0);
  DisposeGWorld(port);
  ExitMovies();
}
BENCHMARK(idlePresentation)->ArgName("statusHandler")->Arg(0)->Arg(1);

}  // namespace
