#pragma once

#include "host/testing/sound.h"

// For a device without a file. It belongs to the process.
AudioDriver* newSimulatedDriver();
