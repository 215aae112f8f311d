// The media information atom 'minf', in which a media is stored with its movie:
//
//   minf
//     vmhd | smhd | gmhd { gmin ... } settings: video, sound, everything else, which may have more of its own
//     hdlr                            the kind of data handler
//     dinf { dref dmrk dnew }         data references, marks in other files, and new files for data
//     stbl                            samples
//       stsd                          descriptions
//       stts ctts cslg                durations, display offsets, and how far these reach
//       stss stps                     sync samples; without stss all are
//       stsc stsz stco | co64         chunks, sizes, where the chunks lie
//
// An atom begins with its size and type; most go on with four bytes of version and flags. All numbers are
// big-endian.
#pragma once

#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "host/file_identity.h"
#include "host/types.h"
#include "kinemo/own_plug_ins/clip_marks.h"

struct AtomHead {
  Big<std::uint32_t> size;
  Big<OSType> type;
};

struct GraphicsSettings {  // in 'vmhd'; 'gmin' has the balance and two further bytes behind them
  Big<std::uint16_t> mode;
  Big<std::uint16_t> red, green, blue;
};

struct StoredDescription {  // in 'hdlr', with a name behind it, length byte first
  Big<OSType> type, subtype, manufacturer;
  Big<std::uint32_t> flags, flagsMask;
};

struct DisplayRange {  // in 'cslg'
  Big<std::int32_t> shift, leastOffset, greatestOffset, displayStart, displayEnd;
};

struct CountedValue {  // in 'stts' and 'ctts': samples that have the same duration or display offset
  Big<std::uint32_t> count;
  Big<std::int32_t> value;
};

// In 'stsz', of sound: how large the samples of a chunk are follows from their description, which says how many share a
// packet, or how large one is.
inline constexpr std::uint32_t sizeAsDescribed = 1;

struct ChunkRun {  // in 'stsc': from this chunk on
  Big<std::uint32_t> firstChunk, samplesPerChunk, description;
};

struct StoredMark {  // in 'dmrk'
  Big<std::int16_t> dataRef;
  ClipMark mark;
};

struct StoredNewFile {  // in 'dnew'; number 0: the film does not know the file, though it has seen its bytes
  Big<std::uint16_t> dataRef;
  Big<std::uint64_t> number;
  Big<std::int64_t> seconds;
  Big<std::uint32_t> nanoseconds;

  FileIdentity identity() const { return {number, seconds, nanoseconds}; }
};

// Builds atoms into a string of bytes.
class AtomBuilder {
 public:
  template <typename Record>
  void put(const Record& record) {
    bytes_.append(reinterpret_cast<const char*>(&record), sizeof record);
  }
  void putNumber(std::uint32_t number) { put(Big<std::uint32_t>(number)); }
  void putBytes(const void* bytes, std::size_t size) { bytes_.append(static_cast<const char*>(bytes), size); }

  void makeRoom(std::size_t size) { bytes_.reserve(bytes_.size() + size); }

  // An atom around what the function puts.
  template <typename Contents>
  void atom(OSType type, Contents contents) {
    const std::size_t start = bytes_.size();
    put(AtomHead{0, type});
    contents();
    reinterpret_cast<AtomHead*>(bytes_.data() + start)->size =
        static_cast<std::uint32_t>(bytes_.size() - start);
  }
  // The same for an atom that has a version, which is always 0, and flags.
  template <typename Contents>
  void fullAtom(OSType type, std::uint32_t flags, Contents contents) {
    atom(type, [&] {
      putNumber(flags);
      contents();
    });
  }
  // A full atom that says how many records follow.
  template <typename Records>
  void listAtom(OSType type, const Records& records) {
    fullAtom(type, 0, [&] {
      putNumber(static_cast<std::uint32_t>(records.size()));
      putBytes(records.data(), records.size() * sizeof(*records.data()));
    });
  }

  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

// Bytes that are taken from the front. What is missing reads as 0 and is remembered.
class AtomReader {
 public:
  AtomReader() = default;
  explicit AtomReader(std::string_view bytes) : bytes_(bytes) {}

  template <typename Record>
  Record take() {
    Record record{};
    if (bytes_.size() < sizeof record) {
      isShort_ = true;
      bytes_ = {};
    } else {
      std::memcpy(&record, bytes_.data(), sizeof record);
      bytes_.remove_prefix(sizeof record);
    }
    return record;
  }
  std::uint32_t takeNumber() { return take<Big<std::uint32_t>>(); }

  // The next atom without its head; nothing at the end, and when its size is wrong.
  struct Atom {
    OSType type;
    std::string_view contents;
  };
  std::optional<Atom> takeAtom() {
    if (bytes_.size() < sizeof(AtomHead)) return std::nullopt;
    AtomHead head;
    std::memcpy(&head, bytes_.data(), sizeof head);
    const std::uint32_t size = head.size;
    if (size < sizeof head || size > bytes_.size()) {
      isShort_ = true;
      return std::nullopt;
    }
    const std::string_view contents = bytes_.substr(sizeof head, size - sizeof head);
    bytes_.remove_prefix(size);
    return Atom{head.type, contents};
  }

  std::string_view rest() const { return bytes_; }
  bool isShort() const { return isShort_; }

 private:
  std::string_view bytes_;
  bool isShort_ = false;
};
