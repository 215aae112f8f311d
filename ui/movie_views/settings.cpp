#include "ui/movie_views/settings.h"

#include <cstring>

#include "kinemo/controller_actions.h"
#include "ui/controller_idler.h"
#include "ui/movie_views/movie.h"

namespace {

constinit ControllerIdler* idler = nullptr;  // made when it is first needed, never destroyed

OSErr setControllerVisible(UXMovieViewRecord& record, bool visible) {
  record.controllerVisible = visible;
  if (record.controller) {
    if (const auto error = static_cast<OSErr>(MCSetVisible(record.controller, visible))) return error;
  }
  showControllerView(record, visible);
  return noErr;
}
OSErr setEditable(UXMovieViewRecord& record, bool editable) {
  record.editable = editable;
  return record.controller ? static_cast<OSErr>(MCEnableEditing(record.controller, editable)) : OSErr{noErr};
}
OSErr setHandlesEditing(UXMovieViewRecord& record, bool handles) {
  record.handleEditingCommands = handles;
  return noErr;
}
OSErr setKeysEnabled(UXMovieViewRecord& record, bool enabled) {
  record.keysEnabled = enabled;
  if (record.controller) MCDoAction(record.controller, controllerSetKeys, enabled);
  return noErr;
}

constexpr struct {
  OSType tag;
  bool UXMovieViewRecord::*field;
  OSErr (*set)(UXMovieViewRecord& record, bool value);  // NULL: it can only be read
} switches[] = {
    {'vis ', &UXMovieViewRecord::controllerVisible, setControllerVisible},
    {'topl', &UXMovieViewRecord::locateTopLeft, nullptr},
    {'edit', &UXMovieViewRecord::editable, setEditable},
    {'edhi', &UXMovieViewRecord::handleEditingCommands, setHandlesEditing},
    {'keys', &UXMovieViewRecord::keysEnabled, setKeysEnabled},
    {'idle', &UXMovieViewRecord::autoIdle, UXMovieViewSetAutoIdling},
};

struct Request {
  OSType tag = 0;
  void* buffer = nullptr;
  Size size = 0;
};

OSErr answer(EventRef event, const Request& request, const void* value, Size size) {
  if (request.buffer && size <= request.size)
    std::memcpy(request.buffer, value, static_cast<std::size_t>(size));
  return SetEventParameter(event, dataSizeParameter, sizeType, sizeof size, &size);
}

OSErr get(EventRef event, const Request& request, const UXMovieViewRecord& record) {
  if (request.tag == 'mc  ') return answer(event, request, &record.controller, sizeof record.controller);
  if (request.tag == 'cbsz')
    return answer(event, request, &record.controllerBarSize, sizeof record.controllerBarSize);
  if (request.tag == 'moov') {
    const Movie movie = record.movie();
    return answer(event, request, &movie, sizeof movie);
  }
  for (const auto& each : switches) {
    const std::uint8_t value = record.*each.field;
    if (each.tag == request.tag) return answer(event, request, &value, sizeof value);
  }
  return eventNotHandledErr;
}

OSErr set(const Request& request, UXMovieViewRecord& record) {
  if (!request.buffer) return eventNotHandledErr;
  if (request.tag == 'moov') {
    Movie movie = nullptr;
    if (request.size != sizeof movie) return eventNotHandledErr;
    std::memcpy(&movie, request.buffer, sizeof movie);
    return movie && movie == record.movie() ? eventNotHandledErr : UXMovieViewSetMoviePtr(record, movie);
  }
  for (const auto& each : switches) {
    if (each.tag != request.tag || !each.set || request.size != 1) continue;
    const bool value = *static_cast<const std::uint8_t*>(request.buffer) != 0;
    return value == record.*each.field ? eventNotHandledErr : each.set(record, value);
  }
  return eventNotHandledErr;
}

}  // namespace

OSErr UXMovieViewManipulateData(EventRef event, UXMovieViewRecord& record) {
  Request request;
  OSErr error = GetEventParameter(event, dataTagParameter, codeType, sizeof request.tag, &request.tag);
  if (error == noErr)
    error =
        GetEventParameter(event, dataBufferParameter, pointerType, sizeof request.buffer, &request.buffer);
  if (error == noErr)
    error = GetEventParameter(event, dataSizeParameter, sizeType, sizeof request.size, &request.size);
  if (error != noErr) return error;
  return GetEventType(event) == controlGetData ? get(event, request, record) : set(request, record);
}

void showControllerView(UXMovieViewRecord& record, bool visible) {
  record.controllerVisible = visible;
  UXViewSetVisible(record.controllerView, visible);
  layOutMovieView(record);
}

OSErr UXMovieViewSetAutoIdling(UXMovieViewRecord& record, bool served) {
  record.autoIdle = served;
  if (!record.controller) return noErr;
  if (!served) {
    stopServing(record.controller);
    return noErr;
  }
  if (!idler) idler = new (std::nothrow) ControllerIdler(16);
  return idler ? idler->add(record.controller) : OSErr{memFullErr};
}

void stopServing(ComponentInstance controller) {
  if (idler) idler->remove(controller);
}
void stopServingAll() {
  if (idler) idler->end();
}
