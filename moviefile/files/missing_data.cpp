#include "moviefile/files/missing_data.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "editing/editing.h"
#include "host/contents_lock.h"
#include "host/file_identity.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/missing_data.h"
#include "movie/records.h"
#include "moviefile/files/replaced_files.h"

namespace {

bool isToBeDone(Media media, std::int16_t index) {
  bool is = false;
  return MediaGetPrivateInfo((*media)->handler, missingDataMoves, index, &is) == noErr && is;
}

// Whether the media has this very file open.
bool hasOpen(Media media, std::int16_t index, const FileIdentity& wanted) {
  ComponentInstance handler = nullptr;
  FSRef file;
  return MediaGetDataHandler((*media)->handler, index, &handler) == noErr && findFileOf(handler, &file) &&
         identityOf(file) == wanted && !isReplaced(handler);
}

}  // namespace

OSErr moveMissingData(Movie movie, MovieStorage& storage, bool* changed) {
  FSRef file;
  bool isFile = false;
  std::int64_t end = 0;
  OSErr error = storage.findFile(&file, &isFile);
  if (error == fnfErr || (error == noErr && !isFile)) return noErr;  // nobody opens what is written there
  if (error == noErr) error = storage.getSize(&end);
  if (error != noErr) return error;
  std::vector<Track> tracks((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount);
  std::ranges::copy(tracksToUndo(movie), std::back_inserter(tracks));
  const FileIdentity identity = identityOf(file);
  bool isKnownToEnd = false;
  for (const Track track : tracks) {
    const Media media = (*track)->media;
    std::int16_t count = 0;
    if (media) MediaGetDataRefBlobCount((*media)->handler, &count);
    for (std::int16_t index = 1; index <= count; ++index) {
      if (!isToBeDone(media, index) || !hasOpen(media, index, identity)) continue;
      MissingData missing{end, isKnownToEnd, false};
      const auto ask = [&] {
        return static_cast<OSErr>(MediaSetPrivateInfo((*media)->handler, missingDataMoves, index, &missing));
      };
      error = ask();
      if (error == noErr && missing.isThere && !isKnownToEnd) {
        if (isWrittenByOtherPrograms(file)) return noErr;  // the rest may still come
        missing.isMoved = isKnownToEnd = true;
        error = ask();
      }
      if (error != noErr) return error;
      if (changed) *changed |= missing.isThere;
    }
  }
  return noErr;
}

OSErr moveMissingData(Media media, std::int16_t dataRef, MovieStorage& storage) {
  // Whoever adds many samples comes here before each.
  return isToBeDone(media, dataRef) ? moveMissingData((*(*media)->track)->movie, storage, nullptr)
                                    : OSErr{noErr};
}
