// Making inverse tables.
#pragma once

#include "host/grevel/colors.h"

// A new one with 4 bits per channel; for pixels of direct colour one without cells. NULL when memory is
// short.
ITabHandle newInverseTable(CTabHandle colors, int depth);

// paramErr, memFullErr.
[[nodiscard]] OSErr fillInverseTable(CTabHandle colors, ITabHandle inverse, int resolution);
