// Where the bytes of a stored movie come from: a file, a resource, or a procedure.
#pragma once

#include "kinemo/stored_movies.h"

// Brings bytes from a position of the stored movie.
struct MovieSource {
  OSErr (*read)(std::uint32_t position, std::uint32_t count, void* destination, Word refCon);
  Word refCon;
};

// Prepares a state and reads the whole movie atom when that is reasonable, which `whole` then says. Put into
// the state before:
//   a resource       the resource as the buffer, and nothing else; its size is known
//   a file           the file reference and the start position
//   a procedure      no file reference, and the address of a MovieSource in `readRefCon`
// Without the whole atom the buffer is a new handle, which the caller disposes of in either case, unless it
// is the resource itself.
[[nodiscard]] OSErr SetUpGetPartials(PublicMovieReadState* state, bool isResource, bool inParts, bool* whole,
                                     std::uint32_t size, const MovieCreationOptions* options);

// The procedures that fill the buffer.
[[nodiscard]] OSErr getFileData(PublicMovieReadState* state, std::uint32_t size);
[[nodiscard]] OSErr getResData(PublicMovieReadState* state, std::uint32_t size);

// For a movie atom in a data fork; see MovieSource. Its head is made up, since a long one has 16 bytes: the
// position is then that of the last 8.
struct DataForkMovie {
  std::int64_t position;
  std::uint32_t size;
  std::int16_t fileReference;
};
[[nodiscard]] OSErr dataForkGetFileData(std::uint32_t position, std::uint32_t count, void* destination,
                                        Word movie);
