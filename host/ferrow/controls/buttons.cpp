// Buttons of all kinds, and those that a menu hangs from.
#include <utility>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/menus/menu.h"
#include "host/menus.h"

namespace {

constexpr OSType defaultTag = 'dflt', cancelTag = 'cncl', menuTag = 'mhan', menuIDTag = 'mnid';

// Covers push buttons, check boxes, radio buttons and disclosure triangles, which differ in look_
// and ownPart. It draws value but does not change it: a click or a space only reports the hit.
class ButtonControl : public ControlState {
 public:
  ButtonControl(UXViewRef view, ThemeButtonKind look) : ControlState(view), look_(look) {
    if (look == themeCheckBox || look == themeRadioButton) ownPart = checkBoxPart;
  }

  void draw(const Rect& rect) override {
    const std::uint16_t adornment = isDefault_ ? themeDefaultAdornment : themeNoAdornment;
    const ThemeButtonInfo info{drawState(), static_cast<std::uint16_t>(value), adornment};
    // The control itself goes along as data, so that drawLabel() reaches the virtual label() and a
    // pop-up shows its choice.
    DrawThemeButton(&rect, look_, &info, nullptr, drawLabel, this);
    if (!hasFocus || isFaded(drawState())) return;
    frame(rect, accent);  // inside, since nothing is seen beside the control
    frame(inset(rect, 1), accent);
  }

  // Those that Return and Escape press need no Tab.
  bool takesFocus() const override { return !isDefault_ && !isCancel_; }
  bool isButton() const override { return true; }
  std::int16_t press(UniChar character, std::int16_t, std::uint32_t) override {
    return character == u' ' ? hit() : std::int16_t{0};
  }

  OSErr setData(OSType tag, Size size, const void* data) override {
    // Taken without effect, so that setting a font is no error.
    if (tag == fontStyleTag) return noErr;
    bool* const flag = flagFor(tag);
    if (!flag || size < 1) return ControlState::setData(tag, size, data);
    *flag = *static_cast<const bool*>(data);
    show();
    return noErr;
  }
  OSErr getData(OSType tag, Size size, void* data, Size* actual) override {
    const bool* const flag = flagFor(tag);
    if (!flag) return ControlState::getData(tag, size, data, actual);
    *actual = 1;
    // Too small a buffer stays as it was, but *actual still tells the size needed.
    if (data && size >= 1) *static_cast<bool*>(data) = *flag;
    return noErr;
  }

 protected:
  virtual std::u16string label() const { return title; }
  // The same as after a click.
  std::int16_t hit() {
    const std::int16_t part = ownPart;
    if (action) action(view, part);
    // The action may have disposed of the control. When a key came through handle() in
    // control_events.cpp, that holds the state, so view can still be read here.
    if (!IsValidView(view)) return 0;
    Event event{controlHit, GetCurrentEventTime()};
    put(event, directObject, controlType, view);
    put(event, partParameter, controlPartType, part);
    sendTo(*view, event);
    return part;
  }

 private:
  static void drawLabel(const Rect* bounds, ThemeButtonKind kind, const ThemeButtonInfo* info, Word data,
                        std::int16_t, bool) {
    const bool isCentred = kind == themePushButton || kind == themeBevelButton;
    if (kind != themeDisclosureButton) {
      drawLine(*bounds, data.to<const ButtonControl*>()->label(), isCentred ? 0 : -1, inkOf(info->state));
    }
  }

  // Used for setting and getting alike. Null sends other tags on to ControlState, which does not
  // handle them.
  bool* flagFor(OSType tag) {
    return tag == defaultTag ? &isDefault_ : tag == cancelTag ? &isCancel_ : nullptr;
  }

  const ThemeButtonKind look_;
  bool isDefault_ = false, isCancel_ = false;
};

// Its value is the chosen item; the minimum names the menu.
class PopUp : public ButtonControl {
 public:
  explicit PopUp(UXViewRef view) : ButtonControl(view, themePopupButton) {}

