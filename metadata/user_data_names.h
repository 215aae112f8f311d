// How metadata items that lie in user data are told apart.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kinemo/types.h"

// An item of user data or, where that has texts, one text of it. It is named by its place, from 1 on.
struct UserDataItemName {
  OSType type;
  std::int16_t language;  // anyLanguage for an item that is no text
  std::uint16_t index;    // among the items of its type

  bool operator==(const UserDataItemName&) const = default;
};

// Those that somebody asked for, with numbers from 1 on, which are not given out again.
class UserDataItemNames {
 public:
  std::uint32_t numberOf(const UserDataItemName& name);
  // So that the next new one has a number whatever happens.
  void makeRoom();
  // NULL for a number that was never given out, or whose item is gone. Good until the next call.
  const UserDataItemName* find(std::uint32_t number) const;

  void rename(std::uint32_t number, const UserDataItemName& name);
  // A text is gone, or a whole item: those behind it have moved up.
  void forget(const UserDataItemName& gone, bool isWholeItem);
  void forgetAll();

  // A text that is changed comes first in its item, and whoever goes through the texts and changes each would meet them
  // again and again. So it is known which ones he has passed.
  void pass(std::uint32_t previous, std::uint32_t number);
  bool wasPassed(std::uint32_t previous, std::uint32_t number) const;

 private:
  struct Walk {
    std::uint32_t latest = 0;
    std::unordered_set<std::uint32_t> passed;
  };

  std::vector<UserDataItemName> names_;
  std::unordered_map<std::uint64_t, std::uint32_t> numbers_;  // as far as they were looked up
  bool knowsNumbers_ = false;
  std::unordered_map<std::uint64_t, Walk> walks_;  // the latest one in each item with texts
};
