// Atoms of stored movies, for media handlers that read and write the 'minf' atom of their media.
//
// An atom begins with its size, itself included, and its type, four bytes each and big-endian. What follows
// is data or further atoms. The calls work on the states of kinemo/stored_movies.h, at the state's offset.
// They answer badMovieAtom for what is no atom, and the errors of whoever brings the bytes or takes them.
// After an error the offset means nothing. Every address must be there.
#pragma once

#include "kinemo/stored_movies.h"

// How a kind of atom in a list is read. The procedure finds the offset at the atom's beginning and leaves it
// at its end.
enum : std::uint16_t { atomIsSingle = 0x1, atomIsRequired = 0x4, atomWasSeen = 0x8 };
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct AtomListEntry {
  OSType type;
  std::uint16_t flags;
  OSErr (*read)(PublicMovieReadState* state, Word refCon);
  Word refCon;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
#endif

// What an 'hdlr' atom says of a component, before its name.
struct HandlerDescription {
  Big<std::uint32_t> versionFlags;
  Big<OSType> type, subType, manufacturer;
  Big<std::uint32_t> flags, flagsMask;
  std::uint8_t reserved[2];
};
static_assert(sizeof(HandlerDescription) == 26);

extern "C" {

// --- Reading

// The type of the atom, whose beginning must be in the buffer.
OSType GetAtomID(PublicMovieReadState* state);
// Goes into the atom, whose end is then `end` in the buffer. The last one stays at its beginning.
OSErr SubAtom(PublicMovieReadState* state, std::uint32_t* end);
OSErr SubLeafAtom(PublicMovieReadState* state, std::uint32_t* end);
OSErr SubLeafAtomNoSkip(PublicMovieReadState* state, std::uint32_t* end);
OSErr SkipAtom(PublicMovieReadState* state);

// Reads the atoms inside the atom, each by the first entry of its type; others are skipped. An atom that goes
// past the end of its container ends the list.
OSErr GetAtomList(PublicMovieReadState* state, std::int16_t count, AtomListEntry* entries);

// Copy the first `length` bytes of the atom's data. An atom that has fewer is an error.
OSErr GetFixedSizeAtom(PublicMovieReadState* state, Handle destination, std::uint32_t offset,
                       std::uint32_t length);
OSErr GetLockedFixedSizeAtom(PublicMovieReadState* state, void* destination, std::uint32_t length);
// The atom's data in a new handle; NULL when there is none.
OSErr GetHandleAtom(PublicMovieReadState* state, Handle* data);
// The next bytes, whatever they are, into a handle, which is made when it is NULL and grows when it is too
// small.
OSErr GetPublicOfSize(PublicMovieReadState* state, Handle* data, std::int32_t size);
// The same for bytes that begin with their own number. For a number of 0 the handle is disposed of.
OSErr GetSizedPublic(PublicMovieReadState* state, Handle* data);

// User data without an owner: the caller says in the list whose it is.
OSErr GetUserDataAtom(PublicMovieReadState* state, Handle* userData);
// Reads an 'hdlr' atom and stays at its beginning. The name, length byte first, goes into the handle, which
// is made when it is NULL; it stays as it is when the atom has no name.
OSErr GetHandlerAtom(PublicMovieReadState* state, HandlerDescription* description, Handle* name);

// --- Writing. An atom is begun, filled and then given its size.

OSErr PutAtomSizeID(PublicMovieWriteState* state, std::uint32_t* start, OSType type);
OSErr PatchAtomSize(PublicMovieWriteState* state, std::uint32_t start);
// Room for so many bytes. Write them, then add their number to the state's offset.
OSErr MakeRoom(PublicMovieWriteState* state, std::uint32_t size, Ptr* room);
OSErr PutHandleOfSize(PublicMovieWriteState* state, Handle data, std::uint32_t size);
// Bytes that begin with their own number; NULL writes the number 0.
OSErr PutSizedHandle(PublicMovieWriteState* state, Handle data);

// The items without, and with, an atom around them. NULL writes nothing.
OSErr PutUserData(PublicMovieWriteState* state, UserData userData);
OSErr PutUserDataAtom(PublicMovieWriteState* state, UserData userData);
OSErr PutHandlerAtom(PublicMovieWriteState* state, const HandlerDescription* description, Handle name);
// References to tracks that the movie does not have are left out, or written as 0 where others stand behind them.
OSErr PutTrackReferenceAtom(PublicMovieWriteState* state, Handle references);

}  // extern "C"
