// Where the items of a list of user data lie.
#pragma once

#include <cstdint>
#include <vector>

#include "metadata/user_data.h"

// Goes through the items of a list. It keeps places, not addresses, so the list may move meanwhile.
class UserDataWalk {
 public:
  explicit UserDataWalk(UserData list) : handle_(reinterpret_cast<Handle>(list)) {}
  UserDataItem* next();
  Size place() const { return next_; }  // behind the last one: where another item goes

 private:
  Handle handle_;
  Size next_ = sizeof(UserDataRecord), size_ = 0;
};

// Programs go through a list by asking for one item after the other, and somebody would have to walk over all
// that lie before it each time. So each thread remembers the places in long lists that it asks about again
// and again.
class UserDataPlaces {
 public:
  // 0 when there is no such item; indexes begin at 1.
  Size placeOf(OSType type, std::int32_t index);
  std::int32_t count(OSType type);
  // The types in the order in which they first appear: 0 asks for the first one, and is behind the last.
  // False when there is no memory to tell.
  bool findTypeAfter(OSType type, OSType* next);
  Size end() const { return end_; }

  void add(Size place, OSType type, Size size);
  // A part of the list has got another size. Items that began in it are gone.
  void resize(Size place, Size oldSize, Size newSize);

 private:
  struct Item {
    OSType type;
    std::uint32_t place;
  };
  static bool isBefore(const Item& a, const Item& b) {
    return a.type != b.type ? a.type < b.type : a.place < b.place;
  }
  void order();
  std::vector<Item>::const_iterator firstOf(OSType type) const;

  std::vector<Item> items_;  // in order; behind these, those that were added since then
  std::size_t ordered_ = 0;
  std::vector<Item> types_;  // the first item of each, by their places, once somebody has asked
  Size end_ = sizeof(UserDataRecord);
};

// NULL when it is cheaper to walk: through a short list, or one that was not asked about lately. Good until
// the list changes.
UserDataPlaces* knownPlaces(const UserDataLock& list);

// Counts the changes of a list, and those of some others.
std::uint32_t changesOfUserData(UserData list);
// Whoever makes a list, or changes what lies where, says so.
void userDataIsNew(UserData list);
void userDataWasResized(UserData list, Size place, Size oldSize, Size newSize);
void userDataWasAdded(UserData list, Size place, OSType type, Size size);
