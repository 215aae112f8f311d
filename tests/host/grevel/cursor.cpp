/*
 * Checks that hiding the cursor is counted, and that shields and protected rectangles are kept in
 * the state until they are taken back.
 */
#include <gtest/gtest.h>

#include "host/grevel.h"

TEST(Cursor, HidingNestsAndShieldsAreGlobal) {
  InitCursor();
  constexpr Rect rect{1, 2, 3, 4};
  HideCursor();
  // In a window whose (0, 0) is at 200, 100 on the screen.
  ShieldCursor(&rect, {-100, -200});
  EXPECT_EQ(GetCursorState().hidden, 2);
  // The offset is subtracted: top 1 - -100 = 101, left 2 - -200 = 202.
  EXPECT_EQ(GetCursorState().shielded, (std::vector<Rect>{{101, 202, 103, 204}}));
  ShowCursor();
  EXPECT_TRUE(GetCursorState().shielded.empty());
  ShowCursor();
  ShowCursor();  // one too many
  EXPECT_EQ(GetCursorState().hidden, 0);

  const std::uint32_t one = ProtectCursor(&rect), two = ProtectCursor(&rect);
  EXPECT_NE(one, 0u);
  EXPECT_NE(one, two);
  UnprotectCursor(one);
  EXPECT_EQ(GetCursorState().keptOutOf, std::vector<Rect>{rect});
  UnprotectCursor(two);
}
