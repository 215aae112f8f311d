// What every type of component may be asked: properties, their listeners, messages, actions.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(   -9, CallComponentExecuteWiredAction,   Word, Word, Word, Word)
KINEMO_CALL(  -11, KMGetComponentPropertyInfo,        Word, Word, Word, Word, Word)  // class, property, &type, &size, &flags (each may be NULL)
KINEMO_CALL(  -12, KMGetComponentProperty,            Word, Word, Word, Word, Word)  // class, property, size of the buffer, &value, &size used (may be NULL)
KINEMO_CALL(  -13, KMSetComponentProperty,            Word, Word, Word, Word)        // class, property, size, *value
KINEMO_CALL(  -14, KMAddComponentPropertyListener,    Word, Word, Word, Word)        // class, property, procedure, reference constant
KINEMO_CALL(  -15, KMRemoveComponentPropertyListener, Word, Word, Word, Word)        // class, property, procedure, reference constant
KINEMO_CALL(  -16, KMDispatchComponentMessage,        Word, Word)                    // message, flags
