/*
 * Public entry points for reading and writing movie atoms. Reading calls share a
 * PublicMovieReadState and writing calls a PublicMovieWriteState, always as the first argument, so
 * one state links a series of calls. Each call passes its arguments in order through enter to its
 * _priv counterpart and keeps nothing itself.
 */
#include "kinemo/movie_atoms.h"
#include "entry/enter.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/atoms/writing.h"

// Returns the atom type directly rather than an error code, so its result must not be tested like
// that of the neighbouring calls.
OSType GetAtomID(PublicMovieReadState* state) { return enter(GetAtomID_priv, state); }
OSErr SubAtom(PublicMovieReadState* state, std::uint32_t* end) { return enter(SubAtom_priv, state, end); }
OSErr SubLeafAtom(PublicMovieReadState* state, std::uint32_t* end) {
  return enter(SubLeafAtom_priv, state, end);
}
OSErr SubLeafAtomNoSkip(PublicMovieReadState* state, std::uint32_t* end) {
  return enter(SubLeafAtomNoSkip_priv, state, end);
}
OSErr SkipAtom(PublicMovieReadState* state) { return enter(SkipAtom_priv, state); }
// The count is a signed 16-bit number, so one call can name at most 32,767 entries, and the array
// must have at least as many elements as the count says.
OSErr GetAtomList(PublicMovieReadState* state, std::int16_t count, AtomListEntry* entries) {
  return enter(GetAtomList_priv, state, count, entries);
}
// The destination is a Handle with an offset into it; GetLockedFixedSizeAtom takes a bare address
// instead and has no offset, so the caller must add one to the pointer first.
OSErr GetFixedSizeAtom(PublicMovieReadState* state, Handle destination, std::uint32_t offset,
                       std::uint32_t length) {
  return enter(GetFixedSizeAtom_priv, state, destination, offset, length);
}
OSErr GetLockedFixedSizeAtom(PublicMovieReadState* state, void* destination, std::uint32_t length) {
  return enter(GetLockedFixedSizeAtom_priv, state, destination, length);
}
OSErr GetHandleAtom(PublicMovieReadState* state, Handle* data) {
  return enter(GetHandleAtom_priv, state, data);
}
// The size is signed, unlike the unsigned lengths above, so it cannot express more than
// 2,147,483,647 bytes.
OSErr GetPublicOfSize(PublicMovieReadState* state, Handle* data, std::int32_t size) {
  return enter(GetPublicOfSize_priv, state, data, size);
}
OSErr GetSizedPublic(PublicMovieReadState* state, Handle* data) {
  return enter(GetSizedPublic_priv, state, data);
}
OSErr GetUserDataAtom(PublicMovieReadState* state, Handle* userData) {
  return enter(GetUserDataAtom_priv, state, userData);
}
OSErr GetHandlerAtom(PublicMovieReadState* state, HandlerDescription* description, Handle* name) {
  return enter(GetHandlerAtom_priv, state, description, name);
}
// The start value obtained here is the one to hand to PatchAtomSize once the atom's contents are
// written. With nested atoms keep a separate start variable for each open atom, or the inner call
// replaces the outer value.
OSErr PutAtomSizeID(PublicMovieWriteState* state, std::uint32_t* start, OSType type) {
  return enter(PutAtomSizeID_priv, state, start, type);
}
OSErr PatchAtomSize(PublicMovieWriteState* state, std::uint32_t start) {
  return enter(PatchAtomSize_priv, state, start);
}
OSErr MakeRoom(PublicMovieWriteState* state, std::uint32_t size, Ptr* room) {
  return enter(MakeRoom_priv, state, size, room);
}
// The caller states how many bytes to use; PutSizedHandle takes no size argument.
OSErr PutHandleOfSize(PublicMovieWriteState* state, Handle data, std::uint32_t size) {
  return enter(PutHandleOfSize_priv, state, data, size);
}
OSErr PutSizedHandle(PublicMovieWriteState* state, Handle data) {
  return enter(PutSizedHandle_priv, state, data);
}
OSErr PutUserData(PublicMovieWriteState* state, UserData userData) {
  return enter(PutUserData_priv, state, userData);
}
OSErr PutUserDataAtom(PublicMovieWriteState* state, UserData userData) {
  return enter(PutUserDataAtom_priv, state, userData);
}
// The name is passed as a Handle, whereas GetHandlerAtom takes a Handle pointer because it gives
// one back.
OSErr PutHandlerAtom(PublicMovieWriteState* state, const HandlerDescription* description, Handle name) {
  return enter(PutHandlerAtom_priv, state, description, name);
}
OSErr PutTrackReferenceAtom(PublicMovieWriteState* state, Handle references) {
  return enter(PutTrackReferenceAtom_priv, state, references);
}
