// Drawing into the update service's dialogs.
#pragma once

#include "host/dialogs.h"
#include "host/grevel/port_state.h"
#include "host/grevel/text.h"

// What is written in lists and text boxes.
inline constexpr TextSettings dialogText{applicationFont, plainFace, 12, 1};

inline Rect boundsOf(DialogRef dialog, std::int16_t item) {
  Rect bounds{};
  GetDialogItem(dialog, item, nullptr, nullptr, &bounds);
  return bounds;
}

bool hasThemes();

// The dialog's port is current meanwhile, and as it was at the end.
class DrawingInDialog {
 public:
  explicit DrawingInDialog(DialogRef dialog) : port_(GetDialogPort(dialog)) { GetPortText(port_, &text_); }
  ~DrawingInDialog() { SetPortText(port_, &text_); }
  DrawingInDialog(const DrawingInDialog&) = delete;
  DrawingInDialog& operator=(const DrawingInDialog&) = delete;

 private:
  struct InPort {
    explicit InPort(CGrafPtr port) { SetGWorld(port, nullptr); }
    const SavedWorld before;
  };
  const CGrafPtr port_;
  const InPort inPort_{port_};  // before what looks at the current port
  const SavedColors colors_;
  const SavedClip clip_;
  TextSettings text_{};
};
