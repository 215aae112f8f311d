// Menus and their items.
#include "host/menus.h"

#include <algorithm>
#include <cstring>

#include "host/ferrow/menus/menu.h"
#include "host/ferrow/menus/menu_bar.h"
#include "host/files/specs.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "host/text/units.h"

namespace {

// Holds plain pointers and owns nothing: NewMenu adds a menu, and DisposeMenu has to take it out
// here as well as delete it.
std::vector<MenuRef>& menus() {
  static Lasting<std::vector<MenuRef>> all;
  return *all;
}

// Items count from 1, so item 3 is items[2]; item 0 and numbers past the end give nullptr. The
// pointer leads into the vector and is void once items are added or removed.
MenuItem* findItem(MenuRef menu, std::uint16_t item) {
  return isMenu(menu) && item >= 1 && item <= menu->items.size() ? &menu->items[item - 1] : nullptr;
}

std::string textOf(ConstStr255Param text) { return stringOf(text); }

// Programs list films in their menus, and read from them which one to open.
void name(MenuItem& item, const std::string& given) {
  // The shown text is converted, while the bytes as given are kept beside it, so that
  // GetMenuItemText can hand back exactly what the program passed in.
  item.text = textForUsers(given);
  item.given = given;
}

// Reads text with marks.
MenuItem parseItem(const std::string& text) {
  MenuItem item;
  // "(Save/S" becomes the text "Save" with key S, disabled. A '/' or '!' at the very end has
  // nothing to take and stays as text. The field given is left empty.
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool hasNext = i + 1 < text.size();
    if (text[i] == '(') {
      item.isEnabled = false;
    } else if (text[i] == '/' && hasNext) {
      item.key = text[++i];
    } else if (text[i] == '!' && hasNext) {
      item.mark = text[++i];
    } else {
      item.text += unitOf(text[i]);
    }
  }
  if (item.isLine()) item.isEnabled = false;
  return item;
}

// The bytes of a resource, from front to back. What is missing reads as 0.
class Reader {
 public:
  // Keeps bare pointers into the block, so the block must stay in place while the reader is in
  // use. GetMenu has ruled out a null or empty handle before.
  explicit Reader(Handle data) : next_(*data), end_(*data + QRMemGetHandleSize(data)) {}
  template <typename T>
  T read() {
    Big<T> value{};
    if (end_ - next_ >= static_cast<std::ptrdiff_t>(sizeof value)) std::memcpy(&value, next_, sizeof value);
    // Moves on even when the value did not fit: four bytes asked of a remaining three give 0 and
    // use up the three, so later reads cannot pick up its pieces.
    next_ += std::min<std::ptrdiff_t>(sizeof value, end_ - next_);
    return value;
  }
  std::string readText() {
    const auto length = std::min<std::ptrdiff_t>(read<std::uint8_t>(), end_ - next_);
    const std::string text(next_, static_cast<std::size_t>(length));
    next_ += length;
    return text;
  }

 private:
  const char *next_, *end_;
};

// Number, size (worked out here), definition, a bit for each of the first 31 items that are enabled, title,
// and items up to an empty text: text, icon, key, mark and style.
void readMenu(OpaqueMenu& menu, Handle data) {
  Reader reader(data);
  menu.id = reader.read<std::int16_t>();
  // Read only to get past these eight bytes to the enabled bits.
  reader.read<std::uint64_t>();
  const auto enabled = reader.read<std::uint32_t>();
  menu.isEnabled = enabled & 1;
  menu.title = reader.readText();
  for (std::string text = reader.readText(); !text.empty(); text = reader.readText()) {
    MenuItem item{.text = unitsOf(text)};
    reader.read<std::uint8_t>();
    item.key = reader.read<char>();
    item.mark = reader.read<char>();
    reader.read<std::uint8_t>();
    const std::size_t bit = menu.items.size() + 1;
    // Bit 0 stands for the menu itself, bit n for item n: 0b1011 enables the menu and items 1 and
    // 3, but not item 2. Items from 32 on have no bit and start enabled; testing that first also
    // avoids shifting a 32-bit value too far.
    item.isEnabled = (bit > 31 || enabled >> bit & 1) && !item.isLine();
    menu.items.push_back(item);
  }
}

}  // namespace

// Compares addresses and does not look into the menu, so a null or already disposed reference
// simply answers false. The other calls rely on this before they follow the pointer.
bool isMenu(MenuRef menu) { return std::ranges::count(menus(), menu) > 0; }

std::u16string textOfMenuItem(MenuRef menu, int item) {
  const MenuItem* const found = findItem(menu, static_cast<std::uint16_t>(item));
  return found ? found->text : std::u16string();
}

MenuRef NewMenu(std::int16_t id, ConstStr255Param title) {
  return withoutExceptions([&]() -> MenuRef {
    // The unique_ptr frees the menu if the list cannot grow; it lets go only once the menu is
    // listed.
    auto menu = std::make_unique<OpaqueMenu>();
    menu->id = id;
    if (title) menu->title = textOf(title);
    menus().push_back(menu.get());
    return menu.release();
  });
}

