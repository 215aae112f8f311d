// Drawing procedures that a port has for a while.
#pragma once

#include "host/grevel/procedures.h"

// Those of the current port, which can then be changed in place. The port gets its own ones back at the end.
class OwnProcedures : public GVProcs {
 public:
  OwnProcedures();
  ~OwnProcedures() { SetPortProcs(port_, before_); }
  OwnProcedures(const OwnProcedures&) = delete;
  OwnProcedures& operator=(const OwnProcedures&) = delete;

 private:
  CGrafPtr port_;
  GVProcs* before_;
};
