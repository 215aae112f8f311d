// What drawing must leave as it was: each object puts it back at the end of its scope.
#pragma once

#include "host/grevel/owned_rgn.h"
#include "host/grevel/ports.h"

// The current port and device.
class SavedWorld {
 public:
  SavedWorld() { GetGWorld(&port_, &device_); }
  ~SavedWorld() { SetGWorld(port_, device_); }
  SavedWorld(const SavedWorld&) = delete;
  SavedWorld& operator=(const SavedWorld&) = delete;

 private:
  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
};

// The clip of the port that is current when the object is made. When memory is short, nothing is put back:
// the clip must not be changed then.
class SavedClip {
 public:
  SavedClip() : clip_(NewRgn()) {
    GetPort(&port_);
    if (clip_) GetPortClipRgn(port_, clip_.get());
  }
  ~SavedClip() {
    if (clip_) SetPortClipRgn(port_, clip_.get());
  }
  SavedClip(const SavedClip&) = delete;
  SavedClip& operator=(const SavedClip&) = delete;
  explicit operator bool() const { return clip_ != nullptr; }

 private:
  CGrafPtr port_ = nullptr;
  OwnedRgn clip_;
};

// The foreground and background colours of the current port, which must be current again at the end.
class SavedColors {
 public:
  SavedColors() {
    GetForeColor(&fore_);
    GetBackColor(&back_);
  }
  ~SavedColors() {
    RGBForeColor(&fore_);
    RGBBackColor(&back_);
  }
  SavedColors(const SavedColors&) = delete;
  SavedColors& operator=(const SavedColors&) = delete;

 private:
  RGBColor fore_{}, back_{};
};
