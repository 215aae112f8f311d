// What controls have on top of views: value, title and highlighting. Each kind derives from ControlState and
// says how it looks and what the mouse and the keys do to it.
#pragma once

#include <string>

#include "host/controls.h"
#include "host/ferrow/theme/look.h"
#include "host/ferrow/views/view.h"
#include "host/text/units.h"

inline constexpr OSType fontStyleTag = 'font';  // of data that every kind takes

struct ControlState {
  explicit ControlState(UXViewRef view) : view(view) {}
  virtual ~ControlState() = default;
  ControlState(const ControlState&) = delete;
  ControlState& operator=(const ControlState&) = delete;

  // Into the current port. The place has been erased.
  virtual void draw(const Rect& rect) = 0;
  // Whether it fills its place. Others are seen through it.
  virtual bool isOpaque() const { return true; }
  virtual std::int16_t partAt(const Rect& rect, Point local) { return PtInRect(local, &rect) ? ownPart : 0; }
  // Follows the mouse; the part in which the button was let go.
  virtual std::int16_t follow(Point start, std::uint32_t modifiers);
  // What clicks and keys do by themselves, before anybody hears of them.
  virtual bool takesFocus() const { return false; }
  virtual bool isButton() const { return false; }
  virtual void focusChanged() {}
  virtual std::int16_t press(UniChar character, std::int16_t keyCode, std::uint32_t modifiers) {
    (void)character, (void)keyCode, (void)modifiers;
    return 0;
  }
  [[nodiscard]] virtual OSErr setData(OSType tag, Size size, const void* data);
  [[nodiscard]] virtual OSErr getData(OSType tag, Size size, void* data, Size* actual);
  virtual std::int32_t message(std::int16_t message, Word parameter) {
    (void)message, (void)parameter;
    return 0;
  }
  // The title, the value or the place is another one.
  virtual void changed() {}
  virtual void idle() {}
  virtual void ending() {}

  ThemeDrawState drawState() const;
  Rect place() const;
  // Shows a new look: at once, or with the next update in compositing windows.
  void show() const;
  // The mouse in the port's coordinates, from its global place.
  Point localOf(Point mouse) const;

  const UXViewRef view;
  std::int16_t ownPart = buttonPart;  // of kinds that have one part only
  std::int16_t kind = 0;
  std::int32_t value = 0, minimum = 0, maximum = 0;
  std::u16string title;
  Word refCon{};
  Handle data = nullptr;
  ControlActionProcedure action = nullptr;
  std::int16_t hilite = 0;
  bool hasFocus = false;
};

// A global place in the coordinates of the window's port.
Point localIn(WindowRef window, Point mouse);

// NULL for a plain view, and for none. Whoever works on it holds it: what it draws and tells may dispose of
// the control.
std::shared_ptr<ControlState> stateOf(ControlRef control);

// What a control begins with.
struct ControlPlan {
  Rect bounds;
  std::u16string title;
  std::int32_t value = 0, minimum = 0, maximum = 0;
  std::int16_t kind = 0;
  Word refCon{};
  bool isVisible = true;
};

// Makes the view with its state, and puts it into the window.
template <typename Make>
ControlRef makeControl(WindowRef window, const ControlPlan& plan, Make make);
ControlRef finishControl(WindowRef window, UXViewRef view, const ControlPlan& plan);
UXViewRef newControlView();

template <typename Make>
ControlRef makeControl(WindowRef window, const ControlPlan& plan, Make make) {
  if (!IsValidWindow(window)) return nullptr;
  const UXViewRef view = newControlView();
  if (!view) return nullptr;
  withoutExceptions([&] { view->control = make(view); });
  return finishControl(window, view, plan);
}

using MadeControl = std::shared_ptr<ControlState>;
// The kinds, by file. Each answers NULL for a kind of another file.
MadeControl makeButton(UXViewRef view, std::int16_t kind);
MadeControl makeBar(UXViewRef view, std::int16_t kind);
MadeControl makeText(UXViewRef view, std::int16_t kind);
MadeControl makePane(UXViewRef view, std::int16_t kind);
MadeControl makeCustom(UXViewRef view, std::int16_t kind);

std::string textOf(ConstStr255Param text);
void setTitle(ControlRef control, std::u16string title);
