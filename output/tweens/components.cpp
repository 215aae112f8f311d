// Kinds that a plug-in adds.
#include "host/components.h"
#include "kinemo/calls/tweener.h"
#include "kinemo/errors.h"
#include "output/tweens/tween.h"

namespace {

// Passes a tween on to a component opened at the first begin. Later begins reset that instance and
// reuse it; value answers paramErr unless a begin has succeeded.
class ComponentTween : public TweenKind {
 public:
  explicit ComponentTween(OSType kind) : kind_(kind) {}
  ~ComponentTween() override {
    if (instance_) TweenerReset(instance_);
  }

 private:
  OSErr begin(KMAtomContainer container, KMAtom tween, KMAtom data) override {
    if (instance_) {
      TweenerReset(instance_);
    } else {
      const OSErr error = OpenADefaultComponent('twen', kind_, instance_.out());
      // Only this error is passed on as it is. Other failures, and success without an instance,
      // become handlerNotOpened.
      if (error == componentNotThreadSafeErr) return error;
      if (error != noErr || !instance_) return handlerNotOpened;
    }
    const auto error = static_cast<OSErr>(TweenerInitialize(instance_, container, tween, data));
    // Without its instance, value refuses to run and the next begin opens a new one.
    if (error != noErr) instance_.reset();
    return error;
  }

  OSErr value(KMTweenRecord& record) override {
    return instance_ ? static_cast<OSErr>(TweenerDoTween(instance_, &record)) : paramErr;
  }

  const OSType kind_;
  OwnedInstance instance_;
};

}  // namespace

OwnedTweenKind makeComponentTween(OSType kind) { return std::make_unique<ComponentTween>(kind); }
