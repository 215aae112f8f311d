/*
 * Tests text in its several shapes: strings by region in atom containers, line ends, conversion
 * between encodings, and links written as text. Most tests run a table of inputs with their
 * expected results. Conversions work in place on a handle or a buffer, so the tests also look at
 * what is left after a failure or when room is short. Parsed links come back as a container of
 * atoms, which describe turns into one line for comparison.
 */
#include "foundation/text.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "foundation/atoms.h"
#include "host/pascal_text.h"
#include "tests/foundation/strings.h"

namespace {

void put(KMAtomContainer container, KMAtomType type, std::string_view data) {
  ASSERT_EQ(
      KMInsertChild(container, 0, type, 1, 0, static_cast<std::int32_t>(data.size()), data.data(), nullptr),
      noErr);
}

// The atoms of a result as text: `url =u targ=f auto0 smap0`.
std::string describe(KMAtomContainer container) {
  std::string all;
  // Atom 0 stands for the place before the first one, and getting 0 back ends the walk.
  for (KMAtom atom = 0; KMNextChildAnyType(container, 0, atom, &atom) == noErr && atom;) {
    KMAtomType type = 0;
    KMGetAtomTypeAndID(container, atom, &type, nullptr);
    std::int32_t size = 0;
    void* data = nullptr;
    KMGetAtomDataPtr(container, atom, &size, &data);
    // Stored with the high byte first, the four characters of the type lie in reading order on any
    // processor.
    const Big<OSType> name = type;
    all += (all.empty() ? "" : " ") + std::string(reinterpret_cast<const char*>(&name), 4);
    const auto* bytes = static_cast<const char*>(data);
    // An atom of one byte is a flag and shown as a number. Other data is read up to its closing
    // zero, so even a text of one letter has two bytes and is not taken for a flag.
    all += size == 1 ? std::to_string(*bytes) : "=" + std::string(bytes);
  }
  return all;
}

}  // namespace

TEST(RegionStrings, FallBackToOtherRegions) {
  OwnedContainer container;
  ASSERT_EQ(KMNewAtomContainer(container.out()), noErr);
  std::int16_t found = 99;
  Str255 text = "\1x";
  // With no string at all the call answers -1 and leaves the text alone.
  EXPECT_EQ(ITextGetString(container, 0, 7, &found, text), -1);
  EXPECT_EQ(stringOf(text), "x");

  const struct {
    std::int16_t region;
    const char* text;
  } strings[] = {{-1, "\4last"}, {5, "\4five"}, {6, "\3six"}, {5, "\5fifth"}};
  for (const auto& s : strings)
    EXPECT_EQ(ITextAddString(container, 0, s.region, reinterpret_cast<ConstStr255Param>(s.text)), noErr);
  const auto get = [&](std::int16_t region) {
    EXPECT_EQ(ITextGetString(container, 0, region, &found, text), noErr);
    return stringOf(text) + std::to_string(found);
  };
  EXPECT_EQ(get(5), "fifth5");
  EXPECT_EQ(get(6), "six6");
  // Region 7 has no string and neither has region 0, so the one for -1 is used. Once region 0 has
  // a string, further down, that one is preferred.
  EXPECT_EQ(get(7), "last-1");
  const std::string title(300, 't');
  // The atom's ID is the region plus 1, so 10 belongs to region 9. Of its 300 characters a Str255
  // can hold 255.
  ASSERT_EQ(KMInsertChild(container, 0, 'text', 10, 0, 300, title.data(), nullptr), noErr);
  EXPECT_EQ(get(9), title.substr(0, 255) + "9");
  EXPECT_NE(KMFindChildByID(container, 0, 'text', 6, nullptr), 0);  // region 5
  EXPECT_EQ(ITextAddString(container, 0, 0, reinterpret_cast<ConstStr255Param>("\4zero")), noErr);
  EXPECT_EQ(get(7), "zero0");
  EXPECT_EQ(ITextRemoveString(container, 0, 5, 0), noErr);
  EXPECT_EQ(get(5), "zero0");
}

