/*
 * Tells silence by the size of its packets, without decoding them. It finds the samples at both
 * ends of the edit, adds up the bytes of those in between and compares the sum with as many
 * packets of known silence in the same format. Whatever cannot be found out makes the answer
 * false, so the edit is then treated as sound.
 */
#include "moviefile/flattening/silent_edits.h"

#include "editing/empty_samples.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/sound_descriptions.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/valid.h"

bool playsSilence(Track track, std::int32_t index) {
  const Media media = (*track)->media;
  if (!isMedia(media) || (*media)->mediaType != 'soun' || !(*media)->handler) return false;
  // The index counts from 0 here, but playedEdit gets it counted from 1. The last moment is one
  // before the end, since the end itself belongs to what follows.
  const PlayedEdit edit = playedEdit(track, index + 1);
  const TimeValue64 start = edit.mediaStart, end = mediaTimeAt(edit, edit.end - 1);
  std::int32_t first = 0, last = 0;
  if (MediaMediaDecodeTimeToSampleNum((*media)->handler, &start, &first, nullptr, nullptr) != noErr ||
      MediaMediaDecodeTimeToSampleNum((*media)->handler, &end, &last, nullptr, nullptr) != noErr)
    return false;
  // The packets at its ends can play what is beside it.
  const std::int32_t count = last - first - 1;
  // If the ends lie in samples 3 and 10, the six from 4 to 9 are measured. An edit within one or
  // two samples leaves none and is not called silent.
  std::int64_t size = 0;
  if (count <= 0 || MediaSTGetSizeOfSamples64((*media)->handler, first + 1, count, &size) != noErr)
    return false;
  OSErr error = noErr;
  const OwnedHandle description(QRMemNewHandle(0, &error));
  const auto sound = reinterpret_cast<SoundDescriptionHandle>(Handle{description});
  // The format is asked for in the middle of the edit, and the rate in it decides which silent
  // packet is the measure.
  AudioStreamBasicDescription format{};
  Size unused = 0;
  if (error != noErr ||
      GetMediaSample2_priv(media, nullptr, 0, &unused, start + (end - start) / 2, nullptr, nullptr, nullptr,
                           reinterpret_cast<SampleDescriptionHandle>(sound), nullptr, 1, nullptr,
                           nullptr) != noErr ||
      KMSoundDescriptionGetProperty(sound, 'sdes', 'asbd', sizeof format, &format, nullptr) != noErr)
    return false;
  // So short a packet has no room for sound.
  return format.format == 'aac ' &&
         size <= count * std::ssize(silenceOf(sound, static_cast<TimeScale>(format.sampleRate)).bytes);
}
