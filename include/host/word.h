// Word: whatever fits the width of an address. Parameters of component calls and reference constants are
// Words, because one caller puts a number there and the next one an address.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "host/big.h"

struct Point;

class Word {
 public:
  constexpr Word() = default;
  constexpr Word(std::nullptr_t) {}
  template <typename T, std::enable_if_t<std::is_integral_v<T> || std::is_enum_v<T>, int> = 0>
  constexpr Word(T value) : value_(static_cast<std::intptr_t>(value)) {}
  template <typename T>
  constexpr Word(Big<T> value) : Word(static_cast<T>(value)) {}
  template <typename T>
  Word(T* address) : value_(reinterpret_cast<std::intptr_t>(address)) {}
  constexpr Word(Point point);

  // The value in the width and type in which it was given: `word.to<std::int32_t>()`, `word.to<Handle>()`.
  template <typename T>
  constexpr T to() const {
    if constexpr (std::is_pointer_v<T>) {
      return reinterpret_cast<T>(value_);
    } else if constexpr (std::is_same_v<T, bool>) {
      return value_ != 0;
    } else if constexpr (std::is_same_v<T, Point>) {
      return T{static_cast<std::int16_t>(value_ >> 16), static_cast<std::int16_t>(value_)};
    } else {
      return static_cast<T>(value_);
    }
  }
  template <typename T, std::enable_if_t<!std::is_same_v<T, Word>, int> = 0>
  constexpr explicit operator T() const {
    return to<T>();
  }

  constexpr bool operator==(const Word&) const = default;

 private:
  std::intptr_t value_ = 0;
};
static_assert(sizeof(Word) == sizeof(void*));
