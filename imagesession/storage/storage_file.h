// A multi-pass storage in a file. The file is a row of atoms, all numbers big-endian:
//
//   'ftyp'  20 bytes: size, type, 'imps', 1, 'imps'
//   'wide'  8 bytes, then 'impd' with data, one piece behind the other; once for each time that the storage
//           was open and written to. An 'impd' beyond 2 GB takes the place of its 'wide' and has a size of 64
//           bits.
//   'imps'  the index: size, type, 0, then 32 bytes for each piece: time, index, offset in the file, size
//
// What was an index before is 'free'. While the storage is open the index is in memory only.
#pragma once

#include <string_view>
#include <vector>

#include "host/big.h"
#include "host/files.h"
#include "host/mirel/data.h"
#include "kinemo/multi_pass_storage.h"

class StorageFile {
 public:
  StorageFile(MRAllocatorRef allocator, bool isKept) : allocator_(allocator), isKept_(isKept) {}
  // Writes the index. Or deletes the file, if it was made for this storage or proved to be one: when it is not
  // kept, or there is no room for its first index.
  ~StorageFile();
  StorageFile(const StorageFile&) = delete;
  StorageFile& operator=(const StorageFile&) = delete;

  [[nodiscard]] OSErr make(const FSRef& folder, std::u16string_view name);
  [[nodiscard]] OSErr open(const FSRef& folder, std::u16string_view name);

  [[nodiscard]] OSErr set(std::int64_t time, std::int32_t index, MRDataRef data);
  [[nodiscard]] OSErr find(std::int64_t from, ICMMultiPassStorageStep step, std::int64_t* time) const;
  [[nodiscard]] OSErr copy(std::int64_t time, std::int32_t index, MRDataRef* data) const;

  MRStringRef copyDescription() const;

 private:
  // As in the index.
  struct Piece {
    Big<std::int64_t> time, index, offset, size;
  };
  using Pieces = std::vector<Piece>;

  Pieces::const_iterator placeOf(std::int64_t time, std::int32_t index) const;
  bool isAt(Pieces::const_iterator place, std::int64_t time, std::int32_t index) const;
  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, std::size_t size) const;
  [[nodiscard]] OSErr write(std::int64_t offset, const void* bytes, std::size_t size) const;
  [[nodiscard]] OSErr readIndex();
  [[nodiscard]] OSErr readPieces(std::int64_t offset, std::int64_t size, std::int64_t dataEnd);
  [[nodiscard]] OSErr closeArea();
  [[nodiscard]] OSErr writeIndex();

  MRAllocatorRef allocator_;
  bool isKept_, isOurs_ = false;
  FSRef file_{};
  std::int16_t fork_ = 0;
  std::int64_t area_ = 0;      // where the open 'wide' lies; 0: none is open
  std::int64_t oldIndex_ = 0;  // 0: none
  std::int64_t end_ = 0;       // where the next piece goes
  Pieces pieces_;              // by time, then by index
};
