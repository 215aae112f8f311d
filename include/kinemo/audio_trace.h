// The trace of the audio engine and its contexts: lines for developers, which debug keys switch on.
//
// "AudioEngineTraceAll" sets the level of everything, a key such as "AudioEngineTraceMixer" that of one
// group. Levels are "none", "error", "terse", "bail", "warning", "info", "alloc" and "verbose", or 0 to 7.
// The key "AudioEngineDebugOutput" says where the lines go: "console" (standard output), "syslog", "none",
// "file" (/tmp/kmaudio.log) or a path. A log file must be there already. The keys are read when the engine
// starts.
#pragma once

#include "host/types.h"

enum AudioTraceGroup : std::uint32_t {
  traceInterrupt,
  traceMessaging,
  tracePerformance,
  traceEngine,
  traceAPI,
  traceDispatch,
  traceContext,
  traceTestHarness,
  traceProcessor,
  traceMixer,
  traceUtility,
  traceTransport,
  traceTasking,
  tracePrivate,
};

extern "C" {

// Reads the debug keys anew.
void DbgSetTraceUsingMediaKeys();

// One line with the place in the code. The texts are written as they stand.
void DbgPrint(const char* prefix, const char* file, const char* function, int line, std::uint32_t objectID,
              const char* text);
// The same, when the group's level or that of everything is high enough.
void DbgTrace(std::uint32_t level, std::uint32_t group, const char* prefix, const char* file,
              const char* function, int line, std::uint32_t objectID, const char* text);
// The bare text, on the same condition.
void DbgPrintMessage(std::uint32_t level, std::uint32_t group, const char* text);

// Reports a condition that does not hold, then breaks.
void DbgAssert(const char* file, const char* function, int line, std::uint32_t objectID,
               const char* expression);
// Interrupts the process, which stops it in the debugger.
void DbgBreakPoint();

}  // extern "C"
