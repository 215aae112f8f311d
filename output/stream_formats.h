// Forms of uncompressed sound, as the parts of the library use them too.
#pragma once

#include "kinemo/stream_formats.h"
