// The dialog for effects, used as a user does.
#include "kinemo/parameter_dialog.h"

#include <gtest/gtest.h>

#include <string>

#include "host/big.h"
#include "host/clock.h"
#include "host/events.h"
#include "host/grevel.h"
#include "kinemo/kinemo.h"
#include "ui/effects/parameter_dialog.h"

namespace {

class ParameterDialogs : public testing::Test {
 protected:
  ParameterDialogs() {
    EnterMovies();
    KMNewAtomContainer(&parameters);
  }
  ~ParameterDialogs() override {
    if (dialog) KMDismissStandardParameterDialog(dialog);
    KMDisposeAtomContainer(parameters);
    ExitMovies();
  }
  void choose(OSType effect) {
    const Big<OSType> what = effect;
    KMInsertChild(parameters, rootAtom, 'what', 1, 0, sizeof what, &what, nullptr);
  }
  OSErr open(std::uint32_t options = 0) {
    KMAtomContainer effects = nullptr;
    KMGetEffectsList(&effects, -1, -1, effectListHasNoEffect);
    const OSErr error = KMCreateStandardParameterDialog(effects, parameters, options, &dialog);
    KMDisposeAtomContainer(effects);
    return error;
  }
  // The first decision within half a second; 0: none.
  OSErr answer() {
    const std::uint32_t end = TickCount() + 30;
    while (TickCount() < end) {
      EventRecord event;
      WaitNextEvent(everyEvent, &event, 1);
      const OSErr answer = KMIsStandardParameterDialogEvent(&event, dialog);
      if (answer != noErr && answer != parameterEventNotTaken) return answer;
    }
    return noErr;
  }
  void clickAt(int h, int v) {
    Rect content{};
    GetWindowBounds(dialog->window(), contentRegion, &content);
    user.moveMouse({static_cast<std::int16_t>(content.top + v), static_cast<std::int16_t>(content.left + h)})
        .pressButton()
        .at(0.05)
        .releaseButton();
  }
  std::string rows() {
    std::string all;
    for (std::int16_t row = 0; row < rowCount(*dialog); ++row)
      all += (row ? "|" : "") + (row == selectedEffectRow(*dialog) ? "*" : std::string()) +
             entryOfRow(*dialog, row)->name;
    return all;
  }
  double valueOf(std::int32_t id) {
    Big<Fixed> value = -1;
    const KMAtom atom = KMFindChildByID(parameters, rootAtom, 'valu', id, nullptr);
    if (atom) KMCopyAtomDataToPtr(parameters, atom, false, sizeof value, &value, nullptr);
    return value / 65536.0;
  }

  StoppedClock clock;
  InputScript user;
  KMAtomContainer parameters = nullptr;
  KMParameterDialog dialog = nullptr;
};

enum : std::uint8_t { left = 0x7B, right = 0x7C, down = 0x7D, up = 0x7E };

}  // namespace

TEST_F(ParameterDialogs, LetTheUserChooseAnEffectAndItsValues) {
  choose('blur');
  ASSERT_EQ(open(), noErr);
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(rows(), "None|Filters|*Blur|Transitions");
  user.type(down, 31);
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(dialog->effect, nullptr) << "a header is no effect";
  user.type(right, 29).type(down, 31);
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(rows(), "None|Filters|Blur|Transitions|*Cross-fade");
  user.type(0x0B, 'b');
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(rows(), "None|Filters|*Blur|Transitions|Cross-fade");

  // The slider for the radius, near its end.
  const Rect panel = dialog->panelRect;
  clickAt(panel.left + 8 + 225, panel.top + 16 + 8);
  EXPECT_EQ(answer(), noErr);
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  EXPECT_EQ(valueOf(1), -1 / 65536.0) << "only dismissing changes them";
  EXPECT_EQ(KMDismissStandardParameterDialog(std::exchange(dialog, nullptr)), noErr);
  EXPECT_GT(valueOf(1), 4);
}

TEST_F(ParameterDialogs, ChangeNothingWhenTheyAreCancelled) {
  choose('blnd');
  ASSERT_EQ(open(), noErr);
  user.type(up, 30);
  EXPECT_EQ(answer(), noErr);
  user.type(keyEscape, 27);
  EXPECT_EQ(answer(), parametersCancelled);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  EXPECT_EQ(effectOf(parameters), OSType{'blnd'});
  ASSERT_EQ(open(), noErr);
  user.type(up, 30).type(up, 30).type(up, 30).type(up, 30);
  EXPECT_EQ(answer(), noErr);
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  EXPECT_EQ(effectOf(parameters), 0u) << "no effect";
}

TEST_F(ParameterDialogs, KeepTheirLayout) {
  KMAtomContainer layout = nullptr;
  KMNewAtomContainer(&layout);
  ASSERT_EQ(open(), noErr);
  answer();
  AdjustWindowSize(*dialog, 620, 420, false);
  AdjustSplitBars(*dialog, 0, 20);
  MoveWindow(dialog->window(), 40, 90, false);
  user.type(down, 31).type(right, 29);
  answer();
  const std::string opened = rows();
  const Rect panel = dialog->panelRect;
  EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, dialogStoreLayout, layout), noErr);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));

  ASSERT_EQ(open(), noErr);
  answer();
  EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, dialogRestoreLayout, layout), noErr);
  EXPECT_EQ(dialog->panelRect, panel);
  user.type(down, 31);
  answer();
  EXPECT_EQ(rows(), opened);
  KMDisposeAtomContainer(layout);
}

TEST_F(ParameterDialogs, RefuseWhatCannotBeShown) {
  KMAtomContainer none = nullptr;
  KMNewAtomContainer(&none);
  constexpr OSErr noCodecs = -8961;
  EXPECT_EQ(KMCreateStandardParameterDialog(none, parameters, 0, &dialog), noCodecs);
  EXPECT_EQ(dialog, nullptr);
  EXPECT_EQ(KMCreateStandardParameterDialog(nullptr, parameters, 0, nullptr), paramErr);
  KMDisposeAtomContainer(none);
  choose('blur');
  ASSERT_EQ(open(parameterDialogForOneEffect), noErr);
  answer();
  Str255 title{};
  GetWTitle(dialog->window(), title);
  EXPECT_EQ(std::string(title + 1, title + 1 + title[0]),
            "Settings of \x93"
            "Blur\x94");
}
