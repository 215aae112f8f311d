// The properties and commands of class 'meta' that movies and tracks have alike.
#pragma once

#include "objectmodel/tree/interface_description.h"

extern const std::span<const InterfaceEntry> metaDataProperties, metaDataCommands;
