/*
 * Public entry points for a data source. A source comes back through the first parameter of one of
 * the two creating calls, and the task, property and dispose calls then take that value. Every
 * call hands its arguments, in declared order, to the function of the same name with a _priv
 * suffix by way of enter, and returns what enter returns. Nothing is checked or kept here, so a
 * null pointer or a zero size travels on as given.
 */
#include "kinemo/data_source.h"
#include "entry/enter.h"
#include "moviefile/data_source.h"

// The type comes before dataRef here, the reverse of NewMovieFromDataRef, so arguments cannot be
// copied across in the same order.
OSErr KMDataSourceNew(KMDataSource* source, Word tag, std::uint32_t pieceSize, OSType dataRefType,
                      Handle dataRef, Word refCon, KMDataSourceDataProc dataProc,
                      KMDataSourceDoneProc doneProc) {
  return enter(KMDataSourceNew_priv, source, tag, pieceSize, dataRefType, dataRef, refCon, dataProc,
               doneProc);
}
// Reaches its own _priv function; the form without flags adds no default value at this level.
OSErr KMDataSourceNewWithFlags(KMDataSource* source, Word tag, std::uint32_t pieceSize, OSType dataRefType,
                               Handle dataRef, Word refCon, KMDataSourceDataProc dataProc,
                               KMDataSourceDoneProc doneProc, std::uint32_t flags) {
  return enter(KMDataSourceNewWithFlags_priv, source, tag, pieceSize, dataRefType, dataRef, refCon, dataProc,
               doneProc, flags);
}
OSErr KMDataSourceTask(KMDataSource source, bool* finished) {
  return enter(KMDataSourceTask_priv, source, finished);
}
OSErr KMDataSourceDispose(KMDataSource source) { return enter(KMDataSourceDispose_priv, source); }
OSErr KMDataSourceGetPropertyInfo(KMDataSource source, OSType propertyClass, OSType property, OSType* type,
                                  std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMDataSourceGetPropertyInfo_priv, source, propertyClass, property, type, size, flags);
}
// The size of the value buffer goes in by value and the size used comes back through a separate
// pointer, so the caller's own size stays unchanged.
OSErr KMDataSourceGetProperty(KMDataSource source, OSType propertyClass, OSType property, std::uint32_t size,
                              void* value, std::uint32_t* sizeUsed) {
  return enter(KMDataSourceGetProperty_priv, source, propertyClass, property, size, value, sizeUsed);
}
OSErr KMDataSourceSetProperty(KMDataSource source, OSType propertyClass, OSType property, std::uint32_t size,
                              const void* value) {
  return enter(KMDataSourceSetProperty_priv, source, propertyClass, property, size, value);
}
