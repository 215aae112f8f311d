// Data sources inside the library. The calls are described in kinemo/data_source.h.
#pragma once

#include "kinemo/data_source.h"

// The source comes back through the pointer, because the return value is the error. The compiler
// warns where a caller drops that.
[[nodiscard]] OSErr KMDataSourceNew_priv(KMDataSource* source, Word tag, std::uint32_t pieceSize,
                                         OSType dataRefType, Handle dataRef, Word refCon,
                                         KMDataSourceDataProc dataProc, KMDataSourceDoneProc doneProc);
// Takes the arguments of the call above in the same order, with the flags behind them.
[[nodiscard]] OSErr KMDataSourceNewWithFlags_priv(KMDataSource* source, Word tag, std::uint32_t pieceSize,
                                                  OSType dataRefType, Handle dataRef, Word refCon,
                                                  KMDataSourceDataProc dataProc,
                                                  KMDataSourceDoneProc doneProc, std::uint32_t flags);
// The end is told through the pointer and a failure by the result, so a caller has to look at
// both.
[[nodiscard]] OSErr KMDataSourceTask_priv(KMDataSource source, bool* finished);
[[nodiscard]] OSErr KMDataSourceDispose_priv(KMDataSource source);
[[nodiscard]] OSErr KMDataSourceGetPropertyInfo_priv(KMDataSource source, OSType propertyClass,
                                                     OSType property, OSType* type, std::uint32_t* size,
                                                     std::uint32_t* flags);
// `value` has no type of its own, so its size goes along. Type and size can be asked for
// beforehand with the call above.
[[nodiscard]] OSErr KMDataSourceGetProperty_priv(KMDataSource source, OSType propertyClass, OSType property,
                                                 std::uint32_t size, void* value, std::uint32_t* sizeUsed);
[[nodiscard]] OSErr KMDataSourceSetProperty_priv(KMDataSource source, OSType propertyClass, OSType property,
                                                 std::uint32_t size, const void* value);
