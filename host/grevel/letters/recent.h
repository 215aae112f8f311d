// What was needed last.
#pragma once

#include <cstddef>
#include <unordered_map>
#include <utility>

// Keeps values until others with the size `room` together have been needed since. Not for several threads.
template <typename Key, typename Value, typename Hash>
class Recent {
 public:
  explicit Recent(std::size_t room) : room_(room) {}

  // NULL: not there.
  template <typename Wanted>
  const Value* find(const Wanted& wanted) {
    if (const auto found = young_.find(wanted); found != young_.end()) return &found->second.value;
    const auto found = old_.find(wanted);
    if (found == old_.end()) return nullptr;
    auto node = old_.extract(found);
    makeRoom(node.mapped().size);
    return &young_.insert(std::move(node)).position->second.value;
  }

  void keep(Key key, Value value, std::size_t size) {
    if (size > room_ / 2) return;
    makeRoom(size);
    young_.insert_or_assign(std::move(key), Kept{std::move(value), size});
  }

 private:
  void makeRoom(std::size_t size) {
    if (used_ + size > room_) {
      old_ = std::exchange(young_, {});
      used_ = 0;
    }
    used_ += size;
  }

  struct Kept {
    Value value;
    std::size_t size;
  };
  std::size_t room_, used_ = 0;
  std::unordered_map<Key, Kept, Hash, std::equal_to<>> young_, old_;
};
