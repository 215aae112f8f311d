// Atom containers beside a plain array of records. Building one must not take four times as long for twice as
// many atoms.
#include "foundation/atoms.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "foundation/atom_view.h"

namespace {

void addAtoms(KMAtomContainer container, std::int64_t count) {
  for (std::int64_t i = 1; i <= count; ++i) {
    KMInsertChild_priv(container, rootAtom, 'item', static_cast<KMAtomID>(i), 0, 4, "data", nullptr);
  }
}

void findInArray(benchmark::State& state) {
  std::vector<AtomHeader> records;
  for (std::int32_t i = 1; i <= state.range(0); ++i) records.push_back({24, 'item', i, 0, 0, 0});
  const auto last = static_cast<KMAtomID>(state.range(0));
  for (auto _ : state) {
    benchmark::DoNotOptimize(std::find_if(records.begin(), records.end(), [=](const AtomHeader& header) {
      return header.type == 'item' && header.id == last;
    }));
  }
}
BENCHMARK(findInArray)->Arg(10)->Arg(1000)->Arg(30000);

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
    OwnedContainer container;
    KMNewAtomContainer_priv(container.out());
    addAtoms(container, state.range(0));
  }
}
BENCHMARK(buildContainer)->Arg(10000)->Arg(20000);

// As a client does that names no IDs, and adds two types by turns below a parent of their own.
void buildNestedContainer(benchmark::State& state) {
  for (auto _ : state) {
    OwnedContainer container;
    KMNewAtomContainer_priv(container.out());
    KMAtom parent = 0;
    KMInsertChild_priv(container, rootAtom, 'list', 1, 0, 0, nullptr, &parent);
    for (std::int64_t i = 0; i < state.range(0); ++i) {
      KMInsertChild_priv(container, parent, i % 2 ? 'odd ' : 'even', 0, 0, 4, "data", nullptr);
    }
  }
}
BENCHMARK(buildNestedContainer)->Arg(10000)->Arg(20000);

}  // namespace
