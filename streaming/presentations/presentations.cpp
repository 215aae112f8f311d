/*
 * Creates, finds, idles and disposes of presentations, which are kept as shared pointers in one
 * list. The ways to make one from a file, a data reference or the older parameters end in
 * KMSNewPresentationFromData, where takeOver fills the object, lists it and opens its conductor;
 * an error there takes it off the list again. Clients hold ids, which are looked up anew on each
 * call. A call that may reach a client's procedure holds a reference of its own, so a disposal
 * from within only unlists the object, and its destructor runs when the last reference goes.
 */
#include <algorithm>
#include <cstdlib>

#include "foundation/app_globals.h"
#include "foundation/library_in_use.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/lasting.h"
#include "kinemo/calls/stream_conductor.h"
#include "kinemo/error_numbers.h"
#include "kinemo/streaming.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "output/visual_context.h"
#include "streaming/memory.h"
#include "streaming/presentations/media_parameters.h"
#include "streaming/presentations/presentation.h"
#include "streaming/presentations/start_modes.h"
#include "streaming/status/handler.h"

namespace {

Lasting<std::vector<PresentationRef>> presentations;  // the newest one last

// Conductors hear when the process ends, and may report something even then; but clients are told nothing
// more. It is asked for with the first presentation, when the plug-ins are there, and so it comes before they
// go.
void endPresentations() {
  // The list is read afresh each time and the entry erased by value, because the conductor may
  // have changed the list while it was told.
  while (!presentations->empty()) {
    const PresentationRef last = presentations->back();
    last->notification = nullptr;
    if (last->conductor) KMSCondAboutToClose(last->conductor, 0);
    std::erase(*presentations, last);
  }
}

// Searches from the newest to the oldest. The result is a reference of its own and keeps the
// presentation alive even if it leaves the list meanwhile.
template <typename Test>
PresentationRef findIf(Test test) {
  const auto found = std::find_if(presentations->rbegin(), presentations->rend(),
                                  [&](const PresentationRef& one) { return test(*one); });
  return found == presentations->rend() ? nullptr : *found;
}

// The program leaves the library, with which the time base goes. It may free at once what its procedure uses.
void libraryIsLeft(KMCallBack, Word id) {
  // The callback carries the id and not a pointer, so a presentation that has gone is simply not
  // found.
  const PresentationRef presentation = findPresentation(id.to<KMSPresentation>());
  if (!presentation) return;
  presentation->notification = nullptr;
  // Hides it from findPresentation, but it stays in the list until it is disposed of or the
  // process ends.
  presentation->isLeft = true;
}
OSErr waitForLeaving(const Presentation& presentation) {
  const KMCallBack callBack =
      NewCallBack_priv(presentation.timeBase, static_cast<std::int16_t>(callBackAtDisposal | callBackAtOnce));
  return callBack ? CallMeWhen_priv(callBack, libraryIsLeft, presentation.id, 0, 0, 0) : OSErr{memFullErr};
}

// Gives the end of the streams when there is none of that id, so compare before using the result.
auto findStream(Presentation& presentation, KMSStream stream) {
  return std::find_if(presentation.streams.begin(), presentation.streams.end(),
                      [&](const Presentation::Stream& one) { return one.id == stream; });
}

// Also serves a presentation that was never listed, as when takeOver fails early: then nothing is
// erased. The object itself may outlive this call, for as long as somebody holds a reference.
void forget(const PresentationRef& presentation) {
  presentation->notification = nullptr;  // somebody further up may still hold it
  std::erase(*presentations, presentation);
  if (presentations->empty()) KMSMemAllocDisposeFreePtrs();
}

// On an error the caller has to call forget(), since the presentation may be in the list by then.
// What was copied or counted up to that point is released by the destructor.
OSErr takeOver(const PresentationRef& made, OSType type, const void* data, std::int64_t length,
               const KMSNewPresentationParams& params) {
  constexpr std::int32_t firstWithStartMode = 2;
  Presentation& presentation = *made;
  // The constructor cannot report that it got no time base, so this is checked before the first
  // use.
  if (!presentation.timeBase) return memFullErr;
  SetTimeBaseValue_priv(presentation.timeBase, 0, presentation.timeScale);
  presentation.notification = params.notification;
  presentation.refCon = params.refCon;
  presentation.flags = params.flags;
  if (params.timeScale) presentation.timeScale = params.timeScale;
  // The edit list and the media parameters are copied, so the client may let go of its own after
  // the call.
  OSErr error = SafeHandToHand(params.editList, presentation.editList.out());
  if (error == noErr && params.mediaParams) {
    error = KMSCopyMediaParams(params.mediaParams, &presentation.mediaParams);
  }
  if (error != noErr) return error;
  // Listed before the conductor is opened, because what is called meanwhile, the client included,
  // looks the presentation up by its id.
  presentations->push_back(made);
  error = waitForLeaving(presentation);
  if (error != noErr) return error;

  // startMode is looked at only from version 2 on. The client's record is shared, not copied: the
  // reference added here is the one the destructor removes.
  if (params.version >= firstWithStartMode && params.startMode) {
    KMSStartMode_AddRef(params.startMode);
    presentation.startMode = params.startMode;
    if (presentation.isInstantOn()) {
      presentation.wait.timeout = params.startMode->timeout;
      presentation.wait.secondTimeout = params.startMode->secondTimeout;
    }
  } else if (params.flags & kmsReceives) {
    // A receiver without a mode from its client gets one of its own, resolved from the settings. A
    // presentation that only sends keeps none from here.
    error = KMSStartMode_New(&presentation.startMode);
    if (error != noErr) return error;
    dropError("the usual times stay", KMSStartMode_ResolveAutoMode(presentation.startMode, 0));
  }
  error = KMSPresD_OpenConductorFromData(presentation, type, data, length);
  if (error != noErr) return error;
  // Registered once, when the first conductor has opened. Since atexit runs its procedures in
  // reverse order, endPresentations comes before those registered earlier. If registering fails,
  // the result stays false and later presentations are refused too.
  static const bool isAtEnd = std::atexit(endPresentations) == 0;
  if (!isAtEnd) return memFullErr;
  if (!findPresentation(presentation.id)) return paramErr;  // the client heard of it and disposed of it
  endInstantOn(presentation);
  startLogging(presentation);
  return noErr;
}

}  // namespace

