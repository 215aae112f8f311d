// Controls of dialogs, as far as programs bring kinds of their own.
#pragma once

#include "host/types.h"

// A bag of tagged items.
struct OpaqueCollection;
using Collection = OpaqueCollection*;
OSErr AddCollectionItem(Collection collection, OSType tag, std::int32_t id, Size size, const void* bytes);

// Turns the fields of an old control resource into items that the kind of control understands.
using ControlCNTLToCollectionProc = OSErr (*)(const Rect* bounds, std::int16_t value, bool visible,
                                              std::int16_t maximum, std::int16_t minimum,
                                              std::int16_t procedureID, std::int32_t refCon,
                                              ConstStr255Param title, Collection collection);
OSErr RegisterControlDefinition(std::int16_t procedureID, ControlCNTLToCollectionProc converter);
