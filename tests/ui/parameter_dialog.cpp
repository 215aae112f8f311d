// The dialog for effects, used as a user does.
#include "kinemo/parameter_dialog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "host/big.h"
#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/grevel/simulatedscreen.h"
#include "host/lists.h"
#include "host/menus.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/testing/memory.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"
#include "ui/effects/parameter_dialog.h"

namespace {

// Drives the standard parameter dialog for effects as its client and its user do: scripted keys
// and clicks go in, and decisions, list rows and stored values are compared. Usually a test puts
// an effect into the parameters, opens the dialog, scripts input and calls answer, which hands
// events to the dialog until it decides or the time is up. Dismissing the dialog then writes what
// was accepted into the parameters, so values are read after that. A test that dismisses the
// dialog itself also clears the member, because the destructor dismisses whatever is still there.
class ParameterDialogs : public testing::Test {
 protected:
  ParameterDialogs() {
    EnterMovies();
    KMNewAtomContainer(&parameters);
  }
  ~ParameterDialogs() override {
    // The dialog goes first, since dismissing it may still write into the parameters.
    if (dialog) KMDismissStandardParameterDialog(dialog);
    KMDisposeAtomContainer(parameters);
    ExitMovies();
  }
  void choose(OSType effect) {
    const Big<OSType> what = effect;
    KMInsertChild(parameters, rootAtom, 'what', 1, 0, sizeof what, &what, nullptr);
  }
  // The list of effects is disposed of as soon as the dialog has been made, so the dialog must not
  // depend on it later. The option asks for a "None" entry, which the rows in the tests begin
  // with.
  OSErr open(std::uint32_t options = 0) {
    KMAtomContainer effects = nullptr;
    KMGetEffectsList(&effects, -1, -1, effectListHasNoEffect);
    const OSErr error = KMCreateStandardParameterDialog(effects, parameters, options, &dialog);
    KMDisposeAtomContainer(effects);
    return error;
  }
  // With one effect to choose, of somebody else.
  OSErr openFor(OSType effect, const char* name) {
    KMAtomContainer effects = nullptr;
    KMNewAtomContainer(&effects);
    const Big<std::uint32_t> codes[] = {effect, 'test'};
    // The name goes in as plain characters without a length byte; the size of the atom tells its
    // length. All three atoms have the id 1, which makes them one entry.
    KMInsertChild(effects, rootAtom, 'name', 1, 0, static_cast<std::int32_t>(std::strlen(name)), name,
                  nullptr);
    KMInsertChild(effects, rootAtom, 'type', 1, 0, 4, &codes[0], nullptr);
    KMInsertChild(effects, rootAtom, 'manu', 1, 0, 4, &codes[1], nullptr);
    const OSErr error = KMCreateStandardParameterDialog(effects, parameters, 0, &dialog);
    KMDisposeAtomContainer(effects);
    return error;
  }
  // The first decision within half a second; 0: none.
  OSErr answer() {
    // A tick is a sixtieth of a second, so 30 of them are the half second.
    const std::uint32_t end = TickCount() + 30;
    while (TickCount() < end) {
      EventRecord event;
      WaitNextEvent(everyEvent, &event, 1);
      // The result of WaitNextEvent is not looked at, so null events reach the dialog too. Neither
      // noErr nor parameterEventNotTaken is a decision, and the loop goes on after both.
      const OSErr answer = KMIsStandardParameterDialogEvent(&event, dialog);
      if (answer != noErr && answer != parameterEventNotTaken) return answer;
    }
    return noErr;
  }
  // Takes a place in the window's content and turns it into one on the screen, where the mouse
  // moves; a Point has v before h. This only scripts the click. The dialog gets it when events are
  // next handled, as in answer.
  void clickAt(int h, int v) {
    Rect content{};
    GetWindowBounds(dialog->window(), contentRegion, &content);
    user.moveMouse({static_cast<std::int16_t>(content.top + v), static_cast<std::int16_t>(content.left + h)})
        .pressButton()
        .at(0.05)
        .releaseButton();
  }
  // Joins the names of the rows with bars and puts a star before the selected one. Members of a
  // closed group have no row: "None|Filters|*Blur|Transitions" means that Filters is open and
  // Transitions is closed.
  std::string rows() {
    std::string all;
    for (std::int16_t row = 0; row < rowCount(*dialog); ++row)
      all += (row ? "|" : "") + (row == selectedEffectRow(*dialog) ? "*" : std::string()) +
             entryOfRow(*dialog, row)->name;
    return all;
  }
  void clickItem(std::int16_t item) {
    const Rect place = itemRect(dialog->dialog, item);
    clickAt(place.left + 10, place.top + 10);
  }
  // Aims at the middle of the row, one pixel further down for the list's edge: with cells 16 high,
  // row 2 is hit at 1 + 32 + 8 = 41 below the top. Rows are counted from the top of the view, so
  // the list must not be scrolled.
  void clickTriangle(std::int16_t row) {
    const Rect list = itemRect(dialog->dialog, effectListItem);
    Point cell{};
    GetListCellSize(dialog->list, &cell);
    clickAt(list.left + 11, list.top + 1 + cell.v * row + cell.v / 2);
  }
  double valueOf(std::int32_t id) {
    // Without such an atom this stays as it is, and the result is -1 / 65536. The tests compare
    // with that number to see that nothing has been stored. A Fixed has 16 bits of fraction, so 7
    // << 16 comes back as 7.
    Big<Fixed> value = -1;
    const KMAtom atom = KMFindChildByID(parameters, rootAtom, 'valu', id, nullptr);
    if (atom) KMCopyAtomDataToPtr(parameters, atom, false, sizeof value, &value, nullptr);
    return value / 65536.0;
  }

