/*
 * Tests how the movie property 'flsc' settles once a movie is open, and how the dialog about it is
 * filled, drawn and cleaned up. The dialog is built from an item list made by hand and drawn on
 * the simulated screen, where the test counts dark pixels to see which items show something. The
 * last test checks the length at which names are cut.
 */
#include "movie/flash_control.h"

#include "host/events.h"
#include "host/grevel/simulatedscreen.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/testing/input.h"
#include "host/text.h"
#include "kinemo/movie_properties.h"
#include "movie/flash_dialog.h"
#include "tests/movie/test_handler.h"

using namespace std::string_literals;

namespace {

std::uint32_t stateOf(Movie movie) {
  std::uint32_t state = 9;
  EXPECT_EQ(KMGetMovieProperty(movie, 'moov', 'flsc', sizeof state, &state, nullptr), noErr);
  return state;
}

// The text has to fit into 255 bytes of UTF-8 and a terminating null.
std::string textOf(MRStringRef string) {
  char text[256] = "";
  MRStringGetCString(string, text, sizeof text, encodingUTF8);
  return text;
}

}  // namespace

TEST(FlashControl, SettlesWhenTheMovieIsOpen) {
  // The second case is announced once more than the first because only there the property is set
  // between the two steps.
  const struct {
    std::uint32_t found, settled;
    int notifications;
  } cases[] = {{movieIsBeingOpened, flashIsNotControlled, 2}, {flashWasFound, flashIsControlled, 3}};
  for (const auto& c : cases) {
    const TestMovie movie;
    int heard = 0;
    KMAddMoviePropertyListener(
        movie, 'moov', 'flsc', [](Word, OSType, OSType, Word count) { ++*count.to<int*>(); }, &heard);
    EXPECT_EQ(initializeFlashSecurityControlState(movie), noErr);
    EXPECT_EQ(stateOf(movie), std::uint32_t{movieIsBeingOpened});
    if (c.found != movieIsBeingOpened) KMSetMovieProperty(movie, 'moov', 'flsc', sizeof c.found, &c.found);
    EXPECT_EQ(updateFlashSecurityControlState(movie), noErr);
    EXPECT_EQ(stateOf(movie), c.settled);
    // A settled state must survive another update.
    EXPECT_EQ(updateFlashSecurityControlState(movie), noErr);
    EXPECT_EQ(stateOf(movie), c.settled);
    EXPECT_EQ(heard, c.notifications);
  }
}

TEST(FlashDialog, DrawsAPictureAndTwoTexts) {
  const TestMovie library;
  FlashControlDialog state{};
  const InputScript user;
  Handle items = nullptr;
  // The list begins with the number of items less one, so 5 stands for six items. The s suffix
  // keeps the null bytes, at which a plain C string would end.
  std::string list = "\0\5"s;
  // An item takes 14 bytes: four for a handle, eight for its place, then its type and a data
  // length of 0. Item 4 covers the rows 200 to 250.
  for (int item = 1; item <= 6; ++item) {
    const BigRect place =
        Rect{static_cast<std::int16_t>(item * 50), 0, static_cast<std::int16_t>(item * 50 + 50), 300};
    list += "\0\0\0\0"s + std::string(reinterpret_cast<const char*>(&place), sizeof place) + "\0\0"s;
  }
  QRMemPtrToHand(list.data(), &items, static_cast<Size>(list.size()));
  const Rect window{50, 50, 450, 350};
  const DialogRef dialog =
      NewColorDialog(nullptr, &window, nullptr, true, 1, inFrontOfAll, false, &state, items);
  ASSERT_NE(dialog, nullptr);
  // Counts the dark pixels of an item. Its place is relative to the window, so the window's corner
  // is added to find the pixel on the screen.
  const auto inkOf = [&](std::int16_t item) {
    Rect place;
    GetDialogItem(dialog, item, nullptr, nullptr, &place);
    int ink = 0;
    for (std::int16_t row = place.top; row < place.bottom; ++row)
      for (std::int16_t column = 0; column < place.right; ++column) {
        RGBColor color;
        GetPixel(*(*GetMainDevice())->pixMap, static_cast<std::int16_t>(window.left + column),
                 static_cast<std::int16_t>(window.top + row), &color);
        ink += color.red < 0x8000;
      }
    return ink;
  };
  flashControlDialogSetupKMPict(dialog, 4);
  flashControlDialogSetupMessageText(dialog, 5, MRLiteral("Birds"));
  DrawDialog(dialog);
  EXPECT_GT(inkOf(4), 0);
  EXPECT_GT(inkOf(5), 0);
  // Item 6 was not named in any setup call, yet the setup of item 5 must fill it with the second
  // text.
  EXPECT_GT(inkOf(6), 0);
  EXPECT_NE(textOf(state.message).find("“Birds”"), std::string::npos);

  flashControlDialogCleanupKMPict(dialog, 4);
  flashControlDialogCleanupMessageText(dialog, 5);
  EXPECT_EQ(state.importer, nullptr);
  EXPECT_EQ(state.message, nullptr);
  // Drawing must also work when the picture and the message are gone.
  DrawDialog(dialog);
  DisposeDialog(dialog);
}

TEST(FlashDialog, ShortensLongNames) {
  const struct {
    std::string name, expected;
  } cases[] = {{std::string(31, 'x'), std::string(31, 'x')},
               {std::string(32, 'x'), std::string(28, 'x') + "..."}};
  for (const auto& c : cases) {
    const Owned<MRStringRef> name(MRStringCreateWithCString(nullptr, c.name.c_str(), encodingUTF8));
    Owned<MRStringRef> shortened;
    possiblyTruncateName(name, shortened.out());
    EXPECT_EQ(textOf(shortened), c.expected);
  }
}
