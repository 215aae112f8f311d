// One error, drawn into a part of a port.
#include <algorithm>
#include <cstring>

#include "foundation/library_dialog.h"
#include "host/grevel.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/processes.h"
#include "host/resources.h"
#include "host/stored_names.h"
#include "host/text.h"
#include "host/theme.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"
#include "ui/dialog_drawing.h"
#include "ui/error_dialog.h"
#include "ui/movie_errors.h"

namespace {

// Stands in a layout that shows no details, so that only the message is measured and drawn.
constexpr std::int16_t noFont = -1;

// From the most generous one down; the first that fits is taken.
constexpr struct Layout {
  std::int16_t iconSize, messageFont, detailsFont, percent;  // the margins', across and down
} layouts[] = {
    {64, themeSystemFont, themeSmallSystemFont, 10},    {64, themeSystemFont, themeSmallSystemFont, 5},
    {32, themeSystemFont, themeSmallSystemFont, 2},     {32, themeSmallSystemFont, themeSmallSystemFont, 2},
    {0, themeSmallSystemFont, themeSmallSystemFont, 2}, {0, themeSmallSystemFont, noFont, 2},
};

struct Boxes {
  Rect icon, message, details;
};

// Measures the text wrapped to the width between left and right: size goes in with that width and
// comes back with the height in v. The bottom stops at 32767 because a Rect holds 16 bits; one
// that wrapped round to a negative number would look as if it fitted.
Rect below(int top, int left, int right, MRStringRef text, std::int16_t font) {
  Point size{0, static_cast<std::int16_t>(std::max(right - left, 0))};
  GetThemeTextDimensions(text, static_cast<ThemeFont>(font), themeActive, true, &size, nullptr);
  return {static_cast<std::int16_t>(top), static_cast<std::int16_t>(left),
          static_cast<std::int16_t>(std::min(top + size.v, 32767)), static_cast<std::int16_t>(right)};
}

// False: it does not fit.
bool layOut(const Layout& layout, const Rect& area, bool hasIcon, MRStringRef message, MRStringRef details,
            Boxes* boxes) {
  // At least 2 across and 5 down, however small the area. With 400 by 200 at 0, 0 the first layout
  // gets 40 and 20: the icon spans 40 to 104 across and 20 to 84 down, and the message runs from
  // 124 to 360.
  const int across = std::max((area.right - area.left) * layout.percent / 100, 2),
            down = std::max((area.bottom - area.top) * layout.percent / 100, 5);
  const int icon = hasIcon ? layout.iconSize : 0, top = area.top + down, left = area.left + across;
  boxes->icon = {static_cast<std::int16_t>(top), static_cast<std::int16_t>(left),
                 static_cast<std::int16_t>(top + icon), static_cast<std::int16_t>(left + icon)};
  boxes->message = below(top, boxes->icon.right + (hasIcon ? across / 2 : 0), area.right - across, message,
                         layout.messageFont);
  // Without details the check at the end measures the message instead.
  boxes->details = boxes->message;
  if (layout.detailsFont != noFont) {
    // Under the lower of the two, so that a short message beside a tall icon does not let the
    // details run into the icon.
    boxes->details = below(std::max(boxes->message.bottom, boxes->icon.bottom) + down, left,
                           area.right - across, details, layout.detailsFont);
  }
  return boxes->details.bottom + down <= area.bottom;
}

// Draws nothing when a string cannot be made or when no layout fits.
void draw(const Rect& area, const ErrorText& text, ConstStr255Param message, ConstStr255Param details) {
  const Owned<MRStringRef> first = nameFromStored(charactersOf(message)),
                           second = nameFromStored(charactersOf(details));
  if (!first || !second) return;
  const bool hasIcon = text.kind != errorIsNone;
  Boxes boxes;
  for (const Layout& layout : layouts) {
    if (!layOut(layout, area, hasIcon, first, second, &boxes)) continue;
    if (layout.iconSize) plotErrorIcon(text.kind, &boxes.icon);
    DrawThemeTextBox(first, static_cast<ThemeFont>(layout.messageFont), &boxes.message);
    if (layout.detailsFont != noFont)
      DrawThemeTextBox(second, static_cast<ThemeFont>(layout.detailsFont), &boxes.details);
    return;
  }
}

}  // namespace

void PerformStandardReplacements(Str255 text, ConstStr255Param fileName, std::int32_t number) {
  // The keys are Pascal strings whose first byte is the length in octal: \10 for the 8 characters
  // of ^APPNAME, \14 for the 12 of ^ERRORNUMBER. A changed marker needs a changed length.
  constexpr auto key = [](const char* key) { return reinterpret_cast<ConstStr255Param>(key); };
  constexpr std::int16_t summaries = -19094, anyFile = 5;
  Str255 name{};
  if (!fileName) GetIndString(name, summaries, anyFile);
  ZeroStringSub(text, key("\5^FILE"), fileName ? fileName : name);
  ProcessSerialNumber process{};
  ProcessInformation program{};
  // When the program cannot be found out, its marker stays in the text.
  if (GetCurrentProcess(&process) == noErr && GetProcessInformation(&process, &program) == noErr)
    ZeroStringSub(text, key("\10^APPNAME"), program.name);
  Str255 digits;
  NumToString(number, digits);
  ZeroStringSub(text, key("\14^ERRORNUMBER"), digits);
}

OSErr KMDrawErrorIntoGWorld_priv(CGrafPtr port, const Rect* rect, Component component, std::int32_t number,
                                 const ErrorReplacements* replacements) {
  if (!IsValidPort(port)) return paramErr;
  // Destroyed in reverse order: the earlier port is put back first, and the world goes when it is
  // no longer the current one.
  OwnedWorld plain;
  const SavedWorld before;
  SetGWorld(port, nullptr);
  Rect area{};
  if (rect) {
    area = *rect;
  } else {
    GetPortBounds(port, &area);
  }
  // Texts cannot be drawn into the formats of video: there they come from a world of 32 bits.
  const PixMap* const pixels = *GetPortPixMap(port);
  const bool isPlain = isDepth(formatOf(*pixels));
  if (!isPlain) {
    GWorldPtr world = nullptr;
    // Having no part in common is not an error, there is just nothing to draw. The world is made
    // with the same rectangle, so area names the same place in both ports and serves the copy as
    // source and destination.
    if (!SectRect(&area, &pixels->bounds, &area)) return noErr;
    if (const OSErr error = KMNewGWorld(&world, 32, &area, nullptr, nullptr, 0)) return error;
    plain.reset(world);
    SetGWorld(world, nullptr);
  }
  // The area is cleared even when no text is found for the error.
  EraseRect(&area);
  if (const auto text = findErrorText(&component, number, replacements)) {
    Str255 message, details;
    copyText(text->message, message);
    copyText(text->details, details);
    const ConstStr255Param fileName =
        replacements && replacements->count > 0 ? replacements->texts[0] : nullptr;
    // Has to live through the replacements, which may read the wording for a missing file name
    // from a string list.
    const LibraryResourcesInUse resources;
    PerformStandardReplacements(message, fileName, number);
    PerformStandardReplacements(details, fileName, number);
    draw(area, *text, message, details);
  }
  if (isPlain) return noErr;
  SetGWorld(port, nullptr);
  // Cleared so that GVError answers for this copy and not for an earlier call.
  LMSetGVErr(noErr);
  DoCopyBits(*GetPortPixMap(plain.get()), *GetPortPixMap(port), &area, &area, copyMode, nullptr, false,
             nullptr);
  return GVError();
}
