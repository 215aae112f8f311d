/*
 * Tests how numbers lie in memory with the high byte first, and that a Word returns values of many
 * types unchanged.
 */
#include "host/types.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(Types, BigLiesHighByteFirstAndReadsLikeANumber) {
  struct Record {
    Big<std::uint16_t> a;
    Big<std::int32_t> b;
    Big<float> c;
  } record{0x1234, -2, 1.0f};
  // 2, 4 and 4 bytes make 10 because nothing is aligned, so a record can be laid over bytes from
  // elsewhere.
  static_assert(sizeof(Record) == 10 && alignof(Record) == 1);
  EXPECT_EQ(std::memcmp(&record, "\x12\x34\xFF\xFF\xFF\xFE\x3F\x80\x00\x00", 10), 0);
  record.b = record.b + 3;
  record.a |= 0x8000;
  // The plus turns the field into a plain number for the comparison.
  EXPECT_EQ(+record.b, 1);
  EXPECT_EQ(+record.a, 0x9234);
}

TEST(Types, WordGivesBackWhatItWasGiven) {
  int target = 0;
  EXPECT_EQ(Word(&target).to<int*>(), &target);
  EXPECT_EQ(Word(-1).to<std::int16_t>(), -1);
  EXPECT_EQ(Word(0xFFFFFFFFu).to<std::uint32_t>(), 0xFFFFFFFFu);
  EXPECT_EQ(Word(Big<OSType>('moov')).to<OSType>(), 'moov');
  // \251 is octal for 0xA9, the first byte of the code.
  EXPECT_EQ("\251chp"_code, 0xA9636870u);
  EXPECT_EQ(Word(nullptr), Word(0));
  EXPECT_EQ(Word(Point{-2, -3}).to<Point>(), (Point{-2, -3}));
}
