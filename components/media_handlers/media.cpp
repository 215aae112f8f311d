// A handler's media, and the movie that it is in.
#include <algorithm>
#include <utility>

#include "handler.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "kinemo/media.h"
#include "kinemo/movies.h"
#include "kinemo/tracks.h"
#include "played_data.h"
#include "render.h"
#include "shared/whole_call.h"

// Clients hear that there is something new to show, and may dispose of the media then.
static std::shared_ptr<MediaHandler> heldHandlerBehind(Media media) {
  // The shared pointer keeps the handler alive while its clients are called, even if one of them
  // closes it. It is empty when no handler is found.
  MediaHandler* const handler = handlerBehind(media);
  return handler ? handler->shared_from_this() : nullptr;
}

// All media learn their new times before anybody is told, so a client that asks about another
// media of this store does not get old ones. The store holds itself, as the last media may leave
// it meanwhile.
void Store::samplesChanged() {
  const auto held = shared_from_this();
  for (std::size_t i = 0; i < media.size(); ++i) {
    SetMediaBoundaryTimes(media[i], samples.decodeDuration(), samples.displayStart(), samples.displayEnd(),
                          samples.advanceDecodeTime(), samples.haveDisplayOffsets());
  }
  // The samples are there, also when memory is too short for telling of them.
  withoutExceptions([&] {
    // Goes through a copy, because a media that is disposed of on the way erases itself from the
    // list.
    for (Media each : std::vector(media)) {
      const auto handler = heldHandlerBehind(each);
      if (!handler) continue;
      handler->scene.clear();
      handler->display.renderAgain();
      // Has its own guard, so that one media whose sound fails does not keep the others from
      // hearing of the change.
      withoutExceptions([&] { handler->sound.contentsChanged(); });
    }
    tellOfNewSound();
  });
}

// Descriptions and decoded frames may belong to other samples now, so the decoder forgets them and
// codecs must agree again. Unlike in samplesChanged, exceptions reach the caller.
void Store::framesChanged() {
  const auto held = shared_from_this();
  for (Media each : std::vector(media)) {
    const auto handler = heldHandlerBehind(each);
    if (!handler) continue;
    handler->decoder.forget();
    handler->accepted.clear();
    handler->display.renderAgain();
    handler->sound.contentsChanged();
  }
  tellOfNewSound();
}

void Store::tellOfNewSound() {
  std::vector<Movie> movies;
  for (Media each : media) {
    MediaHandler* const handler = handlerBehind(each);
    if (handler && handler->display.track && handler->sound.hasNewFormat())
      movies.push_back(GetTrackMovie(handler->display.track));
  }
  // From here on only the local list is used, since the first movie told may already end the
  // store. A movie with two media of new format is in it twice.
  for (Movie each : movies) soundFormatHasChanged(each);
}

// Takes out only this media. The store itself lives on as long as another handler shares it.
void MediaHandler::leaveStore() { std::erase(store->media, media); }

MediaHandler::~MediaHandler() {
  leaveStore();
  if (properties) KMDisposeAtomContainer(properties);
}

