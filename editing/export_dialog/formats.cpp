/*
 * Builds the list of formats for an export: the movie files and their line in front, then the
 * exporters that fit the movie or its one track, sorted by name. findExportFormats owns the list,
 * and Finder appends to it through a pointer. Each component found is tested by its flags, opened
 * where it has to be asked itself, and named after its media and itself. A given choice skips the
 * search, and when the search leaves nothing the movie files are put in.
 */
#include "editing/export_dialog/formats.h"

#include <algorithm>

#include "editing/conversion/exporters.h"
#include "editing/export_dialog/exporter_settings.h"
#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/pascal_text.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/conversion.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "ui/legacy_codecs.h"

namespace {

constexpr std::int16_t movieFiles = -19101;

std::string text(std::int16_t list, std::int16_t index) {
  Str255 found{};
  dropError("without its name the entry works too", KMGetDorvikIndString_priv(list, index, 0, found));
  return stringOf(found);
}

std::string nameOf(Component component) { return stringOf(identityOf(component).name); }

// "^0 to ^1", of which the exporter has two.
std::string replaceMarks(std::string pattern, const std::string& source, const std::string& exporter) {
  // The marks ^2 and ^3 count as marks too, and vanish from the text.
  const std::string values[] = {source, exporter, "", ""};
  for (std::size_t place = 0; (place = pattern.find('^', place)) != pattern.npos;) {
    // A '^' at the very end is read as if a space followed, so it stays as it is.
    const char mark = place + 1 < pattern.size() ? pattern[place + 1] : ' ';
    if (mark < '0' || mark > '3') {
      ++place;
      continue;
    }
    const std::string& value = values[mark - '0'];
    pattern.replace(place, 2, value);
    // Goes on behind the value, so that a '^' in a name is not taken for a mark. With "Sound" for
    // ^0 in "^0 to ^1" the search goes on at 5 and finds the next mark at 9.
    place += value.size();
  }
  return pattern;
}

class Finder {
 public:
  Finder(Movie movie, Track onlyTrack, std::vector<ExportFormat>* formats)
      : movie_(movie), onlyTrack_(onlyTrack), formats_(formats) {}

  // Passes over legacy codecs unless they are enabled. `mediaType` is only handed on, to be
  // compared with what an exporter names.
  void addAll(const ComponentDescription& wanted, OSType mediaType) {
    const bool hasLegacy = StdCmp_AreLegacyCodecsEnabled();
    for (Component each = nullptr; (each = FindNextComponent(each, &wanted));) {
      if (hasLegacy || !StdCmp_IsLegacyCodec(each)) addExportComponentToMenu(each, mediaType);
    }
  }

  // `mediaType`, if it is not 0, is what an exporter that names its source must name.
  void addExportComponentToMenu(Component component, OSType mediaType) {
    ComponentDescription description{};
    if (GetComponentInfo(component, &description, nullptr) != noErr) return;
    // An exporter that does not name its media type has it in the manufacturer field.
    OSType source = description.manufacturer;
    if (description.flags & (exporterNamesMediaType | exporterValidates)) {
      OwnedInstance opened;
      ComponentInstance exporter = nullptr;
      if (openGiven(component, &opened, &exporter) != noErr) return;
      if (opened) beginExporter(exporter);
      // The exporter has to know the movie and track before it is asked whether it is valid and
      // what its source is.
      tellExporter(exporter, movie_, onlyTrack_);
      std::uint8_t isValid = 0;
      if (description.flags & exporterValidates &&
          (MovieExportValidate(exporter, movie_, onlyTrack_, &isValid) != noErr || !isValid)) {
        return;
      }
      if (description.flags & exporterNamesMediaType) {
        const bool isNamed = MovieExportGetSourceMediaType(exporter, &source) == noErr;
        // With 0 the exporter is kept whatever media type was wanted, and gets the general text
        // instead of a media name.
        if (!isNamed) source = 0;
        if (isNamed && mediaType != 0 && source != mediaType) return;
      }
    }
    std::string media;
    // A known source must occur in the movie, or be that of the only track, and must have a media
    // handler.
    if (source != 0 && (!hasMedia(source) || !getMediaName(source, &media))) return;
    if (media.empty()) media = text(exporterTexts, 2);
    formats_->push_back({component, replaceMarks(text(exporterTexts, 1), media, nameOf(component))});
  }

