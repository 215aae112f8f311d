// Panes that a program draws itself, pictures and icons.
#include <cstring>

#include "host/dialogs.h"
#include "host/ferrow/controls/control.h"
#include "host/grevel/pictures.h"
#include "host/resources.h"

namespace {

constexpr OSType itemNumberTag = 'uidi', itemProcedureTag = 'uidp', drawProcedureTag = 'draw';

class UserPane : public ControlState {
 public:
  explicit UserPane(UXViewRef view) : ControlState(view) {}
  // Only a pane with a procedure to draw it counts as covering its place. One without draws
  // nothing, so what lies behind must be drawn.
  bool isOpaque() const override { return drawItem_ || drawPane_; }
  void draw(const Rect&) override {
    // The procedure for dialog items comes first. If a program has set both, the pane's own is not
    // called.
    if (drawItem_) {
      drawItem_(GetDialogFromWindow(UXViewGetWindow(view)), item_);
    } else if (drawPane_) {
      drawPane_(view, 0);
    }
  }
  OSErr setData(OSType tag, Size size, const void* data) override {
    if (tag == itemNumberTag) return take(&item_, size, data);
    if (tag == itemProcedureTag) return take(&drawItem_, size, data);
    if (tag == drawProcedureTag) return take(&drawPane_, size, data);
    return ControlState::setData(tag, size, data);
  }
  OSErr getData(OSType tag, Size size, void* data, Size* actual) override {
    if (tag == itemNumberTag) return give(item_, size, data, actual);
    if (tag == itemProcedureTag) return give(drawItem_, size, data, actual);
    if (tag == drawProcedureTag) return give(drawPane_, size, data, actual);
    return ControlState::getData(tag, size, data, actual);
  }

 private:
  // Accepts more bytes than needed and ignores the rest, but fewer are an error and leave the old
  // value. The bytes are copied because data has no type here and need not be aligned. The pane is
  // shown again, as each of these values can change what it draws.
  template <typename Value>
  OSErr take(Value* value, Size size, const void* data) {
    if (size < static_cast<Size>(sizeof *value)) return paramErr;
    std::memcpy(value, data, sizeof *value);
    show();
    return noErr;
  }
  // The size is reported in any case, so a caller can pass null data to learn it first. If the
  // buffer is too small, nothing is copied and the result is still noErr: the caller has to
  // compare the sizes.
  template <typename Value>
  static OSErr give(const Value& value, Size size, void* data, Size* actual) {
    *actual = sizeof value;
    if (data && size >= *actual) std::memcpy(data, &value, sizeof value);
    return noErr;
  }

  // Handed to the item procedure, which can serve several items and tell them apart by it.
  std::int16_t item_ = 0;
  DialogItemDrawProc drawItem_ = nullptr;
  UserPaneDrawProcedure drawPane_ = nullptr;
};

// The value is the number of a 'PICT' resource.
class PictureBox : public ControlState {
 public:
  using ControlState::ControlState;
  // The resource is fetched when the value changes and not at each drawing. If there is none of
  // that number, the handle is null and the box stays empty.
  void changed() override {
    if (value) picture_ = GetResource('PICT', cut(value));
  }
  void draw(const Rect& rect) override {
    if (picture_) DrawPicture(reinterpret_cast<PicHandle>(picture_), &rect);
  }

 private:
  Handle picture_ = nullptr;
};

// The value is 0, 1 or 2 for the sign of a stop, a note or a caution; any other number is a program's.
class IconBox : public ControlState {
 public:
  using ControlState::ControlState;
  void draw(const Rect& rect) override {
    constexpr OSType types[] = {'stop', 'note', 'caut'};
    // Both ends are checked because the value is an index into three entries. 2 gives 'caut',
    // while 3 or -1 gives 'APPL'.
    const OSType type = value >= 0 && value < 3 ? types[value] : OSType{'APPL'};
    IconRef icon = nullptr;
    if (GetIconRef(0, 'hlds', type, &icon) == noErr) PlotIconRef(&rect, icon);
  }
};

}  // namespace

MadeControl makePane(UXViewRef view, std::int16_t kind) {
  // The low four bits are a variation and are cleared before the comparison, so 259 is looked up
  // as 256. Null for an unknown kind lets makeKind go on to the next maker.
  switch (kind & ~15) {
    case userPane:
      return std::make_shared<UserPane>(view);
    case pictureControl:
      return std::make_shared<PictureBox>(view);
    case iconControl:
      return std::make_shared<IconBox>(view);
    default:
      return nullptr;
  }
}

OSErr CreateUserPaneControl(WindowRef window, const Rect* bounds, std::uint32_t features,
                            ControlRef* control) {
  return withoutExceptions([&]() -> OSErr {
    if (!bounds) return paramErr;
    const ControlPlan plan{*bounds, u"", 0, 0, 0, userPane};
    const ControlRef made =
        makeControl(window, plan, [](UXViewRef view) { return makePane(view, userPane); });
    // Added to the features that the view already has, which stay set. This happens after the
    // control was made, so its first drawing request came before them.
    if (made) made->features |= features;
    if (control) *control = made;
    return made ? OSErr{noErr} : memFullErr;
  });
}
