/*
 * Makes a scratch file named after an open file, lets it be written and read at given offsets, and
 * can finally copy it over the open one. A successful make must come first, as it sets the
 * reference that the other calls use. What becomes of the file is settled by two flags, isMade_
 * and isKept_, which the destructor reads.
 */
#include "imagecodec/pictures/temporary_file.h"

#include <algorithm>
#include <array>

namespace {

constexpr int marksAtMost = 10;

// The other file's name with a mark in front: 0xAA 0xA5 and a digit.
OSErr findFreeName(FSSpec& file) {
  constexpr std::uint8_t marks[] = {0xAA, 0xA5, '0'};
  unsigned char* mark = file.name + 1;
  // A name of three or more bytes has its first three overwritten, so "Picture" keeps its length
  // of 7. A shorter one gets the mark appended: two bytes become five.
  if (file.name[0] < sizeof marks) {
    mark += file.name[0];
    file.name[0] = static_cast<unsigned char>(file.name[0] + sizeof marks);
  }
  std::copy_n(marks, sizeof marks, mark);
  for (int i = 0; i < marksAtMost; ++i, ++mark[2]) {
    FSSpec found;
    const OSErr error = FSMakeFSSpec(file.volume, file.folder, file.name, &found);
    // Not found is the wanted answer: the name is free. Once the digits 0 to 9 are all taken, the
    // search gives up.
    if (error == fnfErr) return noErr;
    if (error != noErr) return error;
  }
  return dupFNErr;
}

}  // namespace

TemporaryFile::~TemporaryFile() {
  if (reference_ != 0) FSCloseFork(reference_);
  if (!isMade_ || isKept_) return;
  // What was short of memory may get it the second time.
  const auto remove = [&] { return withoutExceptions([&] { return FSpDelete(&file_); }); };
  if (remove() == memFullErr) remove();
}

OSErr TemporaryFile::make(std::int16_t openFile) {
  std::uint32_t flags;
  FSRef item;
  FSSpec other;
  if (const OSErr error = GetOpenFileInfo(openFile, &other, &item, &flags)) return error;
  OSErr error = create(other);
  // Unlike the folder for temporary files, this one never lies in memory: the file may be the only whole one.
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  if (error == permErr && FindFolder(userDomain, 'csch', true, &volume, &folder) == noErr) {
    other.volume = volume;
    other.folder = folder;
    error = create(other);
  }
  return error == noErr ? FSpOpenDF(&file_, openForReadingAndWriting, &reference_) : error;
}

OSErr TemporaryFile::create(const FSSpec& other) {
  file_ = other;
  OSErr error = findFreeName(file_);
  if (error == noErr) error = FSpCreate(&file_, 'vqzt', 'vqzf', 0);
  // Set before the file is opened, so one that was created but cannot be opened is deleted too.
  isMade_ = error == noErr;
  return error;
}

OSErr TemporaryFile::write(std::int64_t offset, const void* bytes, std::int64_t size) const {
  Size actual = 0;
  return FSWriteFork(reference_, fromStart, offset, static_cast<Size>(size), bytes, &actual);
}
OSErr TemporaryFile::read(std::int64_t offset, void* bytes, std::int64_t size) const {
  Size actual = 0;
  return FSReadFork(reference_, fromStart, offset, static_cast<Size>(size), bytes, &actual);
}

OSErr TemporaryFile::replaceContents(std::int16_t openFile) {
  std::int64_t size = 0, before = 0;
  OSErr error = FSFlushFork(reference_);
  if (error == noErr) error = FSGetForkSize(reference_, &size);
  if (error == noErr) error = FSGetForkSize(openFile, &before);
  // Only growth needs room: 70000 bytes over 50000 reserve 20000 more.
  if (error == noErr && size > before) error = FSReserveForkRoom(openFile, before, size - before);
  if (error != noErr) return error;
  // From here on the open file may be half overwritten, so the destructor must not delete this
  // copy until everything below has succeeded.
  isKept_ = true;
  std::array<char, 65536> bytes;
  for (std::int64_t done = 0; done < size && error == noErr;) {
    const std::int64_t count = std::min<std::int64_t>(bytes.size(), size - done);
    error = read(done, bytes.data(), count);
    Size actual = 0;
    if (error == noErr) {
      error = FSWriteFork(openFile, fromStart, done, static_cast<Size>(count), bytes.data(), &actual);
    }
    done += count;
  }
  // Cuts off the old tail when the new contents are shorter.
  if (error == noErr) error = FSSetForkSize(openFile, fromStart, size);
  if (error == noErr) error = FSFlushFork(openFile);
  isKept_ = error != noErr;
  return error;
}
