// Errors that a movie met, with texts for the user.
//
// The list belongs to the movie or, for NULL, to the calling thread. It is an atom container in which the
// i-th error consists of the i-th atoms of these types, the gravest first:
//   errs  the message, length byte first
//   erre  the details, the same
//   type  MovieErrorKind
//   enum  the error's number
//   whos  type, subtype and manufacturer of the component that met it, and the number again
// The texts may hold "^FILE", "^APPNAME" and "^ERRORNUMBER", which whoever shows them replaces.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

enum MovieErrorKind : std::int32_t { errorIsNone, errorIsNote, errorIsCaution, errorIsStop };

// What the texts have in the places "^0", "^1" and so on: Pascal strings.
struct ErrorReplacements {
  std::int32_t count;
  const unsigned char* texts[1];
};

inline constexpr std::uint32_t keepEqualMovieErrors = 0x1;

extern "C" {

// The list, empty at first. It stays the movie's, or the thread's. NULL when it cannot be had.
KMAtomContainer KMGetMovieErrorList(Movie movie);
OSErr KMClearMovieErrorList(Movie movie);

// The text is that of the component's resource 'kmer' 1, or the library's own; without one nothing is added.
// Nor is an error that the component has reported already, unless the flag says so, nor a 65th. `component`
// and `replacements` may be NULL.
OSErr KMAddMovieError(Movie movie, Component component, std::int32_t number,
                      const ErrorReplacements* replacements);
OSErr KMAddMovieErrorWithFlags(Movie movie, Component component, std::int32_t number,
                               const ErrorReplacements* replacements, std::uint32_t flags);

std::int32_t KMCountMovieErrorsOfType(Movie movie, std::int32_t kind);

}  // extern "C"
