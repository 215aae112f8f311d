// The atom 'meta', byte for byte. Its children may come in any order, and only the first one of each type
// counts:
//
//   hdlr  a HandlerAtom. Its type says how items are named: 'mdta' by the table 'keys', 'mdir' by themselves.
//   keys  a NumberAtom with the count, then a KeyEntry with its bytes for each key
//   ilst  an atom for each item
//   lang  a NumberAtom with the count, then lists of packed language codes, each behind its 16-bit length
//   ctry  the same with countries: their two letters
//   mhdr  a NumberAtom with the next persistent number
//   free  room to spare
//
// The type of an item's atom is the number of its key, from 1 on. An item that is named by itself has its
// short key there, or '----' and a long key. An item's children, in any order:
//
//   data  a ValueAtom, then the value; 'uref' the same with 8 bytes, 'ddta' and 'tdta' are not read
//   mean  a FullAtom, then the long key
//   name  a FullAtom, then the name of the item
//   itif  a NumberAtom with the persistent number
#pragma once

#include "moviefile/atoms/reading.h"

struct FullAtom {
  AtomHead head;
  Big<std::uint32_t> versionFlags;
};
static_assert(sizeof(FullAtom) == 12);

struct NumberAtom {
  AtomHead head;
  Big<std::uint32_t> versionFlags, number;
};
static_assert(sizeof(NumberAtom) == 16);

struct HandlerAtom {
  AtomHead head;
  Big<std::uint32_t> versionFlags, predefined;
  Big<OSType> type;
  Big<std::uint32_t> reserved[3];
};
static_assert(sizeof(HandlerAtom) == 32);

struct KeyEntry {
  Big<std::uint32_t> size;  // with this head
  Big<OSType> nameSpace;    // 0 for a key that nobody can find
};
static_assert(sizeof(KeyEntry) == 8);

struct ValueAtom {
  AtomHead head;
  Big<std::uint32_t> dataType;  // the first byte is 0 for the types that are known
  // A code, or the number of a list: of countries up to 255, of languages up to 1023. 0 for none.
  Big<std::uint16_t> country, language;
};
static_assert(sizeof(ValueAtom) == 16);
