// The status handlers that there are, and the calls that name one.
#include <algorithm>
#include <cstring>

#include "foundation/resource_file.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/streaming.h"
#include "output/visual_context.h"
#include "streaming/presentations/media_parameters.h"
#include "streaming/presentations/presentation.h"
#include "streaming/status/handler.h"
#include "streaming/toolkit/texts.h"

namespace {

// The notifications below pass these without a text, so chooseText takes the text that statusText
// has for the number.
constexpr std::int32_t statusPlays = 13, statusStopped = 14;

// The list shares each handler with the calls at work on it. Taking one out of the list destroys
// it only when the last such call has let go.
Lasting<std::vector<StatusHandlerRef>> handlers;

// Does something with a handler that is there.
template <typename Use>
OSErr with(KMSStatusHandler id, Use use, OSErr otherwise = paramErr) {
  return withoutExceptions([&]() -> OSErr {
    // The local reference keeps the handler alive while use runs, even if use calls out and the
    // handler is disposed of meanwhile. An unknown id gives otherwise, which callers set to noErr
    // where a missing handler is no error.
    const StatusHandlerRef handler = findStatusHandler(id);
    if (!handler) return otherwise;
    // Comes before each use, so that use does not set up or draw into a port that has been closed
    // since the last call.
    handler->leaveClosedPort();
    // A use that returns nothing counts as successful; others give their own result.
    if constexpr (std::is_void_v<decltype(use(*handler))>) {
      use(*handler);
      return noErr;
    } else {
      return use(*handler);
    }
  });
}

// Callers may pass null for a result that they don't want. Value is deduced from the pointer
// alone, so the value may be of another type that converts to it.
template <typename Value>
void answer(Value* out, std::type_identity_t<Value> value) {
  if (out) *out = value;
}

bool forget(StatusHandler& handler, KMSPresentation presentation) {
  return std::erase(handler.presentations, presentation) > 0;
}

// A given text comes first; null and the empty text both fall back to the text of the number.
void chooseText(Str255 kept, const char* given, std::int32_t number) {
  if (given && *given) {
    CopyCToPStr(given, kept);
  } else {
    statusText(number, kept);
  }
}

// Whether it disposes of the handler when it ends.
bool owns(KMSPresentation id, KMSStatusHandler handler) {
  const PresentationRef presentation = findPresentation(id);
  // The flag alone would not do, as it may be about another handler that the presentation has now.
  return presentation && presentation->ownsStatusHandler && presentation->statusHandler == handler;
}

void start(StatusHandler& handler) {
  if (!(handler.flags & kmsShowsNoWaitMovie)) handler.waitMovie.startMovie();
}

// Whether anything is shown at a time of the presentation.
bool isShownAt(Handle editList, std::int64_t time) {
  // Without an edit list the whole time counts as shown.
  if (!editList) return true;
  const Size size = QRMemGetHandleSize(editList);
  // The number of whole edits that fit into the handle. The loop tests it before the list's count,
  // so a handle too small for the count is not read at all, and a count that is too large does not
  // lead past the end.
  const Size room =
      size < Size{sizeof(std::int32_t)} ? 0 : (size - Size{sizeof(std::int32_t)}) / Size{sizeof(KMSEdit)};
  const KMSEditList& list = *reinterpret_cast<const KMSEditList*>(*editList);
  // Durations add up to the end of each edit, and the first edit that ends after the time decides.
  // With an empty edit of 100 and then a filled one of 200, time 50 gives false, 100 gives true
  // and 300, past the end, gives false.
  std::int64_t end = 0;
  for (Size i = 0; i < room && i < list.count; ++i) {
    constexpr std::int64_t isEmpty = -1;
    // A sum that overflows stays at the largest value; wrapped round to a negative one, it would
    // make the edit seem to end before the time.
    if (__builtin_add_overflow(end, +list.edits[i].duration, &end)) end = INT64_MAX;
    if (end > time) return list.edits[i].mediaTime != isEmpty;
  }
  return false;
}

}  // namespace

