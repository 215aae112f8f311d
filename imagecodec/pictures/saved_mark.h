// The mark of an open file, which goes back to where it was.
#pragma once

#include "host/files.h"

class SavedMark {
 public:
  explicit SavedMark(std::int16_t reference) : reference_(reference) {
    isKnown_ = reference != 0 && GetFPos(reference, &mark_) == noErr;
  }
  ~SavedMark() {
    if (isKnown_) SetFPos(reference_, fromStart, mark_);
  }
  SavedMark(const SavedMark&) = delete;
  SavedMark& operator=(const SavedMark&) = delete;

 private:
  std::int16_t reference_;
  std::int64_t mark_ = 0;
  bool isKnown_;
};
