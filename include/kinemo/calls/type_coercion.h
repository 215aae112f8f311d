// Type coercion ('mavs'): values of one type from those of another.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, TypeCoercionCoerceData, Word, Word, Word, Word, Word, Word, Word)  // type, size, &value, type of the source, its size, *source, &size used
