/*
 * Keeps ordered rows of pointers whose retaining, releasing, comparing and describing is left to
 * the client's element procedures. An immutable array has its values right behind the object in
 * one allocation, while a mutable one keeps them in a row of its own that can grow. Since an
 * element procedure may change the array it is called for, changes follow one order: retain the
 * new value, then look at the count and alter the row, and release the old value last. Sorting
 * works on copies for the same reason.
 */
#include "host/mirel/array.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "host/errors.h"
#include "host/mirel/collection.h"

struct MRArray : MRObject {
  Row<const void*> values;
  Elements elements;

  // MRArrayCreate points items behind the object even for a count of 0 and sets the capacity to 0,
  // and that pair is the mark of an immutable array.
  bool isImmutable() const { return values.items && values.capacity == 0; }
};

namespace {

// The array is empty before the first value goes.
void removeAll(MRArray& array) {
  // The old row is detached first, so a release procedure that reads or fills the array meets a
  // different row from the one walked here.
  const Row<const void*> old = std::exchange(array.values, {});
  for (MRIndex i = 0; i < old.count; ++i) array.elements.release(old.items[i]);
  Row<const void*>(old).free(array.allocator);
}

void finalizeArray(void* object) { removeAll(*static_cast<MRArray*>(object)); }

bool equalArrays(MRTypeRef a, MRTypeRef b) {
  const MRArrayRef left = static_cast<MRArrayRef>(a), right = static_cast<MRArrayRef>(b);
  if (left->values.count != right->values.count) return false;
  for (MRIndex i = 0; i < left->values.count; ++i) {
    // The checked getter gives NULL for an index that has gone out of range, so an equal procedure
    // that shortens an array causes no read past its end. Only the left array's procedure is
    // asked.
    if (!left->elements.equal(MRArrayGetValueAtIndex(left, i), MRArrayGetValueAtIndex(right, i)))
      return false;
  }
  return true;
}

MRHashCode hashArray(MRTypeRef object) {
  // Equal arrays have equal counts, so the count alone keeps the rule that equal objects hash
  // alike. Arrays of the same length all collide.
  return static_cast<MRHashCode>(MRArrayGetCount(static_cast<MRArrayRef>(object)));
}

// "(first, second)"
MRStringRef describeArray(MRTypeRef object) {
  const MRArrayRef array = static_cast<MRArrayRef>(object);
  TextBuilder text;
  text.add(u"(");
  for (MRIndex i = 0; i < array->values.count; ++i) {
    if (i > 0) text.add(u", ");
    array->elements.describe(array->values.items[i], text);
  }
  text.add(u")");
  return text.string(nullptr);
}

// Merging, written out because a comparison that contradicts itself must not lead out of the range, as it may
// with the standard library.
void sort(const void** values, const void** spare, std::size_t count, MRComparison comparison,
          void* context) {
  if (count < 2) return;
  const std::size_t half = count / 2;
  sort(values, spare, half, comparison, context);
  sort(values + half, spare, count - half, comparison, context);
  std::size_t left = 0, right = half;
  for (std::size_t i = 0; i < count; ++i) {
    // The bounds are tested before the comparison is asked, so both indexes stay inside their
    // halves whatever it answers. Merging {3} with {1, 2} takes 1, then 2, and then 3 without a
    // call because the right half is used up. Taking the left value on a tie keeps equal values in
    // their former order.
    const bool takeLeft =
        right == count || (left < half && comparison(values[left], values[right], context) <= 0);
    spare[i] = values[takeLeft ? left++ : right++];
  }
  std::copy(spare, spare + count, values);
}

}  // namespace

constinit const MRRuntimeClass arrayClass{.name = "MRArray",
                                          .finalize = finalizeArray,
                                          .equal = equalArrays,
                                          .hash = hashArray,
                                          .copyDebugDescription = describeArray};

MRTypeID MRArrayGetTypeID() { return arrayType; }

MRArrayRef MRArrayCreate(MRAllocatorRef allocator, const void* const* values, MRIndex count,
                         const MRElementProcedures* procedures) {
  if (count < 0 || (count > 0 && !values)) return nullptr;
  // The sum is formed in 64 bits and checked before it is narrowed to Size. With pointers of 4
  // bytes and a PTRDIFF_MAX of 2147483647, a count of 536870912 already needs 2147483648 bytes and
  // is refused. The MRObject part is left out because MRRuntimeCreateInstance adds it.
  const std::int64_t room =
      std::int64_t{count} * Size{sizeof(void*)} + Size{sizeof(MRArray) - sizeof(MRObject)};
  if (room > PTRDIFF_MAX) return nullptr;
  auto* array = static_cast<MRArray*>(MRRuntimeCreateInstance(allocator, arrayType, static_cast<Size>(room)));
  if (!array) return nullptr;
  array->elements = Elements::of(array->allocator, procedures);
  array->values = {reinterpret_cast<const void**>(array + 1), count, 0};
  for (MRIndex i = 0; i < count; ++i) array->values.items[i] = array->elements.retain(values[i]);
  return array;
}

MRArrayRef MRArrayCreateCopy(MRAllocatorRef allocator, MRArrayRef array) {
  if (!array) return nullptr;
  // Sharing needs both conditions: a mutable array could change under the holder of the copy, and
  // another allocator was asked for expressly.
  if (array->isImmutable() && array->allocator == (allocator ? allocator : &defaultAllocator))
    return MRRetain(array);
  return MRArrayCreate(allocator, array->values.items, array->values.count, &array->elements.procedures);
}

