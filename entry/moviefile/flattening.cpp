/*
 * Public entry points for flattening a movie to a file or a data reference. Each passes its
 * arguments in declared order through enter to its _priv counterpart. What comes back differs: two
 * return a Movie, one returns nothing and one returns an error code.
 */
#include "moviefile/flattening/flattening.h"

#include "entry/enter.h"

Movie FlattenMovieData(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator,
                       std::int16_t script, std::uint32_t creationFlags) {
  return enter(FlattenMovieData_priv, movie, flags, file, creator, script, creationFlags);
}
Movie FlattenMovieDataToDataRef(Movie movie, std::uint32_t flags, Handle dataRef, OSType dataRefType,
                                OSType creator, std::int16_t script, std::uint32_t creationFlags) {
  return enter(FlattenMovieDataToDataRef_priv, movie, flags, dataRef, dataRefType, creator, script,
               creationFlags);
}
// With a void result, the caller gets no error code from this call.
void FlattenMovie(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator, std::int16_t script,
                  std::uint32_t creationFlags, std::int16_t* id, ConstStr255Param name) {
  enter(FlattenMovie_priv, movie, flags, file, creator, script, creationFlags, id, name);
}
// The refCon travels beside the procedure. Neither is used at this level; both go on as given.
OSErr FlattenMovieDataWithProc(Movie movie, Handle dataRef, OSType dataRefType,
                               KMFlattenCallBackUPP procedure, Word refCon) {
  return enter(FlattenMovieDataWithProc_priv, movie, dataRef, dataRefType, procedure, refCon);
}
