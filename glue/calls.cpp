// Defines every function that the tables of component calls declare.
#include "glue/parameters.h"
#include "host/component_call.h"

#define KINEMO_CALL(selector, operation, ...)                                                              \
  extern "C" ComponentResult operation(ComponentInstance instance __VA_OPT__(, ) NAMED(__VA_ARGS__)) {     \
    return callComponent<selector __VA_OPT__(, ) __VA_ARGS__>(instance __VA_OPT__(, ) NAMES(__VA_ARGS__)); \
  }

#include "glue/internal_calls.h"
#include "kinemo/calls.h"
