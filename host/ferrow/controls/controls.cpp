// Making controls, and what all of them have.
#include <algorithm>
#include <cstring>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/windows/window.h"
#include "host/memory.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/resources.h"

namespace {

// Turns a rectangle in the window's coordinates into a frame relative to the origin of the
// surrounding view. With an origin at x 20, a left of 30 and a right of 110 give x 10 and width
// 80. Without a surrounding view the origin counts as 0, 0, so the numbers stay as they are.
UXRect frameIn(UXViewRef around, const Rect& local) {
  const UXPoint origin = around ? placeOf(around).origin : UXPoint{};
  return {{static_cast<float>(local.left) - origin.x, static_cast<float>(local.top) - origin.y},
          static_cast<float>(local.right - local.left),
          static_cast<float>(local.bottom - local.top)};
}

// The makers are asked in turn and the first that returns a state wins, so a maker must return
// null for a kind that is not its own. The program's definitions come last: they cannot replace a
// kind that an earlier maker accepts.
MadeControl makeKind(UXViewRef view, std::int16_t kind) {
  for (const auto make : {makeButton, makeBar, makeText, makePane, makeCustom}) {
    if (MadeControl made = make(view, kind)) return made;
  }
  return nullptr;
}

// The caller may pass null if it does not want the control. A null control is reported as
// memFullErr, whatever the reason was that none was made.
OSErr answer(ControlRef made, ControlRef* control) {
  if (control) *control = made;
  return made ? OSErr{noErr} : memFullErr;
}

// Keeps the value between the two limits, which may stand in either order: std::clamp needs the
// lower bound first, hence the min and max. With minimum 10 and maximum 0, a value of 15 becomes
// 10. The state's changed() and show() run even if the value is the same as before.
void setValue(ControlRef control, std::int32_t value) {
  const auto state = stateOf(control);
  if (!state) return;
  state->value =
      std::clamp(value, std::min(state->minimum, state->maximum), std::max(state->minimum, state->maximum));
  withoutExceptions([&] {
    state->changed();
    state->show();
  });
}

// Stores one member of the state and does nothing else: no limits are applied and nothing is
// redrawn. Callers that need this must see to it themselves, as the setters of the limits do. An
// invalid control is ignored.
template <typename Field>
void setField(ControlRef control, Field ControlState::*field, Field value) {
  if (const auto state = stateOf(control)) (*state).*field = value;
}
// For an invalid control, or a view without a state, the result is a zero of the member's type,
// which the caller cannot tell from a stored zero.
template <typename Field>
Field getField(ControlRef control, Field ControlState::*field) {
  const auto state = stateOf(control);
  return state ? (*state).*field : Field{};
}

}  // namespace

std::string textOf(ConstStr255Param text) { return text ? stringOf(text) : std::string(); }

// The result shares ownership, so a caller that keeps it in a local variable can go on using the
// state even if the view goes away during a call into the program. It is null for an invalid view
// and also for a valid one that is not a control.
std::shared_ptr<ControlState> stateOf(ControlRef control) {
  return IsValidView(control) ? control->control : nullptr;
}

// Takes over the caller's reference to the view and releases it in every case, so the caller must
// not release it again. The pointer that comes back is borrowed from the window. On failure the
// view is taken out again and the result is null.
ControlRef finishControl(WindowRef window, UXViewRef view, const ControlPlan& plan) {
  ControlState* const state = view->control.get();
  const UXViewRef root = UXViewGetRoot(window);
  const bool isMade = state && root && withoutExceptions([&] {
                        state->kind = plan.kind;
                        state->title = plan.title;
                        state->minimum = plan.minimum;
                        state->maximum = plan.maximum;
                        // The limits are ordered here as in setValue, because a plan may carry
                        // them reversed.
                        state->value = std::clamp(plan.value, std::min(plan.minimum, plan.maximum),
                                                  std::max(plan.minimum, plan.maximum));
                        state->refCon = plan.refCon;
                        view->isVisible = plan.isVisible;
                        view->frame = frameIn(root, plan.bounds);
                        // The view goes into the window before changed() is called, because some
                        // states need the window there: that of an editable text returns at once
                        // without one and would never get its text record. The fields are filled
                        // before that, since changed() reads them.
                        UXViewAddSubview(root, view);
                        state->changed();
                        state->show();
                        return true;
                      });
  if (!isMade) UXViewRemoveFromSuperview(view);
  // Looked up before the release, which may be the end of the view. It is asked anew because
  // changed() can run a program's procedure, and that may have taken the view out of the window.
  const bool isThere = state && UXViewGetWindow(view);
  UXViewRelease(view);  // the window has it now
  return isThere ? view : nullptr;
}

