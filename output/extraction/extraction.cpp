// Beginning and ending an extraction.
#include <algorithm>
#include <utility>

#include "foundation/live_set.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "output/audio_context.h"
#include "output/extraction/record.h"

namespace {

// Holds the extractions between their beginning and their end. A handle is looked up here before
// it is used, so one that has ended is not followed.
constinit LiveSet<MovieAudioExtractionRecord> extractions;

}  // namespace

Kept<MovieAudioExtractionRecord> findExtraction(MovieAudioExtraction extraction) {
  return extractions.find(extraction);
}

// The body runs before the members are destroyed, so undoPreparation still finds the record whole.
MovieAudioExtractionRecord::~MovieAudioExtractionRecord() { undoPreparation(this); }

// Copies both layouts and points the record at the copies, so the caller's may go afterwards.
// These pointers lead into the object's own vectors: a plain copy of the object would still point
// into the first one.
ExtractionInsert::ExtractionInsert(std::int32_t id, const AudioInsert& from) : trackID(id), record(from) {
  const auto keep = [](std::vector<std::uint8_t>& bytes, const AudioChannelLayout*& layout,
                       std::uint32_t size) {
    const auto* const first = reinterpret_cast<const std::uint8_t*>(layout);
    bytes.assign(first, first + size);
    layout = reinterpret_cast<const AudioChannelLayout*>(bytes.data());
  };
  keep(layouts[0], record.inputLayout, record.inputLayoutSize);
  keep(layouts[1], record.outputLayout, record.outputLayoutSize);
}

ExtractionInsert::~ExtractionInsert() {
  // Called while the copied layouts still exist, because members go after this body.
  if (record.finalize) record.finalize(record.refCon);
}

ExtractionInsert* MovieAudioExtractionRecord::insertFor(std::int32_t trackID) const {
  const auto found = std::find_if(inserts.begin(), inserts.end(),
                                  [&](const auto& each) { return each->trackID == trackID; });
  // The record keeps ownership; null means that the track has no insert.
  return found == inserts.end() ? nullptr : found->get();
}

OSErr MovieAudioExtractionBegin_priv(Movie movie, std::uint32_t flags, MovieAudioExtraction* extraction) {
  return withoutExceptions([&]() -> OSErr {
    if (extraction) *extraction = nullptr;
    if (!isValid(movie)) return invalidMovie;
    if (flags != 0 || !extraction) return paramErr;
    lookForMissingData(movie);
    // Looking for missing data can end the movie, so it must be checked again before it is
    // dereferenced.
    if (!isValid(movie)) return invalidMovie;
    // A movie has one extraction at a time, and gets none while it is being disposed of.
    if ((*movie)->sound.extraction || (*movie)->disposing) return notPossibleNow;
    // Each return below lets the record go, until release() hands it over.
    std::unique_ptr<MovieAudioExtractionRecord, void (*)(MovieAudioExtraction)> made(
        makeRecord<MovieAudioExtractionRecord>(), letGo);
    if (!made) return memFullErr;
    made->movie = movie;
    made->start.scale = (*movie)->timeScale;
    if (const OSErr error = findUsualFormat(made.get())) return error;
    // Joins the set before the movie and the caller get the pointer, so a failure here leaves
    // neither with a dead one.
    if (!extractions.add(made.get())) return memFullErr;
    *extraction = (*movie)->sound.extraction = made.release();
    return noErr;
  });
}

OSErr MovieAudioExtractionEnd_priv(MovieAudioExtraction extraction) {
  return withoutExceptions([&]() -> OSErr {
    if (!extraction) return noErr;
    // Removal comes first: an unknown handle, or one ended before, fails here without being
    // dereferenced.
    if (!extractions.remove(extraction)) return paramErr;
    // The movie is null if it went first and detached itself. Otherwise both links are cut, and
    // the movie can begin another extraction.
    if (Movie const movie = std::exchange(extraction->movie, nullptr)) (*movie)->sound.extraction = nullptr;
    // Must precede letGo(), after which the record may be gone.
    extraction->isEnded = true;
    letGo(extraction);
    return noErr;
  });
}

// For a movie that goes before its extraction. Only the links are cut: the record stays in the
// set, and its owner still has to end it.
void PrivateDetachAudioExtraction(Movie movie) {
  MovieAudioExtraction& extraction = (*movie)->sound.extraction;
  if (extraction) extraction->movie = nullptr;
  extraction = nullptr;
}
