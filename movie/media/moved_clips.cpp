// Clips that lie elsewhere in their files since other programs gave those a title.
#include <optional>

#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "moviefile/former_data.h"

bool followClips(Media media) {
  if (!media || !(*media)->handler) return false;
  bool isAny = false;
  std::optional<FormerDataOfAll> data;  // of the whole film
  for (LostClip clip{};;) {
    if (MediaGetPrivateInfo((*media)->handler, mediaClipIsLost, clip.index, &clip) != noErr ||
        clip.index == 0)
      return isAny;
    const OwnedHandle alias(clip.file);
    FSSpec file;
    if (!data) data.emplace((*(*media)->track)->movie);
    if (ResolveAlias(nullptr, alias, &file, nullptr) == noErr) isAny |= followClip(media, clip.index, file);
  }
}

bool followIntoNewFile(Media media, std::int16_t dataRefIndex) {
  OwnedHandle name;
  OSType type = 0;
  FSSpec file;
  return MediaGetDataRefBlob((*media)->handler, dataRefIndex, name.out(), &type, nullptr) == noErr &&
         type == 'alis' && ResolveAlias(nullptr, name, &file, nullptr) == noErr &&
         followClip(media, dataRefIndex, file);
}
