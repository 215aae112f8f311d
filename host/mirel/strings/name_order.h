// The order of names in lists.
#pragma once

#include "host/mirel/string.h"

// Below 0, 0 or above, as people sort: "Film 2" comes before "Film 10", and "Étoile" before "Film".
int compareNames(MRStringRef a, MRStringRef b);
