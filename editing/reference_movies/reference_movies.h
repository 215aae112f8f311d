// A reference movie is a list of movies that show the same for different users and connections; see the atom
// 'rmra'. These calls say which of them suit.
#pragma once

#include "foundation/atoms.h"
#include "kinemo/stored_movies.h"

struct MovieChoices;
using MovieChoiceList = MovieChoices*;

// The handle holds the whole atom. The list is the caller's.
[[nodiscard]] OSErr kmParseReferenceAtom(Handle atom, MovieChoiceList* list);
void kmDisposeMovieChoiceList(MovieChoiceList list);

// Bytes in a second that the user can receive, as far as that is known. `source` says where the reference
// movie lies, and may be NULL.
[[nodiscard]] OSErr kmGetReferenceDesiredSpeed(const PublicMovieReadState* source, MovieChoiceList list,
                                               std::uint32_t* speed);
// A new container of atoms 'rdrf', the best movie first: flags (Big<uint32_t>; 1: the movie in this file),
// then type, size and bytes of a data reference.
[[nodiscard]] OSErr kmSortReferenceMoviesWithSpeed(MovieChoiceList list, std::uint32_t speed,
                                                   KMAtomContainer* choices);
// All of it, for whoever has no reference movie but its atom.
[[nodiscard]] OSErr KMParseReferenceAtom_priv(Handle atom, KMAtomContainer* choices);

// From 100 to 1000: how many frames of a small clip this computer decompresses. An error when it cannot.
[[nodiscard]] OSErr KMAltGetComputerSpeed_priv(std::uint16_t* rating);
[[nodiscard]] OSErr KMGetConnectionSpeedFromPrefs_priv(std::uint32_t* speed);

// Around the opening of a movie at a URL: measures the connection, which may lead to another choice. The
// first takes over the list when it answers 0, and may put another data reference in the place of this one.
// That takes two seconds at most. dataStillArriving: the movie is opened without waiting, so ask again.
[[nodiscard]] OSErr KMBandwidthTestPreMovieCreate(const PublicMovieReadState* source, Movie movie,
                                                  MovieChoiceList list, Handle* dataRef);
[[nodiscard]] OSErr KMBandwidthTestPostMovieCreate(Movie movie, Movie opened);
