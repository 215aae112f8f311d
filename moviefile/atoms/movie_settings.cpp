// What the movie atom says of the movie itself:
//
//   mvhd  the header            mver  the version of the format     ctab  colours that suit the movie
//   mbfh  buffer flags          code  properties                    mvex  that fragments follow the movie

#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/dates.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "moviefile/atoms/headers.h"
#include "moviefile/atoms/movie_parts.h"
#include "output/visual_context.h"

OSErr readHandle(PublicMovieReadState* state, Handle* field) {
  Handle data = nullptr;
  const OSErr error = GetHandleAtom_priv(state, &data);
  if (error != noErr || !data) return error;
  // The former data go when this leaves its scope, after the field has the new.
  const OwnedHandle old(*field);
  *field = data;
  return noErr;
}

OSErr GetMovieHeaderAtom(PublicMovieReadState* state, Word refCon) {
  auto& reading = *refCon.to<MovieReading*>();
  // Set before any test, so that an 'mdra' or 'rmra' that follows is refused.
  reading.hasHeader = true;
  if (reading.openedReference) {
    // The movie is another one now, and the rest of this one is not read.
    if (reading.end < state->base) return badMovieAtom;
    // The offset counts from base: an end of 1524 with a base of 1000 gives 524.
    state->offset = static_cast<std::uint32_t>(reading.end - state->base);
    return noErr;
  }
  if (reading.hasAlias || reading.hasCompressed) return badMovieAtom;
  MovieHeader header;
  if (const OSErr error = readRecord(state, &header)) return error;
  // Shifted as a signed number, so that a top byte of 0xFF gives -1 and not 255.
  const auto version = static_cast<std::int16_t>(static_cast<std::int32_t>(header.versionFlags) >> 24);
  if (version != 0 && version != olderFormat) return badMovieAtom;
  setHeader(**reading.movie, header);
  state->headerVersion = version;
  // Of 65541, which is 0x10005, 5 is left. settleTrackIDs raises the result above the numbers in
  // use.
  reading.nextTrackID = static_cast<std::int16_t>(std::int32_t{header.nextTrackID});
  return noErr;
}

OSErr PutMovieHeaderAtom_priv(PublicMovieWriteState* state, Movie movie) {
  // The mask clears the top byte, so that the header goes out as version 0, whatever version was
  // read.
  constexpr std::uint32_t flags = 0xFFFFFF;
  (*movie)->currentTime = GetMovieTime_priv(movie, nullptr);
  (*movie)->versionFlags &= flags;
  // Another thread may change what is said about the movie.
  if (changesOf(movie) != 0) (*movie)->modificationTime = universalTimeNow();
  return putRecordAtom(state, 'mvhd', headerOf(**movie, ownMatrixOf(movie)));
}

OSErr GetMovieFormatVersionAtom(PublicMovieReadState* state, Word reading) {
  Big<std::int32_t> version;
  const OSErr error = readRecord(state, &version);
  // The movie and the state both drop the -1 that GetPublicMovie_priv gave them.
  if (error == noErr) {
    (*reading.to<MovieReading*>()->movie)->info.formatVersion = state->formatVersion = version;
  }
  return error;
}

OSErr GetMovieColorTableAtom(PublicMovieReadState* state, Word reading) {
  Handle data = nullptr;
  const OSErr error = GetHandleAtom_priv(state, &data);
  if (error != noErr || !data) return error;
  OwnedHandle owned(data);
  const auto colors = reinterpret_cast<CTabHandle>(data);
  // The structure has one colour built in, which does not belong to the head.
  constexpr Size headSize = sizeof(ColorTable) - sizeof(ColorSpec);
  const Size size = QRMemGetHandleSize(data);
  // The size is tested first, since the field last lies in the head. It is the index of the last
  // colour: 255 asks for 256 entries, and a negative one is refused.
  if (size < headSize || (*colors)->last < 0) return badMovieAtom;
  if (size < headSize + Size{sizeof(ColorSpec)} * ((*colors)->last + 1)) return badMovieAtom;
  const Movie movie = reading.to<MovieReading*>()->movie;
  const OwnedHandle old(reinterpret_cast<Handle>((*movie)->info.colorTable));
  (*movie)->info.colorTable = reinterpret_cast<CTabHandle>(owned.release());
  return noErr;
}

OSErr GetMovieBufferHintsAtom(PublicMovieReadState* state, Word reading) {
  Big<std::uint32_t> flags;
  const OSErr error = readRecord(state, &flags);
  if (error == noErr) (*reading.to<MovieReading*>()->movie)->coverage.bufferFlags = flags;
  return error;
}
OSErr PutMovieBufferHintsAtom(PublicMovieWriteState* state, Movie movie) {
  const Big<std::uint32_t> flags = (*movie)->coverage.bufferFlags;
  // No atom is written for flags of 0.
  return flags ? putRecordAtom(state, 'mbfh', flags) : OSErr{noErr};
}

OSErr GetMoviePropertiesAtom(PublicMovieReadState* state, Word reading) {
  return readHandle(state, &(*reading.to<MovieReading*>()->movie)->info.propertyAtom);
}

// Whoever reads the fragments wants the whole movie atom, as far as it was read.
OSErr GetMovieExtendsAtom(PublicMovieReadState* state, Word reading) {
  std::uint32_t end = 0;
  // This gives the end of the atom and leaves the offset in front, so the offset is moved by hand
  // below.
  OSErr error = SubLeafAtomNoSkip_priv(state, &end);
  if (error != noErr) return error;
  OwnedHandle copy;
  {
    const HandleLock lock(state->buffer);
    // From the first byte in the buffer up to dataEnd, not just this atom. The lock keeps the
    // buffer in place while memory for the copy is allocated.
    error = QRMemPtrToHand(*state->buffer, copy.out(), static_cast<Size>(state->dataEnd));
  }
  if (error != noErr) return error;
  const Movie movie = reading.to<MovieReading*>()->movie;
  const OwnedHandle old((*movie)->info.movieExtendsAtom);
  (*movie)->info.movieExtendsAtom = copy.release();
  state->offset = end;
  return noErr;
}
