// Text in bytes and in Unicode.
#include "host/grevel/text.h"

#include <gtest/gtest.h>

#include <string_view>

#include "host/grevel/pictures.h"
#include "tests/host/grevel/scene.h"

namespace {

// What the text looks like, and how far it moves the pen.
template <typename Draw>
std::string look(const TextSettings& settings, Draw draw) {
  const TestWorld world;
  SetPortText(world, &settings);
  MoveTo(5, 40);
  draw();
  PenState pen;
  GetPenState(&pen);
  // Pen position and pixels go into one string, so a single comparison covers both the shapes and
  // the width of the text.
  return std::to_string(pen.location.h) + world.pixels();
}
std::string look(std::u16string_view text, const TextSettings& settings = {0, plainFace, 12, 1}) {
  return look(settings, [&] { DrawUnicodeText(text.data(), static_cast<std::int32_t>(text.size())); });
}

}  // namespace

TEST(Text, LooksTheSameInUnicode) {
  // The bytes are Windows-1252: 0x93 and 0x94 are the quotation marks, 0xDF is ß and 0x80 is €.
  // The literal is split because the e would otherwise be read as another hex digit of \xDF.
  const std::string bytes =
      "\x93Stra\xDF"
      "e\x94, \x80 5";
  const std::u16string_view units = u"“Straße”, € 5";
  for (const TextSettings& settings :
       {TextSettings{0, plainFace, 12, 1}, {0, boldFace | underlineFace, 9, 0}, {0, italicFace, 30, 1}}) {
    const std::string classic =
        look(settings, [&] { DrawText(bytes.data(), 0, static_cast<std::int16_t>(bytes.size())); });
    // Compared inside EXPECT_TRUE so that a failure names the size instead of printing the pixels
    // of a whole world.
    EXPECT_TRUE(look(units, settings) == classic) << settings.size;
  }
}

TEST(Text, HasTheLettersOfEuropeanLanguages) {
  const std::string box = look(u"東");
  for (const char16_t letter : std::u16string_view(
           u"АБВГДЕЁЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдеёжзийклмнопрстуфхцчшщъыьэюяЄІЇҐЎЂЃЉЊЌЋЏєіїґўђѓљњќћџ"
           u"ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩΆΈΉΊΌΎΏαβγδεζηθικλμνξοπρσςτυφχψωάέήίόύώϊϋΐΰ"
           u"ĄĆĘŁŃŚŹŻąćęłńśźżČĎĚŇŘŤŮčďěňřťůŐŰőűĂȘȚășțĞİŞğışĀĒĢĪĶĻŅŪāēģīķļņūĖĮŲėįųĐđ")) {
    // Going unit by unit works because the letters listed here take a single UTF-16 unit. A letter
    // passes if it looks neither like 東 nor like a blank.
    const std::string drawn = look({&letter, 1});
    EXPECT_TRUE(drawn != box && drawn != look(u" ")) << std::hex << int{letter};
  }
  EXPECT_TRUE(look(u"e\u0301") == look(u"e")) << "a mark has no place of its own";
}

TEST(Text, IsInPicturesInUnicodeToo) {
  constexpr Rect frame{0, 0, 120, 160};
  const std::u16string_view text = u"Привет";
  const std::string expected = look(text);
  const std::string played = look({0, plainFace, 12, 1}, [&] {
    const PicHandle picture = OpenPicture(&frame);
    DrawUnicodeText(text.data(), static_cast<std::int32_t>(text.size()));
    ClosePicture();
    // Recording has moved the pen as drawing would. The state is put back after the picture has
    // been played, so that look reports the pen position of the text and not what playing left.
    PenState pen;
    GetPenState(&pen);
    DrawPicture(picture, &frame);
    KillPicture(picture);
    SetPenState(&pen);
  });
  EXPECT_TRUE(played == expected);
}
