// Finding objects from other objects, and their properties.
//
// A child is looked for by its class and subclass (0: any), and by a form with a value:
//
//   'indx'  its number, from 1      'ID  '  its identifier
//   'name'  its name                'rele'  a position, such as 'firs' or 'last'
//
// Calls that answer a token write noObject first. Errors of the object that is asked come back: noSuchObject
// when there is none, unknownChildForm for another form.
#pragma once

#include "kinemo/objects.h"

extern "C" {

OSErr KMGetObjectParent(KMObjectToken* parent, KMObjectToken object);
// The value is a number, or the address of a name in Halden Roman or UTF-8 that ends with a zero.
OSErr KMGetObjectChild(KMObjectToken* child, KMObjectToken object, OSType childClass, OSType subclass,
                       OSType form, Word value);
OSErr KMGetObjectChildCount(std::uint32_t* count, KMObjectToken object, OSType childClass, OSType subclass);
OSErr KMGetObjectSibling(KMObjectToken* sibling, KMObjectToken object, OSType form);  // 'next' or 'prev'
OSErr KMGetObjectToken(Word reserved, KMObjectToken object);  // notImplementedYet for any object

// A property in whatever type is wanted; kinemo/values.h lists the types. Some properties need more
// parameters. unknownCommand when the object does not answer.
OSErr KMGetObjectProperty(KMObjectToken object, OSType propertyClass, OSType property, OSType type,
                          void* buffer, std::uint32_t bufferSize, std::uint32_t* actualSize,
                          const ComponentMsgParam* parameters, std::int32_t parameterCount);
OSErr KMSetObjectProperty(KMObjectToken object, OSType propertyClass, OSType property, OSType type,
                          const void* value, std::uint32_t size, std::uint32_t valueFlags,
                          const ComponentMsgParam* parameters, std::int32_t parameterCount);

// ---- Specifiers: a way from child to child, to be gone later on. Each leaf that is added is a child of the
// one before. paramErr for what is no specifier, or none any more.

using KMObjectSpecifier = struct ObjectSpecifierRecord**;

OSErr KMNewObjectSpecifier(KMObjectSpecifier* specifier);
// Whoever makes or retains a specifier releases it. `count`, which may be NULL, receives the number of holds.
OSErr KMRetainObjectSpecifier(KMObjectSpecifier specifier, std::uint32_t* count);
OSErr KMReleaseObjectSpecifier(KMObjectSpecifier specifier, std::uint32_t* count);
OSErr KMDuplicateObjectSpecifier(KMObjectSpecifier* copy, KMObjectSpecifier specifier);

// For the form 'name' the key is the address of that many characters, which are copied.
OSErr KMAddLeafToObjectSpecifier(KMObjectSpecifier specifier, OSType childClass, OSType subclass, OSType form,
                                 Word key, std::uint32_t nameLength);
// Leaf 0 is the one that was added last. A name lies in the specifier, until that changes.
OSErr KMGetLeafFromObjectSpecifier(KMObjectSpecifier specifier, std::int32_t index, OSType* childClass,
                                   OSType* subclass, OSType* form, Word* key, std::uint32_t* nameLength);

// Begins at an object; 0 and noObject stand for the root.
OSErr KMResolveObjectSpecifier(KMObjectToken* object, KMObjectToken start, KMObjectSpecifier specifier);

}  // extern "C"
