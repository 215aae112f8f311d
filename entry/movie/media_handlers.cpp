/*
 * Passes the choice and description of a media's handler, its property atom and its input map
 * through enter to the _priv functions.
 */
#include "kinemo/media_handlers.h"

#include "entry/enter.h"
#include "movie/media_handlers.h"

OSErr SetMediaHandler(Media media, Component component) {
  return enter(SetMediaHandler_priv, media, component);
}
// As a parameter, Str255 decays to a pointer, so name is written into the caller's buffer, which
// must hold 256 bytes.
OSErr GetMediaHandlerDescription(Media media, OSType* mediaType, Str255 name, OSType* manufacturer) {
  return enter(GetMediaHandlerDescription_priv, media, mediaType, name, manufacturer);
}
OSErr GetMediaPropertyAtom(Media media, KMAtomContainer* properties) {
  return enter(GetMediaPropertyAtom_priv, media, properties);
}
OSErr SetMediaPropertyAtom(Media media, KMAtomContainer properties) {
  return enter(SetMediaPropertyAtom_priv, media, properties);
}
OSErr GetMediaInputMap(Media media, KMAtomContainer* map) { return enter(GetMediaInputMap_priv, media, map); }
OSErr SetMediaInputMap(Media media, KMAtomContainer map) { return enter(SetMediaInputMap_priv, media, map); }
