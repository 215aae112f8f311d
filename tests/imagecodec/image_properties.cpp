/*
 * Checks the properties that can be read from and written to an image description by a four-letter
 * ID. Some are stored as extensions, others are worked out from the codec, the dimensions and what
 * else is stored. The tests therefore often set one property and read another that depends on it.
 * The helpers fix the property class to 'idsc' and take the size from the type of the value, so
 * the C++ type chosen in a test is part of what is checked.
 */
#include "kinemo/image_properties.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "host/chromel.h"
#include "host/memory.h"
#include "host/mirel/data.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/plavo.h"
#include "host/text.h"
#include "kinemo/kinemo.h"
#include "kinemo/properties.h"
#include "tests/imagecodec/descriptions.h"

namespace {

template <typename T>
OSErr get(ImageDescriptionHandle description, OSType id, T* value) {
  return ICMImageDescriptionGetProperty(description, 'idsc', id, sizeof *value, value, nullptr);
}
template <typename T>
OSErr set(ImageDescriptionHandle description, OSType id, const T& value) {
  return ICMImageDescriptionSetProperty(description, 'idsc', id, sizeof value, &value);
}
template <typename T>
T valueOf(ImageDescriptionHandle description, OSType id) {
  T value{};
  EXPECT_EQ(get(description, id, &value), noErr) << std::hex << id;
  return value;
}

}  // namespace

TEST(ImageProperties, AnswerForTheirKindAndSize) {
  const TestDescription description;
  OSType type;
  std::uint32_t size, flags;
  ASSERT_EQ(ICMImageDescriptionGetPropertyInfo(description, 'idsc', 'iccp', &type, &size, &flags), noErr);
  EXPECT_EQ(type, OSType{'mrdt'});
  EXPECT_EQ(size, sizeof(void*));
  EXPECT_EQ(flags, 0x6Au);
  EXPECT_EQ(ICMImageDescriptionGetPropertyInfo(description, 'idsc', 'none', &type, &size, &flags),
            noSuchProperty);
  std::int64_t value = 0;
  EXPECT_EQ(ICMImageDescriptionGetProperty(description, 'none', 'gama', 4, &value, nullptr), noSuchProperty);
  // A buffer for reading may be larger than the value but not smaller: 3 bytes are refused, while
  // 8 pass the size check and only then find no gamma. Writing is stricter, and 8 bytes for the
  // 4-byte gamma are an error.
  EXPECT_EQ(ICMImageDescriptionGetProperty(description, 'idsc', 'gama', 3, &value, nullptr), badPropertySize);
  EXPECT_EQ(ICMImageDescriptionGetProperty(description, 'idsc', 'gama', 8, &value, &size), noSuchExtension);
  EXPECT_EQ(set(description, 'gama', std::int64_t{0}), badPropertySize);
  EXPECT_EQ(set(description, 'endi', FixedPoint{}), propertyIsReadOnly);
}

TEST(ImageProperties, AreKnownOfDV) {
  // Nothing is set on these, so the answers follow from codec and dimensions alone. For PAL the
  // width in square pixels is 720 * 59 / 54 = 786.7, rounded to 787, while the clean aperture is
  // shown 768 wide. The 'dvh6' picture is stored 1280 wide for a width of 1920.
  const TestDescription pal('dvcp', 720, 576), high('dvh6', 1920, 1080), photo('jpeg', 640, 480);
  const auto ratio = valueOf<PixelAspectRatio>(pal, 'pasp');
  EXPECT_EQ(+ratio.horizontalSpacing, 59u);
  EXPECT_EQ(+ratio.verticalSpacing, 54u);
  EXPECT_EQ(valueOf<FixedPoint>(pal, 'cadi'), (FixedPoint{768 << 16, 576 << 16}));
  EXPECT_EQ(valueOf<std::int32_t>(pal, 'pdsw'), 787);
  EXPECT_EQ(valueOf<Fixed>(pal, 'claw'), 720 << 16);
  EXPECT_EQ(valueOf<FieldInformation>(high, 'fiel'), (FieldInformation{2, 9}));
  EXPECT_EQ(valueOf<std::int32_t>(high, 'encw'), 1280);
  EXPECT_EQ(valueOf<std::int32_t>(high, 'pdsw'), 1920);

  EXPECT_EQ(valueOf<std::int32_t>(photo, 'disw'), 640);
  FieldInformation fields;
  EXPECT_EQ(get(photo, 'fiel', &fields), noSuchExtension);
  // Without an aperture of its own the whole frame counts as clean. The order is left, top, right,
  // bottom.
  EXPECT_EQ(valueOf<FixedRect>(photo, 'cacr'), (FixedRect{0, 0, 640 << 16, 480 << 16}));

  const TestDescription ntsc('dvc ', 720, 480);
  EXPECT_EQ(+valueOf<ColorParameters>(ntsc, 'nclc').transferFunction, 1);
  set(ntsc, 'gama', Fixed{0x20000});
  // Once a gamma is stored, the codec's own transfer function no longer holds, and 2, meaning
  // unspecified, is given instead of 1.
  EXPECT_EQ(+valueOf<ColorParameters>(ntsc, 'nclc').transferFunction, 2);
}

