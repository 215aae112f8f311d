/*
 * Gives English descriptions of a few accessibility roles and actions, looked up by exact name in
 * small constant tables.
 */
#include "host/accessibility.h"

#include <span>

#include "host/text.h"

namespace {

struct Words {
  const char *name, *words;
};

// Returns a new string that the caller must release, or null for a null or unknown name and for
// one that is not ASCII or does not fit in 40 bytes with its terminator.
MRStringRef find(std::span<const Words> all, MRStringRef name) {
  char text[40];
  if (!name || !MRStringGetCString(name, text, sizeof text, encodingASCII)) return nullptr;
  for (const Words& each : all) {
    if (std::string_view(each.name) == text)
      return MRStringCreateWithCString(nullptr, each.words, encodingASCII);
  }
  return nullptr;
}

}  // namespace

MRStringRef UXCopyAccessibilityRoleDescription(MRStringRef role, MRStringRef) {
  static constexpr Words roles[] = {
      {"AXButton", "button"}, {"AXGroup", "group"}, {"AXImage", "image"}, {"AXSlider", "slider"}};
  return find(roles, role);
}
MRStringRef UXCopyAccessibilityActionDescription(MRStringRef action) {
  static constexpr Words actions[] = {{"AXPress", "press"}};
  return find(actions, action);
}
