// Which parts of data are there, when it does not come in its order.
#pragma once

#include <cstdint>
#include <map>

class Stretches {
 public:
  void add(std::int64_t start, std::int64_t end);
  // Until where there is no gap from this place on; the place itself when it is missing.
  std::int64_t endFrom(std::int64_t place) const;
  // Where the next one begins that does not hold this place; INT64_MAX when none does.
  std::int64_t nextFrom(std::int64_t place) const;

 private:
  std::map<std::int64_t, std::int64_t> ends_;  // by their starts; none touches another
};