TEST(ImageProperties, PlaceTheCleanAperture) {
  const TestDescription description('jpeg', 720, 480);
  set(description, 'pasp', PixelAspectRatio{10u, 11u});
  // The fractions are width 704, height 960/2 = 480, and the offsets of the centre, -4 across and
  // 1/2 down. Shown with pixels of 10:11, the width is 704 * 10 / 11 = 640.
  ASSERT_EQ(set(description, 'clap', CleanAperture{704u, 1u, 960u, 2u, -4, 1u, 1, 2u}), noErr);
  EXPECT_EQ(valueOf<FixedPoint>(description, 'cadi'), (FixedPoint{640 << 16, 480 << 16}));
  // The centre lies at 360 - 4 = 356 and 240 + 0.5 = 240.5. Half of 704 by 480 to each side gives
  // 4 to 708 and 0.5 to 480.5; in fixed point 0.5 is 0x8000.
  EXPECT_EQ(valueOf<FixedRect>(description, 'cacr'), (FixedRect{4 << 16, 0x8000, 708 << 16, 0x1E08000}));
  const auto matrix = valueOf<MatrixRecord>(description, 'camx');
  // A Point holds v before h. The matrix moves the aperture's corner to the origin and scales the
  // width: (708 - 4) * 10 / 11 = 640. The lower v would be 479.5, halfway between two rows, so
  // only h is compared there.
  Point corners[] = {{0, 4}, {480, 708}};
  TransformPoints(&matrix, corners, 2);
  EXPECT_EQ(corners[0], (Point{0, 0}));
  EXPECT_EQ(corners[1].h, 640);

  // One that cannot be is as good as none.
  set(description, 'clap', CleanAperture{704u, 0u, 480u, 1u, 0, 1u, 0, 1u});
  // The width has a denominator of 0, so the aperture is passed over and the full 720 pixels,
  // scaled by 10:11, are the width shown.
  EXPECT_EQ(valueOf<std::int32_t>(description, 'disw'), valueOf<std::int32_t>(description, 'pdsw'));
}

TEST(ImageProperties, KnowTheLengthOfRows) {
  const struct {
    OSType codec;
    std::int16_t width;
    std::int32_t rowBytes;
  } rows[] = {{'v210', 1279, 3456}, {'2vuy', 719, 1440}, {'v308', 3, 9}, {'jpeg', 10, 100}};
  for (const auto& row : rows) {
    const TestDescription description(row.codec, row.width, 5);
    description->dataSize = 500;
    EXPECT_EQ(valueOf<std::int32_t>(description, 'rowb'), row.rowBytes);
  }
  const TestDescription description('2vuy', 720, 480);
  description->version = 2;
  set(description, 'rowb', std::int32_t{1440});
  // 1440 is what 720 pixels need anyway, so the version stays. A length that differs, such as
  // 1536, raises it to 3.
  EXPECT_EQ(description->version, 2);
  set(description, 'rowb', std::int32_t{1536});
  EXPECT_EQ(description->version, 3);
  EXPECT_EQ(valueOf<std::int32_t>(description, 'rowb'), 1536);
  EXPECT_EQ(set(description, 'rowb', std::int32_t{0}), noErr);
  // Setting 0 takes the stored length away, and doing so again with nothing stored is no error.
  // The length then comes from the width once more.
  EXPECT_EQ(set(description, 'rowb', std::int32_t{0}), noErr);
  EXPECT_EQ(valueOf<std::int32_t>(description, 'rowb'), 1440);
}

TEST(ImageProperties, MakeAProfileOfTheColours) {
  const TestDescription description;
  MRDataRef profile = nullptr;
  // With neither a profile nor colours to make one from, the call fails and leaves the pointer
  // null.
  EXPECT_EQ(get(description, 'iccp', &profile), noSuchProperty);
  EXPECT_EQ(profile, nullptr);
  set(description, 'gama', Fixed{0x238E4});
  Owned<MRDataRef> made;
  ASSERT_EQ(get(description, 'iccp', made.out()), noErr);
  const auto* header = reinterpret_cast<const CMProfileHeader*>(MRDataGetBytes(made));
  EXPECT_EQ(+header->size, static_cast<std::uint32_t>(MRDataGetLength(made)));
  EXPECT_EQ(+header->created.year, 2005);
  // The profile is binary and has zeros in it, so it is searched by its length and not as a C
  // string.
  const std::string_view bytes(reinterpret_cast<const char*>(header), header->size);
  EXPECT_NE(bytes.find("HDTV"), bytes.npos);

  // A stored profile comes before a made one. These nine bytes are no real profile, and they come
  // back unchanged.
  const Owned<MRDataRef> own(MRDataCreate(nullptr, "a profile", 9));
  ASSERT_EQ(set(description, 'iccp', own.get()), noErr);
  ASSERT_EQ(get(description, 'iccp', made.out()), noErr);
  EXPECT_TRUE(MREqual(made, own));
}

