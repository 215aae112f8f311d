// Owned<T>: holds a reference and releases it at the end of its scope.
#pragma once

#include <utility>

#include "host/mirel/object.h"

// T is a reference type: `Owned<MRStringRef> name(MRStringCreateCopy(nullptr, text));` takes over what a
// Create or Copy call answers. A copy of an Owned is a further hold.
template <typename T>
class Owned {
 public:
  constexpr Owned() = default;
  explicit Owned(T object) : object_(object) {}
  Owned(const Owned& other) : object_(MRRetain(other.object_)) {}
  Owned(Owned&& other) noexcept : object_(other.give()) {}
  ~Owned() { MRRelease(object_); }
  Owned& operator=(Owned other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  // A hold of one's own on a reference that belongs to somebody else.
  static Owned retained(T object) { return Owned(MRRetain(object)); }

  T get() const { return object_; }
  operator T() const { return object_; }

  // Gives the hold to the caller.
  [[nodiscard]] T give() { return std::exchange(object_, nullptr); }

  // Lets go of the object, takes over another one.
  void reset(T object = nullptr) { *this = Owned(object); }

  // For calls that answer a new object through an address.
  T* out() {
    reset();
    return &object_;
  }

 private:
  T object_ = nullptr;
};
