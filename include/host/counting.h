// Counting in the small numbers that files and many calls have.
//
//   for (const std::int16_t index : upTo(count)) see(index);
//
// A loop to `index <= count` never ends where the count is the largest number of its type, which files may claim.
#pragma once

#include <cstdint>

template <typename Number>
class CountedNumbers {
 public:
  class Place {
   public:
    constexpr explicit Place(std::int64_t number) : number_(number) {}
    constexpr Number operator*() const { return static_cast<Number>(number_); }
    constexpr Place& operator++() {
      ++number_;
      return *this;
    }
    constexpr bool operator==(const Place&) const = default;

   private:
    std::int64_t number_;
  };

  constexpr CountedNumbers(std::int64_t first, Number last)
      : first_(first), end_(last < first ? first : std::int64_t{last} + 1) {}
  constexpr Place begin() const { return Place(first_); }
  constexpr Place end() const { return Place(end_); }

 private:
  std::int64_t first_, end_;
};

// From `first` on, with the last one; none when that lies before it.
template <typename Number>
constexpr CountedNumbers<Number> fromTo(std::int64_t first, Number last) {
  return {first, last};
}
template <typename Number>
constexpr CountedNumbers<Number> upTo(Number last) {
  return {1, last};
}
