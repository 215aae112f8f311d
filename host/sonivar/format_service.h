// What the audio format service is made of: a function for each property, and the value that it makes.
#pragma once

#include <cstring>
#include <vector>

#include "host/audio_formats.h"

enum : std::int32_t {
  unsupportedAudioProperty = 'prop',
  badAudioSpecifierSize = '!siz',
  badAudioData = '!dat',
  unknownAudioFormat = 'fmt?',
};

using AudioBytes = std::vector<std::uint8_t>;

template <typename T>
AudioBytes bytesOf(const T& value) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&value);
  return AudioBytes(bytes, bytes + sizeof value);
}

// The channels of a known layout, in their order; none for a tag that is not known.
std::vector<std::uint32_t> channelLabels(std::uint32_t layoutTag);
std::vector<std::uint32_t> bitmapLabels(std::uint32_t bitmap);

std::int32_t expandLayoutTag(const AudioBytes& specifier, AudioBytes* value);
std::int32_t expandLayoutBitmap(const AudioBytes& specifier, AudioBytes* value);
std::int32_t findLayoutTag(const AudioBytes& specifier, AudioBytes* value);
std::int32_t nameLayout(const AudioBytes& specifier, AudioBytes* value);
std::int32_t nameFormat(const AudioBytes& specifier, AudioBytes* value);
std::int32_t describeElementaryStream(const AudioBytes& specifier, AudioBytes* value);
// 'esbr': how many bits a second an elementary stream descriptor tells of, as a std::uint32_t.
std::int32_t findBitRate(const AudioBytes& specifier, AudioBytes* value);
std::int32_t listFormats(const AudioBytes& specifier, AudioBytes* value);
