// What a client's procedure says about how a movie is to be flattened.
#pragma once

#include "kinemo/flattening.h"
#include "kinemo/types.h"

class FlattenSettings {
 public:
  FlattenSettings(Movie movie, KMFlattenCallBackUPP procedure, Word refCon);

  bool writesFragments, copiesPreloadedFirst, interleaves, honoursPreroll, allowsFreeAtoms;
  // In the time scale of the movie.
  TimeValue initial, fragment, singleTrackSlice, slice;
  OSType fileType, creator;

  std::uint32_t trackFlags(Track track) const;
  // New atoms for the beginning of the file, or NULL.
  [[nodiscard]] OSErr getAtoms(OSType property, Handle* atoms) const;
  // How long the movie atom is going to be.
  std::int64_t lengthOf(Handle movieAtom) const;
  // May change the movie atom, or replace it.
  void complete(Handle* movieAtom) const;

 private:
  template <typename T>
  [[nodiscard]] OSErr ask(OSType property, T* value) const;
  template <typename T>
  T answer(OSType property, T usual) const;
  TimeValue duration(OSType property, std::int64_t milliseconds) const;

  const KMFlattenCallBackUPP procedure_;
  const Word refCon_;
  const TimeScale scale_;
};
