// The spectrum of sound, as the parts of the library use it too.
#pragma once

#include "kinemo/audio_analyzers.h"