  // Declared before the script, so it is made earlier and destroyed later. Both exist before the
  // constructor's body runs and until the destructor's body has ended.
  StoppedClock clock;
  InputScript user;
  KMAtomContainer parameters = nullptr;
  // Null while no dialog is open. Tests clear it with std::exchange in the very call that
  // dismisses the dialog, so the destructor cannot dismiss it again.
  KMParameterDialog dialog = nullptr;
};

// What effects answer that have parameters and a panel for them.
template <typename Effect>
const ComponentOperation operationsOf[] = {
    {ImageCodecValidateParametersSelector, receiveCall<Effect::validate>},
    {ImageCodecGetParameterListSelector, receiveCall<Effect::list>},
    {ImageCodecCreateStandardParameterDialogSelector, receiveCall<Effect::create>},
    {ImageCodecIsStandardParameterDialogEventSelector, receiveCall<Effect::handle>},
    {ImageCodecDismissStandardParameterDialogSelector, receiveCall<Effect::dismiss>},
    {ImageCodecStandardParameterDialogDoActionSelector, receiveCall<Effect::act>}};

// Codes of the arrow keys. The script wants the character of the key as well: 29 for right, 30 for
// up and 31 for down.
enum : std::uint8_t { left = 0x7B, right = 0x7C, down = 0x7D, up = 0x7E };

// An effect of somebody else, with a menu of panels, that draws for itself and writes its value at the end.
struct OtherEffect {
  // The calls are static functions without an object, so what one of them leaves for another, or a
  // test for them, is kept in static members.
  static inline KMAtomContainer parameters = nullptr;
  static inline MenuRef menu = nullptr;
  static inline KMParameterDialog dismissed = nullptr;
  static inline int updates = 0;
  static inline bool refuses = false;

  // An empty description: the effect has no parameters that the dialog could show for it.
  static OSErr list(Word, KMAtomContainer* description) { return KMNewAtomContainer(description); }
  static OSErr create(Word, KMAtomContainer, KMAtomContainer edited, std::uint32_t, DialogRef, std::int16_t,
                      Word* panel) {
    // Kept for dismiss, which gets no container among its arguments but has to write into this
    // one.
    parameters = edited;
    *panel = 1;
    return noErr;
  }
  static OSErr handle(Word, EventRecord* event, Word) {
    // Updates are counted but not claimed, so the dialog still handles them itself.
    if (event->what == eventUpdate) ++updates;
    return parameterEventNotTaken;
  }
  static OSErr dismiss(Word, Word) {
    // Asks for the end of the dialog while that end is already under way. The inner call must be
    // refused, or the dialog would be taken apart twice.
    EXPECT_EQ(KMDismissStandardParameterDialog(dismissed), paramErr) << "once is enough";
    const Big<Fixed> value = 7 << 16;
    return KMInsertChild(parameters, rootAtom, 'valu', 1, 0, sizeof value, &value, nullptr);
  }
  static OSErr act(Word, Word, std::int32_t action, Word parameter) {
    // The only action it knows. The parameter carries the address of a MenuRef, through which the
    // menu goes back to the dialog.
    if (action != effectGetPanelMenu) return -8962;
    *parameter.to<MenuRef*>() = menu;
    return noErr;
  }
  static OSErr validate(Word, KMAtomContainer, std::uint32_t, unsigned char* text) {
    // A Pascal string: the length byte 4 and the four characters, 5 bytes together.
    if (refuses) std::copy_n("\4Why?", 5, text);
    return refuses ? OSErr{paramErr} : OSErr{noErr};
  }
};

// An effect with as many parameters as a test wants, of every kind, whose panel is the common one.
struct LargeEffect {
  static inline int count = 0;
  // Opened in create and closed in dismiss; the calls between them pass the dialog's requests on
  // to it. There is one for all dialogs, so only one dialog with this effect may be open at a
  // time.
  static inline ComponentInstance common = nullptr;

  // The kinds take turns: 1 is 'fixd', 2 is 'colr', 3 is 'enum', 4 is 'fixd' again. Thirty
  // parameters are ten of each kind.
  static OSType kindOf(int id) { return id % 3 == 0 ? 'enum' : id % 3 == 1 ? 'fixd' : 'colr'; }
  static OSErr list(Word, KMAtomContainer* description) {
    KMNewAtomContainer(description);
    // Adds a number of four bytes, stored as Big, below the root or below one parameter.
    const auto add = [&](KMAtom parent, OSType type, std::int32_t id, std::uint32_t value) {
      const Big<std::uint32_t> stored = value;
      KMInsertChild(*description, parent, type, id, 0, sizeof stored, &stored, nullptr);
    };
    add(rootAtom, 'what', 1, 'larg');
    add(rootAtom, 'srcs', 1, 1);
    for (int id = 1; id <= count; ++id) {
      KMAtom parameter = 0;
      // An atom without data that serves as the parent of what follows; its own place comes back
      // in the last argument.
      KMInsertChild(*description, rootAtom, 'parm', id, 0, 0, nullptr, &parameter);
      KMInsertChild(*description, parameter, 'name', 1, 0, 5, "\4Name", nullptr);
      add(parameter, 'kind', 1, kindOf(id));
      add(parameter, 'maxi', 1, 100 << 16);
      // Only the 'enum' kind gets entries to choose from, two of them with the same text.
      for (int i = 1; kindOf(id) == 'enum' && i <= 2; ++i)
        KMInsertChild(*description, parameter, 'list', i, 0, 4, "\3One", nullptr);
    }
    return noErr;
  }
  static ComponentResult create(Word, KMAtomContainer description, KMAtomContainer edited,
                                std::uint32_t options, DialogRef dialog, std::int16_t item, Word* panel) {
    // The common effect builds the panel, but from the description of this one, so all the kinds
    // above are shown by its code.
    OpenADefaultComponent('imdc', 'geff', &common);
    return ImageCodecCreateStandardParameterDialog(common, description, edited, options, dialog, item, panel);
  }
  static ComponentResult handle(Word, EventRecord* event, Word panel) {
    return ImageCodecIsStandardParameterDialogEvent(common, event, panel);
  }
  static ComponentResult dismiss(Word, Word panel) {
    // The panel belongs to the instance, so it is dismissed before the instance is closed, and the
    // result is kept across the closing.
    const ComponentResult result = ImageCodecDismissStandardParameterDialog(common, panel);
    CloseComponent(common);
    return result;
  }
  static ComponentResult act(Word, Word panel, std::int32_t action, Word parameter) {
    return ImageCodecStandardParameterDialogDoAction(common, panel, action, parameter);
  }
  static OSErr validate(Word, KMAtomContainer, std::uint32_t, unsigned char*) { return noErr; }
};

// What a settings file holds for an effect: an atom 'kmfx' around a container.
std::string settingsOf(OSType effect) {
  KMAtomContainer container = nullptr;
  KMNewAtomContainer(&container);
  const Big<OSType> what = effect;
  KMInsertChild(container, rootAtom, 'what', 1, 0, sizeof what, &what, nullptr);
  // A container is a handle, and its block holds all the atoms. The bytes are copied out before it
  // is disposed of.
  const std::string bytes(*container, static_cast<std::size_t>(GetHandleSize(container)));
  KMDisposeAtomContainer(container);
  // The size counts the head's own 8 bytes too: a container of 40 bytes makes an atom of 48.
  const Big<std::uint32_t> head[] = {static_cast<std::uint32_t>(bytes.size() + 8), 'kmfx'};
  return std::string(reinterpret_cast<const char*>(head), sizeof head) + bytes;
}

}  // namespace

