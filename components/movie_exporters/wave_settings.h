// How a WAVE file is written, and the settings that can be kept of it.
#pragma once

#include "kinemo/kinemo.h"

// 0: as the movie has it.
struct WaveSettings {
  std::uint32_t rate = 0;
  std::uint16_t channels = 0, bits = 16;
  bool operator==(const WaveSettings&) const = default;
};

// As an atom container. Equal settings are equal bytes.
[[nodiscard]] OSErr storeWaveSettings(const WaveSettings& settings, KMAtomContainer* container);
[[nodiscard]] OSErr readWaveSettings(KMAtomContainer container, WaveSettings* settings);

// The presets, which others read without opening the exporter.
std::span<const ComponentResource> wavePresets();

// Lets the user change them; userCanceledErr when he does not want to, or nobody is there.
[[nodiscard]] OSErr askForWaveSettings(WaveSettings* settings);
