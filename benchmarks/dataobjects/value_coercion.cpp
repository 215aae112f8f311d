// A number as text, beside the C library, which should not be faster.
#include <benchmark/benchmark.h>

#include <cstdio>

#include "kinemo/values.h"

// Turns a whole number and a fraction into text, through the library's coercion and through
// snprintf, from equal values into equal buffers. DoNotOptimize keeps the compiler from treating
// the number as a constant and from dropping text that nobody reads.
static void numberToText(benchmark::State& state) {
  std::int32_t number = 123456;
  char text[32];
  for (auto _ : state) {
    std::uint32_t size = 0;
    benchmark::DoNotOptimize(number);
    ComponentMessageCoerceValueToType('cstr', sizeof text, text, 'long', sizeof number, &number, &size);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(numberToText);

static void numberToTextBySnprintf(benchmark::State& state) {
  std::int32_t number = 123456;
  char text[32];
  for (auto _ : state) {
    benchmark::DoNotOptimize(number);
    std::snprintf(text, sizeof text, "%d", number);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(numberToTextBySnprintf);

static void fractionToText(benchmark::State& state) {
  double number = 1234.5678;
  char text[32];
  for (auto _ : state) {
    std::uint32_t size = 0;
    benchmark::DoNotOptimize(number);
    ComponentMessageCoerceValueToType('cstr', sizeof text, text, 'doub', sizeof number, &number, &size);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(fractionToText);

static void fractionToTextBySnprintf(benchmark::State& state) {
  double number = 1234.5678;
  char text[32];
  for (auto _ : state) {
    benchmark::DoNotOptimize(number);
    // Three decimals and at least five characters: 1234.5678 becomes 1234.568, so the width adds
    // nothing here.
    std::snprintf(text, sizeof text, "%5.3f", number);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(fractionToTextBySnprintf);
