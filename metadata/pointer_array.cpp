/*
 * Keeps a growable list of words in one zero-filled block and replaces the block with a larger one
 * when it is full. An array that begins at 1 is the same structure with its count started at 1, so
 * place 0 is occupied but refused by index checks and skipped by searches. Setting a value behind
 * the last one goes through the append path, which is where the block grows.
 */
#include "metadata/pointer_array.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "kinemo/memory.h"

namespace {

constexpr std::uint32_t growth = 10;

Word* newValues(std::uint32_t capacity) {
  return static_cast<Word*>(KMCallocWithError(capacity, sizeof(Word), nullptr));
}

OSErr makeRoomForOne(KMArray& array) {
  if (array.count < array.capacity) return noErr;
  // Grows by half, but by at least 10: a capacity of 10 becomes 20, then 30, 45 and 67.
  const std::uint32_t more = std::max(growth, array.capacity / 2);
  if (array.capacity > UINT32_MAX - more) return memFullErr;
  Word* const values = newValues(array.capacity + more);
  // Nothing has been changed up to here, so after a failure the old block and its values are still
  // good.
  if (!values) return memFullErr;
  std::copy_n(array.values, array.count, values);
  std::free(std::exchange(array.values, values));
  array.capacity += more;
  return noErr;
}

// The places that are asked for and there: [first, end).
struct Places {
  std::uint32_t first, end;
  Places(const KMArray& array, std::uint32_t start, std::uint32_t count)
      : first(start == 0 && array.isOneBased ? 1 : start),
        end(static_cast<std::uint32_t>(std::min<std::uint64_t>(array.count, std::uint64_t{first} + count))) {}
};

}  // namespace

OSErr KMArrayNew(std::uint32_t capacity, KMArray** array) {
  if (capacity == 0) capacity = growth;
  const auto made = static_cast<KMArray*>(KMCallocWithError(1, sizeof(KMArray), nullptr));
  if (made) *made = {newValues(capacity), capacity, 0, false};
  const bool isWhole = made && made->values;
  if (!isWhole) std::free(made);
  *array = isWhole ? made : nullptr;
  return isWhole ? noErr : memFullErr;
}
// The unused place takes up capacity: with 10 places, 9 values fit before the array grows.
OSErr KMArrayNewOneBased(std::uint32_t capacity, KMArray** array) {
  const OSErr error = KMArrayNew(capacity, array);
  if (error != noErr) return error;
  (*array)->isOneBased = true;
  (*array)->count = 1;
  return noErr;
}
OSErr KMArrayDispose(KMArray* array) {
  if (!array) return paramErr;
  std::free(array->values);
  std::free(array);
  return noErr;
}

// The flag counts as 1 or 0, so the unused place is left out.
std::uint32_t KMArrayGetCount(const KMArray* array) { return array ? array->count - array->isOneBased : 0; }

OSErr KMArrayGetValueAtIndex(const KMArray* array, std::uint32_t index, Word* value) {
  if (!array || !value || index >= array->count || (index == 0 && array->isOneBased)) return paramErr;
  *value = array->values[index];
  return noErr;
}

OSErr KMArraySetValueAtIndex(KMArray* array, std::uint32_t index, Word value) {
  if (!array || index > array->count || (index == 0 && array->isOneBased)) return paramErr;
  if (index == array->count) return KMArrayAppendValue(array, value, nullptr);
  array->values[index] = value;
  return noErr;
}
OSErr KMArrayMakeEmptyAtIndex(KMArray* array, std::uint32_t index) {
  return KMArraySetValueAtIndex(array, index, 0);
}

OSErr KMArrayAppendValue(KMArray* array, Word value, std::uint32_t* index) {
  if (!array) return paramErr;
  if (const OSErr error = makeRoomForOne(*array)) return error;
  if (index) *index = array->count;
  array->values[array->count++] = value;
  return noErr;
}

OSErr KMArrayRemoveAllValues(KMArray* array) {
  if (!array) return paramErr;
  std::fill_n(array->values, array->count, Word(0));
  // The block keeps its capacity, and an array from 1 gets its unused place back.
  array->count = array->isOneBased;
  return noErr;
}

OSErr KMArrayGetFirstIndexOfValue(const KMArray* array, std::uint32_t first, std::uint32_t count, Word value,
                                  std::uint32_t* index) {
  if (!array || !index) return paramErr;
  const Places places(*array, first, count);
  for (std::uint32_t i = places.first; i < places.end; ++i) {
    if (array->values[i] != value) continue;
    *index = i;
    break;
  }
  return noErr;
}

OSErr KMArrayApplyFunction(const KMArray* array, std::uint32_t first, std::uint32_t count,
                           void (*function)(Word value, Word refCon), Word refCon) {
  // Unlike the other calls, this one takes NULL as nothing to do.
  if (!array || !function) return noErr;
  const Places places(*array, first, count);
  // The end is fixed before the first call, so values that the function appends are not visited.
  for (std::uint32_t i = places.first; i < places.end; ++i) function(array->values[i], refCon);
  return noErr;
}
