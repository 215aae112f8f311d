// Type coercion ('mavs'): values of one type from those of another (kinemo/values.h).
//
// The subtype is the type that the component makes, its manufacturer the one that it takes. With the flag 1 it takes
// any, with the flag 2 those in its public resource 'mavs' 1, eight bytes for each: the type, and 0. The type's
// highest bit counts nowhere. unsupportedConversion: it cannot do it after all.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, TypeCoercionCoerceData, Word, Word, Word, Word, Word, Word, Word)  // type, size, &value, type of the source, its size, *source, &size used
