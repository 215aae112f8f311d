#include "kinemo/calls/note_allocator.h"

#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/pascal_text.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "kinemo/kinemo.h"

TEST(NoteAllocator, ShowsItsDialogUntilTheUserHasReadIt) {
  EnterMovies();
  const StoppedClock clock;
  InputScript user;
  ComponentInstance notes = nullptr;
  ASSERT_EQ(OpenADefaultComponent('nota', 'nota', &notes), noErr);
  const auto text = [](const char* pascal) { return reinterpret_cast<ConstStr255Param>(pascal); };
  // The client's value is that of the window, for its filter.
  static int calls;
  const ModalFilter filter = [](DialogRef dialog, EventRecord* event, std::int16_t* item) {
    ++calls;
    EXPECT_EQ(GetWRefCon(GetDialogWindow(dialog)).to<int*>(), &calls);
    return StdFilterProc(dialog, event, item);
  };
  // Without this key nothing here would end the dialog.
  user.at(0.5).type(keyReturn, 13);
  EXPECT_EQ(NACopyrightDialog(notes, nullptr, text("\4Trip"), text("\2us"), nullptr, text("\5About"), filter,
                              &calls),
            noErr);
  EXPECT_GT(calls, 0);
  EXPECT_EQ(FrontWindow(), nullptr);
  CloseComponent(notes);
  ExitMovies();
}

// A long name has room for all its lines, above the copyright.
TEST(NoteAllocator, ShowsWholeTexts) {
  EnterMovies();
  const StoppedClock clock;
  InputScript user;
  ComponentInstance notes = nullptr;
  ASSERT_EQ(OpenADefaultComponent('nota', 'nota', &notes), noErr);
  static std::vector<Rect> places;
  const ModalFilter look = [](DialogRef dialog, EventRecord*, std::int16_t* item) {
    places.clear();
    // The items 3 to 5 hold the texts, from top to bottom.
    for (std::int16_t i = 3; i <= 5; ++i) GetDialogItem(dialog, i, nullptr, nullptr, &places.emplace_back());
    // Ends the dialog at the first event, as if item 1 were hit.
    return *item = 1, true;
  };
  Str255 words;
  copyText(std::string(200, 'w') + " end", words);
  // Byte 0 is the length, so characters count from 1. Spaces at 10, 20 and on to 100 leave short
  // words, then 100 letters without a break.
  for (int i = 100; i > 0; i -= 10) words[i] = ' ';
  EXPECT_EQ(NACopyrightDialog(notes, nullptr, words, words, words, words, look, nullptr), noErr);
  ASSERT_EQ(places.size(), 3u);
  for (const Rect& each : places) EXPECT_GT(each.bottom - each.top, 40);
  EXPECT_GE(places[1].top, places[0].bottom);
  EXPECT_GE(places[2].top, places[1].bottom);
  CloseComponent(notes);
  ExitMovies();
}
