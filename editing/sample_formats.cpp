/*
 * Goes through the sample descriptions of a media and gathers the distinct ways in which its
 * samples are stored. Every description is fetched into a handle of its own and boiled down to
 * type, depth and sound format; one that cannot be fetched is skipped.
 */
#include "editing/sample_formats.h"

#include <algorithm>

#include "editing/enough_memory.h"
#include "editing/parameter_sets.h"
#include "host/memory.h"
#include "kinemo/image_descriptions.h"
#include "movie/media_samples.h"
#include "movie/records.h"

std::vector<SampleFormat> sampleFormatsOf(Media media) {
  std::vector<SampleFormat> all;
  const std::int32_t count = GetMediaSampleDescriptionCount_priv(media);
  for (std::int32_t index = 1; index <= count; ++index) {
    OSErr error = noErr;
    const OwnedHandle description(QRMemNewHandle(0, &error));
    withEnoughMemory(error);
    const auto sample = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
    if (withEnoughMemory(GetMediaSampleDescription_priv(media, index, sample)) != noErr) continue;
    SampleFormat format{usualNameOf((*sample)->format), 0, {}};
    if ((*media)->mediaType == 'vide' &&
        QRMemGetHandleSize(description) >= static_cast<Size>(sizeof(ImageDescription))) {
      format.depth = reinterpret_cast<const ImageDescription*>(*Handle{description})->depth;
    }
    if ((*media)->mediaType == 'soun') {
      withEnoughMemory(KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(sample), 'sdes',
                                                     'asbd', sizeof format.sound, &format.sound, nullptr));
    }
    // What does not apply stays zero, so descriptions that differ only in other fields count as
    // one: two of the same type and depth, but of different widths, give one entry.
    if (std::find(all.begin(), all.end(), format) == all.end()) all.push_back(format);
  }
  return all;
}
