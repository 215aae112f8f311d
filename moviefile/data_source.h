// Data sources inside the library. The calls are described in kinemo/data_source.h.
#pragma once

#include "kinemo/data_source.h"

OSErr KMDataSourceNew_priv(KMDataSource* source, Word tag, std::uint32_t pieceSize, OSType dataRefType,
                           Handle dataRef, Word refCon, KMDataSourceDataProc dataProc,
                           KMDataSourceDoneProc doneProc);
OSErr KMDataSourceNewWithFlags_priv(KMDataSource* source, Word tag, std::uint32_t pieceSize,
                                    OSType dataRefType, Handle dataRef, Word refCon,
                                    KMDataSourceDataProc dataProc, KMDataSourceDoneProc doneProc,
                                    std::uint32_t flags);
OSErr KMDataSourceTask_priv(KMDataSource source, bool* finished);
OSErr KMDataSourceDispose_priv(KMDataSource source);
OSErr KMDataSourceGetPropertyInfo_priv(KMDataSource source, OSType propertyClass, OSType property,
                                       OSType* type, std::uint32_t* size, std::uint32_t* flags);
OSErr KMDataSourceGetProperty_priv(KMDataSource source, OSType propertyClass, OSType property,
                                   std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr KMDataSourceSetProperty_priv(KMDataSource source, OSType propertyClass, OSType property,
                                   std::uint32_t size, const void* value);