 private:
  bool hasMedia(OSType type) const {
    if (onlyTrack_) return mediaTypeOf(onlyTrack_) == type;
    const Track* const tracks = (*movie_)->tracks;
    return std::any_of(tracks, tracks + (*movie_)->trackCount,
                       [&](Track track) { return mediaTypeOf(track) == type; });
  }
  static bool getMediaName(OSType type, std::string* name) {
    // The zeros match any subtype holder, so the first handler found for the type gives the name.
    const ComponentDescription wanted{'mhlr', type, 0, 0, 0};
    const Component component = FindNextComponent(nullptr, &wanted);
    if (!component) return false;
    OwnedInstance handler;
    Str255 own{};
    std::int32_t language = 0;
    // A handler that cannot be opened or has no name of its own is called by its component's name.
    // The result is true all the same.
    if (OpenAComponent(component, handler.out()) == noErr &&
        MediaGetName(handler, own, 0, &language) == noErr)
      *name = stringOf(own);
    if (name->empty()) *name = nameOf(component);
    return true;
  }

  const Movie movie_;
  const Track onlyTrack_;
  std::vector<ExportFormat>* const formats_;
};

void addMovieFiles(std::vector<ExportFormat>* formats) {
  // The choice at i gets text i + 1, so the line, whose value is 3, gets text 3. findExportFormats
  // uses the value of a given choice directly as the index, so values and texts must keep the same
  // order.
  const ComponentInstance choices[] = {exportAsReferenceMovie, exportAsWholeMovie, exportFormatLine};
  for (std::int16_t i = 0; i < 3; ++i)
    formats->push_back({choices[i], text(movieFiles, static_cast<std::int16_t>(i + 1))});
}

}  // namespace

std::vector<ExportFormat> findExportFormats(Movie movie, Track onlyTrack, const ComponentDescription& wanted,
                                            ComponentInstance given, bool allowMovieFiles) {
  std::vector<ExportFormat> formats;
  // A given exporter is still tested, so the list can come back empty here.
  if (given) {
    if (isExporter(given)) {
      Finder(movie, onlyTrack, &formats).addExportComponentToMenu(given, 0);
    } else {
      formats.push_back({given, text(movieFiles, Word(given).to<std::int16_t>())});
    }
    return formats;
  }
  if (allowMovieFiles) addMovieFiles(&formats);
  const std::size_t first = formats.size();
  // Exporters that name their media type cannot be found by manufacturer. This second search
  // therefore leaves that open, demands the flag, and has the manufacturer that was wanted
  // compared with the type they name.
  ComponentDescription naming = wanted;
  naming.flags |= exporterNamesMediaType;
  naming.flagsMask |= exporterNamesMediaType;
  naming.manufacturer = 0;
  Finder finder(movie, onlyTrack, &formats);
  finder.addAll(wanted, 0);
  finder.addAll(naming, wanted.manufacturer);
  // Sorts only behind the movie files. Exporters of equal name stay in the order in which they
  // were found.
  std::stable_sort(formats.begin() + static_cast<std::ptrdiff_t>(first), formats.end(),
                   [](const ExportFormat& a, const ExportFormat& b) {
                     return RelString(PascalText(a.name), PascalText(b.name), false, false) < 0;
                   });
  if (formats.empty()) addMovieFiles(&formats);  // something can always be saved
  // Three entries that end with the line are the movie files without any exporter, and there the
  // line would separate nothing.
  if (formats.size() == 3 && formats.back().choice == exportFormatLine) formats.pop_back();
  return formats;
}
