// Pixels of windows that the machine's desktop shows one by one. Each window has as many as the main screen,
// laid out like those, and counts as lying on it: only the base address differs.
#pragma once

#include "host/types.h"

// NULL when memory is short, or when there are too many windows. What nobody draws costs no memory.
Ptr newWindowPixels();
// They can still be read and written, but mean nothing any more.
void freeWindowPixels(Ptr pixels);
bool areWindowPixels(const void* address);
