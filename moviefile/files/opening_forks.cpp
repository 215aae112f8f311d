// Opening the forks of files, and closing them when nobody shares them any more.
#include <utility>

#include "foundation/aliases.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/error_numbers.h"
#include "kinemo/threads.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/write_buffer.h"

namespace {

// The permission bits of a caller boiled down to two answers: whether to try the writing path, and
// whether a failure there may end in the reading path instead.
struct Access {
  bool writes;
  bool mayOnlyRead;  // when it cannot write
};

constexpr std::uint32_t writeBit = 0x2;

// When the low seven bits are all zero the caller takes the best he can get: writing is tried,
// then reading. So 0 and 0x80 give {true, true}, 1 gives {false, false}, and 3 has the write bit
// and gives {true, false}, which never falls back to reading.
Access dataAccess(std::uint32_t permission) {
  constexpr std::uint32_t plainBits = 0x7F;
  const bool takesBest = (permission & plainBits) == 0;
  return {takesBest || permission & writeBit, takesBest};
}
// Here the whole value has to be zero, not just the low seven bits. 0x80 therefore means plain
// reading for resources, while dataAccess takes it as the best there is.
Access resourceAccess(std::uint32_t permission) {
  return {permission == 0 || permission & writeBit, permission == 0};
}

// The file that a caller means, whichever way it is named.
OSErr findFile(Handle alias, const FSSpec* spec, const FSRef* file, std::uint32_t flags, FSRef* found,
               FSSpec* resolved, bool* changed) {
  // Cleared before the first return, so that a caller who asked never reads an old value after an
  // error.
  if (changed) *changed = false;
  if (!alias && !spec && !file) return fnfErr;
  OSErr error = noErr;
  // An FSRef wins over a spec, and a spec over the alias. A spec that leads to no file is not an
  // error yet: the alias is tried next, and fnfErr comes only when there is none.
  if (file) {
    *found = *file;
  } else if (!spec || FSpMakeFSRef(spec, found) != noErr) {
    if (!alias) return fnfErr;
    error = DorvikFSResolveAliasWithFlags_priv(
        alias, nullptr, searchMountsVolumes | searchWithoutUser | searchNearby | searchRelativeFirst, found,
        changed, nullptr, 0, flags);
  }
  // The spec is filled in only for callers who asked for it, and from the file that was found, so
  // it may differ from the one passed in.
  if (error != noErr || !resolved) return error;
  return FSGetCatalogInfo(found, 0, nullptr, nullptr, resolved, nullptr);
}

OSErr openData(const FSRef& file, bool writes, std::int16_t* reference) {
  return FSOpenFork(&file, writes ? openForReadingAndWriting : openForReading, reference);
}
// FSOpenResFile hands back the reference itself and leaves its error with the Resource Manager.
// When reading, bdNamErr becomes eofErr, which openResourcesOrData takes as the sign to try the
// data fork. When writing it stays as it is.
OSErr openResources(const FSRef& file, bool writes, std::int16_t* reference) {
  *reference = FSOpenResFile(&file, writes ? openForReadingAndWriting : openForReading);
  if (*reference > 0) return noErr;
  *reference = 0;
  const OSErr error = ResourceError();
  return !writes && error == bdNamErr ? OSErr{eofErr} : error;
}

using OpenFork = OSErr (*)(const FSRef& file, bool writes, std::int16_t* reference);

// Each fork has one path for reading and one for writing, and all who open it the same way get the
// same reference. Only the first use really opens it; later ones just raise the count, and every
// use needs its own DKClose_priv.
OSErr share(OpenFiles& files, OpenFileRecord* record, OpenPath OpenFileRecord::*fork, OpenFork open,
            const FSRef& file, bool writes, std::int16_t* reference) {
  OpenPath* const path = &(record->*fork);
  if (path->uses == 0) {
    // After a failure the count is still 0 and the reference is put back to 0, so the path looks
    // unopened and the next caller tries again.
    if (const OSErr error = open(file, writes, &path->reference)) {
      path->reference = 0;
      return error;
    }
    // From here on files.find(reference) leads to this record, which closing and DKOpenAgain_priv
    // depend on.
    files.setReference(path->reference, record);
  }
  ++path->uses;
  *reference = path->reference;
  return noErr;
}

// Finds or adds the record of the file, then takes a use of one of its two paths. The caller picks
// data or resources by the member pointers and the function that opens.
OSErr openShared(OpenFiles& files, const FSRef& file, OpenPath OpenFileRecord::*forReading,
                 OpenPath OpenFileRecord::*forWriting, OpenFork open, Access access, OpenFileRecord** record,
                 std::int16_t* reference) {
  *record = files.find(file);
  const bool isNew = !*record;
  if (isNew) {
    if (const OSErr error = files.add(file, record)) return error;
  }
  OSErr error = permErr;
  if (access.writes) error = share(files, *record, forWriting, open, file, true, reference);
  // Any error of the writing path leads here, not just permErr, but only for callers who may also
  // just read. The error told is then that of the reading path.
  if (!access.writes || (error != noErr && access.mayOnlyRead)) {
    error = share(files, *record, forReading, open, file, false, reference);
  }
  // A record added for this call would stay behind with no open path. One that was there before
  // belongs to others too and stays.
  if (error != noErr && isNew) files.remove(*record);
  return error;
}

// Takes the reference out of the table with the last use, but does not close the fork:
// DKClose_priv does that afterwards with the number it was given.
void release(OpenFiles& files, OpenPath* path) {
  if (--path->uses == 0) files.setReference(std::exchange(path->reference, std::int16_t{0}), nullptr);
}

// What the last one who writes leaves to the disk, which may take long. The file stays open, so others may write it
// again meanwhile.
OSErr finishWriting(std::int16_t reference) {
  // The record outlives the block in which it is looked up, so that files is gone again before the
  // slow writing starts.
  Kept<OpenFileRecord> open;
  {
    const OpenFiles files;
    OpenFileRecord* const found = files.find(reference);
    // Only the last user of the data fork's writing path has something to finish. An unknown
    // reference is no error here, since DKClose_priv looks it up again and tells it.
    if (!found || reference != found->dataWrite.reference || found->dataWrite.uses > 1) return noErr;
    open = Kept<OpenFileRecord>(found);
  }
  {
    OpenFileRecord& record = *open.get();
    const Lock lock(record.buffering);
    // The buffer is dropped only when all of it has been written. After an error it stays, and
    // with it the bytes that are not in the fork yet.
    if (const OSErr error = flushWriteBuffer(record)) return error;
    dropError("nothing is left in it", dropWriteBuffer(record));
  }
  // The buffer has to come first, for only then are its bytes in the fork that is flushed to the
  // disk.
  return FSFlushFork(reference);
}

// DKClose_priv removes the record as soon as none of the four paths has a use left.
bool isOpen(const OpenFileRecord& record) {
  return record.dataRead.uses || record.dataWrite.uses || record.resourceRead.uses ||
         record.resourceWrite.uses;
}

}  // namespace

