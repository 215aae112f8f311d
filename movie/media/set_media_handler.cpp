// Giving a media another handler. What the old one knows of its media goes over to the new one in the form in
// which it is stored with a movie.
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/ask_handler.h"
#include "movie/clones.h"
#include "movie/media_handlers.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "moviefile/write_target.h"

namespace {

// What the old handler stores: its media information atom, and where its data is.
struct Saved {
  OwnedHandle dataRef;
  OSType dataRefType = 0;
  OwnedHandle atom;
  std::uint32_t atomSize = 0;
};

OSErr save(ComponentInstance handler, Saved* saved) {
  OSErr error = noErr;
  saved->atom.reset(QRMemNewHandle(0, &error));
  // A media need not have any data.
  MediaGetDataRefBlob(handler, 1, saved->dataRef.out(), &saved->dataRefType, nullptr);
  PublicMovieWriteState state{};
  state.buffer = saved->atom;
  if (error == noErr) error = SetUpPutPartials_priv(&state, false, 0);
  if (error == noErr) error = static_cast<OSErr>(MediaPutMediaInfoAtom(handler, &state));
  if (error == noErr) error = CleanupPutPartials_priv(&state);
  saved->atomSize = state.offset;
  return error;
}

OSErr restore(ComponentInstance handler, Media media, const Saved& saved) {
  PublicMovieReadState state{};
  state.buffer = saved.atom;
  state.dataEnd = saved.atomSize;
  state.fillProc = getNoDataMH;
  return static_cast<OSErr>(MediaGetMediaInfoAtom(handler, &state, media));
}

// The media is stored with the description of its handler, which is to read it again.
void takeOver(Media media, ComponentInstance handler, const HandlerDescription& description, Handle name) {
  MediaType& record = **media;
  record.handler = handler;
  record.handlerDesc = description;
  record.mediaType = description.subType;
  if (record.handlerName) QRMemDisposeHandle(record.handlerName);
  record.handlerName = name;
  bool hasSound = false;
  record.hasSoundCharacteristic = MediaHasCharacteristic(handler, 'sndi', &hasSound) == noErr && hasSound;
}

OSErr setHandler(Media media, Component component) {
  HandlerDescription description;
  OwnedHandle name;
  if (const OSErr error = describeHandler(component, &description, &name)) return error;
  if (description.type != 'mhlr') return unsuitableComponent;
  OwnedInstance handler;
  if (OpenAComponent(component, handler.out()) != noErr) return handlerNotOpened;

  const ComponentInstance old = (*media)->handler;
  Saved saved;
  OSErr error = old ? save(old, &saved) : OSErr{noErr};
  (*(*media)->track)->sound.handlerChanged();
  if (error == noErr) {
    error = static_cast<OSErr>(MediaHandlerInit(handler, media, saved.dataRef, saved.dataRefType));
  }
  if (error == noErr && old) error = restore(handler, media, saved);
  if (error != noErr) return error;

  takeOver(media, handler.release(), description, name.release());
  Track track = (*media)->track;
  Movie movie = (*track)->movie;
  if ((*movie)->clock.source == Word(track)) ChooseMovieClock_priv(movie, 0);  // it goes with the old handler
  leaveClones(media);
  if (old && (*media)->isClone) MediaCloneMedia(old, nullptr, 0);
  (*media)->isClone = false;  // the new handler has read samples of its own
  if (old) CloseComponent(old);
  error = CallMediaGetMovieComplete(media, 0);
  if (error != noErr) return error;
  dropError("a track without its sound still shows its pictures",
            sendAudioContextToMediaHandler(movie, track, media));
  const bool enabled = (*track)->versionFlags & trackEnabled && (*movie)->active;
  return static_cast<OSErr>(MediaEnable((*media)->handler, enabled));
}

}  // namespace

OSErr getNoDataMH(PublicMovieReadState*, std::uint32_t) { return badMovieAtom; }

OSErr SetMediaHandler_priv(Media media, Component component) {
  return isValid(media) ? recorded(setHandler(media, component)) : invalidMedia;
}
