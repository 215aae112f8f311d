// How a compression session works, and how one of its frames is compressed.
//
// Options are core objects. One user at a time.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/types.h"

using ICMCompressionSessionRef = struct ICMCompressionSession*;
using ICMCompressionSessionOptionsRef = struct ICMCompressionSessionOptions*;
using ICMCompressionFrameOptionsRef = struct ICMCompressionFrameOptions*;

// An entry of the property 'hard': no more bytes in any span of so many seconds.
struct ICMDataRateLimit {
  std::int32_t byteCount;
  float duration;
};

extern "C" {

// --- Of a session, which keeps the object: frames that come later see what has changed. Most settings are
// properties of the class 'icso':
//
//   'cwin'  std::int32_t      how many frames the compressor may hold back; -1: any number
//   'cwit'  std::int64_t      ... for how long, in the session's time scale; -1: for ever
//   'b ok'  bool              frames may come in another order than they are shown in
//   '+ ok'  bool              frames may be dropped, and others last longer for them
//   'asok'  bool              frames may come later, on a thread of the compressor's
//   'imco'  Component         the compressor, or an instance of one, which stays the client's; 0: any
//   'cost'  Handle            settings for the compressor
//   'deep'  std::uint32_t     bits a pixel, 24 at first
//   'clut'  CTabHandle        the colours of a small depth
//   'qual'  std::uint32_t     0 to 1024, 512 at first
//   'kyfr'  std::int32_t      the most frames without a key frame among them; 0: any number
//   'psfr'  std::int32_t      likewise of frames that make it easier to begin there
//   'aver'  std::int32_t      bytes in a second, on average; 0: any number
//   'hard'  ICMDataRateLimit  up to two of them
//   'har#'  std::uint32_t     how many of them there are (read only)
//   'mhar'  std::uint32_t     how many there can be (read only)
//   'ends'  std::uint16_t     what is known of the frames behind the last one
//   'p ok'  bool              frames may build on others
//   'need'  bool              each frame must have its decode duration
//   'wasc'  bool              the source has been compressed before
//   'cput'  std::uint32_t     microseconds for a frame; 0: any number
//   'imps'  ICMMultiPassStorageRef
//   'frco'  std::uint64_t     how many frames there will be; 0: not known
//   'live'  bool              the source does not wait
//   'fran'  Fixed             frames in a second, as expected; 0: not known
//   'scam'  OSType            how sources of another size are scaled, see kinemo/pixel_transfers.h
//   'clap'  CleanAperture, 'pasp' PixelAspectRatio, 'fiel' FieldInformation: see kinemo/image_properties.h
//   'exsf'  Fixed             multiplies the source's aspect ratio when that scaling minds it
//
// Handles that are read are new, and the caller disposes of them; those that are set are copied.

MRTypeID ICMCompressionSessionOptionsGetTypeID();
OSErr ICMCompressionSessionOptionsCreate(MRAllocatorRef allocator, ICMCompressionSessionOptionsRef* options);
OSErr ICMCompressionSessionOptionsCreateCopy(MRAllocatorRef allocator, ICMCompressionSessionOptionsRef source,
                                             ICMCompressionSessionOptionsRef* options);
ICMCompressionSessionOptionsRef ICMCompressionSessionOptionsRetain(ICMCompressionSessionOptionsRef options);
void ICMCompressionSessionOptionsRelease(ICMCompressionSessionOptionsRef options);

// Each address of the first may be NULL. noSuchProperty; badPropertySize; propertyIsReadOnly.
OSErr ICMCompressionSessionOptionsGetPropertyInfo(ICMCompressionSessionOptionsRef options,
                                                  OSType propertyClass, OSType property, OSType* type,
                                                  std::uint32_t* size, std::uint32_t* flags);
OSErr ICMCompressionSessionOptionsGetProperty(ICMCompressionSessionOptionsRef options, OSType propertyClass,
                                              OSType property, std::uint32_t size, void* value,
                                              std::uint32_t* sizeUsed);
OSErr ICMCompressionSessionOptionsSetProperty(ICMCompressionSessionOptionsRef options, OSType propertyClass,
                                              OSType property, std::uint32_t size, const void* value);

// 'b ok', '+ ok', 'kyfr', 'p ok' and 'need' again.
OSErr ICMCompressionSessionOptionsSetAllowFrameReordering(ICMCompressionSessionOptionsRef options,
                                                          bool isAllowed);
bool ICMCompressionSessionOptionsGetAllowFrameReordering(ICMCompressionSessionOptionsRef options);
OSErr ICMCompressionSessionOptionsSetAllowFrameTimeChanges(ICMCompressionSessionOptionsRef options,
                                                           bool isAllowed);
bool ICMCompressionSessionOptionsGetAllowFrameTimeChanges(ICMCompressionSessionOptionsRef options);
OSErr ICMCompressionSessionOptionsSetMaxKeyFrameInterval(ICMCompressionSessionOptionsRef options,
                                                         std::int32_t frames);
std::int32_t ICMCompressionSessionOptionsGetMaxKeyFrameInterval(ICMCompressionSessionOptionsRef options);
OSErr ICMCompressionSessionOptionsSetAllowTemporalCompression(ICMCompressionSessionOptionsRef options,
                                                              bool isAllowed);
bool ICMCompressionSessionOptionsGetAllowTemporalCompression(ICMCompressionSessionOptionsRef options);
OSErr ICMCompressionSessionOptionsSetDurationsNeeded(ICMCompressionSessionOptionsRef options, bool areNeeded);
bool ICMCompressionSessionOptionsGetDurationsNeeded(ICMCompressionSessionOptionsRef options);

// --- Of a frame, for the session that they are made for. Properties of the class 'icfo':
//
//   'keyf'  bool           it must stand for itself
//   'frty'  std::uint16_t  the ICMFrameType that it should have
//
// All others are those of the compressor.

MRTypeID ICMCompressionFrameOptionsGetTypeID();
OSErr ICMCompressionFrameOptionsCreate(MRAllocatorRef allocator, ICMCompressionSessionRef session,
                                       ICMCompressionFrameOptionsRef* options);
OSErr ICMCompressionFrameOptionsCreateCopy(MRAllocatorRef allocator, ICMCompressionFrameOptionsRef source,
                                           ICMCompressionFrameOptionsRef* options);
ICMCompressionFrameOptionsRef ICMCompressionFrameOptionsRetain(ICMCompressionFrameOptionsRef options);
void ICMCompressionFrameOptionsRelease(ICMCompressionFrameOptionsRef options);

OSErr ICMCompressionFrameOptionsGetPropertyInfo(ICMCompressionFrameOptionsRef options, OSType propertyClass,
                                                OSType property, OSType* type, std::uint32_t* size,
                                                std::uint32_t* flags);
OSErr ICMCompressionFrameOptionsGetProperty(ICMCompressionFrameOptionsRef options, OSType propertyClass,
                                            OSType property, std::uint32_t size, void* value,
                                            std::uint32_t* sizeUsed);
OSErr ICMCompressionFrameOptionsSetProperty(ICMCompressionFrameOptionsRef options, OSType propertyClass,
                                            OSType property, std::uint32_t size, const void* value);

OSErr ICMCompressionFrameOptionsSetForceKeyFrame(ICMCompressionFrameOptionsRef options, bool isForced);
bool ICMCompressionFrameOptionsGetForceKeyFrame(ICMCompressionFrameOptionsRef options);
OSErr ICMCompressionFrameOptionsSetFrameType(ICMCompressionFrameOptionsRef options, std::uint16_t type);
std::uint16_t ICMCompressionFrameOptionsGetFrameType(ICMCompressionFrameOptionsRef options);

}  // extern "C"