// Gives null for an unknown id. Hold the returned reference for as long as the handler is used,
// since the list may lose its own at the next call out.
StatusHandlerRef findStatusHandler(KMSStatusHandler id) {
  const auto found = std::find_if(handlers->begin(), handlers->end(),
                                  [&](const StatusHandlerRef& one) { return one->id == id; });
  return found == handlers->end() ? nullptr : *found;
}

// Changes the handlers' side only: the presentation is not told, and the edit lists stay.
void leaveStatusHandlers(KMSPresentation presentation) {
  for (const StatusHandlerRef& handler : *handlers) forget(*handler, presentation);
}

// --- Making them

OSErr KMSStatusHNewHandler(std::uint32_t flags, KMSStatusHandler* id) {
  if (!id) return paramErr;
  *id = 0;
  return withoutExceptions([&]() -> OSErr {
    // The mask of all ones makes setFlags replace all the flags and act on each that it knows,
    // which loads the wait movie if one is to be shown. The id is given out only after the handler
    // is in the list, so an exception on the way leaves it 0.
    const auto handler = std::make_shared<StatusHandler>();
    // Without its movie it still has its texts.
    dropError("without its movie it still has its texts", handler->setFlags(flags, 0xFFFFFFFF));
    handlers->push_back(handler);
    *id = handler->id;
    return noErr;
  });
}

// Makes the handler's half of the link only. Unlike KMSStatusHSetPresentation, it does not set the
// handler in the presentation or ask it for anything; the edit list comes from the caller.
OSErr KMSStatusHNewHandlerWithPres(KMSPresentation presentation, Handle editList, std::uint32_t flags,
                                   KMSStatusHandler* id) {
  if (const OSErr error = KMSStatusHNewHandler(flags, id)) return error;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    const StatusHandlerRef handler = findStatusHandler(*id);
    handler->presentations.push_back(presentation);
    handler->editList = LentHandle(editList);
    return noErr;
  });
  // A failure leaves no handler behind that the caller has no id for.
  if (error != noErr) {
    KMSStatusHDisposeHandler(*id);
    *id = 0;
  }
  return error;
}

// Drops the list's reference and tells no presentation; KMSStatusHRemoveAllPresentations is the
// call that unlinks them. An unknown id is no error.
OSErr KMSStatusHDisposeHandler(KMSStatusHandler id) {
  std::erase_if(*handlers, [&](const StatusHandlerRef& one) { return one->id == id; });
  return noErr;
}

OSErr KMSStatusHSetFlags(KMSStatusHandler id, std::uint32_t flags, std::uint32_t mask) {
  return with(id, [&](StatusHandler& handler) { return handler.setFlags(flags, mask); });
}
OSErr KMSStatusHGetFlags(KMSStatusHandler id, std::uint32_t* flags) {
  // An unknown handler gives noErr here and leaves the caller's flags as they were.
  return with(
      id, [&](const StatusHandler& handler) { answer(flags, handler.flags); }, noErr);
}

// --- Presentations

OSErr KMSStatusHSetPresentation(KMSStatusHandler id, KMSPresentation presentation) {
  return with(id, [&](StatusHandler& handler) -> OSErr {
    // The first presentation starts with a clean state, so that the status and error of an earlier
    // one are not shown for it. Further ones join and leave the state alone.
    if (handler.presentations.empty()) {
      handler.isPlaying = handler.isDirty = handler.hasVisualPresentation = false;
      handler.status[0] = 0;
      handler.error = noErr;
      // KMSStatusHTimeStartNotification unloads the movie, so a handler that is used again needs
      // it loaded anew.
      if (handler.showsWaitMovie()) {
        dropError("without its movie it still has its texts", handler.waitMovie.loadMovie());
      } else {
        handler.waitMovie.unloadMovie();
      }
    }
    // Setting the same presentation again moves it to the end of the list instead of listing it
    // twice.
    forget(handler, presentation);
    handler.presentations.push_back(presentation);
    // First whether it sends its place, or a handler would lose its own.
    KMSPresSetSendMediaParamsToStatusH(presentation, !(handler.flags & kmsStatusHasOwnPlace));
    // Nobody else would dispose of one that it owns already, and its movie would play on.
    KMSPresSetStatusHandler(presentation, id, owns(presentation, id));
    // If the presentation can't tell its edit list, the handler keeps the one that it had.
    Handle editList = nullptr;
    if (KMSPresGetInfo(presentation, 0, 'elst', &editList) == noErr) handler.editList = LentHandle(editList);
    // With true the time bases are asked as well, so a presentation that runs already counts as
    // playing without a start notification.
    handler.lookAtPresentations(true);
    return noErr;
  });
}

