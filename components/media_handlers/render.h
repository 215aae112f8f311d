// Making pictures of samples.
#pragma once

#include <cstdint>

#include "display.h"
#include "host/memory.h"
#include "host/mirel/string.h"

// Where the data of a sample lies.
struct StoredSample {
  OwnedHandle description;
  std::int16_t dataRef = 0;
  std::int64_t offset = 0, size = 0;
};
// Finds a sample whose data is here. Where it is on its way, the answer is dataStillArriving, unless the
// caller waits for it in reading.
[[nodiscard]] OSErr findSample(MediaHandler* handler, std::int64_t number, bool waits, StoredSample* found);
// The same for samples of one run.
[[nodiscard]] OSErr findSamples(MediaHandler* handler, std::int64_t first, std::int64_t count, bool waits,
                                StoredSample* found);

// Everything that has to be decoded for a range of display times: from the sync sample, or the packets
// before, that the first sample needs, up to the last sample.
[[nodiscard]] OSErr findNeeded(MediaHandler* handler, const std::int64_t* start, const std::int64_t* duration,
                               std::int64_t* decodeStart, std::int64_t* decodeDuration);

// The caller disposes of the copy.
[[nodiscard]] OSErr copySampleDescription(MediaHandler* handler, std::int64_t number, Handle* description);
// The same, and the sample's data, in a new handle unless there is one to use again. The caller disposes of
// both, also after an error.
[[nodiscard]] OSErr readSample(MediaHandler* handler, std::int64_t number, Handle* description, Handle* data,
                               bool waits = true);
// The same for video. damagedFrame when only the beginning of the frame has come.
[[nodiscard]] OSErr readFrame(MediaHandler* handler, std::int64_t number, Handle* description, Handle* data,
                              bool waits);

// How the texts of a media are read that are not in Unicode: its language says it.
std::uint32_t plainEncodingOf(const MediaHandler& handler);
// The text of a sample; the caller releases it.
[[nodiscard]] OSErr copyTextOf(MediaHandler* handler, const ShownSample& shown, MRStringRef* text);
// Properties of text media, with their chapters, 'chap' 'clst'.
[[nodiscard]] OSErr getTextPropertyInfo(MediaHandler* handler, OSType propertyClass, OSType property,
                                        OSType* type, std::uint32_t* size, std::uint32_t* flags);
[[nodiscard]] OSErr getTextProperty(MediaHandler* handler, OSType propertyClass, OSType property,
                                    std::uint32_t size, void* value, std::uint32_t* used);

// Properties of video, with its frame rate: 'time' 'frte', and 'rrte' as it plays now.
[[nodiscard]] OSErr getVideoPropertyInfo(MediaHandler* handler, OSType propertyClass, OSType property,
                                         OSType* type, std::uint32_t* size, std::uint32_t* flags);
[[nodiscard]] OSErr getVideoProperty(MediaHandler* handler, OSType propertyClass, OSType property,
                                     std::uint32_t size, void* value, std::uint32_t* used);

[[nodiscard]] OSErr renderVideo(MediaHandler* handler, const ShownSample& shown, Picture* picture);
[[nodiscard]] OSErr renderText(MediaHandler* handler, const ShownSample& shown, Picture* picture);
[[nodiscard]] OSErr renderSprites(MediaHandler* handler, const ShownSample& shown, Picture* picture);
bool spritesMove(const MediaHandler& handler);
