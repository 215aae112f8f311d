/*
 * Keeps hold of one file by an alias and up to two forks, one to read from and one to write to.
 * While a fork is open, it decides which file is meant; when the last one is closed by
 * closeForReading or closeForWriting, found_ takes over, and alias_ serves when there is neither.
 * Methods that turn to another file, name or contents close the forks and reset found_, so that
 * nothing leads back to the former state. Written data may wait in memory, so steps that depend on
 * the file's true contents or length push it out first.
 */
#include "data_file.h"

#include <utility>

#include "host/file_moves.h"
#include "kinemo/errors.h"
#include "kinemo/files.h"
#include "kinemo/own_plug_ins/files.h"

namespace {

constexpr std::uint32_t readOnly = 1, readAndWrite = 3;

// Clears the field before closing, so the fork counts as closed even when DKClose reports an
// error, and a second call does nothing and answers noErr.
OSErr closeFork(std::int16_t* reference) {
  const std::int16_t open = std::exchange(*reference, std::int16_t{0});
  return open ? DKClose(open) : noErr;
}

}  // namespace

OSErr DataFile::setAlias(Handle alias) { return setReference(nullptr, 'alis', alias); }

OSErr DataFile::setReference(Handle anchor, OSType type, Handle reference) {
  FSRef from, file;
  if (anchor && findFile(nullptr, anchor, &from) != noErr) return unresolvedDataRef;
  Handle copy = reference;
  // This stays the answer for a type that is neither 'alis' nor 'url '.
  OSErr error = paramErr;
  if (type == 'alis') {
    // Puts a duplicate into `copy`, so the caller keeps its own handle.
    error = QRMemHandToHand(&copy);
  } else if (type == 'url ') {
    error = aliasFromURL(anchor ? &from : nullptr, reference, &copy);
  }
  if (error != noErr) return error;
  OwnedHandle alias(copy);
  // Only paramErr counts, as the sign of something that is no alias. Up to here the object is
  // unchanged, so a bad reference leaves the former file in use.
  if (FSCopyAliasInfo(alias, nullptr, nullptr, nullptr, nullptr) == paramErr) return paramErr;
  close();
  found_.reset();
  // This may rewrite the alias, so it runs before the handle moves into alias_. The error is
  // looked at after the move, because the alias is kept even when its file is missing.
  error = findFile(anchor ? &from : nullptr, alias, &file);
  alias_ = std::move(alias);
  if (error != noErr) return unresolvedDataRef;
  // The open fork follows the file from here on. If it cannot be opened, an alias made from the
  // file just found does that instead, and the answer is still noErr.
  if (openAt(file, readOnly, &reader_) != noErr) FSNewAliasMinimal(&file, found_.out());
  return noErr;
}

OSErr DataFile::getAlias(Handle* copy) const {
  if (!copy) return paramErr;
  if (!Handle{alias_}) return invalidDataRef;
  Handle made = alias_;
  const OSErr error = QRMemHandToHand(&made);
  if (error == noErr) *copy = made;
  return error;
}

OSErr DataFile::find(FSRef* file) const {
  if (isOpen()) return GetOpenFileInfo(writer_ ? writer_ : reader_, nullptr, file, nullptr);
  if (!Handle{found_}) return findFile(nullptr, alias_, file);
  std::int16_t count = 1;
  return FSMatchAlias(nullptr, searchNearby | searchFileNumberFirst, found_, &count, file, nullptr, nullptr,
                      nullptr);
}

OSErr DataFile::open(std::uint32_t permission, std::int16_t* reference) const {
  // Opening what is open takes no second fork, so one close is enough.
  if (*reference) return noErr;
  if (!Handle{alias_}) return invalidDataRef;
  FSRef file;
  // With the other fork open this finds that fork's file, so both end up on the same one even
  // after a rename.
  const OSErr error = find(&file);
  return error == noErr ? openAt(file, permission, reference) : error;
}
OSErr DataFile::openAt(const FSRef& file, std::uint32_t permission, std::int16_t* reference) {
  return DKOpenUnicodeWithFlags(nullptr, permission, reference, nullptr, nullptr, &file, 0, nullptr, nullptr,
                                0);
}
OSErr DataFile::openForReading() { return open(readOnly, &reader_); }
OSErr DataFile::getFork(std::int32_t* fork) {
  const OSErr error = openForReading();
  *fork = reader_;
  return error;
}
OSErr DataFile::takeFork(std::int16_t fork) {
  if (writer_) return permErr;
  // The new fork is claimed before the old one is let go, so a failure leaves the reader as it
  // was.
  if (const OSErr error = DKOpenAgain(fork); error != noErr) return error;
  closeFork(&reader_);
  reader_ = fork;
  return noErr;
}
OSErr DataFile::openForWriting() { return open(readAndWrite, &writer_); }
OSErr DataFile::closeForReading() {
  // Has to come before closing, since the place is asked of the open fork. While the writer is
  // open, that one still knows the file.
  if (reader_ && !writer_) rememberPlace();
  return closeFork(&reader_);
}
OSErr DataFile::closeForWriting() {
  // What the disk refuses waits in memory as long as the file is open, so that a later try can succeed.
  const OSErr error = writer_ ? DKWrite64(writer_, 0, "", 0, nullptr) : noErr;
  if (error != noErr) return error;
  if (writer_ && !reader_) rememberPlace();
  return closeFork(&writer_);
}

void DataFile::rememberPlace() {
  FSRef file;
  if (find(&file) != noErr) return;
  // find may itself search by found_, so this is reset only once there is an answer. If there is
  // none, the former one stays.
  found_.reset();
  FSNewAliasMinimal(&file, found_.out());
}

