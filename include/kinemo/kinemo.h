// Everything that clients of the library see. Code that minds its compile time includes the headers that
// it needs instead.
#pragma once

#include "host/errors.h"
#include "host/types.h"
#include "kinemo/callbacks.h"
#include "kinemo/calls.h"
#include "kinemo/sample_table.h"
#include "kinemo/types.h"
