/*
 * Searches the component registry for exporters of movies and pictures and asks them whether they
 * can deal with a given movie or track. CallForEachExportComponent makes the searches one after
 * the other, reads the name, tests with CanExportFromMovie and hands what passes to a visitor,
 * whose false ends everything. KMBuildListOfExportComponents is such a visitor and gathers
 * dictionaries under the exporters' names. Nothing is remembered between calls, so the answers
 * depend on the movie's current time and enabled tracks.
 */
#include "objectmodel/exporters/export_components.h"

#include <algorithm>
#include <vector>

#include "dataobjects/text_output.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/pictures.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "kinemo/calls/graphics_exporter.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/conversion.h"
#include "kinemo/errors.h"
#include "kinemo/object_messages.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/track.h"
#include "objectmodel/core_values.h"

namespace {

constexpr std::uint32_t imageExporterIsHidden = 0x1;

// A given track stands alone, whatever movie it is in. Otherwise the movie's tracks are taken by
// index, which counts from 1.
std::vector<Track> tracksToLookAt(Movie movie, Track track) {
  if (track) return {track};
  std::vector<Track> tracks;
  const std::int32_t count = GetMovieTrackCount_priv(movie);
  for (std::int32_t i = 1; i <= count; ++i) tracks.push_back(GetMovieIndTrack_priv(movie, i));
  return tracks;
}

// A track without a handler, or whose handler fails to answer, counts as not visual.
bool isVisual(Track track) {
  bool isVisual = false;
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  return handler && MediaHasCharacteristic(handler, 'eyes', &isVisual) == noErr && isVisual;
}

// What is off shows nothing, as the subtitles of an audiobook.
bool hasVisualTrack(Movie movie, Track track) {
  // A track that was asked for by itself counts even when it is disabled; in a whole movie only
  // enabled ones do.
  const auto tracks = tracksToLookAt(movie, track);
  return std::any_of(tracks.begin(), tracks.end(),
                     [&](Track each) { return (track || GetTrackEnabled_priv(each)) && isVisual(each); });
}

// The caller has set `*can` to false, so returning noErr early means "no", and an error means that
// the question could not be answered.
OSErr canExportMovie(Component exporter, const ComponentDescription& description, Movie movie, Track track,
                     bool* can) {
  // The manufacturer field serves as the media type that the exporter needs, unless the exporter
  // names another below. 0 means that it needs none in particular.
  OSType mediaType = description.manufacturer;
  if (description.flags & (exporterNamesMediaType | exporterValidates)) {
    OwnedInstance instance;
    const OSErr error = OpenAComponent(exporter, instance.out());
    if (error != noErr) return error;
    OSType named = 0;
    if (description.flags & exporterNamesMediaType &&
        MovieExportGetSourceMediaType(instance, &named) == noErr) {
      mediaType = named;
      // A validating exporter is still asked about a track of another type, but its yes is not the
      // last word: the comparison at the end applies to it too.
      if (track && mediaTypeOf(track) != named && !(description.flags & exporterValidates)) return noErr;
    }
    if (description.flags & exporterValidates) {
      bool isValid = false;
      const auto result = static_cast<OSErr>(MovieExportValidate(instance, movie, track, &isValid));
      if (result != noErr || !isValid) return result;
    }
  }
  if (mediaType == 0) {
    *can = true;
    return noErr;
  }
  // Both are needed: an installed handler for the media type and a track of that type. With
  // 'soun', a movie that has only 'vide' tracks is turned down. Disabled tracks count here, unlike
  // in hasVisualTrack.
  const ComponentDescription handler{'mhlr', mediaType, 0, 0, 0};
  const auto tracks = tracksToLookAt(movie, track);
  *can = FindNextComponent(nullptr, &handler) &&
         std::any_of(tracks.begin(), tracks.end(),
                     [&](Track candidate) { return mediaTypeOf(candidate) == mediaType; });
  return noErr;
}

// They need something to show.
OSErr canExportImage(Movie movie, Track track, bool* can) {
  if (!hasVisualTrack(movie, track)) return noErr;
  // A visual track may still show nothing at the current time, so the picture is really made,
  // looked at for NULL and thrown away.
  const PicHandle picture = copyFrame(movie, track);
  *can = picture != nullptr;
  if (picture) KillPicture(picture);
  return noErr;
}

// The handle holds a Pascal string, so its first byte is the length. Read as unsigned, a length of
// 200 does not turn into -56. An empty handle has no such byte and leaves the name empty, without
// an error.
OSErr readName(Component component, ExportComponent* exporter) {
  const OwnedHandle name(QRMemNewEmptyHandle());
  const OSErr error = GetComponentInfo(component, &exporter->description, name);
  if (error != noErr || QRMemGetHandleSize(name) == 0) return error;
  exporter->name.assign(*name + 1, static_cast<unsigned char>(**name));
  return noErr;
}

// ---- The list for clients

// "mp4 " is the extension of "a.mp4".
std::string extensionOf(const ExportComponent& exporter) {
  OwnedInstance instance;
  OSType extension = 0;
  if (OpenAComponent(exporter.component, instance.out()) != noErr) return {};
  const ComponentResult result = exporter.isForImages
                                     ? GraphicsExportGetDefaultFileNameExtension(instance, &extension)
                                     : MovieExportGetFileNameExtension(instance, &extension);
  if (result != noErr || extension == 0) return {};
  const std::string text = fourCharacters(extension);
  // For "mp4 " the last character that is no space is at 2, so three are kept. With spaces only,
  // the search gives npos, and npos + 1 is 0: an empty text.
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

// False, for want of memory, ends the walk; the list keeps the entries it has by then.
bool addExportComponent(const ExportComponent& exporter, bool complete, MRMutableDictionaryRef list) {
  const auto name = coreString(exporter.name),
             type = coreString(fourCharacters(exporter.description.subtype));
  const auto entry = newDictionary();
  if (!name || !type || !entry) return false;
  MRDictionarySetValue(entry, MRLiteral("ExporterKind"),
                       exporter.isForImages ? MRLiteral("Image") : MRLiteral("Movie"));
  MRDictionarySetValue(entry, MRLiteral("Type"), type);
  const std::string extension = extensionOf(exporter);
  if (!extension.empty()) {
    MRDictionarySetValue(entry, MRLiteral("DefaultFileNameExtension"), coreString(extension));
  }
  if (complete) {
    const auto component = Word(exporter.component).to<std::int32_t>();
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &component));
    if (!number) return false;
    MRDictionarySetValue(entry, MRLiteral("Component"), number);
  }
  MRDictionaryAddValue(list, name, entry);  // the first one keeps the name
  return true;
}

}  // namespace

