// Opening, calling and closing.
#include <atomic>
#include <cstdio>
#include <cstring>
#include <exception>
#include <new>
#include <string>

#include "host/component_frame.h"
#include "host/quorel/record.h"
#include "host/quorel/slots.h"
#include "host/system.h"

namespace {

// Each thread starts with 0, which lets it open all components. With another mode OpenAComponent
// refuses those without componentIsThreadSafe.
constinit thread_local std::int32_t threadMode = 0;
constinit std::atomic<const ComponentCallFrame*> callFrame = nullptr;

// Puts before() and after() around a component's function. The second call is made by the
// destructor, so it comes even when the function throws. The frame is loaded once, so both calls
// go to the same one although SetComponentCallFrame may set another in between.
class FramedCall {
 public:
  FramedCall() : before_(frame_ ? frame_->before() : Word()) {}
  ~FramedCall() {
    if (frame_) frame_->after(before_);
  }
  FramedCall(const FramedCall&) = delete;
  FramedCall& operator=(const FramedCall&) = delete;

 private:
  // Has to be declared ahead of before_, whose initializer reads it. A call under way keeps this
  // pointer after another frame was set, so a frame has to outlive such calls.
  const ComponentCallFrame* const frame_ = callFrame.load(std::memory_order_acquire);
  const Word before_;
};

// Asked of every component, and answered for those that have no function of their own for it.
constexpr std::int16_t canDoSelector = -3;
constexpr std::int16_t versionSelector = -4;

// A can-do question counts only with exactly two parameter bytes, the selector asked about, and
// gets 1 or 0. Other selectors without a function end as badSelector.
ComponentResult answerForComponent(const ComponentRecord* record, const ComponentCallBlock* block) {
  if (block->selector == versionSelector) return static_cast<std::int32_t>(record->version);
  if (block->selector != canDoSelector || block->parameterBytes != 2) return badSelector;
  const auto asked = host_detail::getSlot<std::int16_t>(reinterpret_cast<const unsigned char*>(block + 1));
  return asked == canDoSelector || asked == versionSelector || record->operations.find(asked) != nullptr;
}

// A component was called instead of an instance.
ComponentResult callThroughNewInstance(Component component, ComponentCallBlock* block, char* place) {
  ComponentInstance instance = nullptr;
  if (const OSErr error = OpenAComponent(component, &instance)) return error;
  // The nested dispatch reads its target from this place again. With the component still there, it
  // would come back here and open instances without end.
  std::memcpy(place, &instance, sizeof instance);
  const ComponentResult result = CallComponentDispatch(block);
  // The caller gets its block back with the component it had put there.
  std::memcpy(place, &component, sizeof component);
  CloseComponent(instance);
  return result;
}

// A component need not have functions for opening and closing, so an answer that says so counts as
// success.
OSErr openOrCloseResult(ComponentResult result) {
  return notImplemented(result) ? noErr : static_cast<OSErr>(result);
}

// Of a plug-in's fault its author hears once, and not with each frame.
ComponentResult answerForException(ComponentRecord* record, const std::exception& exception) {
  // The exchange lets one thread through even when several fail at once.
  if (!record->hasThrown.exchange(true)) {
    return withoutExceptions([&] {
      const std::string text = WithoutControlCharacters(
          "Component \u201c" + record->name + "\u201d failed with an exception: " + exception.what());
      SystemLog(3, text.c_str());
      std::fprintf(stderr, "%s\n", text.c_str());
      return ComponentResult{paramErr};
    });
  }
  return paramErr;
}

// The record is passed in because the number no longer leads to it once it is given back.
void forget(ComponentInstance instance, ComponentRecord* record) {
  giveBackNumber(instance);
  --record->instanceCount;
}

}  // namespace

ComponentResult CallComponentDispatch(ComponentCallBlock* block) {
  // The target follows the parameters: with 2 parameter bytes it starts 2 bytes after the block's
  // end. Such a place need not be aligned for a pointer, hence the memcpy.
  char* place = reinterpret_cast<char*>(block + 1) + block->parameterBytes;
  ComponentInstance instance;
  std::memcpy(&instance, place, sizeof instance);
  const ComponentTarget target = lookUp(instance);
  if (!target.record) return badInstance;
  // Components and instances have the same kind of number. Only a component's equals the one in
  // its record.
  if (target.record->number == instance) return callThroughNewInstance(instance, block, place);
  const ComponentFunction function = target.record->operations.find(block->selector);
  if (!function) return answerForComponent(target.record, block);
  // Whoever calls has no way to go on with an exception, and on many threads it would end the program.
  try {
    const FramedCall frame;
    return function(block, target.storage);
  } catch (const std::bad_alloc&) {
    return memFullErr;
  } catch (const std::exception& exception) {
    return answerForException(target.record, exception);
  }
}

void SetComponentCallFrame(const ComponentCallFrame* frame) {
  callFrame.store(frame, std::memory_order_release);
}

OSErr OpenAComponent(Component component, ComponentInstance* instance) {
  *instance = nullptr;
  ComponentRecord* record = recordOf(component);
  if (!record || record->number != component) return invalidComponentErr;
  if (threadMode != 0 && !(record->description.flags & componentIsThreadSafe))
    return componentNotThreadSafeErr;
  // The number is taken before the open call, because the component's function is reached through
  // it and may already set storage for it.
  const ComponentInstance opened = takeNumber(record);
  if (!opened) return memFullErr;
  ++record->instanceCount;
  const OSErr error = openOrCloseResult(callComponent<openComponentSelector, Word>(opened, opened));
  if (error != noErr) {
    forget(opened, record);
    return error;
  }
  *instance = opened;
  return noErr;
}

ComponentInstance OpenComponent(Component component) {
  ComponentInstance instance = nullptr;
  OpenAComponent(component, &instance);
  return instance;
}

OSErr CloseComponent(ComponentInstance instance) {
  // beginClosing succeeds once for an instance, so a second close ends here, even one from within
  // the component's own close function.
  if (!isOpenInstance(instance) || !beginClosing(instance)) return invalidComponentErr;
  ComponentRecord* record = recordOf(instance);
  const OSErr error = openOrCloseResult(callComponent<closeComponentSelector, Word>(instance, instance));
  // This has to follow the call, which needs the number to find the function and the storage. The
  // instance is gone even when closing gave an error.
  forget(instance, record);
  return error;
}

bool isOpenInstance(Word value) {
  const auto instance = value.to<ComponentInstance>();
  const ComponentRecord* record = recordOf(instance);
  return record && record->number != instance;
}

bool CallComponentCanDo(ComponentInstance instance, std::int16_t selector) {
  // Error codes are negative and so count as no.
  return callComponent<canDoSelector, std::int16_t>(instance, selector) > 0;
}

std::int32_t QRGetComponentsThreadMode() { return threadMode; }
void QRSetComponentsThreadMode(std::int32_t mode) { threadMode = mode; }

void SetComponentInstanceStorage(ComponentInstance instance, Word storage) { setStorage(instance, storage); }

OSErr GetComponentInstanceError(ComponentInstance instance) {
  return isOpenInstance(instance) ? instanceError(instance) : invalidComponentErr;
}
void SetComponentInstanceError(ComponentInstance instance, OSErr error) { setInstanceError(instance, error); }
