// Numbers, data, dates, UUIDs and locales.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>

#include "host/clock.h"
#include "host/mirel/mirel.h"
#include "host/testing/clock.h"
#include "tests/host/mirel/support.h"

namespace {

template <typename T>
constexpr MRNumberKind kindOf = std::is_floating_point_v<T>
                                    ? (sizeof(T) == 4 ? kMRNumberFloat32 : kMRNumberFloat64)
                                : sizeof(T) == 1 ? kMRNumberSInt8
                                : sizeof(T) == 2 ? kMRNumberSInt16
                                : sizeof(T) == 4 ? kMRNumberSInt32
                                                 : kMRNumberSInt64;

template <typename T>
Owned<MRNumberRef> number(T value) {
  return Owned<MRNumberRef>(MRNumberCreate(nullptr, kindOf<T>, &value));
}

template <typename T>
void expectReading(const Owned<MRNumberRef>& from, T value, bool exact) {
  T out{};
  EXPECT_EQ(MRNumberGetValue(from, kindOf<T>, &out), exact) << textOf(MRCopyDescription(from));
  EXPECT_EQ(out, value) << textOf(MRCopyDescription(from));
}

TEST(Numbers, ReadingsSayWhetherTheyAreExact) {
  expectReading<std::int8_t>(number(127), 127, true);
  expectReading<std::int8_t>(number(128), 127, false);
  expectReading<std::int16_t>(number(std::int64_t{-40000}), -32768, false);
  expectReading<std::int32_t>(number(-2.75), -2, false);
  expectReading<std::int32_t>(number(-2.0f), -2, true);
  expectReading<std::int64_t>(number(1e300), INT64_MAX, false);
  expectReading<std::int64_t>(number(-9223372036854775808.0), INT64_MIN, true);
  expectReading<std::int32_t>(number(std::nan("")), 0, false);
  expectReading<std::int64_t>(number(std::int64_t{1} << 62), std::int64_t{1} << 62, true);
  expectReading<double>(number(INT64_MAX), 9223372036854774784.0, false);
  expectReading<double>(number(INT64_MIN), -9223372036854775808.0, true);
  expectReading<float>(number(16777219), 16777218.0f, false);
  expectReading<float>(number(-16777219), -16777218.0f, false);
  expectReading<float>(number(0.5), 0.5f, true);
  expectReading<float>(number(-1e300), -std::numeric_limits<float>::max(), false);
  expectReading<float>(number(-std::numeric_limits<double>::infinity()),
                       -std::numeric_limits<float>::infinity(), true);
  EXPECT_EQ(MRNumberGetType(number(std::int16_t{1})), kMRNumberSInt16);
  EXPECT_EQ(MRNumberGetByteSize(number(std::int64_t{1})), 8);
  EXPECT_EQ(MRNumberGetByteSize(number(1.0f)), 4);
}

TEST(Numbers, EqualValuesAreEqualInEveryKind) {
  const Owned<MRNumberRef> ones[] = {number(std::int8_t{1}), number(std::int64_t{1}), number(1.0f),
                                     number(1.0)};
  for (const auto& a : ones) {
    for (const auto& b : ones) {
      EXPECT_TRUE(MREqual(a, b));
      EXPECT_EQ(MRHash(a), MRHash(b));
    }
    EXPECT_FALSE(MREqual(a, kMRBooleanTrue));
  }
  // As floating-point numbers these two would be the same.
  EXPECT_FALSE(MREqual(number(INT64_MAX), number(9223372036854775808.0)));
  EXPECT_FALSE(MREqual(number(0.1f), number(0.1)));
  EXPECT_TRUE(MREqual(number(std::nan("")), number(std::nan(""))));
}

TEST(Numbers, AreDescribedInPlainDecimal) {
  EXPECT_EQ(textOf(MRCopyDescription(number(INT64_MIN))), "-9223372036854775808");
  EXPECT_EQ(textOf(MRCopyDescription(number(0.1f))), "0.1");
  EXPECT_EQ(textOf(MRCopyDescription(number(3.0))), "3");
  EXPECT_EQ(textOf(MRCopyDescription(number(1e-7))), "0.0000001");
}

TEST(Data, GrowsWithZeroesAndAppendsEvenItself) {
  const Owned<MRMutableDataRef> data(MRDataCreateMutable(nullptr, 0));
  MRDataAppendBytes(data, "abc", 3);
  MRDataSetLength(data, 2);
  MRDataSetLength(data, 4);
  for (int i = 0; i < 4; ++i) MRDataAppendBytes(data, MRDataGetBytes(data), MRDataGetLength(data));
  ASSERT_EQ(MRDataGetLength(data), 64);
  EXPECT_EQ(std::memcmp(MRDataGetBytes(data) + 60, "ab\0\0", 4), 0);
  MRDataGetMutableBytes(data)[0] = 'x';
  EXPECT_EQ(MRDataGetBytes(data)[0], 'x');
  EXPECT_TRUE(MREqual(data, Owned<MRDataRef>(MRDataCreate(nullptr, MRDataGetBytes(data), 64))));
  EXPECT_EQ(MRDataCreate(nullptr, "", -1), nullptr);
}

TEST(Data, TakesOverBytesWithTheirDeallocator) {
  static int freed = 0;
  MRAllocatorContext context{};
  context.deallocate = [](void*, void*) { ++freed; };
  const Owned<MRAllocatorRef> deallocator(MRAllocatorCreate(nullptr, &context));
  static const char bytes[] = "static";
  MRDataRef data = MRDataCreateWithBytesNoCopy(nullptr, bytes, 6, deallocator);
  EXPECT_EQ(static_cast<const void*>(MRDataGetBytes(data)), bytes);
  MRRelease(data);
  EXPECT_EQ(freed, 1);
  MRRelease(MRDataCreateWithBytesNoCopy(nullptr, bytes, 6, kMRAllocatorNull));
  MRRelease(MRDataCreateWithBytesNoCopy(nullptr, std::malloc(6), 6, nullptr));
}

TEST(Dates, CountFrom2001OnTheHostsClock) {
  StoppedClock clock;
  clock.setDate(978307200 + 0.5);
  EXPECT_EQ(MRAbsoluteTimeGetCurrent(), 0.5);
  const Owned<MRDateRef> date(MRDateCreate(nullptr, -3.25));
  EXPECT_EQ(MRDateGetAbsoluteTime(date), -3.25);
  EXPECT_TRUE(MREqual(date, Owned<MRDateRef>(MRDateCreate(nullptr, -3.25))));
}

TEST(UUIDs, AsBytesAndText) {
  const MRUUIDBytes bytes{
      {0x68, 0x75, 0x3A, 0x44, 0x4D, 0x6F, 0x12, 0x26, 0x9C, 0x60, 0x00, 0x50, 0xE4, 0xC0, 0x00, 0x67}};
  const Owned<MRUUIDRef> uuid(MRUUIDCreateFromBytes(nullptr, bytes));
  EXPECT_EQ(MRUUIDGetUUIDBytes(uuid), bytes);
  EXPECT_EQ(textOf(MRUUIDCreateString(nullptr, uuid)), "68753A44-4D6F-1226-9C60-0050E4C00067");
  const Owned<MRUUIDRef> a(MRUUIDCreate(nullptr)), b(MRUUIDCreate(nullptr));
  EXPECT_FALSE(MREqual(a, b));
  EXPECT_EQ(textOf(MRUUIDCreateString(nullptr, a))[14], '4');  // says that it is random
}

TEST(Locales, IdentifiersAndTheirParts) {
  const struct {
    const char *written, *identifier, *language, *country;
  } cases[] = {{"EN-us", "en_US", "en", "US"},    {"de", "de", "de", "NULL"},
               {"es_419", "es_419", "es", "419"}, {"ZH-hant-tw", "zh-Hant_TW", "zh", "TW"},
               {"", "", "NULL", "NULL"},          {"fr_", "fr", "fr", "NULL"}};
  for (const auto& c : cases) {
    EXPECT_EQ(textOf(MRLocaleCreateCanonicalLocaleIdentifierFromString(nullptr, str(c.written))),
              c.identifier);
    const Owned<MRLocaleRef> locale(MRLocaleCreate(nullptr, str(c.written)));
    EXPECT_EQ(text(static_cast<MRStringRef>(MRLocaleGetValue(locale, kMRLocaleLanguageCode))), c.language);
    EXPECT_EQ(text(static_cast<MRStringRef>(MRLocaleGetValue(locale, kMRLocaleCountryCode))), c.country);
    EXPECT_EQ(MRLocaleGetValue(locale, MRLiteral("calendar")), nullptr);
  }
}

}  // namespace
