// Single facts about the sound of a media or of a description, and texts about sound for developers. For
// those texts, every address must be there.
#pragma once

#include <cstdio>

#include "host/audio_buffers.h"
#include "host/audio_formats.h"
#include "kinemo/sound_descriptions.h"
#include "kinemo/types.h"

extern "C" {

// Answers one question about a media or a description; the other one is NULL. What the value is:
//   'frmt' 'asum' 'lstr' 'rstr' 'sstr'  a new MRStringRef: the format's name, a summary, the channels, the
//                                       rate, the sample size
//   'srat'                              the sample rate, a double
//   'ccnt' 'ssiz' 'b/pk' 'f/pk'         a std::uint32_t: channels, bits of a sample, bytes and frames of a
//                                       packet
// `size` receives the value's size. Other questions have no answer, and are no error.
OSErr KMInternalGetAudioInfo(Media media, SoundDescriptionHandle description, OSType question, void* value,
                             std::uint32_t* size);

// Print to a stream. `indent` stands in front of each line and `label` behind it, in the first one.
void PrintBasicDescription(const AudioStreamBasicDescription* format, std::FILE* stream);
void PrintStreamBasicDescriptionWithFormat(const AudioStreamBasicDescription* format, std::FILE* stream,
                                           const char* indent, const char* label);
void PrintAudioChannelLayout(const AudioChannelLayout* layout, std::FILE* stream, const char* indent,
                             const char* label);
void PrintAudioTimeStamp(const AudioTimeStamp* time, std::FILE* stream);
void SyslogPrintAudioTimeStamp(const AudioTimeStamp* time);
void PrintAudioBufferList(const AudioBufferList* list, std::FILE* stream);
void PrintMagicCookie(const void* cookie, std::FILE* stream, std::uint32_t size, const char* indent,
                      const char* label);
// The sources are four-character codes.
void PrintHALDeviceDataSources(const OSType* sources, std::uint32_t count, std::FILE* stream);

}  // extern "C"
