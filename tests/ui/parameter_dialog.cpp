// The dialog for effects, used as a user does.
#include "kinemo/parameter_dialog.h"

#include <gtest/gtest.h>

#include <string>

#include "host/big.h"
#include "host/clock.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/lists.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"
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

// What one effect was set to means nothing to another one.
TEST_F(ParameterDialogs, BeginEachEffectWithItsOwnValues) {
  choose('blnd');
  ASSERT_EQ(open(), noErr);
  answer();
  user.type(0x0B, 'f');  // the group of filters
  answer();
  user.type(right, 29).type(down, 31);
  answer();
  EXPECT_EQ(rows(), "None|Filters|*Blur|Transitions|Cross-fade");
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  EXPECT_EQ(effectOf(parameters), OSType{'blur'});
  EXPECT_EQ(valueOf(1), 4);
  EXPECT_EQ(KMCountChildrenOfType(parameters, rootAtom, 'valu'), 1);
}

TEST_F(ParameterDialogs, KeepSettingsInFiles) {
  setenv("HOME", scratchFolder().c_str(), 1);  // where the panel begins
  choose('blur');
  const Big<Fixed> radius = 9 << 16;
  KMInsertChild(parameters, rootAtom, 'valu', 1, 0, sizeof radius, &radius, nullptr);
  ASSERT_EQ(open(), noErr);
  answer();
  user.at(0.5).type(keyReturn, 13);
  saveSettings(*dialog);
  user.type(up, 30);
  answer();
  EXPECT_EQ(dialog->effect, nullptr);
  user.at(0.5).type(0x0B, 'b').type(keyReturn, 13);
  openSettings(*dialog);
  answer();
  EXPECT_NE(rows().find("*Blur"), std::string::npos) << rows();
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  EXPECT_NEAR(valueOf(1), 9, 0.05);
}

TEST_F(ParameterDialogs, RunByThemselvesAlsoAsSheets) {
  constexpr Rect place{100, 100, 500, 800};
  const WindowRef parent = NewWindow(&place);
  choose('blur');
  for (const std::uint32_t options : {0U, std::uint32_t{parameterDialogIsSheet}}) {
    ASSERT_EQ(open(options), noErr);
    const ParameterDialogRun run{{sizeof(KMSheetDescriptor), 'ferr', parent}, nullptr};
    user.at(0.5).type(keyReturn, 13);
    EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, dialogRunModal, Word(&run)), noErr);
    EXPECT_EQ(GetSheetWindowParent(dialog->window()), options ? parent : nullptr);
    EXPECT_EQ(KMDismissStandardParameterDialog(std::exchange(dialog, nullptr)), noErr);
    EXPECT_EQ(valueOf(1), 4);
  }
  DisposeWindow(parent);
}

TEST_F(ParameterDialogs, TellAboutAnEffectAndDrawItsPreview) {
  choose('blur');
  ASSERT_EQ(open(), noErr);
  answer();
  const Rect list = itemRect(dialog->dialog, effectListItem);
  Point cell{};
  GetListCellSize(dialog->list, &cell);
  const int v = list.top + 1 + cell.v * selectedEffectRow(*dialog) + cell.v / 2;
  Rect content{};
  GetWindowBounds(dialog->window(), contentRegion, &content);
  user.moveMouse({static_cast<std::int16_t>(content.top + v), static_cast<std::int16_t>(content.left + 60)});
  user.pressButton().at(0.05).releaseButton().at(0.1).pressButton().at(0.15).releaseButton();
  user.at(1).type(keyReturn, 13);  // ends the information
  const std::uint32_t begin = TickCount();
  answer();
  answer();
  EXPECT_GE(TickCount() - begin, 50u) << "it was there";
  EXPECT_TRUE(IsWindowVisible(dialog->window()));

  constexpr Rect bounds{0, 0, 40, 60};
  GWorldPtr world = nullptr;
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  const EffectPreview preview{world, 0x8000};
  EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, dialogDrawPreview, Word(&preview)), noErr);
  RGBColor sky{};
  GetPixel(*GetPortPixMap(world), 1, 1, &sky);
  EXPECT_GT(sky.blue, sky.red);
  DisposeGWorld(world);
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
