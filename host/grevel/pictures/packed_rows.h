// How pictures pack a row of pixels; pictures.md lays it down.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int longestRow = 0x3FFE;  // bytes

// What is repeated in a row: whole pixels, or bytes where pixels are smaller.
constexpr int packingUnit(int depth) { return depth == 32 ? 4 : depth == 16 ? 2 : 1; }

// The most bytes that a packed row can have, without the count before it.
constexpr std::size_t packedRoom(std::size_t rowBytes) { return rowBytes + rowBytes / 128 + 4; }

// Packs a row of whole units, and answers the number of bytes, which is even.
std::size_t packRow(const std::uint8_t* row, std::size_t rowBytes, int unit, std::uint8_t* packed);

// False when the packed bytes do not make exactly this row.
bool unpackRow(const std::uint8_t* packed, std::size_t count, int unit, std::uint8_t* row,
               std::size_t rowBytes);
