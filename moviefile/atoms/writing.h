// Writing atoms. The calls that media handlers have too are described in kinemo/movie_atoms.h.
#pragma once

#include "kinemo/movie_atoms.h"

[[nodiscard]] OSErr PutAtomSizeID_priv(PublicMovieWriteState* state, std::uint32_t* start, OSType type);
[[nodiscard]] OSErr PatchAtomSize_priv(PublicMovieWriteState* state, std::uint32_t start);
[[nodiscard]] OSErr MakeRoom_priv(PublicMovieWriteState* state, std::uint32_t size, Ptr* room);
[[nodiscard]] OSErr PutHandleOfSize_priv(PublicMovieWriteState* state, Handle data, std::uint32_t size);
[[nodiscard]] OSErr PutSizedHandle_priv(PublicMovieWriteState* state, Handle data);
[[nodiscard]] OSErr PutUserData_priv(PublicMovieWriteState* state, UserData userData);
[[nodiscard]] OSErr PutUserDataAtom_priv(PublicMovieWriteState* state, UserData userData);
[[nodiscard]] OSErr PutHandlerAtom_priv(PublicMovieWriteState* state, const HandlerDescription* description,
                                        Handle name);
[[nodiscard]] OSErr PutTrackReferenceAtom_priv(PublicMovieWriteState* state, Handle references);

// An atom whose data is the whole handle. NULL writes nothing.
[[nodiscard]] OSErr PutHandleSizedAtom_priv(PublicMovieWriteState* state, Handle data, OSType type);

// The room that is left in the buffer as it is. -2016 when that is too little.
[[nodiscard]] OSErr CheckRoom(PublicMovieWriteState* state, std::uint32_t size, Ptr* room);

[[nodiscard]] OSErr putBytes(PublicMovieWriteState* state, const void* bytes, Size size);
template <typename Record>
[[nodiscard]] OSErr putRecord(PublicMovieWriteState* state, const Record& record) {
  return putBytes(state, &record, sizeof record);
}

// An atom around what the procedure puts there.
template <typename Contents>
[[nodiscard]] OSErr putAtom(PublicMovieWriteState* state, OSType type, Contents contents) {
  std::uint32_t start = 0;
  OSErr error = PutAtomSizeID_priv(state, &start, type);
  if (error == noErr) error = contents();
  return error == noErr ? PatchAtomSize_priv(state, start) : error;
}
template <typename Record>
[[nodiscard]] OSErr putRecordAtom(PublicMovieWriteState* state, OSType type, const Record& record) {
  return putAtom(state, type, [&] { return putRecord(state, record); });
}
