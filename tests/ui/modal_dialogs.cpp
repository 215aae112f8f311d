/*
 * Runs a movable modal dialog whose event procedure closes it while it is being called, at the
 * first or the fifth call, and checks that the modal loop then ends and that no further call
 * comes. Served carries the dialog and both counts to serve through the data pointer.
 */
#include <gtest/gtest.h>

#include "host/controls.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "kinemo/kinemo.h"

namespace {

struct Served {
  DialogRef dialog = nullptr;
  int calls = 0, callsToLive = 0;
};

void serve(DialogRef, EventRecord*, std::uint32_t*, Word data) {
  Served& served = *data.to<Served*>();
  if (++served.calls == served.callsToLive) KMCloseDialog(served.dialog);
}

}  // namespace

TEST(ModalDialogs, EndWhenTheirProcedureDisposesOfThem) {
  const StoppedClock clock;
  const InputScript user;
  for (const int callsToLive : {1, 5}) {
    const Big<std::int16_t> noItems = -1;
    Handle items = nullptr;
    ASSERT_EQ(QRMemPtrToHand(&noItems, &items, sizeof noItems), noErr);
    constexpr Rect place{100, 100, 200, 300};
    Served served{nullptr, 0, callsToLive};
    served.dialog = NewFeaturesDialog(nullptr, &place, nullptr, false, movableModalDefinition, inFrontOfAll,
                                      false, {}, items, 0);
    const WindowRef window = GetDialogWindow(served.dialog);
    ASSERT_EQ(KMInstallDialogEventHandlers(served.dialog, serve, &served, nullptr), noErr);
    ShowWindow(window);
    // With callsToLive at 1 the dialog may be gone before the loop starts, so its window is
    // checked first.
    if (IsValidWindow(window)) RunAppModalLoopForWindow(window);
    RunEventLoop(1);
    EXPECT_EQ(served.calls, callsToLive);
    EXPECT_FALSE(IsValidWindow(window));
  }
}
