/*
 * Reads resource files into records and writes records back. Reading checks the header, loads the
 * table of entries and then fetches each name and its data from the offsets in the table, with
 * every read held against the length that the file had when it was opened. Writing lays out the
 * header, the table and then the names and data in one string, which Replacement puts in the place
 * of the old file. Both directions depend on the same 24-byte structures and on offsets that count
 * from the start of the file.
 */
#include "host/resources/format.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "host/files/descriptor.h"
#include "host/files/open_references.h"
#include "host/files/replacement.h"
#include "host/files/side_files.h"

namespace {

constexpr std::uint32_t version = 1;

// An open file whose every read is checked against its length.
class Source {
 public:
  OSErr open(const std::string& path) {
    file_ = openFile(path.c_str(), O_RDONLY);
    struct stat info;
    if (!file_ && errno == EINVAL) return eofErr;  // a pipe or a folder
    if (!file_ || fstat(*file_, &info) != 0) return errorFromErrno(errno);
    length_ = static_cast<std::uint64_t>(info.st_size);
    return noErr;
  }
  std::uint64_t length() const { return length_; }

  OSErr read(std::uint64_t offset, void* to, std::uint64_t count) const {
    // Compares by subtraction, so that no sum can overflow. With a length of 100, ten bytes at
    // offset 95 fail because 95 is more than 90.
    if (count > length_ || offset > length_ - count) return eofErr;
    for (auto* at = static_cast<char*>(to); count > 0;) {
      // pread may give fewer bytes than asked for, so the loop goes on from where it stopped, and
      // a call that a signal broke off is repeated.
      const ssize_t got = pread(*file_, at, count, static_cast<off_t>(offset));
      if (got < 0 && errno == EINTR) continue;
      if (got < 0) return errorFromErrno(errno);
      if (got == 0) return eofErr;  // it was cut meanwhile
      at += got;
      offset += static_cast<std::uint64_t>(got);
      count -= static_cast<std::uint64_t>(got);
    }
    return noErr;
  }
  OSErr read(std::uint64_t offset, std::string* to, std::uint64_t count) const {
    // Checked before the resize, so that a damaged length cannot ask for more memory than the file
    // is long.
    if (count > length_) return eofErr;
    to->resize(count);
    return read(offset, to->data(), count);
  }

 private:
  Descriptor file_;
  std::uint64_t length_ = 0;
};

OSErr readHeader(const Source& source, ResourceFileHeader* header) {
  const OSErr error = source.read(0, header, sizeof *header);
  if (error != noErr) return error;
  return header->tag == resourceFileTag && header->version == version ? noErr : eofErr;
}

}  // namespace

const Resource* ResourceFile::find(OSType wanted, std::int16_t id) const {
  const auto found = std::find_if(resources.begin(), resources.end(),
                                  [&](const Resource& each) { return each.type == wanted && each.id == id; });
  return found == resources.end() ? nullptr : &*found;
}

// The length is set on failure too; it is 0 when the file could not be opened.
OSErr readResourceFileHeader(const std::string& path, ResourceFileHeader* header, std::uint64_t* length) {
  Source source;
  const OSErr error = source.open(path);
  *length = source.length();
  return error != noErr ? error : readHeader(source, header);
}

// When opening or the header fails, *file is untouched, which addFork relies on for a missing
// file. A later failure can leave it partly filled.
OSErr readResourceFile(const std::string& path, ResourceFile* file) {
  return withoutExceptions([&]() -> OSErr {
    Source source;
    ResourceFileHeader header;
    if (const OSErr error = source.open(path)) return error;
    if (const OSErr error = readHeader(source, &header)) return error;
    // Widened before multiplying: in 32 bits, 178956971 entries of 24 bytes would wrap around to
    // 8.
    const std::uint64_t tableLength = std::uint64_t{header.count} * sizeof(ResourceFileEntry);
    if (tableLength > source.length()) return eofErr;
    std::vector<ResourceFileEntry> table(header.count);
    if (const OSErr error = source.read(sizeof header, table.data(), tableLength)) return error;

    *file = {header.type, header.creator, (header.flags & resourceFileHasFork) != 0, {}};
    // A budget for all names and data together, so that entries pointing at the same bytes cannot
    // multiply the memory used. A file of 1000 bytes with ten entries has 760 left; if each claims
    // 300, the third one fails.
    std::uint64_t left = source.length() - tableLength;
    for (const ResourceFileEntry& entry : table) {
      const std::uint64_t needed = std::uint64_t{entry.nameLength} + entry.length;
      // 255 is the most that the length byte of a Str255 can tell.
      if (entry.nameLength > 255 || needed > left) return eofErr;
      left -= needed;
      Resource& resource =
          file->resources.emplace_back(Resource{entry.type, entry.id, entry.attributes, {}, {}});
      if (const OSErr error = source.read(entry.nameOffset, &resource.name, entry.nameLength)) return error;
      if (const OSErr error = source.read(entry.offset, &resource.bytes, entry.length)) return error;
    }
    return noErr;
  });
}

OSErr resourceFileBytes(const ResourceFile& file, std::string* bytes) {
  const std::size_t tableLength = file.resources.size() * sizeof(ResourceFileEntry);
  std::uint64_t length = sizeof(ResourceFileHeader) + tableLength;
  for (const Resource& resource : file.resources) length += resource.name.size() + resource.bytes.size();
  // Every offset and length in the format has 32 bits, so this one check also keeps the casts
  // below from losing anything.
  if (length > std::numeric_limits<std::uint32_t>::max()) return dskFulErr;

  const ResourceFileHeader header{
      resourceFileTag, version,      file.hasFork ? resourceFileHasFork : 0,
      file.type,       file.creator, static_cast<std::uint32_t>(file.resources.size())};
  bytes->clear();
  bytes->reserve(length);
  bytes->append(reinterpret_cast<const char*>(&header), sizeof header);
  // The first name follows the table. With two resources that is 24 + 48 = 72; a name of 5 bytes
  // puts its data at 77, and 10 bytes of data put the next name at 87.
  std::uint32_t offset = static_cast<std::uint32_t>(sizeof header + tableLength);
  for (const Resource& resource : file.resources) {
    const auto nameLength = static_cast<std::uint32_t>(resource.name.size());
    const auto dataLength = static_cast<std::uint32_t>(resource.bytes.size());
    const ResourceFileEntry entry{resource.type, resource.id,         resource.attributes, offset,
                                  nameLength,    offset + nameLength, dataLength};
    bytes->append(reinterpret_cast<const char*>(&entry), sizeof entry);
    offset += nameLength + dataLength;
  }
  // Must keep the order in which the offsets were given out: each name, then its data.
  for (const Resource& resource : file.resources) bytes->append(resource.name).append(resource.bytes);
  return noErr;
}

OSErr writeResourceFile(const std::string& path, const ResourceFile& file, WritingRight* right) {
  std::string bytes;
  Replacement written;
  if (const OSErr error = resourceFileBytes(file, &bytes)) return error;
  if (const OSErr error = written.begin(path, false, fileOfSideFile(path))) return error;
  if (const OSErr error = written.write(bytes)) return error;
  WritingRight newRight;
  if (right) {
    // Taken on the new file before it moves into place, so that at no moment the file at this path
    // is without its holder's right.
    if (const OSErr error = WritingRight::take(written.path(), true, &newRight)) return error;
  }
  const OSErr error = written.takePlace();
  // The old right is replaced only on success; after a failure the caller still holds the one for
  // the old file.
  if (right && error == noErr) *right = std::move(newRight);
  return error;
}
