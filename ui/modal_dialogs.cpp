// Dialogs that are served by a procedure while an application-modal loop runs.
#include <algorithm>
#include <memory>
#include <new>
#include <utility>

#include "host/clock.h"
#include "host/errors.h"
#include "host/grevel.h"
#include "ui/dialogs.h"

namespace {

// The result for a window that is closed before the procedure has set one.
constexpr std::uint32_t windowWasClosed = 'not!';

// Lives on the heap until end() or the closing of the window frees it. Handlers and timer hold its
// bare address, so they must be removed before that. The first five fields are filled by position
// at the installation: keep their order.
struct ModalDialogState {
  DialogRef dialog;
  WindowRef window;
  KMDialogEventProc procedure;
  Word refCon;
  EventTargetRef target;
  // 0 while the dialog runs. Anything else ends it once the outermost call is done, and is sent to
  // the target as a command.
  std::uint32_t result = 0;
  bool isSuspended = false;  // another program is in front
  bool isGone = false;       // the dialog
  int calls = 0;             // an alert in the procedure brings the handler back to itself
  EventHandlerRef ofProgram = nullptr, ofWindow = nullptr;
  EventLoopTimerRef timer = nullptr;
};

void stopIdling(ModalDialogState& state) {
  // The field is emptied before the removal, so a second call finds nothing to do.
  if (state.timer) RemoveEventLoopTimer(std::exchange(state.timer, nullptr));
}

void leave(ModalDialogState& state) {
  QuitAppModalLoopForWindow(state.window);
  stopIdling(state);
  for (EventHandlerRef* const each : {&state.ofProgram, &state.ofWindow})
    if (*each) RemoveEventHandler(std::exchange(*each, nullptr));
}

// The handlers go before the command is sent, so a receiver that disposes of the dialog does not
// reach this state again. No command is sent when the dialog has vanished without a result.
void end(ModalDialogState* state) {
  leave(*state);
  const std::unique_ptr<ModalDialogState> owned(state);
  if (!state->target || state->result == 0) return;
  const EventRef event = CreateEvent(processCommand, GetCurrentEventTime());
  if (!event) return;
  const CommandRecord command{0, state->result, nullptr, 0};
  SetEventParameter(event, directObject, commandType, sizeof command, &command);
  SendEventToEventTarget(event, state->target);
  ReleaseEvent(event);
}

void serve(ModalDialogState& state, EventRecord* record) {
  // makeRecord leaves these clicks marked as heard, so they are held back from the procedure here.
  if (record->what == eventMouseDown) {
    WindowRef window = nullptr;
    if (state.isSuspended || FindWindow(record->where, &window) == inDrag) return;
  }
  state.procedure(state.dialog, record, &state.result, state.refCon);
}

void idle(EventLoopTimerRef, void* data);

// Answers what the event's handler answers; the record stays empty for what the procedure does not hear of.
OSErr makeRecord(ModalDialogState& state, EventRef event, EventRecord* record, bool* isHeard) {
  const EventType type = GetEventType(event);
  const auto forWindow = [&](EventKind what, std::uint16_t modifiers) {
    record->what = what;
    record->message = state.window;
    record->modifiers = modifiers;
  };
  if (type == applicationActivated || type == applicationDeactivated) {
    state.isSuspended = type == applicationDeactivated;
    *isHeard = false;
    // Not handled, so that other handlers hear of the change of program too.
    return eventNotHandledErr;
  }
  if (type == windowClose) {
    stopIdling(state);
    // A result that the procedure has already set is kept.
    if (state.result == 0) state.result = windowWasClosed;
    *isHeard = false;
  } else if (type == windowActivated) {
    constexpr double often = 1.0 / 30;
    // About 30 idle calls a second while the window is active. Without the check a second
    // activation would overwrite the first timer, and nobody could remove that one any more.
    if (!state.timer) InstallEventLoopTimer(GetCurrentEventLoop(), 0, often, idle, &state, &state.timer);
    forWindow(eventActivate, modifierActive);
  } else if (type == windowDeactivated) {
    stopIdling(state);
    forWindow(eventActivate, 0);
  } else if (type == windowDrawContent) {
    Rect bounds;
    GetPortBounds(GetWindowPort(state.window), &bounds);
    // The whole port is marked again so that the procedure finds an update region to draw in. The
    // answer below lets the other handlers draw their part as well.
    InvalWindowRect(state.window, &bounds);
    forWindow(eventUpdate, 0);
    return eventNotHandledErr;
  } else {
    ConvertEventRefToEventRecord(event, record);
    WindowRef window = nullptr;
    const bool isDrag = record->what == eventMouseDown && FindWindow(record->where, &window) == inDrag;
    if (isDrag || (record->what == eventMouseDown && state.isSuspended)) return eventNotHandledErr;
  }
  return noErr;
}

OSErr handle(EventHandlerCallRef, EventRef event, Word data) {
  auto* const state = data.to<ModalDialogState*>();
  if (!state) return eventNotHandledErr;
  if (event && GetEventType(event) == windowClosed) {
    // Somebody disposes of the dialog, perhaps its own procedure.
    leave(*state);
    state->isGone = true;
    // With calls above 0 an outer handle() still uses the state; it will see isGone and free it
    // through end().
    if (state->calls == 0) delete state;
    return eventNotHandledErr;
  }
  CGrafPtr port;
  GetPort(&port);
  SetPort(GetDialogPort(state->dialog));
  EventRecord record{};
  bool isHeard = true;
  OSErr answer = noErr;
  if (event) {
    answer = makeRecord(*state, event, &record, &isHeard);
  } else {
    // A call from the timer has no event. EventAvail fills in time, mouse position and modifiers
    // and takes nothing from the queue.
    EventAvail(0, &record);
    record.what = eventNull;
  }
  // Example: the procedure shows an alert at calls 1, and the deactivation of the window comes in
  // at 2. Back at 1 a result does not end the dialog yet, since the procedure is still running
  // with the state; at 0 it does, and end() frees the state.
  ++state->calls;
  if (isHeard) serve(*state, &record);
  const bool isOutermost = --state->calls == 0;
  SetPort(port);
  if (isOutermost && (state->result != 0 || state->isGone)) {
    end(state);
    return noErr;
  }
  return answer;
}

void idle(EventLoopTimerRef, void* data) {
  // Skipped while the procedure is busy, so that it gets no idle calls inside itself.
  if (static_cast<ModalDialogState*>(data)->calls == 0) handle(nullptr, nullptr, data);
}

}  // namespace

