/*
 * Builds and runs the panel of controls for an effect's parameters inside a dialog of the client,
 * with an animated preview. `makePanel` reads the description into one view per parameter and
 * keeps the panel in a list, while the client gets a plain pointer. Events then go through
 * `handlePanelEvent` and requests through `doAction`, until `endPanel` takes the panel off the
 * list. The values stay in the views until `store` writes them into a container: the dialog's own
 * when the client confirms, a temporary one for each preview.
 */
#include "panel.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "effect.h"
#include "host/clock.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "host/menus.h"
#include "kinemo/dialog_items.h"
#include "kinemo/errors.h"
#include "parameter_views.h"
#include "pixels.h"
#include "rendering.h"

namespace {

// Also the answer to an idle event that has redrawn the preview, so the client goes on handling
// it.
constexpr OSErr notForUs = -2053;

enum Action : std::int32_t {
  confirm = 1,
  setSecondMenu = 2,
  setEditMenu = 3,
  getValues = 4,
  setPreviewItem = 5,    // a number; below 0 the same item lies elsewhere now
  setSourcePicture = 6,  // *SourcePicture
  setUpdateProcedure = 7,
  setTitle = 8,
  getPartMenu = 9,   // &menu
  showPart = 10,     // the number of its item
  drawPreview = 13,  // *PreviewRequest
  restoreLayout = 14,
  storeLayout = 15,
  setEditCallout = 19,
  setSampleTime = 20,
  getShownPart = 22,  // &number
};
// The client passes a pointer to this, so order and sizes of the fields are fixed. The same holds
// for `PreviewRequest`.
struct SourcePicture {
  std::int32_t source;
  PicHandle picture;
};
struct PreviewRequest {
  GWorldPtr world;
  Fixed progress;
};

// Answers 0 when the atom is missing, so a container without 'what' matches no effect.
template <typename T>
T numberAt(KMAtomContainer container, OSType type) {
  Big<T> value{};
  const KMAtom atom = KMFindChildByID(container, rootAtom, type, 1, nullptr);
  if (atom) KMCopyAtomDataToPtr(container, atom, false, sizeof value, &value, nullptr);
  return value;
}

// Replaces the data of an atom that is there, so that storing twice leaves one atom for each
// value.
OSErr setAtom(KMAtomContainer container, OSType type, std::int32_t id, std::int32_t size, const void* data) {
  const KMAtom atom = KMFindChildByID(container, rootAtom, type, id, nullptr);
  return atom ? KMSetAtomData(container, atom, size, data)
              : KMInsertChild(container, rootAtom, type, id, 0, size, data, nullptr);
}

}  // namespace

// Timers of the client run while a slider follows the mouse, and may end the panel: who calls holds it.
struct EffectPanel : std::enable_shared_from_this<EffectPanel> {
  EffectPanel(KMAtomContainer description, KMAtomContainer edited, DialogRef shownIn, const Rect& area);
  ~EffectPanel();

  void leaveDialog();
  void show(std::size_t part);
  MenuRef partMenu();

  // Into the container.
  OSErr store(KMAtomContainer container) const;
  Frame preview(int width, int height, double progress) const;
  void drawPreviewItem();
  // Three seconds from the start to the end, in thirty steps.
  static int stepNow() { return static_cast<int>(TickCount() % 180 / 6); }

  const OSType type;
  const int sources;
  // The step drawn last. -1 equals no step, so the first idle event draws.
  int shownStep = -1;
  // Set once the panel has left the dialog; a slider that is still being followed learns from it
  // that it must stop.
  bool isOver = false;
  const DialogRef dialog;
  const KMAtomContainer parameters;  // the dialog's
  // Entry i belongs to parameter i + 1. An entry can be NULL and must keep its place, or the
  // numbers after it would shift.
  std::vector<std::unique_ptr<ParameterView>> values;
  // As many parameters as find room are seen at once.
  std::vector<std::size_t> parts;  // the first parameter of each
  std::size_t shownPart = 0;
  // Made when first asked for, and ours to dispose of.
  MenuRef menu = nullptr;
  PanelLines lines;
  std::int16_t previewItem = 0;
  LentHandle pictures[2];  // the client's

 private:
  void divide();
};

namespace {

// The host's drawing procedures know only the dialog.
std::vector<std::shared_ptr<EffectPanel>>& panels() {
  static auto& all = *new std::vector<std::shared_ptr<EffectPanel>>;
  return all;
}
void drawPreviewOf(DialogRef dialog, std::int16_t item) {
  const auto found = std::ranges::find_if(
      panels(), [&](const auto& each) { return each->dialog == dialog && each->previewItem == item; });
  if (found == panels().end()) return;
  // Keeps the panel alive should it be taken off the list while it draws.
  const std::shared_ptr<EffectPanel> panel = *found;
  panel->drawPreviewItem();
}

}  // namespace

