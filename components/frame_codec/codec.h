// The two components of the codec.
#pragma once

#include "host/components.h"
#include "kinemo/codecs.h"

std::span<const ComponentOperation> compressorOperations();
std::span<const ComponentOperation> decompressorOperations();

[[nodiscard]] OSErr describeCodec(Word, CodecInfo* info);
