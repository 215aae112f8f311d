/*
 * Public entry points for pulling audio out of a movie. MovieAudioExtractionBegin supplies the
 * extraction, the property and fill calls work on it, and MovieAudioExtractionEnd takes it by
 * value at the end. Each forwards through enter to its _priv counterpart, so the order of these
 * calls is not enforced here.
 */
#include "output/audio_extraction.h"

#include "entry/enter.h"

OSErr MovieAudioExtractionBegin(Movie movie, std::uint32_t flags, MovieAudioExtraction* extraction) {
  return enter(MovieAudioExtractionBegin_priv, movie, flags, extraction);
}
// The extraction is passed by value, so the caller's variable still holds the old value afterwards
// and must not be used again.
OSErr MovieAudioExtractionEnd(MovieAudioExtraction extraction) {
  return enter(MovieAudioExtractionEnd_priv, extraction);
}
// Gives the type and size of a property, so a caller can size its buffer before
// MovieAudioExtractionGetProperty.
OSErr MovieAudioExtractionGetPropertyInfo(MovieAudioExtraction extraction, OSType propertyClass,
                                          OSType property, OSType* type, std::uint32_t* size,
                                          std::uint32_t* flags) {
  return enter(MovieAudioExtractionGetPropertyInfo_priv, extraction, propertyClass, property, type, size,
               flags);
}
OSErr MovieAudioExtractionGetProperty(MovieAudioExtraction extraction, OSType propertyClass, OSType property,
                                      std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  return enter(MovieAudioExtractionGetProperty_priv, extraction, propertyClass, property, size, value,
               sizeUsed);
}
OSErr MovieAudioExtractionSetProperty(MovieAudioExtraction extraction, OSType propertyClass, OSType property,
                                      std::uint32_t size, const void* value) {
  return enter(MovieAudioExtractionSetProperty_priv, extraction, propertyClass, property, size, value);
}
// Both frames and flags are pointers, so set frames again before each call in a loop rather than
// rely on its earlier value.
OSErr MovieAudioExtractionFillBuffer(MovieAudioExtraction extraction, std::uint32_t* frames,
                                     AudioBufferList* buffers, std::uint32_t* flags) {
  return enter(MovieAudioExtractionFillBuffer_priv, extraction, frames, buffers, flags);
}
// Takes two movies of the same type, so swapping source and clone would compile without complaint.
OSErr KMCopyUnclonedMediaIntoClonedMedia(Movie source, Movie clone) {
  return enter(KMCopyUnclonedMediaIntoClonedMedia_priv, source, clone);
}