Presentation::Presentation() : id(KMSGetLocalUniqueID()), timeBase(NewTimeBase_priv()) {
  dropError("they are there", KMSInitializeMediaParams(&mediaParams));
}
// The conductor goes first, while the time base, the status handler and the media parameters are
// still there. Should disposing of the time base call libraryIsLeft, it finds nothing, as a
// presentation being destroyed is no longer in the list.
Presentation::~Presentation() {
  conductor.reset();
  leaveStatusHandlers(id);
  // A handler that was only lent to the presentation is left to its owner.
  if (ownsStatusHandler) KMSStatusHDisposeHandler(statusHandler);
  DisposeTimeBase_priv(timeBase);  // and of its callback
  KMSDisposeMediaParams(&mediaParams);
  KMSStartMode_RemoveRef(startMode);
  KMVisualContextRelease(visualContext);
  KMSLogDisposeLog(logging.log);
}

PresentationRef findPresentation(KMSPresentation id) {
  return findIf([&](const Presentation& one) { return one.id == id && !one.isLeft; });
}
PresentationRef findPresentationOfStream(KMSStream stream) {
  return findIf(
      [&](Presentation& one) { return findStream(one, stream) != one.streams.end() && !one.isLeft; });
}

// *found is set even when the result is noConductor; only with paramErr is it empty.
OSErr findWithConductor(KMSPresentation id, PresentationRef* found) {
  *found = findPresentation(id);
  if (!*found) return paramErr;
  return (*found)->conductor ? noErr : noConductor;
}
// An id takes precedence, and the stream must then belong to that presentation. Stream 0 means the
// presentation as a whole, which needs an id: without one there is no stream to find it by.
OSErr GetPresDataPresOrStream(KMSPresentation id, KMSStream stream, PresentationRef* found) {
  *found = id ? findPresentation(id) : findPresentationOfStream(stream);
  if (!*found) return paramErr;
  if (!(*found)->conductor) return noConductor;
  return stream == 0 || findStream(**found, stream) != (*found)->streams.end() ? noErr : paramErr;
}

