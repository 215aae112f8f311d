// Words in rows of pixels, and where their bytes lie in memory.
#pragma once

#include <bit>
#include <cstdint>

// Rows may begin anywhere.
using LooseHalf = std::uint16_t __attribute__((aligned(1), may_alias));
using LooseWord = std::uint32_t __attribute__((aligned(1), may_alias));
using LooseLong = std::uint64_t __attribute__((aligned(1), may_alias));

constexpr bool isLittle = std::endian::native == std::endian::little;

// How far a byte that comes so late in memory lies above the lowest one.
constexpr int shiftOf(int index) { return isLittle ? index * 8 : 24 - index * 8; }
constexpr int byteOf(std::uint32_t word, int index) { return word >> shiftOf(index) & 0xFF; }
