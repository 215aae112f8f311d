// Blitters: drawing pixels through masks, mattes and colours. The selectors of the kinds overlap.
#pragma once

#include "kinemo/calls/call.h"

// ---- Every kind
KINEMO_CALL(    0, BlitterPreflight,   Word)
KINEMO_CALL(    1, BlitterSetSource,   Word, Word)
KINEMO_CALL(    2, BlitterSetDest,     Word, Word)
KINEMO_CALL(    3, BlitterRenderFrame)

// ---- Mask
KINEMO_CALL(  128, MaskBlitterCreateBuffer)
KINEMO_CALL(  129, MaskBlitterUseBuffer,     Word, Word)
KINEMO_CALL(  130, MaskBlitterDisposeBuffer)
KINEMO_CALL(  131, MaskBlitterGetPixMap,     Word)

// ---- Matte
KINEMO_CALL(  128, MatteBlitterCreateBuffer)
KINEMO_CALL(  129, MatteBlitterUseBuffer,      Word, Word)
KINEMO_CALL(  130, MatteBlitterDisposeBuffer)
KINEMO_CALL(  131, MatteBlitterGetPixMap,      Word)
KINEMO_CALL(  132, MatteBlitterSetAlphaOffset, std::int16_t)
KINEMO_CALL(  133, MatteBlitterSetAlphaFuzz,   std::int16_t)

// ---- Blend and chroma
KINEMO_CALL(  128, BlendBlitterSetBlendValue, Word)
KINEMO_CALL(  128, ChromaBlitterSetKeyColor,  Word)
