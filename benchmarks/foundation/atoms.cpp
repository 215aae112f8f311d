// Atom containers beside plain records and an array of them. Building one must not take four times as long
// for twice as many atoms.
#include "foundation/atoms.h"

#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "foundation/atom_view.h"

namespace {

// Both look-ups and the flat build fill their container here, with children of the root that
// differ only in their ID. The look-ups then ask for the ID added last, and the build is timed at
// two sizes to show how its cost grows. IDs run from 1 to count, so the ID equal to count exists
// whenever count is at least 1, which findInRecords relies on.
void addAtoms(KMAtomContainer container, std::int64_t count) {
  for (std::int64_t i = 1; i <= count; ++i) {
    KMInsertChild_priv(container, rootAtom, 'item', static_cast<KMAtomID>(i), 0, 4, "data", nullptr);
  }
}

// The same bytes without any check.
void findInRecords(benchmark::State& state) {
  OwnedContainer container;
  KMNewAtomContainer_priv(container.out());
  addAtoms(container, state.range(0));
  const auto last = static_cast<KMAtomID>(state.range(0));
  for (auto _ : state) {
    // rootOffset leads to the root atom's header and atomHeaderSize steps over it, so the walk
    // starts at the root's first child.
    const char* at = *container + rootOffset + atomHeaderSize;
    // It captures by reference, so each call reads the header at the current position. The walk
    // adds a header's size to reach the next sibling and has no end check: it stops only because
    // addAtoms stored an item with this ID.
    const auto header = [&] { return reinterpret_cast<const AtomHeader*>(at); };
    while (header()->type != 'item' || header()->id != last) at += header()->size;
    benchmark::DoNotOptimize(at);
  }
}
BENCHMARK(findInRecords)->Arg(10)->Arg(1000)->Arg(30000);

void findAtom(benchmark::State& state) {
  OwnedContainer container;
  KMNewAtomContainer_priv(container.out());
  addAtoms(container, state.range(0));
  const auto last = static_cast<KMAtomID>(state.range(0));
  for (auto _ : state) {
    benchmark::DoNotOptimize(KMFindChildByID_priv(container, rootAtom, 'item', last, nullptr));
  }
}
BENCHMARK(findAtom)->Arg(10)->Arg(1000)->Arg(30000);

void buildArray(benchmark::State& state) {
  for (auto _ : state) {
    // Nothing is reserved, so the vector's own growth is part of the measured time.
    std::vector<std::pair<AtomHeader, std::string>> records;
    for (std::int32_t i = 1; i <= state.range(0); ++i) {
      records.emplace_back(AtomHeader{24, 'item', i, 0, 0, 0}, "data");
    }
    benchmark::DoNotOptimize(records.data());
  }
}
BENCHMARK(buildArray)->Arg(10000)->Arg(20000);

void buildContainer(benchmark::State& state) {
  for (auto _ : state) {
    // Declared inside the loop, so its construction and destruction are timed together with the
    // filling.
    OwnedContainer container;
    KMNewAtomContainer_priv(container.out());
    addAtoms(container, state.range(0));
  }
}
// Twice the time for 20000 atoms means linear growth, four times means quadratic.
BENCHMARK(buildContainer)->Arg(10000)->Arg(20000);

// Items with three atoms in each, without IDs of their own.
void buildNestedContainer(benchmark::State& state) {
  for (auto _ : state) {
    OwnedContainer container;
    KMNewAtomContainer_priv(container.out());
    KMAtom list = 0, item = 0;
    KMInsertChild_priv(container, rootAtom, 'list', 1, 0, 0, nullptr, &list);
    // The step is 4 because each pass adds four atoms, an item and its three children. A range of
    // 10000 gives 2500 items and so 10000 atoms beside the list, which keeps the sizes comparable
    // with buildContainer.
    for (std::int64_t i = 0; i < state.range(0); i += 4) {
      KMInsertChild_priv(container, list, 'item', 0, 0, 0, nullptr, &item);
      for (KMAtomType type : {'name', 'size', 'data'}) {
        KMInsertChild_priv(container, item, type, 0, 0, 4, "data", nullptr);
      }
    }
  }
}
BENCHMARK(buildNestedContainer)->Arg(10000)->Arg(20000);

}  // namespace
