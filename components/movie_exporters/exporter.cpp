/*
 * Keeps what the exporters have in common: it stores the movie and track they are told of, refuses
 * a destination that already holds data, and checks for a kind of media. Both exporters send their
 * property calls to setExporterProperty and call checkPlace before they write anything.
 * haldenComponents hands out their registrations.
 */
#include "exporter.h"

#include <array>
#include <cstring>

#include "kinemo/own_plug_ins/export_source.h"

OSErr setExporterProperty(Exporter* exporter, OSType propertyClass, OSType property, Size size,
                          const void* value) {
  const auto take = [&](void* field) {
    if (size != static_cast<Size>(sizeof(void*))) return badPropertySize;
    std::memcpy(field, value, sizeof(void*));
    return OSErr{noErr};
  };
  if (propertyClass != 'spit' || !value) return noSuchProperty;
  if (property == exportedMovie) return take(&exporter->movie);
  if (property == exportedTrack) return take(&exporter->onlyTrack);
  // Accepted without being stored, so that a caller who sets it gets no error.
  return property == exportedSoundIsFine ? OSErr{noErr} : noSuchProperty;
}

OSErr checkPlace(Handle dataRef, OSType type) {
  OwnedInstance handler;
  std::int64_t size = 0;
  // Memory is exempt. What cannot be opened or measured, or is empty, counts as free.
  const bool isThere =
      type != 'hndl' &&
      OpenADataHandler(dataRef, type, nullptr, 0, nullptr, dataRefCanRead, handler.out()) == noErr &&
      DataHGetFileSize64(handler, &size) == noErr && size > 0;
  return isThere ? dupFNErr : noErr;
}

bool hasMediaType(Movie movie, Track onlyTrack, OSType mediaType) {
  if (!onlyTrack) return GetMovieIndTrackType(movie, 1, mediaType, 1) != nullptr;
  OSType type = 0;
  GetMediaHandlerDescription(GetTrackMedia(onlyTrack), &type, nullptr, nullptr);
  return type == mediaType;
}

const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const std::array all{movieFileExporter(), waveExporter()};
  *count = all.size();
  return all.data();
}
