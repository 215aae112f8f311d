// Stored movies, as media handlers meet them. A handler reads and writes the 'minf' atom of its media itself:
// MediaGetMediaInfoAtom gives it a read state, MediaPutMediaInfoAtom a write state.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

struct MovieCreationOptions;

// The bytes of a stored movie, and how far they have been read. The next atom begins at `offset` in the
// buffer.
struct PublicMovieReadState {
  Handle buffer;
  std::uint32_t offset;
  std::uint32_t dataEnd;       // the bytes of the buffer that are filled
  std::int16_t headerVersion;  // -1 after a movie header of the older format
  std::uint32_t base;          // where the buffer begins in the stored movie
  std::int16_t partialRead;    // other than 0: the bytes arrive in parts
  std::uint32_t allocated;     // the size that the fill procedure last gave the buffer
  Handle resource;
  std::int16_t fileReference;  // 0: a procedure reads
  OSType parentDataRefType;    // where the movie is stored
  Handle parentDataRef;

  // Lets the bytes at `offset`, as many as said, be in the buffer: it may move them to its beginning and set
  // `offset` to 0. An error, of which badMovieAtom says that there are no more bytes.
  OSErr (*fillProc)(PublicMovieReadState* state, std::uint32_t size);

  std::int64_t startPosition;  // of the stored movie in the file
  Word readRefCon;             // for the procedure that reads
  Movie openedMovie;           // made by an alias or reference movie
  std::uint32_t flags;         // MovieFlags, see kinemo/movies.h
  bool readIntoMovie;          // the movie's content comes from this state
  bool aliasMovie;             // it is an alias of another movie
  bool redirected;             // it refers to another movie
  Movie existingMovie;         // the movie to add to
  std::int32_t formatVersion;
  const MovieCreationOptions* options;
  bool isDecompressed;  // the bytes come from a compressed movie atom
};

// Where a movie is written to. To write n bytes, ask `needRoom` for them, put them at `offset` in the buffer
// and add n to `offset`.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct PublicMovieWriteState {
  Handle buffer;
  std::uint32_t offset;
  Handle dataRef;  // of the movie that is being written; may be NULL
  OSType dataRefType;
  std::uint32_t base;      // where the buffer begins in what is written
  std::int16_t partial;    // 1: the buffer is written out as it fills
  std::uint32_t capacity;  // of the buffer
  Handle resource;
  std::int16_t fileReference;
  std::int64_t startPosition;
  std::int64_t limit;  // the last position that may be written; 0 for any
  ComponentInstance dataHandler;

  OSErr (*needRoom)(PublicMovieWriteState* state, std::uint32_t size);
  // Stores a number at a position, counted from the beginning, that was written before.
  OSErr (*patchLong)(PublicMovieWriteState* state, std::uint32_t position, std::uint32_t value);

  Movie movie;
  bool journal;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
#endif
