#pragma once

#include "host/simulated_sound.h"

// For a device without a file. It belongs to the process.
AudioDriver* newSimulatedDriver();
