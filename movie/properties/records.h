// Values that the private information calls and the properties keep.
#pragma once

#include "host/components.h"
#include "host/grevel/colors.h"
#include "host/memory.h"
#include "kinemo/types.h"

// One for each movie.
struct MovieInformation {
  KMAtomContainer propertyAtom, errorList;
  CTabHandle colorTable;
  Handle movieExtendsAtom;
  Handle otherAtoms;           // see moviefile/other_atoms.h
  std::int32_t formatVersion;  // as stored; -1 when nothing is said
  Handle insertLog;
  std::uint32_t insertLogCount;
  bool insertLogEnabled;
  bool tedmFlag;
  std::uint32_t objectToken;
  bool updateCheckAllowed, aidlOff, isgoFlag, flprFlag;
  std::uint32_t fltiValue;
  std::uint32_t playHints;
  struct BandwidthTest* bandwidthTest;
  ComponentInstance ownedComponent;
};
