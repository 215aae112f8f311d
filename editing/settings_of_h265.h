// What the parameter sets of H.265 say that matters for a frame without light.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// Sizes of blocks are powers of two.
struct SettingsOfH265 {
  bool isKnown = true;
  std::uint32_t colors = 0;  // 0: none, 1: half as wide and high as the picture, 2: half as wide
  int width = 0, height = 0;
  bool isFullRange = false;
  int smallestBlock = 0, largestBlock = 0;
  int smallestPart = 0, largestPart = 0;  // of a block, in which pixels are coded
  int mostSplits = 0;
  bool hasOffsets = false;               // that correct edges
  int smallestRaw = 0, largestRaw = -1;  // blocks that can have plain pixels
  std::uint32_t id = 0;
  bool hasDependentParts = false, tellsWhetherShown = false, hasColorQuantizers = false;
  int extraBits = 0, quantizer = 0;
  bool changesQuantizer = false, canBeExact = false;
  bool hasEntries = false, filtersAcrossParts = false, canChangeFilter = false, hasExtension = false;
  std::vector<int> columns, rows;  // where tiles begin, in largest blocks, and the end of the last
};

// From what films store beside their frames ("hvcC").
SettingsOfH265 readSettingsOfH265(std::string_view stored);
