// Reading all that a data reference names, piece by piece and without waiting.
//
// The client makes a data source, calls KMDataSourceTask now and then until it says that all is done, and
// disposes of the source.
#pragma once

#include "host/types.h"

struct KMDataSourceRecord;
using KMDataSource = KMDataSourceRecord*;

// Both get the two values that the client gave for itself. The bytes are good during the call.
using KMDataSourceDataProc = void (*)(Word refCon, Word tag, std::uint32_t count, const void* bytes);
using KMDataSourceDoneProc = void (*)(Word refCon, Word tag);

enum KMDataSourceFlags : std::uint32_t {
  dataSourceAvoidsReadAsync = 1,  // asks the data handler by the older call
  dataSourceKeepsNoCache = 2,     // what is read does not stay on this machine
};

extern "C" {

// One of the procedures may be NULL. With a piece size of 0 all bytes come at once. The data reference stays
// the client's, who keeps it as long as the source.
OSErr KMDataSourceNew(KMDataSource* source, Word tag, std::uint32_t pieceSize, OSType dataRefType,
                      Handle dataRef, Word refCon, KMDataSourceDataProc dataProc,
                      KMDataSourceDoneProc doneProc);
OSErr KMDataSourceNewWithFlags(KMDataSource* source, Word tag, std::uint32_t pieceSize, OSType dataRefType,
                               Handle dataRef, Word refCon, KMDataSourceDataProc dataProc,
                               KMDataSourceDoneProc doneProc, std::uint32_t flags);

// Goes on as far as it can without waiting. After an error the source is finished too, and every call answers
// that error.
OSErr KMDataSourceTask(KMDataSource source, bool* finished);
OSErr KMDataSourceDispose(KMDataSource source);

// There is one property, 'ctxt'/'cops', the security policy, which is always NULL: the process's own decides
// what may be read. It cannot be set.
OSErr KMDataSourceGetPropertyInfo(KMDataSource source, OSType propertyClass, OSType property, OSType* type,
                                  std::uint32_t* size, std::uint32_t* flags);
OSErr KMDataSourceGetProperty(KMDataSource source, OSType propertyClass, OSType property, std::uint32_t size,
                              void* value, std::uint32_t* sizeUsed);
OSErr KMDataSourceSetProperty(KMDataSource source, OSType propertyClass, OSType property, std::uint32_t size,
                              const void* value);

}  // extern "C"
