// A movie controller that writes down its actions and tells the movie's object of them.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kinemo/controller_actions.h"

class TestController {
 public:
  // Becomes the movie's controller.
  explicit TestController(Movie movie);
  ~TestController();

  // Does an action as if the user had caused it, and answers whether a handler prevented it.
  bool act(ControllerAction action, Word parameter);
  // The numbers of the actions that it was asked for since the last call: "8 12 ".
  std::string told();

  std::string log;
  Fixed rate = 0;
  std::vector<ControllerNotification> notifications;
  std::vector<TimeValue> chapters;  // where they start; their names are "1", "2" ...
  std::uint32_t info = 0;
  ComponentInstance instance = nullptr;

 private:
  Component component_;
  Movie movie_;
};
