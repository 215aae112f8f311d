// Objects that the tests make themselves, and what happens to them.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "kinemo/objects.h"

// An object below another one. Its procedure writes down each message and replies with a status.
class TestObject {
 public:
  explicit TestObject(std::string name = "target", KMObjectToken parent = rootObject);
  ~TestObject();

  KMObjectToken token = noObject;
  KMObjectPrivateRef owner{};
  std::string name;
  OSErr status = noErr;
  void (*answer)(ComponentMessage) = nullptr;  // called before the reply
};

// A handler that writes down its name, and the phase in which it is called.
class WatchingHandler {
 public:
  WatchingHandler(std::string name, KMObjectToken object, std::uint32_t direction,
                  OSType messageClass = 'test', OSType id = 0);

  KMMessageHandlerRef reference = nullptr;
  std::string name;
  OSErr result = noErr;
  OSErr (*action)(ComponentMessage) = nullptr;  // answers an error of its own
};

// What was written down since the last call: "root2 target4 ".
std::string takeLog();