// Any kind goes through makeKind here, those that the program registered included. Null bounds
// give a null control, and a null title an empty one.
ControlRef NewControl(WindowRef window, const Rect* bounds, ConstStr255Param title, bool visible,
                      std::int16_t value, std::int16_t minimum, std::int16_t maximum, std::int16_t kind,
                      Word refCon) {
  return withoutExceptions([&]() -> ControlRef {
    if (!bounds) return nullptr;
    const ControlPlan plan{*bounds, unitsOf(textOf(title)), value, minimum, maximum, kind, refCon, visible};
    return makeControl(window, plan, [&](UXViewRef view) { return makeKind(view, kind); });
  });
}

ControlRef GetNewControl(std::int16_t id, WindowRef window) {
  // The layout of the resource as it is stored, so the order of the members must not change. The
  // maximum stands before the minimum here, while NewControl takes the minimum first. The title is
  // a length byte followed by its characters, and only the length byte is part of the struct.
  struct Stored {
    BigRect bounds;
    Big<std::int16_t> value;
    std::uint8_t isVisible, filler;
    Big<std::int16_t> maximum, minimum, kind;
    Big<std::int32_t> refCon;
    std::uint8_t title[1];
  };
  const Handle resource = GetResource('CNTL', id);
  if (!resource || GetHandleSize(resource) < static_cast<Size>(sizeof(Stored))) return nullptr;
  const auto& stored = *reinterpret_cast<const Stored*>(*resource);
  // The first check makes sure that the length byte can be read, this one that the characters it
  // promises are there too. A title of 5 characters needs 5 bytes beyond the struct.
  if (GetHandleSize(resource) < static_cast<Size>(sizeof stored) + stored.title[0]) return nullptr;
  const Rect bounds = stored.bounds;
  Str255 title;
  // The length byte is copied along, hence the 1. A length is at most 255, so the copy fits the
  // 256 bytes of a Str255. Bounds and title are copies, so nothing passed on points into the
  // resource.
  std::memcpy(title, stored.title, std::size_t{stored.title[0]} + 1);
  return NewControl(window, &bounds, title, stored.isVisible, stored.value, stored.minimum, stored.maximum,
                    stored.kind, +stored.refCon);
}

// finishControl has given up the maker's reference, so leaving the superview lets go of the one
// that the window held. Whoever retained the view still has it.
void DisposeControl(ControlRef control) {
  if (IsValidView(control)) UXViewRemoveFromSuperview(control);
}

// --- Values

std::int32_t GetControl32BitValue(ControlRef control) { return getField(control, &ControlState::value); }
void SetControl32BitValue(ControlRef control, std::int32_t value) { setValue(control, value); }
std::int32_t GetControl32BitMinimum(ControlRef control) { return getField(control, &ControlState::minimum); }
// The limit is stored first, then the present value is set again, which brings it into the new
// range and redraws. With value 3 and maximum 10, a new minimum of 5 makes the value 5. Raising
// the limit past the maximum is allowed and just reverses the range.
void SetControl32BitMinimum(ControlRef control, std::int32_t minimum) {
  setField(control, &ControlState::minimum, minimum);
  setValue(control, GetControl32BitValue(control));
}
std::int32_t GetControl32BitMaximum(ControlRef control) { return getField(control, &ControlState::maximum); }
// Works as for the minimum: a value of 80 becomes 50 when the maximum is set to 50. Raising the
// maximum again does not bring the old value back.
void SetControl32BitMaximum(ControlRef control, std::int32_t maximum) {
  setField(control, &ControlState::maximum, maximum);
  setValue(control, GetControl32BitValue(control));
}
// The state holds 32 bits. A value outside -32768 to 32767 does not fit this result and has to be
// read with GetControl32BitValue.
std::int16_t GetControlValue(ControlRef control) { return cut(GetControl32BitValue(control)); }
void SetControlValue(ControlRef control, std::int16_t value) { setValue(control, value); }
std::int16_t GetControlMinimum(ControlRef control) { return cut(GetControl32BitMinimum(control)); }
std::int16_t GetControlMaximum(ControlRef control) { return cut(GetControl32BitMaximum(control)); }
void SetControlMaximum(ControlRef control, std::int16_t maximum) { SetControl32BitMaximum(control, maximum); }

