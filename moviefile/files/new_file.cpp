/*
 * Makes the file for a new movie and can undo this. begin() stores the folder and name an alias
 * leads to, and has to come before make(), which creates a file there, keeps the one it finds, or
 * has replace() exchange it for a new one. After an exchange former_ leads to the older file under
 * a hidden name. keep() deletes that one; without keep() the destructor exchanges the two back.
 */
#include "moviefile/files/new_file.h"

#include <unistd.h>

#include <cerrno>

#include "foundation/alias_conversions.h"
#include "host/aliases.h"
#include "host/file_moves.h"
#include "host/resources.h"
#include "kinemo/movie_files.h"
#include "moviefile/files/open_files.h"

namespace {

// A hidden file, which nobody else would remove when memory is short once.
void deleteHidden(const FSRef& file) {
  if (FSDeleteObject(&file) == memFullErr) FSDeleteObject(&file);
}

OSErr createFile(const FSRef& folder, const HFSUniStr255& name, OSType creator, FSRef* item) {
  FSCatalogInfo info{};
  info.filewell.type = 'MooV';
  info.filewell.creator = creator;
  return FSCreateFileUnicode(&folder, name.length, name.unicode, catalogFilewellInfo, &info, item);
}

// A resource fork that is there already counts as success. A refusal with permErr does so for a
// file just made, but is returned for one that was there before.
OSErr createResources(const FSRef& folder, const HFSUniStr255& name, OSType creator, std::uint32_t flags,
                      bool isNew) {
  if (flags & createMovieFileDontCreateResFile) return noErr;
  const OSErr error = FSCreateResourceFile(&folder, name.length, name.unicode, creator, 'MooV');
  // Somebody else's things can lie where resources are kept. A film can do without.
  return error == dupFNErr || (error == permErr && isNew) ? OSErr{noErr} : error;
}

bool areResourcesOpen(const FSRef& file) {
  // The list has to stay locked while the record is read, since nothing else keeps the record
  // here.
  const OpenFiles files;
  const OpenFileRecord* const open = files.find(file);
  return open && (open->resourceRead.uses || open->resourceWrite.uses);
}

// What its owner has protected stays, although somebody who may change the folder could replace it. Opening
// it would tell too, but refuse a film that somebody is writing.
OSErr checkWritable(const FSRef& file) {
  char path[4096];
  // eaccess() asks for the effective user, as opening the file would. If the path can't be made,
  // or the error is another than permErr, the file isn't refused here.
  if (FSRefMakePath(&file, path, sizeof path) != noErr || eaccess(path, W_OK) == 0) return noErr;
  return errorFromErrno(errno) == permErr ? permErr : noErr;
}

}  // namespace

OSErr DKFindPlace_priv(Handle alias, FSRef* folder, HFSUniStr255* name) {
  if (!alias || !folder || !name) return paramErr;
  const OSErr error = KMFSResolveAliasUnicode(nullptr, alias, folder, name, nullptr);
  if (error != noErr) return error;
  FSRef item;
  bool isBehindLink = false;
  // Nothing is there yet: folder and name already tell where the file would go.
  if (FSMakeFSRefUnicode(folder, name->length, name->unicode, 0, &item) != noErr) return noErr;
  const OSErr resolved = FSFindReplaced(&item, &isBehindLink);
  if (resolved != noErr)  // else nobody knows what is behind it
    return resolved == permErr || resolved == paramErr ? resolved : OSErr{noErr};
  // Behind a link, folder and name become those of the file it leads to, so that this file is
  // replaced and the link stays.
  const OSErr found =
      isBehindLink ? FSGetCatalogInfo(&item, 0, nullptr, name, nullptr, folder) : OSErr{noErr};
  return found == noErr ? checkWritable(item) : found;
}

OSErr NewFile::begin(Handle alias) { return DKFindPlace_priv(alias, &folder_, &name_); }

OSErr NewFile::getItem(FSRef* item) const {
  return FSMakeFSRefUnicode(&folder_, name_.length, name_.unicode, 0, item);
}

OSErr NewFile::make(OSType creator, std::uint32_t flags) {
  FSRef item;
  bool hasOpenResources = false;
  if (getItem(&item) == noErr) {
    if (const OSErr error = FSDeleteLink(&item)) return error;  // begin() has followed those to films
    hasOpenResources = areResourcesOpen(item);
  }
  const bool replaces = flags & createMovieFileDeleteCurFile;
  // Creating comes first and tells by dupFNErr whether a file is there; a separate check could be
  // outdated by the time of the creation.
  const OSErr error = createFile(folder_, name_, creator, nullptr);
  if (error == dupFNErr && replaces) return replace(creator, flags);
  if (error != noErr && error != dupFNErr) return error;
  return hasOpenResources ? OSErr{noErr} : createResources(folder_, name_, creator, flags, error == noErr);
}

OSErr NewFile::replace(OSType creator, std::uint32_t flags) {
  HFSUniStr255 beside = name_;
  FSMakeTemporaryName(&beside);
  FSRef made, item;
  OSErr error = createFile(folder_, beside, creator, &made);
  if (error != noErr) return error;
  // The new file gets its resources while it is still hidden. If that fails, the older file hasn't
  // been touched.
  error = createResources(folder_, beside, creator, flags, true);
  if (error == noErr) error = getItem(&item);
  if (error == noErr) error = FSExchangeObjects(&made, &item);
  hasFormer_ = error == noErr;
  former_ = made;
  // No exchange has taken place, so this is the new, empty file and not the older one.
  if (error != noErr) deleteHidden(made);
  return error == fnfErr ? make(creator, flags) : error;  // somebody else has deleted it meanwhile
}

OSErr NewFile::makeAlias(Handle* alias) const {
  FSRef item;
  const OSErr error = getItem(&item);
  return error == noErr ? FSNewAliasMinimal(&item, alias) : error;
}

void NewFile::keep() {
  if (hasFormer_) deleteHidden(former_);
  // From here on the destructor changes nothing.
  hasFormer_ = false;
}

NewFile::~NewFile() {
  FSRef item;
  // Only after the exchange does former_ lead to the new file. If the exchange fails it still
  // leads to the older one, which must not be deleted.
  if (hasFormer_ && getItem(&item) == noErr && FSExchangeObjects(&former_, &item) == noErr)
    deleteHidden(former_);
}
