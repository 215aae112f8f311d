// The dialog for the settings of a WAVE file: a row of radio buttons for each of them.
#include "shared/item_list.h"
#include "shared/show_dialog.h"
#include "wave_settings.h"

namespace {

// Lets the user pick the rate, channels and sample size of a WAVE file in a modal dialog. The
// tables of choices drive it all: makeItems lays out a button for each choice, show turns on the
// ones that match the current values, and choose turns a hit back into a value. run repeats these
// steps on an array of its own, so the caller's settings change only on OK.
constexpr std::int16_t saveItem = 1, cancelItem = 2, firstChoice = 3;

struct Choice {
  const char* title;
  std::uint32_t value;
};
constexpr Choice rates[] = {
    {"Rate of the movie", 0}, {"44.1 kHz", 44100}, {"48 kHz", 48000}, {"22.05 kHz", 22050}};
constexpr Choice channels[] = {{"Channels of the movie", 0}, {"Stereo", 2}, {"Mono", 1}};
constexpr Choice sizes[] = {{"16 bits", 16}, {"24 bits", 24}};
// The order must be that of the values in run. Item numbers follow from it too: 3 to 6 are rates,
// 7 to 9 channels, 10 and 11 sizes.
constexpr std::span<const Choice> rows[] = {rates, channels, sizes};

Handle makeItems() {
  ItemList items;
  items.add(buttonItem, {108, 430, 128, 500}, "OK");
  items.add(buttonItem, {108, 348, 128, 418}, "Cancel");
  std::int16_t top = 14;
  for (const auto& row : rows) {
    std::int16_t left = 14;
    for (const Choice& choice : row) {
      // The first button of a row has the longest title and gets more room: the rates begin at 14,
      // 184, 284 and 384.
      const auto right = static_cast<std::int16_t>(left + (left == 14 ? 170 : 100));
      items.add(radioButtonItem, {top, left, static_cast<std::int16_t>(top + 18), right}, choice.title);
      left = right;
    }
    top = static_cast<std::int16_t>(top + 28);
  }
  return items.make();
}

class WaveDialog {
 public:
  WaveDialog() {
    const Rect bounds{120, 120, 262, 634};
    // The title is a Pascal string: octal 12 is its length, 10, and must change with the text.
    dialog_ = NewFeaturesDialog(nullptr, &bounds, reinterpret_cast<ConstStr255Param>("\12WAVE Sound"), false,
                                movableModalDefinition, inFrontOfAll, false, {}, makeItems(),
                                dialogHasThemeBackground | dialogHasThemeControls | dialogIsMovableModal);
    if (!dialog_) return;
    SetDialogDefaultItem(dialog_, saveItem);
    SetDialogCancelItem(dialog_, cancelItem);
    showWhereUserIs(dialog_);
  }
  ~WaveDialog() {
    if (dialog_) DisposeDialog(dialog_);
  }
  WaveDialog(const WaveDialog&) = delete;
  WaveDialog& operator=(const WaveDialog&) = delete;

  OSErr run(WaveSettings* settings) {
    if (!dialog_) return userCanceledErr;
    std::uint32_t values[] = {settings->rate, settings->channels, settings->bits};
    for (;;) {
      show(values);
      std::int16_t item = 0;
      ModalDialog(nullptr, &item);
      if (item == saveItem) break;
      // The item is still 0 when ModalDialog names none; that counts as Cancel, so the loop ends.
      if (item == cancelItem || item == 0) return userCanceledErr;
      choose(item, values);
    }
    *settings = {values[0], static_cast<std::uint16_t>(values[1]), static_cast<std::uint16_t>(values[2])};
    return noErr;
  }

 private:
  // A value without a button, such as a stored rate of 96000, leaves its whole row off and is kept
  // unless the user picks another.
  void show(const std::uint32_t* values) {
    std::int16_t item = firstChoice;
    for (std::size_t row = 0; row < std::size(rows); ++row) {
      for (const Choice& choice : rows[row]) {
        ControlRef control = nullptr;
        if (GetDialogItemAsControl(dialog_, item++, &control) == noErr)
          SetControlValue(control, choice.value == values[row]);
      }
    }
  }
  // Must count through the choices just as show does.
  static void choose(std::int16_t hit, std::uint32_t* values) {
    std::int16_t item = firstChoice;
    for (std::size_t row = 0; row < std::size(rows); ++row) {
      for (const Choice& choice : rows[row]) {
        if (item++ == hit) values[row] = choice.value;
      }
    }
  }

  DialogRef dialog_ = nullptr;
};

}  // namespace

OSErr askForWaveSettings(WaveSettings* settings) { return WaveDialog().run(settings); }
