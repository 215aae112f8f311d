/*
 * Finds the items of a list by walking from header to header and, for long lists that a thread
 * asks about repeatedly, keeps a sorted table of their places. knownPlaces() decides between the
 * two. A reported change raises a counter that all threads share and mends the table of the thread
 * that made it; a table whose count no longer fits is dropped at the next question. So whoever
 * changes the layout must report it, or tables lead to wrong places.
 */
#include "metadata/user_data_places.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

#include "host/memory.h"
#include "host/thread_owned.h"

namespace {

// Lists share these counters by address, so a change of one may make the table of another stale.
// That only costs learning it again.
std::atomic<std::uint32_t>& changesOf(UserData list) {
  static constinit std::atomic<std::uint32_t> changes[256];
  return changes[reinterpret_cast<std::uintptr_t>(list) / sizeof(Ptr) % std::size(changes)];
}

struct KnownList {
  UserData list = nullptr;
  std::uint32_t changesSeen = 0;
  int questions = 0;
  bool isKnown = false;
  UserDataPlaces places;

  void begin(UserData other) {
    *this = {};
    list = other;
    changesSeen = changesOf(other);
  }
  void learn() {
    places = {};
    UserDataWalk items(list);
    while (const UserDataItem* item = items.next()) places.add(items.place(), item->type, item->size);
  }
};

// Two, since whoever copies goes to and fro between them. The last one comes first.
struct KnownLists {
  KnownList lists[2];

  KnownList& show(UserData list) {
    // With lists A and B here, a question about C swaps them to B, A and then overwrites B, the
    // one not asked about for longer.
    if (lists[0].list != list) std::swap(lists[0], lists[1]);
    if (lists[0].list != list || lists[0].changesSeen != changesOf(list)) lists[0].begin(list);
    return lists[0];
  }
};

constinit thread_local ThreadOwned<KnownLists> threadLists;

template <typename Change>
void changeKnown(UserData list, Change change) {
  const std::uint32_t before = changesOf(list)++;
  for (KnownList& each : threadLists.get().lists) {
    // Only a table that was current right before this change can be mended. Others keep their old
    // count, by which show() drops them.
    if (each.list != list || each.changesSeen != before) continue;
    each.changesSeen = before + 1;
    const bool isNoted = !each.isKnown || withoutExceptions([&] {
      change(each.places);
      return true;
    });
    if (!isNoted) each.begin(list);
  }
}

}  // namespace

UserDataItem* UserDataWalk::next() {
  // The terminator is no part of a damaged item: the list would lose it with that one.
  const Size end = QRMemGetHandleSize(handle_) - Size{sizeof(UserDataTerminator)};
  next_ += size_;
  size_ = 0;
  if (end - next_ < Size{sizeof(UserDataItem)}) return nullptr;
  const auto item = reinterpret_cast<UserDataItem*>(*handle_ + next_);
  const Size size = static_cast<std::int32_t>(std::uint32_t{item->size});
  // A size below that of the header could keep the walk from getting on, and one of 2^31 or more
  // has turned negative. The walk stays at the damaged item, so place() answers where that begins.
  if (size < Size{sizeof(UserDataItem)} || size > end - next_) return nullptr;
  size_ = size;
  return item;
}

void UserDataPlaces::add(Size place, OSType type, Size size) {
  items_.push_back({type, static_cast<std::uint32_t>(place)});
  types_.clear();
  end_ = place + size;
}

void UserDataPlaces::resize(Size place, Size oldSize, Size newSize) {
  const auto first = static_cast<std::uint32_t>(place), behind = static_cast<std::uint32_t>(place + oldSize);
  const auto change = static_cast<std::uint32_t>(newSize - oldSize);
  if (oldSize > 0) {
    // Erasing while some items are still unordered would leave ordered_ wrong.
    order();
    std::erase_if(items_, [&](const Item& item) { return item.place >= first && item.place < behind; });
    ordered_ = items_.size();
  }
  // The sum wraps at 32 bits: when 100 bytes become 40, change is 2^32 - 60, and adding it takes
  // 60 away. All items behind move alike, which keeps their order.
  for (Item& item : items_) item.place += item.place >= behind ? change : 0;
  types_.clear();
  end_ = end_ >= place + oldSize ? end_ + newSize - oldSize : std::min(end_, place);
}