// The length is set to 0 first, so that an invalid control or a failed conversion leaves an empty
// title and not whatever was in the caller's buffer.
void GetControlTitle(ControlRef control, Str255 title) {
  title[0] = 0;
  if (const auto state = stateOf(control)) withoutExceptions([&] { copyText(romanOf(state->title), title); });
}
// Can throw, so its callers wrap it in withoutExceptions. The state adapts to the new title before
// it is shown, and the event goes out last, when whoever receives it already finds the new title
// in place.
void setTitle(ControlRef control, std::u16string title) {
  const auto state = stateOf(control);
  if (!state) return;
  state->title = std::move(title);
  state->changed();
  state->show();
  tell(control, controlTitleChanged);
}
void SetControlTitle(ControlRef control, ConstStr255Param title) {
  withoutExceptions([&] { setTitle(control, unitsOf(textOf(title))); });
}
OSErr SetControlTitleWithMRString(ControlRef control, MRStringRef title) {
  return withoutExceptions([&]() -> OSErr {
    // setTitle ignores an invalid control without a word, so the error has to be found here.
    if (!stateOf(control)) return paramErr;
    setTitle(control, unitsOf(title));
    return noErr;
  });
}

Word GetControlReference(ControlRef control) { return getField(control, &ControlState::refCon); }
void SetControlReference(ControlRef control, Word value) { setField(control, &ControlState::refCon, value); }
Handle GetControlDataHandle(ControlRef control) { return getField(control, &ControlState::data); }
void SetControlDataHandle(ControlRef control, Handle data) { setField(control, &ControlState::data, data); }
ControlActionProcedure GetControlAction(ControlRef control) {
  return getField(control, &ControlState::action);
}
void SetControlAction(ControlRef control, ControlActionProcedure action) {
  setField(control, &ControlState::action, action);
}
WindowRef GetControlOwner(ControlRef control) {
  return IsValidView(control) ? UXViewGetWindow(control) : nullptr;
}

// --- Places and states

void GetControlBounds(ControlRef control, Rect* bounds) {
  *bounds = {};
  if (IsValidView(control)) UXViewGetPortRect(control, bounds);
}
// The bounds are in the window's coordinates but a frame is relative to the superview, so they are
// converted by its origin. This is what lets GetControlBounds and SetControlBounds be used as a
// pair for a control at any depth.
void SetControlBounds(ControlRef control, const Rect* bounds) {
  if (!IsValidView(control) || !bounds) return;
  const UXRect frame = frameIn(UXViewGetSuperview(control), *bounds);
  UXViewSetFrame(control, &frame);
}
// h and v are the new left and top, not a distance. A control with its left at 20 that is moved to
// 50 is offset by 30 and keeps its size. An invalid control gives an empty rectangle, which
// SetControlBounds then ignores.
void MoveControl(ControlRef control, std::int16_t h, std::int16_t v) {
  Rect bounds;
  GetControlBounds(control, &bounds);
  OffsetRect(&bounds, cut(h - bounds.left), cut(v - bounds.top));
  SetControlBounds(control, &bounds);
}
// Left and top stay and the far edges are derived from them: a left of 20 and a width of 80 put
// the right edge at 100.
void SizeControl(ControlRef control, std::int16_t width, std::int16_t height) {
  Rect bounds;
  GetControlBounds(control, &bounds);
  bounds.right = cut(bounds.left + width);
  bounds.bottom = cut(bounds.top + height);
  SetControlBounds(control, &bounds);
}

void ShowControl(ControlRef control) { UXViewSetVisible(control, true); }
void HideControl(ControlRef control) { UXViewSetVisible(control, false); }

