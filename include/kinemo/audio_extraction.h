// A movie's sound as samples, as fast as the machine can mix it.
//
//   MovieAudioExtraction extraction = nullptr;
//   MovieAudioExtractionBegin(movie, 0, &extraction);
//   // ... set the format and the time, if the usual ones will not do ...
//   std::uint32_t frames = room;
//   while (MovieAudioExtractionFillBuffer(extraction, &frames, &buffers, nullptr) == noErr && frames > 0) {
//     use();
//     frames = room;
//   }
//   MovieAudioExtractionEnd(extraction);
//
// The usual format has a buffer for each channel: `buffers` has to list as many of them. Set 'asbd' without
// audioIsNonInterleaved to have all channels in one.
//
// The movie itself neither plays nor changes. Everything happens on the calling thread.
#pragma once

#include "host/audio_buffers.h"
#include "kinemo/audio_contexts.h"
#include "kinemo/types.h"

struct MovieAudioExtractionRecord;
using MovieAudioExtraction = MovieAudioExtractionRecord*;

// The value of 'regt': processing for the sound of one track.
struct TrackAudioInsert {
  Track track;
  AudioInsert insert;
};
static_assert(sizeof(void*) != 4 || sizeof(TrackAudioInsert) == 36);

enum MovieAudioExtractionFlags : std::uint32_t { movieAudioExtractionComplete = 1 };

extern "C" {

// A movie has at most one extraction; for a second one the answer is notPossibleNow. Flags are 0.
OSErr MovieAudioExtractionBegin(Movie movie, std::uint32_t flags, MovieAudioExtraction* extraction);
// Has to be called also when the movie has gone. NULL is nothing to end.
OSErr MovieAudioExtractionEnd(MovieAudioExtraction extraction);

// What is extracted, class 'xmov':
//   'time'  where the next frame lies, a TimeRecord; can be set at any time
//   '1trk'  the only Track that is heard, or NULL for all
//   'disc'  a bool: every channel of every track stays a channel of its own
//   'regi'  an AudioInsert for the mix; one without a procedure takes it out
// What comes out, class 'xaud':
//   'asbd'  the format, an AudioStreamBasicDescription, and 'clay' its AudioChannelLayout: at first those of
//           the movie. A format of one or two channels brings the usual layout; after one with more, and not as
//           many as before, a layout has to follow, or filling answers notPossibleNow
//   'dura'  what is left, a TimeRecord
//   'mssz'  the largest size of a sample in the movie, a std::uint32_t in bits
//   'qual'  how carefully it is mixed, a std::uint32_t
//   'regm' 'regt'  the same as 'regi', and a TrackAudioInsert
// Choose 'disc' and '1trk' first, and read 'asbd' after them: 'disc' takes back a format that was set, and under
// '1trk' such a format stays, with as many channels as before.
// All but the time can be set until the first buffer is filled; then the answer is propertyIsReadOnly.
OSErr MovieAudioExtractionGetPropertyInfo(MovieAudioExtraction extraction, OSType propertyClass,
                                          OSType property, OSType* type, std::uint32_t* size,
                                          std::uint32_t* flags);
OSErr MovieAudioExtractionGetProperty(MovieAudioExtraction extraction, OSType propertyClass, OSType property,
                                      std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr MovieAudioExtractionSetProperty(MovieAudioExtraction extraction, OSType propertyClass, OSType property,
                                      std::uint32_t size, const void* value);

// Fills the buffers with the next frames. `*frames` says how many are wanted, and then how many came; the
// sizes of the buffers become those of what they hold. The flags may be NULL; they tell when the sound is at
// its end. A movie without sound has a format without channels, and answers 0 frames and no flags. ioErr: a
// part of the data is missing, and would be silence.
OSErr MovieAudioExtractionFillBuffer(MovieAudioExtraction extraction, std::uint32_t* frames,
                                     AudioBufferList* buffers, std::uint32_t* flags);

// Copies data that only the source can reach, that in memory for one, to a movie that was made from it.
OSErr KMCopyUnclonedMediaIntoClonedMedia(Movie source, Movie clone);

}  // extern "C"