  // The first call reads the minimum as a menu's ID, then makes it an ordinary limit: 128, naming
  // a menu of five items, leaves minimum 1, value 1 and maximum 5. hasLooked_ keeps later calls
  // from taking that 1 for an ID.
  void changed() override {
    if (!std::exchange(hasLooked_, true)) {
      menu_ = GetMenuHandle(cut(minimum));
      if (!menu_ && minimum) menu_ = GetMenu(cut(minimum));
      minimum = value = 1;
    }
    maximum = menu_ ? CountMenuItems(menu_) : 1;
    // A shorter menu pulls the value down: 7 becomes 5 when there are five items.
    if (value > maximum) value = maximum;
  }

  // Opens the menu in place of following the mouse, and returns when the menu is closed. Zero
  // tells track() and press() that nothing was chosen, so no hit is sent.
  std::int16_t follow(Point, std::uint32_t) override {
    if (!menu_) return 0;
    // The control may be disposed of while the menu is open.
    const UXViewRef held = UXViewRetain(view);
    const std::shared_ptr<ControlState> self = view->control;
    Rect rect = place();
    Point corner{rect.top, rect.left};
    CGrafPtr port;
    GetPort(&port);
    // LocalToGlobal() works in the current port, so the window's is set for it and the caller's
    // put back afterwards.
    SetPortWindowPort(UXViewGetWindow(view));
    LocalToGlobal(&corner);
    SetPort(port);
    const std::int32_t choice = PopUpMenuSelect(menu_, corner.v, corner.h, static_cast<std::uint16_t>(value));
    // The low 16 bits are the item: 0x00800003 gives 3.
    const auto item = static_cast<std::int16_t>(choice);
    const bool isChosen = choice != 0 && UXViewGetWindow(view);
    if (isChosen) {
      value = item;
      show();
    }
    UXViewRelease(held);
    return isChosen ? ownPart : std::int16_t{0};
  }

  std::int16_t press(UniChar character, std::int16_t, std::uint32_t) override {
    enum : UniChar { up = 30, down = 31, space = ' ' };
    const bool opens = character == up || character == down || character == space;
    // follow() needs no point here, as the menu opens at the control's corner. After a choice
    // hit() tells of it; for the mouse track() does that.
    return opens && follow({}, 0) ? hit() : std::int16_t{0};
  }

  OSErr setData(OSType tag, Size size, const void* data) override {
    if (tag != menuTag || size < static_cast<Size>(sizeof menu_))
      return ButtonControl::setData(tag, size, data);
    menu_ = *static_cast<const MenuRef*>(data);
    changed();
    show();
    return noErr;
  }
  OSErr getData(OSType tag, Size size, void* data, Size* actual) override {
    if (tag == menuTag) {
      *actual = sizeof menu_;
      // Without a buffer the caller just learns the size.
      if (data && size >= *actual) *static_cast<MenuRef*>(data) = menu_;
      return noErr;
    }
    if (tag == menuIDTag && menu_) {
      *actual = sizeof(std::int16_t);
      if (data && size >= *actual) *static_cast<std::int16_t*>(data) = GetMenuID(menu_);
      return noErr;
    }
    return ButtonControl::getData(tag, size, data, actual);
  }

 private:
  std::u16string label() const override {
    const std::u16string chosen = textOfMenuItem(menu_, value);
    // The title "Size" and the item "Large" give "Size Large".
    return title.empty() ? chosen : title + u' ' + chosen;
  }

  MenuRef menu_ = nullptr;
  bool hasLooked_ = false;  // for the menu that the minimum named
};

}  // namespace

MadeControl makeButton(UXViewRef view, std::int16_t kind) {
  // For push buttons and pop-ups bit 8 is only a variant and is masked off, in the old style's
  // label too, which could not match otherwise. The second switch compares the whole kind, so
  // there the bit counts.
  switch (kind & ~8) {
    case pushButton:
    case pushButtonByLook:
      return std::make_shared<ButtonControl>(view, themePushButton);
    case popUpButton:
    case popUpButtonOldStyle & ~8:
      return std::make_shared<PopUp>(view);
    default:
      break;
  }
  switch (kind) {
    case checkBox:
    case checkBoxByLook:
      return std::make_shared<ButtonControl>(view, themeCheckBox);
    case radioButton:
    case radioButtonByLook:
      return std::make_shared<ButtonControl>(view, themeRadioButton);
    case disclosureTriangle:
      return std::make_shared<ButtonControl>(view, themeDisclosureButton);
    default:
      return nullptr;
  }
}
