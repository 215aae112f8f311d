#include "ui/effects/description.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "host/big.h"
#include "host/fixed.h"
#include "host/text.h"

namespace {

constexpr int deepestLevel = 32;

// Text to 16.16: digits and a point, anything else makes it 0. A minus counts wherever it stands.
Fixed fixedFromText(std::string_view text) {
  double value = 0, divisor = 10;
  bool isNegative = false, isFraction = false;
  for (const char c : text) {
    if (c >= '0' && c <= '9') {
      value = isFraction ? value + (c - '0') / divisor : value * 10 + (c - '0');
      if (isFraction) divisor *= 10;
    } else if (c == '.') {
      isFraction = true;
      divisor = 10;
    } else if (c == '-') {
      isNegative = true;
    } else {
      return 0;
    }
  }
  return X2Fix(isNegative ? -value : value);
}

class Reader {
 public:
  Reader(std::string_view bytes, EffectCacheEntry* entry) : bytes_(bytes), entry_(entry) {}

  bool parseAtoms(std::uint32_t count, int level) {
    if (level > deepestLevel) return false;
    for (; count > 0; --count) {
      OSType type = 0;
      std::uint32_t id = 0, children = 0, values = 0;
      if (!read(&type) || !read(&id) || !read(&children) || !read(&values)) return false;
      if (children && values) return false;
      if (children ? !parseAtoms(children, level + 1) : !readValues(type, values)) return false;
    }
    return true;
  }

 private:
  bool read(std::uint32_t* number) {
    Big<std::uint32_t> stored;
    if (bytes_.size() < sizeof stored) return false;
    std::memcpy(&stored, bytes_.data(), sizeof stored);
    bytes_.remove_prefix(sizeof stored);
    *number = stored;
    return true;
  }

  bool readValues(OSType atom, std::uint32_t count) {
    std::string value;
    for (; count > 0; --count) {
      OSType type = 0;
      std::uint32_t length = 0;
      if (!read(&type)) return false;
      if (type == 'lstr') {
        if (!read(&length)) return false;
      } else if (!bytes_.empty()) {
        length = static_cast<std::uint8_t>(bytes_.front());
        bytes_.remove_prefix(1);
      } else {
        return false;
      }
      if (length > bytes_.size()) return false;
      add(atom, type, bytes_.substr(0, length), &value);
      bytes_.remove_prefix(length);
    }
    keep(atom, value);
    return true;
  }

  static void add(OSType atom, OSType type, std::string_view text, std::string* value) {
    const auto addNumber = [&](std::int32_t number) {
      const Big<std::int32_t> stored{number};
      value->append(reinterpret_cast<const char*>(&stored), sizeof stored);
    };
    if (type == 'lstr') {
      value->append(text);
    } else if (type == 'long') {
      const std::string pascal = static_cast<char>(text.size()) + std::string(text);
      std::int32_t number = 0;
      StringToNum(reinterpret_cast<ConstStr255Param>(pascal.data()), &number);
      addNumber(number);
    } else if (type == 'fixd') {
      addNumber(fixedFromText(text));
    } else if (type == 'osty' && (atom == 'clsa' || atom == 'clsi')) {
      value->append(text.substr(0, 4));
    } else if (type == 'str ' && atom == 'clsn') {
      value->push_back(static_cast<char>(text.size()));
      value->append(text);
    }
  }

  void keep(OSType atom, const std::string& value) {
    if (atom == 'clsn' && !value.empty()) {
      const std::size_t stated = static_cast<std::uint8_t>(value[0]);
      const std::size_t length = std::min({stated, value.size() - 1, sizeof entry_->className - 1});
      entry_->className[0] = static_cast<std::uint8_t>(length);
      std::memcpy(entry_->className + 1, value.data() + 1, length);
    }
    Big<std::uint32_t> number;
    if (value.size() != sizeof number) return;
    std::memcpy(&number, value.data(), sizeof number);
    if (atom == 'srcs') entry_->sources = static_cast<std::int32_t>(+number);
    if (atom == 'vers') entry_->version = static_cast<std::int32_t>(+number);
    if (atom == 'clsa') entry_->majorClass = number;
    if (atom == 'clsi') entry_->minorClass = number;
  }

  std::string_view bytes_;
  EffectCacheEntry* const entry_;
};

}  // namespace

OSErr readEffectDescription(std::string_view bytes, EffectCacheEntry* entry) {
  Big<std::uint32_t> count;
  if (bytes.size() < sizeof count) return paramErr;
  std::memcpy(&count, bytes.data(), sizeof count);
  return Reader(bytes.substr(sizeof count), entry).parseAtoms(count, 0) ? OSErr{noErr} : OSErr{paramErr};
}
