// Parts of lines; and text in the machine's fonts, of which a test knows only how things relate.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/grevel/fonts/fonts.h"
#include "host/grevel/fonts/han.h"
#include "host/grevel/pictures.h"
#include "host/grevel/text_direction.h"
#include "tests/host/grevel/scene.h"
#include "tests/support/host_folder.h"

namespace {

std::int32_t countOf(std::u16string_view text) { return static_cast<std::int32_t>(text.size()); }
int widthOf(std::u16string_view text) { return UnicodeTextWidth(text.data(), countOf(text)); }
int placeOf(std::u16string_view text, int offset) {
  return UnicodeTextPlace(text.data(), countOf(text), offset);
}
int offsetAt(std::u16string_view text, int place) {
  return UnicodeTextOffset(text.data(), countOf(text), place);
}

void setSize(std::int16_t size) {
  CGrafPtr port;
  GetPort(&port);
  const TextSettings settings{0, plainFace, size, 1};
  SetPortText(port, &settings);
}

// Lets a test draw with the fonts of the machine, and skips it where there are none. TearDown also
// runs after a skip, so the tests that follow get the built-in letters again.
class MachineFonts : public testing::Test {
 protected:
  void SetUp() override {
    setenv("HALDEN_FONTS", "", 1);
    if (!haveFonts()) GTEST_SKIP();
    setSize(20);
  }
  void TearDown() override { setenv("HALDEN_FONTS", "built-in", 1); }

  const TestWorld world_{{0, 0, 120, 400}};
};

}  // namespace

TEST(PartsOfLines, EndWhereWordsDo) {
  const struct {
    std::u16string_view text, line;
    int room;  // as much as these letters take
  } cases[] = {
      {u"one two three", u"one two ", 8},  // the blank may hang over
      {u"one two three", u"one two ", 11},
      {u"one two", u"one two", 7},
      {u"extraordinary", u"extra", 5},  // no line has room for the word
      {u"一二三四五", u"一二三", 3},    // no blanks between words
      {u"一二三、四", u"一二", 3},      // no line begins with a comma
      {u"ae\u0301o", u"ae\u0301", 3},   // an accent stays with its letter
      {u"x", u"x", 0},                  // always something
      {u"", u"", 5},
  };
  for (const auto& each : cases) {
    // The room is measured from the text itself, so the cases hold for whatever widths the letters
    // have.
    const auto room = static_cast<std::int16_t>(widthOf(each.text.substr(0, each.room)));
    EXPECT_EQ(UnicodeLineEnd(each.text.data(), countOf(each.text), 0, room), countOf(each.line)) << each.room;
  }
}

TEST(PartsOfLines, TellWhereCaretsStand) {
  const std::u16string_view text = u"a caf\u0065\u0301!";
  // The accent is unit 6 and belongs to the e at 5, so no caret stands at 6 and that offset is
  // left out.
  for (const int offset : {0, 3, 5, 7, 8}) {
    EXPECT_EQ(placeOf(text, offset), widthOf(text.substr(0, offset)));
    EXPECT_EQ(offsetAt(text, placeOf(text, offset)), offset);
  }
  // Places before and behind the text give its first and last offset.
  EXPECT_EQ(offsetAt(text, -50), 0);
  EXPECT_EQ(offsetAt(text, 5000), countOf(text));
}

TEST_F(MachineFonts, DrawSmoothLettersAtEverySize) {
  constexpr std::u16string_view text = u"Smooth";
  const int width = widthOf(text);
  setSize(40);
  EXPECT_NEAR(widthOf(text), 2 * width, 1);
  MoveTo(0, 60);
  DrawUnicodeText(text.data(), countOf(text));
  const std::string pixels = world_.pixels();
  // Bytes in this range are neither black nor white, so the edges of letters must have been
  // smoothed.
  EXPECT_TRUE(std::ranges::any_of(pixels, [](char c) { return c > 0x20 && c < 0x60; }));
  // So large that only the middle of a letter is seen.
  setSize(20000);
  // Half the letter's width is taken off, so its middle stands at column 200. The baseline is far
  // below the 120 rows of the world, which the stem must then cover completely.
  MoveTo(static_cast<std::int16_t>(200 - widthOf(u"I") / 2), 5000);
  DrawUnicodeText(u"I", 1);
  EXPECT_EQ(world_.art({0, 0, 120, 400}).find(' '), std::string::npos);
}

TEST_F(MachineFonts, LetTextRunToTheLeft) {
  const std::u16string_view text = u"ab \u05D0\u05D1\u05D2 cd";
  // The Hebrew letters are units 3 to 5 and run to the left, so a later offset among them has a
  // smaller place.
  EXPECT_GT(placeOf(text, 3), placeOf(text, 5));
  EXPECT_EQ(offsetAt(text, placeOf(text, 5)), 5);
  // The end of the first word and the beginning of the second lie apart.
  const RgnHandle selected = NewRgn();
  const Rect line{10, 5, 30, 5};
  // Selects units 1 to 3: the b, the blank and the first Hebrew letter. That letter is the
  // rightmost of its word, so the unselected ones lie between the two parts. The three points
  // below are in the b, in the last Hebrew letter, and in the first one.
  GetUnicodeTextRegion(text.data(), countOf(text), 1, 4, &line, selected);
  EXPECT_TRUE(PtInRgn({20, static_cast<std::int16_t>(5 + placeOf(text, 2) - 1)}, selected));
  EXPECT_FALSE(PtInRgn({20, static_cast<std::int16_t>(5 + placeOf(text, 5) - 1)}, selected));
  EXPECT_TRUE(PtInRgn({20, static_cast<std::int16_t>(5 + placeOf(text, 4) + 1)}, selected));
  DisposeRgn(selected);
}