// The other ways to open a data fork end here. It finds the file, takes a shared path and, where
// appendsAtOnce is asked for, empties the write buffer and turns it off for everybody who shares
// the writing path.
OSErr DKOpenUnicodeWithFlags_priv(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                  bool* changed, const FSSpec* spec, const FSRef* file, std::uint32_t which,
                                  const FSCatalogInfo* info, FSSpec* resolved, std::uint32_t flags) {
  // The reference is 0 after every later error, and DKClose_priv takes 0 as nothing to close.
  if (!reference) return paramErr;
  *reference = 0;
  FSRef found;
  OSErr error = findFile(alias, spec, file, flags, &found, resolved, changed);
  if (error != noErr) return error;
  Kept<OpenFileRecord> open;
  {
    OpenFiles files;
    OpenFileRecord* record = nullptr;
    error = openShared(files, found, &OpenFileRecord::dataRead, &OpenFileRecord::dataWrite, openData,
                       dataAccess(permission), &record, reference);
    if (error != noErr) return error;
    // Set anew by each successful open, so one without catalog info drops the type that an earlier
    // one left.
    record->hasCachedFileType = info && which & catalogFilewellInfo;
    if (record->hasCachedFileType) record->cachedFileType = info->filewell.type;
    if (*reference != record->dataWrite.reference) return noErr;
    // The first writer starts with write-behind on, whatever earlier writers had set. A second one
    // must not undo what the first asked for.
    if (record->dataWrite.uses == 1) {
      const Lock lock(record->buffering);  // nobody has appended yet, so nothing is written under it
      record->writeBehindDisabled = false;
    }
    if (!(permission & appendsAtOnce)) return noErr;
    open = Kept<OpenFileRecord>(record);
  }
  {
    OpenFileRecord& record = *open.get();
    const Lock lock(record.buffering);
    // What others have buffered must reach the fork before anything is appended directly, or the
    // order of the bytes would change. If that fails, write-behind stays as it was.
    error = flushWriteBuffer(record);
    if (error == noErr) {
      record.writeBehindDisabled = true;
      dropError("nothing is left in it", dropWriteBuffer(record));
    }
  }
  // The use taken above is given back, and the caller's reference is 0 again.
  if (error != noErr)
    dropError("the first error is told", DKClose_priv(std::exchange(*reference, std::int16_t{0})));
  return error;
}
OSErr DKOpenWithFlags_priv(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                           const FSSpec* spec, FSSpec* resolved, std::uint32_t flags) {
  return DKOpenUnicodeWithFlags_priv(alias, permission, reference, changed, spec, nullptr, 0, nullptr,
                                     resolved, flags);
}
OSErr DKOpen_priv(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed) {
  return DKOpenWithFlags_priv(alias, permission, reference, changed, nullptr, nullptr, 0);
}

