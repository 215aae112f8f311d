// Statistics of presentations and their streams: small values with a name and units in an atom container.
//
// Those of the whole presentation lie in the root, those of a stream in an atom 'strm' with the stream's
// number. Values are big-endian, in one of these formats: 'si16', 'ui16', 'si32', 'ui32', 'fixd' and 'ufix'
// (16.16), 'ostp' four characters, 'pont', 'rect' (as Point and Rect) and 'strg' text.
#pragma once

#include "host/components.h"
#include "kinemo/presentations.h"

enum KMSStatFlags : std::uint32_t {
  kmsStatHasName = 0x1,
  kmsStatWithoutData = 0x2,
  kmsStatOnlyUpdates = 0x4,  // adds no statistic that is not there
  kmsStatHasUnits = 0x8,
  kmsStatHasAll = 0x10000  // makes everything, whatever the other flags say
};

// What a presentation's conductor gets as 'stat', and fills the container for.
struct KMSStatRequest {
  std::uint32_t selector;
  KMAtomContainer container;
  KMAtom parent;
  std::uint32_t flags;
};

// The name is a text or, without one, a string of a component.
struct KMSStatParams {
  KMAtomContainer container;
  KMAtom parent;
  OSType type;
  const void* data;
  std::uint32_t size;
  OSType format, units;  // 'bps ' bits and 'fps ' frames a second, 'pcnt' percent; 0: none
  std::uint32_t flags;
  const char* name;
  std::uint32_t nameLength;
  ComponentInstance component;
  std::int16_t stringList, stringIndex;
};

// A statistic as text. Sizes are those of the buffers; one that is NULL is left alone.
struct KMSStatRecord {
  static constexpr std::uint32_t hasPStrings = 1;
  std::uint32_t flags;
  OSType type;       // filled in, like the next one
  KMSStream stream;  // 0: of the whole presentation
  std::uint32_t nameSize;
  char* name;
  std::uint32_t valueSize;
  char* value;
  std::uint32_t unitsSize;
  char* units;
};

using KMSStatHelper = struct OpaqueKMSStatHelper*;

extern "C" {

// --- For those who have something to tell

OSErr KMSGetOrMakeStatAtomForStream(KMAtomContainer container, KMSStream stream, KMAtom* atom);
OSErr KMSInsertStatistic(KMAtomContainer container, KMAtom parent, OSType type, const void* data,
                         std::uint32_t size, OSType format, std::uint32_t flags);
// A name or units that are there already stay.
OSErr KMSInsertStatisticName(KMAtomContainer container, KMAtom parent, OSType type, const char* name,
                             std::uint32_t length);
OSErr KMSInsertStatisticUnits(KMAtomContainer container, KMAtom parent, OSType type, OSType units,
                              const char* unitsName, std::uint32_t length);
OSErr KMSInsertStatWithParams(const KMSStatParams* params);

// --- For those who want to know. The selector goes to the conductor.

OSErr KMSNewStatHelper(KMSPresentation presentation, KMSStream stream, std::uint32_t selector,
                       std::uint32_t reserved, KMSStatHelper* helper);
OSErr KMSDisposeStatHelper(KMSStatHelper helper);
// Asks the presentation. One that has no statistics is no error.
OSErr KMSStatHelperGetStats(KMSStatHelper helper);
std::int32_t KMSStatHelperGetNumStats(KMSStatHelper helper);
// Describes one after the other. False at the end, and for a value that cannot be read; the next call goes on
// behind that.
bool KMSStatHelperNext(KMSStatHelper helper, KMSStatRecord* statistic);
OSErr KMSStatHelperResetIter(KMSStatHelper helper);

}  // extern "C"