OSErr KMSStatusHRemovePresentation(KMSStatusHandler id, KMSPresentation presentation) {
  return withoutExceptions([&]() -> OSErr {
    KMSStatusHRemovePresDontSetPres(id, presentation);
    // It may have got another one meanwhile.
    KMSStatusHandler present = 0;
    // 0 stands for no handler. Without the first test, a presentation that has none would match an
    // id of 0.
    if (id != 0 && KMSPresGetStatusHandler(presentation, &present) == noErr && present == id) {
      KMSPresSetStatusHandler(presentation, 0, false);
    }
    return noErr;
  });
}
// Undoes the handler's side only; the presentation goes on naming the handler. The handler has a
// single edit list for all its presentations, so removing one of them clears it.
OSErr KMSStatusHRemovePresDontSetPres(KMSStatusHandler id, KMSPresentation presentation) {
  const auto remove = [&](StatusHandler& handler) {
    handler.editList = {};
    forget(handler, presentation);
  };
  return with(id, remove, noErr);
}
OSErr KMSStatusHRemoveAllPresentations(KMSStatusHandler id) {
  return withoutExceptions([&]() -> OSErr {
    const StatusHandlerRef handler = findStatusHandler(id);
    while (handler && !handler->presentations.empty()) {
      KMSStatusHRemovePresentation(id, handler->presentations.back());
      // The removal calls out to the presentation, and the handler may have left the list by then.
      // The reference still holds it, but its id would find nothing, so no further presentation
      // would come off and the loop would not end.
      if (!findStatusHandler(id)) break;
    }
    return noErr;
  });
}

std::int32_t KMSStatusHGetNumPresentations(KMSStatusHandler id) {
  // Goes without the helper, so the port is not looked at, and an unknown handler counts as having
  // no presentations.
  const StatusHandlerRef handler = findStatusHandler(id);
  return handler ? static_cast<std::int32_t>(handler->presentations.size()) : 0;
}
OSErr KMSStatusHGetIndPresentation(KMSStatusHandler id, std::int32_t index, KMSPresentation* presentation) {
  return with(id, [&](const StatusHandler& handler) -> OSErr {
    // Indexes count from 1: with two presentations 1 and 2 are good, while 0 and 3 give
    // unknownStreamData.
    if (index < 1 || static_cast<std::size_t>(index) > handler.presentations.size()) return unknownStreamData;
    answer(presentation, handler.presentations[static_cast<std::size_t>(index) - 1]);
    return noErr;
  });
}
void KMSStatusHSetEditList(KMSStatusHandler id, Handle editList) {
  with(id, [&](StatusHandler& handler) { handler.editList = LentHandle(editList); });
}

// --- What presentations tell

OSErr KMSStatusHPrerollNotification(KMSStatusHandler id, const std::int64_t*, Fixed, std::uint32_t) {
  return with(id, start);
}
OSErr KMSStatusHPreviewNotification(KMSStatusHandler id, const std::int64_t*, Fixed, std::uint32_t) {
  // Nothing to do but the helper's own work: it reports an unknown handler and leaves a closed
  // port.
  return with(id, [](const StatusHandler&) {});
}
OSErr KMSStatusHStartNotification(KMSStatusHandler id, std::uint32_t) { return with(id, start); }

