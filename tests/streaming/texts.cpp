/*
 * Checks how the streaming library turns bytes into Base64, script text into UTF-8, and error
 * numbers and regions into texts, and the way back where there is one. take copies what a returned
 * handle holds and disposes of it, so a result can be read only once.
 */
#include <gtest/gtest.h>

#include <string>

#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/library.h"
#include "kinemo/streaming.h"

namespace {

std::string take(Handle handle) {
  // Disposed of only after the string has been built; its explicit size keeps zero bytes.
  const OwnedHandle owned(handle);
  return {*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))};
}

}  // namespace

TEST(Base64, ThereAndBack) {
  const struct {
    std::string bytes, text;
  } cases[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFF\xFE\xFD\xFC", "//79/A=="}};
  for (const auto& one : cases) {
    Handle text = nullptr, bytes = nullptr;
    EXPECT_EQ(KMSBase64Encode(one.bytes.data(), static_cast<std::uint32_t>(one.bytes.size()), &text), noErr);
    EXPECT_EQ(take(text), one.text);
    // Decoding must skip the space and the line break. An empty text has no position 2, and substr
    // would throw there.
    const std::string broken =
        " " + one.text.substr(0, 2) + "\r\n" + one.text.substr(one.text.empty() ? 0 : 2);
    EXPECT_EQ(KMSBase64Decode(broken.data(), static_cast<std::uint32_t>(broken.size()), &bytes), noErr);
    EXPECT_EQ(take(bytes), one.bytes);
  }
  char buffer[8];
  // size goes in as the room and comes back as the bytes written; length goes from the 12
  // characters given to those used.
  std::uint32_t size = 3, length = 12;
  EXPECT_EQ(KMSBase64EncodeToBuffer("foo", 3, buffer, &size), paramErr);
  size = 4;
  EXPECT_EQ(KMSBase64DecodeToBuffer("Zm9vZm9vZm9v", &length, buffer, &size), noErr);
  EXPECT_EQ(size, 3u);
  EXPECT_EQ(length, 4u);  // the second group does not fit
}

TEST(ScriptText, AsUTF8AndBack) {
  Handle utf8 = nullptr, text = nullptr;
  EXPECT_EQ(KMSConvertBufferToUTF8("a\xE9", 2, &utf8), noErr);
  const std::string converted = take(utf8);
  EXPECT_EQ(converted, "a\xC3\xA9");
  EXPECT_EQ(KMSConvertUTF8ToBuffer(converted.data(), 3, &text), noErr);
  EXPECT_EQ(take(text), "a\xE9");
  EXPECT_EQ(KMSConvertUTF8ToBuffer("\uFF21\uFF5E\uFF71", 9, &text), noErr);
  EXPECT_EQ(take(text), "A~") << "wide letters, and one that the script lacks";
  const OwnedHandle pair(QRMemNewHandle(0));
  std::uint32_t pending = 0;
  // The first unit is half a pair and waits in pending. The second completes U+1F600 with four
  // bytes and the third adds three, seven in all.
  for (std::uint32_t unit : {0xD83Du, 0xDE00u, 0x20ACu}) {
    EXPECT_EQ(KMSProcessRawDataIntoUTF8(unit, pair, &pending), noErr);
  }
  EXPECT_EQ(std::string(*Handle{pair}, 7), "\xF0\x9F\x98\x80\xE2\x82\xAC");
}

TEST(StreamingTexts, OfErrorsAndLanguages) {
  EnterMovies();
  char text[20] = "";
  // One of the 20 places is for the closing zero, which leaves 19 characters.
  EXPECT_TRUE(KMSGetErrorString(-108, sizeof text, text));
  EXPECT_STREQ(text, "There is not enough");
  EXPECT_FALSE(KMSGetErrorString(12345, sizeof text, text));
  const struct {
    const char* tag;
    std::int32_t region;
  } cases[] = {{"DE-de", 3}, {"de-AT", 3}, {"en-gb", 2}, {"xx", 0}, {"deu", 0}};
  // Case is ignored, and de counts with another country too, but the three letters deu do not.
  for (const auto& one : cases) {
    std::int32_t region = -1;
    EXPECT_EQ(KMSLanguageTagStringToRegionTag(one.tag, &region), noErr);
    EXPECT_EQ(region, one.region) << one.tag;
  }
  Handle tag = nullptr;
  EXPECT_EQ(KMSRegionTagToLanguageTagString(14, &tag), noErr);
  EXPECT_EQ(take(tag), std::string("ja-jp\0", 6));
  EXPECT_EQ(KMSRegionTagToLanguageTagString(999, &tag), unknownStreamData);
  EXPECT_NE(KMSGetLocalUniqueID(), KMSGetLocalUniqueID());
  ExitMovies();
}
