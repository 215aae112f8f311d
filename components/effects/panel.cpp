#include "panel.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "effect.h"
#include "host/clock.h"
#include "host/controls.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/dialog_items.h"
#include "pixels.h"
#include "rendering.h"

namespace {

constexpr OSErr notForUs = -2053, codecCannot = -8962;
constexpr std::int16_t sliderSteps = 1000;

enum Action : std::int32_t {
  confirm = 1,
  setSecondMenu = 2,
  setEditMenu = 3,
  getValues = 4,
  setPreviewItem = 5,    // a number; below 0 the same item lies elsewhere now
  setSourcePicture = 6,  // *SourcePicture
  setUpdateProcedure = 7,
  setTitle = 8,
  drawPreview = 13,  // *PreviewRequest
  restoreLayout = 14,
  storeLayout = 15,
  setEditCallout = 19,
  setSampleTime = 20,
};
struct SourcePicture {
  std::int32_t source;
  PicHandle picture;
};
struct PreviewRequest {
  GWorldPtr world;
  Fixed progress;
};

std::int16_t at(int value) { return static_cast<std::int16_t>(value); }

// The controls of one parameter: a slider, one for each part of a colour, or a button for each choice.
struct Parameter {
  OSType kind;
  double least, most;
  std::vector<ControlRef> controls;
  ControlRef number = nullptr;  // the slider's value in digits

  double sliderValue() const {
    return least + GetControlValue(controls[0]) / double{sliderSteps} * (most - least);
  }
  void showNumber() const {
    if (!number) return;
    constexpr double isCoarse = 20;
    Str255 text;
    kmConvertDoubleToString(most - least > isCoarse ? std::round(sliderValue()) : sliderValue(), text,
                            most - least > isCoarse ? 0 : 2);
    SetControlTitle(number, text);
  }
};

class Description {
 public:
  Description(KMAtomContainer all, KMAtom parameter) : all_(all), parameter_(parameter) {}
  OSType code(OSType type) const { return read<Big<OSType>>(type); }
  std::int32_t whole(OSType type) const { return read<Big<std::int32_t>>(type); }
  double number(OSType type) const { return whole(type) / 65536.0; }
  bool text(OSType type, std::int32_t id, Str255 out) const {
    std::int32_t size = 0;
    out[0] = 0;
    const KMAtom atom = KMFindChildByID(all_, parameter_, type, id, nullptr);
    if (!atom || KMCopyAtomDataToPtr(all_, atom, true, 256, out, &size) != noErr || size < 1) return false;
    out[0] = static_cast<std::uint8_t>(std::min<std::int32_t>(out[0], size - 1));
    return true;
  }

 private:
  template <typename T>
  T read(OSType type) const {
    T value{};
    const KMAtom atom = KMFindChildByID(all_, parameter_, type, 1, nullptr);
    if (atom) KMCopyAtomDataToPtr(all_, atom, false, sizeof value, &value, nullptr);
    return value;
  }
  const KMAtomContainer all_;
  const KMAtom parameter_;
};

OSErr setAtom(KMAtomContainer container, OSType type, std::int32_t id, std::int32_t size, const void* data) {
  const KMAtom atom = KMFindChildByID(container, rootAtom, type, id, nullptr);
  return atom ? KMSetAtomData(container, atom, size, data)
              : KMInsertChild(container, rootAtom, type, id, 0, size, data, nullptr);
}

}  // namespace

// Timers of the client run while a slider follows the mouse, and may end the panel: who calls holds it.
struct EffectPanel : std::enable_shared_from_this<EffectPanel> {
  EffectPanel(const Description& effect, DialogRef shownIn, KMAtomContainer edited)
      : type(effect.code('what')),
        sources(std::clamp(effect.whole('srcs'), 1, 2)),
        dialog(shownIn),
        parameters(edited) {}
  ~EffectPanel() { leaveDialog(); }

  void leaveDialog() {
    isOver = true;
    const std::vector<ControlRef> controls = std::exchange(all, {});
    const std::int16_t preview = std::exchange(previewItem, std::int16_t{0});
    if (!IsValidWindow(GetDialogWindow(dialog))) return;
    // Their windows may lack the memory to draw what they covered.
    for (const ControlRef each : controls) withoutExceptions([&] { DisposeControl(each); });
    if (preview) withoutExceptions([&] { SetDialogItemDrawProc(dialog, preview, nullptr); });
  }
  void build(KMAtomContainer description, const Rect& area);
  ControlRef add(std::int16_t type, const Rect& place, ConstStr255Param title, double value,
                 std::int16_t most);
  void addParameter(const Description& parameter, std::int16_t id, const Rect& area, int* top);

