#include "kinemo/calls/note_allocator.h"

#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/dialogs.h"
#include "host/events.h"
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
  user.at(0.5).type(keyReturn, 13);
  EXPECT_EQ(NACopyrightDialog(notes, nullptr, text("\4Trip"), text("\2us"), nullptr, text("\5About"), filter,
                              &calls),
            noErr);
  EXPECT_GT(calls, 0);
  EXPECT_EQ(FrontWindow(), nullptr);
  CloseComponent(notes);
  ExitMovies();
}
