// References for calls to be tried with: live ones, and those that lead to nothing.
#pragma once

#include <cstdint>
#include <span>

struct ReferenceKind {
  const char* type;                 // as headers spell it
  std::uintptr_t (*make)();         // a new one; 0: this machine has none
  void (*dispose)(std::uintptr_t);  // NULL: a disposed one is the caller's own fault
  bool isMarked = true;             // one can be told from other handles
  bool isRecord = false;            // of the caller's own, with the reference in it
};

std::span<const ReferenceKind> referenceKinds();

// What takes a call for images as far as a codec: pixels that are there, a place in them, and codecs that
// exist.
std::span<const ReferenceKind> imageKinds();

// Movies, tracks and media that show something.
std::span<const ReferenceKind> filmKinds();

// Their client has closed the world that they draw in.
std::uintptr_t makeMovieOfClosedWorld();
std::uintptr_t makeSequenceOfClosedWorld();
