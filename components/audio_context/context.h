// A silent audio context: it keeps time and takes every setting, but nothing is heard.
#pragma once

#include <atomic>
#include <vector>

#include "host/components.h"
#include "kinemo/audio_engine.h"
#include "kinemo/types.h"

struct AudioContext {
  ComponentInstance self = nullptr;
  OwnedInstance clock;
  // A context keeps the one above it; NULL at the root.
  ComponentInstance parent = nullptr;
  std::atomic<std::uint32_t> references{1};
  AudioContextProxy* proxy = nullptr;  // its place among all contexts, when the library has entered it
  std::vector<AudioProcessorDescription> processors;
};

// Answers a message of the class 'aelp' or 'aelc'.
OSErr answerMessage(AudioContext* context, ComponentMessage message, Word flags);
