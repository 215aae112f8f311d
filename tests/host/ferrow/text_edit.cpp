/*
 * Lays out text in an offscreen world and checks it by asking which character lies at a point, and
 * by reading pixels. One test scrolls thousands of lines to the last, the other mixes directions
 * of writing and moves the caret with arrow keys. Offsets count characters from 0, with each
 * return as one.
 */
#include "host/text_edit.h"

#include <gtest/gtest.h>

#include <string>

#include "host/grevel.h"
#include "host/grevel/worlds.h"

// A license can be longer than its window can count pixels.
TEST(TextEdit, LongTextsAreWholeAndCanBeScrolledToTheirEnd) {
  constexpr Rect bounds{0, 0, 40, 200};
  GWorldPtr port = nullptr;
  ASSERT_EQ(NewGWorld(&port, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(port, nullptr);
  const TEHandle edit = TENew(&bounds, &bounds);
  ASSERT_TRUE(edit);
  constexpr int lines = 6000;
  std::string text;
  // The 5999 lines of 21 characters and the seven letters after them make 125986, more than 16
  // bits can count.
  for (int i = 1; i < lines; ++i) text += "Nothing is warranted\r";
  text += "The end";
  TESetText(text.data(), static_cast<Size>(text.size()), edit);
  EXPECT_EQ((*edit)->length, static_cast<std::int32_t>(text.size()));
  EXPECT_EQ((*edit)->lineCount, lines);
  const std::int32_t height = (*edit)->lineHeight;
  // With lines of 6 pixels this is already 35994, beyond what a 16-bit coordinate holds.
  TEScroll(0, -(lines - 1) * height, edit);
  EXPECT_EQ(TEGetOffset({2, 0}, edit), static_cast<std::int32_t>(text.size() - 7));
  const auto isInk = [&](int line) {
    for (int v = line * height; v < (line + 1) * height; ++v) {
      for (int h = 0; h < bounds.right; ++h) {
        RGBColor color;
        GetPixel(*GetPortPixMap(port), static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
        if (color.red == 0) return true;
      }
    }
    return false;
  };
  EXPECT_TRUE(isInk(0));
  EXPECT_FALSE(isInk(1)) << "behind the last line";
  TEDispose(edit);
  DisposeGWorld(port);
}

#ifndef __powerpc__  // which has no fonts, and one direction
TEST(TextEdit, ParagraphsThatRunToTheLeftBeginAtTheRight) {
  setenv("HALDEN_FONTS", "", 1);
  constexpr Rect bounds{0, 0, 40, 300};
  // The Hebrew letters have offsets 0 to 2, the return 3, and the second paragraph starts at 4.
  constexpr char16_t text[] = u"\u05D0\u05D1\u05D2\rabc \u05D0\u05D1";
  GWorldPtr port = nullptr;
  ASSERT_EQ(NewGWorld(&port, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(port, nullptr);
  const TEHandle edit = TENew(&bounds, &bounds);
  ASSERT_TRUE(edit);
  TESetUnicodeText(text, 10, edit);
  const auto offsetAt = [&](std::int16_t line, std::int16_t h) {
    return TEGetOffset({static_cast<std::int16_t>(line * (*edit)->lineHeight + 2), h}, edit);
  };
  EXPECT_EQ(offsetAt(0, 299), 0);
  // The middle lies left of the three letters, which is behind their end.
  EXPECT_EQ(offsetAt(0, 150), 3);
  EXPECT_EQ(offsetAt(1, 0), 4);
  TESetAlignment(flushLeft, edit);
  EXPECT_EQ(offsetAt(0, 150), 0);
  // Arrows move as they point.
  constexpr char arrowLeft = 28;
  // Left goes forward in Hebrew, from 1 to 2, but back in Latin, from 6 to 5.
  for (const auto& [from, to] : {std::pair(1, 2), std::pair(6, 5)}) {
    TESetSelect(from, from, edit);
    TEKey(arrowLeft, edit);
    EXPECT_EQ((*edit)->selectionStart, to);
  }
  // A field of one line goes on beyond its edge.
  TESetAlignment(flushDefault, edit);
  (*edit)->destination.right = 0;
  EXPECT_EQ(offsetAt(0, 299), 0);
  EXPECT_EQ(offsetAt(0, 150), 3);
  TEDispose(edit);
  DisposeGWorld(port);
  setenv("HALDEN_FONTS", "built-in", 1);
}
#endif
