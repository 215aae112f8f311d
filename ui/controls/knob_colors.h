// The greys that a knob is shaded with, from the parts of the classic colour scheme of controls.
#pragma once

#include "host/grevel/colors.h"
#include "host/grevel/devices.h"

// The colour of a part. One that the scheme lacks leaves it as it is.
void GetControlColor(std::int16_t part, RGBColor* color, bool dim);
// Between the colours of a part and of the next one, by 15ths.
void SetUpRatioColor(std::int16_t part, std::uint16_t ratio, RGBColor* out, bool dim);

void DimTheColor(RGBColor* color, bool dim);
void MakeRatioRGB(const RGBColor* a, const RGBColor* b, RGBColor* out, std::uint16_t ratio);

// Whether the device can tell the shades of a knob apart.
bool CheckAvailableColors(GDHandle device, std::int16_t depth);
bool CheckShades(std::int16_t part);  // on the current device