TEST_F(ParameterDialogs, LetTheUserChooseAnEffectAndItsValues) {
  choose('blur');
  ASSERT_EQ(open(), noErr);
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(rows(), "None|Filters|*Blur|Transitions");
  // From Blur, the last row of its group, this goes to the header Transitions.
  user.type(down, 31);
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(dialog->effect, nullptr) << "a header is no effect";
  // Right opens the group whose header is selected, and down then enters it.
  user.type(right, 29).type(down, 31);
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(rows(), "None|Filters|Blur|Transitions|*Cross-fade");
  // A typed letter selects the row whose name begins with it, here back from Cross-fade to Blur.
  user.type(0x0B, 'b');
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(rows(), "None|Filters|*Blur|Transitions|Cross-fade");

  // The slider for the radius, near its end.
  const Rect panel = dialog->panelRect;
  clickAt(panel.left + 8 + 225, panel.top + 16 + 8);
  EXPECT_EQ(answer(), noErr);
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  // This is the answer of valueOf for a missing atom: accepting has not stored anything yet.
  EXPECT_EQ(valueOf(1), -1 / 65536.0) << "only dismissing changes them";
  EXPECT_EQ(KMDismissStandardParameterDialog(std::exchange(dialog, nullptr)), noErr);
  // Blur begins with 4, as another test shows, so a larger value can only come from the click on
  // the slider.
  EXPECT_GT(valueOf(1), 4);
}

TEST_F(ParameterDialogs, ChangeNothingWhenTheyAreCancelled) {
  choose('blnd');
  ASSERT_EQ(open(), noErr);
  // Leaves Cross-fade for the header above it, so that there is a change for Escape to throw away.
  user.type(up, 30);
  EXPECT_EQ(answer(), noErr);
  user.type(keyEscape, 27);
  EXPECT_EQ(answer(), parametersCancelled);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  EXPECT_EQ(effectOf(parameters), OSType{'blnd'});
  ASSERT_EQ(open(), noErr);
  // Three steps lead from Cross-fade over Transitions and Filters to None. The fourth has nowhere
  // to go and must do no harm.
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
  // The character decides here: the key code is the same as for 'b' elsewhere, and yet Filters is
  // selected.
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
  // Cross-fade has three values and Blur has one, so a larger count would mean that some of the
  // old ones were left.
  EXPECT_EQ(KMCountChildrenOfType(parameters, rootAtom, 'valu'), 1);
}

// The film is from somebody who has more of them.
TEST_F(ParameterDialogs, KeepAnEffectThatIsNotInstalled) {
  choose('gone');
  for (const std::uint32_t options : {std::uint32_t{0}, std::uint32_t{parameterDialogForOneEffect}}) {
    ASSERT_EQ(open(options), noErr);
    EXPECT_EQ(answer(), noErr);
    user.type(keyReturn, 13).at(0.5).type(keyReturn, 13);  // OK, and what the dialog says then
    OSErr decision = noErr;
    // The second Return comes later than one answer may wait, so up to four of them are tried
    // until there is a decision.
    for (int i = 0; i < 4 && decision == noErr; ++i) decision = answer();
    // In the full dialog OK does not accept an effect that the list lacks. A dialog for just this
    // effect accepts it. Either way the parameters still name it afterwards.
    EXPECT_EQ(decision, options ? parametersAccepted : noErr);
    KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
    EXPECT_EQ(effectOf(parameters), OSType{'gone'});
  }
}

TEST_F(ParameterDialogs, KeepSettingsInFiles) {
  setenv("HOME", scratchFolder().c_str(), 1);  // where the panel begins
  choose('blur');
  const Big<Fixed> radius = 9 << 16;
  KMInsertChild(parameters, rootAtom, 'valu', 1, 0, sizeof radius, &radius, nullptr);
  ASSERT_EQ(open(), noErr);
  answer();
  // Also over a file of another kind.
  std::ofstream(scratchFolder() / "Blur.kfx") << "old";
  clickItem(saveButton);
  // The first Return takes the name that the panel offers, the second agrees to replace the old
  // file.
  user.at(0.5).type(keyReturn, 13).at(1).type(keyReturn, 13);
  answer();
  answer();
  // Goes from Blur over Filters to None, so that the effect selected after opening must come from
  // the file.
  user.type(up, 30).type(up, 30);
  answer();
  EXPECT_EQ(rows(), "*None|Filters|Blur|Transitions");
  std::filesystem::remove_all(scratchFolder() / ".halden");  // a copy has no type beside it
  clickItem(openButton);
  // The letter selects Blur.kfx in the panel, and Return opens it.
  user.at(0.5).type(0x0B, 'b').type(keyReturn, 13);
  answer();
  answer();
  // Settings from a file leave both groups open, which is why Cross-fade has a row here and had
  // none above.
  EXPECT_EQ(rows(), "None|Filters|*Blur|Transitions|Cross-fade");
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  // The value may come back slightly rounded, but it must be the 9 that was saved and not the 4
  // that Blur begins with.
  EXPECT_NEAR(valueOf(1), 9, 0.05);
}

