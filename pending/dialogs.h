// While there are no dialogs, a test can say what the user answers.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "host/dialogs.h"

struct DialogAnswers {
  std::int16_t item = 0;                                      // the button; 0: no dialog can be made
  std::function<bool(FileFilter filter, FSSpec* file)> open;  // the panel: whether a file was chosen
  std::function<bool(FSSpec* file)> save;
  CGrafPtr port = nullptr;
  Word refCon;                                           // of every dialog
  std::map<std::int16_t, DialogItemDrawProc> drawProcs;  // by item
  std::vector<MRStringRef> drawnTexts;                   // for the test to release
};
extern DialogAnswers dialogAnswers;
