/*
 * Gives the current port a copy of its procedures in which missing entries are the standard ones,
 * so that callers can call or replace any of them. The port points at this object until its
 * destructor runs.
 */
#include "imagecodec/pictures/own_procedures.h"

#include <cstring>

namespace {

// A field that is NULL stands for the standard procedure.
void fillGaps(GVProcs* procedures) {
  GVProcs standard;
  SetStdCProcs(&standard);
  // The record is treated as a row of pointers.
  constexpr std::size_t count = sizeof(GVProcs) / sizeof(void*);
  void *fields[count], *others[count];
  std::memcpy(fields, procedures, sizeof fields);
  std::memcpy(others, &standard, sizeof others);
  for (std::size_t i = 0; i < count; ++i) {
    if (!fields[i]) fields[i] = others[i];
  }
  std::memcpy(static_cast<void*>(procedures), fields, sizeof fields);
}

}  // namespace

OwnProcedures::OwnProcedures() : GVProcs{} {
  GetPort(&port_);
  before_ = GetPortProcs(port_);
  if (before_) static_cast<GVProcs&>(*this) = *before_;
  fillGaps(this);
  SetPortProcs(port_, this);
}
