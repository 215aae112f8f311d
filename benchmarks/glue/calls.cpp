// What a call function costs above the host's dispatch of the block that it builds. Neither may slow down
// when several threads call.
#include <benchmark/benchmark.h>

#include "host/components.h"
#include "kinemo/calls/media_handler.h"

namespace {

// Both benchmarks end in this function, one through a block prepared by hand and the other through
// MediaGetDataHandler, so their difference is the cost of building the block.
ComponentResult answer(Word, std::int16_t index, Word) { return index; }

const ComponentOperation operations[] = {{MediaGetDataHandlerSelector, receiveCall<answer>}};

ComponentInstance openPlugIn() {
  ComponentRegistration registration{};
  registration.description = {'test', 'call', 'kmtt', 0, 0};
  registration.operations = operations;
  return OpenComponent(RegisterComponent(registration));
}
// Opened once while globals are initialised and then shared by all threads.
const ComponentInstance instance = openPlugIn();

void dispatch(benchmark::State& state) {
  // Packing leaves no gaps between the fields. The arguments stand in reverse order, the last one
  // first and the instance at the end. The size in the header counts dataHandler and index but not
  // target: 8 + 2 = 10 bytes with a Word of 8.
  struct __attribute__((packed, aligned(2))) {
    ComponentCallBlock header{0, sizeof(Word) + 2, MediaGetDataHandlerSelector};
    std::intptr_t dataHandler = 0;
    std::int16_t index = 1;
    ComponentInstance target = instance;
  } block;
  auto* const first = reinterpret_cast<ComponentCallBlock*>(&block);
  for (auto _ : state) benchmark::DoNotOptimize(CallComponentDispatch(first));
}
BENCHMARK(dispatch)->ThreadRange(1, 4)->UseRealTime();

void callFunction(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(MediaGetDataHandler(instance, 1, nullptr));
}
BENCHMARK(callFunction)->ThreadRange(1, 4)->UseRealTime();

}  // namespace
