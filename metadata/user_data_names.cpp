/*
 * Gives out numbers for items and texts of user data and keeps them valid while the list changes.
 * A number is a position in names_ plus 1, so entries are overwritten or blanked but not erased.
 * The map numbers_ only speeds up the way back from name to number: a change marks it stale, and
 * numberOf() builds it anew.
 */
#include "metadata/user_data_names.h"

#include <algorithm>

#include "host/errors.h"

namespace {

// The cast to 16 bits keeps a negative language out of the bits of the type: -1 becomes 0xFFFF in
// bits 16 to 31.
std::uint64_t keyOf(const UserDataItemName& name) {
  return std::uint64_t{name.type} << 32 | std::uint64_t{static_cast<std::uint16_t>(name.language)} << 16 |
         name.index;
}
std::uint64_t keyOfItem(const UserDataItemName& text) { return keyOf({text.type, 0, text.index}); }

}  // namespace

void UserDataItemNames::makeRoom() {
  if (names_.size() == names_.capacity()) names_.reserve(2 * names_.size() + 8);
}

std::uint32_t UserDataItemNames::numberOf(const UserDataItemName& name) {
  const auto learn = [&] {
    numbers_.clear();
    for (std::uint32_t number = 1; number <= names_.size(); ++number) {
      if (find(number)) numbers_.emplace(keyOf(names_[number - 1]), number);
    }
    return true;
  };
  if (!knowsNumbers_) knowsNumbers_ = withoutExceptions(learn);
  if (!knowsNumbers_) {  // there is no memory for it
    const auto found = std::ranges::find(names_, name);
    if (found != names_.end()) return static_cast<std::uint32_t>(found - names_.begin() + 1);
  } else if (const auto known = numbers_.find(keyOf(name)); known != numbers_.end()) {
    return known->second;
  }
  names_.push_back(name);
  const auto number = static_cast<std::uint32_t>(names_.size());
  knowsNumbers_ =
      knowsNumbers_ && withoutExceptions([&] { return numbers_.emplace(keyOf(name), number).second; });
  return number;
}

const UserDataItemName* UserDataItemNames::find(std::uint32_t number) const {
  const bool isKnown = number >= 1 && number <= names_.size() && names_[number - 1].type != 0;
  return isKnown ? &names_[number - 1] : nullptr;
}

// The number must be one that was given out, since it is used as a position unchecked.
void UserDataItemNames::rename(std::uint32_t number, const UserDataItemName& name) {
  if (names_[number - 1] == name) return;
  names_[number - 1] = name;
  knowsNumbers_ = false;
}

void UserDataItemNames::forget(const UserDataItemName& gone, bool isWholeItem) {
  knowsNumbers_ = false;
  // With items 1, 2 and 3 of a type and item 2 gone, the names of item 2 are blanked and those of
  // item 3 get index 2 under their old numbers.
  for (UserDataItemName& each : names_) {
    if (each.type != gone.type) continue;
    if (each == gone || (isWholeItem && each.index == gone.index)) {
      each = {};
    } else if (isWholeItem && each.index > gone.index) {
      --each.index;
    }
  }
}

void UserDataItemNames::forgetAll() {
  knowsNumbers_ = false;
  std::ranges::fill(names_, UserDataItemName{});
}

void UserDataItemNames::pass(std::uint32_t previous, std::uint32_t number) {
  Walk& walk = walks_[keyOfItem(names_[number - 1])];
  // A step that does not follow on the latest one begins a new walk: after pass(0, 5) and pass(5,
  // 7) the set holds 5 and 7, and pass(5, 9) leaves 5 and 9.
  if (walk.latest != previous) walk.passed = {previous};
  walk.passed.insert(number);
  walk.latest = number;
}

bool UserDataItemNames::wasPassed(std::uint32_t previous, std::uint32_t number) const {
  const auto walk = walks_.find(keyOfItem(names_[number - 1]));
  return walk != walks_.end() && walk->second.latest == previous && walk->second.passed.contains(number);
}