TEST(LineEnds, BecomeTheHosts) {
  const struct {
    std::string text, halden, unixText;
  } cases[] = {
      {"a\r\nb\nc", "a\rb\rc", "a\nb\nc"}, {"\n\r", "\r", "\n"}, {"\rx\n", "\rx\r", "\nx\n"},
      {"\r\r\n\n", "\r\r\r", "\n\n\n"},    {"", "", ""},
  };
  for (const auto& c : cases) {
    OwnedHandle text = handleOf(c.text);
    EXPECT_EQ(KMConvertLineFeeds(text), noErr);
    EXPECT_EQ(bytesOf(text), c.halden);
    text = handleOf(c.text);
    EXPECT_EQ(ConvertLFandCRtoUnix(text), noErr);
    EXPECT_EQ(bytesOf(text), c.unixText);
  }
  EXPECT_EQ(KMConvertLineFeeds(nullptr), paramErr);
}

// An ellipsis is 0x85 in Windows Latin 1, 0xC9 in Halden Roman, and three points in ASCII.
TEST(TextTables, TranslateByteByByte) {
  OwnedHandle text = handleOf("\x85 b");
  EXPECT_EQ(KMReEncodeTextHandleToNative(text, encodingWindowsLatin1), noErr);
  EXPECT_EQ(bytesOf(text), "\xC9 b");
  EXPECT_EQ(KMReEncodeTextHandleFromNative(text, encodingWindowsLatin1), noErr);
  EXPECT_EQ(bytesOf(text), "\x85 b");
  // An unknown pair of encodings is no error; the text just stays as it is.
  EXPECT_EQ(KMReEncodeTextHandle(text, 0x123, 0x456), noErr);  // no such table
  EXPECT_EQ(bytesOf(text), "\x85 b");
  EXPECT_EQ(KMReEncodeTextHandle(nullptr, 0, 0), paramErr);
}

TEST(TextTables, LetTextGrowAsFarAsThereIsRoom) {
  const std::string text =
      "a\xC9"
      "b\xC9"
      "c";
  const std::string whole = "a...b...c";
  // Without a destination the call only counts: three letters and two ellipses of three points
  // make 9.
  EXPECT_EQ(KMReEncodeTextBuff(text.data(), nullptr, 5, 0, encodingRoman, encodingASCII), 9);
  for (Size room : {5, 7, 9}) {
    std::string inPlace = text + std::string(5, '#');
    EXPECT_EQ(KMReEncodeTextBuff(inPlace.data(), inPlace.data(), 5, room, encodingRoman, encodingASCII), 9);
    // An ellipsis gets its further points only if the rest still fits. With room for 7 the two
    // spare bytes go to the first ellipsis; with room for 5 each shrinks to one point. The # signs
    // show that nothing is written past the room, and the answer is 9 each time.
    EXPECT_EQ(inPlace, (room == 9 ? whole + "#" : room == 7 ? "a...b.c###" : "a.b.c#####"));
  }
  std::string much(100000, '\xC9');
  OwnedHandle handle = handleOf(much);
  HLock(handle);
  EXPECT_EQ(KMReEncodeTextHandleFromNative(handle, encodingASCII), noErr);
  EXPECT_EQ(bytesOf(handle), std::string(300000, '.'));
  // The text has to grow to three times its size although the handle is locked, and the lock must
  // be in place again afterwards.
  EXPECT_EQ(HGetState(handle), lockedHandleState);
}

TEST(TextTables, TheHostsConverterChangesAllOrNothing) {
  OwnedHandle text = handleOf("\xE2\x80\xA6");
  EXPECT_EQ(KMReEncodeTextHandleToNativeUsingMR(text, encodingUTF8), noErr);
  EXPECT_EQ(bytesOf(text), "\xC9");
  EXPECT_EQ(KMReEncodeTextHandleUsingMR(text, encodingRoman, encodingUTF16), noErr);
  EXPECT_EQ(bytesOf(text), std::string("\x20\x26", 2));
  // The second character is Japanese and has no place in Halden Roman, so the whole text is
  // refused and stays unchanged, including the "a" that could be converted.
  const std::string japanese = "a\xE3\x81\x82";
  text = handleOf(japanese);
  EXPECT_EQ(KMReEncodeTextHandleToNativeUsingMR(text, encodingUTF8), paramErr);
  EXPECT_EQ(bytesOf(text), japanese);
  EXPECT_EQ(KMReEncodeTextHandleToNativeUsingMR(handleOf("\xFF"), encodingUTF8), paramErr);
}