// What the dialog draws itself comes back as its items do.
TEST_F(ParameterDialogs, StayWholeBehindFilePanels) {
  static struct {
    WindowRef window;
    Point frame;  // of the list, on the screen
    RGBColor seen;
    int step;
  } probe;
  choose('blur');
  ASSERT_EQ(open(), noErr);
  MoveWindow(dialog->window(), 0, 40, true);
  answer();
  Rect content{};
  GetWindowBounds(dialog->window(), contentRegion, &content);
  const Rect list = itemRect(dialog->dialog, effectListItem);
  // The point is on the list's left edge, 20 pixels below its top. It is in screen coordinates,
  // because the pixel is read from the display and not from the window.
  probe = {dialog->window(),
           {static_cast<std::int16_t>(content.top + list.top + 20),
            static_cast<std::int16_t>(content.left + list.left)},
           {},
           0};
  const auto look = [] {
    RGBColor color{};
    GetPixel(*(**GetMainDevice()).pixMap, probe.frame.h, probe.frame.v, &color);
    return color;
  };
  const RGBColor before = look();
  EventLoopTimerRef timer = nullptr;
  InstallEventLoopTimer(
      GetMainEventLoop(), 0.3, 0.3,
      [](EventLoopTimerRef, void*) {
        // The first call makes the whole window invalid while the file panel is open. Later calls,
        // 0.3 seconds apart, read the pixel after the dialog has had time to draw. The timer's
        // function captures nothing, so the probe is static.
        if (++probe.step > 1)
          return void(GetPixel(*(**GetMainDevice()).pixMap, probe.frame.h, probe.frame.v, &probe.seen));
        Rect all{};
        GetPortBounds(GetWindowPort(probe.window), &all);
        InvalWindowRect(probe.window, &all);
      },
      nullptr, &timer);
  clickItem(openButton);
  // Leaves time for several calls of the timer before Escape closes the panel.
  user.at(1).type(keyEscape, 27);
  answer();
  RemoveEventLoopTimer(timer);
  // With a single call nothing would have been read, and the colour below would be the initial
  // one.
  EXPECT_GT(probe.step, 1);
  EXPECT_EQ(probe.seen, before);
}

TEST_F(ParameterDialogs, KeepOldSettingsWhenTheDiskFails) {
  setenv("HOME", scratchFolder().c_str(), 1);
  const auto path = scratchFolder() / "Blur.kfx";
  std::ofstream(path) << "old";
  choose('blur');
  ASSERT_EQ(open(), noErr);
  answer();
  failDiskAt(DiskFailure::refuses, 1);
  clickItem(saveButton);
  // The name, that it replaces a file, and what has happened; or else the last one would accept the effect.
  user.at(0.5).type(keyReturn, 13).at(1).type(keyReturn, 13).at(2).type(keyReturn, 13);
  // The keys are spread over more time than one answer waits. None of the answers may be a
  // decision, since each Return belongs to a panel or a message.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(answer(), noErr);
  // Taken back before the test itself reads from the disk.
  failDiskAt(DiskFailure::refuses, 0);
  std::string kept;
  std::ifstream(path) >> kept;
  EXPECT_EQ(kept, "old");
}

TEST_F(ParameterDialogs, TakeOnlySoundSettings) {
  const std::string home = scratchFolder().string(), sound = settingsOf('blur');
  setenv("HOME", home.c_str(), 1);
  // The first four bytes are a size of 0xFFFFFFF8. Added to an offset of 8 in 32 bits it gives 0,
  // so a check that adds before it compares would let it pass. The escape ends before the g, which
  // is no hexadecimal digit.
  const std::string hugeAtom("\xFF\xFF\xFF\xF8gone", 8);
  // The rows tell whether the settings were taken. Refused ones leave the selection on Filters,
  // where the key below has put it, and both groups closed. Sound ones without an effect select
  // None and open the groups. A size of 4 cannot be right, because the head of an atom alone has 8
  // bytes; strings with zero bytes need their length given.
  const struct {
    const char* what;
    std::string bytes;
    const char* rows;
  } cases[] = {
      {"cut", sound.substr(0, sound.size() - 3), "None|*Filters|Transitions"},
      {"an atom that ends before it begins", std::string("\0\0\0\4kmfx", 8) + sound,
       "None|*Filters|Transitions"},
      {"a huge atom", hugeAtom + sound, "None|*Filters|Transitions"},
      {"an effect that is not there", settingsOf('gone'), "None|*Filters|Transitions"},
      {"no effect", settingsOf(0), "*None|Filters|Blur|Transitions|Cross-fade"},
  };
  for (const auto& each : cases) {
    std::ofstream(home + "/a.kfx", std::ios::binary) << each.bytes;
    FSRef file{};
    FSSpec spec{};
    FSPathMakeRef((home + "/a.kfx").c_str(), &file, nullptr);
    FSGetCatalogInfo(&file, 0, nullptr, nullptr, &spec, nullptr);
    // Every file gets the type of a settings file, so that its contents decide what happens and
    // not its type.
    const FilewellInfo info{'kmfx', 0, 0, {}, 0};
    ASSERT_EQ(FSpSetFInfo(&spec, &info), noErr);
    ASSERT_EQ(open(), noErr);
    user.type(down, 31);
    answer();
    // Scripted beforehand, because openSettings runs the file panel itself and returns only after
    // that has ended.
    user.at(0.5).type(0x00, 'a').type(keyReturn, 13);
    openSettings(*dialog);
    EXPECT_EQ(rows(), each.rows) << each.what;
    KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  }
}

