// Starting parts of SDL.
#pragma once

#include <csignal>
#include <initializer_list>

#include <SDL.h>

// Threads that begin in this scope, SDL's own among them, take no signals: the program may wait for those.
class SignalsBlocked {
 public:
  SignalsBlocked() {
    sigset_t signals;
    sigfillset(&signals);
    for (const int fault : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT, SIGSYS}) {
      sigdelset(&signals, fault);
    }
    pthread_sigmask(SIG_BLOCK, &signals, &before_);
  }
  ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  SignalsBlocked(const SignalsBlocked&) = delete;
  SignalsBlocked& operator=(const SignalsBlocked&) = delete;

 private:
  sigset_t before_;
};

// SDL_INIT_VIDEO or SDL_INIT_AUDIO, each once. SDL leaves the process's signals and the screen saver alone.
// Parts may be started by different threads.
bool startPart(Uint32 part);
