// A component call with two parameters beside a virtual call. At most 12 times as long.
#include <benchmark/benchmark.h>

#include "host/components.h"

namespace {

struct Adder {
  virtual ~Adder() = default;
  // Not inlined: the compiler would guess the type and call nothing.
  [[gnu::noinline]] virtual std::int32_t add(std::int32_t a, std::int32_t b) { return a + b; }
};

ComponentResult add(Word, std::int32_t a, std::int32_t b) { return a + b; }
constexpr ComponentOperation operations[] = {{1, receiveCall<add>}};

void virtualCall(benchmark::State& state) {
  Adder adder;
  Adder* called = &adder;
  for (auto _ : state) {
    benchmark::DoNotOptimize(called);
    benchmark::DoNotOptimize(called->add(1, 2));
  }
}
BENCHMARK(virtualCall);

void componentCall(benchmark::State& state) {
  const OwnedInstance instance(OpenComponent(RegisterComponent({{'benc'}, 1, "", operations})));
  for (auto _ : state) benchmark::DoNotOptimize(callComponent<1, Word, Word>(instance, 1, 2));
}
BENCHMARK(componentCall);

}  // namespace
