// What codecs are told besides the CodecConditionFlags of kinemo/codec_parameters.h.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t codecConditionNewMatrix = 0x10, codecConditionNewMatte = 0x80,
                               codecConditionNewTransferMode = 0x100, codecConditionNewColors = 0x200,
                               codecConditionNewAccuracy = 0x400;
// `maskBits` is an answer: all its bits are set, and the codec clears those that it leaves transparent.
inline constexpr std::uint32_t codecConditionOwnMask = 0x8000;
