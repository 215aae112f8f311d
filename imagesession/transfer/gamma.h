// Gamma levels, and the table that corrects pixel values from one to another.
#pragma once

#include <array>
#include <vector>

#include "host/fixed.h"
#include "host/types.h"

// BT.709 states 2.2222. Those who only want to know the gamma take it as 2.2.
Fixed icmGammaLevelIgnoringYCbCrMatrix(Fixed gamma);
bool icmGammaLevelHas709YCbCrMatrix(Fixed gamma);
bool icmGammaLevelHas709YCbCrMatrixDouble(double gamma);

class GammaTable {
 public:
  // 0 is an unknown gamma. The table is made for the values of a destination of this format.
  void update(double source, double destination, OSType format);
  // Whether there is anything to correct.
  bool isActive() const { return isActive_; }
  std::uint8_t operator[](std::uint8_t value) const { return values_[value]; }
  // For values of 16 bits, as mapRow takes them. Made when it is first asked for.
  const std::uint16_t* wide();

 private:
  double source_ = 0, destination_ = 0;
  OSType format_ = 0;
  bool isActive_ = false;
  std::array<std::uint8_t, 256> values_{};
  std::vector<std::uint16_t> wide_;
};