OSErr KMSNewPresentationFromData(OSType type, const void* data, const std::int64_t* length,
                                 const KMSNewPresentationParams* params, KMSPresentation* id) {
  const LibraryInUse library;
  return withoutExceptions([&]() -> OSErr {
    if (!params || !id || !length) return paramErr;
    // Whoever has entered the library leaves it as often as that, and it has to end then.
    if (!GetAppGlobals_priv()) {
      if (const OSErr error = EnterMovies_priv()) return error;
    }
    *id = 0;
    // A presentation has to send or receive or both. *id is already 0 here, and so it stays on
    // this and the later errors.
    if (!(params->flags & (kmsSends | kmsReceives))) return paramErr;
    const auto made = std::make_shared<Presentation>();
    const OSErr error = takeOver(made, type, data, *length, *params);
    if (error == noErr) {
      *id = made->id;
    } else {
      forget(made);
    }
    return error;
  });
}

OSErr KMSNewPresentationFromDataRef(Handle dataRef, OSType dataRefType,
                                    const KMSNewPresentationParams* params, KMSPresentation* id) {
  return withoutExceptions([&]() -> OSErr {
    // The data for 'dref' are two words, the type first and then the handle. They live on the
    // stack, so they last only until the call returns.
    const Word data[] = {dataRefType, dataRef};
    const std::int64_t length = sizeof data;
    return KMSNewPresentationFromData('dref', data, &length, params, id);
  });
}
OSErr KMSNewPresentationFromFile(const FSSpec* file, const KMSNewPresentationParams* params,
                                 KMSPresentation* id) {
  return withoutExceptions([&]() -> OSErr {
    // sizeof looks at the type alone, so a null file is not read here but handed on.
    const std::int64_t length = sizeof *file;
    return KMSNewPresentationFromData('fspc', file, &length, params, id);
  });
}
OSErr KMSNewPresentation(const KMSPresParams* old, KMSPresentation* id) {
  return withoutExceptions([&]() -> OSErr {
    if (!old) return paramErr;
    // Passed on as version 1, for which takeOver ignores the start mode; a receiver then gets one
    // of its own.
    const KMSNewPresentationParams params{
        1,           old->editList, old->flags, old->timeScale, old->mediaParams, old->notification,
        old->refCon, nullptr};
    const std::int64_t length = old->dataLength;
    return KMSNewPresentationFromData(old->dataType, old->data, &length, &params, id);
  });
}

// Refuses each call and leaves the result word untouched.
OSErr KMSNewSourcer(const void*, const void*, std::uint32_t, Word*) { return streamingNotSupported; }

OSErr KMSDisposePresentation(KMSPresentation id, std::uint32_t flags) {
  if (id == 0) return noErr;
  const LibraryInUse library;
  // Searches by id alone and not with findPresentation, so that a presentation whose client has
  // left the library can still be disposed of.
  const PresentationRef presentation = findIf([&](const Presentation& one) { return one.id == id; });
  if (!presentation) return paramErr;
  // The client's notification is still in place here, so it can hear what the conductor reports
  // while closing. forget() then cuts it off.
  if (presentation->conductor) KMSCondAboutToClose(presentation->conductor, flags);
  forget(presentation);
  return noErr;
}

