// Programs. This host runs one: the one that asks.
#pragma once

#include "host/files.h"
#include "host/types.h"

struct ProcessSerialNumber {
  std::uint32_t high, low;
  constexpr bool operator==(const ProcessSerialNumber&) const = default;
};
inline constexpr ProcessSerialNumber noProcess{0, 0}, currentProcess{0, 2};

struct ProcessInformation {
  Str255 name;
  ProcessSerialNumber number;
  OSType type, signature;  // 'APPL' and '????'
};
// noSuchProcessErr for a program that does not run.
OSErr GetProcessInformation(const ProcessSerialNumber* process, ProcessInformation* information);
// Begins with noProcess, and ends with noSuchProcessErr.
OSErr GetNextProcess(ProcessSerialNumber* process);
OSErr GetCurrentProcess(ProcessSerialNumber* process);
OSErr SetFrontProcess(const ProcessSerialNumber* process);

// For tests: while it lives, another program with this signature runs too.
class TestProcess {
 public:
  explicit TestProcess(OSType signature);
  ~TestProcess();
  TestProcess(const TestProcess&) = delete;
  TestProcess& operator=(const TestProcess&) = delete;
  bool isInFront() const;
};
