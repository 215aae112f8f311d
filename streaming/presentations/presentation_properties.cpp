/*
 * Reads and changes the settings of a presentation or of one of its streams. Most calls go through
 * one of three helpers: one passes a call to the conductor unchanged, one reads from the
 * presentation if no stream is given and from the conductor otherwise, and one stores in the
 * presentation and then tells the conductor. The stored media parameters are also what a status
 * handler is brought up to date from, so their setters pass changes on to it while the
 * presentation is set to send them. A newly set handler, or sending that is newly switched on,
 * gets the whole set at once.
 */
#include "host/drop_error.h"
#include "kinemo/calls/stream_conductor.h"
#include "kinemo/error_numbers.h"
#include "kinemo/status_handlers.h"
#include "output/visual_context.h"
#include "streaming/presentations/media_parameters.h"
#include "streaming/presentations/presentation.h"
#include "streaming/presentations/start_modes.h"

namespace {

// Asks the conductor of the presentation or stream, with the stream and all other arguments as they are.
template <typename... Parameters, typename... Arguments>
OSErr ask(ComponentResult (*call)(ComponentInstance, Word, Parameters...), KMSPresentation id,
          KMSStream stream, Arguments... arguments) {
  // Parameters and Arguments are deduced apart, so an argument may convert to the type that the
  // conductor's call takes. If no presentation is found, the conductor is not asked and the
  // lookup's error is returned.
  PresentationRef presentation;
  const OSErr error = GetPresDataPresOrStream(id, stream, &presentation);
  return error != noErr ? error : static_cast<OSErr>(call(presentation->conductor, stream, arguments...));
}

// The presentation itself knows its own settings, and the conductor those of streams.
template <typename Read, typename... Arguments>
OSErr get(KMSPresentation id, KMSStream stream, Read read,
          ComponentResult (*call)(ComponentInstance, Word, Arguments...),
          std::type_identity_t<Arguments>... arguments) {
  // The argument types come from the conductor's call alone, because std::type_identity_t keeps
  // the arguments out of the deduction. Callers can therefore pass whatever converts to them.
  PresentationRef presentation;
  const OSErr error = GetPresDataPresOrStream(id, stream, &presentation);
  if (error != noErr) return error;
  // A stream of 0 stands for the presentation as a whole, which read answers without the
  // conductor.
  if (stream) return static_cast<OSErr>(call(presentation->conductor, stream, arguments...));
  return read(*presentation);
}

// The conductor hears of both.
template <typename Store, typename... Arguments>
OSErr set(KMSPresentation id, KMSStream stream, Store store,
          ComponentResult (*call)(ComponentInstance, Word, Arguments...),
          std::type_identity_t<Arguments>... arguments) {
  return withoutExceptions([&]() -> OSErr {
    PresentationRef presentation;
    const OSErr error = GetPresDataPresOrStream(id, stream, &presentation);
    if (error != noErr) return error;
    // Only a setting for the whole presentation is stored; one for a single stream goes to the
    // conductor alone, and the status handler does not hear of it.
    if (!stream) store(*presentation);
    // The conductor's answer is the result, but store has already run by then: if the conductor
    // refuses the value, the presentation still keeps it.
    return static_cast<OSErr>(call(presentation->conductor, stream, arguments...));
  });
}

// The status handler that shows itself where the presentation does, or 0.
KMSStatusHandler follower(const Presentation& presentation) {
  // The setters pass this on without a test, so the KMSStatusH calls get 0 while media parameters
  // are not sent.
  return presentation.sendsMediaParams ? presentation.statusHandler : 0;
}

// The presentation holds one reference to its context. The new one is retained before the old one
// is released, so that letting go of the old cannot take the new one with it.
void setVisualContext(Presentation& presentation, KMVisualContext context) {
  if (context == presentation.visualContext) return;
  KMVisualContextRetain(context);
  KMVisualContextRelease(presentation.visualContext);
  presentation.visualContext = context;
}

// Tells a conductor that does not know a call from one that tried it and failed.
bool wasNotHandled(OSErr error) {
  constexpr OSErr noCall = -32767, notConsumed = -2053;
  return notImplemented(error) || error == noCall || error == unknownStreamSelector || error == notConsumed;
}

}  // namespace

