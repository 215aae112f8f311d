/*
 * Gives out a string literal, which lives as long as the library and must not be freed.
 */
#include "foundation/version.h"

const char* KinemoBuiltVersion() { return "1.0"; }
