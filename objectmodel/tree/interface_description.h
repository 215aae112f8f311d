// What a class of objects says of itself, as tables.
#pragma once

#include <span>

#include "host/mirel/owned.h"
#include "kinemo/interface_dictionaries.h"

struct InterfaceParameter {
  enum Use : std::uint8_t { required, optional, output, optionalOutput };
  const char* name;
  OSType id, type;
  Use use = required;
};

// What the messages of class 'kids' take, by which objects find and count their children.
inline constexpr InterfaceParameter
    childByNumber[] = {{"ChildIdentifier", 'valu', 'long'},
                       {"ChildRefToken", 'reft', 'mobj', InterfaceParameter::optional},
                       {"ChildTypeModifier", 'modi', 'code', InterfaceParameter::optional}},
    childByID[] = {{"ChildIdentifier", 'valu', 'ui32'},
                   {"ChildRefToken", 'reft', 'mobj', InterfaceParameter::optional},
                   {"ChildTypeModifier", 'modi', 'code', InterfaceParameter::optional}},
    childByName[] = {{"ChildIdentifier", 'valu', 'pstr'},
                     {"ChildRefToken", 'reft', 'mobj', InterfaceParameter::optional},
                     {"ChildTypeModifier", 'modi', 'code', InterfaceParameter::optional}},
    childrenOfKind[] = {{"ChildClass", 'clas', 'code', InterfaceParameter::optional},
                        {"ChildTypeModifier", 'modi', 'code', InterfaceParameter::optional}};

struct InterfaceEntry {
  enum Flags : std::uint8_t {
    isReadOnly = 1,
    isReleased = 2,  // by the reader
    isObject = 4,    // a core object
    bubbles = 8,
    isCancelable = 0x10,
    isWriteOnly = 0x20
  };
  const char* name;
  OSType entryClass, id;
  OSType type = 0;  // of a property
  std::uint8_t flags = 0;
  std::span<const InterfaceParameter> parameters = {};
};

struct InterfaceDescription {
  std::span<const InterfaceEntry> properties, notifications, messages;
};

// The dictionary that kinemo/interface_dictionaries.h describes; a kind without entries is left out. The
// properties that all objects have come first. NULL when there is no memory.
Owned<ComponentInterfaceDictionary> createInterfaceDictionary(const InterfaceDescription& description);