OSErr KMSStatusHTimeStartNotification(KMSStatusHandler id) {
  return with(id, [&](StatusHandler& handler) {
    // The wait is over once time runs. hasTimeStarted is read later by KMSStatusHStopNotification,
    // and by drawIfNecessary, which then leaves the area to a presentation with pictures.
    handler.waitMovie.unloadMovie();
    handler.isPlaying = handler.hasTimeStarted = true;
    KMSStatusHSetCurrentStatus(id, statusPlays, nullptr, 0, nullptr);
  });
}
OSErr KMSStatusHStopNotification(KMSStatusHandler id, std::uint32_t) {
  return with(id, [&](StatusHandler& handler) {
    // Before time has started the movie is only halted and stays loaded for another start;
    // afterwards it is put away.
    if (handler.hasTimeStarted) {
      handler.waitMovie.unloadMovie();
    } else {
      handler.waitMovie.stopMovie();
    }
    // The exchange lets a run end only once: a second stop finds false and does not write over a
    // status set in between.
    if (std::exchange(handler.isPlaying, false)) {
      KMSStatusHSetCurrentStatus(id, statusStopped, nullptr, 0, nullptr);
    }
    // A presentation without pictures leaves the area to the handler, which has to fill it again
    // now that the movie has stopped.
    handler.isDirty |= !handler.hasVisualPresentation;
  });
}
OSErr KMSStatusHStreamChangedNotification(KMSStatusHandler id) {
  // With false only the pictures are looked for; isPlaying stays as the start and stop
  // notifications left it.
  return with(
      id, [](StatusHandler& handler) { handler.lookAtPresentations(false); }, noErr);
}

// --- Texts

void KMSStatusHSetCurrentStatus(KMSStatusHandler id, std::int32_t status, const char* text,
                                std::int32_t detail, const char* detailText) {
  with(id, [&](StatusHandler& handler) {
    chooseText(handler.status, text, status);
    chooseText(handler.detail, detailText, detail);
    handler.statusNumber = status;
    handler.detailNumber = detail;
    handler.isDirty = true;
    // Starts the wait after which checkDetailTime shows the detail in place of the status. A new
    // status therefore hides the detail again, even if it was on show.
    handler.statusTime = TickCount();
    handler.showsDetail = false;
  });
}
void KMSStatusHGetCurrentStatus(KMSStatusHandler id, KMSStatusRecord* status) {
  with(id, [&](const StatusHandler& handler) {
    if (!status) return;
    status->status = handler.statusNumber;
    status->detail = handler.detailNumber;
    // Gets nothing but the record, so both numbers have to be in it before.
    KMSStatusHGetStatusString(status, true, false);
  });
}
void KMSStatusHSetCurrentError(KMSStatusHandler id, OSErr error, const char* text) {
  with(id, [&](StatusHandler& handler) {
    constexpr std::int32_t most = sizeof handler.errorText - 1;
    handler.error = error;
    handler.isDirty = true;
    // Emptied first, so that the text of an earlier error does not stay if none is written below.
    handler.errorText[0] = 0;
    if (text) {
      MyStrnCpy(handler.errorText, text, most);
    } else {
      KMSGetErrorString(error, most, handler.errorText);
    }
    // noErr clears the error and lets the movie go on; a real error ends the waiting.
    if (error != noErr) handler.waitMovie.stopMovie();
  });
}

// --- Showing it

void KMSStatusHIdle(KMSStatusHandler id, KMSIdleParams* params) {
  withoutExceptions([&] {
    const StatusHandlerRef handler = findStatusHandler(id);
    if (!handler) return;
    // Outside the shown parts nothing is done, not even for a closed port, and the caller's result
    // stays as it was.
    if (params && !isShownAt(handler->editList.get(), params->time)) return;
    std::uint32_t result = 0;
    const std::uint32_t flags = params ? params->flags : 0;
    handler->leaveClosedPort();
    // Both calls can set isDirty, so they come before the drawing or telling that reads it. The
    // closed port is left before them, as the new offscreen world is made from the port.
    handler->updateCompositeBufferIfNecessary();
    handler->checkDetailTime();
    // When it only tells, a dirty handler answers for itself that it wants to draw; otherwise the
    // answer is the movie's. isDirty stays set for the idle that draws.
    if (!(flags & kmsStatusOnlyTells)) {
      handler->drawIfNecessary(flags, &result);
    } else {
      result = handler->isDirty ? std::uint32_t{kmsStatusWantsToDraw} : handler->waitMovie.idle(flags);
    }
    if (params) params->result = result;
  });
}

