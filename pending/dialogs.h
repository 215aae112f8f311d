// While there are no dialogs, a test can say what the user answers.
#pragma once

#include <functional>

#include "moviefile/file_preview.h"

struct DialogAnswers {
  std::int16_t item = 0;                                      // the button; 0: no dialog can be made
  std::function<bool(FileFilter filter, FSSpec* file)> open;  // the panel: whether a file was chosen
};
extern DialogAnswers dialogAnswers;
