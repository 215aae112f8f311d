// What one of the library's own dialogs needs while it is there.
#pragma once

#include "foundation/resource_file.h"
#include "host/grevel/devices.h"
#include "host/resources.h"

// The library's resources are current, for calls that read from there. Then the client's file is it again.
class LibraryResourcesInUse {
 public:
  LibraryResourcesInUse() : error_(StartUsingDorvikResFile_priv(&reference_)) {}
  ~LibraryResourcesInUse() {
    if (areOpen()) StopUsingDorvikResFile_priv(reference_);
  }
  LibraryResourcesInUse(const LibraryResourcesInUse&) = delete;
  LibraryResourcesInUse& operator=(const LibraryResourcesInUse&) = delete;

  // One file may be open although there was an error with the other.
  bool areOpen() const { return error_ == noErr || reference_ != -1; }
  [[nodiscard]] OSErr error() const { return error_; }

 private:
  const CurrentResourceFile clients_;
  std::int16_t reference_ = -1;
  OSErr error_;
};

// The main screen is the current device.
class MainDeviceInUse {
 public:
  MainDeviceInUse() : device_(GetGDevice()) { SetGDevice(GetMainDevice()); }
  ~MainDeviceInUse() { SetGDevice(device_); }
  MainDeviceInUse(const MainDeviceInUse&) = delete;
  MainDeviceInUse& operator=(const MainDeviceInUse&) = delete;

 private:
  GDHandle device_;
};
