// Starting other programs, and handing things over to them.
//
// Nothing here goes through a command interpreter, and nobody waits for the other program.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "host/files.h"
#include "host/mirel/string.h"

// Starts a program.
OSErr LSOpenApplication(const FSRef* application, std::span<const std::string> arguments = {});
// Opens a file with the program that the desktop has for it.
OSErr LSOpenDocument(const FSRef* document);
// Shows a web page in the desktop's browser. paramErr unless the address begins with "http://" or "https://".
OSErr LSOpenURL(const char* url);

// The installed program with this signature or identifier. There are none on this host: fnfErr.
OSErr LSFindApplicationForInfo(OSType signature, MRStringRef identifier, FSRef* application);

// Runs a program with these arguments to its end. `status` is what it answered, or -1 when a signal ended it.
OSErr RunProgram(const std::string& program, std::span<const std::string> arguments, int* status);

// For tests: while it lives, nothing is opened or started but by RunProgram, and all succeeds.
class LaunchRecorder {
 public:
  LaunchRecorder();
  ~LaunchRecorder();
  LaunchRecorder(const LaunchRecorder&) = delete;
  LaunchRecorder& operator=(const LaunchRecorder&) = delete;

  std::vector<std::string> opened;  // paths and addresses
};
