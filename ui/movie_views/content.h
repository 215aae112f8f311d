// The view of the pictures. They go to the window's port, or through a visual context onto a surface of the
// graphics processor, where the host has one.
#pragma once

#include "ui/movie_views/gl_surface.h"
#include "ui/movie_views/records.h"

struct UXMovieContentViewRecord;

// Makes the surface when it may have one, and none failed for this movie.
void makeSurface(UXMovieContentViewRecord& record);
// The movie goes back to the window's port.
void UXMovieContentViewDisposeVisualContext(UXMovieContentViewRecord& record);
// Whether the movie can be shown through a visual context may have changed.
[[nodiscard]] OSErr UXMovieContentViewCheckCompatabilityIssue(UXMovieViewRecord& record);
void UXMovieContentViewVisualContextStatusPropertyListenerProc(Word movie, OSType propertyClass,
                                                               OSType property, Word record);

struct UXMovieContentViewRecord : KeptRecord {
  UXViewRef view = nullptr;
  UXMovieViewRecord* owner = nullptr;
  UXPoint lastOrigin{};  // in the window
  UXRect clipRect{};     // what can be seen of it
  bool needsBoxUpdate = true;
  bool useVisualContext = false;  // the program may switch it off
  bool failed = false;            // not tried again for this movie
  std::unique_ptr<GLSurface> surface;
};
