// What decompressors say about themselves, for the search for a chain of them: `codecWays` in
// kinemo/own_plug_ins/codec_abilities.h.
#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/own_plug_ins/codec_abilities.h"

// The time that a step takes: a sum for steps that only copy, and one for those that scale or turn.
struct CostModel {
  // Of each sum: for itself, then for each pixel or bit of source and destination.
  std::int32_t coefficients[9] = {100000, 50, 0, 0, 100000, 50, 50, 0, 0};
  std::uint32_t processor = 0;  // the features that it holds for
};

struct CodecAbilities {
  OSType source = 0;                         // 'raw ' for uncompressed images
  std::vector<OSType> forms;                 // depths of it, 0 for any; or pixel formats
  std::vector<OSType> formats;               // that it writes
  std::optional<std::uint32_t> matrices;     // the bits of classifyMatrix
  std::optional<std::int32_t> clip;          // the highest ClipClass
  std::uint32_t masks = 0;                   // 2: the image may be transparent; 1: if a mask will do
  std::optional<std::vector<OSType>> modes;  // transfer modes; else only copying
  bool extracts = false;
  std::uint32_t leastAccuracy = 0, mostAccuracy = 1024;
  std::uint32_t requirements = 0;  // PlacementRequirement
  bool isOnlyForPreferred = false, showsOverlay = false, isIndirect = false, takesAnyBit = false;
  bool writesDestinationColors = false, costsNothingOnScreen = false;
  std::uint32_t fields = 0, dithering = 0;             // 1: not when it is asked for, 2: only then
  std::int32_t widthMultiple = 0, heightMultiple = 0;  // of the pixels that it writes
  std::vector<CostModel> costs;                        // none: the usual ones
};

// NULL for bytes that break the rules. `bytes` may be anything.
using CodecCharacterization = std::unique_ptr<std::vector<CodecAbilities>>;
CodecCharacterization readCharacterization(std::string_view bytes);

// All decompressors that say something about themselves. A search keeps what it began with, also when codecs
// come and go meanwhile.
using CodecCharacterizations = std::unordered_map<Component, CodecCharacterization>;
std::shared_ptr<const CodecCharacterizations> startUsingCachedCodecCharacterizations();

// The bytes of a codec's own resource, or of one that the library has for it; empty when there are none.
OwnedHandle characterizationOf(Component codec);