TEST(Links, AreTakenApart) {
  const struct {
    const char *text, *result;
  } cases[] = {
      {"<clip2>T<main>", "url =clip2 targ=main auto0 smap0"},
      {"A <u> E<x>", "url =u mbed=x auto1 smap0"},
      {"<#intro>", "chap=intro auto0 smap0"},
      {"<u>T<a>T<b>E<#c>", "url =u targ=a chap=c auto0 smap0"},
      {"<u>M<>", "url =u?16,-20 auto0 smap1"},
      {"http://h/a", "url =http://h/a auto0 smap0"},
      {"Atlas", "url =Atlas auto0 smap0"},
      {"<a'>'b>", "url =a'>'b auto0 smap0"},
      {"<'a'>T<#b>", "url ='a' targ=#b auto0 smap0"},
      {"<Ann's film>T<main>", "url =Ann's film targ=main auto0 smap0"},
      {"<a'>'b's>T<main>", "url =a'>'b's targ=main auto0 smap0"},
      {"<open", "url =<open auto0 smap0"},
  };
  OwnedContainer parameters;
  ASSERT_EQ(KMNewAtomContainer(parameters.out()), noErr);
  // The place of the click: two signed numbers of 16 bits, high byte first, -20 down and 16
  // across. The address of a map gets them the other way round, as ?16,-20.
  put(parameters, 'clik', {"\xFF\xEC\x00\x10", 4});
  for (const auto& c : cases) {
    OwnedContainer result;
    EXPECT_EQ(KMParseTextHREF(c.text, static_cast<std::int32_t>(strlen(c.text)), parameters, result.out()),
              noErr);
    EXPECT_EQ(describe(result), c.result) << c.text;
  }
}

TEST(Links, WithADelimiterAndWrittenAnew) {
  OwnedContainer parameters, result;
  ASSERT_EQ(KMNewAtomContainer(parameters.out()), noErr);
  // The 16 bytes include a zero after the 11 of the link; what follows it is not parsed. This text
  // is used when the call itself brings none.
  put(parameters, 'text', {"<u>:<f>T<g>\0rest", 16});
  put(parameters, 'altd', "\1");
  put(parameters, 'rhrf', "\1");
  EXPECT_EQ(KMParseTextHREF(nullptr, 0, parameters, result.out()), noErr);
  // The part after the delimiter serves as the target, so the later T<g> changes nothing, and the
  // link written anew has only what was used.
  EXPECT_EQ(describe(result), "url =u targ=f href=<u>T<f> auto0 smap0");
  put(parameters, 'delm', ";");
  EXPECT_EQ(KMParseTextHREF("<u>;<f>", 7, parameters, result.out()), noErr);
  EXPECT_EQ(describe(result), "url =u targ=f href=<u>T<f> auto0 smap0");

  // Nothing to parse leaves the result alone.
  result.reset();
  KMAtomContainer none = nullptr;
  EXPECT_EQ(KMParseTextHREF("", 0, parameters, &none), noErr);
  EXPECT_EQ(none, nullptr);
  // A length without a text is an error, unlike no text of length 0.
  EXPECT_EQ(KMParseTextHREF(nullptr, 3, nullptr, &none), paramErr);

  char* link = nullptr;
  Size length = 0;
  EXPECT_EQ(FormatHREF("u", 1, true, "f", 1, nullptr, 0, &link, &length), noErr);
  EXPECT_STREQ(link, "A<u>T<f>");
  // The length leaves out the closing zero, and the caller frees the link.
  EXPECT_EQ(length, 8);
  std::free(link);
}