// Sends everything that is stored, without looking at sendsMediaParams; callers see to that. A
// presentation without a handler is left as it is.
void KMSPresDUpdateStatusHandler(const Presentation& presentation) {
  const KMSStatusHandler handler = presentation.statusHandler;
  if (!handler) return;
  const KMSMediaParams& media = presentation.mediaParams;
  KMSStatusHSetGWorld(handler, media.port, media.device);
  KMSStatusHSetVisualContext(handler, presentation.visualContext);  // the port has taken its place
  KMSStatusHSetClip(handler, media.clip);
  KMSStatusHSetGraphicsMode(handler, media.graphicsMode, &media.operationColor);
  KMSStatusHSetMatrix(handler, &media.matrix);
  KMSStatusHSetDimensions(handler, media.width, media.height);
  KMSStatusHSetVolumes(handler, media.leftVolume, media.rightVolume);
}

// --- Pictures and sound

OSErr KMSPresGetDimensions(KMSPresentation id, KMSStream stream, Fixed* width, Fixed* height) {
  const auto read = [&](const Presentation& presentation) {
    *width = presentation.mediaParams.width;
    *height = presentation.mediaParams.height;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetDimensions, width, height);
}
// Follows the pattern of the setters below: store the value, show it to the follower, and let set
// pass it to the conductor last.
OSErr KMSPresSetDimensions(KMSPresentation id, KMSStream stream, Fixed width, Fixed height) {
  const auto store = [&](Presentation& presentation) {
    presentation.mediaParams.width = width;
    presentation.mediaParams.height = height;
    KMSStatusHSetDimensions(follower(presentation), width, height);
  };
  return set(id, stream, store, KMSCondSetDimensions, width, height);
}

OSErr KMSPresGetGWorld(KMSPresentation id, KMSStream stream, CGrafPtr* port, GDHandle* device) {
  const auto read = [&](const Presentation& presentation) {
    *port = presentation.mediaParams.port;
    *device = presentation.mediaParams.device;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetGWorld, port, device);
}
OSErr KMSPresSetGWorld(KMSPresentation id, KMSStream stream, CGrafPtr port, GDHandle device) {
  const auto store = [&](Presentation& presentation) {
    presentation.mediaParams.port = port;
    presentation.mediaParams.device = device;
    // A port and a visual context exclude each other as the place to draw, so a new port drops the
    // reference to the context. The handler is told only of the port.
    setVisualContext(presentation, nullptr);
    KMSStatusHSetGWorld(follower(presentation), port, device);
  };
  return set(id, stream, store, KMSCondSetGWorld, port, device);
}

OSErr KMSPresGetVisualContext(KMSPresentation id, KMSStream stream, KMVisualContext* context) {
  const auto read = [&](const Presentation& presentation) {
    *context = presentation.visualContext;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetVisualContext, context);
}
// The port and device stay stored beside the context. That is why KMSPresDUpdateStatusHandler has
// to send the context after them.
OSErr KMSPresSetVisualContext(KMSPresentation id, KMSStream stream, KMVisualContext context) {
  const auto store = [&](Presentation& presentation) {
    setVisualContext(presentation, context);
    KMSStatusHSetVisualContext(follower(presentation), context);
  };
  return set(id, stream, store, KMSCondSetVisualContext, context);
}

OSErr KMSPresGetClip(KMSPresentation id, KMSStream stream, RgnHandle* clip) {
  const auto read = [&](const Presentation& presentation) {
    *clip = nullptr;
    // The caller gets a copy, not the presentation's own region. Clearing *clip first keeps
    // whatever the caller left there from reaching CopyRgnUtil as a region.
    return CopyRgnUtil(presentation.mediaParams.clip, clip);
  };
  return get(id, stream, read, KMSCondGetClip, clip);
}
OSErr KMSPresSetClip(KMSPresentation id, KMSStream stream, RgnHandle clip) {
  const auto store = [&](Presentation& presentation) {
    // A failed copy does not fail the call. The follower and the conductor are given the caller's
    // region, not the stored one, so they get the right clip even then.
    dropError("the conductor has it in any case", CopyRgnUtil(clip, &presentation.mediaParams.clip));
    KMSStatusHSetClip(follower(presentation), clip);
  };
  return set(id, stream, store, KMSCondSetClip, clip);
}

