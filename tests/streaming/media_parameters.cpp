#include "streaming/presentations/media_parameters.h"

#include <gtest/gtest.h>

#include <cstring>

#include "kinemo/streaming_memory.h"

TEST(MediaParameters, VolumeAndBalance) {
  const struct {
    std::int16_t left, right, volume, balance;
  } cases[] = {{0, 256, 256, 128},  {256, 0, 256, -128},        {256, 128, 256, -64}, {-256, -256, -256, 0},
               {128, 256, 256, 64}, {-32768, 256, 32767, -127}, {0, 0, 0, 0}};
  for (const auto& one : cases) {
    std::int16_t volume = -1, balance = -1;
    KMSLRVolToVolAndBalance(one.left, one.right, &volume, &balance);
    EXPECT_EQ(volume, one.volume);
    EXPECT_EQ(balance, one.balance);
  }
}

TEST(MediaParameters, CopiesHaveTheirOwnRegionAndBands) {
  KMSMediaParams source, copy;
  ASSERT_EQ(KMSInitializeMediaParams(&source), noErr);
  const MatrixRecord identity = source.matrix;
  source.matrix = {};
  source.clip = NewRgn();
  source.bandCount = 3;
  source.bands = KMSAllocMemPtr(12, 0);
  std::memcpy(source.bands, "three bands", 12);
  ASSERT_EQ(KMSCopyMediaParams(&source, &copy), noErr);
  EXPECT_EQ(copy.matrix, identity) << "a matrix of zeroes is none";
  EXPECT_NE(copy.clip, source.clip);
  EXPECT_NE(copy.bands, source.bands);
  KMSDisposeMediaParams(&source);
  EXPECT_STREQ(static_cast<char*>(copy.bands), "three bands");
  KMSDisposeMediaParams(&copy);
  EXPECT_EQ(copy.bands, nullptr);
  EXPECT_EQ(KMSCopyMediaParams(nullptr, &copy), paramErr);
}