EffectPanel::EffectPanel(KMAtomContainer description, KMAtomContainer edited, DialogRef shownIn,
                         const Rect& area)
    : type(numberAt<OSType>(description, 'what')),
      sources(std::clamp(numberAt<std::int32_t>(description, 'srcs'), 1, 2)),
      dialog(shownIn),
      parameters(edited),
      lines(shownIn, area) {
  // Values of another effect mean something else.
  const KMAtomContainer now = numberAt<OSType>(edited, 'what') == type ? edited : nullptr;
  const std::int16_t count = KMCountChildrenOfType(description, rootAtom, 'parm');
  for (const std::int16_t id : upTo(count)) values.push_back(ParameterView::make(description, id, now));
  // `show` needs the parts. Without any parameters there are none, and it does nothing.
  divide();
  show(0);
}

EffectPanel::~EffectPanel() {
  // Has no further effect after `endPanel`, except for a panel that never came that far.
  leaveDialog();
  if (!menu) return;
  DeleteMenu(GetMenuID(menu));
  DisposeMenu(menu);
}

void EffectPanel::leaveDialog() {
  isOver = true;
  lines.clear();
  // With the item set to 0, a second call leaves the drawing procedure alone. The window may be
  // gone before the panel is.
  const std::int16_t preview = std::exchange(previewItem, std::int16_t{0});
  if (preview && IsValidWindow(GetDialogWindow(dialog)))
    withoutExceptions([&] { SetDialogItemDrawProc(dialog, preview, nullptr); });
}

void EffectPanel::divide() {
  int used = 0;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (!values[i]) continue;
    const int height =
        PanelLines::lineHeight + values[i]->rows(lines.height()) * PanelLines::rowHeight + PanelLines::gap;
    // The gap below the last parameter need not fit. With a height of 100, a gap of 10 and
    // parameters that take 55 with their gap, two fit exactly (55 + 55 - 10) and the third begins
    // a new part. One that is too tall for the panel gets a part to itself, so no part is empty.
    if (parts.empty() || used + height - PanelLines::gap > lines.height()) {
      parts.push_back(i);
      used = 0;
    }
    used += height;
  }
}

void EffectPanel::show(std::size_t part) {
  if (part >= parts.size()) return;
  for (const auto& each : values) {
    if (each) each->hide();
  }
  lines.clear();
  shownPart = part;
  // A part ends where the next one begins, the last one with the last parameter.
  const std::size_t end = part + 1 < parts.size() ? parts[part + 1] : values.size();
  for (std::size_t i = parts[part]; i < end; ++i) {
    if (values[i]) values[i]->show(lines);
  }
}

// NULL when all parameters are seen. Each item has the name of the first parameter there.
MenuRef EffectPanel::partMenu() {
  if (menu || parts.size() < 2) return menu;
  std::vector<std::string> texts;
  for (const std::size_t first : parts) {
    const ConstStr255Param name = values[first]->name();
    // The texts keep the length byte in front, hence one byte more than the name has.
    texts.emplace_back(reinterpret_cast<const char*>(name), name[0] + 1u);
  }
  return menu = newPopUpMenu(texts);
}

OSErr EffectPanel::store(KMAtomContainer container) const {
  // The values of another effect have the same numbers and would be taken for ours. The index is
  // always 1 because the remaining atoms move up after each removal.
  if (numberAt<OSType>(container, 'what') != type) {
    while (const KMAtom old = KMFindChildByIndex(container, rootAtom, 'valu', 1, nullptr))
      if (const OSErr error = KMRemoveAtom(container, old)) return error;
  }
  const Big<OSType> effect = type;
  OSErr error = setAtom(container, 'what', 1, sizeof effect, &effect);
  for (std::size_t i = 0; i < values.size() && error == noErr; ++i) {
    if (!values[i]) continue;
    const std::string& value = values[i]->value();
    // The number under which the effect later asks for the value.
    error = setAtom(container, 'valu', static_cast<std::int32_t>(i + 1),
                    static_cast<std::int32_t>(value.size()), value.data());
  }
  return error;
}

Frame EffectPanel::preview(int width, int height, double progress) const {
  std::vector<Frame> from;
  for (int i = 0; i < sources; ++i)
    from.push_back(samplePicture(reinterpret_cast<PicHandle>(pictures[i].get()), i, width, height));
  // What is answered when the container cannot be made or filled.
  Frame shown = from[0];
  OwnedHandle now;
  if (KMNewAtomContainer(now.out()) != noErr) return shown;
  // Renders with the values as they stand in the controls; the dialog's container stays unchanged
  // until the client confirms.
  if (store(now) == noErr)
    dropError("the first picture is shown as it is", renderEffect(type, now, from, progress, &shown));
  return shown;
}

void EffectPanel::drawPreviewItem() {
  withoutExceptions([&] {
    Rect place{};
    GetDialogItem(dialog, previewItem, nullptr, nullptr, &place);
    const int width = place.right - place.left, height = place.bottom - place.top;
    // Remembered so that idle events draw again only when the step changes. Tick 100 is step 16, a
    // progress of 16 / 30; the last step is 29, so the preview starts over just before 1.
    shownStep = stepNow();
    if (width > 0 && height > 0)
      drawPixels(preview(width, height, shownStep / 30.0), GetDialogPort(dialog), place);
  });
}