TEST_F(ParameterDialogs, LetTheUserMoveTheirBars) {
  ASSERT_EQ(open(), noErr);
  answer();
  Rect content{};
  GetWindowBounds(dialog->window(), contentRegion, &content);
  // Drags a bar by its middle and tells how far it has really moved. The result is the sum of both
  // directions, which is enough since each call here moves along one of them.
  const auto drag = [&](std::int16_t item, int down, int right) {
    const Rect bar = itemRect(dialog->dialog, item);
    const int v = content.top + (bar.top + bar.bottom) / 2, h = content.left + (bar.left + bar.right) / 2;
    const auto point = [](int y, int x) {
      return Point{static_cast<std::int16_t>(y), static_cast<std::int16_t>(x)};
    };
    user.moveMouse(point(v, h)).pressButton().at(0.05).moveMouse(point(v + down, h + right));
    user.at(0.1).releaseButton();
    answer();
    return itemRect(dialog->dialog, item).left - bar.left + (itemRect(dialog->dialog, item).top - bar.top);
  };
  const int panel = dialog->panelRect.left;
  EXPECT_EQ(drag(verticalBar, 0, -30), -30);
  EXPECT_EQ(dialog->panelRect.left, panel - 30);
  Point cell{};
  GetListCellSize(dialog->list, &cell);
  // The list keeps to whole rows: with cells 16 high, -37 is asked for and -32 is what the bar
  // does.
  EXPECT_EQ(drag(horizontalBar, -2 * cell.v - 5, 0), -2 * cell.v) << "whole rows";
  // The focus goes all around the list, also where that is new.
  EXPECT_EQ(drag(horizontalBar, 4 * cell.v, 0), 4 * cell.v);
  const Rect list = itemRect(dialog->dialog, effectListItem);
  RGBColor above{}, below{};
  // Reads the pixels just left of the list near its top and near its bottom. More blue than red is
  // the colour of the focus, and the lower one lies where the list has just grown.
  for (const auto& [v, color] : {std::pair{list.top + 5, &above}, {list.bottom - 5, &below}}) {
    GetPixel(*(**GetMainDevice()).pixMap, static_cast<std::int16_t>(content.left + list.left - 2),
             static_cast<std::int16_t>(content.top + v), color);
  }
  EXPECT_LT(above.red, above.blue);
  EXPECT_EQ(above.red, below.red);
}

// Its client need not run it for that.
TEST_F(ParameterDialogs, AppearAsSheetsWithTheFirstEvent) {
  constexpr Rect place{100, 100, 500, 800};
  const WindowRef parent = NewWindow(&place);
  ShowWindow(parent);
  // Empties the window's update region. Otherwise its update event would come again and again,
  // since nobody here draws this window.
  BeginUpdate(parent);  // it is empty
  EndUpdate(parent);
  ASSERT_EQ(open(parameterDialogIsSheet), noErr);
  // No parent was named when the dialog was opened; handling events is what attaches the sheet to
  // the window in front.
  answer();
  EXPECT_EQ(GetSheetWindowParent(dialog->window()), parent);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  DisposeWindow(parent);
}

TEST_F(ParameterDialogs, KeepTheSelectionWhenAllGroupsOpen) {
  ASSERT_EQ(open(), noErr);
  answer();
  // Held until the click has been handled, because with the Command key a triangle opens all
  // groups and not just its own.
  user.press(keyCommand);
  clickTriangle(2);
  answer();
  user.release(keyCommand);
  // Transitions was row 2 when it was clicked and is row 3 now that Blur stands above it. The
  // selection has to follow the entry and not the number.
  EXPECT_EQ(rows(), "None|Filters|Blur|*Transitions|Cross-fade");
}

TEST_F(ParameterDialogs, WorkWithEffectsOfOthers) {
  const Component other = RegisterComponent(
      {{'imdc', 'othr', 'test', effectComponentFlag, 0}, 1, "Other", operationsOf<OtherEffect>, {}});
  OtherEffect::menu = NewMenu(700, reinterpret_cast<ConstStr255Param>("\6Panels"));
  AppendMenu(OtherEffect::menu, reinterpret_cast<ConstStr255Param>("\5First"));
  // With -1 the menu goes into the menu list but not into the menu bar, as a pop-up menu needs it.
  InsertMenu(OtherEffect::menu, -1);
  choose('othr');
  ASSERT_EQ(openFor('othr', "Other"), noErr);
  answer();
  EXPECT_GT(OtherEffect::updates, 0);
  // The menu lies on the panel's frame.
  const Rect menu = itemRect(dialog->dialog, panelMenuItem);
  Rect content{};
  GetWindowBounds(dialog->window(), contentRegion, &content);
  RGBColor inside{}, onFrame{};
  // Both pixels are read from one column, 25 to the left of the menu's right end, so that they
  // differ only in height.
  const auto read = [&](int v, RGBColor* color) {
    GetPixel(*(**GetMainDevice()).pixMap, static_cast<std::int16_t>(content.left + menu.right - 25),
             static_cast<std::int16_t>(content.top + v), color);
  };
  read(menu.top + 3, &inside);
  read(dialog->panelRect.top - 14, &onFrame);
  EXPECT_EQ(inside.red, onFrame.red);
  // What it refuses, with a text for the user, is not accepted at the end either.
  OtherEffect::refuses = true;
  // The first Return is OK, which the effect refuses. The second closes the message with its text,
  // and the dialog stays open without a decision.
  user.type(keyReturn, 13).at(0.2).type(keyReturn, 13);
  EXPECT_EQ(answer(), noErr);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  EXPECT_EQ(valueOf(1), -1 / 65536.0);
  OtherEffect::refuses = false;
  ASSERT_EQ(openFor('othr', "Other"), noErr);
  answer();
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  // Set just before the end, so that the effect can try to dismiss the same dialog from within its
  // own dismiss call.
  OtherEffect::dismissed = dialog;
  EXPECT_EQ(KMDismissStandardParameterDialog(std::exchange(dialog, nullptr)), noErr);
  // Written by the effect's dismiss, so this also shows that the effect is called before the
  // parameters are final.
  EXPECT_EQ(valueOf(1), 7);
  // Taken out of the menu list before it is disposed of, or the list would keep a menu that is
  // gone.
  DeleteMenu(700);
  DisposeMenu(OtherEffect::menu);
  UnregisterComponent(other);
}