OSErr KMSStatusHInvalidateRegion(KMSStatusHandler id, RgnHandle region) {
  return with(id, [&](StatusHandler& handler) {
    handler.isDirty = true;
    // May move the movie into a new offscreen world, so it comes before the region is handed to
    // the movie.
    handler.updateCompositeBufferIfNecessary();
    return handler.waitMovie.invalidateRegion(region);
  });
}
OSErr KMSStatusHGetPicture(KMSStatusHandler id, PicHandle* picture) {
  if (!picture) return paramErr;
  *picture = nullptr;
  return with(id, [&](StatusHandler& handler) {
    handler.updateCompositeBufferIfNecessary();
    return handler.waitMovie.getPicture(picture);
  });
}
void KMSStatusHSetSendDataProc(KMSStatusHandler id, const KMSSendDataRecord* record) {
  with(id, [&](StatusHandler& handler) {
    // Null takes the procedure away. The choice comes afterwards, because a procedure needs the
    // offscreen world, whose pixels are what is sent.
    handler.sendData = record ? *record : KMSSendDataRecord{};
    handler.chooseOffscreen();
  });
}

// The answers don't depend on the handler, so its id is not looked at. What value points to
// depends on the selector: a KMSStatusRecord with its numbers filled in for 'ssng', room for 8
// bytes for the two others.
OSErr KMSStatusHGetInfo(KMSStatusHandler, OSType what, void* value) {
  if (!value) return paramErr;
  if (what == 'ssng') {
    KMSStatusHGetStatusString(static_cast<KMSStatusRecord*>(value), true, true);
    return noErr;
  }
  if (what != 'mstd' && what != 'nstd') return unknownStreamSelector;
  constexpr std::int16_t withMovie = -18235, withoutMovie = -18234;
  constexpr Size size = 8;
  const OwnedHandle stored(
      KMGetDorvikResource_priv('stmd', what == 'mstd' ? withMovie : withoutMovie, 0, nullptr));
  // A shorter resource would make the copy below read past its end.
  if (!stored || QRMemGetHandleSize(stored) < size) return unknownStreamData;
  std::memcpy(value, *Handle{stored}, size);
  return noErr;
}
OSErr KMSStatusHSetInfo(KMSStatusHandler id, OSType what, const void* value) {
  return with(id, [&](StatusHandler& handler) -> OSErr {
    // The selector is judged before the value, so an unknown one gives unknownStreamSelector even
    // with null. For 'iomd' one byte is read, and nonzero means on.
    if (what != 'iomd') return unknownStreamSelector;
    if (!value) return paramErr;
    dropError("without its movie it still has its texts",
              handler.waitMovie.setInstantOn(*static_cast<const std::uint8_t*>(value) != 0));
    return noErr;
  });
}

OSErr KMSStatusHSetDimensions(KMSStatusHandler id, Fixed width, Fixed height) {
  return with(id, [&](StatusHandler& handler) {
    handler.media.width = width;
    handler.media.height = height;
    handler.waitMovie.setDimensions(width, height);
    // Port and device stay the same; the call is there because an offscreen world of the old size
    // no longer suits and has to go.
    return handler.setupGWorlds(handler.media.port, handler.media.device);
  });
}
OSErr KMSStatusHGetDimensions(KMSStatusHandler id, Fixed* width, Fixed* height) {
  const auto get = [&](const StatusHandler& handler) {
    answer(width, handler.media.width);
    answer(height, handler.media.height);
  };
  return with(id, get, noErr);
}

