/*
 * Presents a world of at most two processes: this one, known as currentProcess or {0, 1}, and an
 * invented one, {0, 3}, while a TestProcess has set a signature. A walk with GetNextProcess begins
 * at noProcess, comes to this process, then to the invented one if it is there, and ends with
 * noProcess and noSuchProcessErr.
 */
#include "host/processes.h"

#include <cstring>
#include <filesystem>
#include <string>

#include "host/descriptors.h"
#include "host/errors.h"
#include "host/pascal_text.h"

namespace {

bool isThisOne(const ProcessSerialNumber* process) {
  constexpr ProcessSerialNumber own{0, 1};
  return process && (*process == currentProcess || *process == own);
}

constexpr ProcessSerialNumber testNumber{0, 3};
OSType testSignature = 0;  // 0: no such program
bool testIsInFront = false;
bool isTest(const ProcessSerialNumber* process) {
  return testSignature != 0 && process && *process == testNumber;
}

}  // namespace

TestProcess::TestProcess(OSType signature) { testSignature = signature; }
TestProcess::~TestProcess() {
  testSignature = 0;
  testIsInFront = false;
}
bool TestProcess::isInFront() const { return testIsInFront; }

OSErr GetProcessInformation(const ProcessSerialNumber* process, ProcessInformation* information) {
  return withoutExceptions([&]() -> OSErr {
    if (!isThisOne(process) && !isTest(process)) return noSuchProcessErr;
    if (!information) return paramErr;
    if (isTest(process)) {
      *information = {{}, testNumber, 'APPL', testSignature};
      return noErr;
    }
    std::error_code error;
    // With an error code nothing is thrown for an unreadable link: the path comes back empty, and
    // so does the name.
    const std::string name = std::filesystem::read_symlink("/proc/self/exe", error).filename().string();
    *information = {};
    copyText(name, information->name);
    information->number = {0, 1};
    information->type = 'APPL';
    // The backslashes keep two question marks and the closing quote from being read as a trigraph.
    information->signature = '\?\?\?\?';
    return noErr;
  });
}

OSErr GetNextProcess(ProcessSerialNumber* process) {
  if (!process) return paramErr;
  if (testSignature != 0 && isThisOne(process)) {
    *process = testNumber;
    return noErr;
  }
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
  if (isTest(process)) testIsInFront = true;
  // For this process nothing is moved; the call merely succeeds.
  return isThisOne(process) || isTest(process) ? OSErr{noErr} : noSuchProcessErr;
}
