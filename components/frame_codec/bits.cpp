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
  for (int i = 0; i < 5; ++i) shift();
}

BitReader::BitReader(std::string_view bytes) : bytes_(bytes) {
  for (int i = 0; i < 5; ++i) shift();
}

void BitReader::shift() {
  const auto byte = next_ < bytes_.size() ? static_cast<std::uint8_t>(bytes_[next_]) : std::uint8_t{0};
  ++next_;
  code_ = code_ << 8 | byte;
}
