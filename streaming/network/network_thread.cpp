// The one thread on which plug-ins serve their connections.
#include <condition_variable>
#include <cstring>
#include <new>
#include <vector>

#include "host/errors.h"
#include "host/lasting.h"
#include "host/mirel/mirel.h"
#include "host/mutex.h"
#include "host/system.h"
#include "kinemo/errors.h"
#include "kinemo/streaming.h"
#include "kinemo/streaming_threads.h"

namespace {

class NetworkThread {
 public:
  // Starts the thread if it is not there. NULL: the system makes no more threads.
  MRRunLoopRef loop() {
    Lock hold(startMutex_);
    if (!isRunning_) {
      isRunning_ = StartServiceThread([](Word thread) { thread.to<NetworkThread*>()->run(); }, this,
                                      [](Word thread) { thread.to<NetworkThread*>()->renew(); }) == noErr;
    }
    if (!isRunning_) return nullptr;
    while (!loop_) started_.wait(hold.toWait());
    return loop_;
  }

  void add(const KMSNetworkThreadCallback& callback) {
    {
      const Lock hold(mutex_);
      callbacks_.push_back(callback);
    }
    MRRunLoopRef const itsLoop = loop();
    if (!itsLoop) return;
    MRRunLoopSourceSignal(source_);
    MRRunLoopWakeUp(itsLoop);
  }

  // Waits for the callback if it is being called, and for no other.
  void remove(std::uint32_t id) {
    {
      const Lock hold(mutex_);
      for (std::size_t i = 0; i < callbacks_.size(); ++i) {
        if (callbacks_[i].id != id) continue;
        callbacks_.erase(callbacks_.begin() + static_cast<std::ptrdiff_t>(i));
        // A pass goes on with the one that follows.
        if (i < next_) --next_;
        break;
      }
      const Call* call = newest_;
      while (call && call->id != id) call = call->outer;
      if (!call) return;
    }
    const Lock untilItReturns(calls_);
  }

 private:
  // A callback may let the thread call others meanwhile.
  struct Call {
    std::uint32_t id;
    Call* outer;
  };

  // The lost thread's loop and source are no use to the new one.
  void renew() WITHOUT_THREAD_RULES {
    new (&startMutex_) Mutex;
    new (&started_) std::condition_variable;
    new (&mutex_) Mutex;
    new (&calls_) RecursiveMutex;
    loop_ = nullptr;
    next_ = 0;
    newest_ = nullptr;
  }

  void run() {
    const MRRunLoopSourceContext context{this,
                                         [](void* thread) { static_cast<NetworkThread*>(thread)->pass(); }};
    source_ = MRRunLoopSourceCreate(nullptr, 0, &context);
    MRRunLoopAddSource(MRRunLoopGetCurrent(), source_, kMRRunLoopCommonModes);
    {
      const Lock hold(startMutex_);
      loop_ = MRRunLoopGetCurrent();
    }
    started_.notify_all();
    MRRunLoopRun();
  }

  // Calls every callback once. In between, and meanwhile, others can come and go.
  void pass() {
    for (;;) {
      const Lock calling(calls_);
      KMSNetworkThreadCallback callback;
      Call call;
      {
        const Lock hold(mutex_);
        if (next_ >= callbacks_.size()) {
          next_ = 0;
          return;
        }
        callback = callbacks_[next_++];
        call = {callback.id, newest_};
        newest_ = &call;
      }
      const bool goes =
          callback.procedure && callback.procedure(0, 0, 0, callback.refCon) == kmsRemoveCallback;
      if (goes) remove(callback.id);
      const Lock hold(mutex_);
      newest_ = call.outer;
    }
  }

  Mutex startMutex_;
  std::condition_variable started_;
  bool isRunning_ GUARDED_BY(startMutex_) = false;
  MRRunLoopRef loop_ GUARDED_BY(startMutex_) = nullptr;
  MRRunLoopSourceRef source_ = nullptr;
  RecursiveMutex calls_;  // held around each call
  Mutex mutex_;           // never held while somebody is called
  std::vector<KMSNetworkThreadCallback> callbacks_ GUARDED_BY(mutex_);
  Call* newest_ GUARDED_BY(mutex_) = nullptr;
  std::size_t next_ GUARDED_BY(mutex_) = 0;
};

NetworkThread& networkThread() {
  static Lasting<NetworkThread> thread;
  return *thread;
}

const auto theThread = reinterpret_cast<KMSNetworkThreadRef>(std::uintptr_t{0x12345678});

OSErr check(KMSNetworkThreadRef thread) { return thread == theThread ? noErr : paramErr; }

}  // namespace

OSErr KMSNetworkThreadCreate(std::uint32_t, KMSNetworkThreadRef* thread) {
  if (!thread) return paramErr;
  if (!networkThread().loop()) return memFullErr;
  *thread = theThread;
  return noErr;
}
OSErr KMSNetworkThreadRetain(KMSNetworkThreadRef thread) { return check(thread); }
OSErr KMSNetworkThreadRelease(KMSNetworkThreadRef thread) { return check(thread); }

OSErr KMSNetworkThreadAddCallback(KMSNetworkThreadRef thread, KMSNetworkThreadCallback* callback) {
  if (const OSErr error = check(thread)) return error;
  return withoutExceptions([&]() -> OSErr {
    callback->id = KMSGetLocalUniqueID();
    networkThread().add(*callback);
    return noErr;
  });
}
OSErr KMSNetworkThreadCancelCallback(KMSNetworkThreadRef thread, const KMSNetworkThreadCallback* callback) {
  if (const OSErr error = check(thread)) return error;
  networkThread().remove(callback->id);
  return noErr;
}

OSErr KMSNetworkThreadGetProperty(KMSNetworkThreadRef thread, OSType propertyClass, OSType property,
                                  std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  if (const OSErr error = check(thread)) return error;
  if (propertyClass != 'netw' || property != 'runl') return noSuchProperty;
  const MRRunLoopRef loop = networkThread().loop();
  if (!loop) return memFullErr;
  if (size < sizeof loop) return bufferTooSmall;
  MRRetain(loop);
  std::memcpy(value, &loop, sizeof loop);
  if (sizeUsed) *sizeUsed = sizeof loop;
  return noErr;
}
OSErr KMSNetworkThreadSetProperty(KMSNetworkThreadRef thread, OSType, OSType, std::uint32_t, const void*) {
  const OSErr error = check(thread);
  return error == noErr ? noSuchProperty : error;
}
