#include "moviefile/files/replaced_files.h"

#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "movie/movie.h"
#include "moviefile/files/open_files.h"

bool isReplaced(ComponentInstance dataHandler) {
  OwnedHandle dataRef;
  bool isSame = true;
  return DataHGetDataRef(dataHandler, dataRef.out()) == noErr &&
         DataHCompareDataRef(dataHandler, dataRef, &isSame) == noErr && !isSame;
}

bool findFileOf(ComponentInstance dataHandler, FSRef* file) {
  OwnedHandle alias;
  return DataHGetDataRefAsType(dataHandler, 'alis', alias.out()) == noErr && Handle{alias} &&
         FSResolveAlias(nullptr, alias, file, nullptr) == noErr;
}

bool playsFromFormerFile(Movie movie, const FSRef& file) {
  if (!OpenFiles().hasFormer(file)) return false;  // so that no media need open its data for this
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Media media = (*(*movie)->tracks[i])->media;
    std::int16_t count = 0;
    if (media) MediaGetDataRefBlobCount((*media)->handler, &count);
    for (std::int16_t index = 1; index <= count; ++index) {
      ComponentInstance handler = nullptr;
      FSRef used;
      if (MediaGetDataHandler((*media)->handler, index, &handler) != noErr) continue;
      // One that has no name any more may have lost it before the movie was opened.
      const bool isElsewhere = findFileOf(handler, &used) && FSCompareFSRefs(&used, &file) != noErr;
      if (!isElsewhere && isReplaced(handler)) return true;
    }
  }
  return false;
}
