// What all exporters here are told before they export.
#pragma once

#include "host/kept.h"
#include "kinemo/kinemo.h"

struct Exporter : KeptRecord {
  Movie movie = nullptr;
  Track onlyTrack = nullptr;
  MovieProgressUPP progress = nullptr;
  Word progressRefCon;
};

[[nodiscard]] OSErr setExporterProperty(Exporter* exporter, OSType propertyClass, OSType property, Size size,
                                        const void* value);
[[nodiscard]] inline OSErr setExporterProgress(Exporter* exporter, MovieProgressUPP progress, Word refCon) {
  exporter->progress = progress;
  exporter->progressRefCon = refCon;
  return noErr;
}

// Where something is already that the caller did not want to be replaced, an export would damage it:
// dupFNErr.
[[nodiscard]] OSErr checkPlace(Handle dataRef, OSType type);

// Of the movie, or of its only track.
bool hasMediaType(Movie movie, Track onlyTrack, OSType mediaType);

ComponentRegistration movieFileExporter();
ComponentRegistration waveExporter();
