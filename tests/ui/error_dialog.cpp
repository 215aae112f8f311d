/*
 * Plays scripted keys and mouse movements to error dialogs under a stopped clock and checks what
 * they answer, show and leave behind. The tests share the fixture's dialog: errors are added
 * first, open() makes the dialog from the list of that moment, and answer() feeds it events until
 * it names an item or the time is up. What is shown is read from the front window, so the helpers
 * need an open dialog. Two tests also draw errors straight into offscreen worlds, without a
 * window.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <utility>

#include "host/clock.h"
#include "host/dialogs.h"
#include "host/ferrow/input.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"

namespace {

// A Pascal string: \10 is octal for 8, the length of "film.mov". The escape ends there because f
// is no octal digit.
const auto fileName = reinterpret_cast<ConstStr255Param>("\10film.mov");

class ErrorDialogs : public testing::Test {
 protected:
  ErrorDialogs() { EnterMovies(); }
  ~ErrorDialogs() override {
    DisposeKinemoErrorDialog(dialog);
    ExitMovies();
  }
  void add(std::int32_t number) { KMAddMovieError(nullptr, nullptr, number, nullptr); }
  OSErr open(bool hasOk, bool hasCancel) {
    return CreateKinemoErrorDialog(&dialog, nullptr, fileName, hasOk, hasCancel,
                                   KMGetMovieErrorList(nullptr));
  }
  // The first answer within so many seconds, or 0.
  std::int16_t answer(double seconds = 0.5) {
    // A tick is a sixtieth of a second, so the default half second is 30 ticks.
    const std::uint32_t end = TickCount() + static_cast<std::uint32_t>(seconds * 60);
    while (TickCount() < end) {
      EventRecord event;
      WaitNextEvent(everyEvent, &event, 1);
      // Items are numbered from 1, so 0 can mean that the event did not end the dialog.
      if (const std::int16_t item = ProcessOneKinemoErrorDialogEvent(dialog, &event)) return item;
    }
    return 0;
  }
  std::string message() const {
    ControlRef text = nullptr;
    Str255 found{};
    GetDialogItemAsControl(GetDialogFromWindow(FrontWindow()), 4, &text);
    GetDialogItemText(text, found);
    // Byte 0 of a Str255 holds the length and the text begins after it.
    return {reinterpret_cast<const char*>(found + 1), found[0]};
  }
  std::int16_t height() const {
    Rect bounds{};
    GetWindowBounds(FrontWindow(), contentRegion, &bounds);
    return static_cast<std::int16_t>(bounds.bottom - bounds.top);
  }

  // These are made before the constructor's body runs and go after the destructor's, so
  // EnterMovies, ExitMovies and the dialog's disposal run while both are in place.
  StoppedClock clock;
  InputScript user;
  KinemoErrorDialog dialog = nullptr;
};

}  // namespace

TEST_F(ErrorDialogs, ShowOneErrorOrSeveral) {
  add(-2000);
  add(-54);
  ASSERT_EQ(open(true, true), noErr);
  EXPECT_EQ(answer(), 0);
  EXPECT_NE(message().find("film.mov"), std::string::npos) << message();
  const std::string gravest = message();
  const std::int16_t closed = height();
  // Key codes; the second argument of type() is the character that the key gives.
  enum : std::uint8_t { right = 0x7C, down = 0x7D, up = 0x7E };
  user.type(down, 31);
  EXPECT_EQ(answer(), 0);
  EXPECT_EQ(message(), gravest) << "the list is closed";
  user.type(right, 29);
  EXPECT_EQ(answer(), 0);
  EXPECT_GT(height(), closed);
  // After two steps down, one step up must bring the gravest error back, so the two steps end just
  // one entry away from it.
  user.type(down, 31).type(down, 31);
  EXPECT_EQ(answer(), 0);
  EXPECT_NE(message(), gravest);
  user.type(up, 30);
  EXPECT_EQ(answer(), 0);
  EXPECT_EQ(message(), gravest);
  // The same key that opened the list closes it, and the window gets its old height back.
  user.type(right, 29);
  EXPECT_EQ(answer(), 0);
  EXPECT_EQ(height(), closed);
  user.type(keyEscape, 27);
  EXPECT_EQ(answer(), 2);
}

// Beside quotation marks in Halden Roman.
TEST_F(ErrorDialogs, NameFilesInAnyLetters) {
  add(-2000);
  ASSERT_EQ(CreateKinemoErrorDialog(&dialog, nullptr, PascalText("Фильм.mov"), true, false,
                                    KMGetMovieErrorList(nullptr)),
            noErr);
  ControlRef text = nullptr;
  GetDialogItemAsControl(GetDialogFromWindow(FrontWindow()), 4, &text);
  Owned<MRStringRef> shown;
  // Asks for the text as a string object, since a Str255 in one old encoding could not hold
  // Cyrillic letters beside these quotation marks. Owned releases the reference at the end.
  GetControlData(text, 0, 'cfst', sizeof(MRStringRef), shown.out(), nullptr);
  char letters[512] = "";
  ASSERT_TRUE(MRStringGetCString(shown, letters, sizeof letters, encodingUTF8));
  EXPECT_NE(std::string(letters).find("\u201CФильм.mov\u201D"), std::string::npos) << letters;
}

TEST_F(ErrorDialogs, HaveTheButtonsThatAreWanted) {
  add(-43);
  ASSERT_EQ(open(false, true), noErr);
  // It can be moved by its title bar.
  Rect before{}, after{}, bar{};
  GetWindowBounds(FrontWindow(), contentRegion, &before);
  GetWindowBounds(FrontWindow(), titleBarRegion, &bar);
  const auto at = [](int v, int h) {
    return Point{static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)};
  };
  user.moveMouse(at(bar.top + 4, bar.left + 60)).pressButton();
  // From 4 below and 60 beside the bar's corner to 34 and 80: the window has to follow by 30 down
  // and 20 to the right.
  user.at(0.1).moveMouse(at(bar.top + 34, bar.left + 80)).at(0.2).releaseButton();
  EXPECT_EQ(answer(), 0);
  GetWindowBounds(FrontWindow(), contentRegion, &after);
  EXPECT_EQ(after.top, before.top + 30);
  EXPECT_EQ(after.left, before.left + 20);
  // With no OK button, Cancel takes its place as item 1, and the return key then answers 1.
  ControlRef ok = nullptr;
  Str255 title{};
  GetDialogItemAsControl(GetDialogFromWindow(FrontWindow()), 1, &ok);
  GetControlTitle(ok, title);
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(title + 1), title[0]), "Cancel");
  user.type(keyReturn, 13);
  EXPECT_EQ(answer(), 1);
}

TEST_F(ErrorDialogs, AreCancelledWhenTheDisplayGoes) {
  add(-43);
  for (const bool hasCancel : {true, false}) {
    ASSERT_EQ(open(true, hasCancel), noErr);
    removeInputSource();
    // The event stays empty: that the input is gone must be enough to end the dialog, with Cancel
    // if there is one and otherwise with the first button.
    EventRecord event{};
    EXPECT_EQ(ProcessOneKinemoErrorDialogEvent(dialog, &event), hasCancel ? 2 : 1);
    addInputSource();
    // Leaves null behind, so that the destructor does not dispose of the same dialog again.
    DisposeKinemoErrorDialog(std::exchange(dialog, nullptr));
  }
}

TEST_F(ErrorDialogs, DrawIntoWhateverRoomThereIs) {
  const struct {
    std::int16_t height, width;
    bool shows;
    OSType format = 32;
  } cases[] = {{300, 400, true}, {90, 300, true}, {4, 4, false}, {300, 400, true, 'BGRA'}};
  // In four by four pixels nothing can be shown. The call must still succeed and leave the world
  // white.
  for (const auto& each : cases) {
    const Rect bounds{0, 0, each.height, each.width};
    GWorldPtr world = nullptr;
    ASSERT_EQ(KMNewGWorld(&world, each.format, &bounds, nullptr, nullptr, 0), noErr);
    EXPECT_EQ(KMDrawErrorIntoGWorld(world, nullptr, nullptr, -43, nullptr), noErr);
    const PixMapHandle map = GetPortPixMap(world);
    bool isEmpty = true;
    for (int v = 0; v < each.height; ++v) {
      const auto* row =
          reinterpret_cast<const Big<std::uint32_t>*>(GetPixBaseAddr(map) + v * ((*map)->rowBytes & 0x3FFF));
      // The mask drops the top eight bits, which hold no colour in the 32-bit worlds. The mask
      // above takes the flag bits out of rowBytes.
      for (int h = 0; h < each.width; ++h) isEmpty = isEmpty && (row[h] & 0xFFFFFF) == 0xFFFFFF;
    }
    EXPECT_EQ(isEmpty, !each.shows) << each.height;
    DisposeGWorld(world);
  }
}

// In a button, and in the list of all errors.
TEST_F(ErrorDialogs, MayBeDisposedOfWhileTheMouseIsDown) {
  for (const std::int16_t item : {1, 7}) {
    add(-2000);
    add(-54);
    ASSERT_EQ(open(true, true), noErr);
    user.at(0).type(0x7C, 29);  // opens the list
    // Lets the key take effect first, so that the places asked for below are those of the opened
    // list.
    answer();
    Rect content{}, place{};
    GetWindowBounds(FrontWindow(), contentRegion, &content);
    GetDialogItem(GetDialogFromWindow(FrontWindow()), item, nullptr, nullptr, &place);
    // Item places count from the corner of the window's content and the mouse from that of the
    // display, so both are added; 9 more lies inside the item.
    user.moveMouse({static_cast<std::int16_t>(content.top + place.top + 9),
                    static_cast<std::int16_t>(content.left + place.left + 9)});
    // The button is held until 0.2 seconds, and the timer disposes of the dialog at 0.1, in the
    // middle of the press.
    user.pressButton().at(0.2).releaseButton();
    // Captures nothing, as a plain function is wanted; the dialog comes in as the timer's data.
    const EventLoopTimerProcedure dispose = [](EventLoopTimerRef timer, void* dialog) {
      RemoveEventLoopTimer(timer);
      DisposeKinemoErrorDialog(static_cast<KinemoErrorDialog>(dialog));
    };
    InstallEventLoopTimer(GetMainEventLoop(), 0.1, 0, dispose, dialog, nullptr);
    // The release comes after the dialog is gone and must not count as an answer.
    EXPECT_EQ(answer(), 0) << item;
    EXPECT_EQ(FrontWindow(), nullptr);
  }
}

// What the program saves next goes into its own file.
TEST_F(ErrorDialogs, LeaveTheProgramItsResourceFile) {
  std::int16_t files[2] = {-1, -1};
  for (std::int16_t& file : files) {
    FSRef item;
    // Only the first element has the address of the array itself, which tells the two names apart.
    const auto path = scratchFolder() / (&file == files ? "first" : "second");
    std::ofstream(path) << "";
    ASSERT_EQ(FSPathMakeRef(path.c_str(), &item, nullptr), noErr);
    FSSpec spec;
    FSGetCatalogInfo(&item, 0, nullptr, nullptr, &spec, nullptr);
    FSpCreateResFile(&spec, 'test', 'test', 0);
    file = FSOpenResFile(&item, openForReadingAndWriting);
    ASSERT_NE(file, -1);
  }
  // Opening a file makes it the current one, so now it is the second. Choosing the first shows
  // whether the library restores what was set and not merely the file opened last.
  UseResFile(files[0]);
  KMAtomContainer effects = nullptr;
  KMGetEffectsList(&effects, -1, -1, effectListHasNoEffect);
  KMDisposeAtomContainer(effects);
  EXPECT_EQ(CurResFile(), files[0]);
  GWorldPtr world = nullptr;
  constexpr Rect bounds{0, 0, 100, 200};
  KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
  KMDrawErrorIntoGWorld(world, nullptr, nullptr, -2000, nullptr);
  DisposeGWorld(world);
  EXPECT_EQ(CurResFile(), files[0]);
  for (const std::int32_t number : {-2000, -54, -43}) add(number);
  ASSERT_EQ(open(true, false), noErr);
  // Half a second of events, so that the file is checked while the dialog is at work and again
  // after it has gone.
  answer();
  EXPECT_EQ(CurResFile(), files[0]) << "behind the dialog";
  DisposeKinemoErrorDialog(std::exchange(dialog, nullptr));
  EXPECT_EQ(CurResFile(), files[0]);
  for (const std::int16_t file : files) CloseResFile(file);
}
