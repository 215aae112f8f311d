// The record of a dialog: a window whose controls have numbers.
#pragma once

#include <string>
#include <vector>

#include "host/dialogs.h"
#include "host/ferrow/reused_late.h"

struct DialogItem {
  std::int16_t kind;
  ControlRef control;
};

struct OpaqueDialog : ReusedLate<OpaqueDialog> {
  WindowRef window;
  std::uint32_t features = 0;
  std::vector<DialogItem> items;
  std::int16_t defaultItem = 0, cancelItem = 0;
  bool tracksCursor = false, showsTextCursor = false;

  ~OpaqueDialog();

  DialogItem* item(std::int16_t number) {
    return number >= 1 && number <= static_cast<std::int16_t>(items.size())
               ? &items[static_cast<std::size_t>(number - 1)]
               : nullptr;
  }
  // 0: none of them
  std::int16_t numberOf(ControlRef control) const;
};

// Its record may be gone: then it is no dialog any more.
bool isDialog(DialogRef dialog);

// Adds the items that a 'DITL' describes, moved by so much. Damaged lists end at the damage.
void addItems(OpaqueDialog& dialog, Handle items, int dv, int dh);
// A text with what stands for ^0 to ^3.
std::u16string withParameters(const std::u16string& text);

OSErr showAlert(AlertKind kind, const std::u16string& error, const std::u16string& explanation,
                const AlertButtons* buttons, std::int16_t* item);

// Puts a dialog that has not been shown on the screen of the window in front, where its user is.
void placeWhereUserIs(DialogRef dialog, PositionMethod onParentScreen, PositionMethod onMainScreen);

// The item hit by the key or click looks pressed for a moment.
void flash(OpaqueDialog& dialog, std::int16_t item);
