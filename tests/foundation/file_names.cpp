#include "foundation/file_names.h"

#include <gtest/gtest.h>

#include "foundation/text/string_handles.h"
#include "tests/foundation/strings.h"

TEST(FileNames, HaveTheirExtensionAsACode) {
  constexpr struct {
    const char* name;
    OSType fileType, extension;
  } cases[] = {
      {"clip.MoV", 0, 'MOV '},
      {"clip.MoV", 'MooV', 0},
      {"clip.MoV", 'TEXT', 'MOV '},
      {"clip.MoV", '????', 'MOV '},
      {"a.tar.gz", 0, 'GZ  '},
      {"readme", 0, 0},
      {"a.mpeg4", 0, 0},
      {"a.", 0, '    '},
      {"a.\xC3\xA9", 0, '?   '},
  };
  for (const auto& c : cases) {
    OSType extension = 'none';
    EXPECT_EQ(KMGetFileNameExtensionMRString(string(c.name), c.fileType, &extension), noErr);
    EXPECT_EQ(extension, c.extension) << c.name;
  }
  EXPECT_EQ(KMParseFileNameExtensionMRString(string("a.b.c")), (MRRange{3, 2}));
  EXPECT_EQ(KMParseFileNameExtensionMRString(string("abc")), (MRRange{3, 0}));
}

TEST(FileNames, GetAnotherExtension) {
  constexpr struct {
    const char* name;
    MRIndex location, length;
    OSType extension;
    MRIndex limit;
    const char* result;
    MRRange place;
    bool changed;
  } cases[] = {
      {"clip.mov", 4, 4, 'MP4 ', 255, "clip.MP4", {4, 4}, true},
      {"clip", -1, 9, 'mov ', 255, "clip.mov", {4, 4}, true},
      {"clip.mov", 4, 4, 0, 255, "clip", {4, 0}, true},
      {"clip", -1, 0, 'mov ', 6, "clip", {4, 0}, false},
  };
  for (const auto& c : cases) {
    const Owned<MRMutableStringRef> name(MRStringCreateMutableCopy(nullptr, string(c.name)));
    bool changed = !c.changed;
    EXPECT_EQ(KMUpdateFileNameExtensionMRString(name, c.location, c.length, c.extension, c.limit, &changed),
              c.place);
    EXPECT_EQ(textOf(name), c.result);
    EXPECT_EQ(changed, c.changed);
  }
}

TEST(StringHandles, HoldTextWithAndWithoutAClosingZero) {
  const auto text = string("a\xC3\xA9\xE2\x82\xAC");  // a, e with an accent, the euro sign
  OwnedHandle handle;
  ASSERT_TRUE(KMMRStringGetCStringHandle(text, encodingUTF8, handle.out()));
  EXPECT_EQ(bytesOf(handle), std::string("a\xC3\xA9\xE2\x82\xAC\0", 7));
  EXPECT_EQ(textOf(Owned<MRStringRef>(KMMRStringCreateWithCStringHandle(nullptr, handle, encodingUTF8))),
            textOf(text));
  ASSERT_TRUE(KMMRStringGetTextHandleWithRange(text, 1, 1, encodingUTF8, handle.out()));
  EXPECT_EQ(bytesOf(handle), "\xC3\xA9");
  EXPECT_FALSE(KMMRStringGetTextHandle(text, encodingASCII, handle.out()));
  ASSERT_TRUE(KMMRStringGetTextHandleLossy(text, encodingASCII, handle.out()));
  EXPECT_EQ(bytesOf(handle), "a??");
  ASSERT_TRUE(KMMRStringGetCharacterHandleWithRange(text, 2, 1, handle.out()));
  EXPECT_EQ(*reinterpret_cast<UniChar*>(*handle), u'\u20AC');

  // A text without its zero ends with the handle, and one with a zero in it is no C string.
  const OwnedHandle open = handleOf("abc");
  EXPECT_EQ(textOf(Owned<MRStringRef>(KMMRStringCreateWithCStringHandle(nullptr, open, encodingASCII))),
            "abc");
  const Owned<MRStringRef> withZero(MRStringCreateWithCharacters(nullptr, u"a\0b", 3));
  EXPECT_FALSE(KMMRStringGetCStringHandle(withZero, encodingUTF8, handle.out()));
}

TEST(StringHandles, ReverseAnArray) {
  for (MRIndex count : {0, 1, 4, 5}) {
    const Owned<MRMutableArrayRef> array(MRArrayCreateMutable(nullptr, 0, nullptr));
    for (MRIndex i = 0; i < count; ++i) MRArrayAppendValue(array, Word(i).to<const void*>());
    KMMRArrayReverseValues(array);
    for (MRIndex i = 0; i < count; ++i)
      EXPECT_EQ(Word(MRArrayGetValueAtIndex(array, i)), Word(count - 1 - i));
  }
}