// However many there are, all can be reached, and the buttons too.
TEST_F(ParameterDialogs, ChangeOnlyWhatTheUserMoves) {
  const Component large = RegisterComponent(
      {{'imdc', 'larg', 'test', effectComponentFlag, 0}, 1, "Large", operationsOf<LargeEffect>, {}});
  choose('larg');
  for (int id = 1; id <= 30; ++id) {
    // 0xC570A / 65536 is about 12.34. A panel that showed it in whole numbers and wrote back what
    // it shows would change it.
    const Big<std::int32_t> number = LargeEffect::kindOf(id) == 'enum' ? 1 << 16 : 0xC570A;  // 12.34
    // The 1 in the middle gets lost in a colour with 8 bits for each part, so the untouched colour
    // must not go through one.
    const Big<std::uint16_t> color[] = {0x8000, 1, 0xFFFF};
    const bool isColor = LargeEffect::kindOf(id) == 'colr';
    KMInsertChild(parameters, rootAtom, 'valu', id, 0, isColor ? sizeof color : sizeof number,
                  isColor ? static_cast<const void*>(color) : &number, nullptr);
  }
  const auto bytes = [&] {
    return std::string(*parameters, static_cast<std::size_t>(GetHandleSize(parameters)));
  };
  const std::string before = bytes();
  // With a count of 1 the parameters still hold values for 30, and those that the effect does not
  // describe must stay as well.
  for (const int count : {1, 30}) {
    SCOPED_TRACE(count);
    LargeEffect::count = count;
    ASSERT_EQ(openFor('larg', "Large"), noErr);
    answer();
    std::int32_t shown = 0, panels = 0;
    MenuRef menu = nullptr;
    KMStandardParameterDialogDoAction(dialog, effectGetPanelMenu, &menu);
    // Without a menu there is one panel. Panels are counted from 1, like the items of the menu.
    panels = menu ? CountMenuItems(menu) : 1;
    EXPECT_EQ(panels > 1, count > 1);
    for (std::int32_t panel = 1; panel <= panels; ++panel) {
      KMStandardParameterDialogDoAction(dialog, effectShowPanel, panel);
      EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, effectGetShownPanel, &shown), noErr);
      EXPECT_EQ(shown, panel);
      answer();
      for (const std::int16_t item : {okButton, cancelButton}) {
        const Rect place = itemRect(dialog->dialog, item);
        ControlRef button = nullptr, hit = nullptr;
        GetDialogItemAsControl(dialog->dialog, item, &button);
        // A point on the button must find that very button, so no control of the panel may lie
        // over it.
        FindControl({static_cast<std::int16_t>(place.top + 5), static_cast<std::int16_t>(place.left + 5)},
                    dialog->window(), &hit);
        EXPECT_EQ(hit, button);
      }
    }
    user.type(keyReturn, 13);
    EXPECT_EQ(answer(), parametersAccepted);
    KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
    // The containers are compared byte by byte, so even the order of the atoms has to stay.
    EXPECT_TRUE(before == bytes());
  }
  UnregisterComponent(large);
}

TEST_F(ParameterDialogs, MayBeDismissedInTheirCallouts) {
  choose('blur');
  for (const bool isModal : {false, true}) {
    ASSERT_EQ(open(), noErr);
    // Fetched now, because the dialog may no longer be asked for it once the callout has run.
    const WindowRef window = dialog->window();
    const EffectEditCallout callout{
        [](Word dialog) {
          // The callout may come more than once. The first call takes the dialog and clears the
          // fixture's member, and a later one finds null, for which paramErr is right.
          const KMParameterDialog gone = std::exchange(*dialog.to<KMParameterDialog*>(), nullptr);
          EXPECT_EQ(KMDismissStandardParameterDialog(gone), gone ? noErr : paramErr);
        },
        &dialog};
    KMStandardParameterDialogDoAction(dialog, dialogSetEditCallout, Word(&callout));
    // From Blur to Transitions, which is opened, and on to Cross-fade: the change of effect is
    // what calls the callout.
    user.at(0.1).type(down, 31).type(right, 29).type(down, 31);  // another effect
    user.at(1).type(keyReturn, 13);                              // were it still there
    if (isModal) {
      const ParameterDialogRun run{{sizeof(KMSheetDescriptor), 'ferr', nullptr}, nullptr};
      // Here the dialog goes while its own modal loop is running, so the loop must end without
      // touching it again.
      KMStandardParameterDialogDoAction(dialog, dialogRunModal, Word(&run));
    } else {
      answer();
    }
    EXPECT_EQ(dialog, nullptr) << (isModal ? "modal" : "not modal");
    EXPECT_FALSE(IsValidWindow(window));
  }
}

TEST_F(ParameterDialogs, AreThereOrNotWhenMemoryIsShort) {
  choose('blur');
  KMAtomContainer effects = nullptr;
  ASSERT_EQ(KMGetEffectsList(&effects, -1, -1, 0), noErr);
  bool isShort = true;
  // Each round lets a later allocation fail. The first round in which none has failed is past the
  // last allocation and ends the loop: with 50 of them, n runs from 1 to 51.
  for (int n = 1; isShort; ++n) {
    OSErr error = noErr;
    {
      // Lives only in this block, so that memory is there again when the dialog is dismissed.
      const MemoryFailure failure(n);
      error = KMCreateStandardParameterDialog(effects, parameters, 0, &dialog);
      isShort = failure.happened();
    }
    // Not each failure has to be an error, but an error must leave no dialog and success must give
    // one.
    EXPECT_EQ(error == noErr, dialog != nullptr) << n;
    if (dialog) KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  }
  KMDisposeAtomContainer(effects);
}

TEST_F(ParameterDialogs, ChangeAllValuesOrNone) {
  choose('blnd');
  bool isShort = true;
  for (int n = 1; isShort; ++n) {
    ASSERT_EQ(open(), noErr);
    // As if OK had been clicked, which spares the events: dismissing looks at this to decide
    // whether to store the values.
    dialog->lastItemHit = okButton;
    // Made after the dialog, so only the allocations of dismissing are counted.
    const MemoryFailure failure(n);
    const OSErr error = KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
    isShort = failure.happened();
    // Cross-fade has three values. One or two of them would mean that the writing stopped halfway.
    ASSERT_EQ(KMCountChildrenOfType(parameters, rootAtom, 'valu'), error == noErr ? 3 : 0) << n;
    // Index 1 each time, since the next atom moves up when one is removed. The next round must
    // begin without values.
    while (const KMAtom value = KMFindChildByIndex(parameters, rootAtom, 'valu', 1, nullptr))
      KMRemoveAtom(parameters, value);
  }
}

