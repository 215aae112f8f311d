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
#include "host/views.h"

struct ControlState;

struct OpaqueObjectClass {
  MRStringRef name;
  const OpaqueObjectClass* base;  // NULL: this is "velmar.uxview"
  EventHandlerProcedure handler;
  std::vector<EventType> types;
  Word data;
  int objects = 0;  // of this class and those based on it
};

struct OpaqueControl : EventTarget {
  ~OpaqueControl() override;
  void addClassHandlers(Handlers& handlers) const override;
  OSErr answer(Event& event) override;
  EventTarget* around() override;

  int holds = 1;
  OpaqueObjectClass* objectClass = nullptr;
  Handlers classHandlers;  // of its class first; their data is that of the instance

  UXRect frame{};  // in the view around it
  OpaqueControl* superview = nullptr;
  std::vector<OpaqueControl*> subviews;  // from back to front; each has a hold
  WindowRef window = nullptr;            // where the root lies in
  std::uint32_t id = 0;
  std::uint64_t features = 0;
  bool isVisible = true, isEnabled = true, isActivated = true;  // its own states, whatever is around it

  std::shared_ptr<ControlState> control;  // NULL: a plain view
};

// The view's place in its window, in the coordinates of the port.
UXRect placeOf(const OpaqueControl& view);
Rect wholePixels(const UXRect& rect);

// What can be seen of the view and the views in it: its structure, cut by the views around it. In the port's
// coordinates. False: nothing.
bool visiblePart(UXViewRef view, RgnHandle region);

// A window's views, from its root on. The region is what needs drawing, in the port's coordinates;
// BeginUpdate and the window's background come first.
UXViewRef newRootView(WindowRef window);
void drawViews(UXViewRef root, RgnHandle region);
// Draws the view now, for whoever cannot wait for an update: controls of windows that are not compositing.
void redraw(UXViewRef view);
