// How a list lies in its container. Elements ('elem') and attributes ('attr') are built alike, under other
// types: a name, an atom with the value whose ID is the value's type, and 'spos', the place in the XML. The
// child elements of an element lie in its 'data' atom of ID 'list'; the attributes lie beside that.
#pragma once

#include <string_view>
#include <vector>

#include "foundation/atom_view.h"
#include "foundation/atom_writer.h"
#include "foundation/list.h"

struct ListItemKind {
  KMAtomType item, name, data;
  OSType typeWithoutValue;
};
inline constexpr ListItemKind elements{'elem', 'name', 'data', emptyElement};
inline constexpr ListItemKind attributes{'attr', 'anam', 'adat', emptyAttribute};

inline constexpr std::size_t longestListName = 32767;
// Lists come from outside too: nothing follows elements that are nested deeper.
inline constexpr int deepestList = 512;

// The first child of a type, 0 when there is none.
KMAtom firstChildOfType(const AtomView& view, KMAtom parent, KMAtomType type);
// The atom around an element's children, noAtom when it has none. Nothing is found in noAtom.
inline constexpr KMAtom noAtom = -1;
KMAtom childrenOf(const AtomView& view, KMAtom element);
std::vector<KMAtom> itemsIn(const AtomView& view, KMAtom parent, const ListItemKind& kind);
// Which one the item is, from 1; 0 when it does not lie there.
std::int16_t itemIndex(const AtomView& view, KMAtom parent, const ListItemKind& kind, KMAtom item);
std::uint32_t listFlags(KMList list);

// What lies in front of the zero byte.
std::string_view atomText(const AtomView& view, KMAtom atom);
std::string_view itemName(const AtomView& view, KMAtom item, const ListItemKind& kind);

// Reads "name[3]". False when there are no brackets with a number other than 0.
bool splitIndexedName(std::string_view text, std::string_view* name, std::int32_t* index);
// The index-th item of this name in an atom, or 0.
KMAtom findNamedItem(const AtomView& view, KMAtom parent, const ListItemKind& kind, std::string_view name,
                     std::int32_t index);
// The same for a client's name, which says which one when the index is 0.
[[nodiscard]] OSErr findNamedItem(KMList list, KMAtom parent, const ListItemKind& kind, const char* name,
                                  std::int16_t index, KMAtom* found);

[[nodiscard]] OSErr writeItemName(AtomWriter& writer, const ListItemKind& kind, const char* name);
[[nodiscard]] OSErr insertItem(KMList list, KMAtom parent, const ListItemKind& kind, const char* name,
                               std::int16_t index, KMAtom* made);
[[nodiscard]] OSErr getItemName(KMList list, KMAtom item, const ListItemKind& kind, Handle name);
[[nodiscard]] OSErr setItemName(KMList list, KMAtom item, const ListItemKind& kind, const char* name);

void getItemTypeAndSize(KMList list, KMAtom item, const ListItemKind& kind, OSType* type, std::int32_t* size);
// Stores a value as it lies in a container.
[[nodiscard]] OSErr storeItemData(KMList list, KMAtom item, const ListItemKind& kind, OSType type,
                                  std::int32_t size, const void* data);
// These two take and give floats as the machine has them.
[[nodiscard]] OSErr setItemData(KMList list, KMAtom item, const ListItemKind& kind, OSType type,
                                std::int32_t size, const void* data);
[[nodiscard]] OSErr copyItemData(KMList list, KMAtom item, const ListItemKind& kind, bool sizeOrLessOkay,
                                 std::int32_t bufferSize, void* buffer, std::int32_t* actualSize);
