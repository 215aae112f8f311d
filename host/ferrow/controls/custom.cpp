// Controls that a program defines: by a procedure under a number, or by a class of views.
#include <map>

#include "host/collections.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/windows/tracking.h"
#include "host/lasting.h"
#include "host/pascal_text.h"

namespace {

// The converter may be null. Then the procedure gets an empty collection when a control is made.
struct Definition {
  ControlDefinitionProcedure procedure;
  ControlCNTLToCollectionProc converter;
};
// The map is made at the first call, so a registration finds it however early it comes.
std::map<std::int16_t, Definition>& definitions() {
  static Lasting<std::map<std::int16_t, Definition>> all;
  return *all;
}

// Puts v in the upper 16 bits and h in the lower. v 2 and h 5 give 0x20005. The cast of h matters
// when it is negative: without it, the sign bits of -1 would overwrite v.
Word packed(Point point) { return std::int32_t{point.v} * 0x10000 | static_cast<std::uint16_t>(point.h); }

class Custom : public ControlState {
 public:
  Custom(UXViewRef view, const Definition& definition, std::int16_t variation)
      : ControlState(view), definition_(definition), variation_(variation) {}

  // The first call makes the control, later ones do nothing. This waits for changed() because only
  // then has finishControl filled in the title, value and limits that the converter is given.
  void changed() override {
    if (isMade_) return;
    // Set before the program's procedures are called. If one of them sets the title or the value,
    // changed() is entered again and must not initialize a second time.
    isMade_ = true;
    const Collection collection = NewCollection();
    const Rect bounds = place();
    Str255 text;
    copyText(romanOf(title), text);
    if (collection && definition_.converter) {
      definition_.converter(&bounds, cut(value), view->isVisible, cut(maximum), cut(minimum), kind,
                            refCon.to<std::int32_t>(), text, collection);
    }
    ask(initializeControlMessage, collection);
    // The collection lives only as long as the initialize message. A procedure that needs
    // something from it later has to copy it.
    if (collection) DisposeCollection(collection);
  }
  // The dispose message goes only to a procedure that has been sent the initialize message.
  void ending() override {
    if (isMade_) ask(disposeControlMessage, 0);
  }
  void draw(const Rect&) override { ask(drawControlMessage, 0); }
  std::int16_t partAt(const Rect&, Point local) override {
    return static_cast<std::int16_t>(ask(hitTestControlMessage, packed(local)));
  }
  // The procedure is offered the drag first. An answer other than 0 means that it has dealt with
  // the mouse itself. With 0, or when no part was hit, the usual tracking takes over.
  std::int16_t follow(Point start, std::uint32_t modifiers) override {
    const std::int16_t part = partAt(place(), start);
    return part && ask(dragControlMessage, packed(start)) ? part : ControlState::follow(start, modifiers);
  }
  std::int32_t message(std::int16_t message, Word parameter) override { return ask(message, parameter); }

 private:
  std::int32_t ask(std::int16_t message, Word parameter) {
    return definition_.procedure(variation_, view, message, parameter);
  }

  // A copy, so controls that exist keep their procedure when the number is registered anew or
  // removed.
  const Definition definition_;
  const std::int16_t variation_;
  bool isMade_ = false;
};

// A view of the program's own class is a control like others, but draws and acts by itself.
class OfClass : public ControlState {
 public:
  using ControlState::ControlState;
  void draw(const Rect&) override {}
};

}  // namespace

// Registering a number again replaces its definition, and a null procedure removes it.
OSErr RegisterControlDefinition(std::int16_t number, ControlDefinitionProcedure procedure,
                                ControlCNTLToCollectionProc converter) {
  return withoutExceptions([&] {
    if (procedure) {
      definitions()[number] = {procedure, converter};
    } else {
      definitions().erase(number);
    }
    return noErr;
  });
}

MadeControl makeCustom(UXViewRef view, std::int16_t kind) {
  // A kind holds the number of the definition above its low four bits, which are the variation.
  // Kind 1605 is definition 100, variation 5.
  const auto found = definitions().find(static_cast<std::int16_t>(kind >> 4));
  if (found == definitions().end()) return nullptr;
  return std::make_shared<Custom>(view, found->second, static_cast<std::int16_t>(kind & 15));
}

OSErr CreateCustomControl(WindowRef window, const Rect* bounds, UXObjectClassRef objectClass,
                          Collection collection, ControlRef* control) {
  return withoutExceptions([&]() -> OSErr {
    if (control) *control = nullptr;
    if (!IsValidWindow(window) || !bounds || !objectClass) return paramErr;
    UXViewRef view = nullptr;
    if (const OSErr error = UXObjectCreate(objectClass->name, nullptr, &view)) return error;
    // The state is there before the event is sent, so a handler can already use the view as a
    // control. It is not in the window yet at that point.
    view->control = std::make_shared<OfClass>(view);
    Event event{controlInitialize};
    put(event, directObject, controlType, view);
    put(event, collectionParameter, collectionType, collection);
    const OSErr error = sendTo(*view, event);
    // A class need not handle the event. Any other error ends the making, and the view, which has
    // no other owner yet, is released here.
    if (error != noErr && error != eventNotHandledErr) {
      UXViewRelease(view);
      return error;
    }
    view->features |= get<std::uint32_t>(event, featuresParameter, unsignedType);
    // Releases the view itself, so there is no release after it, on failure either.
    const ControlRef made = finishControl(window, view, {*bounds});
    if (control) *control = made;
    return made ? OSErr{noErr} : memFullErr;
  });
}