OSErr KMSPresGetMatrix(KMSPresentation id, KMSStream stream, MatrixRecord* matrix) {
  const auto read = [&](const Presentation& presentation) {
    *matrix = presentation.mediaParams.matrix;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetMatrix, matrix);
}
OSErr KMSPresSetMatrix(KMSPresentation id, KMSStream stream, const MatrixRecord* matrix) {
  // Tested before set, because store reads through the pointer. This holds for a single stream as
  // well, although nothing is stored then.
  if (!matrix) return paramErr;
  const auto store = [&](Presentation& presentation) {
    presentation.mediaParams.matrix = *matrix;
    KMSStatusHSetMatrix(follower(presentation), matrix);
  };
  return set(id, stream, store, KMSCondSetMatrix, matrix);
}

OSErr KMSPresGetGraphicsMode(KMSPresentation id, KMSStream stream, std::int16_t* mode, RGBColor* color) {
  const auto read = [&](const Presentation& presentation) {
    *mode = presentation.mediaParams.graphicsMode;
    *color = presentation.mediaParams.operationColor;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetGraphicsMode, mode, color);
}
OSErr KMSPresSetGraphicsMode(KMSPresentation id, KMSStream stream, std::int16_t mode, const RGBColor* color) {
  // As with the matrix, store copies the color, so null is refused at the start.
  if (!color) return paramErr;
  const auto store = [&](Presentation& presentation) {
    presentation.mediaParams.graphicsMode = mode;
    presentation.mediaParams.operationColor = *color;
    KMSStatusHSetGraphicsMode(follower(presentation), mode, color);
  };
  return set(id, stream, store, KMSCondSetGraphicsMode, mode, color);
}

// The presentation keeps no picture, so the conductor is asked even if no stream is given.
OSErr KMSPresGetPicture(KMSPresentation id, KMSStream stream, PicHandle* picture) {
  return ask(KMSCondGetPicture, id, stream, picture);
}
OSErr KMSPresInvalidateRegion(KMSPresentation id, RgnHandle region) {
  return withoutExceptions([&]() -> OSErr {
    const PresentationRef presentation = findPresentation(id);
    if (!presentation) return paramErr;
    // The error is kept for later, so that the status handler gets the region whatever the
    // conductor answers. It gets it even if sendsMediaParams is off, since this is no media
    // parameter.
    const OSErr error = static_cast<OSErr>(KMSCondInvalidateRegion(presentation->conductor, region));
    KMSStatusHInvalidateRegion(presentation->statusHandler, region);
    // A conductor that does not know the call is no failure; a real error from it is returned.
    return wasNotHandled(error) ? noErr : error;
  });
}

OSErr KMSPresGetVolumes(KMSPresentation id, KMSStream stream, std::int16_t* left, std::int16_t* right) {
  const auto read = [&](const Presentation& presentation) {
    *left = presentation.mediaParams.leftVolume;
    *right = presentation.mediaParams.rightVolume;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetVolumes, left, right);
}
// Left and right are stored, shown and passed on as one pair, so a caller that changes one side
// has to give the other again.
OSErr KMSPresSetVolumes(KMSPresentation id, KMSStream stream, std::int16_t left, std::int16_t right) {
  const auto store = [&](Presentation& presentation) {
    presentation.mediaParams.leftVolume = left;
    presentation.mediaParams.rightVolume = right;
    KMSStatusHSetVolumes(follower(presentation), left, right);
  };
  return set(id, stream, store, KMSCondSetVolumes, left, right);
}

// --- Settings

OSErr KMSPresGetEnable(KMSPresentation id, KMSStream stream, bool* isEnabled) {
  const auto read = [&](const Presentation& presentation) {
    *isEnabled = presentation.isEnabled;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetEnable, isEnabled);
}
// Kept in the presentation and passed to the conductor; unlike the media parameters, it does not
// concern the status handler.
OSErr KMSPresSetEnable(KMSPresentation id, KMSStream stream, bool isEnabled) {
  const auto store = [&](Presentation& presentation) { presentation.isEnabled = isEnabled; };
  return set(id, stream, store, KMSCondSetEnable, isEnabled);
}
OSErr KMSPresGetPresenting(KMSPresentation id, KMSStream stream, bool* isPresenting) {
  const auto read = [&](const Presentation& presentation) {
    *isPresenting = presentation.isPresenting;
    return noErr;
  };
  return get(id, stream, read, KMSCondGetPresenting, isPresenting);
}
// This only notes the state and passes it on. The status handler is not told here.
OSErr KMSPresSetPresenting(KMSPresentation id, KMSStream stream, bool isPresenting) {
  const auto store = [&](Presentation& presentation) { presentation.isPresenting = isPresenting; };
  return set(id, stream, store, KMSCondSetPresenting, isPresenting);
}

