// Records that procedures of clients may dispose of while an operation still works on them.
#pragma once

#include <atomic>
#include <new>

#include "host/memory.h"

// What such a record derives from. Whoever made it holds it once.
struct KeptRecord {
  std::atomic<std::int32_t> holders{1};
};

// NULL when memory is short.
template <typename Record>
Record* makeRecord() {
  Ptr block = QRMemNewPtrClear(sizeof(Record));
  return block ? new (block) Record{} : nullptr;
}

// Disposes of a fixed block, whose address serves another one only when four thousand others were given up
// after it: who kept it for too long must not take that one for his own.
void QRMemRetirePtr(void* block);

// What records derive from that are made with `new`, and looked up by their address.
struct RetiredLate {
  static void* operator new(std::size_t size) {
    if (void* const block = operator new(size, std::nothrow)) return block;
    throw std::bad_alloc();
  }
  static void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return QRMemNewPtr(static_cast<Size>(size));
  }
  static void operator delete(void* block) { QRMemRetirePtr(block); }
};

// Gives the record up; the last holder frees it.
template <typename Record>
void letGo(Record* record) {
  if (--record->holders > 0) return;
  record->~Record();
  QRMemRetirePtr(record);
}

// Holds a record, or NULL, until the end of the scope.
template <typename Record>
class Kept {
 public:
  Kept() = default;
  explicit Kept(Record& record) : record_(&record) { ++record.holders; }
  explicit Kept(Record* record) : record_(record) {
    if (record_) ++record_->holders;
  }
  Kept(Kept&& other) noexcept : record_(other.record_) { other.record_ = nullptr; }
  Kept& operator=(Kept&& other) noexcept {
    std::swap(record_, other.record_);
    return *this;
  }
  ~Kept() {
    if (record_) letGo(record_);
  }

  Record* get() const { return record_; }
  Record* operator->() const { return record_; }
  explicit operator bool() const { return record_; }

 private:
  Record* record_ = nullptr;
};
