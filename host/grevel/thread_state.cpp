#include "host/grevel/thread_state.h"

#include <cstdlib>
#include <utility>

#include "host/grevel/devices.h"
#include "host/grevel/screens.h"
#include "host/thread_owned.h"

namespace {

[[gnu::tls_model("initial-exec")]] constinit thread_local ThreadState state{};

constinit thread_local CGrafPtr starting = nullptr;

// A film that the thread has opened may just be drawn by another one.
void endThread(void*) {
  ClosePort(std::exchange(starting, nullptr));
  state = {};
}

constinit thread_local ThreadEndCall atThreadEnd{endThread};

void start() {
  // Nothing can be drawn without this port. A request for memory that was refused once may still be met.
  CGrafPtr port = CreateNewPort();
  if (!port) port = CreateNewPort();
  if (!port) std::abort();
  starting = port;
  state.port = port;
  state.device = mainScreen();
  AtThreadEnd(atThreadEnd);
}

}  // namespace

ThreadState& threadState() {
  if (!state.port) [[unlikely]]
    start();
  return state;
}

CGrafPtr startingPort() {
  threadState();
  return starting;
}

void leave(CGrafPtr port) {
  if (state.port != port || !port) return;
  state.port = starting;
  state.device = mainScreen();
}
void leave(GDHandle device) {
  if (state.device == device && device) state.device = mainScreen();
}

OSErr setDrawingError(OSErr error) {
  if (error != noErr || !state.player) state.error = error;
  return error;
}

OSErr GVError() { return state.error; }
void LMSetGVErr(OSErr error) { state.error = error; }
