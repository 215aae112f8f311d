// Reference movies: one file that stands for several movies, of which the one that suits the user best plays.
// Opening the file chooses by itself; these calls are for whoever wants to know more.
#pragma once

#include "kinemo/types.h"

extern "C" {

// The atom 'rmra', whole, gives a new container of atoms 'rdrf', the best movie first: four bytes of flags,
// of which 1 stands for the movie in the same file, then type, size and bytes of a data reference.
// noMovieFound: it is no such atom.
OSErr KMParseReferenceAtom(Handle atom, KMAtomContainer* choices);

// From 100 to 1000, measured once. 0 and an error when the computer cannot show the clip for it.
OSErr KMAltGetComputerSpeed(std::uint16_t* rating);
// The usual speed of connections, in bytes a second.
OSErr KMGetConnectionSpeedFromPrefs(std::uint32_t* speed);

}  // extern "C"
