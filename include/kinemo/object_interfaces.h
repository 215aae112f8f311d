// What an object can do, as dictionaries; kinemo/interface_dictionaries.h says what is in them.
//
// A kind is 'prop' for the properties, 'noti' for the notifications, 'mesg' for the messages, and '****' for
// all three together. Every answer belongs to the caller and is NULL after an error; noSuchProperty when the
// object does not say, or has no such entry.
#pragma once

#include "kinemo/interface_dictionaries.h"
#include "kinemo/objects.h"

extern "C" {

// A whole kind with the form '****' and no value; else the one entry that the value names: 'ID  ' (a class
// and an identifier, type 'pspc'), 'indx' (from 0) or 'name'. The value may have any type that can be
// converted.
OSErr KMCopyObjectInterface(MRTypeRef* interface, KMObjectToken object, OSType kind, OSType form,
                            OSType valueType, std::uint32_t valueSize, const void* value);

OSErr KMCopyObjectInterfaceByClassAndID(MRTypeRef* interface, KMObjectToken object, OSType kind,
                                        OSType entryClass, OSType id);
OSErr KMCopyObjectInterfaceByIndex(MRTypeRef* interface, KMObjectToken object, OSType kind,
                                   std::uint32_t index);
// Capitals do not count.
OSErr KMCopyObjectInterfaceByName(MRTypeRef* interface, KMObjectToken object, OSType kind, MRStringRef name);

// As CreateComponentInterfaceDictionaryFromXMLData.
OSErr KMCreateObjectInterfaceDictionaryFromXMLData(ComponentInterfaceDictionary* dictionary,
                                                   MRAllocatorRef allocator, MRDataRef xml,
                                                   MRDataRef superclassXml, Word reserved);

}  // extern "C"