// Setting the part that is already highlighted does nothing, so there is neither a redraw nor an
// event for it.
void HiliteControl(ControlRef control, std::int16_t part) {
  const auto state = stateOf(control);
  if (!state || state->hilite == part) return;
  state->hilite = part;
  state->show();
  tell(control, controlHiliteChanged);
}
std::int16_t GetControlHilite(ControlRef control) { return getField(control, &ControlState::hilite); }
OSErr EnableControl(ControlRef control) { return UXViewSetEnabled(control, true); }
OSErr DisableControl(ControlRef control) { return UXViewSetEnabled(control, false); }
OSErr DeactivateControl(ControlRef control) { return UXViewSetActivated(control, false); }
bool IsControlActive(ControlRef control) { return UXViewIsActive(control); }
bool IsControlEnabled(ControlRef control) { return UXViewIsEnabled(control); }

// --- Controls in controls

OSErr GetRootControl(WindowRef window, ControlRef* control) {
  const ControlRef root = IsValidWindow(window) ? UXViewGetRoot(window) : nullptr;
  if (control) *control = root;
  return root ? OSErr{noErr} : paramErr;
}
// The control stays where it is on the screen while its superview changes. A control at 40 in the
// window that goes into a container whose origin is at 30 gets a frame at 10.
OSErr EmbedControl(ControlRef control, ControlRef container) {
  if (!IsValidView(control) || !IsValidView(container)) return paramErr;
  Rect bounds;
  // Has to be read before the move: the frame is relative to the superview, so afterwards the old
  // place could no longer be told from it.
  GetControlBounds(control, &bounds);
  // The old superview may hold the last reference. This one keeps the view alive while it changes
  // hands.
  const UXViewRef held = UXViewRetain(control);
  OSErr error = UXViewAddSubview(container, control);
  const UXRect frame = frameIn(container, bounds);
  if (error == noErr) error = UXViewSetFrame(control, &frame);
  UXViewRelease(held);
  return error;
}
// Goes down from the root to the deepest view that may hold others and encloses the whole control.
// Touching edges count as enclosed. Where several views at one level would do, the first in the
// list of subviews is taken.
OSErr AutoEmbedControl(ControlRef control, WindowRef window) {
  if (!IsValidView(control) || !IsValidWindow(window)) return paramErr;
  const auto state = stateOf(control);
  const Rect wanted = state ? state->place() : Rect{};
  const auto holds = [&](UXViewRef view) {
    Rect place;
    UXViewGetPortRect(view, &place);
    // The control itself is left out, since it encloses its own place. The search therefore never
    // enters it, and it cannot land in itself or in a view inside it.
    return view != control && view->features & viewHoldsViews && place.top <= wanted.top &&
           place.left <= wanted.left && place.bottom >= wanted.bottom && place.right >= wanted.right;
  };
  UXViewRef container = UXViewGetRoot(window);
  if (!container) return memFullErr;
  for (bool isDeeper = true; isDeeper;) {
    isDeeper = false;
    for (const UXViewRef each : container->subviews) {
      if (!holds(each)) continue;
      container = each;
      isDeeper = true;
      // The loop still runs over the subviews of the former container, so it must end here. The
      // outer loop then starts on those of the new one.
      break;
    }
  }
  // A control that already has the right container is left alone.
  return container == UXViewGetSuperview(control) ? OSErr{noErr} : EmbedControl(control, container);
}
OSErr SetControlSupervisor(ControlRef control, ControlRef boss) { return EmbedControl(control, boss); }

// --- For programs that handle events themselves

namespace {

// What the program has drawn beside its controls stays.
void drawOnlyControls(WindowRef window, RgnHandle limits) {
  if (!IsValidWindow(window) || !window->root) return;
  withoutExceptions([&] {
    // Collects what can be seen of the root's direct subviews. Views further inside need no entry
    // of their own, as drawing starts from the root with this region as its limit.
    const OwnRegion all, part;
    for (const UXViewRef each : window->root->subviews) {
      if (each->isVisible && visiblePart(each, part)) UnionRgn(all, part, all);
    }
    // Null limits mean no limit, which is how DrawControls draws everything. With limits, only the
    // part that both regions share is drawn.
    if (limits) SectRgn(all, limits, all);
    if (!EmptyRgn(all)) drawViews(window->root, all);
  });
}

}  // namespace

