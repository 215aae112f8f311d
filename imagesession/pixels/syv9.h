// 'syv9', in which some decompressors deliver: a plane of brightness and two of colours with a quarter of its
// columns and rows, each sample the second byte of a big-endian word.
#pragma once

#include <cstddef>
#include <cstdint>

struct SamplePlane {
  const std::uint8_t* start;  // of the first sample
  std::ptrdiff_t rowBytes;
};

// How much scratch memory the conversion needs.
std::size_t icm_GetScratchByteCountFor_syv9_2vuy(std::int32_t width, std::int32_t height);

// Colours are interpolated between their samples.
void icm_Copy_syv9_2vuy(SamplePlane y, SamplePlane cb, SamplePlane cr, std::uint8_t* destination,
                        std::ptrdiff_t destinationRowBytes, std::int32_t width, std::int32_t height,
                        void* scratch);
