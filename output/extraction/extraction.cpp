// Beginning and ending an extraction.
#include <algorithm>
#include <map>
#include <mutex>

#include "kinemo/errors.h"
#include "movie/movie.h"
#include "movie/valid.h"
#include "output/audio_context.h"
#include "output/extraction/record.h"

namespace {

constexpr OSErr hasExtraction = -2209;

// Clients keep references too long.
std::mutex& liveMutex() {
  static auto& mutex = *new std::mutex;
  return mutex;
}
std::map<MovieAudioExtraction, HeldExtraction>& live() {
  static auto& all = *new std::map<MovieAudioExtraction, HeldExtraction>;
  return all;
}

void end(MovieAudioExtraction extraction) {
  undoPreparation(extraction);
  delete extraction;
}

}  // namespace

HeldExtraction holdExtraction(MovieAudioExtraction extraction) {
  const std::lock_guard lock(liveMutex());
  const auto found = live().find(extraction);
  return found == live().end() ? nullptr : found->second;
}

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
  if (record.finalize) record.finalize(record.refCon);
}

ExtractionInsert* MovieAudioExtractionRecord::insertFor(std::int32_t trackID) const {
  const auto found = std::find_if(inserts.begin(), inserts.end(),
                                  [&](const auto& each) { return each->trackID == trackID; });
  return found == inserts.end() ? nullptr : found->get();
}

OSErr MovieAudioExtractionBegin(Movie movie, std::uint32_t flags, MovieAudioExtraction* extraction) {
  return withoutExceptions([&]() -> OSErr {
    if (extraction) *extraction = nullptr;
    if (!isValid(movie)) return invalidMovie;
    if (flags != 0 || !extraction) return paramErr;
    if ((*movie)->sound.extraction) return hasExtraction;
    const HeldExtraction made(new MovieAudioExtractionRecord, end);
    made->movie = movie;
    made->start.scale = (*movie)->timeScale;
    const OSErr error = findUsualFormat(made.get());
    if (error != noErr) return error;
    {
      const std::lock_guard lock(liveMutex());
      live().emplace(made.get(), made);
    }
    *extraction = (*movie)->sound.extraction = made.get();
    return noErr;
  });
}

OSErr MovieAudioExtractionEnd(MovieAudioExtraction extraction) {
  return withoutExceptions([&]() -> OSErr {
    if (!extraction) return noErr;
    HeldExtraction held;  // goes after the lock
    {
      const std::lock_guard lock(liveMutex());
      const auto found = live().find(extraction);
      if (found == live().end()) return paramErr;
      held = std::move(found->second);
      live().erase(found);
    }
    if (Movie const movie = std::exchange(held->movie, nullptr)) (*movie)->sound.extraction = nullptr;
    held->isEnded = true;
    return noErr;
  });
}

void PrivateDetachAudioExtraction(Movie movie) {
  MovieAudioExtraction& extraction = (*movie)->sound.extraction;
  if (extraction) extraction->movie = nullptr;
  extraction = nullptr;
}
