/*
 * Tests how texts in the one-byte Roman encoding are compared, sorted and put into capitals. One
 * table of pairs is run through several functions, whose answers must agree with one another. The
 * functions that take counted strings get them from a helper.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "host/text.h"

namespace {

// The first byte holds the length, so a text may have at most 255 bytes.
std::basic_string<unsigned char> counted(const std::string& text) {
  std::basic_string<unsigned char> result(1, static_cast<unsigned char>(text.size()));
  result.append(text.begin(), text.end());
  return result;
}

}  // namespace

TEST(Comparison, CaseAndMarksCountWhenAsked) {
  // The four numbers are the results with neither case nor marks, with case, with marks and with
  // both. "clip" equals "CLIP" until case counts, and then the small letters come later, giving 1.
  const struct {
    const char *a, *b;
    int neither, withCase, withMarks, both;
  } cases[] = {
      {"clip", "clip", 0, 0, 0, 0},    {"clip", "CLIP", 0, 1, 0, 1},
      {"caf\xE9", "CAFE", 0, 1, 1, 1}, {"\x85t\xE9", "\xE9t\xE9", 0, -1, 0, -1},
      {"\xC6on", "aeon", 1, 1, 1, 1},  {"ab", "Abc", -1, -1, -1, -1},
      {"z", "_", -1, -1, -1, -1},      {"", "a", -1, -1, -1, -1},
  };
  for (const auto& each : cases) {
    const auto a = counted(each.a), b = counted(each.b);
    EXPECT_EQ(RelString(a.data(), b.data(), false, false), each.neither) << each.a;
    EXPECT_EQ(RelString(a.data(), b.data(), true, false), each.withCase) << each.a;
    EXPECT_EQ(RelString(a.data(), b.data(), false, true), each.withMarks) << each.a;
    EXPECT_EQ(RelString(a.data(), b.data(), true, true), each.both) << each.a;
    // Swapping the texts must turn the sign round, and equal ones stay at 0.
    EXPECT_EQ(RelString(b.data(), a.data(), true, true), -each.both) << each.a;
    EXPECT_EQ(EqualString(a.data(), b.data(), true, false), each.withCase == 0) << each.a;
    // Despite their names, IdenticalString and IdenticalText overlook case but not marks, like the
    // third column. They return 0 for a match. IdenticalText takes bare bytes, so the lengths come
    // from the first bytes of the counted strings.
    EXPECT_EQ(IdenticalString(a.data(), b.data()), each.withMarks != 0) << each.a;
    EXPECT_EQ(IdenticalText(each.a, each.b, a[0], b[0]), each.withMarks != 0) << each.a;
  }
}

TEST(Comparison, SortsAListAsPeopleReadIt) {
  std::vector<std::string> names = {"Zoom", "blur", "\xC9",   "Arc",   "\xE1rc",
                                    "Blur", "arc",  "\xC6rc", "Arcade"};
  // std::sort keeps no order among equals, so "Arc" and "arc" have a sure place only because
  // CompareText tells them apart once their letters agree.
  std::sort(names.begin(), names.end(), [](const auto& a, const auto& b) {
    return CompareText(a.data(), b.data(), a.size(), b.size()) < 0;
  });
  EXPECT_EQ(names, (std::vector<std::string>{"Arc", "arc", "\xE1rc", "Arcade", "\xC6rc", "Blur", "blur",
                                             "Zoom", "\xC9"}));
}

// \xE9 becomes \x85 with its mark and a plain E without. \xE6 becomes the single \xC6 either way
// and \xDF stays, so the length does not change and the work can be done in place.
TEST(Comparison, CapitalsWithAndWithoutMarks) {
  auto kept = counted("\xE9t\xE9 \xFF\xDF\xE6 9"), dropped = kept;
  UpperString(kept.data(), true);
  UpperString(dropped.data(), false);
  EXPECT_EQ(kept, counted("\x85T\x85 \x9F\xDF\xC6 9"));
  EXPECT_EQ(dropped, counted("ETE Y\xDF\xC6 9"));
}
