// Defines the three functions of every type of procedure.
#include "glue/parameters.h"

// New hands back the procedure itself, so Dispose has nothing to free. Invoke takes the procedure
// last, after its arguments, and __VA_OPT__ drops the comma when there are no arguments.
#define KINEMO_CALLBACK(type, result, ...)                                           \
  using type = result (*)(__VA_ARGS__);                                              \
  extern "C" type New##type(type procedure) { return procedure; }                    \
  extern "C" void Dispose##type(type) {}                                             \
  extern "C" result Invoke##type(NAMED(__VA_ARGS__) __VA_OPT__(, ) type procedure) { \
    return procedure(NAMES(__VA_ARGS__));                                            \
  }

#include "kinemo/callbacks.h"
