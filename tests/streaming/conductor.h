// A conductor for data of the type 'test' that writes down what it is asked, and a presentation with it.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "host/components.h"
#include "kinemo/conductors.h"

class TestConductor {
 public:
  TestConductor();
  ~TestConductor();
  // What it was asked, and what the client heard ("<type error>"), a word each, since the last call.
  std::string take();

  // Makes the conductor report something.
  void report(OSErr error, OSType type, void* parameters);

  KMSNewPresentationParams params{};
  std::string log;
  ComponentInstance self = nullptr;  // of the last one that was opened
  KMSCondInitParams init{};
  std::string data;      // what it was initialised with
  OSErr answer = noErr;  // to everything but the initialisation
  std::function<OSErr(OSType what, Word value)> answerInfo;
  std::function<void()> meanwhile;  // happens once, while it is asked something
  std::int32_t open = 0;            // how many there are

 private:
  Component receiver_, sender_;
};

// One that receives, unless the conductor's parameters were changed.
class TestPresentation {
 public:
  explicit TestPresentation(const TestConductor& conductor);
  ~TestPresentation() { KMSDisposePresentation(id, 0); }
  TestPresentation(const TestPresentation&) = delete;
  TestPresentation& operator=(const TestPresentation&) = delete;
  operator KMSPresentation() const { return id; }

  KMSPresentation id = 0;
};
