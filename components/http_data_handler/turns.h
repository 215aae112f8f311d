// When each download begins: what somebody waits for at once. The rest, such as clips that play later, comes a few
// at a time, in the order in which it was asked for, and takes no thread before.
#pragma once

#include <memory>

#include "arrival.h"

[[nodiscard]] OSErr receiveInTurn(std::shared_ptr<Arrival> arrival, std::shared_ptr<ArrivingFile> file);
// Somebody needs what has not come.
void hurry(Arrival& arrival);