MRMutableArrayRef MRArrayCreateMutable(MRAllocatorRef allocator, MRIndex capacity,
                                       const MRElementProcedures* procedures) {
  auto* array = createInstance<MRArray>(allocator, arrayType);
  if (!array) return nullptr;
  array->elements = Elements::of(array->allocator, procedures);
  if (array->values.reserve(array->allocator, capacity)) return array;
  MRRelease(array);
  return nullptr;
}

MRMutableArrayRef MRArrayCreateMutableCopy(MRAllocatorRef allocator, MRArrayRef array) {
  if (!array) return nullptr;
  const MRMutableArrayRef copy =
      MRArrayCreateMutable(allocator, array->values.count, &array->elements.procedures);
  for (MRIndex i = 0; copy && i < array->values.count; ++i) MRArrayAppendValue(copy, array->values.items[i]);
  return copy;
}

MRIndex MRArrayGetCount(MRArrayRef array) { return array ? array->values.count : 0; }

const void* MRArrayGetValueAtIndex(MRArrayRef array, MRIndex index) {
  return array && index >= 0 && index < array->values.count ? array->values.items[index] : nullptr;
}

void MRArrayGetValues(MRArrayRef array, MRRange range, const void** out) {
  range = array->values.cut(range);
  std::copy_n(array->values.items + range.location, range.length, out);
}

MRIndex MRArrayGetFirstIndexOfValue(MRArrayRef array, const void* value) {
  for (MRIndex i = 0; i < array->values.count; ++i) {
    if (array->elements.equal(array->values.items[i], value)) return i;
  }
  return -1;
}

void MRArrayAppendValue(MRMutableArrayRef array, const void* value) {
  const void* kept = array->elements.retain(value);
  // The count is read after retain has run, as retain may have changed it. When the row cannot
  // grow, the value just retained is given back.
  if (!array->values.replace(array->allocator, {array->values.count, 0}, &kept, 1))
    array->elements.release(kept);
}

void MRArrayInsertValueAtIndex(MRMutableArrayRef array, MRIndex index, const void* value) {
  const void* kept = array->elements.retain(value);
  // An index equal to the count is a valid place and appends. The test comes after retain so that
  // it sees the present count.
  const bool isPlace = index >= 0 && index <= array->values.count;
  if (!isPlace || !array->values.replace(array->allocator, {index, 0}, &kept, 1))
    array->elements.release(kept);
}

void MRArraySetValueAtIndex(MRMutableArrayRef array, MRIndex index, const void* value) {
  if (index == array->values.count) return MRArrayAppendValue(array, value);
  const void* kept = array->elements.retain(value);
  // After the swap, kept is the value that was replaced; with an index out of range it is still
  // the new one. Either way the single release below balances the books.
  if (index >= 0 && index < array->values.count) std::swap(kept, array->values.items[index]);
  array->elements.release(kept);
}

void MRArrayRemoveValueAtIndex(MRMutableArrayRef array, MRIndex index) {
  if (index < 0 || index >= array->values.count) return;
  const void* old = array->values.items[index];
  array->values.replace(array->allocator, {index, 1}, nullptr, 0);
  // The value has left the row by now, so a release procedure that looks at the array does not
  // find it there.
  array->elements.release(old);
}

void MRArrayRemoveAllValues(MRMutableArrayRef array) { removeAll(*array); }

void MRArrayExchangeValues(MRMutableArrayRef array, MRIndex a, MRIndex b) {
  const MRIndex count = array->values.count;
  if (a < 0 || a >= count || b < 0 || b >= count) return;
  std::swap(array->values.items[a], array->values.items[b]);
}

void MRArraySortValues(MRMutableArrayRef array, MRRange range, MRComparison comparison, void* context) {
  withoutExceptions([&] {
    range = array->values.cut(range);
    const void** first = array->values.items + range.location;
    // The comparison sees only copies being sorted, so it cannot pull the row away from under the
    // merge. The second use of this copy is to tell afterwards whether the array was changed
    // meanwhile.
    const std::vector<const void*> before(first, first + range.length);
    std::vector<const void*> sorted = before, spare = before;
    sort(sorted.data(), spare.data(), sorted.size(), comparison, context);

    // When the comparison has changed the array, the order is its business.
    first = array->values.items + range.location;
    // The range is checked against the present count first, so that std::equal does not read
    // beyond a row that has become shorter.
    const bool unchanged =
        array->values.cut(range) == range && std::equal(before.begin(), before.end(), first);
    if (unchanged) std::copy(sorted.begin(), sorted.end(), first);
  });
}

// Finds the first index in the range whose value does not compare below the one sought, which is
// the end of the range when all do. The range must already be in the order of this comparison. In
// {10, 20, 20, 30}, looking for 20 tries indexes 2, 1 and 0 and answers 1; looking for 40 answers
// 4.
MRIndex MRArrayBinarySearch(MRArrayRef array, MRRange range, const void* value, MRComparison comparison,
                            void* context) {
  range = array->values.cut(range);
  MRIndex first = range.location, last = range.location + range.length;
  while (first < last) {
    const MRIndex middle = first + (last - first) / 2;
    if (comparison(MRArrayGetValueAtIndex(array, middle), value, context) < 0) {
      first = middle + 1;
    } else {
      last = middle;
    }
  }
  return first;
}
