// Where the parameter dialog's items lie, when the user moves the bars between them or sizes the window.
#include <algorithm>

#include "host/cut.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "ui/dialog_drawing.h"
#include "ui/dialogs.h"
#include "ui/effects/parameter_dialog.h"

namespace {

// Across and down push out all four sides, right and bottom only those two. A rect with top and
// left 10, bottom and right 50, grown by 5, 5, 2, 2, gets top and left 5, bottom and right 57.
Rect grown(Rect rect, int across, int down, int right = 0, int bottom = 0) {
  InsetRect(&rect, cut(-across), cut(-down));
  return {rect.top, rect.left, cut(rect.bottom + bottom), cut(rect.right + right)};
}

// Erasing clears the old pixels at once, and the invalidation has whatever now lies there drawn at
// the next update. Call it with the old place before an item moves.
void eraseAndUpdate(const StandardParameterDialogRecord& record, const Rect& rect) {
  const ThemeBrushInUse brush(record.brush);
  EraseRect(&rect);
  InvalWindowRect(record.window(), &rect);
}

// Callers divide by this, so it is at least 1, also without a list.
int cellHeight(const StandardParameterDialogRecord& record) {
  Point size{};
  if (record.list) GetListCellSize(record.list, &size);
  return std::max<int>(size.v, 1);
}

// The list follows its item.
void sizeList(StandardParameterDialogRecord& record, int wider, int higher) {
  // The list must exist. Its item is resized first, and the list's own view is then worked out
  // from the item's new place.
  Rect place = itemRect(record.dialog, effectListItem);
  eraseAndUpdate(record, grown(place, 5, 5, 2, 2));
  place.right = cut(place.right + wider);
  place.bottom = cut(place.bottom + higher);
  placeItem(record.dialog, effectListItem, place);
  // The view is smaller than the item: an item 200 wide and 100 high gives a view of 183 by 98.
  // AdjustWindowSize counts on the same 2 when it fits whole rows.
  LSize(cut(place.right - place.left - 17), cut(place.bottom - place.top - 2), record.list);
  // Cells do not widen with the view by themselves. Their height stays, so a change of height
  // alone needs nothing here.
  if (wider) {
    Point size{};
    GetListCellSize(record.list, &size);
    LCellSize({size.v, cut(size.h + wider)}, record.list);
  }
  const Rect withFocus = grown(place, 5, 5, 2, 2);
  InvalWindowRect(record.window(), &withFocus);
}

// Right and down shift the whole bar, while wider and higher move only its right and bottom edges.
// A bar from 10 to 100 that gets 20 wider runs from 10 to 120.
void moveBar(StandardParameterDialogRecord& record, std::int16_t item, int right, int down, int wider,
             int higher) {
  const Rect before = itemRect(record.dialog, item);
  eraseAndUpdate(record, before);
  const Rect place = rectOf(before.top + down, before.left + right, before.bottom + down + higher,
                            before.right + right + wider);
  placeItem(record.dialog, item, place);
  InvalWindowRect(record.window(), &place);
}

// Reads the raw rectangle, since itemRect would take the hiding offset away again.
bool isHidden(const StandardParameterDialogRecord& record, std::int16_t item) {
  Rect rect{};
  GetDialogItem(record.dialog, item, nullptr, nullptr, &rect);
  return rect.left > hiddenItemOffset / 2;
}

// SelectNewComponent places the panel item by panelRect, so change panelRect before calling this.
// The values that the user has set are kept. With no row selected, row 0 is taken.
void rebuildPanel(StandardParameterDialogRecord& record) {
  dropError("the panel says that the effect cannot be shown",
            SelectNewComponent(record, std::max<std::int16_t>(selectedEffectRow(record), 0), true));
}

// How far a bar can go so that it stays between the edges of the window.
std::int16_t inWindow(int place, int end, std::int64_t distance) {
  // With a bar at 200 and the end at 500, a distance of 400 is cut to 260, which stops the bar at
  // 460; a distance of -300 becomes -160, which stops it at 40.
  constexpr int least = 40;
  // Taking place into both limits keeps them in order in a tiny window: at place 20 and end 30
  // both are 20, and the bar stays. The sum is in 64 bits because the distance comes from stored
  // numbers of any size.
  const std::int64_t most = std::max(end - least, place);
  return cut(
      static_cast<int>(std::clamp<std::int64_t>(place + distance, std::min(least, place), most) - place));
}

template <typename T>
T readAtom(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int32_t id) {
  // A missing atom gives the same zeroed value as one that cannot be copied. A caller that must
  // tell the difference looks for the atom first, as restoreLayout does with 'rect'.
  T value{};
  const KMAtom atom = KMFindChildByID_priv(container, parent, type, id, nullptr);
  if (atom)
    dropError("0 when it has another size",
              KMCopyAtomDataToPtr_priv(container, atom, false, sizeof value, &value, nullptr));
  return value;
}

}  // namespace