// The thread guard is asked before the file is looked up, so after componentNotThreadSafeErr
// neither the resolved spec nor the changed flag has been set.
OSErr DKOpenUnicodeResWithFlags_priv(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                     bool* changed, const FSSpec* spec, const FSRef* file, FSSpec* resolved,
                                     std::uint32_t flags) {
  if (!reference) return paramErr;
  *reference = 0;
  if (KMGetThreadGuardMode() != 0) return componentNotThreadSafeErr;
  FSRef found;
  const OSErr error = findFile(alias, spec, file, flags, &found, resolved, changed);
  if (error != noErr) return error;
  OpenFiles files;
  OpenFileRecord* record = nullptr;
  return openShared(files, found, &OpenFileRecord::resourceRead, &OpenFileRecord::resourceWrite,
                    openResources, resourceAccess(permission), &record, reference);
}
OSErr DKOpenResWithFlags_priv(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                              const FSSpec* spec, FSSpec* resolved, std::uint32_t flags) {
  return DKOpenUnicodeResWithFlags_priv(alias, permission, reference, changed, spec, nullptr, resolved,
                                        flags);
}
OSErr DKOpenRes_priv(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed) {
  return DKOpenResWithFlags_priv(alias, permission, reference, changed, nullptr, nullptr, 0);
}

// The alias is resolved once, so both attempts concern the same file. Only a missing resource fork
// (eofErr) or the thread guard leads on to the data fork; other errors, such as permErr, are told
// at once.
OSErr openResourcesOrData(Handle alias, std::uint32_t permission, std::int16_t* reference) {
  FSRef file;
  OSErr error = findFile(alias, nullptr, nullptr, 0, &file, nullptr, nullptr);
  if (error != noErr) return error;
  error = DKOpenUnicodeResWithFlags_priv(nullptr, permission, reference, nullptr, nullptr, &file, nullptr, 0);
  if (error != eofErr && error != componentNotThreadSafeErr) return error;
  return DKOpenUnicodeWithFlags_priv(nullptr, permission, reference, nullptr, nullptr, &file, 0, nullptr,
                                     nullptr, 0);
}

// Opens nothing: the path that has this reference gets one more use, which needs one more
// DKClose_priv.
OSErr DKOpenAgain_priv(std::int16_t reference) {
  const OpenFiles files;
  OpenFileRecord* const record = files.find(reference);
  if (!record) return movieFileNotOpen;
  for (OpenPath* path :
       {&record->dataRead, &record->dataWrite, &record->resourceRead, &record->resourceWrite}) {
    if (path->reference == reference) ++path->uses;
  }
  return noErr;
}

// Gives back one use and closes the fork with the last one. The long writing is done first, in
// finishWriting, before the record is looked up for the release.
OSErr DKClose_priv(std::int16_t reference) {
  if (reference == 0) return noErr;
  const OSErr finished = finishWriting(reference);
  OpenFiles files;
  OpenFileRecord* const record = files.find(reference);
  if (!record) return movieFileNotOpen;
  OSErr error = noErr;
  bool isData = true, isLast = false;
  if (reference == record->dataRead.reference) {
    release(files, &record->dataRead);
    isLast = record->dataRead.uses == 0;
  } else if (reference == record->dataWrite.reference) {
    // Asked before the release, unlike in the other branches, because what is left must be written
    // while the path still has its reference.
    isLast = record->dataWrite.uses == 1;
    if (isLast) {
      // Who has written it since, or closed it just before, may have left something.
      error = finished == noErr ? DKFlush_priv(reference) : finished;
      const Lock lock(record->buffering);
      dropError("DKFlush has told", dropWriteBuffer(*record));
    }
    release(files, &record->dataWrite);
  } else {
    // The record was found by this reference and it is neither data path, so it is one of the two
    // resource paths.
    OpenPath& path =
        reference == record->resourceRead.reference ? record->resourceRead : record->resourceWrite;
    isData = false;
    release(files, &path);
    isLast = path.uses == 0;
  }
  // The record must not be touched after this, which is why isLast and isData were noted before.
  if (!isOpen(*record)) files.remove(record);
  if (isLast) isData ? FSCloseFork(reference) : CloseResFile(reference);
  return error;
}