  // Into the container.
  OSErr store(KMAtomContainer container) const;
  Frame preview(int width, int height, double progress) const;
  void drawPreviewItem();
  // Three seconds from the start to the end, in thirty steps.
  static int stepNow() { return static_cast<int>(TickCount() % 180 / 6); }
  bool hasValuesOf(KMAtomContainer container) const {
    return Description(container, rootAtom).code('what') == type;
  }

  const OSType type;
  const int sources;
  int shownStep = -1;
  bool isOver = false;
  const DialogRef dialog;
  const KMAtomContainer parameters;  // the dialog's
  std::vector<Parameter> values;
  std::vector<ControlRef> all;
  std::int16_t previewItem = 0;
  LentHandle pictures[2];  // the client's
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
  const std::shared_ptr<EffectPanel> panel = *found;
  panel->drawPreviewItem();
}

}  // namespace

ControlRef EffectPanel::add(std::int16_t type, const Rect& place, ConstStr255Param title, double value,
                            std::int16_t most) {
  const ControlRef control = NewControl(GetDialogWindow(dialog), &place, title, true,
                                        at(static_cast<int>(value * most + 0.5)), 0, most, type, {});
  if (control) all.push_back(control);
  return control;
}

void EffectPanel::addParameter(const Description& parameter, std::int16_t id, const Rect& area, int* top) {
  constexpr int lineHeight = 16, rowHeight = 20;
  // Those of another effect mean something else.
  const KMAtomContainer now = hasValuesOf(parameters) ? parameters : nullptr;
  Parameter made{parameter.code('kind'), parameter.number('mini'), parameter.number('maxi'), {}};
  const double usual = parameter.number('dflt');
  Str255 text;
  parameter.text('name', 1, text);
  add(staticText, {at(*top), area.left, at(*top + lineHeight), area.right}, text, 0, 0);
  *top += lineHeight;
  const auto row = [&] {
    const Rect place{at(*top), at(area.left + 8), at(*top + lineHeight),
                     at(std::min(area.right, at(area.left + 240)))};
    *top += rowHeight;
    return place;
  };
  // Right of the slider in the last row.
  const auto note = [&](ConstStr255Param words) {
    const int left = area.left + 248;
    const Rect place{at(*top - rowHeight), at(left), at(*top - rowHeight + lineHeight), area.right};
    return left < area.right ? add(staticText, place, words, 0, 0) : nullptr;
  };
  if (made.kind == EffectParameter::color) {
    const RGBColor color = colorIn(now, id);
    const struct {
      const char* name;
      std::uint16_t value;
    } parts[] = {{"\3Red", color.red}, {"\5Green", color.green}, {"\4Blue", color.blue}};
    for (const auto& part : parts) {
      made.controls.push_back(add(slider, row(), nullptr, part.value / 65535.0, sliderSteps));
      note(reinterpret_cast<ConstStr255Param>(part.name));
    }
  } else if (made.kind == EffectParameter::choice) {
    const int chosen = static_cast<int>(numberIn(now, id, usual));
    for (int i = 0; parameter.text('list', i + 1, text); ++i)
      made.controls.push_back(add(radioButton, row(), text, i == chosen, 1));
  } else {
    const double range = std::max(made.most - made.least, 1e-6);
    made.controls.push_back(
        add(slider, row(), nullptr,
            (std::clamp(numberIn(now, id, usual), made.least, made.most) - made.least) / range, sliderSteps));
    if (made.controls[0]) made.number = note(nullptr);
    made.showNumber();
  }
  *top += 4;
  values.push_back(std::move(made));
}

void EffectPanel::build(KMAtomContainer description, const Rect& area) {
  int top = area.top;
  const std::int16_t count = KMCountChildrenOfType(description, rootAtom, 'parm');
  for (std::int16_t id = 1; id <= count; ++id) {
    if (const KMAtom atom = KMFindChildByID(description, rootAtom, 'parm', id, nullptr))
      addParameter({description, atom}, id, area, &top);
  }
}

