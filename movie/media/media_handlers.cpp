// Choosing the component that serves a media, and what it says about itself.
#include "movie/media_handlers.h"

#include <cstring>

#include "foundation/atoms.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "movie/ask_handler.h"
#include "movie/records.h"
#include "movie/trace.h"
#include "movie/track_references.h"

namespace {

// Manufacturer, flags and mask of 0 leave the search open, so the first registered media handler
// of this type is taken, whoever made it.
constexpr ComponentDescription handlerOf(OSType type) { return {'mhlr', type, 0, 0, 0}; }

// A missing component gives noHandlerFound. Two errors of opening, not thread-safe and out of
// memory, reach the caller unchanged; otherwise what counts is whether an instance exists, and
// without one the answer is handlerNotOpened.
OSErr openHandler(OSType type, Component* component, OwnedInstance* instance) {
  const ComponentDescription wanted = handlerOf(type);
  *component = FindNextComponent(nullptr, &wanted);
  if (!*component) return noHandlerFound;
  const OSErr error = OpenAComponent(*component, instance->out());
  if (error == componentNotThreadSafeErr || error == memFullErr) return error;
  return ComponentInstance{*instance} ? OSErr{noErr} : handlerNotOpened;
}

// The length byte is cleared first, so a null or empty handle yields an empty name. Otherwise the
// handle's bytes are copied whole, its own length byte among them, and the buffer must have room
// for the handle's full size.
void copyName(Handle from, unsigned char* name) {
  const Size size = from ? QRMemGetHandleSize(from) : 0;
  if (name) *name = 0;
  if (name && size > 0) std::memcpy(name, *from, static_cast<std::size_t>(size));
}

}  // namespace

// The name handle starts empty and GetComponentInfo fills it. The description is written on
// failure too, so callers have to look at the error before they use it.
OSErr describeHandler(Component component, HandlerDescription* description, OwnedHandle* name) {
  OSErr error = noErr;
  name->reset(QRMemNewHandle(0, &error));
  ComponentDescription found{};
  if (error == noErr) error = GetComponentInfo(component, &found, *name);
  // The mask that the registry answers is a number of this process.
  *description = {0, found.type, found.subtype, found.manufacturer, found.flags, 0, {}};
  return error;
}

// Opening and describing come first, so if either fails the media keeps its old handler, name and
// description. A given description replaces the component's own, but the name still comes from the
// component. The media is not checked here and must be valid.
OSErr PrivateChangeMediaType_priv(Media media, OSType type, Handle dataRef, OSType dataRefType,
                                  const HandlerDescription* given) {
  Component component = nullptr;
  OwnedInstance instance;
  OSErr error = openHandler(type, &component, &instance);
  HandlerDescription description;
  OwnedHandle name;
  if (error == noErr) error = describeHandler(component, &description, &name);
  if (error != noErr) return error;
  // The media owns its name handle, so the old one has to go before the pointer is overwritten.
  if ((*media)->handlerName) QRMemDisposeHandle((*media)->handlerName);
  (*media)->handlerDesc = given ? *given : description;
  (*media)->handlerName = name.release();
  // From here on the media already carries the new description and name. If this fails they stay,
  // while handler and mediaType keep their former values.
  error = static_cast<OSErr>(MediaHandlerInit(instance, media, dataRef, dataRefType));
  if (error != noErr) return error;
  bool hasSound = false;
  // The handler's answer counts only if the call itself succeeded; a handler that doesn't know the
  // call is taken as having no sound.
  hasSound = MediaHasCharacteristic(instance, 'sndi', &hasSound) == noErr && hasSound;
  // Must come before the release below, after which instance no longer holds the handler.
  trace(TraceEvent::created, ComponentInstance{instance}, Traced::mediaHandler);
  (*media)->handler = instance.release();
  (*media)->mediaType = given ? +given->subType : type;
  if (hasSound) (*media)->hasSoundCharacteristic = true;
  return noErr;
}

