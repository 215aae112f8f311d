// The components that can export a movie, one of its tracks, or anything at all.
#pragma once

#include <functional>
#include <string>

#include "host/components.h"
#include "host/grevel/pictures.h"
#include "kinemo/types.h"

struct ExportComponent {
  Component component;
  ComponentDescription description;
  std::string name;
  bool isForImages;  // it writes a picture of the current frame
};

// Calls `visit` for each of them until it answers false. Without a movie all are there. 0 stands for any
// subtype; an empty name for any name, and case and marks do not count.
void CallForEachExportComponent(Movie movie, Track track, OSType subtype, const std::string& name,
                                const std::function<bool(const ExportComponent&)>& visit);

// What the movie or its track shows now; NULL for nothing.
PicHandle copyFrame(Movie movie, Track track);

// Whether the component can export the movie, or its track if one is given.
[[nodiscard]] OSErr CanExportFromMovie(Component exporter, Movie movie, Track track, bool* can);
