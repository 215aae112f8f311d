/*
 * Shrinks a row of 704 '2vuy' pixels by averaging areas with integer weights. The row is 32 groups
 * of 22 pixels, and each group becomes 20 or 10. `scaleRow` separates brightness from the two
 * colours and hands each run of 11 samples to the filter it was instantiated with.
 */
#include "imagesession/transfer/narrowing.h"

namespace {

constexpr int groups = 32, pixelsInGroup = 22;
// Entry k is k/11 of 32768. Each pair that `elevenToTen` picks adds up to 32768, so an even area
// keeps its value.
constexpr std::uint32_t weights[] = {0, 2979, 5958, 8937, 11916, 14895, 17873, 20852, 23831, 26810, 29789};

// Samples that lie `step` bytes apart: 11 become 10. Each is the average of what it covers.
void elevenToTen(const std::uint8_t* from, int step, std::uint8_t* to) {
  for (int i = 0; i < 10; ++i) {
    // An output sample covers 1.1 input samples. The first takes 10/11 of sample 0 and 1/11 of
    // sample 1, the last 1/11 of sample 9 and 10/11 of sample 10.
    to[i * step] = static_cast<std::uint8_t>(
        (weights[10 - i] * from[i * step] + weights[i + 1] * from[(i + 1) * step]) >> 15);
  }
}

// 11 become 5, each of which covers 2.2.
void elevenToFive(const std::uint8_t* from, int step, std::uint8_t* to) {
  // Weights are shares of 65536, and a sample covered whole counts 1/2.2, or 29789. The second
  // output spans 2.2 to 4.4: 0.8 of sample 2, all of 3 and 0.4 of 4.
  constexpr struct {
    int first;
    std::uint32_t weights[3];
  } parts[] = {{0, {29789, 29789, 5958}},
               {2, {23831, 29789, 11916}},
               {4, {17873, 29789, 17873}},
               {6, {11916, 29789, 23831}},
               {8, {5958, 29789, 29789}}};
  for (int i = 0; i < 5; ++i) {
    const std::uint8_t* const first = from + parts[i].first * step;
    const std::uint32_t sum = parts[i].weights[0] * first[0] + parts[i].weights[1] * first[step] +
                              parts[i].weights[2] * first[2 * step];
    to[i * step] = static_cast<std::uint8_t>(sum >> 16);
  }
}

// Each half of a group's brightness, and its colours, which have half as many samples.
template <void filter(const std::uint8_t*, int, std::uint8_t*), int samplesOut>
void scaleRow(const std::uint8_t* row, std::uint8_t* narrow) {
  for (int i = 0; i < groups; ++i) {
    const std::uint8_t* const from = row + i * pixelsInGroup * 2;
    std::uint8_t* const to = narrow + i * samplesOut * 4;
    // Brightness lies in the odd bytes, 22 samples a group, hence two runs. Each colour comes
    // every fourth byte, 11 samples a group, hence one.
    filter(from + 1, 2, to + 1);
    filter(from + 1 + 11 * 2, 2, to + 1 + samplesOut * 2);
    filter(from, 4, to);
    filter(from + 2, 4, to + 2);
  }
}

}  // namespace

void icm_Scale_2vuy_704w_640w(const std::uint8_t* row, std::uint8_t* narrow) {
  scaleRow<elevenToTen, 10>(row, narrow);
}
void icm_Scale_2vuy_704w_320w(const std::uint8_t* row, std::uint8_t* narrow) {
  scaleRow<elevenToFive, 5>(row, narrow);
}
