/*
 * Writes statistics into a container as a small tree of atoms: one atom for each statistic under
 * its parent, with child atoms for format, value, name and units. The insert calls find the
 * statistic's atom by its type or make it, so a repeated call refreshes the value, while format,
 * name and units stay as first written. KMSInsertStatWithParams runs the single calls in the order
 * value, name, units, as the flags ask. KMSMemAllocGetStats feeds it three counters of the
 * streaming memory.
 */
#include "streaming/statistics.h"

#include <algorithm>

#include "foundation/atoms.h"
#include "host/errors.h"
#include "host/given_bytes.h"
#include "host/memory.h"
#include "streaming/memory.h"

namespace {

// Looks at the first child of the type only and adds one without data if there is none. isNew is
// set before the insertion, so it says that the atom was missing even if the insertion then fails.
OSErr getOrMake(KMAtomContainer container, KMAtom parent, OSType type, KMAtom* atom, bool* isNew = nullptr) {
  *atom = KMFindChildByIndex_priv(container, parent, type, 1, nullptr);
  if (isNew) *isNew = *atom == 0;
  return *atom ? noErr : KMInsertChild_priv(container, parent, type, 0, 0, 0, nullptr, atom);
}

// Texts and codes are written once.
OSErr describe(KMAtomContainer container, KMAtom statistic, OSType type, const void* data,
               std::uint32_t size) {
  KMAtom atom = 0;
  bool isNew = false;
  const OSErr error = getOrMake(container, statistic, type, &atom, &isNew);
  // An atom that was there already keeps its data, even if the new data differ, and that is no
  // error.
  if (error != noErr || !isNew) return error;
  return KMSetAtomData_priv(container, atom, static_cast<std::int32_t>(size), data);
}
OSErr describe(KMAtomContainer container, KMAtom statistic, OSType type, Big<OSType> code) {
  return describe(container, statistic, type, &code, sizeof code);
}

}  // namespace

OSErr KMSGetOrMakeStatAtomForStream(KMAtomContainer container, KMSStream stream, KMAtom* atom) {
  return withoutExceptions([&]() -> OSErr {
    if (!atom) return paramErr;
    // The stream itself serves as the ID, so asking again for the same stream finds its atom
    // instead of adding a second one.
    const KMAtomID id = static_cast<KMAtomID>(stream);
    *atom = KMFindChildByID_priv(container, rootAtom, 'strm', id, nullptr);
    return *atom ? noErr : KMInsertChild_priv(container, rootAtom, 'strm', id, 0, 0, nullptr, atom);
  });
}

OSErr KMSInsertStatistic(KMAtomContainer container, KMAtom parent, OSType type, const void* data,
                         std::uint32_t size, OSType format, std::uint32_t flags) {
  // kmsStatHasAll wins: together with kmsStatOnlyUpdates it still makes a statistic that is
  // missing.
  if (flags & kmsStatHasAll) flags &= ~(kmsStatWithoutData | kmsStatOnlyUpdates);
  // A missing statistic is passed over with noErr, so the result does not tell whether anything
  // was written.
  if (flags & kmsStatOnlyUpdates && !KMFindChildByIndex_priv(container, parent, type, 1, nullptr))
    return noErr;
  // Set up before the first atom is inserted and read through given afterwards. Keep this order,
  // as the container changes in between.
  const GivenBytes given(container, data, static_cast<Size>(size));
  KMAtom statistic = 0, value = 0;
  OSErr error = getOrMake(container, parent, type, &statistic);
  if (error != noErr || flags & kmsStatWithoutData) return error;
  // A later call with another format replaces the value but not the format, so a statistic has to
  // keep the format it began with.
  error = describe(container, statistic, 'frmt', format);
  if (error == noErr) error = getOrMake(container, statistic, 'data', &value);
  return error != noErr ? error
                        : KMSetAtomData_priv(container, value, static_cast<std::int32_t>(size), given.get());
}

// Makes the statistic if it is missing. It knows no flags, so a caller that wants only updates has
// to look first.
OSErr KMSInsertStatisticName(KMAtomContainer container, KMAtom parent, OSType type, const char* name,
                             std::uint32_t length) {
  const GivenBytes given(container, name, static_cast<Size>(length));
  KMAtom statistic = 0;
  const OSErr error = getOrMake(container, parent, type, &statistic);
  return error != noErr ? error : describe(container, statistic, 'name', given.get(), length);
}

OSErr KMSInsertStatisticUnits(KMAtomContainer container, KMAtom parent, OSType type, OSType units,
                              const char* unitsName, std::uint32_t length) {
  const GivenBytes given(container, unitsName, static_cast<Size>(length));
  KMAtom statistic = 0;
  OSErr error = getOrMake(container, parent, type, &statistic);
  // Without unitsName only the code of the units is written.
  if (error == noErr && unitsName) error = describe(container, statistic, 'unin', given.get(), length);
  return error != noErr ? error : describe(container, statistic, 'unit', units);
}

OSErr KMSInsertStatWithParams(const KMSStatParams* params) {
  if (!params) return paramErr;
  const auto& [container, parent, type, data, size, format, units, flags, name, nameLength, component, list,
               index] = *params;
  OSErr error = KMSInsertStatistic(container, parent, type, data, size, format, flags);
  const bool updates = flags & kmsStatOnlyUpdates && !(flags & kmsStatHasAll);
  // The skipped case came back as noErr. Without this second look, the calls for name and units
  // would make the statistic after all.
  if (error != noErr || (updates && !KMFindChildByIndex_priv(container, parent, type, 1, nullptr)))
    return error;
  if (flags & (kmsStatHasName | kmsStatHasAll)) {
    if (name && nameLength) {
      error = KMSInsertStatisticName(container, parent, type, name, nameLength);
    } else if (component) {
      // A Pascal string: text[0] holds the length and the characters start at text + 1. An empty
      // one writes no name.
      Str255 text{};
      error = GetComponentIndString(component, text, list, index);
      if (error == noErr && text[0]) {
        error =
            KMSInsertStatisticName(container, parent, type, reinterpret_cast<const char*>(text + 1), text[0]);
      }
    }
  }
  if (error != noErr || !(flags & (kmsStatHasUnits | kmsStatHasAll)) || !units) return error;
  return KMSInsertStatisticUnits(container, parent, type, units, nullptr, 0);
}

OSErr KMSMemAllocGetStats(const KMSStatRequest* request) {
  const StreamingMemoryUse use = streamingMemoryUse();
  const auto insert = [&](OSType type, std::string_view name, std::uint64_t value) {
    // Values too large for 32 bits stop at the top instead of wrapping: 5,000,000,000 is stored as
    // 4,294,967,295, not as 705,032,704.
    const Big<std::uint32_t> number = static_cast<std::uint32_t>(std::min<std::uint64_t>(value, UINT32_MAX));
    const KMSStatParams params{request->container,
                               request->parent,
                               type,
                               &number,
                               sizeof number,
                               'ui32',
                               0,
                               request->flags,
                               name.data(),
                               static_cast<std::uint32_t>(name.size()),
                               nullptr,
                               0,
                               0};
    return KMSInsertStatWithParams(&params);
  };
  // The first failure ends the row; what was inserted before it stays in the container.
  OSErr error = insert('talc', "total memory allocated", use.allocated);
  if (error == noErr) error = insert('falc', "unused memory allocated", use.unused);
  return error != noErr ? error : insert('palc', "num ptrs", use.blocks);
}