TEST_F(ParameterDialogs, AreNotThereAfterTheirEnd) {
  ASSERT_EQ(open(), noErr);
  KMDismissStandardParameterDialog(dialog);
  // Only the old pointer is left. All three calls must recognise that it is no longer a dialog,
  // without reading what it points to.
  const KMParameterDialog gone = std::exchange(dialog, nullptr);
  EXPECT_EQ(KMDismissStandardParameterDialog(gone), paramErr);
  EXPECT_EQ(KMIsStandardParameterDialogEvent(nullptr, gone), paramErr);
  EXPECT_EQ(KMStandardParameterDialogDoAction(gone, dialogStoreLayout, parameters), paramErr);
}

// Its client has disposed of them, and another container has their place.
TEST_F(ParameterDialogs, WriteOnlyIntoTheirOwnParameters) {
  choose('blur');
  ASSERT_EQ(open(), noErr);
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  const KMAtomContainer first = parameters;
  // Goes on until a new container gets the address of the old one. Comparing handles cannot tell
  // the two apart then, so the dialog has to notice the exchange in another way.
  do {
    KMDisposeAtomContainer(parameters);
    ASSERT_EQ(KMNewAtomContainer(&parameters), noErr);
  } while (parameters != first);
  EXPECT_EQ(KMDismissStandardParameterDialog(std::exchange(dialog, nullptr)), nilHandleErr);
  EXPECT_EQ(KMCountChildrenOfType(parameters, rootAtom, 0), 0);
}

// A timer of the client lays the dialog out again, with a new panel.
TEST_F(ParameterDialogs, MayChangeWhileASliderFollowsTheMouse) {
  choose('blur');
  ASSERT_EQ(open(), noErr);
  answer();
  const EventLoopTimerProcedure layOut = [](EventLoopTimerRef timer, void* dialog) {
    // Removes itself, then moves the vertical bar 10 pixels to the right while the slider is being
    // tracked.
    RemoveEventLoopTimer(timer);
    AdjustSplitBars(*static_cast<KMParameterDialog>(dialog), 0, 10);
  };
  const Rect panel = dialog->panelRect;
  clickAt(panel.left + 8 + 225, panel.top + 16 + 8);
  // The button is down for 0.05 seconds, so at 0.03 the timer fires in the middle of the click.
  InstallEventLoopTimer(GetMainEventLoop(), 0.03, 0, layOut, dialog, nullptr);
  EXPECT_EQ(answer(), noErr);
  EXPECT_EQ(dialog->panelRect.left, panel.left + 10);
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), parametersAccepted);
  KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  // More than the 4 that Blur begins with: the click still counts although its panel was replaced.
  EXPECT_GT(valueOf(1), 4);
}

TEST_F(ParameterDialogs, NeedWhatTheirActionsPointTo) {
  ASSERT_EQ(open(), noErr);
  for (const std::int32_t action :
       {dialogSetSourcePicture, dialogSetTitle, dialogShowError, dialogDrawPreview, dialogRunModal}) {
    // Each of these actions takes an address as its parameter, so null must be refused before it
    // is used.
    EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, action, nullptr), paramErr) << action;
  }
}

TEST_F(ParameterDialogs, RunByThemselvesAlsoAsSheets) {
  constexpr Rect place{100, 100, 500, 800};
  const WindowRef parent = NewWindow(&place);
  choose('blur');
  for (const std::uint32_t options : {0U, std::uint32_t{parameterDialogIsSheet}}) {
    ASSERT_EQ(open(options), noErr);
    const ParameterDialogRun run{{sizeof(KMSheetDescriptor), 'ferr', parent}, nullptr};
    // Scripted before the call below, which returns only when the user has decided.
    user.at(0.5).type(keyReturn, 13);
    EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, dialogRunModal, Word(&run)), noErr);
    // The parent is given both times, but only the option makes the dialog a sheet on it.
    EXPECT_EQ(GetSheetWindowParent(dialog->window()), options ? parent : nullptr);
    EXPECT_EQ(KMDismissStandardParameterDialog(std::exchange(dialog, nullptr)), noErr);
    // The value that Blur begins with, which is stored when the user accepts without moving
    // anything.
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
  // Two clicks a tenth of a second apart on the selected effect make a double click, which opens
  // the information about it.
  user.pressButton().at(0.05).releaseButton().at(0.1).pressButton().at(0.15).releaseButton();
  user.at(1).type(keyReturn, 13);  // ends the information
  WindowRef information = nullptr;
  const EventLoopTimerProcedure look = [](EventLoopTimerRef timer, void* found) {
    *static_cast<WindowRef*>(found) = FrontWindow();
    RemoveEventLoopTimer(timer);
  };
  // Fires shortly before Return closes the information, so the window in front is noted while it
  // is still there.
  InstallEventLoopTimer(GetMainEventLoop(), 0.9, 0, look, &information, nullptr);
  // The Return has to go to the information; if the dialog got it, one of these would be a
  // decision.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(answer(), noErr);
  EXPECT_NE(information, dialog->window());
  EXPECT_FALSE(IsValidWindow(information));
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

// The list ends where the panel does, however often the window is sized.
TEST_F(ParameterDialogs, GiveTheWholeColumnToTheListWithoutAPreview) {
  ASSERT_EQ(open(parameterDialogHidesPreview), noErr);
  answer();
  const Rect first = itemRect(dialog->dialog, effectListItem);
  // Taller, taller still, and shorter again: any error in how the list follows the window would
  // add up and show in its lower edge.
  for (const std::int16_t height : {416, 476, 356}) AdjustWindowSize(*dialog, 600, height, true);
  EXPECT_EQ(itemRect(dialog->dialog, effectListItem).bottom, first.bottom);
  AdjustWindowSize(*dialog, 600, 476, true);
  // The list may end a little above the panel, as it keeps to whole rows, but never below it.
  const int room = dialog->panelRect.bottom - itemRect(dialog->dialog, effectListItem).bottom;
  EXPECT_GE(room, 0);
  EXPECT_LT(room, 40);
}

