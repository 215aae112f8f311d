// All of Mirel.
#pragma once

#include "host/mirel/allocator.h"
#include "host/mirel/array.h"
#include "host/mirel/data.h"
#include "host/mirel/date.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/locale.h"
#include "host/mirel/number.h"
#include "host/mirel/object.h"
#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "host/mirel/string.h"
#include "host/mirel/uuid.h"
