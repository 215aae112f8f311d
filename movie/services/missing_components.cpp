/*
 * Gathers which components a movie's media lack. KMGetMovieMissingComponents_priv turns the
 * options into a report and passes it through ForEachMedia_priv to getMediaMissingComponents. That
 * asks the media's handler, drops what is to be ignored and adds one dictionary for each media
 * with something left.
 */
#include "movie/missing_components.h"

#include <algorithm>
#include <span>
#include <vector>

#include "host/drop_error.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/calls/standard.h"
#include "movie/ask_handler.h"
#include "movie/loading.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/records.h"

namespace {

// Views the bytes in place, so the data must outlive the span. An incomplete entry at the end is
// cut off by the division.
std::span<const MissingComponent> componentsIn(MRDataRef data) {
  if (!data) return {};
  return {reinterpret_cast<const MissingComponent*>(MRDataGetBytes(data)),
          static_cast<std::size_t>(MRDataGetLength(data)) / sizeof(MissingComponent)};
}

// What of the data is not to be ignored; NULL when nothing remains.
Owned<MRDataRef> withoutIgnored(Owned<MRDataRef> data, MRDataRef ignored) {
  if (!ignored) return data;
  const auto ignoredOnes = componentsIn(ignored);
  std::vector<MissingComponent> kept;
  for (const MissingComponent& component : componentsIn(data)) {
    const bool isIgnored =
        std::any_of(ignoredOnes.begin(), ignoredOnes.end(), [&](const MissingComponent& other) {
          // Type and subtype alone decide whether two components are the same.
          return other.type == component.type && other.subtype == component.subtype;
        });
    if (!isIgnored) kept.push_back(component);
  }
  if (kept.empty()) return {};
  return Owned(
      MRDataCreate(nullptr, kept.data(), static_cast<MRIndex>(kept.size() * sizeof(MissingComponent))));
}

Owned<MRNumberRef> number(std::int32_t value) {
  return Owned(MRNumberCreate(nullptr, kMRNumberSInt32, &value));
}

}  // namespace

OSErr getMediaMissingComponents(Media media, Word refCon) {
  auto& report = *refCon.to<MissingComponentsReport*>();
  Track track = (*media)->track;
  // Disabled tracks are passed over unless the caller wants all of them.
  if (!report.considersAllTracks && !((*track)->versionFlags & trackEnabled)) return noErr;
  Owned<MRDataRef> missing;
  const ComponentResult error =
      KMGetComponentProperty((*media)->handler, 'kmim', 'miss', sizeof(MRDataRef), missing.out(), nullptr);
  // A handler that cannot answer counts as lacking nothing, and noErr lets the walk go on to the
  // next media.
  if (error != noErr || !missing) return noErr;
  missing = withoutIgnored(missing, report.ignored);
  // Catches both NULL from the filter and empty data that came through unfiltered.
  if (componentsIn(missing).empty()) return noErr;

  const OSType type = mediaTypeOf(media);
  const Owned<MRNumberRef> mediaType = number(static_cast<std::int32_t>(type)),
                           trackID = number((*track)->trackID);
  const void* keys[] = {MRLiteral("MediaType"), MRLiteral("TrackID"), MRLiteral("MissingComponents")};
  const void* values[] = {mediaType, trackID, missing};
  const Owned<MRDictionaryRef> entry(
      MRDictionaryCreate(nullptr, keys, values, 3, &kMRObjectElements, &kMRObjectElements));
  // Made for the first find only, so a movie that lacks nothing is answered with NULL, not with an
  // empty array.
  if (!report.found) report.found = MRArrayCreateMutable(nullptr, 0, &kMRObjectElements);
  MRArrayAppendValue(report.found, entry);
  return noErr;
}

OSErr KMGetMovieMissingComponents_priv(Movie movie, MRDictionaryRef options, MRArrayRef* missing) {
  if (!isValid(movie)) return invalidMovie;
  if (!missing) return recorded(paramErr);
  MissingComponentsReport report{};
  Owned<MRDataRef> ignored;
  if (options) {
    const void* all = MRDictionaryGetValue(options, MRLiteral("ConsiderAllTracks"));
    report.considersAllTracks = all && MRBooleanGetValue(static_cast<MRBooleanRef>(all));
    // Retained here because the report holds only a bare reference during the walk.
    ignored = Owned<MRDataRef>::retained(
        static_cast<MRDataRef>(MRDictionaryGetValue(options, MRLiteral("ComponentsToIgnore"))));
    report.ignored = ignored;
  }
  // The array is not released here: it passes to the caller with whatever was found, even if the
  // walk ended early.
  dropError("what was found is the answer", ForEachMedia_priv(movie, getMediaMissingComponents, &report));
  *missing = report.found;
  return noErr;
}
