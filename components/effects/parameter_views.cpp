/*
 * Reads a parameter's name, kind, limits and value out of a description container and builds the
 * controls that show and change it. ParameterView::make picks the class for the kind, show() asks
 * PanelLines for the controls from top to bottom, and track() follows a press on one of them. The
 * value stays in value_ as the stored big-endian bytes, which track() rewrites before it calls
 * `changed`. PanelLines owns the controls and disposes of them; a view only remembers which are
 * its own until hide().
 */
#include "parameter_views.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "effect.h"
#include "host/cut.h"
#include "host/errors.h"
#include "host/events.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "host/menus.h"
#include "kinemo/dialog_items.h"

namespace {

constexpr std::int16_t sliderSteps = 1000;

template <typename T>
std::string bytesOf(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
// Missing bytes count as 0 and surplus ones are ignored: an empty string reads as 0, and the two
// bytes 00 05 read as Big<Fixed> give 0x00050000.
template <typename T>
T read(const std::string& bytes) {
  T value{};
  std::memcpy(static_cast<void*>(&value), bytes.data(), std::min(bytes.size(), sizeof value));
  return value;
}

std::string atomIn(KMAtomContainer container, KMAtom parent, OSType type, std::int32_t id) {
  void* data = nullptr;
  std::int32_t size = 0;
  const KMAtom atom = container ? KMFindChildByID(container, parent, type, id, nullptr) : 0;
  if (!atom || KMGetAtomDataPtr(container, atom, &size, &data) != noErr) return {};
  return {static_cast<const char*>(data), static_cast<std::size_t>(size)};
}
// With its length byte, and a 0 behind it.
std::string textIn(KMAtomContainer container, KMAtom parent, OSType type, std::int32_t id) {
  std::string text = atomIn(container, parent, type, id);
  if (text.empty()) return {};
  // The length byte may claim more than the atom holds. A 9 in front of three letters keeps the
  // four bytes there are, and the next line turns the 9 into 3.
  text.resize(std::min<std::size_t>(text.size(), static_cast<std::uint8_t>(text[0]) + 1u));
  text[0] = static_cast<char>(text.size() - 1);
  return text + '\0';
}
ConstStr255Param textOf(const std::string& text) { return reinterpret_cast<ConstStr255Param>(text.c_str()); }

// The slider's knob is where the mouse is, until the button is let go. `changed` hears of each step.
void followMouse(ControlRef slider, const std::function<bool()>& changed) {
  constexpr int edge = 8;
  Rect place{};
  GetControlBounds(slider, &place);
  // At least 1, since the position is divided by it. A slider 216 wide has room 200, and a mouse
  // 58 from its left gives (58 - 8) * 1000 / 200 = 250.
  const int room = std::max(place.right - place.left - 2 * edge, 1);
  for (bool isDown = true; isDown;) {
    // The button is asked before the mouse, so the round that sees it released still takes in the
    // last position.
    isDown = WaitMouseUp();
    Point mouse{};
    GetMouse(&mouse);
    const std::int16_t value = cut(std::clamp(mouse.h - place.left - edge, 0, room) * sliderSteps / room);
    if (value != GetControlValue(slider)) {
      SetControlValue(slider, value);
      if (!changed()) return;
    }
    if (isDown) RunEventLoop(1.0 / 60);
    // The slider may have been disposed of while the event loop ran, and the next round would use
    // it.
    if (!IsValidView(slider)) return;
  }
}
double shareOf(ControlRef slider) { return GetControlValue(slider) / double{sliderSteps}; }
std::int16_t stepsFor(double share) { return cut(std::lround(std::clamp(share, 0.0, 1.0) * sliderSteps)); }

// A slider for a 16.16 number. A stored value keeps its full precision until the knob moves, as
// followMouse reports only a step that differs.
class Number : public ParameterView {
 public:
  // Limits that are equal or reversed still give a small positive range, because addControls
  // divides by it.
  Number(std::string name, std::string value, double least, double most)
      : ParameterView(std::move(name), std::move(value)),
        least_(least),
        range_(std::max(most - least, 1e-6)) {}
  int rows(int) const override { return 1; }
  void track(ControlRef control, Point, const std::function<bool()>& changed) override {
    followMouse(control, [&] {
      // With least 0, range 100 and the knob at 250 this stores 25.0, which is 0x00190000.
      value_ = bytesOf(Big<Fixed>(X2Fix(least_ + shareOf(control) * range_)));
      showDigits();
      return changed();
    });
  }

 private:
  double number() const { return read<Big<Fixed>>(value_) / 65536.0; }
  void addControls(PanelLines& lines) override {
    controls_.push_back(
        lines.addRow(sliderControl, nullptr, stepsFor((number() - least_) / range_), 0, sliderSteps));
    digits_ = lines.addNote(nullptr);
    showDigits();
  }
  void showDigits() const {
    if (!digits_) return;
    constexpr double isCoarse = 20;
    const bool isWhole = range_ > isCoarse;
    Str255 text;
    kmConvertDoubleToString(isWhole ? std::round(number()) : number(), text, isWhole ? 0 : 2);
    SetControlTitle(digits_, text);
  }

  const double least_, range_;
  ControlRef digits_ = nullptr;
};

class Color : public ParameterView {
 public:
  Color(std::string name, std::string value) : ParameterView(std::move(name), std::move(value)) {}
  int rows(int) const override { return parts; }
  void track(ControlRef control, Point, const std::function<bool()>& changed) override {
    // addControls pushes one entry for each part, even a null one, so the place in controls_ is
    // the number of the part. The control has to be one of them.
    const auto part = static_cast<std::size_t>(std::ranges::find(controls_, control) - controls_.begin());
    followMouse(control, [&] {
      // The whole color is read and written back, so the other two parts stay as they are. A knob
      // at 500 stores 0x8000.
      auto color = read<Stored>(value_);
      color.parts[part] = static_cast<std::uint16_t>(std::lround(shareOf(control) * 0xFFFF));
      value_ = bytesOf(color);
      return changed();
    });
  }

 private:
  static constexpr int parts = 3;
  struct Stored {
    Big<std::uint16_t> parts[Color::parts];
  };
  void addControls(PanelLines& lines) override {
    const auto color = read<Stored>(value_);
    constexpr const char* names[parts] = {"\3Red", "\5Green", "\4Blue"};
    for (int i = 0; i < parts; ++i) {
      controls_.push_back(
          lines.addRow(sliderControl, nullptr, stepsFor(color.parts[i] / 65535.0), 0, sliderSteps));
      // Has to follow its own addRow, since a note goes beside the last row.
      lines.addNote(reinterpret_cast<ConstStr255Param>(names[i]));
    }
  }
};

// A button for each, or a menu where there is no room for them.
class Choice : public ParameterView {
 public:
  Choice(std::string name, std::string value, std::vector<std::string> texts)
      : ParameterView(std::move(name), std::move(value)), texts_(std::move(texts)) {}
  ~Choice() override {
    if (!menu_) return;
    DeleteMenu(GetMenuID(menu_));
    DisposeMenu(menu_);
  }
  int rows(int panelHeight) const override {
    const int all = static_cast<int>(texts_.size());
    return fits(panelHeight) ? all : 1;
  }
  void track(ControlRef control, Point where, const std::function<bool()>& changed) override {
    // menu_ outlives hide(), so it alone does not tell whether the pop-up button or the radio
    // buttons are shown now.
    const bool isMenu = controls_.size() == 1 && menu_;
    if (!TrackControl(control, where) || !IsValidView(control)) return;
    const auto pressed = std::ranges::find(controls_, control) - controls_.begin();
    // Menu items count from 1 but the stored choice from 0: the third item is stored as
    // 0x00020000.
    const std::ptrdiff_t now = isMenu ? GetControlValue(control) - 1 : pressed;
    value_ = bytesOf(Big<Fixed>(static_cast<Fixed>(now) << 16));
    if (!isMenu) {
      for (const ControlRef other : controls_) SetControlValue(other, other == control);
    }
    changed();
  }

 private:
  bool fits(int panelHeight) const {
    return PanelLines::lineHeight + static_cast<int>(texts_.size()) * PanelLines::rowHeight <= panelHeight;
  }
  int chosen() const { return read<Big<Fixed>>(value_) >> 16; }
  void addControls(PanelLines& lines) override {
    if (!fits(lines.height()) && makeMenu()) {
      constexpr std::int16_t asWideAsItsBounds = 8;
      // A pop-up button takes its menu's ID as the minimum and its title's width as the maximum
      // when it is made, so the chosen item is set in a call of its own.
      const ControlRef button =
          lines.addRow(popUpButtonOldStyle + asWideAsItsBounds, nullptr, 0, GetMenuID(menu_), 0);
      if (button) SetControlValue(button, cut(chosen() + 1));
      controls_.push_back(button);
      return;
    }
    for (std::size_t i = 0; i < texts_.size(); ++i)
      controls_.push_back(
          lines.addRow(radioButton, textOf(texts_[i]), static_cast<int>(i) == chosen(), 0, 1));
  }
  bool makeMenu() {
    if (menu_) return true;
    menu_ = newPopUpMenu(texts_);
    return menu_ != nullptr;
  }

  const std::vector<std::string> texts_;
  MenuRef menu_ = nullptr;
};

}  // namespace

MenuRef newPopUpMenu(const std::vector<std::string>& texts) {
  // The search finds only menus in the menu list, so InsertMenu below also keeps the next pop-up
  // from taking the same ID. Three at once get 20000, 20001 and 20002 if those are free.
  std::int16_t id = 20000;
  while (GetMenuHandle(id)) ++id;
  const MenuRef menu = NewMenu(id, reinterpret_cast<ConstStr255Param>(""));
  if (!menu) return nullptr;
  for (std::size_t i = 0; i < texts.size(); ++i)
    InsertMenuItemText(menu, textOf(texts[i]), static_cast<std::uint16_t>(i));
  InsertMenu(menu, -1);
  return menu;
}

std::unique_ptr<ParameterView> ParameterView::make(KMAtomContainer description, std::int16_t id,
                                                   KMAtomContainer parameters) {
  const KMAtom atom = KMFindChildByID(description, rootAtom, 'parm', id, nullptr);
  if (!atom) return nullptr;
  const auto number = [&](OSType type) { return read<Big<Fixed>>(atomIn(description, atom, type, 1)); };
  const OSType kind = read<Big<OSType>>(atomIn(description, atom, 'kind', 1));
  std::string name = textIn(description, atom, 'name', 1), value = atomIn(parameters, rootAtom, 'valu', id);
  // Length 0 and the 0 behind it, so that name() still points at a proper empty title.
  if (name.empty()) name = std::string(2, '\0');
  if (kind == EffectParameter::color) {
    if (value.empty()) value = std::string(6, '\0');
    return std::make_unique<Color>(std::move(name), std::move(value));
  }
  if (value.empty()) value = bytesOf(number('dflt'));
  if (kind != EffectParameter::choice)
    return std::make_unique<Number>(std::move(name), std::move(value), number('mini') / 65536.0,
                                    number('maxi') / 65536.0);
  std::vector<std::string> texts;
  // Texts are numbered from 1, and the first missing one ends the list. An empty text that has its
  // length byte comes back as two zero bytes and counts.
  for (std::int32_t i = 1;; ++i) {
    std::string text = textIn(description, atom, 'list', i);
    if (text.empty()) break;
    texts.push_back(std::move(text));
  }
  return std::make_unique<Choice>(std::move(name), std::move(value), std::move(texts));
}

void ParameterView::show(PanelLines& lines) {
  // Only forgets the controls of the last time; disposing of them is up to PanelLines::clear.
  hide();
  lines.addTitle(name());
  addControls(lines);
  lines.addGap();
}

bool ParameterView::has(ControlRef control) const {
  // A control that could not be made stands in controls_ as null, so null must not match.
  return control && std::ranges::find(controls_, control) != controls_.end();
}

// --- Lines

// Their windows may lack the memory to draw what they covered.
void PanelLines::clear() {
  // all_ is emptied first, so a clear() that happens during the disposal finds nothing to dispose
  // of twice. Controls that are already gone are skipped.
  for (const ControlRef each : std::exchange(all_, {})) {
    if (IsValidView(each)) withoutExceptions([&] { DisposeControl(each); });
  }
  top_ = area_.top;
}

ControlRef PanelLines::add(std::int16_t kind, const Rect& place, ConstStr255Param title, std::int16_t value,
                           std::int16_t minimum, std::int16_t maximum) {
  // Room is made beforehand, so push_back cannot throw once the control exists and leave it
  // without an owner.
  all_.reserve(all_.size() + 1);
  const ControlRef control = NewControl(window(), &place, title, true, value, minimum, maximum, kind, {});
  if (control) all_.push_back(control);
  return control;
}

ControlRef PanelLines::addTitle(ConstStr255Param text) {
  const Rect place{cut(top_), area_.left, cut(top_ + lineHeight), area_.right};
  top_ += lineHeight;
  return add(staticText, place, text, 0, 0, 0);
}

ControlRef PanelLines::addRow(std::int16_t kind, ConstStr255Param title, std::int16_t value,
                              std::int16_t minimum, std::int16_t maximum) {
  const Rect place{cut(top_), cut(area_.left + 8), cut(top_ + lineHeight),
                   std::min(area_.right, cut(area_.left + 240))};
  top_ += rowHeight;
  return add(kind, place, title, value, minimum, maximum);
}

ControlRef PanelLines::addNote(ConstStr255Param text) {
  // A row ends at 240 at the latest, so the note starts 8 further on. addRow has already moved
  // top_ down, hence the step back by rowHeight. An area 248 wide or less gets no notes.
  const std::int16_t left = cut(area_.left + 248);
  const Rect place{cut(top_ - rowHeight), left, cut(top_ - rowHeight + lineHeight), area_.right};
  return left < area_.right ? add(staticText, place, text, 0, 0, 0) : nullptr;
}
