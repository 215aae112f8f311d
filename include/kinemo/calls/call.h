// How the tables in this folder are read.
//
//   KINEMO_CALL(40, MediaGetDataHandler, std::int16_t, Word)  // index of the data reference, &data handler
//
// is the function
//
//   ComponentResult MediaGetDataHandler(ComponentInstance instance, std::int16_t, Word);
//
// which sends operation 40 to an instance and answers the component's result unchanged: 0 or an error, or a
// value where the row says so. `notImplemented(result)` tells whether the component lacks the operation. The
// comment beside a row names its parameters: `&` marks the address of what the component fills in, `*` the
// address of what it only reads. A plug-in names the operation by its selector, `MediaGetDataHandlerSelector`.
#pragma once

#include "host/component_call.h"

#ifndef KINEMO_CALL
#define KINEMO_CALL(selector, operation, ...)                                                   \
  inline constexpr std::int16_t operation##Selector = selector;                                 \
  extern "C" ComponentResult operation(ComponentInstance instance __VA_OPT__(, ) __VA_ARGS__);
#endif
