/*
 * Tells which file a data handler leads to and whether that is still the one it has open.
 * findFileOf goes through an alias; findOpenFileOf prefers the open fork and falls back to it.
 * playsFromFormerFile applies these to the data references of a movie, and a handler whose file
 * cannot be found is still asked through isReplaced.
 */
#include "moviefile/files/replaced_files.h"

#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "movie/records.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/files/open_files.h"
#include "moviefile/held_files.h"

bool isReplaced(ComponentInstance dataHandler) {
  OwnedHandle dataRef;
  bool isSame = true;
  return DataHGetDataRef(dataHandler, dataRef.out()) == noErr &&
         DataHCompareDataRef(dataHandler, dataRef, &isSame) == noErr && !isSame;
}

OSErr findFileOf(ComponentInstance dataHandler, FSRef* file, bool* isFile) {
  OwnedHandle alias;
  auto error = static_cast<OSErr>(DataHGetDataRefAsType(dataHandler, 'alis', alias.out()));
  if (error == noErr && alias) error = FSResolveAlias(nullptr, alias, file, nullptr);
  *isFile = error == noErr && alias;
  if (*isFile) FSResolveAliasFile(file, true, nullptr, nullptr);
  // Only want of memory is told. Other failures mean that there is no file: noErr, with isFile
  // false.
  return error == memFullErr ? error : OSErr{noErr};
}

bool findFileOf(ComponentInstance dataHandler, FSRef* file) {
  bool isFile = false;
  dropError("then it is none", findFileOf(dataHandler, file, &isFile));
  return isFile;
}

bool findOpenFileOf(ComponentInstance dataHandler, FSRef* file) {
  const std::int32_t fork = dataSourceOf(dataHandler);
  // The cast below would turn 40000 into a negative number, so such values go to findFileOf.
  const bool isFile = fork > 0 && fork <= INT16_MAX;
  return (isFile && GetOpenFileInfo(static_cast<std::int16_t>(fork), nullptr, file, nullptr) == noErr) ||
         findFileOf(dataHandler, file);
}

bool playsFromFormerFile(Movie movie, const FSRef& file) {
  if (!OpenFiles().hasFormer(file)) return false;  // so that no media need open its data for this
  bool plays = false;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    ComponentInstance handler = nullptr;
    FSRef used;
    if (plays || MediaGetDataHandler((*media)->handler, index, &handler) != noErr) return;
    // One that has no name any more may have lost it before the movie was opened.
    const bool isElsewhere = findFileOf(handler, &used) && FSCompareFSRefs(&used, &file) != noErr;
    plays = !isElsewhere && isReplaced(handler);
  });
  return plays;
}
