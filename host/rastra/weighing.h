// The means that scaling takes: of rows that lie below each other, and of samples along a row. Processors that can
// do many at a time do, with the same results.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "host/rastra/taps.h"

// An even number of rows, each with its weight.
void weighRows(std::span<const std::uint8_t* const> rows, const std::int16_t* weights, std::size_t length,
               std::uint8_t* to);

// Results of four channels, or of one, from number `i` on. Answers the first one that is left: all of them, or
// those that come too near to the end of the row.
std::size_t weighPixels(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t i,
                        std::size_t count, std::uint8_t* to);
std::size_t weighSamples(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t i,
                         std::size_t count, std::uint8_t* to);
