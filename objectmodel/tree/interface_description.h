// What a class of objects says of itself, as tables. Both forms in which clients read it, the list of properties
// and the interface dictionary, are made from the same table.
#pragma once

#include <initializer_list>
#include <span>
#include <vector>

#include "host/mirel/owned.h"
#include "kinemo/interface_dictionaries.h"
#include "kinemo/objects.h"
#include "kinemo/properties.h"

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
    isWriteOnly = 2,
    needsController = 4,  // movies have it only then
    needsPanorama = 8
  };
  const char* name;
  OSType entryClass, id;
  OSType type = 0;  // of a property: what it is answered as
  std::uint8_t flags = 0;
  std::span<const InterfaceParameter> parameters = {};
};

class InterfaceDescription {
 public:
  // Tables whose entries come one after the other.
  using Tables = std::initializer_list<std::span<const InterfaceEntry>>;
  InterfaceDescription(Tables properties, std::span<const KMNotificationDescription> notifications,
                       Tables messages);

  const std::vector<InterfaceEntry>& properties() const { return properties_; }
  // What kinemo/interface_dictionaries.h describes; a kind without entries is left out. The properties that
  // all objects have come first. NULL when there was no memory.
  const Owned<ComponentInterfaceDictionary>& dictionary() const { return dictionary_; }

 private:
  std::vector<InterfaceEntry> properties_;
  Owned<ComponentInterfaceDictionary> dictionary_;
};

// The properties that all objects have.
extern const std::span<const InterfaceEntry> propertiesOfEveryObject;

// A property as a row of the list.
ComponentPropertyInfo propertyInfoOf(const InterfaceEntry& property);