// Gives the place an item has or would have when shown: one hidden at hiddenItemOffset + 20 comes
// back with left 20. Layout code can therefore reckon with hidden items as with others.
Rect itemRect(DialogRef dialog, std::int16_t item) {
  Rect rect{};
  GetDialogItem(dialog, item, nullptr, nullptr, &rect);
  if (rect.left > hiddenItemOffset / 2) OffsetRect(&rect, -hiddenItemOffset, 0);
  return rect;
}

// The counterpart of itemRect: it takes the visible place and adds the offset again if the item is
// hidden now, so moving an item never shows it.
void placeItem(DialogRef dialog, std::int16_t item, const Rect& rect) {
  Rect now{};
  GetDialogItem(dialog, item, nullptr, nullptr, &now);
  const int hidden = now.left > hiddenItemOffset / 2 ? hiddenItemOffset : 0;
  MoveDialogItem(dialog, item, cut(rect.left + hidden), rect.top);
  SizeDialogItem(dialog, item, cut(rect.right - rect.left), cut(rect.bottom - rect.top));
}

// One item goes and one comes in after item - 1, so the new one takes the same number and those
// behind it keep theirs.
void kmReplaceDialogItem(DialogRef dialog, std::int16_t item, std::int16_t kind, ControlHandle control,
                         const Rect* bounds) {
  RemoveDialogItems(dialog, item, 1, true);
  InsertDialogItem(dialog, cut(item - 1), kind, control, bounds);
}

// Fits the preview into the column under the horizontal bar and centres it there. It reads where
// the bars and the list lie now, so call it after they have moved.
void ResetPreviewLocation(StandardParameterDialogRecord& record) {
  if (!record.showsPreview()) return;
  const Rect bar = itemRect(record.dialog, horizontalBar), list = itemRect(record.dialog, effectListItem),
             side = itemRect(record.dialog, verticalBar), before = itemRect(record.dialog, previewItem);
  // Without a visible horizontal bar the column starts level with the panel.
  const int top = isHidden(record, horizontalBar) ? record.panelRect.top : bar.bottom;
  const int height = std::max(record.panelRect.bottom + 11 - top, 1),
            width = std::max(side.left - 2 - list.left, 1);
  constexpr int usualHeight = 92, usualWidth = 128;
  // The smaller ratio lets the whole preview fit without distortion. A space 184 high and 192 wide
  // gives ratios 2.0 and 1.5; with 1.5 the place becomes 140 high and 194 wide.
  const Fixed scale = std::min(FixRatio(cut(height), usualHeight), FixRatio(cut(width), usualWidth));
  // The product needs 64 bits: 128 times a scale of 256.0 no longer fits in 32. Halves are used so
  // that both sides lie equally far from the centre.
  const auto half = [&](int length) {
    return static_cast<int>((std::int64_t{length} * scale >> 16) + 2) / 2;
  };
  const int middle = (top + record.panelRect.bottom + 13) / 2, centre = (list.left + side.left) / 2;
  const Rect place = rectOf(middle - half(usualHeight), centre - half(usualWidth), middle + half(usualHeight),
                            centre + half(usualWidth));
  eraseAndUpdate(record, grown(before, 2, 2));
  placeItem(record.dialog, previewItem, place);
  eraseAndUpdate(record, grown(place, 2, 2));
  dropError("not every effect draws a preview", tellEffect(record, effectSetPreviewItem, -previewItem));
}

// Both distances are relative to where the bars are now. The totals kept in the record are what
// storeLayout saves and what restoreLayout subtracts.
void AdjustSplitBars(StandardParameterDialogRecord& record, std::int16_t down, std::int16_t right) {
  constexpr std::int16_t outside = -32768;  // let go where it does not count
  if (down == outside || right == outside) return;
  record.columnWidthAdjustment += right;
  // The list grows by whole rows only, rounded towards zero: with cells 18 high, 50 gives 36 and
  // -10 gives 0. Without a list the horizontal bar does not move.
  const int rows = record.list ? cellHeight(record) * (down / cellHeight(record)) : 0;
  // Adds the rounded distance and not the one asked for, so the total matches where the bar really
  // is.
  record.listHeightAdjustment += rows;
  if (right != 0) {
    if (record.list) sizeList(record, right, 0);
    moveBar(record, verticalBar, right, 0, 0, 0);
    moveBar(record, horizontalBar, 0, 0, right, 0);
    ResetPreviewLocation(record);
    // Must come before panelRect changes, or the strip that the panel gives up would keep its old
    // pixels.
    eraseAndUpdate(record, grown(record.panelRect, 12, 15));
    // Only the left edge moves, so what the column gains in width the panel loses.
    record.panelRect.left = cut(record.panelRect.left + right);
    placeItem(record.dialog, panelItem, record.panelRect);
    rebuildPanel(record);
  }
  if (rows != 0) {
    sizeList(record, 0, rows);
    LAutoScroll(record.list);
    moveBar(record, horizontalBar, 0, rows, 0, 0);
    ResetPreviewLocation(record);
    rebuildPanel(record);
  }
}

