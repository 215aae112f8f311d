// Single facts about sound; described in kinemo/audio_info.h.
#pragma once

#include "kinemo/audio_info.h"

[[nodiscard]] OSErr KMInternalGetAudioInfo_priv(Media media, SoundDescriptionHandle description,
                                                OSType question, void* value, std::uint32_t* size);
