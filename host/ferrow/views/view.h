// The record of a view, which is also that of a control.
//
// Views know places, order, visibility, focus and how events travel. What controls have on top of it (value,
// title, highlighting, definition procedures) is a ControlState, which belongs to host/ferrow/controls/ and
// which nothing here looks into. Each kind of control is a class of views: a handler that answers 'cntl'
// events, registered like a program's own.
#pragma once

#include <memory>
#include <vector>

#include "host/ferrow/event_targets.h"
#include "host/ferrow/reused_late.h"
#include "host/views.h"

struct ControlState;

struct OpaqueObjectClass {
  MRStringRef name;
  OpaqueObjectClass* base;  // NULL: this is the base class
  EventHandlerProcedure handler;
  std::vector<EventType> types;
  Word data;
  int objects = 0;  // of this class and those based on it
};

struct OpaqueControl : EventTarget, ReusedLate<OpaqueControl> {
  void addClassHandlers(Handlers& handlers) const override;
  OSErr answer(Event& event) override;
  EventTarget* around() override;

  int holds = 1;
  OpaqueObjectClass* objectClass = nullptr;
  Handlers classHandlers;  // of its class first; their data is that of the instance

  UXRect frame{};  // in the view around it
  OpaqueControl* superview = nullptr;
  std::vector<OpaqueControl*> subviews;  // from back to front; each has a hold
  WindowRef window = nullptr;            // of the root only
  std::uint32_t id = 0;
  std::uint64_t features = 0;
  bool isVisible = true, isEnabled = true, isActivated = true;  // its own states, whatever is around it

  std::shared_ptr<ControlState> control;  // NULL: a plain view
};

// The bounds in the coordinates of the window's port.
UXRect placeOf(UXViewRef view);
Rect wholePixels(const UXRect& rect);

// Sends an event about a view to it. Only `sendTo` with parameters of one's own can do more. Neither this nor
// the next one throws.
OSErr tell(UXViewRef view, EventType type);
// ... and to all views in it. Any of them may go meanwhile.
void tellAll(UXViewRef view, EventType type);

// Throws when memory is short.
class OwnRegion {
 public:
  OwnRegion() : handle_(NewRgn()) {
    if (!handle_) throw std::bad_alloc();
  }
  ~OwnRegion() { DisposeRgn(handle_); }
  OwnRegion(const OwnRegion&) = delete;
  OwnRegion& operator=(const OwnRegion&) = delete;
  operator RgnHandle() const { return handle_; }

 private:
  RgnHandle handle_;
};

// A part's region in the port's coordinates.
void getPart(UXViewRef view, std::int16_t part, RgnHandle region);
// What `controlPartRegion` answers for views that do not.
[[nodiscard]] OSErr answerPartRegion(UXViewRef view, Event& event);

// What can be seen of the view and the views in it: its structure, cut by the views around it. In the port's
// coordinates. False: nothing.
bool visiblePart(UXViewRef view, RgnHandle region);

// Erases a region of the port's coordinates with the window's background and draws all views that lie there.
void drawViews(UXViewRef root, RgnHandle region);
// Draws the view now, for whoever cannot wait for an update: controls of windows that are not compositing.
void redraw(UXViewRef view);

// For windows: gives the root the size of the content; and lets go of the focus where a view is about to
// leave.
void layOutRoot(UXViewRef root);
void forgetFocus(UXViewRef view);
