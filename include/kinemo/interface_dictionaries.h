// What a component or a scriptable object can do: its properties, notifications and messages.
//
// A description is an XML property list. Its root holds, under "ComponentMetaData" or "ObjectMetaData", up to
// three arrays of dictionaries, "Properties", "Notifications" and "Messages", each entry with at least
// "Class" and "ID", two texts of four characters. Others that it may have:
//
//   "Name"                         for people
//   "DataType"                     of a property, see kinemo/values.h
//   "CanRead" "CanWrite"           of a property; false, or else left out
//   "ValueMustBeReleased"          true for a handle or a reference, which whoever reads it owns
//   "ValueIsMRTypeRef"             true for a reference: set it with the flag coreObjectParameter
//   "Bubbles" "Cancelable"         of a notification; true
//   "Parameters"                   an array of dictionaries with "Name", "ID", "DataType", and true for what is so
//                                  "Optional" and "Output", which is answered
//
// The calls below turn it into one dictionary of dictionaries, where the entries of each kind are found by
// class and identifier: "Properties", then "nrmlname". "CacheFlags" is copied from the root. A kind that is
// missing or malformed is left out.
#pragma once

#include "host/component_call.h"
#include "host/errors.h"
#include "host/mirel/object.h"

using ComponentInterfaceDictionary = MRDictionaryRef;

extern "C" {

// The answer of each call belongs to the caller and is NULL after an error. `reserved` is 0.

// Reads a description and, if given, that of the class above it, whose entries win. A kind that only
// one of them has stays. paramErr for text that is no property list.
OSErr CreateComponentInterfaceDictionaryFromXMLData(ComponentInterfaceDictionary* dictionary,
                                                    MRAllocatorRef allocator, MRDataRef xml,
                                                    MRDataRef superclassXml, Word reserved);

// Puts two of them together; the second one's entries win.
OSErr MergeComponentInterfaceDictionaries(ComponentInterfaceDictionary* dictionary, MRAllocatorRef allocator,
                                          ComponentInterfaceDictionary first,
                                          ComponentInterfaceDictionary second, Word reserved);

// A component's own description: what the instance (which may be NULL) reports as its property 'intf'/'iall',
// merged with the XML text in the component's public resource 'thni' 1, whose entries win.
OSErr CopyComponentInterfaceDictionary(ComponentInterfaceDictionary* dictionary, Component component,
                                       ComponentInstance instance, Word reserved);

}  // extern "C"
