/*
 * Keeps a movie's default data reference, its anchor data reference and its file type atom, and
 * hands them out. Setters store a copy through replace and getters give one through copyOf, so a
 * movie and its callers do not share a handle. A data reference's type is stored apart from it,
 * and changes only once the copy has succeeded.
 */
#include "moviefile/movie_references.h"

#include <utility>

#include "host/memory.h"
#include "movie/ask_handler.h"
#include "movie/records.h"

namespace {

// Puts a copy in place of what the movie has; NULL takes it away.
OSErr replace(Handle* field, Handle value) {
  // QRMemHandToHand puts the copy into the variable it is given, so value is the movie's own from
  // here on. Copying comes before the exchange: if memory runs out, the field still has its old
  // handle.
  if (value) {
    if (const OSErr error = QRMemHandToHand(&value)) return error;
  }
  // The old handle goes when this owner leaves scope, after the field has its new value.
  const OwnedHandle old(std::exchange(*field, value));
  return noErr;
}

// A NULL copy means that the caller does not want the handle. An empty field gives NULL and noErr.
OSErr copyOf(Handle value, Handle* copy) {
  if (!copy) return noErr;
  *copy = nullptr;
  if (!value) return noErr;
  const OSErr error = QRMemHandToHand(&value);
  if (error == noErr) *copy = value;
  return error;
}

}  // namespace

OSErr SetMovieDefaultDataRef_priv(Movie movie, Handle dataRef, OSType type) {
  if (!isValid(movie)) return invalidMovie;
  // Unlike the anchor, the default cannot be taken away with NULL.
  if (!dataRef) return recorded(paramErr);
  const OSErr error = replace(&(*movie)->references.defaultDataRef, dataRef);
  if (error == noErr) (*movie)->references.defaultDataRefType = type;
  return recorded(error);
}
OSErr GetMovieDefaultDataRef_priv(Movie movie, Handle* dataRef, OSType* type) {
  if (!isValid(movie)) return invalidMovie;
  if (type) *type = (*movie)->references.defaultDataRefType;
  return recorded(copyOf((*movie)->references.defaultDataRef, dataRef));
}

OSErr SetMovieAnchorDataRef_priv(Movie movie, Handle dataRef, OSType type) {
  if (!isValid(movie)) return invalidMovie;
  // NULL removes the anchor. The getter looks at the handle before the type, so a type stored
  // beside NULL is not given out.
  const OSErr error = replace(&(*movie)->references.anchorDataRef, dataRef);
  if (error == noErr) (*movie)->references.anchorDataRefType = type;
  return recorded(error);
}
OSErr GetMovieAnchorDataRef_priv(Movie movie, Handle* dataRef, OSType* type, std::uint32_t* flags) {
  if (dataRef) *dataRef = nullptr;
  if (type) *type = 0;
  if (flags) *flags = 0;
  if (!isValid(movie)) return invalidMovie;
  const auto& references = (*movie)->references;
  // Without an anchor the default stands in, and flags tells so: with only a default of type
  // 'alis', the caller gets a copy of it, 'alis' and flags 1.
  const bool isDefault = !references.anchorDataRef && references.defaultDataRef;
  if (!references.anchorDataRef && !isDefault) return noErr;
  if (type) *type = isDefault ? references.defaultDataRefType : references.anchorDataRefType;
  if (flags) *flags = isDefault;
  return recorded(copyOf(isDefault ? references.defaultDataRef : references.anchorDataRef, dataRef));
}

OSErr KMGetMovieFileTypePublicHandle_priv(Movie movie, Handle* atom) {
  if (!isValid(movie)) {
    if (atom) *atom = nullptr;
    return invalidMovie;
  }
  if (!atom) return recorded(paramErr);
  return (*movie)->references.fileType ? recorded(copyOf((*movie)->references.fileType, atom)) : OSErr{noErr};
}
OSErr KMSetMovieFileTypePublicHandle_priv(Movie movie, Handle atom) {
  return isValid(movie) ? recorded(replace(&(*movie)->references.fileType, atom)) : invalidMovie;
}
OSErr KMIsMovieFileTypeInfoEnabled_priv(Movie movie, bool* enabled) {
  if (!isValid(movie)) return invalidMovie;
  if (!enabled) return recorded(paramErr);
  *enabled = (*movie)->references.fileTypeEnabled;
  return noErr;
}
OSErr KMEnableMovieFileTypeInfo_priv(Movie movie, bool enabled) {
  if (!isValid(movie)) return invalidMovie;
  (*movie)->references.fileTypeEnabled = enabled;
  return noErr;
}
