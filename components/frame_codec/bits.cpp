/*
 * Hands out the top bytes of low_, holding back those that a later carry, its bit 32, could still
 * change.
 */
#include "bits.h"

void BitWriter::shift() {
  const bool carries = low_ >> 32;
  if (carries || static_cast<std::uint32_t>(low_) < 0xFF000000) {
    for (std::uint8_t byte = last_; carriers_ > 0; --carriers_, byte = 0xFF) {
      bytes_->push_back(static_cast<char>(byte + carries));
    }
    last_ = static_cast<std::uint8_t>(low_ >> 24);
  }
  ++carriers_;
  low_ = low_ << 8 & 0xFFFFFFFF;
}

void BitWriter::end() {
  // Five are the byte held back and the four in low_.
  for (int i = 0; i < 5; ++i) shift();
}