TEST_F(ParameterDialogs, KeepTheirLayout) {
  KMAtomContainer layout = nullptr;
  KMNewAtomContainer(&layout);
  choose('blur');
  ASSERT_EQ(open(), noErr);
  answer();
  AdjustWindowSize(*dialog, 620, 420, false);
  AdjustSplitBars(*dialog, 0, 20);
  MoveWindow(dialog->window(), 40, 90, false);
  // Goes from Blur to the header Transitions and opens that group, so the layout also has an open
  // group to keep.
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
  // The selection is not part of the comparison by itself: Blur is selected again, and one step
  // down must give the same rows as before.
  user.type(down, 31);
  answer();
  EXPECT_EQ(rows(), opened);
  KMDisposeAtomContainer(layout);
}

TEST_F(ParameterDialogs, LayThemselvesOutInTheirWindow) {
  // Layouts that do not fit: a bar moved far, a window much too wide, one whose right edge is left
  // of its left edge (20 - 300 = -280), a move that has no positive counterpart in 32 bits, and a
  // window beside the display.
  const struct {
    std::uint32_t options;
    std::int16_t left, width;
    std::int32_t barMoves;
  } cases[] = {{parameterDialogForOneEffect, 20, 574, 160},
               {0, 20, 20000, 0},
               {0, 20, -300, 0},
               {0, 20, 574, INT32_MIN},
               {0, 3000, 574, 0}};
  Rect desk{};
  GetRegionBounds(GetGrayRgn(), &desk);
  choose('blur');
  for (const auto& each : cases) {
    ASSERT_EQ(open(each.options), noErr);
    answer();
    KMAtomContainer layout = nullptr;
    KMNewAtomContainer(&layout);
    KMAtom all = 0;
    // An atom without data that holds the window's bounds and the moves of the bars below it, as a
    // stored layout does.
    KMInsertChild(layout, rootAtom, 'fxfx', 1, 0, 0, nullptr, &all);
    const BigRect bounds = Rect{60, each.left, 416, static_cast<std::int16_t>(each.left + each.width)};
    const Big<std::int32_t> moves = each.barMoves;
    KMInsertChild(layout, all, 'rect', 1, 0, sizeof bounds, &bounds, nullptr);
    KMInsertChild(layout, all, 'spli', 2, 0, sizeof moves, &moves, nullptr);
    EXPECT_EQ(KMStandardParameterDialogDoAction(dialog, dialogRestoreLayout, layout), noErr);
    KMDisposeAtomContainer(layout);
    Rect port{};
    GetPortBounds(GetDialogPort(dialog->dialog), &port);
    for (const std::int16_t item : {okButton, panelItem, previewItem}) {
      Rect place{}, inside{};
      GetDialogItem(dialog->dialog, item, nullptr, nullptr, &place);
      // The intersection equals the item only when the whole item lies inside the window.
      EXPECT_TRUE(SectRect(&place, &port, &inside) && inside == place) << each.width << ", item " << item;
    }
    Rect content{};
    GetWindowBounds(dialog->window(), contentRegion, &content);
    EXPECT_TRUE(content.left >= desk.left && content.right <= desk.right) << "from a larger display";
    KMDismissStandardParameterDialog(std::exchange(dialog, nullptr));
  }
}

TEST_F(ParameterDialogs, RefuseWhatCannotBeShown) {
  KMAtomContainer none = nullptr;
  KMNewAtomContainer(&none);
  constexpr OSErr noCodecs = -8961;
  EXPECT_EQ(KMCreateStandardParameterDialog(none, parameters, 0, &dialog), noCodecs);
  EXPECT_EQ(dialog, nullptr);
  // Without a place for the result nothing can be returned, so this is an error even before the
  // effects are looked at.
  EXPECT_EQ(KMCreateStandardParameterDialog(nullptr, parameters, 0, nullptr), paramErr);
  KMDisposeAtomContainer(none);
  choose('blur');
  ASSERT_EQ(open(parameterDialogForOneEffect), noErr);
  answer();
  Str255 title{};
  GetWTitle(dialog->window(), title);
  // The first byte is the length. The literal is split because B is a hexadecimal digit and would
  // otherwise become part of the escape before it.
  EXPECT_EQ(std::string(title + 1, title + 1 + title[0]),
            "Settings of \x93"
            "Blur\x94");
}

// As alerts do.
// On a desktop the user sizes the window, and nobody asks the dialog.
TEST_F(ParameterDialogs, LayThemselvesOutWhenTheirWindowIsSized) {
  ASSERT_EQ(open(), noErr);
  answer();
  const Rect ok = itemRect(dialog->dialog, okButton), panel = dialog->panelRect;
  Rect size{};
  GetPortBounds(GetDialogPort(dialog->dialog), &size);
  // Larger first, then back to the old size, where everything must be exactly where it was.
  for (const std::int16_t larger : {100, 0}) {
    SizeWindow(dialog->window(), static_cast<std::int16_t>(size.right + larger),
               static_cast<std::int16_t>(size.bottom + larger), true);
    answer();
    const Rect now = itemRect(dialog->dialog, okButton);
    EXPECT_EQ(now.left, ok.left + larger);
    EXPECT_EQ(now.top, ok.top + larger);
    EXPECT_EQ(dialog->panelRect.right, panel.right + larger);
  }
}

TEST_F(ParameterDialogs, AreCancelledWhenTheDisplayGoes) {
  ASSERT_EQ(open(), noErr);
  removeInputSource();
  EventRecord event{};
  EXPECT_EQ(KMIsStandardParameterDialogEvent(&event, dialog), parametersCancelled);
  // The missing display is noticed before the event is looked at, so even null gives the same
  // decision.
  EXPECT_EQ(KMIsStandardParameterDialogEvent(nullptr, dialog), parametersCancelled);
  // Put back for the tests that run after this one.
  addInputSource();
}

TEST(ParameterDialogsForNobody, AreCancelled) {
  EnterMovies();
  KMAtomContainer parameters = nullptr;
  KMNewAtomContainer(&parameters);
  KMParameterDialog dialog = nullptr;
  // This test has no input script and so no user, unlike the fixture. The dialog is then cancelled
  // at once and never opened.
  EXPECT_EQ(KMCreateStandardParameterDialog(nullptr, parameters, 0, &dialog), userCanceledErr);
  KMDisposeAtomContainer(parameters);
  ExitMovies();
}