// Nothing of the segment is stored in the presentation, so setting and getting both go to the
// conductor, with the pointers as the caller gave them.
OSErr KMSPresSetActiveSegment(KMSPresentation id, KMSStream stream, const std::int64_t* start,
                              const std::int64_t* duration) {
  return ask(KMSCondSetActiveSegment, id, stream, start, duration);
}
OSErr KMSPresGetActiveSegment(KMSPresentation id, KMSStream stream, std::int64_t* start,
                              std::int64_t* duration) {
  return ask(KMSCondGetActiveSegment, id, stream, start, duration);
}

OSErr KMSPresSetPlayHints(KMSPresentation id, KMSStream stream, std::uint32_t hints, std::uint32_t mask) {
  return withoutExceptions([&]() -> OSErr {
    constexpr std::uint32_t flushesVideo = 0x400000, handlerFlushes = 8;
    PresentationRef presentation;
    if (const OSErr error = GetPresDataPresOrStream(id, stream, &presentation)) return error;
    // The handler has a flag of its own for this one hint. With 0x400000 in both hints and mask it
    // gets 8 under mask 8; with 0x400000 in the mask only it gets 0 under mask 8, which clears the
    // flag. If the mask lacks the bit, the handler is left alone.
    if (mask & flushesVideo) {
      KMSStatusHSetFlags(presentation->statusHandler, hints & flushesVideo ? handlerFlushes : 0,
                         handlerFlushes);
    }
    // The conductor gets all hints and the full mask, including the bit that was translated for
    // the handler.
    return static_cast<OSErr>(KMSCondSetPlayHints(presentation->conductor, stream, hints, mask));
  });
}
OSErr KMSPresGetPlayHints(KMSPresentation id, KMSStream stream, std::uint32_t* hints) {
  return ask(KMSCondGetPlayHints, id, stream, hints);
}

OSErr KMSPresSetFlags(KMSPresentation id, std::uint32_t flags, std::uint32_t mask) {
  PresentationRef presentation;
  if (const OSErr error = findWithConductor(id, &presentation)) return error;
  // Only bits in the mask change: flags 0101 with new flags 0010 and mask 0011 give 0100 | 0010 =
  // 0110. Changing kmsSends here does not choose another conductor, since that is done when data
  // is opened.
  presentation->flags = (presentation->flags & ~mask) | (flags & mask);
  // Reset after the new flags are stored. Its answer is dropped, so the call succeeds once the
  // presentation is found.
  KMSCondReset(presentation->conductor, 0);
  return noErr;
}
OSErr KMSPresGetFlags(KMSPresentation id, std::uint32_t* flags) {
  if (!flags) return paramErr;
  PresentationRef presentation;
  const OSErr error = findWithConductor(id, &presentation);
  // On failure *flags keeps what the caller had in it.
  if (error == noErr) *flags = presentation->flags;
  return error;
}

// Procedure and refCon belong together and are replaced together. The conductor is not touched.
OSErr KMSPresSetNotificationProc(KMSPresentation id, KMSNotificationUPP procedure, Word refCon) {
  const PresentationRef presentation = findPresentation(id);
  if (!presentation) return paramErr;
  presentation->notification = procedure;
  presentation->refCon = refCon;
  return noErr;
}
OSErr KMSPresGetNotificationProc(KMSPresentation id, KMSNotificationUPP* procedure, Word* refCon) {
  const PresentationRef presentation = findPresentation(id);
  // Both places are required: a caller that wants only one of the values still has to give room
  // for the other.
  if (!presentation || !procedure || !refCon) return paramErr;
  *procedure = presentation->notification;
  *refCon = presentation->refCon;
  return noErr;
}

OSErr KMSPresHasCharacteristic(KMSPresentation id, KMSStream stream, OSType characteristic, bool* answer) {
  PresentationRef presentation;
  // The presentation is found by id alone. The stream is only an argument for the conductor, so it
  // cannot stand in for a missing id as it can where GetPresDataPresOrStream is used.
  const OSErr error = findWithConductor(id, &presentation);
  return error != noErr ? error
                        : static_cast<OSErr>(KMSCondHasCharacteristic(presentation->conductor, stream,
                                                                      characteristic, answer));
}

