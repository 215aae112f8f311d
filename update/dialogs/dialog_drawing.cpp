// What the update service draws into its dialogs.

#include "foundation/resource_file.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/pictures.h"
#include "host/system.h"
#include "host/theme.h"
#include "update/dialogs/dialogs.h"
#include "update/dialogs/drawing.h"
#include "update/dialogs/scrolling_text.h"
#include "update/texts.h"

bool hasThemes() {
  std::uint32_t appearance = 0;
  return Gestalt('appr', &appearance) == noErr && appearance & 1;
}

namespace {

void drawText(DialogRef dialog, std::int16_t item, const std::u16string& text) {
  if (text.empty()) return;
  const DrawingInDialog drawing(dialog);
  const Rect bounds = boundsOf(dialog, item);
  EraseRect(&bounds);
  DrawThemeTextBox(stringOf(text), themeCurrentPortFont, &bounds);
}

void drawFrame(Rect bounds, std::int16_t inset) {
  if (!hasThemes()) {
    FrameRect(&bounds);
    return;
  }
  InsetRect(&bounds, inset, inset);
  DrawThemeListBoxFrame(&bounds, themeActive);
}

const BitMap* pixelsOf(CGrafPtr port) { return reinterpret_cast<const BitMap*>(*GetPortPixMap(port)); }

// Into the current world.
void drawLibraryPicture(const Rect& bounds) {
  constexpr std::int16_t libraryPicture = -19090;
  const OwnedHandle picture(KMGetDorvikResource_priv('PICT', libraryPicture, 0, nullptr));
  EraseRect(&bounds);
  drawFrame(bounds, 2);
  if (!picture || QRMemGetHandleSize(picture) < static_cast<Size>(sizeof(PictureRecord))) return;
  Rect frame = reinterpret_cast<PictureRecord*>(*Handle{picture})->frame;
  const auto middle = [](std::int16_t low, std::int16_t high) { return (high - low) / 2; };
  OffsetRect(&frame,
             static_cast<std::int16_t>(bounds.left + middle(bounds.left, bounds.right) - frame.left -
                                       middle(frame.left, frame.right)),
             static_cast<std::int16_t>(bounds.top + middle(bounds.top, bounds.bottom) - frame.top -
                                       middle(frame.top, frame.bottom)));
  DrawPicture(reinterpret_cast<PicHandle>(Handle{picture}), &frame);
}

}  // namespace

void updateCheckDrawKMPict(DialogRef dialog, std::int16_t item) {
  const Rect place = boundsOf(dialog, item);
  Rect bounds = place;
  OffsetRect(&bounds, static_cast<std::int16_t>(-place.left), static_cast<std::int16_t>(-place.top));
  GWorldPtr made = nullptr;
  constexpr std::int16_t depth = 32;
  if (NewGWorld(&made, depth, &bounds, nullptr, nullptr, 0) != noErr) return;
  const OwnedWorld world(made);
  {
    const SavedWorld before;
    SetGWorld(made, nullptr);
    drawLibraryPicture(bounds);
  }
  const DrawingInDialog drawing(dialog);
  ForeColor(blackColor);
  BackColor(whiteColor);
  CopyBits(pixelsOf(made), pixelsOf(GetDialogPort(dialog)), &bounds, &place, 0, nullptr);
}

void updateCheckDrawMessage(DialogRef dialog, std::int16_t item) {
  const auto* const state = stateOf<KMUpdateCheckDialogState>(dialog);
  if (state && !drawScrollingText(dialog, item, announcementBarItem)) drawText(dialog, item, state->message);
}
void packageInstallDrawPackageListTitle(DialogRef dialog, std::int16_t item) {
  if (const auto* state = stateOf<KMUpdateDialogState>(dialog)) drawText(dialog, item, state->text);
}

void packageInstallDrawPackageListBox(DialogRef dialog, std::int16_t item) {
  const auto* const state = stateOf<KMUpdateDialogState>(dialog);
  if (!state || !state->list) return;
  const DrawingInDialog drawing(dialog);
  drawFrame(boundsOf(dialog, item), 1);
  Rect view;
  GetListViewBounds(state->list, &view);
  BackColor(whiteColor);
  EraseRect(&view);
  SetPortText(GetDialogPort(dialog), &dialogText);
  const OwnedRgn visible(NewRgn());
  GetPortVisRgn(GetDialogPort(dialog), visible.get());
  LUpdate(visible.get(), state->list);
}

void packageInstallDrawProgress(DialogRef dialog, std::int16_t item) {
  packageInstallDrawProgressBar(dialog, item, false);
}

void packageInstallDrawProgressBar(DialogRef dialog, std::int16_t item, bool barOnly) {
  const auto* const state = stateOf<KMUpdateDialogState>(dialog);
  if (!state) return;
  const DrawingInDialog drawing(dialog);
  const Rect bounds = boundsOf(dialog, item);
  Rect inside = bounds, onScreen = bounds;
  InsetRect(&inside, 1, 1);
  const auto globally = [](Rect* rect) {
    Point corner{rect->top, rect->left}, other{rect->bottom, rect->right};
    LocalToGlobal(&corner);
    LocalToGlobal(&other);
    *rect = {corner.v, corner.h, other.v, other.h};
  };
  globally(&onScreen);
  for (GDHandle device = GetDeviceList(); device; device = GetNextDevice(device)) {
    Rect common;
    if (!SectRect(&(**device).rect, &onScreen, &common)) continue;
    OffsetRect(&common, static_cast<std::int16_t>(bounds.left - onScreen.left),
               static_cast<std::int16_t>(bounds.top - onScreen.top));
    ClipRect(&common);
    constexpr std::int16_t deepEnough = 8;
    const bool hasColors = (**(**device).pixMap).pixelSize >= deepEnough;
    const RGBColor bar = hasColors ? RGBColor{0x4000, 0x4000, 0x4000} : RGBColor{0, 0, 0};
    const RGBColor ground = hasColors ? RGBColor{0xCCCC, 0xCCCC, 0xFFFF} : RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
    if (!barOnly) {
      ForeColor(blackColor);
      FrameRect(&bounds);
      RGBBackColor(&ground);
      EraseRect(&inside);
    }
    if (state->progress <= 0 || state->progress > fixedOne) continue;
    const std::int64_t width = bounds.right - bounds.left;
    Rect done = bounds;
    done.right = static_cast<std::int16_t>(bounds.left + width * state->progress / fixedOne);
    RGBForeColor(&bar);
    PaintRect(&done);
  }
}

void addProgressBar(DialogRef dialog, std::int16_t item, bool isIndeterminate, KMUpdateDialogState* state) {
  constexpr std::int32_t most = 5000;
  const Rect bounds = boundsOf(dialog, item);
  if (hasThemes() && CreateProgressBarControl(GetDialogWindow(dialog), &bounds, 0, 0, most, isIndeterminate,
                                              &state->progressBar) == noErr)
    return;
  state->progressBar = nullptr;
  SetDialogItemDrawProc(dialog, item, packageInstallDrawProgress);
}
