// What people wait for, beside the same job done by hand. Each row of the table is an object of this kind.
#pragma once

#include <ctime>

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

// The least of several rounds, so that what else the machine does counts little.
template <typename Procedure>
double costOf(Procedure procedure) {
  constexpr double enough = 200000;
  constexpr int fewest = 3;
  double least = 1e18, all = 0;
  for (int round = 0; round < fewest || (all < enough && round < 1000); ++round) {
    const double start = processorTime();
    procedure();
    const double cost = processorTime() - start;
    least = cost < least ? cost : least;
    all += cost;
  }
  return least;
}

// Keeps the compiler from leaving out how a value is worked out.
template <typename Value>
void use(const Value& value) {
  asm volatile("" : : "g"(&value) : "memory");
}
