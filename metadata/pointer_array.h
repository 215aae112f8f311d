// A small growable array of addresses or numbers, which it never looks into. It begins at 0, or at 1 for
// those who use the index as an identifier: place 0 is then never used.
#pragma once

#include <memory>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/word.h"

struct KMArray {
  Word* values;
  std::uint32_t capacity, count;  // the unused place 0 counts too
  bool isOneBased;
};

// A capacity of 0 stands for 10; the array grows by itself. memFullErr, and NULL for the array.
[[nodiscard]] OSErr KMArrayNew(std::uint32_t capacity, KMArray** array);
[[nodiscard]] OSErr KMArrayNewOneBased(std::uint32_t capacity, KMArray** array);
[[nodiscard]] OSErr KMArrayDispose(KMArray* array);

// All of these answer paramErr for NULL and for an index that is not there, and change nothing after an
// error.
std::uint32_t KMArrayGetCount(const KMArray* array);  // 0 for NULL
[[nodiscard]] OSErr KMArrayGetValueAtIndex(const KMArray* array, std::uint32_t index, Word* value);
// The index behind the last value appends.
[[nodiscard]] OSErr KMArraySetValueAtIndex(KMArray* array, std::uint32_t index, Word value);
// The place stays and holds 0.
[[nodiscard]] OSErr KMArrayMakeEmptyAtIndex(KMArray* array, std::uint32_t index);
[[nodiscard]] OSErr KMArrayAppendValue(KMArray* array, Word value, std::uint32_t* index);
[[nodiscard]] OSErr KMArrayRemoveAllValues(KMArray* array);

// These look at no more than `count` places from the first one on. `index` stays as it is when the value is
// not there, which is no error.
[[nodiscard]] OSErr KMArrayGetFirstIndexOfValue(const KMArray* array, std::uint32_t first,
                                                std::uint32_t count, Word value, std::uint32_t* index);
[[nodiscard]] OSErr KMArrayApplyFunction(const KMArray* array, std::uint32_t first, std::uint32_t count,
                                         void (*function)(Word value, Word refCon), Word refCon);

struct DisposesArray {
  void operator()(KMArray* array) const { dropError("it is there", KMArrayDispose(array)); }
};
using OwnedArray = std::unique_ptr<KMArray, DisposesArray>;