namespace {

OSErr initialize(MediaHandler* handler, Media media, Handle dataRef, OSType type) {
  if (!handler->samples().table()) return memFullErr;
  // Must come before the media is set, because leaveStore erases by the old value. Called twice
  // with the same media, this still leaves it in the list once.
  handler->leaveStore();
  handler->media = media;
  handler->store->media.push_back(media);
  return dataRef ? handler->data().add(dataRef, type, nullptr) : OSErr{noErr};
}

OSErr movieIsComplete(MediaHandler* handler, const MediaMovieCompleteRecord* record) {
  handler->samples().setTimeScale(record->mediaTimeScale);
  Display& display = handler->display;
  display.track = record->track;
  display.movieScale = record->movieTimeScale;
  display.mediaScale = record->mediaTimeScale;
  display.rate = record->rate;
  display.matrix = record->matrix;
  display.port = record->port;
  display.device = record->gdevice;
  dropError("a movie without memory for it shows all of the picture", display.matte.set(record->matte));
  display.drawAgain();
  // Files are held before the played data is sought. When none of that is found the answer is an
  // error, but the display has been filled in already.
  if (!(record->flags & newMovieDontResolveDataRefs)) handler->data().holdFiles();
  return findPlayedData(handler) == FoundData::none ? unresolvedDataRef : OSErr{noErr};
}

OSErr mediaTimeScaleChanged(MediaHandler* handler, TimeScale scale) {
  // Samples and display each keep the scale and must agree: the frame rate, for one, combines the
  // sample count and duration of the one with the scale of the other.
  handler->samples().setTimeScale(scale);
  handler->display.mediaScale = scale;
  handler->display.lookAgain();
  return noErr;
}

// The media gets the samples and the data of the other one, and both change together. Without a source it has
// none again.
OSErr cloneMedia(MediaHandler* handler, Media source, Word) {
  std::shared_ptr<Store> store;
  if (source) {
    const MediaHandler* other = handlerBehind(source);
    // Kinds are compared by address, so both handlers must point to the same MediaKind object.
    if (!other || other->kind != handler->kind) return paramErr;
    store = other->store;
  } else {
    store = std::make_shared<Store>();
  }
  // The new store is already held at this point, so a media can even be cloned from itself: it
  // leaves the list and joins it again. Leaving has to come before the assignment, since it works
  // on the store that the handler has now.
  handler->leaveStore();
  handler->store = std::move(store);
  handler->store->media.push_back(handler->media);
  // Tells every media of the store, not only the one that has just joined.
  handler->store->framesChanged();
  return noErr;
}

OSErr hasCharacteristic(MediaHandler* handler, OSType characteristic, bool* has) {
  const auto& all = handler->kind->characteristics;
  *has = std::find(all.begin(), all.end(), characteristic) != all.end();
  // Who extracts sound that has no decoder would take silence for it.
  if (*has && characteristic == 'earx') *has = isHeard(handler);
  return noErr;
}

// --- Settings

OSErr getProperties(MediaHandler* handler, KMAtomContainer* properties) {
  *properties = handler->properties;
  // The caller gets a copy of its own to dispose of; without properties it gets NULL and noErr.
  return *properties ? QRMemHandToHand(properties) : OSErr{noErr};
}

OSErr setProperties(MediaHandler* handler, KMAtomContainer properties) {
  if (properties) {
    // Copied before the old container goes, so a lack of memory leaves the settings as they were.
    if (const OSErr error = QRMemHandToHand(&properties)) return error;
  }
  if (handler->properties) KMDisposeAtomContainer(handler->properties);
  handler->properties = properties;
  return noErr;
}

OSErr getGraphicsMode(MediaHandler* handler, std::int32_t* mode, RGBColor* color) {
  store(mode, handler->graphicsMode);
  store(color, handler->opColor);
  return noErr;
}

OSErr setSoundBalance(MediaHandler* handler, std::int16_t balance) {
  // The seed moves only when the value differs; setting the same balance again does not make the
  // media look changed.
  if (std::exchange(handler->balance, balance) != balance) BumpMediaSeed(handler->media);
  return noErr;
}

OSErr getSoundBalance(MediaHandler* handler, std::int16_t* balance) {
  store(balance, handler->balance);
  return noErr;
}

// The other handler may be that of a plug-in, which has one of these behind it, or is of a kind of its own.
OSErr copySettings(MediaHandler* handler, Media, ComponentInstance from) {
  MediaGetGraphicsMode(from, &handler->graphicsMode, &handler->opColor);
  MediaGetSoundBalance(from, &handler->balance);
  MediaGetSoundBassAndTreble(from, &handler->sound.bass, &handler->sound.treble);
  // Bass and treble were written straight into the fields, so the sound has to be told of them.
  handler->sound.tellLevels();
  if (const MediaHandler* const other = mediaHandler(from)) handler->otherSettings = other->otherSettings;
  Handle properties = nullptr;
  const ComponentResult result = MediaGetPropertyAtom(from, &properties);
  // Disposes of the container on every way out; setProperties makes its own copy.
  const OwnedHandle owned(properties);
  // A handler that does not know this call has no properties to give, which is no reason to fail
  // the copy.
  if (notImplemented(result)) return noErr;
  return result == noErr ? setProperties(handler, properties) : static_cast<OSErr>(result);
}

// Compares type, subtype and manufacturer, but no flags. If either component cannot be asked, they
// count as different.
bool haveSameComponent(ComponentInstance a, ComponentInstance b) {
  ComponentDescription first{}, second{};
  return GetComponentInfo(a, &first, nullptr) == noErr && GetComponentInfo(b, &second, nullptr) == noErr &&
         first.type == second.type && first.subtype == second.subtype &&
         first.manufacturer == second.manufacturer;
}

bool canJoin(MediaHandler* handler, MediaHandler* other) {
  if (other->kind != handler->kind) return false;
  // For sound the kind is not enough, and its own rule decides. Text must also agree in its plain
  // encoding; media of other kinds can join when the kind is the same.
  if (handler->kind->type == 'soun') return handler->sound.canJoin(other->sound);
  const auto& all = handler->kind->characteristics;
  const bool isText = std::find(all.begin(), all.end(), OSType{'text'}) != all.end();
  return !isText || plainEncodingOf(*handler) == plainEncodingOf(*other);
}

OSErr compareForCopy(MediaHandler* handler, bool* canMerge, Media, ComponentInstance otherHandler) {
  if (!canMerge) return paramErr;
  MediaHandler* const other = mediaHandler(otherHandler);
  // The other handler is not one of these. It is compared with the handler that the media itself
  // names, which may be a plug-in in front of this one.
  if (!other) {
    *canMerge = haveSameComponent(otherHandler, GetMediaHandler(handler->media));
    return noErr;
  }
  *canMerge = canJoin(handler, other);
  return noErr;
}

// --- What the movie does

OSErr beginPrePreroll(MediaHandler* handler, TimeValue time, Fixed rate,
                      MoviePrePrerollCompleteUPP completion, Word refCon) {
  // The end is reported through the completion, so there is no beginning without one. The noErr
  // below says that it has begun, not that it is done.
  if (!completion) return paramErr;
  handler->preroll.begin(time, rate, completion, refCon);
  return noErr;
}
OSErr cancelPrePreroll(MediaHandler* handler, Word) {
  handler->preroll.cancel();
  return noErr;
}

// For what a media only has to know when it shows something.
ComponentResult hear(ComponentCallBlock*, Word) { return noErr; }

// A call that leads to hear is answered with noErr and changes nothing; one that is not listed
// here is not answered by this table at all.
constexpr ComponentOperation mediaCalls[] = {
    {MediaHandlerInitSelector, receiveCall<initialize>},
    {MediaPreRollSelector, hear},
    {MediaPrePrerollBeginSelector, receiveCall<beginPrePreroll>},
    {MediaPrePrerollCancelSelector, receiveCall<cancelPrePreroll>},
    {MediaSetVolumeSelector, hear},
    {MediaLoadIntoRamCompleteSelector, hear},
    {MediaMediaTimeScaleChangedSelector, receiveCall<mediaTimeScaleChanged>},
    {MediaGetMovieCompleteSelector, receiveWhole<movieIsComplete>},
    {MediaCompareForCopySelector, receiveCall<compareForCopy>},
    {MediaCopySettingsFromComponentSelector, receiveCall<copySettings>},
    {MediaMovieDataRefChangedSelector, hear},
    {MediaPreRollCompleteSelector, hear},
    {MediaSetPlayHintsSelector, hear},
    {MediaGetPropertyAtomSelector, receiveWhole<getProperties>},
    {MediaSetPropertyAtomSelector, receiveCall<setProperties>},
    {MediaSetOffScreenBufferSelector, hear},
    {MediaTrackInputMapChangedSelector, hear},
    {MediaReferencesChangedSelector, hear},
    {MediaSetSoundLocalizationSelector, hear},
    {MediaCloneMediaSelector, receiveCall<cloneMedia>},
    {MediaGetGraphicsModeSelector, receiveCall<getGraphicsMode>},
    {MediaSetSoundBalanceSelector, receiveCall<setSoundBalance>},
    {MediaGetSoundBalanceSelector, receiveCall<getSoundBalance>},
    {MediaHasCharacteristicSelector, receiveWhole<hasCharacteristic>},
    {MediaSetScreenLockSelector, hear},
    {MediaTimeBaseChangedSelector, hear},
};

}  // namespace

// constinit makes sure that this is filled in before any code runs, so tables in other files can
// refer to it whatever the order of their initialization. The extern declaration in the header
// makes the constant visible outside this file.
constinit const Operations mediaOperations = mediaCalls;
