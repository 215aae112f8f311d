// Data handlers: the plug-ins that read and write what a data reference names.
//
// They are components of type 'dhlr' whose subtype is the type of the data references that they serve. The
// library asks all of them and takes the one that does best what the caller wants.
// kinemo/calls/data_handler.h has the calls that an open one answers.
#pragma once

#include "host/components.h"
#include "kinemo/data_references.h"

// What a caller wants, and what a data handler answers to DataHCanUseDataRef. Callers name only the three
// kinds of access; the other bits say how well the handler does it, and the better one is chosen.
enum : std::uint32_t {
  dataRefCanRead = 0x1,
  dataRefReadsWell = 0x2,
  dataRefReadsBest = 0x4,
  dataRefCanWrite = 0x8,
  dataRefWritesWell = 0x10,
  dataRefWritesBest = 0x20,
  dataRefCanWriteStream = 0x40,
};

extern "C" {

// The component that suits best, or NULL: then the movies error tells why. noDataHandler when there is none.
Component GetDataHandler(Handle dataRef, OSType type, std::uint32_t wanted);

// Chooses a data handler and opens it for the data reference. The caller closes the instance, which is NULL
// after an error. With an anchor, the data reference is read relative to it, and the handler is one for the
// anchor. Anchor, time base and policy may be NULL; without a policy the one of the process counts.
// noHandlerFound when there is no handler, refusedByPolicy when the policy refuses. A file that is missing is
// no error for a caller that wants to write.
OSErr OpenADataHandler(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                       std::uint32_t wanted, ComponentInstance* handler);
OSErr OpenADataHandler2(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                        KMSecurityPolicy policy, std::uint32_t wanted, ComponentInstance* handler);

// The same questions as for a data reference, about the one that an open data handler has.
OSErr KMGetDataHandlerTargetName(ComponentInstance handler, Handle* name);
OSErr KMGetDataHandlerTargetNameUnicode(ComponentInstance handler, Handle* name);
OSErr KMGetDataHandlerTargetNameMRString(ComponentInstance handler, MRStringRef* name);
OSErr KMGetDataHandlerFullPath(ComponentInstance handler, std::int32_t style, Handle* path);
OSErr KMGetDataHandlerFullPathUnicode(ComponentInstance handler, std::int32_t style, Handle* path);
OSErr KMGetDataHandlerFullPathMRString(ComponentInstance handler, std::int32_t style, MRStringRef* path);
OSErr KMGetDataHandlerDirectoryDataReference(ComponentInstance handler, std::uint32_t flags, Handle* folder,
                                             OSType* folderType);

}  // extern "C"
