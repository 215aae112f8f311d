// The items of a small dialog, put together as resource files of type 'DITL' have them.
#pragma once

#include <string>
#include <string_view>

#include "host/dialogs.h"
#include "host/memory.h"

class ItemList {
 public:
  void add(std::uint8_t kind, const Rect& bounds, std::string_view title) {
    struct {
      Big<std::uint32_t> reserved;
      Big<std::int16_t> top, left, bottom, right;
    } const head{0, bounds.top, bounds.left, bounds.bottom, bounds.right};
    bytes_.append(reinterpret_cast<const char*>(&head), sizeof head);
    bytes_ += static_cast<char>(kind);
    bytes_ += static_cast<char>(title.size());
    bytes_ += title;
    if (title.size() % 2) bytes_ += '\0';
    ++count_;
  }
  // A new handle, which the dialog is going to own.
  Handle make() const {
    const Big<std::int16_t> last = static_cast<std::int16_t>(count_ - 1);
    const std::string all = std::string(reinterpret_cast<const char*>(&last), sizeof last) + bytes_;
    Handle items = nullptr;
    return QRMemPtrToHand(all.data(), &items, static_cast<Size>(all.size())) == noErr ? items : nullptr;
  }

 private:
  std::string bytes_;
  int count_ = 0;
};
