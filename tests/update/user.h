// Somebody at the screen, who answers each dialog a moment after it comes.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "host/dialogs.h"
#include "host/events.h"
#include "host/testing/input.h"

class User {
 public:
  User();
  ~User();
  User(const User&) = delete;
  User& operator=(const User&) = delete;

  // Gets what the dialog says: the title of its first button, and then its texts. The second button is
  // pressed when this answers false, as it does at first when a package did not arrive.
  std::function<bool(const std::string& words)> accepts;
  std::vector<std::string> answered;

 private:
  static void act(EventLoopTimerRef, void* self);
  void answer(DialogRef dialog);

  InputScript input_;
  EventLoopTimerRef timer_ = nullptr;
};
