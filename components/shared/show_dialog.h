// Where dialogs appear.
#pragma once

#include "host/dialogs.h"
#include "host/windows.h"

// Shows a dialog that was made hidden, over the window that the user is working with.
inline void showWhereUserIs(DialogRef dialog) {
  const WindowRef window = GetDialogWindow(dialog), front = FrontWindow();
  RepositionWindow(window, front, front ? alertOnParent : alertOnMainScreen);
  ShowWindow(window);
}
