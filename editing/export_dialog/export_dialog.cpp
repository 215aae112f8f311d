/*
 * Shows the export dialog and turns what the user answered into a place to write to and an
 * exporter to write with. Both entry points go through askUser, which prepares and runs an
 * ExportDialog, reads folder and name out of the reply, takes over the chosen exporter and saves
 * the choice for next time. They differ in how the panel is run and in what becomes of the
 * SavePlace: a new data reference, or the caller's FSSpec.
 */
#include "editing/export_dialog.h"

#include "editing/conversion/exporters.h"
#include "editing/export_dialog/dialog.h"
#include "foundation/data_references.h"
#include "foundation/library_dialog.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/mirel/owned.h"
#include "movie/valid.h"

namespace {

// The folder and the name that the user has chosen.
struct SavePlace {
  FSRef folder;
  Owned<MRStringRef> name;
};

// The name is retained, so that it does not depend on how long the reply lives. The copied
// descriptor is disposed of before the result of reading it is returned.
OSErr placeOf(const NavReplyRecord& reply, SavePlace* place) {
  VEDesc folder{};
  if (!reply.isValid || !reply.saveFileName) return userCanceledErr;
  const OSErr error = VEGetNthDesc(&reply.selection, 1, 'fsrf', nullptr, &folder);
  if (error != noErr) return error;
  const OSErr read = VEGetDescData(&folder, &place->folder, sizeof place->folder);
  VEDisposeDesc(&folder);
  place->name = Owned<MRStringRef>::retained(reply.saveFileName);
  return read;
}

// `folder` is where the panel begins, or NULL. `run` shows it with the name that is proposed.
template <typename Run>
OSErr askUser(Movie movie, Track onlyTrack, ComponentDescription* description, const FSSpec* folder,
              ComponentInstance* choice, bool allowMovieFiles, SavePlace* place, SaveReply* reply, Run run) {
  // Declared before the dialog and so destroyed after it: the menus and texts of the dialog come
  // from these resources.
  const LibraryResourcesInUse resources;
  if (!resources.areOpen()) return resources.error();
  ExportDialog dialog(movie, onlyTrack, *choice);
  OSErr error = dialog.prepare(*description, allowMovieFiles);
  if (error != noErr) return error;

  VEDesc location{};
  FSRef item;
  // A folder that cannot be found is no error; the location stays empty and the panel gets NULL.
  if (folder && FSMakeFolderRef(folder->volume, folder->folder, &item) == noErr)
    VECreateDesc('fsrf', &item, sizeof item, &location);
  NavReplyRecord answer{};
  error = run(dialog, location.data ? &location : nullptr, &answer);
  if (location.data) VEDisposeDesc(&location);
  // Handed over before the error is looked at, so that the caller's SaveReply disposes of the
  // answer after a failure too.
  reply->take(answer);
  if (error == noErr) error = placeOf(answer, place);
  // Whatever the user did meanwhile.
  if (error == noErr && !isMovie(movie)) error = invalidMovie;
  // Writes to the caller's choice only when it succeeds. An opened instance is released to the
  // caller here, so the dialog's end does not close it.
  if (error == noErr) error = dialog.takeChoice(choice);
  if (error != noErr) return error;
  // For a movie file there is no exporter to describe, and the description stays as it came.
  if (isExporter(*choice)) GetComponentInfo(*choice, description, nullptr);
  dialog.remember();
  return noErr;
}

}  // namespace

OSErr DoExportFileDialogDataRef(Movie movie, Track onlyTrack, ComponentDescription* description,
                                Handle defaultRef, OSType defaultType, ComponentInstance* choice,
                                bool allowMovieFiles, Handle* target, OSType* targetType, SaveReply* reply) {
  FSSpec file;
  OSErr error = defaultRef && defaultType == 'alis' ? ResolveAlias(nullptr, defaultRef, &file, nullptr)
                                                    : OSErr{paramErr};
  // With fnfErr the alias still led to a folder, and just the file in it is missing, which is
  // enough to begin there. In other cases `file` may be unset and must not be used.
  const bool hasPlace = error == noErr || error == fnfErr;
  Owned<MRStringRef> name;
  if (defaultRef)
    dropError("without a name the usual one is proposed",
              KMGetDataReferenceTargetNameMRString_priv(defaultRef, defaultType, name.out()));
  SavePlace place;
  error = askUser(movie, onlyTrack, description, hasPlace ? &file : nullptr, choice, allowMovieFiles, &place,
                  reply, [&](ExportDialog& dialog, const VEDesc* location, NavReplyRecord* answer) {
                    return dialog.run(location, name, answer);
                  });
  return error == noErr
             ? KMNewDataReferenceFromFSRefMRString_priv(&place.folder, place.name, 0, target, targetType)
             : error;
}

OSErr DoExportFileDialog_priv(Movie movie, Track onlyTrack, ComponentDescription* description, FSSpec* file,
                              ComponentInstance* choice, bool allowMovieFiles, SaveReply* reply) {
  SavePlace place;
  OSErr error =
      askUser(movie, onlyTrack, description, file->name[0] ? file : nullptr, choice, allowMovieFiles, &place,
              reply, [&](ExportDialog& dialog, const VEDesc* location, NavReplyRecord* answer) {
                return dialog.runForFile(location, file->name, answer);
              });
  if (error != noErr) return error;
  error = FSMakeFSSpecWithMRString(&place.folder, place.name, file);
  // A new file does not exist yet; fnfErr comes with a complete FSSpec and counts as success.
  return error == fnfErr ? OSErr{noErr} : error;
}