// Moves everything by the difference from the size last laid out. Pass grew as false when the bars
// get their places afterwards, as restoreLayout does; the list then does not take the added height
// by itself.
void AdjustWindowSize(StandardParameterDialogRecord& record, std::int16_t width, std::int16_t height,
                      bool grew) {
  const int wider = width - record.laidOut.h, higher = height - record.laidOut.v;
  // A Point holds the vertical part first. followWindow compares with this to see whether there is
  // anything to do.
  record.laidOut = {height, width};
  SizeWindow(record.window(), width, height, true);
  eraseAndUpdate(record, grown(record.panelRect, 12, 15));
  record.panelRect.right = cut(record.panelRect.right + wider);
  record.panelRect.bottom = cut(record.panelRect.bottom + higher);
  for (const std::int16_t item : {okButton, cancelButton, openButton, saveButton}) {
    Rect place = itemRect(record.dialog, item);
    // OK and Cancel follow the right edge as well as the bottom, Open and Save only the bottom.
    // The test relies on the first two having the lowest item numbers.
    OffsetRect(&place, item <= cancelButton ? cut(wider) : std::int16_t{0}, cut(higher));
    placeItem(record.dialog, item, place);
  }
  moveBar(record, verticalBar, 0, 0, 0, higher);
  rebuildPanel(record);

  constexpr int leastPanel = 320;
  const int panelWidth = record.panelRect.right - record.panelRect.left;
  // A panel shrunk to 280 gives -40: the vertical bar goes 40 to the left and the panel is 320
  // wide again.
  const int right = wider < 0 && panelWidth < leastPanel ? panelWidth - leastPanel : 0;
  const int overhang = itemRect(record.dialog, previewItem).bottom - record.panelRect.bottom;
  // When the window shrinks, the bar goes up by as much as the preview hangs below the panel, say
  // -30 for bottoms at 410 and 380. AdjustSplitBars then rounds this to whole rows.
  int down = higher < 0 && overhang > 0 ? -overhang : higher > 0 && grew && record.list ? higher : 0;
  if (!record.showsPreview()) down = 0;  // the list has all of the column, see below
  if (down != 0 || right != 0) AdjustSplitBars(record, cut(down), cut(right));
  // Needed even after AdjustSplitBars, which leaves the preview alone when its distances come to
  // 0.
  ResetPreviewLocation(record);
  if (record.list && !record.showsPreview()) {
    const Rect list = itemRect(record.dialog, effectListItem);
    // With the list's top at 20, the panel's bottom at 400 and cells 18 high, 21 rows fit. The
    // item then ends at 20 + 378 + 2 = 400, and its view shows no cut row.
    const int rows = (record.panelRect.bottom - list.top) / cellHeight(record);
    sizeList(record, 0, list.top + rows * cellHeight(record) + 2 - list.bottom);
  }
  Rect all{0, 0, height, width};
  eraseAndUpdate(record, all);
}

// The user may have sized the window on the desktop.
void followWindow(StandardParameterDialogRecord& record) {
  Rect port{};
  GetPortBounds(GetDialogPort(record.dialog), &port);
  const std::int16_t width = cut(port.right - port.left), height = cut(port.bottom - port.top);
  // Costs little when the size is unchanged, as nothing is then laid out or rebuilt.
  if (!(record.laidOut == Point{height, width})) AdjustWindowSize(record, width, height, true);
}

// --- Kept by the client between two dialogs