PicHandle copyFrame(Movie movie, Track track) {
  const TimeValue now = GetMovieTime_priv(movie, nullptr);
  if (track) return GetTrackPict_priv(track, now);
  // The movie's region at this moment is looked at first, so that a movie which shows nothing
  // gives NULL and not an empty picture. Whoever gets a picture disposes of it.
  const OwnedRgn shown(GetMovieSegmentDisplayBoundsRgn_priv(movie, now, 0));
  return shown && !EmptyRgn(shown.get()) ? GetMoviePict_priv(movie, now) : nullptr;
}

OSErr CanExportFromMovie(Component exporter, Movie movie, Track track, bool* can) {
  *can = false;
  if (!movie) return paramErr;
  ComponentDescription description{};
  const OSErr error = GetComponentInfo(exporter, &description, nullptr);
  if (error != noErr) return error;
  return description.type == 'grex' ? canExportImage(movie, track, can)
                                    : canExportMovie(exporter, description, movie, track, can);
}

void CallForEachExportComponent(Movie movie, Track track, OSType subtype, const std::string& name,
                                const std::function<bool(const ExportComponent&)>& visit) {
  // The mask makes the first two searches exclusive: an exporter that names its media type turns
  // up in the second only. General movie exporters thus come first, then the particular ones, then
  // those for images, and a visitor that takes the first match depends on this order.
  constexpr std::uint32_t kinds = exportsMovies | exporterNamesMediaType | componentIsMissingSoftware;
  // A name overrules the subtype, which is then not looked at.
  const OSType wanted = name.empty() ? subtype : 0;
  const ComponentDescription passes[] = {
      {'spit', wanted, 0, exportsMovies, kinds},
      {'spit', wanted, 0, exportsMovies | exporterNamesMediaType, kinds},
      {'grex', wanted, 0, 0, imageExporterIsHidden | componentIsMissingSoftware},
  };
  for (const ComponentDescription& pass : passes) {
    const bool isForImages = pass.type == 'grex';
    if (isForImages && movie && !hasVisualTrack(movie, track)) continue;
    Component component = nullptr;
    while ((component = FindNextComponent(component, &pass))) {
      ExportComponent exporter{component, {}, {}, isForImages};
      // An unreadable name ends the whole walk, whereas an exporter that fails the test for the
      // movie is only passed over.
      if (readName(component, &exporter) != noErr) return;
      if (!name.empty() && !isSameName(exporter.name, name)) continue;
      bool can = !movie;
      if (movie && CanExportFromMovie(component, movie, track, &can) != noErr) continue;
      if (can && !visit(exporter)) return;
    }
  }
}

OSErr KMBuildListOfExportComponents(Movie movie, Track track, OSType subtype, std::uint32_t mode,
                                    MRDictionaryRef* result) {
  return withoutExceptions([&]() -> OSErr {
    if (!result) return paramErr;
    *result = nullptr;
    auto list = newDictionary();
    if (!list) return memFullErr;
    CallForEachExportComponent(movie, track, subtype, {}, [&](const ExportComponent& exporter) {
      // True here means "go on": the exporter is left out, but the walk continues.
      if (mode & listsOnlyImageExporters && !exporter.isForImages) return true;
      return addExportComponent(exporter, mode & listsComponents, list);
    });
    *result = list.give();
    return noErr;
  });
}
