// The formats that the export dialog offers.
#pragma once

#include <string>
#include <vector>

#include "host/components.h"
#include "kinemo/types.h"

constexpr std::int16_t exporterTexts = -19100;  // a list in the library's resource file

struct ExportFormat {
  ComponentInstance choice;  // a component, or one of the choices that stand for a movie file
  std::string name;
};
// Stands between the movie files and the exporters, and cannot be chosen.
inline const auto exportFormatLine = reinterpret_cast<ComponentInstance>(std::intptr_t{3});

// Those that can export the movie, or its only track; `given` alone when there is one. The first entries are
// the movie files, if they are allowed, and the line.
std::vector<ExportFormat> findExportFormats(Movie movie, Track onlyTrack, const ComponentDescription& wanted,
                                            ComponentInstance given, bool allowMovieFiles);
