// A message of five parameters, beside a map from codes to strings; and telling 100 listeners of a change,
// beside calling 100 procedures from a list.
#include "kinemo/messages.h"

#include <benchmark/benchmark.h>

#include <map>
#include <string>
#include <vector>

#include "kinemo/property_listeners.h"

// Times messages and property listeners of the library beside plain containers and calls. Each
// pass over a message creates it, sets and reads five numbers and releases it, so memory
// management counts, as it does for the map. The listeners are registered before the loop, and
// only the telling is timed; both ways end in the same counting procedure.
static void messageOfFiveParameters(benchmark::State& state) {
  for (auto _ : state) {
    ComponentMessage message = nullptr;
    CreateComponentMessage(&message, 0, nullptr, 'test', 'test', nullptr, 0, 0);
    for (std::int32_t i = 1; i <= 5; ++i) SetNamedComponentMessageParameter(message, 0, i, 'long', 4, &i, 0);
    std::int32_t sum = 0;
    for (OSType i = 1; i <= 5; ++i) {
      std::int32_t value = 0;
      GetNamedComponentMessageParameter(message, 0, i, 'long', 4, &value, nullptr, nullptr, 0);
      sum += value;
    }
    benchmark::DoNotOptimize(sum);
    MRRelease(message);
  }
}
BENCHMARK(messageOfFiveParameters);

static void mapOfFiveStrings(benchmark::State& state) {
  for (auto _ : state) {
    std::map<OSType, std::string> message;
    // The length is given because the bytes of these small numbers include zeros, which would end
    // a C string early.
    for (OSType i = 1; i <= 5; ++i) message[i] = std::string(reinterpret_cast<const char*>(&i), 4);
    std::size_t sum = 0;
    for (OSType i = 1; i <= 5; ++i) sum += message.find(i)->second.size();
    benchmark::DoNotOptimize(sum);
  }
}
BENCHMARK(mapOfFiveStrings);

static int told = 0;
static void listener(Word, OSType, OSType, Word) { ++told; }

static void tellingAHundredListeners(benchmark::State& state) {
  KMComponentPropertyListenerCollection listeners = nullptr;
  KMComponentPropertyListenerCollectionCreate(nullptr, nullptr, &listeners);
  // The same procedure each time, told apart only by the last argument, i.
  for (int i = 0; i < 100; ++i)
    KMComponentPropertyListenerCollectionAddListener(listeners, 'test', 'prop', listener, i);
  for (auto _ : state) {
    KMComponentPropertyListenerCollectionNotifyListeners(listeners, 1, 'test', 'prop', 0, 0);
  }
  MRRelease(listeners);
}
BENCHMARK(tellingAHundredListeners);

static void callingAHundredProcedures(benchmark::State& state) {
  // Called through pointers, as a collection of listeners has to do it.
  const std::vector<void (*)(Word, OSType, OSType, Word)> procedures(100, listener);
  for (auto _ : state) {
    for (auto procedure : procedures) procedure(0, 'test', 'prop', 0);
  }
}
BENCHMARK(callingAHundredProcedures);