TEST(ImageProperties, AreReadAsTheyWereSetBesideAProfile) {
  const TestDescription description;
  // Both kinds of colour data live in 'colr' extensions and are told apart by their first four
  // letters, here 'nclc' and "prof". The matrix read at the end must be the 6 set last, although a
  // profile was added after the first set of numbers.
  const ColorParameters first{'nclc', 1, 1, 1}, second{'nclc', 6, 1, 6};
  ASSERT_EQ(set(description, 'nclc', first), noErr);
  OwnedHandle profile;
  ASSERT_EQ(QRMemPtrToHand("profa profile", profile.out(), 13), noErr);
  ASSERT_EQ(AddImageDescriptionExtension(description, profile, 'colr'), noErr);
  ASSERT_EQ(set(description, 'nclc', second), noErr);
  EXPECT_EQ(+valueOf<ColorParameters>(description, 'nclc').matrix, 6);
}

// Films from elsewhere say behind the same numbers whether these use their whole range.
TEST(ImageProperties, KnowTheColoursOfFilmsFromElsewhere) {
  const TestDescription description;
  // The profile comes first, so the reader has to go past it to the numbers. "nclx" is followed by
  // three 16-bit numbers, 1, 13 (octal 15) and 6, and one more byte: 4 + 6 + 1 = 11. The lengths
  // are written out because the zeros would end a C string early. The answer is given in the
  // 'nclc' form.
  for (const char* const stored : {"profa profile", "nclx\0\1\0\15\0\6\x80"}) {
    OwnedHandle data;
    ASSERT_EQ(QRMemPtrToHand(stored, data.out(), *stored == 'p' ? 13 : 11), noErr);
    ASSERT_EQ(AddImageDescriptionExtension(description, data, 'colr'), noErr);
  }
  const auto colors = valueOf<ColorParameters>(description, 'nclc');
  EXPECT_EQ(+colors.type, OSType{'nclc'});
  EXPECT_EQ(+colors.primaries, 1);
  EXPECT_EQ(+colors.transferFunction, 13);
  EXPECT_EQ(+colors.matrix, 6);
}

TEST(ImageProperties, GiveAColourSpace) {
  const TestDescription description('dvc ', 720, 480);
  Owned<PVColorSpaceRef> space;
  ASSERT_EQ(get(description, 'pvcs', space.out()), noErr);
  EXPECT_EQ(PVColorSpaceGetNumberOfComponents(space), 3u);
  const Owned<MRDataRef> profile(PVColorSpaceCopyICCProfile(space));
  OwnedHandle bytes;
  QRMemPtrToHand(MRDataGetBytes(profile), bytes.out(), MRDataGetLength(profile));
  OSType colors = 0;
  bool matches = false;
  ASSERT_EQ(ICMCheckChromelProfileColorSpace(bytes, &colors, 32, &matches), noErr);
  EXPECT_EQ(colors, OSType{'RGB '});
  EXPECT_TRUE(matches);
  ICMCheckChromelProfileColorSpace(bytes, nullptr, 'BGRA', &matches);
  EXPECT_TRUE(matches);
  // An RGB profile does not fit grey, YCbCr or an unknown format. The mismatch is told through the
  // flag, which starts out true here.
  for (const OSType other : {OSType{40}, OSType{'b16g'}, OSType{'2vuy'}, OSType{'none'}}) {
    ICMCheckChromelProfileColorSpace(bytes, nullptr, other, &matches);
    EXPECT_FALSE(matches) << other;
  }
  // The colour space stands in bytes 16 to 19 of a profile's header, so 19 bytes are one too few
  // to read it.
  QRMemSetHandleSize(bytes, 19);
  EXPECT_EQ(ICMCheckChromelProfileColorSpace(bytes, nullptr, 40, &matches), paramErr);
}

TEST(ImageProperties, SumUpTheImage) {
  EnterMovies();
  const TestDescription description('dvc ', 720, 480, 24);
  std::memcpy(description->name, "\2DV", 3);
  Owned<MRStringRef> summary;
  ASSERT_EQ(get(description, 'isum', summary.out()), noErr);
  char text[100];
  MRStringGetCString(summary, text, sizeof text, encodingUTF8);
  // The parts are the name, the stored size, the size as shown with DV's pixel shape, and the
  // colours for the depth.
  EXPECT_STREQ(text, "DV, 720 x 480 (640 x 480), Millions");
  // A length byte of 0 empties the Pascal string, so the summary falls back to the codec in
  // quotes.
  description->name[0] = 0;
  description->depth = 48;  // not 16 bits of grey
  ASSERT_EQ(get(description, 'isum', summary.out()), noErr);
  MRStringGetCString(summary, text, sizeof text, encodingUTF8);
  EXPECT_STREQ(text, "'dvc ', 720 x 480 (640 x 480), Unknown");
  ExitMovies();
}
