// Classes of views, and how views come and go.
#include <algorithm>
#include <new>
#include <unordered_set>

#include "host/ferrow/views/view.h"
#include "host/lasting.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"

namespace {

// The list is made at first use and begins with the base view class, the one class without a base
// or a handler. Lookups and unregistering rely on it being there, at the front.
std::vector<OpaqueObjectClass*>& classes() {
  static Lasting<std::vector<OpaqueObjectClass*>> all([] {
    Owned<MRStringRef> name(MRStringCreateWithCString(nullptr, baseViewClass, 0));
    if (!name) throw std::bad_alloc();
    std::vector<OpaqueObjectClass*> first{new OpaqueObjectClass{name.get(), nullptr, nullptr, {}, {}}};
    // The class holds the name from here on; until then a failed allocation would release it.
    static_cast<void>(name.give());
    return first;
  }());
  return *all;
}

OpaqueObjectClass* findClass(MRStringRef name) {
  // No name means the base view class, so classes registered without a base derive from it.
  if (!name) return classes().front();
  const auto found = std::ranges::find_if(classes(), [&](auto* each) { return MREqual(each->name, name); });
  return found == classes().end() ? nullptr : *found;
}

// The views that exist. Validity is tested by looking up the pointer here, without reading through
// it, so that a pointer to a deleted view can be asked about.
std::unordered_set<UXViewRef>& views() {
  static Lasting<std::unordered_set<UXViewRef>> all;
  return *all;
}

// Each class makes and ends its own part only.
OSErr askOne(UXViewRef view, const std::shared_ptr<EventHandler>& handler, Event& event) {
  const OSErr result = withoutExceptions([&] {
    OwnRoom<64> room;
    const Handlers one({handler}, &room);
    return sendToHandlers(*view, one, event);
  });
  // A class need not handle its construct or destruct event; silence counts as success.
  return result == eventNotHandledErr ? OSErr{noErr} : result;
}

// Class handlers are told from the most derived class to the base, the reverse of construct(). The
// view stays in views() until they have run and its subviews are removed, so it is still valid for
// what they call.
void end(UXViewRef view) {
  if (view->control) tell(view, controlDispose);
  for (const auto& handler : view->classHandlers) {
    Event event{objectDestruct};
    put(event, instanceParameter, pointerType, view);
    askOne(view, handler, event);
  }
  while (!view->subviews.empty()) UXViewRemoveFromSuperview(view->subviews.back());
  for (OpaqueObjectClass* each = view->objectClass; each; each = each->base) --each->objects;
  views().erase(view);
  delete view;
}

// Runs the construct handlers from the base class to the most derived. A class joins classHandlers
// only after its handler has succeeded, so if a later one fails, end() sends the destruct event
// just to those parts that were made.
OSErr construct(UXViewRef view) {
  std::vector<OpaqueObjectClass*> chain;
  for (OpaqueObjectClass* each = view->objectClass; each; each = each->base) chain.push_back(each);
  while (!chain.empty()) {
    OpaqueObjectClass& part = *chain.back();
    chain.pop_back();
    if (!part.handler) continue;
    const auto handler =
        std::make_shared<EventHandler>(EventHandler{{}, part.types, part.handler, part.data});
    // Makes room first: once the handler has made its data, adding it to the list should not fail
    // for want of memory, or its destruct event would not be sent.
    view->classHandlers.reserve(view->classHandlers.size() + 1);
    Event event{objectConstruct};
    put(event, instanceParameter, pointerType, view);
    if (const OSErr error = askOne(view, handler, event); error != noErr) return error;
    const Word data = get<Word>(event, instanceParameter, pointerType);
    // A handler may replace the instance parameter with data of its own, which it then gets in
    // later events. If the parameter still holds the view, the data given at registration stays.
    if (data != Word(view)) handler->data = data;
    view->classHandlers.insert(view->classHandlers.begin(), handler);
  }
  return noErr;
}

}  // namespace

OSErr UXObjectRegisterClass(MRStringRef name, MRStringRef base, std::uint32_t, EventHandlerProcedure handler,
                            std::span<const EventType> types, Word data, UXObjectClassRef* out) {
  return withoutExceptions([&]() -> OSErr {
    if (!name || !handler) return paramErr;
    if (findClass(name)) return classExistsErr;
    OpaqueObjectClass* const baseClass = findClass(base);
    if (!baseClass) return noSuchClassErr;
    Owned<MRStringRef> copy(MRStringCreateCopy(nullptr, name));
    if (!copy) return memFullErr;
    // With the room reserved, push_back cannot throw and lose the new class.
    classes().reserve(classes().size() + 1);
    classes().push_back(
        new OpaqueObjectClass{copy.get(), baseClass, handler, {types.begin(), types.end()}, data});
    static_cast<void>(copy.give());
    if (out) *out = classes().back();
    return noErr;
  });
}

OSErr UXObjectUnregisterClass(UXObjectClassRef objectClass) {
  return withoutExceptions([&]() -> OSErr {
    const auto found = std::ranges::find(classes(), objectClass);
    // The pointer is searched for before it is read, as it may be no class at all. The base view
    // class, known by its lack of a base, cannot be removed.
    if (found == classes().end() || !objectClass->base) return noSuchClassErr;
    const bool isBase = std::ranges::count(classes(), objectClass, &OpaqueObjectClass::base) > 0;
    // The count includes objects of derived classes, whose chains of bases lead through this
    // class.
    if (objectClass->objects > 0 || isBase) return classHasObjectsErr;
    classes().erase(found);
    MRRelease(objectClass->name);
    delete objectClass;
    return noErr;
  });
}

OSErr UXObjectCreate(MRStringRef className, EventRef initialize, UXViewRef* out) {
  if (!out) return paramErr;
  *out = nullptr;
  UXViewRef view = nullptr;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    OpaqueObjectClass* const objectClass = findClass(className);
    if (!objectClass) return noSuchClassErr;
    auto made = std::make_unique<OpaqueControl>();
    // Entered while made still owns the view, so a failure to insert deletes it. After that, view
    // carries it out of the lambda for the release below.
    views().insert(made.get());
    view = made.release();
    view->objectClass = objectClass;
    for (OpaqueObjectClass* each = objectClass; each; each = each->base) ++each->objects;
    if (const OSErr failed = construct(view); failed != noErr) return failed;
    Event event{objectInitialize};
    if (initialize) event.parameters = initialize->parameters;
    return sendTo(*view, event);
  });
  if (error == noErr) {
    *out = view;
  } else {
    // Ends a half-made view through the usual path; when none was made, view is null and nothing
    // happens.
    UXViewRelease(view);
  }
  return error;
}

UXViewRef UXViewRetain(UXViewRef view) {
  if (IsValidView(view)) ++view->holds;
  return view;
}
void UXViewRelease(UXViewRef view) {
  if (IsValidView(view) && --view->holds == 0) {
    view->holds = 1 << 20;  // its handlers may retain and release it once more
    end(view);
  }
}
bool IsValidView(UXViewRef view) { return views().contains(view); }

void OpaqueControl::addClassHandlers(Handlers& all) const {
  all.insert(all.end(), classHandlers.begin(), classHandlers.end());
}
