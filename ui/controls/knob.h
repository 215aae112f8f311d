#pragma once

#include "ui/controls/dialog_control.h"

constexpr std::int32_t wholeTurn = 360;

void drawKnob(ControlRef control);

// The vector from the middle of a rectangle to its edge under an angle of 0 to 359, clockwise from the top.
void SetupForAngleDraw(const Rect* rect, std::int16_t angle, std::int16_t* dx, std::int16_t* dy,
                       Fixed* slope);