void UserDataPlaces::order() {
  if (ordered_ == items_.size()) return;
  const auto added = items_.begin() + static_cast<std::ptrdiff_t>(ordered_);
  std::sort(added, items_.end(), isBefore);
  std::inplace_merge(items_.begin(), added, items_.end(), isBefore);
  ordered_ = items_.size();
}

std::vector<UserDataPlaces::Item>::const_iterator UserDataPlaces::firstOf(OSType type) const {
  return std::lower_bound(items_.begin(), items_.end(), Item{type, 0}, isBefore);
}

Size UserDataPlaces::placeOf(OSType type, std::int32_t index) {
  order();
  const auto first = firstOf(type);
  // 0 is free to mean none, since items begin behind the record at the start of the list.
  if (index < 1 || index > items_.end() - first || first[index - 1].type != type) return 0;
  return first[index - 1].place;
}

std::int32_t UserDataPlaces::count(OSType type) {
  order();
  const auto behind = std::upper_bound(items_.begin(), items_.end(), Item{type, UINT32_MAX}, isBefore);
  return static_cast<std::int32_t>(behind - firstOf(type));
}

bool UserDataPlaces::findTypeAfter(OSType type, OSType* next) {
  order();
  const auto isSooner = [](const Item& a, const Item& b) { return a.place < b.place; };
  if (types_.empty()) {
    const bool isListed = withoutExceptions([&] {
      std::vector<Item> types;
      // Of each type the item with the lowest place is kept. Items b at 16, a at 40 and b at 60
      // are ordered a40, b16, b60; the copy holds a40, b16, and sorting by place gives b16, a40.
      std::unique_copy(items_.begin(), items_.end(), std::back_inserter(types),
                       [](const Item& a, const Item& b) { return a.type == b.type; });
      std::sort(types.begin(), types.end(), isSooner);
      types_ = std::move(types);
      return true;
    });
    if (!isListed) return false;
  }
  auto found = types_.cbegin();
  if (type != 0) {
    const auto first = firstOf(type);
    const bool isThere = first != items_.end() && first->type == type;
    found = isThere ? std::upper_bound(types_.cbegin(), types_.cend(), *first, isSooner) : types_.cend();
  }
  *next = found == types_.cend() ? 0 : found->type;
  return true;
}

UserDataPlaces* knownPlaces(const UserDataLock& list) {
  constexpr Size longList = 2048;
  constexpr int fewQuestions = 3;
  if (QRMemGetHandleSize(reinterpret_cast<Handle>(UserData{list})) < longList) return nullptr;
  KnownList& known = threadLists.get().show(list);
  if (!known.isKnown) {
    // The first two questions get NULL and the third one learns the places. After a change that
    // the table did not follow, the count begins again.
    if (++known.questions < fewQuestions) return nullptr;
    known.isKnown = withoutExceptions([&] {
      known.learn();
      return true;
    });
  }
  return known.isKnown ? &known.places : nullptr;
}

std::uint32_t changesOfUserData(UserData list) { return changesOf(list); }
// A new list may get the address of an earlier one, whose places must not be taken for its own.
void userDataIsNew(UserData list) { ++changesOf(list); }
void userDataWasResized(UserData list, Size place, Size oldSize, Size newSize) {
  changeKnown(list, [=](UserDataPlaces& places) { places.resize(place, oldSize, newSize); });
}
void userDataWasAdded(UserData list, Size place, OSType type, Size size) {
  changeKnown(list, [=](UserDataPlaces& places) { places.add(place, type, size); });
}
