// Decoding ahead: decompressors that work at several frames of a film at once.
//
// While a film plays, its next pictures are known, and after a jump all that lie on the way. A decompressor that can use
// that gets its frames early, and completes each by itself when it is done: in the order in which they are shown, and after
// as many further frames as it needs. Pictures for which somebody waits, and films that play backwards, come from an
// instance of their own, one frame at a time.
//
// Whoever wants to decode ahead opens an instance, sets `decodesAhead`, and has a decompression session use it: its
// property 'imdc'. From then on the instance
//   - names 'glop' as its only pixel format: the library makes no buffers when a frame is handed over,
//   - says codecCompletesItself, and reads a frame's data before its call returns,
//   - tells `sourceIsDone` of a frame when it has begun with it, and every picture is out that it could make by then,
//   - takes a buffer out of `bufferPool` when a picture is done, and gives it to ICMDecompressCompleteWithBuffer,
//   - makes no picture of a frame with frameOnlyLeadsOn, which it completes with frameIsLeftOut,
//   - drops and completes all frames that it has when ImageCodecFlush comes. A key frame is next.
#pragma once

#include "host/pixel_buffers.h"
#include "host/types.h"

// Properties of a decompressor's instance, a byte each unless stated, set only. An error to the first: it cannot, or it
// has reasons not to.
inline constexpr OSType decodingAhead = 'ahea';         // their class
inline constexpr OSType decodesAhead = 'deco';          // before anything else happens with the instance
inline constexpr OSType nothingFollowsFrames = 'last';  // all frames are to be completed. A key frame is next
// Behind the last one a key frame can come before the others are completed, as where a film goes round in a loop.
// That property also comes to instances that make each picture at once: the next key frame may be one of another clip, and
// nothing that is wanted builds on frames before it. Those who answer an error get all frames behind it too.
// A Rect at 0, 0: pictures are seen in this size from now on, and buffers of it will do in place of those in `bufferPool`.
// Who cannot make such pictures answers an error, and makes whole ones.
inline constexpr OSType sizeOfPictures = 'size';
// A LargerPicture: somebody wants to see more of a picture that was made smaller. So the frames of those that are still
// in use are kept.
inline constexpr OSType pictureMadeLarger = 'larg';
struct LargerPicture {
  VIPixelBufferRef smaller, larger;  // the one that was made, and the one to fill
};
