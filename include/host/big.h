// Big<T>: a value that lies in memory as it lies in a file, high byte first, on every machine.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <type_traits>

namespace host_detail {
template <std::size_t N>
struct Bits;
template <>
struct Bits<1> {
  using type = std::uint8_t;
  static constexpr type swap(type v) { return v; }
};
template <>
struct Bits<2> {
  using type = std::uint16_t;
  static constexpr type swap(type v) { return __builtin_bswap16(v); }
};
template <>
struct Bits<4> {
  using type = std::uint32_t;
  static constexpr type swap(type v) { return __builtin_bswap32(v); }
};
template <>
struct Bits<8> {
  using type = std::uint64_t;
  static constexpr type swap(type v) { return __builtin_bswap64(v); }
};
}  // namespace host_detail

// Reads and writes like a plain T, has the size of T and no alignment, so records of such fields can be
// laid over the bytes of a file. Copy a field first (`+record.size`) where a reference is wanted.
template <typename T>
class Big {
  using Swapper = host_detail::Bits<sizeof(T)>;
  using Raw = typename Swapper::type;

 public:
  constexpr Big() = default;
  constexpr Big(T value) : bytes_(toBytes(value)) {}
  constexpr Big& operator=(T value) {
    bytes_ = toBytes(value);
    return *this;
  }
  constexpr operator T() const {
    if (std::is_constant_evaluated()) return fromBytes(bytes_);
    // The address sanitizer checks this copy, but no read through std::bit_cast.
    Bytes copy;
    __builtin_memcpy(&copy, &bytes_, sizeof copy);
    return fromBytes(copy);
  }
  constexpr T value() const { return *this; }

  constexpr Big& operator+=(T v) { return *this = static_cast<T>(value() + v); }
  constexpr Big& operator-=(T v) { return *this = static_cast<T>(value() - v); }
  constexpr Big& operator|=(T v) { return *this = static_cast<T>(value() | v); }
  constexpr Big& operator&=(T v) { return *this = static_cast<T>(value() & v); }

 private:
  using Bytes = std::array<std::uint8_t, sizeof(T)>;
  static constexpr Raw inOrder(Raw raw) {
    return std::endian::native == std::endian::big ? raw : Swapper::swap(raw);
  }
  static constexpr T fromBytes(const Bytes& bytes) {
    return std::bit_cast<T>(inOrder(std::bit_cast<Raw>(bytes)));
  }
  static constexpr Bytes toBytes(T value) { return std::bit_cast<Bytes>(inOrder(std::bit_cast<Raw>(value))); }

  Bytes bytes_{};
};
