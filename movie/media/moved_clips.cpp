// Clips that lie elsewhere in their files since other programs gave those a title.
#include <optional>

#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "moviefile/former_data.h"

// What is known of the whole film is needed only where a clip was lost.
static bool followClips(Media media, std::optional<FormerDataOfAll>* data) {
  if (!media || !(*media)->handler) return false;
  bool isAny = false;
  for (LostClip clip{};;) {
    if (MediaGetPrivateInfo((*media)->handler, mediaClipIsLost, clip.index, &clip) != noErr ||
        clip.index == 0)
      return isAny;
    const OwnedHandle alias(clip.file);
    FSSpec file;
    if (!*data) data->emplace((*(*media)->track)->movie);
    if (ResolveAlias(nullptr, alias, &file, nullptr) == noErr) isAny |= followClip(media, clip.index, file);
  }
}

bool followClips(Media media) {
  std::optional<FormerDataOfAll> data;
  const bool isAny = followClips(media, &data);
  if (!data) return isAny;
  // One search in the file answers for all tracks of the clip: else each of them has it searched when it is asked next.
  const Movie movie = (*(*media)->track)->movie;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Media other = (*(*movie)->tracks[i])->media;
    std::int32_t status = 0;
    if (other && (*other)->handler) MediaGetStatus((*other)->handler, &status);  // notices what has changed
    followClips(other, &data);
  }
  return isAny;
}

bool followIntoNewFile(Media media, std::int16_t dataRefIndex) {
  OwnedHandle name;
  OSType type = 0;
  FSSpec file;
  return MediaGetDataRefBlob((*media)->handler, dataRefIndex, name.out(), &type, nullptr) == noErr &&
         type == 'alis' && ResolveAlias(nullptr, name, &file, nullptr) == noErr &&
         followClip(media, dataRefIndex, file);
}