OSErr KMSPresGetInfo(KMSPresentation id, KMSStream stream, OSType what, void* value) {
  PresentationRef presentation;
  if (const OSErr error = GetPresDataPresOrStream(id, stream, &presentation)) return error;
  // The caller gets a copy of the container that was kept when the data was opened, and has to
  // dispose of it.
  if (what == 'iatm') return SafeHandToHand(presentation->atoms, static_cast<Handle*>(value));
  if (what == 'elst') {
    // The edit list belongs to the whole presentation. The caller gets the presentation's own
    // handle and not a copy, so it must not dispose of it, and the handle is good only until a new
    // list is set.
    if (stream != 0) return paramErr;
    *static_cast<Handle*>(value) = presentation->editList;
    return noErr;
  }
  if (what == 'mstd' || what == 'nstd') {
    const KMSStatusHandler handler = presentation->statusHandler;
    // Only the status handler can answer these two, so without one they count as unknown and are
    // not passed to the conductor.
    return handler ? KMSStatusHGetInfo(handler, what, value) : unknownStreamSelector;
  }
  return static_cast<OSErr>(KMSCondGetInfo(presentation->conductor, stream, what, value));
}

OSErr KMSPresSetInfo(KMSPresentation id, KMSStream stream, OSType what, void* value) {
  return withoutExceptions([&]() -> OSErr {
    PresentationRef presentation;
    if (const OSErr error = GetPresDataPresOrStream(id, stream, &presentation)) return error;
    // The cases up to the last line only add what the presentation does itself. The conductor
    // hears of the selector in any case, unless copying an edit list fails.
    if (what == 'logi' && !value) {
      startLogging(*presentation);
    } else if (what == 'smod' && value) {
      // The value points to a pointer to the mode. The reference is added before the old one is
      // removed, because setting the same mode again could otherwise drop its last reference.
      KMSStartMode* const mode = *static_cast<KMSStartMode**>(value);
      KMSStartMode_AddRef(mode);
      KMSStartMode_RemoveRef(presentation->startMode);
      presentation->startMode = mode;
    } else if (what == 'elst') {
      Handle copy = nullptr;
      // Here the value is the handle itself, while KMSPresGetInfo writes through a pointer to one.
      // The caller keeps its handle, as the presentation works with a copy.
      if (const OSErr error = SafeHandToHand(static_cast<Handle>(value), &copy)) return error;
      // The handler is given the new list while the old one still exists; the reset after it lets
      // go of the old.
      KMSStatusHSetEditList(presentation->statusHandler, copy);
      presentation->editList.reset(copy);
    }
    return static_cast<OSErr>(KMSCondSetInfo(presentation->conductor, stream, what, value));
  });
}

// Properties are not stored in the presentation, so class, property and size reach the conductor
// unchecked in this and the next two calls.
OSErr KMSPresGetPropertyInfo(KMSPresentation id, KMSStream stream, OSType propertyClass, OSType property,
                             OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  return ask(KMSCondGetPropertyInfo, id, stream, propertyClass, property, type, size, flags);
}
OSErr KMSPresGetProperty(KMSPresentation id, KMSStream stream, OSType propertyClass, OSType property,
                         std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  return ask(KMSCondGetProperty, id, stream, propertyClass, property, size, value, sizeUsed);
}
OSErr KMSPresSetProperty(KMSPresentation id, KMSStream stream, OSType propertyClass, OSType property,
                         std::uint32_t size, const void* value) {
  return ask(KMSCondSetProperty, id, stream, propertyClass, property, size, value);
}

// Settings, too, are the conductor's alone. The container and the flags are passed on as they are.
OSErr KMSPresGetSettings(KMSPresentation id, KMSStream stream, KMAtomContainer* settings,
                         std::uint32_t flags) {
  return ask(KMSCondGetSettings, id, stream, settings, flags);
}
OSErr KMSPresSetSettings(KMSPresentation id, KMSStream stream, KMAtomContainer settings,
                         std::uint32_t flags) {
  return ask(KMSCondSetSettings, id, stream, settings, flags);
}
OSErr KMSPresGetSettingsAsText(KMSPresentation id, KMSStream stream, OSType settingsType, OSType format,
                               Handle* text, KMSPanelFilterUPP filter, Word refCon) {
  // The text starts out null and is handed over even after an error, so a caller that passed a
  // place for it finds null there if the conductor filled in nothing. A format of 0 asks for
  // 'set1'.
  KMSSettingsTextRequest request{settingsType, format ? format : 'set1', nullptr, filter, refCon};
  const OSErr error = ask(KMSCondGetInfo, id, stream, 'sttx', &request);
  if (text) *text = request.text;
  return error;
}
OSErr KMSPresSettingsDialogWithFilters(KMSPresentation id, KMSStream stream, Word first, Word second,
                                       Word third, Word filter, Word refCon) {
  return ask(KMSCondSettingsDialog, id, stream, first, second, third, filter, refCon);
}
// The same dialog with 0 for both filter and refCon.
OSErr KMSPresSettingsDialog(KMSPresentation id, KMSStream stream, Word first, Word second, Word third) {
  return KMSPresSettingsDialogWithFilters(id, stream, first, second, third, 0, 0);
}

