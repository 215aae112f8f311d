/*
 * Forwards a single audio question through enter to KMInternalGetAudioInfo_priv, with an untyped
 * value buffer and its size by pointer.
 */
#include "output/audio_info.h"

#include "entry/enter.h"

OSErr KMInternalGetAudioInfo(Media media, SoundDescriptionHandle description, OSType question, void* value,
                             std::uint32_t* size) {
  return enter(KMInternalGetAudioInfo_priv, media, description, question, value, size);
}
