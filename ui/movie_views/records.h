// The three views that show a movie: the movie view, which a program places, and in it one for the pictures
// and one for the controller's bar.
//
// A record outlives its view for as long as somebody still works with it: drawing a movie, serving it and
// every callback can dispose of the view. What has ended is NULL in the other records.
#pragma once

#include "host/kept.h"
#include "host/views.h"
#include "kinemo/movie_views.h"
#include "kinemo/own_plug_ins/controller_bar.h"
#include "ui/movie_place.h"

struct UXMovieContentViewRecord;
struct UXMovieControllerViewRecord;

struct UXMovieViewRecord : KeptRecord {
  Movie movie() const { return place.movie(); }

  UXViewRef view = nullptr;
  UXViewRef contentView = nullptr, controllerView = nullptr;  // held
  UXMovieContentViewRecord* contentRecord = nullptr;
  UXMovieControllerViewRecord* controllerViewRecord = nullptr;
  WindowRef window = nullptr;
  UXViewRef windowContentView = nullptr;
  std::int16_t focusPart = 0;
  ComponentInstance controller = nullptr;
  UXSize controllerBarSize{0, usualControllerBar.bottom};
  MoviePlace place;
  bool controllerVisible = true, locateTopLeft = true, editable = false, handleEditingCommands = false,
       keysEnabled = true, autoIdle = true;
};

struct UXMovieControllerViewRecord : KeptRecord {
  UXViewRef view = nullptr;
  UXMovieViewRecord* owner = nullptr;
};

// Handlers of the classes. Their data is the record.
[[nodiscard]] OSErr UXMovieViewHandler(EventHandlerCallRef next, EventRef event, Word record);
[[nodiscard]] OSErr UXMovieContentViewHandler(EventHandlerCallRef next, EventRef event, Word record);
[[nodiscard]] OSErr UXMovieControllerViewHandler(EventHandlerCallRef next, EventRef event, Word record);

inline constexpr char movieViewClass[] = "velmar.kinemo.UXMovieView",
                      movieContentViewClass[] = "velmar.kinemo.UXMovieContentView",
                      movieControllerViewClass[] = "velmar.kinemo.UXMovieControllerView";

// The new view's place for its record.
template <typename Record>
[[nodiscard]] OSErr constructView(EventRef event) {
  UXViewRef view = nullptr;
  if (const OSErr error = GetEventParameter(event, instanceParameter, pointerType, sizeof view, &view))
    return error;
  Record* record = makeRecord<Record>();
  if (!record) return memFullErr;
  record->view = view;
  const OSErr error = SetEventParameter(event, instanceParameter, pointerType, sizeof record, &record);
  if (error != noErr) letGo(record);
  return error;
}

// The subviews learn with this parameter of their initialisation whose they are.
inline constexpr OSType ownerParameter = 'main';
UXMovieViewRecord* ownerIn(EventRef event);

// What the views answer alike.
[[nodiscard]] OSErr UXMovieViewGetPartRegion(EventRef event, bool hasFocus);
[[nodiscard]] OSErr answerPart(EventRef event, std::int16_t part);
[[nodiscard]] OSErr UXMovieViewAccessibilityGetAttribute(EventRef event, MRStringRef role);
// Hands a press in one of the subviews to the controller.
[[nodiscard]] OSErr UXMovieViewTrack(EventRef event, UXMovieViewRecord& record, UXViewRef view,
                                     std::uint32_t flags);