void DrawControls(WindowRef window) { drawOnlyControls(window, nullptr); }
void UpdateControls(WindowRef window, RgnHandle region) { drawOnlyControls(window, region); }
void DrawOneControl(ControlRef control) {
  if (IsValidView(control)) redraw(control);
}

// If no view is hit, the control is set to null and the part is 0, even if the search left another
// number in it.
std::int16_t FindControl(Point local, WindowRef window, ControlRef* control) {
  std::int16_t part = 0;
  const UXViewRef view = UXViewFindAt(window, local, &part);
  if (control) *control = view;
  return view ? part : std::int16_t{0};
}
std::int16_t TrackControl(ControlRef control, Point start) { return UXViewTrack(control, start, 0); }
// The action given here holds for this click only. The value -1 stands for the control's own
// action, which then stays in place. Null is not the same: it makes the click run without an
// action.
std::int16_t HandleControlClick(ControlRef control, Point start, std::uint32_t modifiers,
                                ControlActionProcedure action) {
  const auto state = stateOf(control);
  if (!state) return UXViewTrack(control, start, modifiers);
  const bool isOwn = action == Word(-1).to<ControlActionProcedure>();
  const auto own = std::exchange(state->action, isOwn ? state->action : action);
  const std::int16_t part = UXViewTrack(control, start, modifiers);
  // The state is held by the local pointer, so putting the old action back works even if the
  // control was disposed of while the mouse was followed.
  state->action = own;
  return part;
}
std::int16_t HandleControlKey(ControlRef control, std::int16_t keyCode, std::int16_t character,
                              std::uint32_t modifiers) {
  const auto state = stateOf(control);
  // The program passes a character of one byte, which is turned into a Unicode unit because
  // press() expects one. A view without a state answers 0, as for a key that was not used.
  return state ? state->press(unitOf(static_cast<char>(character)), keyCode, modifiers) : std::int16_t{0};
}

void IdleControls(WindowRef window) {
  withoutExceptions([&] {
    if (!IsValidWindow(window) || !window->root) return;
    // The list grows while it is walked, so the views come level by level from the root. The loop
    // counts with an index because insert may move the elements and would leave an iterator
    // invalid.
    std::vector<UXViewRef> views{window->root};
    for (std::size_t i = 0; i < views.size(); ++i) {
      // Checked when its turn comes and not when it was listed, because the idle() of an earlier
      // view may have removed this one. For the same reason the subviews are listed before the
      // view's own idle() runs.
      if (!IsValidView(views[i])) continue;
      const std::vector<UXViewRef> inside = views[i]->subviews;
      views.insert(views.end(), inside.begin(), inside.end());
      if (const auto state = stateOf(views[i])) state->idle();
    }
  });
}

// --- Those with calls of their own

OSErr CreateProgressBarControl(WindowRef window, const Rect* bounds, std::int32_t value, std::int32_t minimum,
                               std::int32_t maximum, bool indeterminate, ControlRef* control) {
  return withoutExceptions([&]() -> OSErr {
    if (!bounds) return paramErr;
    const ControlPlan plan{*bounds, u"", value, minimum, maximum, progressBar};
    const ControlRef made =
        makeControl(window, plan, [](UXViewRef view) { return makeBar(view, progressBar); });
    // The plan has no field for this, so it is set as data once the control exists.
    if (made && indeterminate) SetControlData(made, 0, 'inde', sizeof indeterminate, &indeterminate);
    return answer(made, control);
  });
}
OSErr CreatePopupButtonControl(WindowRef window, const Rect* bounds, MRStringRef title, std::int16_t menu,
                               ControlRef* control) {
  return withoutExceptions([&]() -> OSErr {
    if (!bounds) return paramErr;
    // The plan has no field for a menu, so the menu's number travels in both limits.
    const ControlPlan plan{*bounds, unitsOf(title), 1, menu, menu, popUpButton};
    return answer(makeControl(window, plan, [](UXViewRef view) { return makeButton(view, popUpButton); }),
                  control);
  });
}
