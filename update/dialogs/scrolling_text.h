// A text in a dialog that may be longer than its place, with a scroll bar beside it.
#pragma once

#include <memory>
#include <string>

#include "host/dialogs.h"
#include "host/text_edit.h"

class ScrollingText {
 public:
  // The text is drawn in the place of the one item, the bar stands in that of the other.
  [[nodiscard]] OSErr show(DialogRef dialog, std::int16_t textItem, std::int16_t barItem,
                           const std::u16string& text);

 private:
  struct Disposes {
    void operator()(TEHandle text) const { TEDispose(text); }
  };
  std::unique_ptr<TERec*, Disposes> text_;
};

// False when no text was shown with this bar.
bool drawScrollingText(DialogRef dialog, std::int16_t textItem, std::int16_t barItem);
// For filters: takes a mouse click if it is on the bar.
void scrollText(DialogRef dialog, const EventRecord& event, std::int16_t barItem);
