// Reading atoms. The calls that media handlers have too are described in kinemo/movie_atoms.h.
#pragma once

#include <span>

#include "kinemo/movie_atoms.h"

// PublicMovieReadState::headerVersion
inline constexpr std::int16_t olderFormat = -1;

struct AtomHead {
  Big<std::uint32_t> size;
  Big<OSType> type;
};
static_assert(sizeof(AtomHead) == 8);

OSType GetAtomID_priv(PublicMovieReadState* state);
[[nodiscard]] OSErr SubAtom_priv(PublicMovieReadState* state, std::uint32_t* end);
[[nodiscard]] OSErr SubLeafAtom_priv(PublicMovieReadState* state, std::uint32_t* end);
[[nodiscard]] OSErr SubLeafAtomNoSkip_priv(PublicMovieReadState* state, std::uint32_t* end);
[[nodiscard]] OSErr SkipAtom_priv(PublicMovieReadState* state);
[[nodiscard]] OSErr GetAtomList_priv(PublicMovieReadState* state, std::int16_t count, AtomListEntry* entries);
[[nodiscard]] OSErr GetFixedSizeAtom_priv(PublicMovieReadState* state, Handle destination,
                                          std::uint32_t offset, std::uint32_t length);
[[nodiscard]] OSErr GetLockedFixedSizeAtom_priv(PublicMovieReadState* state, void* destination,
                                                std::uint32_t length);
[[nodiscard]] OSErr GetHandleAtom_priv(PublicMovieReadState* state, Handle* data);
[[nodiscard]] OSErr GetPublicOfSize_priv(PublicMovieReadState* state, Handle* data, std::int32_t size);
[[nodiscard]] OSErr GetSizedPublic_priv(PublicMovieReadState* state, Handle* data);
[[nodiscard]] OSErr GetUserDataAtom_priv(PublicMovieReadState* state, Handle* userData);
[[nodiscard]] OSErr GetHandlerAtom_priv(PublicMovieReadState* state, HandlerDescription* description,
                                        Handle* name);

// The flag of an entry in a list that takes each atom which no other entry does, but for free ones.
inline constexpr std::uint16_t atomIsAnyOther = 0x100;
// The flag of one that also takes an atom which goes past the end of its container, and says what that means.
inline constexpr std::uint16_t atomMayBeTooLong = 0x200;

// Lets so many bytes at the offset be in the buffer, or the whole atom there.
[[nodiscard]] OSErr LoadAtomOfSize(PublicMovieReadState* state, std::uint32_t size);
[[nodiscard]] OSErr LoadLeafAtom(PublicMovieReadState* state);
// The atom at the offset. LoadAtomOfSize or LoadLeafAtom comes first.
AtomHead atomAt(const PublicMovieReadState* state);

// Where the offset is in the stored movie, and back to such a place.
std::uint64_t positionOf(const PublicMovieReadState* state);
void goTo(PublicMovieReadState* state, std::uint64_t position);

// For an atom in which something was not found: goes past it when that is simply not there. badMovieAtom when a
// broken atom may hide it, or one that is not in the list, if there is any.
[[nodiscard]] OSErr checkParts(PublicMovieReadState* state, std::uint64_t start,
                               std::span<AtomListEntry> known);

// Reads a record from the beginning of the atom's data and goes to the atom's end.
template <typename Record>
[[nodiscard]] OSErr readRecord(PublicMovieReadState* state, Record* record) {
  return GetLockedFixedSizeAtom_priv(state, record, sizeof *record);
}

// Takes out the byte that the older format has behind each item of an odd size.
void FixGetUserData_priv(Handle userData);
