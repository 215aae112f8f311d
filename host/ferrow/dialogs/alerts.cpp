/*
 * Shows an alert as an ordinary modal dialog whose item list is made in memory. showAlert measures
 * the texts and labels, lays out the buttons from the right, has ItemList write the items in the
 * form that addItems reads, and runs ModalDialog for the answer. The order of the items is fixed,
 * and the code after the dialog is made relies on it: buttons 1 to 3, title 4, text 5 and, unless
 * the alert is plain, the sign 6.
 */
#include <algorithm>
#include <cstring>
#include <string>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/files/specs.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"

namespace {

constexpr int margin = 20, signSize = 48, textLeft = margin + signSize + 16, leastWidth = 420;
constexpr int buttonHeight = 22, gap = 12;

// Builds the contents of a 'DITL'.
class ItemList {
 public:
  void add(std::int16_t kind, const Rect& bounds, const std::string& data) {
    const BigRect stored = bounds;
    bytes_.append(4, '\0');
    bytes_.append(reinterpret_cast<const char*>(&stored), sizeof stored);
    bytes_ += static_cast<char>(kind);
    bytes_ += static_cast<char>(data.size());
    bytes_ += data;
    // The pad byte is not counted in the length; addItems skips it by rounding the length up to
    // even.
    if (data.size() % 2) bytes_ += '\0';
    ++count_;
  }
  Handle handle() const {
    // A 'DITL' begins with the number of its last item counted from 0, so six items store 5.
    const Big<std::int16_t> last = static_cast<std::int16_t>(count_ - 1);
    std::string all(reinterpret_cast<const char*>(&last), sizeof last);
    all += bytes_;
    Handle made = nullptr;
    QRMemPtrToHand(all.data(), &made, static_cast<Size>(all.size()));
    return made;
  }

 private:
  std::string bytes_;
  int count_ = 0;
};

int heightOfText(const std::u16string& text, ThemeFont font, int width) {
  if (text.empty()) return 0;
  const Owned<MRStringRef> string(
      MRStringCreateWithCharacters(nullptr, text.data(), static_cast<MRIndex>(text.size())));
  Point size{0, cut(width)};
  GetThemeTextDimensions(string.get(), font, themeActive, true, &size, nullptr);
  return size.v;
}

}  // namespace

OSErr showAlert(AlertKind kind, const std::u16string& title, const std::u16string& text,
                const AlertButtons* buttons, std::int16_t* item) {
  return withoutExceptions([&]() -> OSErr {
    *item = 0;
    if (!canUserAnswer()) return userCanceledErr;
    std::string labels[3] = {buttons && buttons->defaultText ? textOf(buttons->defaultText) : "OK",
                             buttons ? textOf(buttons->cancelText) : "",
                             buttons ? textOf(buttons->otherText) : ""};
    // Each button adds a gap, so one gap is taken off beforehand: a single button of 70 needs 28 +
    // 82 = 110, which leastWidth then raises to 420.
    int buttonWidths[3] = {}, width = 2 * margin - gap;
    for (int i = 0; i < 3; ++i) {
      if (labels[i].empty()) continue;
      buttonWidths[i] = std::max(70, widthOfLine(unitsOf(labels[i])) + 24);
      width += buttonWidths[i] + gap;
    }
    width = std::max(width, leastWidth);
    const int textWidth = width - textLeft - margin;
    const int titleHeight = heightOfText(title, themeSystemFont, textWidth),
              height = heightOfText(text, themeSystemFont, textWidth);
    const int textTop = margin + titleHeight + (titleHeight && height ? 8 : 0);
    // The buttons stay below both the text and the sign. A title 16 high and a text 32 high put
    // the text at 44, its end at 76 and the buttons at 88.
    const int buttonTop = std::max(textTop + height, margin + signSize) + gap;

    ItemList items;
    // The default button ends at the right margin and the others follow to its left: in a width of
    // 420 a first button of 70 begins at 330, and the next one ends at 318.
    int right = width - margin;
    for (int i = 0; i < 3; ++i) {
      // One that is not there is hidden, so that the others keep their numbers.
      const int left = labels[i].empty() ? hiddenItemOffset : right - buttonWidths[i];
      items.add(buttonItem,
                {cut(buttonTop), cut(left), cut(buttonTop + buttonHeight), cut(left + buttonWidths[i])},
                labels[i]);
      if (!labels[i].empty()) right -= buttonWidths[i] + gap;
    }
    // Both texts go in empty, since an item's length byte holds at most 255; they are set as
    // UTF-16 titles once the controls exist.
    items.add(staticTextItem | disabledItem,
              {margin, textLeft, cut(margin + titleHeight), cut(textLeft + textWidth)}, "");
    items.add(staticTextItem | disabledItem,
              {cut(textTop), textLeft, cut(textTop + height), cut(textLeft + textWidth)}, "");
    if (kind != plainAlert) {
      const Big<std::int16_t> sign = static_cast<std::int16_t>(kind);
      items.add(iconItem | disabledItem, {margin, margin, margin + signSize, margin + signSize},
                std::string(reinterpret_cast<const char*>(&sign), sizeof sign));
    }

    const Rect bounds{0, 0, cut(buttonTop + buttonHeight + margin), cut(width)};
    const DialogRef dialog = NewFeaturesDialog(nullptr, &bounds, nullptr, false, movableModalDialogDefinition,
                                               inFrontOfAll, false, {}, items.handle(), dialogIsMovableModal);
    if (!dialog) return memFullErr;
    setTitle(dialog->item(4)->control, title);
    setTitle(dialog->item(5)->control, text);
    SetDialogDefaultItem(dialog, 1);
    // Without a cancel button, Escape hits the default one.
    SetDialogCancelItem(dialog, labels[1].empty() ? 1 : 2);
    placeWhereUserIs(dialog, alertOnParentScreen, alertOnMainScreen);
    ShowWindow(GetDialogWindow(dialog));
    ModalDialog(nullptr, item);
    DisposeDialog(dialog);
    // ModalDialog leaves 0 when the dialog ended without a button.
    return *item ? OSErr{noErr} : userCanceledErr;
  });
}

OSErr StandardAlert(AlertKind kind, ConstStr255Param error, ConstStr255Param explanation,
                    const AlertButtons* buttons, std::int16_t* item) {
  return withoutExceptions([&] {
    return showAlert(kind, textForUsers(textOf(error)), textForUsers(textOf(explanation)), buttons, item);
  });
}
