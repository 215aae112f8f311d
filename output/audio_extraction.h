// A movie's sound as samples: the operations behind kinemo/audio_extraction.h.
#pragma once

#include "kinemo/audio_extraction.h"

OSErr MovieAudioExtractionBegin_priv(Movie movie, std::uint32_t flags, MovieAudioExtraction* extraction);
OSErr MovieAudioExtractionEnd_priv(MovieAudioExtraction extraction);
OSErr MovieAudioExtractionGetPropertyInfo_priv(MovieAudioExtraction extraction, OSType propertyClass,
                                               OSType property, OSType* type, std::uint32_t* size,
                                               std::uint32_t* flags);
OSErr MovieAudioExtractionGetProperty_priv(MovieAudioExtraction extraction, OSType propertyClass,
                                           OSType property, std::uint32_t size, void* value,
                                           std::uint32_t* sizeUsed);
OSErr MovieAudioExtractionSetProperty_priv(MovieAudioExtraction extraction, OSType propertyClass,
                                           OSType property, std::uint32_t size, const void* value);
OSErr MovieAudioExtractionFillBuffer_priv(MovieAudioExtraction extraction, std::uint32_t* frames,
                                          AudioBufferList* buffers, std::uint32_t* flags);
OSErr KMCopyUnclonedMediaIntoClonedMedia_priv(Movie source, Movie clone);
