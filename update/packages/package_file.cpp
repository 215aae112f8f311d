#include "update/packages/package_file.h"

OSErr readFileAtom(std::int16_t file, std::int64_t offset, std::int64_t limit, FileAtom* atom) {
  if (offset == limit) return eofErr;
  if (limit - offset < FileAtom::headerSize) return damagedPackage;
  struct {
    Big<std::uint32_t> size;
    Big<OSType> type;
  } header;
  const OSErr error = FSReadFork(file, fromStart, offset, sizeof header, &header, nullptr);
  if (error != noErr) return error;
  const std::int64_t size = header.size.value();
  *atom = {header.type, offset, offset + size};
  return size >= FileAtom::headerSize && size <= limit - offset ? OSErr{noErr} : damagedPackage;
}

OSErr readAtomContents(std::int16_t file, const FileAtom& atom, std::int64_t limit, std::string* contents) {
  if (atom.contentsSize() > limit) return paramErr;
  contents->resize(static_cast<std::size_t>(atom.contentsSize()));
  if (contents->empty()) return noErr;
  return FSReadFork(file, fromStart, atom.contents(), static_cast<Size>(contents->size()), contents->data(),
                    nullptr);
}

OSErr readAtomNumber(std::int16_t file, const FileAtom& atom, std::uint32_t* value) {
  Big<std::uint32_t> stored;
  if (atom.contentsSize() != sizeof stored) return paramErr;
  const OSErr error = FSReadFork(file, fromStart, atom.contents(), sizeof stored, &stored, nullptr);
  if (error == noErr) *value = stored;
  return error;
}