// Drops errors and remembers no place. Where a failed write must be noticed, use closeForWriting.
void DataFile::close() {
  closeFork(&reader_);
  closeFork(&writer_);
  requests.clear();
}

OSErr DataFile::read(std::int64_t offset, void* bytes, Size count) {
  if (!writer_) {
    if (const OSErr error = openForReading(); error != noErr) return error;
  }
  // `count` is a copy of the argument, so the caller learns how the read went only from the error.
  return DKRead64(writer_ ? writer_ : reader_, &count, bytes, offset, nullptr);
}

OSErr DataFile::write(std::int64_t offset, const void* bytes, Size count) {
  return writer_ ? DKWrite64(writer_, count, bytes, offset, nullptr) : errForkNotOpen;
}

OSErr DataFile::append(const void* bytes, Size count, std::int64_t* offset) {
  if (!writer_) return errForkNotOpen;
  return DKAppend64(writer_, &count, bytes, offset);
}

void DataFile::beginNewMediaData() { DKBeginNewMediaData(writer_ ? writer_ : reader_); }

OSErr DataFile::flush() { return isOpen() ? DKFlush(writer_ ? writer_ : reader_) : noErr; }

bool DataFile::isOpenAt(const FSRef& file) const {
  const std::int16_t open = writer_ ? writer_ : reader_;
  return !open || IsOpenFileAt(open, &file);
}
bool DataFile::isGone() const {
  const std::int16_t open = writer_ ? writer_ : reader_;
  return open && WasOpenFileDeleted(open);
}

OSErr DataFile::getSize(std::int64_t* size) {
  if (!writer_) {
    if (const OSErr error = openForReading(); error != noErr) return error;
  }
  return DKGetEOF64(writer_ ? writer_ : reader_, size);
}

OSErr DataFile::setSize(std::int64_t size) {
  if (!writer_) return errForkNotOpen;
  const OSErr error = DKWrite64(writer_, 0, "", 0, nullptr);  // what was appended goes into the file first
  return error != noErr ? error : FSSetForkSize(writer_, fromStart, size);
}

OSErr DataFile::create(OSType creator, bool replace) {
  if (!Handle{alias_}) return invalidDataRef;
  Place place;
  if (const OSErr error = DKFindPlace(alias_, &place.folder, &place.name); error != noErr) return error;
  FSRef file;
  if (replace && openForReading() == paramErr) return paramErr;  // a pipe or a device stays
  OSErr error = FSMakeFSRefUnicode(&place.folder, place.name.length, place.name.unicode, 0, &file);
  if (error == noErr) error = replace ? FSDeleteObject(&file) : FSDeleteLink(&file);  // it leads to no film
  // fnfErr is fine here: the name is free and there is nothing to remove.
  if (error != noErr && error != fnfErr) return error;
  FSCatalogInfo info{};
  info.filewell.creator = creator;
  error = FSCreateFileUnicode(&place.folder, place.name.length, place.name.unicode, catalogFilewellInfo,
                              &info, &file);
  // A file that stands there already is kept, along with the open forks and the alias.
  if (error == dupFNErr) return noErr;
  if (error != noErr) return error;
  close();  // that was another one
  found_.reset();
  return FSUpdateAlias(nullptr, &file, alias_, nullptr);
}

OSErr DataFile::remove() {
  if (!Handle{alias_}) return invalidDataRef;
  FSRef file;
  // Resolved before the forks are closed, so they stay open when the file cannot be found.
  if (const OSErr error = FSResolveAlias(nullptr, alias_, &file, nullptr); error != noErr) return error;
  close();
  return FSDeleteObject(&file);
}

OSErr DataFile::moveToTemporary() {
  if (!Handle{alias_}) return invalidDataRef;
  Place place;
  if (const OSErr error = DKFindPlace(alias_, &place.folder, &place.name); error != noErr) return error;
  FSMakeTemporaryName(&place.name);
  OwnedHandle made;
  // Until this succeeds only the local place has changed, and the object still has its old file.
  if (const OSErr error = aliasOfPlace(place, made.out()); error != noErr) return error;
  close();
  alias_ = std::move(made);
  found_.reset();
  return noErr;
}

OSErr DataFile::exchangeWith(Handle otherAlias) {
  if (!Handle{alias_}) return invalidDataRef;
  FSRef file, other;
  OSErr error = FSResolveAlias(nullptr, alias_, &file, nullptr);
  if (error == noErr) error = FSResolveAlias(nullptr, otherAlias, &other, nullptr);
  if (error != noErr) return error;
  // What is written so far must be in the file, and open forks would stay with the old contents.
  error = flush();
  if (error != noErr) return error;
  close();
  found_.reset();
  return FSExchangeObjects(&file, &other);
}

OSErr DataFile::renameTo(Handle otherAlias) {
  if (!Handle{alias_}) return invalidDataRef;
  FSRef file, moved;
  Place place;
  OSErr error = FSResolveAlias(nullptr, alias_, &file, nullptr);
  // The new name need not exist yet; findPlace needs only its folder.
  if (error == noErr) error = findPlace(otherAlias, &place);
  if (error == noErr) error = flush();
  if (error != noErr) return error;
  close();
  found_.reset();
  FSRef link;
  // A link whose target is missing would still occupy the name that the file is to get.
  if (FSMakeFSRefUnicode(&place.folder, place.name.length, place.name.unicode, 0, &link) == noErr &&
      FSResolveAliasFile(&link, true, nullptr, nullptr) == fnfErr)
    FSDeleteObject(&link);  // it leads nowhere
  error = FSMoveObjectUnicode(&file, &place.folder, place.name.length, place.name.unicode, &moved);
  return error == noErr ? FSUpdateAlias(nullptr, &moved, alias_, nullptr) : error;
}