MenuRef GetMenu(std::int16_t id) {
  return withoutExceptions([&]() -> MenuRef {
    // A menu already listed under this number is shared and not read again, even if NewMenu made
    // it. With duplicate numbers the one made first is found.
    const auto known = std::ranges::find(menus(), id, &OpaqueMenu::id);
    if (known != menus().end()) return *known;
    const Handle data = GetResource('MENU', id);
    if (!data || !*data) return nullptr;
    const MenuRef menu = NewMenu(id, nullptr);
    if (menu) {
      readMenu(*menu, data);
      // readMenu has put in the number stored in the resource; the number asked for must win, or
      // the next GetMenu would not find this menu.
      menu->id = id;
    }
    return menu;
  });
}

void DisposeMenu(MenuRef menu) {
  if (!isMenu(menu)) return;
  // Another menu may sit in the bar under the same number, so only this very one is taken out, and
  // that while it still exists.
  if (GetMenuHandle(menu->id) == menu) DeleteMenu(menu->id);
  std::erase(menus(), menu);
  delete menu;
}

std::int16_t GetMenuID(MenuRef menu) { return isMenu(menu) ? menu->id : std::int16_t{0}; }
EventTargetRef GetMenuEventTarget(MenuRef menu) { return isMenu(menu) ? menu : nullptr; }

std::uint16_t CountMenuItems(MenuRef menu) {
  return isMenu(menu) ? static_cast<std::uint16_t>(menu->items.size()) : std::uint16_t{0};
}

void AppendMenu(MenuRef menu, ConstStr255Param text) {
  withoutExceptions([&] {
    if (!isMenu(menu)) return;
    const std::string all = textOf(text);
    // "A;B" gives items at 0 and 2, then from becomes 4, past the size of 3, and the loop ends.
    // Because of <=, an empty text still adds one item, and so does a ';' at the end.
    for (std::size_t from = 0; from <= all.size();) {
      const std::size_t to = std::min(all.find(';', from), all.size());
      menu->items.push_back(parseItem(all.substr(from, to - from)));
      from = to + 1;
    }
  });
}

OSErr InsertMenuItemText(MenuRef menu, ConstStr255Param text, std::uint16_t after) {
  return withoutExceptions([&]() -> OSErr {
    if (!isMenu(menu) || !text) return paramErr;
    // 0 puts the item first, and a number past the end puts it last. Unlike in AppendMenu, marks
    // in the text are not interpreted.
    const std::size_t place = std::min<std::size_t>(after, menu->items.size());
    MenuItem item;
    name(item, textOf(text));
    menu->items.insert(menu->items.begin() + static_cast<std::ptrdiff_t>(place), item);
    return noErr;
  });
}

void DeleteMenuItem(MenuRef menu, std::uint16_t item) {
  // The items behind move up, so their numbers drop by one.
  if (findItem(menu, item)) menu->items.erase(menu->items.begin() + (item - 1));
}

void SetMenuItemText(MenuRef menu, std::uint16_t item, ConstStr255Param text) {
  withoutExceptions([&] {
    if (MenuItem* found = findItem(menu, item)) name(*found, textOf(text));
  });
}
void GetMenuItemText(MenuRef menu, std::uint16_t item, Str255 text) {
  // Without such an item the caller gets an empty text and not what was in the buffer.
  text[0] = 0;
  withoutExceptions([&] {
    const MenuItem* const found = findItem(menu, item);
    // Items from a resource, AppendMenu or SetMenuItemTextWithMRString have no given bytes; for
    // them the shown text is converted back.
    if (found) copyText(found->given.empty() ? romanOf(found->text) : found->given, text);
  });
}
OSErr SetMenuItemTextWithMRString(MenuRef menu, std::uint16_t item, MRStringRef text) {
  return withoutExceptions([&]() -> OSErr {
    MenuItem* const found = findItem(menu, item);
    if (!found || !text) return paramErr;
    found->text = unitsOf(text);
    // Otherwise GetMenuItemText would go on answering with the old name.
    found->given.clear();
    return noErr;
  });
}

// findItem has nothing for item 0, which here means the whole menu. The bar is redrawn only if the
// state changes and this menu is in it.
static void setEnabled(MenuRef menu, std::uint16_t item, bool isEnabled) {
  if (MenuItem* found = findItem(menu, item)) {
    found->isEnabled = isEnabled;
  } else if (isMenu(menu) && item == 0 && menu->isEnabled != isEnabled) {
    menu->isEnabled = isEnabled;
    if (GetMenuHandle(menu->id) == menu) DrawMenuBar();
  }
}
void EnableMenuItem(MenuRef menu, std::uint16_t item) { setEnabled(menu, item, true); }
void DisableMenuItem(MenuRef menu, std::uint16_t item) { setEnabled(menu, item, false); }
bool IsMenuItemEnabled(MenuRef menu, std::uint16_t item) {
  const MenuItem* found = findItem(menu, item);
  // A disabled menu disables its items in this answer, though they keep their own state for when
  // it is enabled again.
  return isMenu(menu) && menu->isEnabled && (item == 0 || (found && found->isEnabled));
}

OSErr SetMenuItemCommandID(MenuRef menu, std::uint16_t item, OSType command) {
  MenuItem* found = findItem(menu, item);
  if (found) found->command = command;
  return found ? OSErr{noErr} : OSErr{paramErr};
}
OSErr GetMenuItemCommandID(MenuRef menu, std::uint16_t item, OSType* command) {
  const MenuItem* found = findItem(menu, item);
  if (!found || !command) return paramErr;
  *command = found->command;
  return noErr;
}

std::int16_t GetMenuWidth(MenuRef menu) {
  return isMenu(menu) ? static_cast<std::int16_t>(widthOf(menu->items)) : std::int16_t{0};
}
