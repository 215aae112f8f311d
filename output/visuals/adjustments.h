// How a movie's colours are adjusted.
#pragma once

struct ColorAdjustments {
  float hue = 0, saturation = 1, brightness = 0, contrast = 1;
};
