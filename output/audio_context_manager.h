// All audio contexts of the process, in their trees.
#pragma once

#include <memory>
#include <vector>

#include "host/mutex.h"
#include "kinemo/audio_engine.h"

// It outlives the engine, because a client may hold a context longer than that.
class AudioContextManager : public IAudioContextManagerPrivate {
 public:
  static AudioContextManager& instance();
  ~AudioContextManager();

  [[nodiscard]] OSErr RegisterContext(ComponentInstance context, const ComponentDescription* description,
                                      const AudioProcessorDescription* processor,
                                      AudioContextProxy* parent) override;
  [[nodiscard]] OSErr UnregisterContext(AudioContextProxy* context) override;
  [[nodiscard]] OSErr Invoke(AudioContextProxy* context, Procedure procedure, std::uint32_t target, void* a,
                             void* b) override;
  OSErr ManagerEnterCriticalSection() override;
  OSErr ManagerLeaveCriticalSection() override;

  // `device` may be NULL. The caller owns one hold on the instance.
  [[nodiscard]] OSErr createContext(const ComponentDescription* description,
                                    const AudioProcessorDescription* device, ComponentInstance* context);

 private:
  AudioContextManager();

  bool isKnown(const AudioContextProxy* context) const REQUIRES(mutex_);
  ComponentInstance retainShared(const AudioProcessorDescription& device);
  [[nodiscard]] OSErr openContext(const AudioProcessorDescription& device, ComponentInstance* context);

  RecursiveMutex mutex_;
  // In the order in which they were entered.
  std::vector<std::unique_ptr<AudioContextProxy>> contexts_ GUARDED_BY(mutex_);
};

// Whether both name the same device.
bool EqualProcessorDescription(const AudioProcessorDescription* a, const AudioProcessorDescription* b);
