// A document with the memory that its records and texts lie in.
#pragma once

#include <memory_resource>
#include <span>
#include <string_view>

#include "host/memory.h"
#include "kinemo/xml_document.h"

class Document : public XMLDocument {
 public:
  explicit Document(bool hasPositions) : XMLDocument{} {
    const std::uint32_t mark = hasPositions ? xmlPositionsMark : 0;
    QRMemPtrToHand(&mark, &storage, sizeof mark);
  }
  ~Document() { QRMemDisposeHandle(storage); }
  Document(const Document&) = delete;
  Document& operator=(const Document&) = delete;

  // Both have a position in the 4 bytes in front of them.
  const char* keep(std::string_view text, std::uint32_t position) {
    char* kept = allocate(text.size() + 1, position);
    kept[text.copy(kept, text.size())] = 0;
    return kept;
  }
  // An array, with an empty record behind the last one.
  template <typename Record>
  const Record* keep(std::span<const Record> records, std::uint32_t position) {
    auto* kept = reinterpret_cast<Record*>(allocate((records.size() + 1) * sizeof(Record), position));
    *std::uninitialized_copy(records.begin(), records.end(), kept) = Record{};
    return kept;
  }

 private:
  char* allocate(std::size_t size, std::uint32_t position) {
    constexpr std::size_t front = alignof(XMLContent);
    static_assert(front >= sizeof position);
    char* block = static_cast<char*>(memory_.allocate(front + size, front)) + front;
    std::memcpy(block - sizeof position, &position, sizeof position);
    return block;
  }

  std::pmr::monotonic_buffer_resource memory_;
};
