/*
 * Checks how a movie's 'flsc' property settles once the movie is open, how a dialog draws a
 * picture and two texts, and how a long name is shortened. The state is read and set through the
 * movie's property calls. The dialog is played by dialogAnswers: setup puts drawing procedures
 * there, the test runs them by hand, and a registered importer records in two globals what reaches
 * it.
 */
#include "movie/flash_control.h"

#include "host/grevel/simulatedscreen.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/movie_properties.h"
#include "movie/flash_dialog.h"
#include "pending/dialogs.h"
#include "tests/movie/test_handler.h"

namespace {

std::uint32_t stateOf(Movie movie) {
  // 9 is what comes back if the call writes nothing.
  std::uint32_t state = 9;
  EXPECT_EQ(KMGetMovieProperty(movie, 'moov', 'flsc', sizeof state, &state, nullptr), noErr);
  return state;
}

std::string textOf(MRStringRef string) {
  char text[256] = "";
  MRStringGetCString(string, text, sizeof text, encodingUTF8);
  return text;
}

std::string pictureStart;
int picturesDrawn = 0;
OSErr setPicture(Word, Handle picture) {
  // The length is given because the third byte is zero, where a plain C string would end.
  pictureStart = std::string(*picture, 4);
  return noErr;
}
OSErr takeTwo(Word, Word, Word) { return noErr; }
OSErr takeOne(Word, Word) { return noErr; }
OSErr draw(Word) {
  ++picturesDrawn;
  return noErr;
}

}  // namespace

TEST(FlashControl, SettlesWhenTheMovieIsOpen) {
  // The second case makes one change more, the set before the update, and so expects three
  // notifications instead of two. The repeated update adds none in either case.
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
    EXPECT_EQ(updateFlashSecurityControlState(movie), noErr);
    EXPECT_EQ(stateOf(movie), c.settled);
    EXPECT_EQ(heard, c.notifications);
  }
}

TEST(FlashDialog, DrawsAPictureAndTwoTexts) {
  const ComponentOperation operations[] = {
      {GraphicsImportSetDataHandleSelector, receiveCall<setPicture>},
      {GraphicsImportSetGWorldSelector, receiveCall<takeTwo>},
      {GraphicsImportSetBoundsRectSelector, receiveCall<takeOne>},
      {GraphicsImportSetGraphicsModeSelector, receiveCall<takeTwo>},
      {GraphicsImportDrawSelector, receiveCall<draw>},
  };
  RegisterComponent({{'grip', 'TIFF', 'test', componentIsThreadSafe, 0}, 1, "TIFF", operations, {}});
  const TestMovie library;
  const Rect bounds{0, 0, 10, 10};
  FlashControlDialog state{};
  // Setup finds this record by the dialog's refCon and keeps the importer and the message in it
  // until cleanup.
  dialogAnswers.refCon = &state;
  dialogAnswers.port = NewScreenPort(&bounds);
  const auto dialog = reinterpret_cast<DialogPtr>(&dialogAnswers);
  flashControlDialogSetupKMPict(dialog, 4);
  flashControlDialogSetupMessageText(dialog, 5, MRLiteral("Birds"));
  ASSERT_EQ(dialogAnswers.drawProcs.size(), 3u);
  for (const auto& [item, procedure] : dialogAnswers.drawProcs) procedure(dialog, item);
  EXPECT_EQ(pictureStart, std::string("MM\0*", 4));
  EXPECT_EQ(picturesDrawn, 1);
  ASSERT_EQ(dialogAnswers.drawnTexts.size(), 2u);
  EXPECT_NE(textOf(dialogAnswers.drawnTexts[0]).find("“Birds”"), std::string::npos);
  // The recorded texts are the test's to release.
  for (MRStringRef text : dialogAnswers.drawnTexts) MRRelease(text);

  flashControlDialogCleanupKMPict(dialog, 4);
  flashControlDialogCleanupMessageText(dialog, 5);
  EXPECT_EQ(state.importer, nullptr);
  EXPECT_EQ(state.message, nullptr);
  // The procedures are still in place after the cleanup, so they have to bear a state without
  // importer and message: both counts stay as they were.
  for (const auto& [item, procedure] : dialogAnswers.drawProcs) procedure(dialog, item);
  EXPECT_EQ(picturesDrawn, 1);
  EXPECT_EQ(dialogAnswers.drawnTexts.size(), 2u);
  DisposePort(dialogAnswers.port);
}

TEST(FlashDialog, ShortensLongNames) {
  // 31 characters are the limit: 32 become 28 and three dots, which makes 31 again.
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
