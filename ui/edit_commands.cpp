#include "ui/edit_commands.h"

#include "editing/clipboard.h"
#include "host/menus.h"
#include "host/scrap.h"
#include "kinemo/controller_actions.h"
#include "movie/movie.h"
#include "movie/movie_time.h"

namespace {

// Any of the flags will do. Where nothing is selected yet, only the last one tells that all can be.
constexpr struct {
  OSType command;
  std::uint32_t needed;
} commands[] = {
    {'undo', controllerCanUndo},
    {'cut ', controllerCanCut},
    {'copy', controllerCanCopy},
    {'past', controllerCanPaste},
    {'clea', controllerCanClear},
    {'sall', controllerCanCut | controllerCanCopy | controllerCanClear | controllerCanEdit},
};

bool isClipOnClipboard() {
  Size size = 0;
  return GetScrapFlavorSize('moov', &size) == noErr && size > 0;
}

OSErr updateItem(ComponentInstance controller, const CommandRecord& command) {
  if (!(command.attributes & commandFromMenu)) return eventNotHandledErr;
  for (const auto& each : commands) {
    if (each.command != command.command) continue;
    std::uint32_t info = 0;
    MCGetControllerInfo(controller, &info);
    if (info & each.needed && (each.command != 'past' || isClipOnClipboard())) {
      EnableMenuItem(command.menu, command.item);
    } else {
      DisableMenuItem(command.menu, command.item);
    }
    return noErr;
  }
  return eventNotHandledErr;
}

OSErr putOnClipboard(Movie part) {
  if (!part) return eventNotHandledErr;
  const OSErr error = PutMovieOnScrap_priv(part, 0);
  DisposeMovie_priv(part);
  return error;
}

OSErr selectAll(ComponentInstance controller) {
  const auto movie = Word(MCGetIndMovie(controller, 0)).to<Movie>();
  if (!movie) return eventNotHandledErr;
  TimeRecord time{};
  time.scale = GetMovieTimeScale_priv(movie);
  if (MCDoAction(controller, controllerSelectFrom, &time) != 1) return eventNotHandledErr;
  time.value = GetMovieDuration_priv(movie);
  MCDoAction(controller, controllerSelectDuration, &time);
  return noErr;
}

// Where nothing is selected, the clip comes to the time that the user sees.
OSErr paste(ComponentInstance controller) {
  if (const auto movie = Word(MCGetIndMovie(controller, 0)).to<Movie>()) {
    TimeValue start = 0, duration = 0;
    GetMovieSelection_priv(movie, &start, &duration);
    if (duration == 0) SetMovieSelection_priv(movie, GetMovieTime_priv(movie, nullptr), 0);
  }
  return static_cast<OSErr>(MCPaste(controller, nullptr));
}

}  // namespace

OSErr handleEditCommand(ComponentInstance controller, EventRef event) {
  CommandRecord command{};
  if (!controller) return eventNotHandledErr;
  if (GetEventParameter(event, directObject, commandType, sizeof command, &command) != noErr)
    return eventNotHandledErr;
  if (GetEventType(event) == updateCommandStatus) return updateItem(controller, command);
  if (GetEventType(event) != processCommand) return eventNotHandledErr;
  switch (command.command) {
    case 'cut ': {
      const Movie part = Word(MCCut(controller)).to<Movie>();
      const OSErr error = putOnClipboard(part);
      if (part && error != noErr) MCUndo(controller);  // or nobody would have it any more
      return error;
    }
    case 'copy':
      return putOnClipboard(Word(MCCopy(controller)).to<Movie>());
    case 'past':
      return paste(controller);
    case 'clea':
      return static_cast<OSErr>(MCClear(controller));
    case 'undo':
      return static_cast<OSErr>(MCUndo(controller));
    case 'sall':
      return selectAll(controller);
    default:
      return eventNotHandledErr;
  }
}
