// The operations of the transfer codecs.
#pragma once

#include "host/word.h"
#include "kinemo/codec_parameters.h"

[[nodiscard]] OSErr drawImage(Word, CodecDecompressParams* parameters);
[[nodiscard]] OSErr drawTiles(Word, CodecDecompressParams* parameters);  // of 'blit'

// The compressor for 'raw '
[[nodiscard]] OSErr getMostBytes(Word, PixMapHandle source, const Rect* rect, std::int16_t depth,
                                 std::uint32_t quality, std::int32_t* size);
[[nodiscard]] OSErr prepareCompression(Word, CodecCompressParams* parameters);
[[nodiscard]] OSErr compressImage(Word, CodecCompressParams* parameters);
// Cuts a part out of an image.
[[nodiscard]] OSErr trimImage(Word, ImageDescriptionHandle description, const char* data,
                              std::int32_t dataSize, const ICMDataProcRecord* dataProc, char* out,
                              std::int32_t outSize, const ICMFlushProcRecord* flushProc, Rect* part,
                              const ICMProgressProcRecord* progress);
