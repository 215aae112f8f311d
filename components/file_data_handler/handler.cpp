// The data handler for files: data references of type 'alis'.
//
// It stands on the library's shared forks, so that a movie file can be read and written by several handlers
// and by the library at once.
#include <algorithm>
#include <cstring>

#include "data_file.h"
#include "host/components.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "place.h"
#include "shared/storage.h"

namespace {

// --- The data reference

OSErr canUseDataRef(DataFile*, Handle alias, std::uint32_t* abilities) {
  // The abilities are the same whatever the alias, and are filled in even when the answer is
  // paramErr. The file need not be there: only what is no alias is refused, and other errors count
  // as noErr.
  if (!abilities) return paramErr;
  *abilities =
      dataRefCanRead | dataRefReadsBest | dataRefCanWrite | dataRefWritesBest | dataRefCanWriteStream;
  return FSCopyAliasInfo(alias, nullptr, nullptr, nullptr, nullptr) == paramErr ? paramErr : noErr;
}
OSErr setDataRef(DataFile* file, Handle alias) { return file->setAlias(alias); }
OSErr setDataRefWithAnchor(DataFile* file, Handle anchor, OSType type, Handle reference) {
  return file->setReference(anchor, type, reference);
}
OSErr getDataRef(DataFile* file, Handle* alias) { return file->getAlias(alias); }
// Without an alias, 'alis' gets invalidDataRef from getAlias, but 'url ' gets paramErr, as other
// types do.
OSErr getDataRefAsType(DataFile* file, OSType type, Handle* reference) {
  if (!reference) return paramErr;
  if (type == 'alis') return file->getAlias(reference);
  return type == 'url ' && file->alias() ? urlFromAlias(file->alias(), reference) : paramErr;
}

// The sizes are compared first, since std::equal takes its length from `a` alone and would read
// past the end of a shorter `b`.
bool haveSameBytes(Handle a, Handle b) {
  const Size size = QRMemGetHandleSize(a);
  return size == QRMemGetHandleSize(b) && std::equal(*a, *a + size, *b);
}
// Judges by the files where it can and by the bytes of the aliases where it cannot. An open fork
// outranks the own alias: if the file was renamed and another one has its old name, an alias of
// that name counts as different, although the bytes are equal. Equal bytes decide when one of the
// aliases needed leads nowhere, but not if the open file was deleted.
OSErr compareDataRef(DataFile* file, Handle other, bool* isSame) {
  if (!other || !*other || !isSame) return paramErr;
  if (!file->alias()) return invalidDataRef;
  FSRef a, b;
  const bool isThere = FSResolveAlias(nullptr, other, &b, nullptr) == noErr;
  if (isThere && file->isOpen()) {
    *isSame = file->isOpenAt(b);
  } else if (isThere && FSResolveAlias(nullptr, file->alias(), &a, nullptr) == noErr) {
    *isSame = FSCompareFSRefs(&a, &b) == noErr;
  } else {
    *isSame = haveSameBytes(file->alias(), other) && !file->isGone();
  }
  return noErr;
}

// False also when the alias leads nowhere.
bool isAt(Handle alias, const FSRef& file) {
  FSRef there;
  return FSResolveAlias(nullptr, alias, &there, nullptr) == noErr && FSCompareFSRefs(&there, &file) == noErr;
}

// The handler's own file may have another name by now, and another file its old one.
OSErr resolveDataRef(DataFile* self, Handle alias, bool* isChanged, bool) {
  if (!alias || !*alias) return paramErr;
  // The caller's alias may be changed in place, so a copy of its former bytes is needed to tell
  // afterwards whether it was.
  Handle copy = alias;
  if (const OSErr error = QRMemHandToHand(&copy); error != noErr) return error;
  const OwnedHandle before(copy);
  FSRef file;
  // An alias counts as the handler's own if its bytes are equal, and only while a fork is open,
  // for then the fork knows better than the alias which file is meant.
  const bool isOwn = self->isOpen() && haveSameBytes(self->alias(), alias);
  OSErr error = isOwn ? self->find(&file) : findFile(nullptr, alias, &file);
  // Say the open file was "a" and is now "b", while a new "a" has appeared: the alias would lead
  // to the new one, so it is rewritten to lead to "b". In the other case findFile has done the
  // updating already.
  if (isOwn && error == noErr && !isAt(alias, file)) error = FSUpdateAlias(nullptr, &file, alias, nullptr);
  // Answered on failure too, since the alias may have been changed before a later step failed.
  if (isChanged) *isChanged = !haveSameBytes(before, alias);
  return error == noErr ? noErr : unresolvedDataRef;
}

// --- The file

OSErr openForRead(DataFile* file) { return file->openForReading(); }
OSErr closeForRead(DataFile* file) { return file->closeForReading(); }
OSErr openForWrite(DataFile* file) { return file->openForWriting(); }
OSErr closeForWrite(DataFile* file) { return file->closeForWriting(); }
OSErr flush(DataFile* file) { return file->flush(); }
OSErr createFile(DataFile* file, OSType creator, bool replace) { return file->create(creator, replace); }
// The flags are accepted but have no effect.
OSErr createFileWithFlags(DataFile* file, OSType creator, bool replace, std::uint32_t) {
  return file->create(creator, replace);
}
OSErr deleteFile(DataFile* file) { return file->remove(); }
OSErr useTemporaryDataRef(DataFile* file, std::uint32_t) { return file->moveToTemporary(); }
OSErr exchangeFiles(DataFile* file, Handle other) { return file->exchangeWith(other); }
OSErr renameFile(DataFile* file, Handle other) { return file->renameTo(other); }

OSErr setMovieUsageFlags(DataFile* file, std::uint32_t flags) {
  constexpr std::uint32_t movieWasWritten = 1;
  // Other bits are ignored and are no error.
  if (flags & movieWasWritten) file->beginNewMediaData();
  return noErr;
}
OSErr getInfoFlags(DataFile*, std::uint32_t* flags) {
  if (!flags) return paramErr;
  *flags = dataIsAllThere;
  return noErr;
}

// Takes the name from the alias and not from the disk, so it can also answer for a file that is
// yet to be made. The caller owns the string it gets; getFileName releases it through Owned.
OSErr getFileNameString(DataFile* file, MRStringRef* name) {
  HFSUniStr255 units;
  if (!name || !file->alias()) return paramErr;
  const OSErr error = FSCopyAliasInfo(file->alias(), &units, nullptr, nullptr, nullptr);
  if (error != noErr) return error;
  *name = MRStringCreateWithCharacters(nullptr, units.unicode, units.length);
  return *name ? noErr : memFullErr;
}
OSErr getFileName(DataFile* file, unsigned char* name) {
  Owned<MRStringRef> text;
  if (!name) return paramErr;
  if (const OSErr error = getFileNameString(file, text.out()); error != noErr) return error;
  // The buffer has to be a whole Str255, a length byte and 255 more. A name that does not fit, or
  // that the encoding cannot express, gives bdNamErr.
  return MRStringGetPString(text, name, sizeof(Str255), GetApplicationTextEncoding()) ? noErr : bdNamErr;
}

OSErr findSpec(DataFile* file, FSSpec* spec) {
  return file->alias() ? ResolveAlias(nullptr, file->alias(), spec, nullptr) : invalidDataRef;
}
OSErr getFileType(DataFile* file, OSType* type) {
  FSSpec spec;
  FilewellInfo info;
  // Each step runs only if the one before it succeeded, so `type` is written only with information
  // that was really read, and is never used when null.
  OSErr error = type ? findSpec(file, &spec) : paramErr;
  if (error == noErr) error = FSpGetFInfo(&spec, &info);
  if (error == noErr) *type = info.type;
  return error;
}
OSErr setFileType(DataFile* file, OSType type) {
  FSSpec spec;
  FilewellInfo info;
  OSErr error = findSpec(file, &spec);
  // Read first, because the whole record is written back and its other fields, such as the
  // creator, have to stay as they are.
  if (error == noErr) error = FSpGetFInfo(&spec, &info);
  if (error != noErr) return error;
  info.type = type;
  return FSpSetFInfo(&spec, &info);
}

// What the volume can do for a safe save, and the fork that is read from.
OSErr getProperty(DataFile* file, OSType propertyClass, OSType property, Size room, Word value,
                  std::uint32_t* used) {
  if (!value) return paramErr;
  const bool isFork = property == dataHandlerSource;
  // An unknown property is reported before the room is looked at, so bufferTooSmall means that the
  // property exists.
  if (propertyClass != 'dhlr' || (property != 'volf' && !isFork)) return noSuchProperty;
  constexpr std::uint32_t size = sizeof(std::uint32_t);
  if (room < static_cast<Size>(size)) return bufferTooSmall;
  // Set before the fork is asked for, so it is filled in even if opening the file fails.
  if (used) *used = size;
  // Asking for the fork opens the file for reading if that has not happened yet.
  if (isFork) return file->getFork(value.to<std::int32_t*>());
  // The answer is 0x12 | 0x20 = 0x32, whatever volume the file is on.
  constexpr std::uint32_t renamesFiles = 0x12, exchangesFiles = 0x20;
  *value.to<std::uint32_t*>() = renamesFiles | exchangesFiles;
  return noErr;
}
OSErr setProperty(DataFile* file, OSType propertyClass, OSType property, Size size,
                  const std::int32_t* value) {
  if (propertyClass != 'dhlr' || property != dataHandlerSource) return noSuchProperty;
  // The order matters: pointer and size are checked before the value is read. The range is that of
  // the 16 bits in which DataFile keeps a fork: 32768 would become -32768 in the cast, and 0
  // stands for no open fork.
  const bool isFork = value && size == sizeof *value && *value > 0 && *value <= INT16_MAX;
  return isFork ? file->takeFork(static_cast<std::int16_t>(*value)) : OSErr{paramErr};
}

// Ties each selector to the function that serves it. The function is a template argument of
// receiveCall, so its parameters have to match what callers of that selector pass. A new call
// needs its function above and an entry here.
constexpr std::array ownOperations = {
    ComponentOperation{openComponentSelector, receiveCall<makeStorage<DataFile>>},
    ComponentOperation{closeComponentSelector, receiveCall<deleteStorage<DataFile>>},
    ComponentOperation{KMGetComponentPropertySelector, receiveCall<getProperty>},
    ComponentOperation{KMSetComponentPropertySelector, receiveCall<setProperty>},
    ComponentOperation{DataHCanUseDataRefSelector, receiveCall<canUseDataRef>},
    ComponentOperation{DataHSetDataRefSelector, receiveCall<setDataRef>},
    ComponentOperation{DataHSetDataRefWithAnchorSelector, receiveCall<setDataRefWithAnchor>},
    ComponentOperation{DataHGetDataRefSelector, receiveCall<getDataRef>},
    ComponentOperation{DataHGetDataRefAsTypeSelector, receiveCall<getDataRefAsType>},
    ComponentOperation{DataHCompareDataRefSelector, receiveCall<compareDataRef>},
    ComponentOperation{DataHResolveDataRefSelector, receiveCall<resolveDataRef>},
    ComponentOperation{DataHOpenForReadSelector, receiveCall<openForRead>},
    ComponentOperation{DataHCloseForReadSelector, receiveCall<closeForRead>},
    ComponentOperation{DataHOpenForWriteSelector, receiveCall<openForWrite>},
    ComponentOperation{DataHCloseForWriteSelector, receiveCall<closeForWrite>},
    ComponentOperation{DataHFlushDataSelector, receiveCall<flush>},
    ComponentOperation{DataHCreateFileSelector, receiveCall<createFile>},
    ComponentOperation{DataHCreateFileWithFlagsSelector, receiveCall<createFileWithFlags>},
    ComponentOperation{DataHDeleteFileSelector, receiveCall<deleteFile>},
    ComponentOperation{DataHUseTemporaryDataRefSelector, receiveCall<useTemporaryDataRef>},
    ComponentOperation{DataHRenameFileSelector, receiveCall<renameFile>},
    ComponentOperation{DataHExchangeFilesSelector, receiveCall<exchangeFiles>},
    ComponentOperation{DataHSetMovieUsageFlagsSelector, receiveCall<setMovieUsageFlags>},
    ComponentOperation{DataHGetInfoFlagsSelector, receiveCall<getInfoFlags>},
    ComponentOperation{DataHGetFileNameSelector, receiveCall<getFileName>},
    ComponentOperation{DataHGetFileNameMRStringSelector, receiveCall<getFileNameString>},
    ComponentOperation{DataHGetHaldenOSFileTypeSelector, receiveCall<getFileType>},
    ComponentOperation{DataHSetHaldenOSFileTypeSelector, receiveCall<setFileType>},
};
// Being constexpr, the joined table is ready before any code runs, and the registration below can
// refer to it.
constexpr auto operations = joined(ownOperations, Transfers<DataFile>::operations, acceptedOperations);

}  // namespace

// The registration is a static, so the pointer stays valid after the return and each call answers
// the same one. `count` must not be null.
const ComponentRegistration* haldenComponents(std::size_t* count) {
  // By these flags the library knows the handler that takes the place of an older one.
  static const ComponentRegistration component = {
      {'dhlr', 'alis', 'vlmr', componentIsThreadSafe | 1}, 0x00010000, "File Data Handler", operations};
  *count = 1;
  return &component;
}
