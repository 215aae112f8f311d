// Writing atoms. The calls that media handlers have too are described in kinemo/movie_atoms.h.
#pragma once

#include "kinemo/movie_atoms.h"

OSErr PutAtomSizeID_priv(PublicMovieWriteState* state, std::uint32_t* start, OSType type);
OSErr PatchAtomSize_priv(PublicMovieWriteState* state, std::uint32_t start);
OSErr MakeRoom_priv(PublicMovieWriteState* state, std::uint32_t size, Ptr* room);
OSErr PutHandleOfSize_priv(PublicMovieWriteState* state, Handle data, std::uint32_t size);
OSErr PutSizedHandle_priv(PublicMovieWriteState* state, Handle data);
OSErr PutUserData_priv(PublicMovieWriteState* state, UserData userData);
OSErr PutUserDataAtom_priv(PublicMovieWriteState* state, UserData userData);
OSErr PutHandlerAtom_priv(PublicMovieWriteState* state, const HandlerDescription* description, Handle name);
OSErr PutTrackReferenceAtom_priv(PublicMovieWriteState* state, Handle references);

// An atom whose data is the whole handle. NULL writes nothing.
OSErr PutHandleSizedAtom_priv(PublicMovieWriteState* state, Handle data, OSType type);

// The room that is left in the buffer as it is. -2016 when that is too little.
OSErr CheckRoom(PublicMovieWriteState* state, std::uint32_t size, Ptr* room);

OSErr putBytes(PublicMovieWriteState* state, const void* bytes, Size size);
template <typename Record>
OSErr putRecord(PublicMovieWriteState* state, const Record& record) {
  return putBytes(state, &record, sizeof record);
}

// An atom around what the procedure puts there.
template <typename Contents>
OSErr putAtom(PublicMovieWriteState* state, OSType type, Contents contents) {
  std::uint32_t start = 0;
  OSErr error = PutAtomSizeID_priv(state, &start, type);
  if (error == noErr) error = contents();
  return error == noErr ? PatchAtomSize_priv(state, start) : error;
}
template <typename Record>
OSErr putRecordAtom(PublicMovieWriteState* state, OSType type, const Record& record) {
  return putAtom(state, type, [&] { return putRecord(state, record); });
}