void storeLayout(const StandardParameterDialogRecord& record, KMAtomContainer container) {
  // Starting afresh keeps a header that was closed since the last time from coming back as open.
  if (const KMAtom old = KMFindChildByID_priv(container, rootAtom, 'fxfx', 1, nullptr))
    dropError("it was just found", KMRemoveAtom_priv(container, old));
  KMAtom all = 0, open = 0;
  if (KMInsertChild_priv(container, rootAtom, 'fxfx', 1, 0, 0, nullptr, &all) != noErr) return;
  Rect bounds{};
  GetWindowBounds(record.window(), contentRegion, &bounds);
  const BigRect stored = bounds;
  // The order gives the atom IDs: 1 for the list's height, 2 for the column's width. restoreLayout
  // reads them by these numbers and with the same types.
  const Big<std::int32_t> adjustments[] = {record.listHeightAdjustment, record.columnWidthAdjustment};
  dropError("what is missing has its usual place next time",
            KMInsertChild_priv(container, all, 'rect', 1, 0, sizeof stored, &stored, nullptr));
  for (std::int32_t i = 0; i < 2; ++i)
    dropError("what is missing has its usual place next time",
              KMInsertChild_priv(container, all, 'spli', i + 1, 0, sizeof adjustments[i], &adjustments[i],
                                 nullptr));
  // The children carry no data. That an atom with the class of a header is there at all means that
  // the header was open.
  if (KMInsertChild_priv(container, all, 'twis', 1, 0, 0, nullptr, &open) != noErr) return;
  for (const EffectListEntry& each : record.entries) {
    if (each.kind == openHeader)
      dropError("what is missing has its usual place next time",
                KMInsertChild_priv(container, open, each.effectClass, 1, 0, 0, nullptr, nullptr));
  }
}

void restoreLayout(StandardParameterDialogRecord& record, KMAtomContainer container) {
  const KMAtom all = container ? KMFindChildByID_priv(container, rootAtom, 'fxfx', 1, nullptr) : 0;
  if (!all) return;
  if (KMFindChildByID_priv(container, all, 'rect', 1, nullptr)) {
    // The displays may be smaller than those on which the window was sized.
    const Rect wanted = placeOnDisplays(readAtom<BigRect>(container, all, 'rect', 1), record.minimumSize);
    Rect before{};
    GetWindowBounds(record.window(), contentRegion, &before);
    // Only the place changes here. The size goes through AdjustWindowSize, so that the items
    // follow it.
    MoveWindow(record.window(), wanted.left, wanted.top, false);
    // The title must stay where the user can reach it.
    const Rect title =
        rectOf(wanted.top - GetMBarHeight() + 2, wanted.left + 2, wanted.top - 2, wanted.right - 2);
    // A title that misses the desktop puts the window back where it was, and size and bars are
    // left alone. The open headers are still restored below.
    if (!RectInRgn(&title, GetGrayRgn())) {
      MoveWindow(record.window(), before.left, before.top, false);
    } else {
      constexpr int largest = hiddenItemOffset / 2;  // items further away would count as hidden
      const int width = std::clamp<int>(wanted.right - wanted.left, record.minimumSize.right, largest),
                height = std::clamp<int>(wanted.bottom - wanted.top, record.minimumSize.bottom, largest);
      AdjustWindowSize(record, cut(width), cut(height), false);
      // To where the bars were, not by as much again.
      std::int32_t down = readAtom<Big<std::int32_t>>(container, all, 'spli', 1),
                   right = readAtom<Big<std::int32_t>>(container, all, 'spli', 2);
      // 0 asks for the usual place and not for no movement, since the adjustment made so far is
      // subtracted below.
      if (!record.showsPreview()) down = 0;
      if (!record.showsPreview() && record.options & parameterDialogForOneEffect) right = 0;
      // AdjustWindowSize may have moved the bars already. With 54 stored and -18 reached by now,
      // the list's bar still has 72 to go.
      AdjustSplitBars(record,
                      inWindow(itemRect(record.dialog, horizontalBar).top, record.panelRect.bottom,
                               std::int64_t{down} - record.listHeightAdjustment),
                      inWindow(itemRect(record.dialog, verticalBar).left, record.panelRect.right,
                               std::int64_t{right} - record.columnWidthAdjustment));
    }
  }
  const KMAtom open = KMFindChildByID_priv(container, all, 'twis', 1, nullptr);
  if (!open || !record.list) return;
  // The count is read anew on each pass, so rows that come in under a header opened here are
  // walked too.
  for (std::int16_t row = 0; row < rowCount(record); ++row) {
    EffectListEntry* const entry = entryOfRow(record, row);
    if (!entry || entry->kind != closedHeader ||
        !KMFindChildByID_priv(container, open, entry->effectClass, 1, nullptr)) {
      continue;
    }
    HandleTwistOpenClose(record, row, twistOpen);
    entry->drawnKind = entry->kind;
  }
  LAutoScroll(record.list);
}
