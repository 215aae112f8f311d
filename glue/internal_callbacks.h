// Procedure types that only the library uses.
#pragma once

#include "kinemo/callbacks.h"

KINEMO_CALLBACK(ICMSequenceOverdrawnCallbackUPP, ComponentResult, Word, Word, Word, Word)