OSErr makePanel(KMAtomContainer description, KMAtomContainer parameters, std::uint32_t, DialogRef dialog,
                std::int16_t item, EffectPanel** out) {
  return withoutExceptions([&]() -> OSErr {
    *out = nullptr;
    if (!description || !parameters || !dialog) return paramErr;
    Rect area{};
    GetDialogItem(dialog, item, nullptr, nullptr, &area);
    // The list owns the panel. When building it fails, nothing is added and the client's pointer
    // stays NULL.
    panels().push_back(std::make_shared<EffectPanel>(description, parameters, dialog, area));
    *out = panels().back().get();
    return noErr;
  });
}

OSErr endPanel(EffectPanel* panel) {
  if (!panel) return noErr;
  // The list may hold the last reference; without this one the panel would be gone before
  // `leaveDialog`. A mouse press still being handled holds its own, and the panel then lasts until
  // that returns.
  const std::shared_ptr<EffectPanel> held = panel->shared_from_this();
  std::erase(panels(), held);
  panel->leaveDialog();
  return noErr;
}

OSErr handlePanelEvent(EventRecord* event, EffectPanel* panel) {
  if (!panel) return notForUs;
  // While the mouse is followed, a timer of the client can call `endPanel`; the members are still
  // read after that.
  const std::shared_ptr<EffectPanel> held = panel->shared_from_this();
  const WindowRef window = GetDialogWindow(panel->dialog);
  const bool isPreviewOld = panel->previewItem && panel->shownStep != EffectPanel::stepNow();
  if (event->what == eventNull && isPreviewOld && IsWindowVisible(window)) panel->drawPreviewItem();
  if (event->what != eventMouseDown) return notForUs;
  WindowRef hit = nullptr;
  if (FindWindow(event->where, &hit) != inContent || hit != window) return notForUs;
  Point where = event->where;
  GlobalToLocal(&where);
  ControlRef control = nullptr;
  if (!FindControl(where, window, &control)) return notForUs;
  const auto pressed =
      std::ranges::find_if(panel->values, [&](const auto& each) { return each && each->has(control); });
  if (pressed == panel->values.end()) return notForUs;
  (*pressed)->track(control, where, [&] {
    // `previewItem` is 0 once the panel has left the dialog, so nothing is drawn there any more.
    if (panel->previewItem) panel->drawPreviewItem();
    return !panel->isOver;
  });
  return noErr;
}

OSErr doAction(EffectPanel* panel, std::int32_t action, Word parameter) {
  return withoutExceptions([&]() -> OSErr {
    if (!panel) return unimplementedEntry;
    switch (action) {
      case confirm:
        return panel->store(panel->parameters);
      case getValues:
        return panel->store(parameter.to<KMAtomContainer>());
      case setPreviewItem:
        // The sign only says that the item has moved; its number is the same.
        panel->previewItem = static_cast<std::int16_t>(std::abs(parameter.to<std::int32_t>()));
        SetDialogItemDrawProc(panel->dialog, panel->previewItem, drawPreviewOf);
        return noErr;
      case setSourcePicture: {
        const auto& given = *parameter.to<const SourcePicture*>();
        // Sources count from 1; other numbers are ignored without an error.
        if (given.source == 1 || given.source == 2)
          panel->pictures[given.source - 1] = LentHandle(reinterpret_cast<Handle>(given.picture));
        return noErr;
      }
      case setUpdateProcedure:
      case setEditCallout:
      case setSampleTime:
        return noErr;  // nothing here runs events or edits texts
      case setSecondMenu:
      case setEditMenu:
      case setTitle:
      case restoreLayout:
      case storeLayout:
        return noErr;  // the dialog has done it
      case getPartMenu:
        *parameter.to<MenuRef*>() = panel->partMenu();
        return noErr;
      case showPart:
        // Menu items count from 1: item 3 is part 2. Zero and less show the first part, and `show`
        // ignores numbers past the last.
        panel->show(static_cast<std::size_t>(std::max(parameter.to<std::int32_t>(), 1) - 1));
        return noErr;
      case getShownPart:
        *parameter.to<std::int32_t*>() = static_cast<std::int32_t>(panel->shownPart + 1);
        return noErr;
      case drawPreview: {
        const auto& wanted = *parameter.to<const PreviewRequest*>();
        Rect bounds{};
        GetPortBounds(wanted.world, &bounds);
        // The client chooses size and moment here: a progress of 0x8000 is 0.5, whatever step the
        // dialog's own preview has reached.
        drawPixels(
            panel->preview(bounds.right - bounds.left, bounds.bottom - bounds.top, wanted.progress / 65536.0),
            wanted.world, bounds);
        return noErr;
      }
      default:
        return unimplementedEntry;
    }
  });
}