OSErr KMSPresNewStreamInternal(KMSPresentation id, OSType type, const void* data, std::uint32_t length,
                               ComponentInstance component, std::uint32_t flags, KMSStream* stream) {
  return withoutExceptions([&]() -> OSErr {
    if (stream) *stream = 0;
    PresentationRef presentation;
    if (const OSErr error = findWithConductor(id, &presentation)) return error;
    const KMSStream made = KMSGetLocalUniqueID();
    // Entered before the conductor is asked, so that calls it makes about the new stream can
    // already find its presentation.
    presentation->streams.push_back({made, nullptr});
    const OSErr error = static_cast<OSErr>(
        KMSCondNewStream(component ? component : presentation->conductor, made, type, data, length, flags));
    if (error != noErr) {
      // Removed by id rather than by position, since the conductor may have added or removed other
      // streams during the call.
      std::erase_if(presentation->streams, [&](const Presentation::Stream& one) { return one.id == made; });
    } else if (stream) {
      *stream = made;
    }
    return error;
  });
}
OSErr KMSPresNewStream(KMSPresentation id, OSType type, const void* data, std::uint32_t length,
                       std::uint32_t flags, KMSStream* stream) {
  return KMSPresNewStreamInternal(id, type, data, length, nullptr, flags, stream);
}
// Only passes the wish on to the conductor; the entry in the presentation's streams is not removed
// here.
OSErr KMSDisposeStream(KMSStream stream, std::uint32_t flags) {
  const PresentationRef presentation = findPresentationOfStream(stream);
  return presentation ? static_cast<OSErr>(KMSCondDisposeStream(presentation->conductor, stream, flags))
                      : paramErr;
}

std::int32_t KMSPresGetNumStreams(KMSPresentation id) {
  const PresentationRef presentation = findPresentation(id);
  return presentation ? static_cast<std::int32_t>(presentation->streams.size()) : 0;
}
// Counts from 1: with three streams, index 3 gives the element at 2, while 0 and 4 give 0. The
// range check also makes sure that the presentation exists before it is looked up again.
KMSStream KMSPresGetIndStream(KMSPresentation id, std::int32_t index) {
  return index >= 1 && index <= KMSPresGetNumStreams(id)
             ? findPresentation(id)->streams[static_cast<std::size_t>(index - 1)].id
             : 0;
}
KMSPresentation KMSGetStreamPresentation(KMSStream stream) {
  const PresentationRef presentation = findPresentationOfStream(stream);
  return presentation ? presentation->id : 0;
}
ComponentInstance KMSGetStreamMediaComponent(KMSStream stream) {
  const PresentationRef presentation = findPresentationOfStream(stream);
  // The stream has just been found in this presentation, so the iterator is not the end.
  return presentation ? findStream(*presentation, stream)->mediaComponent : nullptr;
}
KMSPresentation KMSGetConductorPresentation(ComponentInstance conductor) {
  // The first test keeps a null argument from matching a presentation that has no conductor.
  // Presentations whose client has left are found here too.
  const PresentationRef found =
      findIf([&](const Presentation& one) { return one.conductor && one.conductor == conductor; });
  return found ? found->id : 0;
}
ComponentInstance KMSPresGetConductor(KMSPresentation id) {
  const PresentationRef presentation = findPresentation(id);
  return presentation ? ComponentInstance{presentation->conductor} : nullptr;
}

void KMSPresIdle(KMSPresentation id, KMSIdleParams* params) {
  const LibraryInUse library;  // clients who hear of something may leave it
  withoutExceptions([&] {
    std::vector<PresentationRef> all;  // clients may add and remove some meanwhile
    if (id == 0) {
      all.assign(presentations->rbegin(), presentations->rend());
    } else if (const PresentationRef one = findPresentation(id)) {
      all.push_back(one);
    }
    std::uint32_t result = 0;
    for (const PresentationRef& one : all) {
      // An earlier one in the round may have led a client to dispose of this one. The copied list
      // still keeps the object alive, but it is not to be idled any more.
      if (!findPresentation(one->id)) continue;
      if (params) params->result = 0;
      IdleThisPresentation(*one, params);
      tellEndIfReached(*one);
      // Each presentation starts with a result of 0 and the bits are gathered: results of 1 and 4
      // leave the caller with 5. For an unknown id it is 0.
      if (params) result |= params->result;
    }
    if (params) params->result = result;
    KMSMemAllocIdle();
  });
}