OSErr EffectPanel::store(KMAtomContainer container) const {
  if (!hasValuesOf(container)) {
    while (const KMAtom old = KMFindChildByIndex(container, rootAtom, 'valu', 1, nullptr))
      if (const OSErr error = KMRemoveAtom(container, old)) return error;
  }
  const Big<OSType> effect = type;
  OSErr error = setAtom(container, 'what', 1, sizeof effect, &effect);
  std::int32_t id = 0;
  for (const Parameter& each : values) {
    ++id;
    if (error != noErr) break;
    if (std::ranges::count(each.controls, nullptr)) continue;
    const auto share = [](ControlRef control) { return GetControlValue(control) / double{sliderSteps}; };
    if (each.kind == EffectParameter::color) {
      Big<std::uint16_t> parts[3];
      for (std::size_t i = 0; i < 3; ++i)
        parts[i] = static_cast<std::uint16_t>(share(each.controls[i]) * 65535);
      error = setAtom(container, 'valu', id, sizeof parts, parts);
      continue;
    }
    double value = 0;
    if (each.kind == EffectParameter::choice) {
      for (std::size_t i = 0; i < each.controls.size(); ++i) {
        if (GetControlValue(each.controls[i])) value = static_cast<double>(i);
      }
    } else {
      value = each.sliderValue();
    }
    const Big<Fixed> stored = X2Fix(value);
    error = setAtom(container, 'valu', id, sizeof stored, &stored);
  }
  return error;
}

Frame EffectPanel::preview(int width, int height, double progress) const {
  std::vector<Frame> from;
  for (int i = 0; i < sources; ++i)
    from.push_back(samplePicture(reinterpret_cast<PicHandle>(pictures[i].get()), i, width, height));
  Frame shown = from[0];
  OwnedHandle now;
  if (KMNewAtomContainer(now.out()) != noErr) return shown;
  if (store(now) == noErr) renderEffect(type, now, from, progress, &shown);
  return shown;
}

void EffectPanel::drawPreviewItem() {
  withoutExceptions([&] {
    Rect place{};
    GetDialogItem(dialog, previewItem, nullptr, nullptr, &place);
    const int width = place.right - place.left, height = place.bottom - place.top;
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
    const auto panel = std::make_shared<EffectPanel>(Description(description, rootAtom), dialog, parameters);
    panel->build(description, area);
    panels().push_back(panel);
    *out = panel.get();
    return noErr;
  });
}

OSErr endPanel(EffectPanel* panel) {
  if (!panel) return noErr;
  const std::shared_ptr<EffectPanel> held = panel->shared_from_this();
  std::erase(panels(), held);
  panel->leaveDialog();
  return noErr;
}

namespace {

// The slider's knob is where the mouse is, until the button is let go, and the preview shows what it does.
void followMouse(ControlRef slider, const Parameter& parameter, EffectPanel& panel) {
  constexpr int edge = 8;
  Rect place{};
  GetControlBounds(slider, &place);
  const int room = std::max(place.right - place.left - 2 * edge, 1);
  for (bool isDown = true; isDown;) {
    isDown = WaitMouseUp();
    Point mouse{};
    GetMouse(&mouse);
    const std::int16_t value = at(std::clamp(mouse.h - place.left - edge, 0, room) * sliderSteps / room);
    if (value != GetControlValue(slider)) {
      SetControlValue(slider, value);
      parameter.showNumber();
      if (panel.previewItem) panel.drawPreviewItem();
    }
    if (isDown) RunEventLoop(1.0 / 60);
    if (panel.isOver) return;
  }
}

}  // namespace

OSErr handlePanelEvent(EventRecord* event, EffectPanel* panel) {
  if (!panel) return notForUs;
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
  for (const Parameter& each : panel->values) {
    if (std::ranges::find(each.controls, control) == each.controls.end()) continue;
    if (each.kind != EffectParameter::choice) {
      followMouse(control, each, *panel);
      return noErr;
    }
    if (!TrackControl(control, where) || panel->isOver) return noErr;
    for (const ControlRef other : each.controls) SetControlValue(other, other == control);
    return noErr;
  }
  return notForUs;
}

OSErr doAction(EffectPanel* panel, std::int32_t action, Word parameter) {
  return withoutExceptions([&]() -> OSErr {
    if (!panel) return codecCannot;
    switch (action) {
      case confirm:
        return panel->store(panel->parameters);
      case getValues:
        return panel->store(parameter.to<KMAtomContainer>());
      case setPreviewItem:
        panel->previewItem = at(std::abs(parameter.to<std::int32_t>()));
        SetDialogItemDrawProc(panel->dialog, panel->previewItem, drawPreviewOf);
        return noErr;
      case setSourcePicture: {
        const auto& given = *parameter.to<const SourcePicture*>();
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
      case drawPreview: {
        const auto& wanted = *parameter.to<const PreviewRequest*>();
        Rect bounds{};
        GetPortBounds(wanted.world, &bounds);
        drawPixels(
            panel->preview(bounds.right - bounds.left, bounds.bottom - bounds.top, wanted.progress / 65536.0),
            wanted.world, bounds);
        return noErr;
      }
      default:
        return codecCannot;
    }
  });
}
