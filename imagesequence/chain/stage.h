// One stage of a chain: its codec, and whether that does what the chain needs of it.
#pragma once

#include "imagesequence/chain/search.h"
#include "imagesequence/decompression/decompression.h"

// Keeps the codec that is there when it is the right one.
[[nodiscard]] OSErr openCodec(ICMSequence stage, Component codec);
void closeCodec(ICMSequence stage);

// Notes what the stage has to do, and what is new for its codec after these changes (SequenceChange).
void setWork(ICMSequence stage, ChainStage& step, std::uint32_t changes);

// Tells the codec, and checks its answer: codecCannotDoIt when that falls short.
[[nodiscard]] OSErr prepareCodec(ICMSequence stage, const ChainStage& step, const FrameWork& work);