// On success the open instance passes to the caller, who then owns it. If no component was found,
// nothing was opened and *handler becomes null.
OSErr InitMediaProcs(OSType type, ComponentInstance* handler) {
  Component component = nullptr;
  OwnedInstance instance;
  const OSErr error = openHandler(type, &component, &instance);
  *handler = instance.release();
  return error;
}

// --- Descriptions

OSErr GetMediaHandlerDescription_priv(Media media, OSType* mediaType, Str255 name, OSType* manufacturer) {
  if (!isValid(media)) return invalidMedia;
  // Read from the media's stored description, so one that was given to PrivateChangeMediaType_priv
  // shows here in place of the component's.
  store(mediaType, OSType{(*media)->handlerDesc.subType});
  store(manufacturer, OSType{(*media)->handlerDesc.manufacturer});
  copyName((*media)->handlerName, name);
  return noErr;
}

OSType mediaTypeOf(Media media) { return isMedia(media) ? OSType{(*media)->handlerDesc.subType} : 0; }
OSType mediaTypeOf(Track track) { return isTrack(track) ? mediaTypeOf((*track)->media) : 0; }

OSErr GetHandlerDescription(Component component, OSType* mediaType, Str255 name, OSType* manufacturer) {
  HandlerDescription description;
  OwnedHandle text;
  // Asks the component directly, without opening it or needing a media. On an error the outputs
  // stay as they were.
  const OSErr error = describeHandler(component, &description, &text);
  if (error != noErr) return recorded(error);
  store(mediaType, OSType{description.subType});
  store(manufacturer, OSType{description.manufacturer});
  copyName(text, name);
  return noErr;
}

// --- Settings that the handler keeps or works by

OSErr GetMediaPropertyAtom_priv(Media media, KMAtomContainer* properties) {
  if (!properties) return recorded(paramErr);
  return askHandler(media, MediaGetPropertyAtom, properties);
}

OSErr SetMediaPropertyAtom_priv(Media media, KMAtomContainer properties) {
  const OSErr error = askHandler(media, MediaSetPropertyAtom, properties);
  // Any answer but invalidMedia bumps the seed, errors of the handler included.
  if (error != invalidMedia) BumpMediaSeed_priv(media);
  return error;
}

OSErr GetMediaInputMap_priv(Media media, KMAtomContainer* map) {
  if (!isValid(media)) return invalidMedia;
  if (!map) return recorded(paramErr);
  *map = (*media)->inputMap;
  // *map is the media's own container up to this point; QRMemHandToHand puts a duplicate in its
  // place, which the caller then owns. A media without a map gives a new, empty container.
  const OSErr error = *map ? QRMemHandToHand(map) : KMNewAtomContainer_priv(map);
  // After a failed copy the pointer could still be the media's own map, which the caller must not
  // get hold of.
  if (error != noErr) *map = nullptr;
  return recorded(error);
}

OSErr SetMediaInputMap_priv(Media media, KMAtomContainer map) {
  if (!isValid(media)) return invalidMedia;
  // The media keeps a copy, so the caller's map remains the caller's. A failed copy returns before
  // the media is touched, and a null map takes the present one away.
  if (map) {
    if (const OSErr error = QRMemHandToHand(&map)) return recorded(error);
  }
  // Holds the former map until the function returns, so it outlives the call that tells the
  // handler about the new one.
  OwnedContainer old((*media)->inputMap);
  (*media)->inputMap = map;
  const ComponentResult result = MediaTrackInputMapChanged((*media)->handler, map);
  noteReferencesChanged((*(*media)->track)->movie);
  BumpMediaSeed_priv(media);
  // The new map is in place and the seed bumped by now, so an error reported here doesn't mean
  // that the old map is back.
  return notImplemented(result) ? OSErr{noErr} : recorded(static_cast<OSErr>(result));  // it need not care
}