OSErr KMInstallDialogEventHandlers_priv(DialogRef dialog, KMDialogEventProc procedure, Word refCon,
                                        EventTargetRef target) {
  const WindowRef window = GetDialogWindow(dialog);
  if (!window || !procedure) return paramErr;
  std::unique_ptr<ModalDialogState> state(new (std::nothrow)
                                              ModalDialogState{dialog, window, procedure, refCon, target});
  if (!state) return memFullErr;
  constexpr EventType ofWindow[] = {mouseDown,    mouseUp,          rawKeyDown,        rawKeyRepeat,
                                    windowUpdate, windowActivated,  windowDeactivated, windowClose,
                                    windowClosed, windowDrawContent};
  constexpr EventType ofProgram[] = {applicationActivated, applicationDeactivated};
  // Installed first, so that the handlers added after it are asked before it.
  OSErr error = InstallStandardEventHandler(GetWindowEventTarget(window));
  if (error == noErr)
    error =
        InstallEventHandler(GetWindowEventTarget(window), handle, ofWindow, state.get(), &state->ofWindow);
  if (error == noErr) {
    error =
        InstallEventHandler(GetApplicationEventTarget(), handle, ofProgram, state.get(), &state->ofProgram);
    // That handler holds the address of the state, which is freed on return.
    if (error != noErr) RemoveEventHandler(state->ofWindow);
  }
  if (error == noErr) state.release();  // ends itself with the dialog
  return error;
}
