// What people wait for, beside the same job done by hand. Each row of the table is an object of this kind.
#pragma once

#include <algorithm>
#include <cstddef>
#include <ctime>
#include <vector>

// Does the job for a size, and answers its cost: processor time in microseconds, or what the name says.
using Job = double (*)(int size);

struct Comparison {
  Comparison(const char* name, int size, double atMost, Job ours, Job plain);

  const char* name;
  int size;
  double atMost;  // how often our cost may contain the plain one; 0: nobody minds
  Job ours, plain;
  Comparison* next = nullptr;
};

inline double processorTime(clockid_t clock = CLOCK_PROCESS_CPUTIME_ID) {
  timespec time;
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_nsec) / 1e3;
}

// The middle one of several rounds. What else the machine does makes some longer, and the clock of a virtual machine tells of
// some less than the job can take.
template <typename Procedure>
double costOf(Procedure procedure) {
  constexpr double enough = 200000;
  constexpr std::size_t fewest = 3, most = 1000;
  std::vector<double> costs;
  for (double all = 0; costs.size() < fewest || (all < enough && costs.size() < most); all += costs.back()) {
    const double start = processorTime();
    procedure();
    costs.push_back(processorTime() - start);
  }
  const auto middle = costs.begin() + static_cast<std::ptrdiff_t>(costs.size() / 2);
  std::ranges::nth_element(costs, middle);
  return *middle;
}

// Keeps the compiler from leaving out how a value is worked out.
template <typename Value>
void use(const Value& value) {
  asm volatile("" : : "g"(&value) : "memory");
}
