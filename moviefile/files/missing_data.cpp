/*
 * Finds the media of a movie that have a given file open and lack data in it, and lets their
 * handlers move those samples out of the way before the file grows. Question and order travel in
 * one MissingData record through the same private call, first with isMoved false, then with it
 * true once nobody else writes the file. A caller that has only a media gets there through the
 * storage of its data handler.
 */
#include "moviefile/files/missing_data.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "editing/editing.h"
#include "host/contents_lock.h"
#include "host/counting.h"
#include "host/file_identity.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/missing_data.h"
#include "movie/records.h"
#include "moviefile/files/replaced_files.h"

namespace {

// A handler that fails at this question counts as one with nothing to do.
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
  MissingData missing{};
  OSErr error = storage.findFile(&file, &isFile);
  if (error == fnfErr || (error == noErr && !isFile)) return noErr;  // nobody opens what is written there
  if (error == noErr) error = storage.getSize(&missing.fileEnd);
  if (error != noErr) return error;
  std::vector<Track> tracks((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount);
  std::ranges::copy(tracksToUndo(movie), std::back_inserter(tracks));
  const FileIdentity identity = identityOf(file);
  for (const Track track : tracks) {
    const Media media = (*track)->media;
    std::int16_t count = 0;
    // Without a media, the count stays 0 and the loop below is passed over.
    if (media) MediaGetDataRefBlobCount((*media)->handler, &count);
    for (const std::int16_t index : upTo(count)) {
      if (!isToBeDone(media, index) || !hasOpen(media, index, identity)) continue;
      const auto ask = [&] {
        return static_cast<OSErr>(MediaSetPrivateInfo((*media)->handler, missingDataMoves, index, &missing));
      };
      error = ask();
      // The record outlives the loop: once isMoved is set, later media are told at the first call,
      // with the same fileEnd. So this permErr can only come before the first order to move.
      if (error == noErr && missing.isThere && !missing.isMoved) {
        // What is on its way would go over what is written now. It may all have come just before that is known.
        if (isWrittenByOthers(file)) return permErr;
        missing.isMoved = true;
        // The file may have grown since its size was read above.
        error = storage.getSize(&missing.fileEnd);
        if (error == noErr) error = ask();
      }
      if (error != noErr) return error;
      if (changed) *changed |= missing.isThere;
    }
  }
  return noErr;
}

OSErr moveMissingData(Media media, std::int16_t dataRef) {
  // Whoever adds many samples comes here before each.
  ComponentInstance handler = nullptr;
  if (!isToBeDone(media, dataRef) || MediaGetDataHandler((*media)->handler, dataRef, &handler) != noErr)
    return noErr;
  // Goes over the whole movie, since its other media may lack data in the same file.
  HandlerStorage storage(handler);
  return moveMissingData((*(*media)->track)->movie, storage, nullptr);
}
