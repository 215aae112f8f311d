// Patterns that live as long as a scope.
#pragma once

#include <memory>

#include "host/grevel/ports.h"

struct DisposesPixPat {
  void operator()(PixPatHandle pattern) const { DisposePixPat(pattern); }
};
using OwnedPixPat = std::unique_ptr<PixPat*, DisposesPixPat>;
