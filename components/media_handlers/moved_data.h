// Where the bytes of a clip lie since another program has written its file anew.
#pragma once

#include <span>
#include <vector>

#include "kinemo/own_plug_ins/clip_marks.h"

// Sorts the stretches, and makes one of those side by side that have moved alike. False when they contradict each other.
bool joinStretches(std::vector<MovedStretch>* stretches);

// The pieces of some bytes, where they were. Of others nobody knows where they are.
std::vector<MovedStretch> piecesOf(std::span<const MovedStretch> stretches, std::int64_t start,
                                   std::int64_t end);
