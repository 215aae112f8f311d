#include "editing/conversion/exporters.h"

#include "foundation/movies_error.h"
#include "foundation/resource_file.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/export_source.h"
#include "movie/movie.h"
#include "movie/records.h"

OSErr openGiven(ComponentInstance given, OwnedInstance* opened, ComponentInstance* instance) {
  *instance = given;
  if (isOpenInstance(given)) return noErr;
  const OSErr error = OpenAComponent(given, opened->out());
  *instance = *opened;
  return error;
}

void beginExporter(ComponentInstance exporter) {
  const bool isOn = true;
  KMSetComponentProperty(exporter, 'spit', exportedSoundIsFine, sizeof isOn, &isOn);
}

void tellExporter(ComponentInstance exporter, Movie movie, Track onlyTrack) {
  KMSetComponentProperty(exporter, 'spit', exportedMovie, sizeof movie, &movie);
  KMSetComponentProperty(exporter, 'spit', exportedTrack, sizeof onlyTrack, &onlyTrack);
}

std::uint32_t exporterFlags(ComponentInstance exporter) {
  ComponentDescription description{};
  GetComponentInfo(exporter, &description, nullptr);
  return description.flags;
}

// Whether the exporter is for one type of media, and the movie has no such track.
static bool isForOtherMovies(ComponentInstance exporter, Movie movie) {
  ComponentDescription description{};
  GetComponentInfo(exporter, &description, nullptr);
  const OSType taken = description.manufacturer;
  return taken != 0 && !GetMovieIndTrackType_priv(movie, 1, taken, matchesMediaType);
}

bool ExporterSearch::next(OwnedInstance* exporter) {
  if (error_ == componentNotThreadSafeErr) return false;
  while ((last_ = FindNextComponent(last_, &wanted_))) {
    const OSErr error = OpenAComponent(last_, exporter->out());
    if (error == noErr && takes(*exporter)) return true;
    if (error != noErr) error_ = error;
    if (error == componentNotThreadSafeErr) break;
  }
  exporter->reset();
  return false;
}

bool ExporterSearch::takes(ComponentInstance exporter) {
  beginExporter(exporter);
  tellExporter(exporter, movie_, onlyTrack_);
  OSType source = 0;
  if (mediaType_ != 0 &&
      (MovieExportGetSourceMediaType(exporter, &source) != noErr || source != mediaType_)) {
    return false;
  }
  std::uint8_t isValid = 1;
  MovieExportValidate(exporter, movie_, onlyTrack_, &isValid);  // one that cannot say takes everything
  if (isValid == 1) return true;
  if (!isForOtherMovies(exporter, movie_)) {
    error_ = paramErr;
  } else if (error_ == noErr) {
    error_ = noTrackAtIndex;
  }
  return false;
}

ComponentInstance FindMovieExporterFromComponentDescription(Movie movie, Track onlyTrack, OSType mediaType,
                                                            const ComponentDescription* wanted,
                                                            bool mustMatchSource, OSErr* error) {
  ExporterSearch search(movie, onlyTrack, *wanted, mustMatchSource ? mediaType : 0);
  OwnedInstance exporter;
  const bool isFound = search.next(&exporter);
  *error = isFound ? OSErr{noErr} : search.error();
  return exporter.release();
}

OSType creatorOf(OSType fileType, ComponentInstance exporter) {
  struct Row {
    Big<OSType> fileType, creator;
  };
  constexpr std::int16_t tableID = -19103;
  const OwnedHandle table(KMGetDorvikResource_priv('fMap', tableID, 0, nullptr));
  for (const Row& row : rowsIn<const Row>(table)) {
    if (row.fileType == fileType) return row.creator;
  }
  OSType creator = '????';
  if (isExporter(exporter) && MovieExportGetCreatorType(exporter, &creator) != noErr) creator = '????';
  return creator;
}

void completeTypes(ComponentInstance choice, OSType* fileType, OSType* creator) {
  if (*fileType == 0) {
    ComponentDescription description{};
    if (isExporter(choice)) GetComponentInfo(choice, &description, nullptr);
    *fileType = description.subtype != 0 ? description.subtype : OSType{'MooV'};
  }
  if (*creator == 0) *creator = creatorOf(*fileType, choice);
}
