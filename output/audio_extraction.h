// A movie's sound as samples: the operations behind kinemo/audio_extraction.h.
#pragma once

#include "kinemo/audio_extraction.h"

// The new extraction comes back through `extraction`; the property, fill and end operations below
// take it.
[[nodiscard]] OSErr MovieAudioExtractionBegin_priv(Movie movie, std::uint32_t flags,
                                                   MovieAudioExtraction* extraction);
// Takes the extraction by value, so the caller's own variable is left as it was and has to be
// cleared by the caller.
[[nodiscard]] OSErr MovieAudioExtractionEnd_priv(MovieAudioExtraction extraction);
// Tells type, size and flags without the value, so that room can be made before
// MovieAudioExtractionGetProperty_priv is called.
[[nodiscard]] OSErr MovieAudioExtractionGetPropertyInfo_priv(MovieAudioExtraction extraction,
                                                             OSType propertyClass, OSType property,
                                                             OSType* type, std::uint32_t* size,
                                                             std::uint32_t* flags);
[[nodiscard]] OSErr MovieAudioExtractionGetProperty_priv(MovieAudioExtraction extraction,
                                                         OSType propertyClass, OSType property,
                                                         std::uint32_t size, void* value,
                                                         std::uint32_t* sizeUsed);
[[nodiscard]] OSErr MovieAudioExtractionSetProperty_priv(MovieAudioExtraction extraction,
                                                         OSType propertyClass, OSType property,
                                                         std::uint32_t size, const void* value);
// `frames` can be written through as well as read, so a loop has to set it again before each call.
[[nodiscard]] OSErr MovieAudioExtractionFillBuffer_priv(MovieAudioExtraction extraction,
                                                        std::uint32_t* frames, AudioBufferList* buffers,
                                                        std::uint32_t* flags);
// Both arguments have the same type, so a mix-up compiles: the source comes first, the clone
// second.
[[nodiscard]] OSErr KMCopyUnclonedMediaIntoClonedMedia_priv(Movie source, Movie clone);
