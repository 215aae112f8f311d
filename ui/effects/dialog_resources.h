// While the parameter dialog works its resource file is current, and its port.
#pragma once

#include "host/resources.h"
#include "ui/effects/parameter_dialog.h"

class DialogResources {
 public:
  explicit DialogResources(const StandardParameterDialogRecord& record) : file_(CurResFile()) {
    GetPort(&port_);
    if (record.resourceFile != -1) UseResFile(record.resourceFile);
    if (record.dialog) SetPort(GetDialogPort(record.dialog));
  }
  ~DialogResources() {
    UseResFile(file_);
    SetPort(port_);
  }
  DialogResources(const DialogResources&) = delete;
  DialogResources& operator=(const DialogResources&) = delete;

 private:
  const std::int16_t file_;
  CGrafPtr port_ = nullptr;
};
