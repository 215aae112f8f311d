// The component that serves a media: choosing it, and telling it about its movie. The calls that clients have
// too are described in kinemo/media_handlers.h.
#pragma once

#include "host/memory.h"
#include "kinemo/media_handlers.h"
#include "kinemo/movie_atoms.h"
#include "kinemo/stored_movies.h"
#include "kinemo/types.h"

// Finds, opens and initialises a handler for the type. The media gets this description instead of the
// component's own when there is one.
[[nodiscard]] OSErr PrivateChangeMediaType_priv(Media media, OSType type, Handle dataRef, OSType dataRefType,
                                                const HandlerDescription* description);
// What a media keeps of its handler's component: the description and the name.
[[nodiscard]] OSErr describeHandler(Component component, HandlerDescription* description, OwnedHandle* name);
// Opens a handler that belongs to no media. noHandlerFound when there is none for the type, handlerNotOpened
// when it does not open, componentNotThreadSafeErr when this thread may not have it.
[[nodiscard]] OSErr InitMediaProcs(OSType type, ComponentInstance* handler);

// Tells the handler that its movie is complete, with all that it needs to know of it. A handler whose data is
// not found answers 0: its track is disabled and marked as unresolved.
[[nodiscard]] OSErr CallMediaGetMovieComplete(Media media, std::uint32_t flags);
// Another program may have given a clip's file a title, and moved all of the clip in there: the media reads it where it is now.
// Whether there was any such clip. Looks into each file once, and only where the clip was missing already.
bool followClips(Media media);
// The same where the other program has written a new file, which has taken the place of the one that is read.
bool followIntoNewFile(Media media, std::int16_t dataRefIndex);
// Switches such a track on again when its data has come, as where a disk was plugged in.
void takeBackData(Track track);
// The same for all tracks, for whoever wants the whole movie now: each clip that is missing is looked for, which turns of the
// movie do one after the other.
void lookForMissingData(Movie movie);

// Gives the handler of an active movie's track the movie's audio context when it needs one.
[[nodiscard]] OSErr sendAudioContextToMediaHandler(Movie movie, Track track, Media media);

[[nodiscard]] OSErr SetMediaHandler_priv(Media media, Component component);
// 0 for none.
OSType mediaTypeOf(Media media);
OSType mediaTypeOf(Track track);
[[nodiscard]] OSErr GetMediaHandlerDescription_priv(Media media, OSType* mediaType, Str255 name,
                                                    OSType* manufacturer);
// The same of a component.
[[nodiscard]] OSErr GetHandlerDescription(Component component, OSType* mediaType, Str255 name,
                                          OSType* manufacturer);

[[nodiscard]] OSErr GetMediaPropertyAtom_priv(Media media, KMAtomContainer* properties);
[[nodiscard]] OSErr SetMediaPropertyAtom_priv(Media media, KMAtomContainer properties);
[[nodiscard]] OSErr GetMediaInputMap_priv(Media media, KMAtomContainer* map);
[[nodiscard]] OSErr SetMediaInputMap_priv(Media media, KMAtomContainer map);

// The fill procedure of a read state that has everything in memory.
[[nodiscard]] OSErr getNoDataMH(PublicMovieReadState* state, std::uint32_t size);

// The movie's listener on its audio context: hands changes on to the movie's own listeners.
void AudioContextIOProcListenerCallback(KMAudioContext source, OSType propertyClass, OSType property,
                                        Word movie);
