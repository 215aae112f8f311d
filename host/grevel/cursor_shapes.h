// The shape of the cursor, and who needs it.
#pragma once

void showArrow();

// While a dialog waits for an answer the cursor is seen, whoever has hidden it.
class CursorIsNeeded {
 public:
  CursorIsNeeded();
  ~CursorIsNeeded();
  CursorIsNeeded(const CursorIsNeeded&) = delete;
  CursorIsNeeded& operator=(const CursorIsNeeded&) = delete;
};
