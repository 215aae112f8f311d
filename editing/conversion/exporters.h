// Movie exporters ('spit'): opening them, telling them what they are to export, and finding one. What their
// descriptions say is in kinemo/conversion.h.
#pragma once

#include "host/components.h"
#include "kinemo/conversion.h"
#include "kinemo/types.h"

// An exporter, and not one of the choices that stand for a movie file.
inline bool isExporter(ComponentInstance choice) { return Word(choice).to<std::uintptr_t>() > 3; }

// What a caller gives as an importer or exporter: an instance as it is, or a component to open.
[[nodiscard]] OSErr openGiven(ComponentInstance given, OwnedInstance* opened, ComponentInstance* instance);

// What an exporter is told before anything else: that the library has opened it, and what it will get.
void beginExporter(ComponentInstance exporter);
void tellExporter(ComponentInstance exporter, Movie movie, Track onlyTrack);

std::uint32_t exporterFlags(ComponentInstance exporter);

// Goes through the exporters of a description that can export the movie, or its only track.
class ExporterSearch {
 public:
  // `mediaType`, if it is not 0, is what an exporter must name as its source.
  ExporterSearch(Movie movie, Track onlyTrack, const ComponentDescription& wanted, OSType mediaType = 0)
      : movie_(movie), onlyTrack_(onlyTrack), wanted_(wanted), mediaType_(mediaType) {}

  // The next one, open; false at the end, and before one that this thread may not open.
  bool next(OwnedInstance* exporter);
  // Why the last one was passed over.
  [[nodiscard]] OSErr error() const { return error_; }

 private:
  bool takes(ComponentInstance exporter);

  Movie movie_;
  Track onlyTrack_;
  ComponentDescription wanted_;
  OSType mediaType_;
  Component last_ = nullptr;
  OSErr error_ = noErr;
};

// The first of them, which the caller closes, or NULL. The media type counts when the source must match.
ComponentInstance FindMovieExporterFromComponentDescription(Movie movie, Track onlyTrack, OSType mediaType,
                                                            const ComponentDescription* wanted,
                                                            bool mustMatchSource, OSErr* error);

// What files of the type belong to; an exporter is asked when the library does not know.
OSType creatorOf(OSType fileType, ComponentInstance exporter);

// Fills in what the caller has left open: the type of the file, and what it belongs to.
void completeTypes(ComponentInstance choice, OSType* fileType, OSType* creator);
