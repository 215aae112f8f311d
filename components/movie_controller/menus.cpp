// The edit menu of programs that leave it to the controller.
#include <algorithm>
#include <cstring>

#include "controller.h"
#include "host/counting.h"
#include "host/events.h"
#include "host/menus.h"
#include "host/pascal_text.h"
#include "kinemo/errors.h"

namespace {

// The numbers are those of the items in a usual edit menu, where a line follows the first one. Any of the
// flags will do.
constexpr struct {
  std::int16_t item;
  OSType command;
  std::uint32_t needed;
  const char* name;
} items[] = {
    {editMenuUndo, 'undo', controllerCanUndo, "Undo"},
    {editMenuCut, 'cut ', controllerCanCut, "Cut"},
    {editMenuCopy, 'copy', controllerCanCopy, "Copy"},
    {editMenuPaste, 'past', controllerCanPaste, "Paste"},
    {editMenuClear, 'clea', controllerCanClear, "Clear"},
    {editMenuSelectAll, 'sall', controllerCanEdit, "Select All"},
};

}  // namespace

OSErr setUpEditMenu(Controller* controller, Word, MenuRef menu) {
  const std::uint32_t info = controller->player.info();
  for (const std::uint16_t i : upTo(CountMenuItems(menu))) {
    OSType command = 0;
    GetMenuItemCommandID(menu, i, &command);
    const auto* const known =
        std::ranges::find(items, command, [](const auto& each) { return each.command; });
    if (known == std::end(items)) continue;
    if (info & known->needed) {
      EnableMenuItem(menu, i);
    } else {
      DisableMenuItem(menu, i);
    }
  }
  return noErr;
}

bool getMenuString(Controller* controller, Word modifiers, std::int16_t item, unsigned char* text) {
  const auto* const known = std::ranges::find(items, item, [](const auto& each) { return each.item; });
  const bool isThere = known != std::end(items);
  const bool adds = item == editMenuPaste && modifiers.to<std::uint32_t>() & modifierOption;
  const char* const name = adds ? "Add" : isThere ? known->name : "";
  if (text) copyText(name, text);
  return isThere && controller->player.info() & known->needed;
}
