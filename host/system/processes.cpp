#include "host/processes.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>

#include "host/descriptors.h"
#include "host/errors.h"

namespace {

bool isThisOne(const ProcessSerialNumber* process) {
  constexpr ProcessSerialNumber own{0, 1};
  return process && (*process == currentProcess || *process == own);
}

}  // namespace

OSErr GetProcessInformation(const ProcessSerialNumber* process, ProcessInformation* information) {
  if (!isThisOne(process)) return noSuchProcessErr;
  if (!information) return paramErr;
  std::error_code error;
  const std::string name = std::filesystem::read_symlink("/proc/self/exe", error).filename().string();
  *information = {};
  information->name[0] = static_cast<unsigned char>(std::min<std::size_t>(name.size(), 255));
  std::memcpy(information->name + 1, name.data(), information->name[0]);
  information->number = {0, 1};
  information->type = 'APPL';
  information->signature = '\?\?\?\?';
  return noErr;
}

OSErr GetNextProcess(ProcessSerialNumber* process) {
  if (!process) return paramErr;
  const bool isFirst = *process == noProcess;
  *process = isFirst ? ProcessSerialNumber{0, 1} : noProcess;
  return isFirst ? OSErr{noErr} : noSuchProcessErr;
}

OSErr GetCurrentProcess(ProcessSerialNumber* process) {
  if (!process) return paramErr;
  *process = {0, 1};
  return noErr;
}

OSErr SetFrontProcess(const ProcessSerialNumber* process) {
  return isThisOne(process) ? OSErr{noErr} : noSuchProcessErr;
}
