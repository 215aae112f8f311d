// Compressed frames with their times, as they come out of a compression session.
//
// A frame is a core object. Its times count in the session's time scale. Calls on NULL answer 0, or paramErr
// where they answer an error.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"
#include "kinemo/valid_times.h"

// How a frame builds on others.
enum ICMFrameType : std::uint16_t {
  unknownFrameType = 0,
  keyFrameType = 'I',         // it stands for itself
  differenceFrameType = 'P',  // on earlier ones
  betweenFrameType = 'B',     // on earlier and on later ones
};

// A Word passes through C linkage well enough.
#ifdef __clang__
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wreturn-type-c-linkage"
#endif
extern "C" {

MRTypeID ICMEncodedFrameGetTypeID();
ICMEncodedFrame ICMEncodedFrameRetain(ICMEncodedFrame frame);
void ICMEncodedFrameRelease(ICMEncodedFrame frame);

// The data, which stay the frame's.
std::uint8_t* ICMEncodedFrameGetDataPtr(ICMEncodedFrame frame);
std::uint32_t ICMEncodedFrameGetBufferSize(ICMEncodedFrame frame);
std::uint32_t ICMEncodedFrameGetDataSize(ICMEncodedFrame frame);
// The description stays the session's. It is there for as long as the frame, also when the session has gone,
// but not when that was invalidated.
OSErr ICMEncodedFrameGetImageDescription(ICMEncodedFrame frame, ImageDescriptionHandle* description);

// Places in the order in which frames are decoded and shown, from 1. Several source frames may have become
// one frame: it has the display number of one of them.
std::uint32_t ICMEncodedFrameGetDecodeNumber(ICMEncodedFrame frame);
std::uint32_t ICMEncodedFrameGetDisplayNumber(ICMEncodedFrame frame);

TimeScale ICMEncodedFrameGetTimeScale(ICMEncodedFrame frame);
std::uint32_t ICMEncodedFrameGetValidTimeFlags(ICMEncodedFrame frame);
TimeValue64 ICMEncodedFrameGetDecodeTimeStamp(ICMEncodedFrame frame);
TimeValue64 ICMEncodedFrameGetDisplayTimeStamp(ICMEncodedFrame frame);
// From the decode time stamp to the display time stamp.
TimeValue64 ICMEncodedFrameGetDisplayOffset(ICMEncodedFrame frame);
TimeValue64 ICMEncodedFrameGetDecodeDuration(ICMEncodedFrame frame);
TimeValue64 ICMEncodedFrameGetDisplayDuration(ICMEncodedFrame frame);

std::uint32_t ICMEncodedFrameGetMediaSampleFlags(ICMEncodedFrame frame);  // 1: it needs other frames
std::uint16_t ICMEncodedFrameGetFrameType(ICMEncodedFrame frame);
// How alike it is to the frame before, from 0.0 to 1.0; below 0.0 when nobody knows.
double ICMEncodedFrameGetSimilarity(ICMEncodedFrame frame);
// That of the source frame.
Word ICMEncodedFrameGetSourceFrameRefCon(ICMEncodedFrame frame);

// --- For compressors, before they emit the frame. Setting a time makes it valid.

// paramErr for 0 and for more than the buffer holds.
OSErr ICMEncodedFrameSetDataSize(ICMEncodedFrame frame, std::uint32_t size);
OSErr ICMEncodedFrameSetValidTimeFlags(ICMEncodedFrame frame, std::uint32_t flags);
OSErr ICMEncodedFrameSetDecodeTimeStamp(ICMEncodedFrame frame, TimeValue64 time);
OSErr ICMEncodedFrameSetDisplayTimeStamp(ICMEncodedFrame frame, TimeValue64 time);
OSErr ICMEncodedFrameSetDecodeDuration(ICMEncodedFrame frame, TimeValue64 duration);
OSErr ICMEncodedFrameSetDisplayDuration(ICMEncodedFrame frame, TimeValue64 duration);
OSErr ICMEncodedFrameSetMediaSampleFlags(ICMEncodedFrame frame, std::uint32_t flags);
OSErr ICMEncodedFrameSetFrameType(ICMEncodedFrame frame, std::uint16_t type);
OSErr ICMEncodedFrameSetSimilarity(ICMEncodedFrame frame, double similarity);

}  // extern "C"
#ifdef __clang__
#pragma clang diagnostic pop
#endif
