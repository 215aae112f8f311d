// An audio context: a place in the tree through which sound reaches a device.
#pragma once

#include <atomic>
#include <vector>

#include "host/components.h"
#include "host/mutex.h"
#include "kinemo/audio_engine.h"
#include "kinemo/types.h"
#include "tree.h"

struct AudioContext {
  ComponentInstance self = nullptr;
  OwnedInstance clock;
  // A context keeps the one above it; NULL at the root.
  ComponentInstance parent = nullptr;
  std::atomic<std::uint32_t> references{1};
  AudioContextProxy* proxy = nullptr;  // its place among all contexts, when the library has entered it
  Mutex processorsMutex;
  std::vector<AudioProcessorDescription> processors GUARDED_BY(processorsMutex);

  std::shared_ptr<SoundTree> tree;  // all contexts from the root on share it
  Channel channel;
};

// Answers a message of the class 'aelp' or 'aelc'.
[[nodiscard]] OSErr answerMessage(AudioContext* context, ComponentMessage message, Word flags);

// How a context starts and stops; a root's is that of its device.
[[nodiscard]] OSErr startContext(AudioContext* context, Word time, std::uint32_t flags);
[[nodiscard]] OSErr stopContext(AudioContext* context, Word time, std::uint32_t flags);
[[nodiscard]] OSErr startAt(AudioContext* context, const AudioStartTime* start, Word, std::uint32_t flags);
[[nodiscard]] OSErr resetTo(AudioContext* context, const AudioTimeStamp* time, std::uint32_t flags);
