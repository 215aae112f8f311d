// What the whole program shares and nobody ever destroys: other threads may use it while the process ends.
#pragma once

#include <new>
#include <utility>

// Has its object within itself, so that memory may be short when it is made:
//   std::vector<MenuRef>& menus() {
//     static Lasting<std::vector<MenuRef>> all;
//     return *all;
//   }
template <typename T>
class Lasting {
 public:
  template <typename... Arguments>
  explicit Lasting(Arguments&&... arguments) {
    new (place_) T(std::forward<Arguments>(arguments)...);
  }
  Lasting(const Lasting&) = delete;
  Lasting& operator=(const Lasting&) = delete;

  T& operator*() { return *std::launder(reinterpret_cast<T*>(place_)); }
  T* operator->() { return &**this; }

 private:
  alignas(T) unsigned char place_[sizeof(T)];
};