TEST_F(MachineFonts, KnowWhereParagraphsRun) {
  const auto runsToLeft = [](std::u16string_view text) {
    return UnicodeTextRunsToLeft(text.data(), countOf(text));
  };
  // The first letter with a direction decides. The dash and blank before it have none, and neither
  // have digits, so "12" stays with left to right.
  EXPECT_TRUE(runsToLeft(u"- \u05D0\u05D1 ab"));
  EXPECT_FALSE(runsToLeft(u"ab \u05D0\u05D1"));
  EXPECT_FALSE(runsToLeft(u"12"));
  // A later line of such a paragraph may begin with other letters.
  const std::u16string_view line = u"ab \u05D0\u05D1";
  EXPECT_LT(placeOf(line, 0), placeOf(line, 4));
  CGrafPtr port;
  GetPort(&port);
  // The same line is measured again with the direction set in the port. Now its beginning stands
  // on the right, although its first letters are Latin.
  constexpr TextSettings settings{0, runsToLeftFace, 20, 1};
  SetPortText(port, &settings);
  EXPECT_GT(placeOf(line, 0), placeOf(line, 4));
}

TEST(PartsOfLines, ShowWhichFormsOfHanTheyWant) {
  // Kana mark a text as Japanese. The same four Han characters without them leave the language
  // open, which is expected as null and compared here as an empty string.
  const struct {
    std::u16string_view text;
    std::string_view language;
  } cases[] = {{u"我们去看电影吧。", "zh-cn"},
               {u"這部電影很好看", "zh-tw"},
               {u"你好", "zh-cn"},
               {u"東京物語です", "ja"},
               {u"東京物語", ""},
               {u"Tokyo", ""}};
  for (const auto& each : cases) {
    const char* const found = hanLanguageOf(each.text);
    EXPECT_EQ(std::string_view(found ? found : ""), each.language);
  }
}

TEST_F(MachineFonts, StaySharpInScaledPictures) {
  // The frame is enlarged four times in both directions. Size 10 at {20, 0} must therefore give
  // exactly the pixels of size 40 at {80, 0}, which works only if the letters are drawn anew and
  // not enlarged as pixels.
  constexpr Rect frame{0, 0, 30, 100}, large{0, 0, 120, 400};
  constexpr std::u16string_view text = u"Ελλ";
  setSize(40);
  MoveTo(0, 80);
  DrawUnicodeText(text.data(), countOf(text));
  const std::string direct = world_.pixels();
  EraseRect(&large);
  setSize(10);
  const PicHandle picture = OpenPicture(&frame);
  MoveTo(0, 20);
  DrawUnicodeText(text.data(), countOf(text));
  ClosePicture();
  DrawPicture(picture, &large);
  KillPicture(picture);
  EXPECT_TRUE(world_.pixels() == direct);
}

// Packages of fonts are replaced while programs run, and some files are for other users only.
TEST(FontsThatAreGone, AreReplacedByOthers) {
  namespace fs = std::filesystem;
  const fs::path folder = scratchFolder() / "fonts", list = scratchFolder() / "fonts.conf";
  fs::create_directory(folder);
  std::error_code none;
  // With an error code, a machine that lacks this folder gives an empty loop and no exception.
  for (const auto& each : fs::recursive_directory_iterator("/usr/share/fonts", none)) {
    if (each.path().filename().string().starts_with("DejaVuSans")) fs::copy(each, folder, none);
  }
  // The stream is a temporary object and closes at the end of the statement, so the list is
  // complete before it is read.
  std::ofstream(list) << "<fontconfig><dir>" << folder.string() << "</dir><cachedir>" << folder.string()
                      << "</cachedir></fontconfig>";
  setenv("FONTCONFIG_FILE", list.c_str(), 1);
  setenv("HALDEN_FONTS", "", 1);
  // The fonts have to be asked for while their files still exist, and after both variables are
  // set. Only then does removing the folder leave a list of files that can't be opened any more.
  if (!haveFonts()) GTEST_SKIP() << "no such fonts";
  fs::remove_all(folder);

  const TestWorld world({0, 0, 60, 400});
  CGrafPtr port;
  GetPort(&port);
  std::string before = world.pixels();
  for (const std::uint8_t face : {plainFace, boldFace, italicFace}) {
    const TextSettings settings{0, face, 20, 1};
    SetPortText(port, &settings);
    EraseRect(&world.map()->bounds);
    MoveTo(5, 40);
    DrawUnicodeText(u"Film 映画", 7);
    std::string now = world.pixels();
    // Each face must differ from the picture before it, and the first one from an empty world. So
    // something has to be drawn each time, and bold and italic must not fall back to the same
    // letters.
    EXPECT_TRUE(now != before) << +face;
    before = std::move(now);
  }
}

TEST(LettersThreads, LookTheSameOnAllThreads) {
  setenv("HALDEN_FONTS", "", 1);
  // Every thread draws in a world of its own, in sizes from 9 to 39 and three scripts, so only
  // what lies behind the drawing calls is shared.
  const auto drawn = [] {
    const TestWorld world{{0, 0, 60, 400}};
    for (std::int16_t size = 9; size < 40; size += 3) {
      setSize(size);
      MoveTo(5, 40);
      DrawUnicodeText(u"Große Ελληνικά שלום", 19);
    }
    return world.pixels();
  };
  std::vector<std::future<std::string>> threads;
  // launch::async forces real threads; otherwise the work might wait until get and run one after
  // another. The test draws its own copy while the four are running.
  for (int i = 0; i < 4; ++i) threads.push_back(std::async(std::launch::async, drawn));
  const std::string own = drawn();
  for (auto& each : threads) EXPECT_TRUE(each.get() == own);
}