OSErr KMSStatusHSetMatrix(KMSStatusHandler id, const MatrixRecord* matrix) {
  if (!matrix) return paramErr;
  return with(id, [&](StatusHandler& handler) {
    handler.media.matrix = *matrix;
    // The worlds come first, as setupMatrices shifts the movie only while there is an offscreen
    // world, and this call may have dropped it. If the world stays, its place still has to follow
    // the new matrix.
    const OSErr error = handler.setupGWorlds(handler.media.port, handler.media.device);
    if (error == noErr) handler.setupMatrices();
    return error;
  });
}
OSErr KMSStatusHGetMatrix(KMSStatusHandler id, MatrixRecord* matrix) {
  return with(
      id, [&](const StatusHandler& handler) { answer(matrix, handler.media.matrix); }, noErr);
}

OSErr KMSStatusHSetGWorld(KMSStatusHandler id, CGrafPtr port, GDHandle device) {
  return with(id, [&](StatusHandler& handler) {
    // Null stands for the current port and its device.
    if (!port) GetGWorld(&port, &device);
    // The context has to be gone before setupGWorlds, which would otherwise give the movie the
    // context and not the port.
    KMVisualContextRelease(std::exchange(handler.visualContext, nullptr));
    return handler.setupGWorlds(port, device);
  });
}
OSErr KMSStatusHGetGWorld(KMSStatusHandler id, CGrafPtr* port, GDHandle* device) {
  const auto get = [&](const StatusHandler& handler) {
    answer(port, handler.media.port);
    answer(device, handler.media.device);
  };
  return with(id, get, noErr);
}
OSErr KMSStatusHSetVisualContext(KMSStatusHandler id, KMVisualContext context) {
  return with(id, [&](StatusHandler& handler) -> OSErr {
    if (context == handler.visualContext) return noErr;
    // The handler holds one reference to its context, given back here or in the destructor. The
    // same context returns above and so is not retained twice. With null the movie goes back to
    // the port.
    KMVisualContextRetain(context);
    KMVisualContextRelease(std::exchange(handler.visualContext, context));
    return handler.setupGWorlds(handler.media.port, handler.media.device);
  });
}

OSErr KMSStatusHSetClip(KMSStatusHandler id, RgnHandle clip) {
  return with(id, [&](StatusHandler& handler) { return handler.setClip(clip); });
}
OSErr KMSStatusHGetClip(KMSStatusHandler id, RgnHandle* clip) {
  if (!clip) return paramErr;
  return with(id, [&](const StatusHandler& handler) {
    *clip = nullptr;
    // Gives the caller a copy. The pointer was cleared just before, so that a stale value in it is
    // not taken for a region to copy into.
    return CopyRgnUtil(handler.media.clip, clip);
  });
}
OSErr KMSStatusHSetGraphicsMode(KMSStatusHandler id, std::int16_t mode, const RGBColor* color) {
  return with(id, [&](StatusHandler& handler) { handler.setGraphicsMode(mode, color); });
}
OSErr KMSStatusHGetGraphicsMode(KMSStatusHandler id, std::int16_t* mode, RGBColor* color) {
  return with(id, [&](const StatusHandler& handler) {
    answer(mode, handler.media.graphicsMode);
    answer(color, handler.media.operationColor);
  });
}
OSErr KMSStatusHSetVolumes(KMSStatusHandler id, std::int16_t left, std::int16_t right) {
  const auto set = [&](StatusHandler& handler) {
    handler.media.leftVolume = left;
    handler.media.rightVolume = right;
    handler.waitMovie.setVolumes(left, right);
  };
  // An unknown handler is no error for volumes, unlike for the graphics mode.
  return with(id, set, noErr);
}
OSErr KMSStatusHGetVolumes(KMSStatusHandler id, std::int16_t* left, std::int16_t* right) {
  const auto get = [&](const StatusHandler& handler) {
    answer(left, handler.media.leftVolume);
    answer(right, handler.media.rightVolume);
  };
  return with(id, get, noErr);
}
