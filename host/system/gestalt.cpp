#include <map>

#include "host/errors.h"
#include "host/mutex.h"
#include "host/system.h"

namespace {

Mutex answersMutex;

std::map<OSType, std::uint32_t>& answers() {
  static auto* values = new std::map<OSType, std::uint32_t>{
      {'sysv', 0x1040},  // the system's version: one from which on everything is there
      {'sysa', 2},       // the processor whose presets and alignment tables apply, on both machines
      {'ppcf', 0},       // no vector unit
      {'alis', 4},       // aliases know their files by number
      {'appr', 1},       // the toolbox has a look of its own
      {'apvr', 0x0110},  // ... of the newest kind
  };
  return *values;
}

}  // namespace

OSErr Gestalt(OSType selector, std::uint32_t* value) {
  return withoutExceptions([&]() -> OSErr {
    const Lock lock(answersMutex);
    const auto answer = answers().find(selector);
    if (answer == answers().end()) return paramErr;
    if (value) *value = answer->second;
    return noErr;
  });
}

void SetGestaltValue(OSType selector, std::uint32_t value) {
  withoutExceptions([&] {
    const Lock lock(answersMutex);
    answers()[selector] = value;
  });
}
