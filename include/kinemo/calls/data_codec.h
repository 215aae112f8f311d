// Data compressors ('dcom') and decompressors ('ddec'); the subtype is the form of the compressed data.
//
// Movies can be stored compressed: the library writes the form 'zlib', and reads each for which there is a
// decompressor. That needs DataCodecDecompress only, and gets room for exactly as much as was compressed.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, DataCodecDecompress,            Word, Word, Word, Word)              // data, size, destination, room
KINEMO_CALL(    2, DataCodecGetCompressBufferSize, Word, Word)                          // size, &room needed
KINEMO_CALL(    3, DataCodecCompress,              Word, Word, Word, Word, Word, Word)  // data, size, destination, room, &size, &bytes that decompressing takes beyond the size
KINEMO_CALL(    4, DataCodecBeginInterruptSafe,    Word)
KINEMO_CALL(    5, DataCodecEndInterruptSafe)
KINEMO_CALL(    6, DataCodecDecompressPartial,     Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(    7, DataCodecCompressPartial,       Word, Word, Word, Word, Word, Word, bool, Word)