// The presentation keeps no list of sourcers; adding, removing, counting and indexing all rely on
// the conductor's.
OSErr KMSPresAddSourcer(KMSPresentation id, KMSStream stream, Word sourcer, std::uint32_t flags) {
  return ask(KMSCondAddSourcer, id, stream, sourcer, flags);
}
OSErr KMSPresRemoveSourcer(KMSPresentation id, KMSStream stream, Word sourcer, std::uint32_t flags) {
  return ask(KMSCondRemoveSourcer, id, stream, sourcer, flags);
}
std::int32_t KMSPresGetNumSourcers(KMSPresentation id, KMSStream stream) {
  PresentationRef presentation;
  // The result is a count and has no room for a lookup error, so a presentation that is not found
  // has 0 sourcers.
  if (GetPresDataPresOrStream(id, stream, &presentation) != noErr) return 0;
  return static_cast<std::int32_t>(KMSCondGetNumSourcers(presentation->conductor, stream));
}
OSErr KMSPresGetIndSourcer(KMSPresentation id, KMSStream stream, std::int32_t index, Word* sourcer) {
  return ask(KMSCondGetIndSourcer, id, stream, index, sourcer);
}

// --- The status handler

OSErr KMSPresGetStatusHandler(KMSPresentation id, KMSStatusHandler* handler) {
  // The handler stays with its present owner; a presentation without one gives 0 and noErr.
  const PresentationRef presentation = findPresentation(id);
  if (!presentation || !handler) return paramErr;
  *handler = presentation->statusHandler;
  return noErr;
}
OSErr KMSPresSetStatusHandler(KMSPresentation id, KMSStatusHandler handler, bool owned) {
  return withoutExceptions([&]() -> OSErr {
    const PresentationRef presentation = findPresentation(id);
    if (!presentation) return paramErr;
    // Setting the same handler again must not dispose of it; then only the ownership changes. A
    // handler that is not owned is replaced without being removed or disposed of.
    if (presentation->ownsStatusHandler && presentation->statusHandler != handler) {
      // The old one tells the presentation that it has none any more.
      const KMSStatusHandler old = presentation->statusHandler;
      // Given up before the old handler is removed, so that a call back into this function
      // meanwhile finds nothing to dispose of a second time.
      presentation->ownsStatusHandler = false;
      KMSStatusHRemovePresentation(old, id);
      KMSStatusHDisposeHandler(old);
    }
    // Stored after the old handler is gone, since its parting notice would otherwise wipe out the
    // new one.
    presentation->statusHandler = handler;
    presentation->ownsStatusHandler = owned;
    // A new handler knows nothing of what was set before, so it gets all media parameters now.
    if (presentation->sendsMediaParams) KMSPresDUpdateStatusHandler(*presentation);
    return noErr;
  });
}
OSErr KMSPresSetStatusFlags(KMSPresentation id, std::uint32_t flags, std::uint32_t mask) {
  return withoutExceptions([&]() -> OSErr {
    const PresentationRef presentation = findPresentation(id);
    if (!presentation) return paramErr;
    const KMSStatusHandler handler = presentation->statusHandler;
    // Without a handler there is nothing to set, which counts as success.
    return handler ? KMSStatusHSetFlags(handler, flags, mask) : OSErr{noErr};
  });
}
OSErr KMSPresSetSendMediaParamsToStatusH(KMSPresentation id, bool sends) {
  return withoutExceptions([&]() -> OSErr {
    const PresentationRef presentation = findPresentation(id);
    if (!presentation) return paramErr;
    // While sending was off, changes reached only the presentation and the conductor, so the
    // handler has to catch up when it goes on. Switching on twice sends nothing more, and
    // switching off leaves the handler with what it last got.
    const bool isNew = sends && !presentation->sendsMediaParams;
    presentation->sendsMediaParams = sends;
    if (isNew) KMSPresDUpdateStatusHandler(*presentation);
    return noErr;
  });
}
