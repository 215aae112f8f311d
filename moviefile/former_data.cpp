#include "moviefile/former_data.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <span>
#include <utility>

#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/opening.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "movie/handles.h"
#include "movie/media_samples.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/held_files.h"
#include "moviefile/open/movie_search.h"
#include "moviefile/opening.h"

namespace {

// Shows all runs of samples of a media, each with the number of its file and its format.
template <typename See>
void forEachRun(Media media, See see) {
  constexpr int mostTurns = 10'000;
  const OwnedHandle description(QRMemNewHandle(0));
  SampleRefRecord runs[256];
  TimeValue64 time = 0, next = 0;
  for (int turn = 0; description && turn < mostTurns; ++turn, time = next) {
    TimeValue start = 0;
    std::int32_t index = 0, count = 0;
    const OSErr error =
        GetMediaSampleReferences64_priv(media, static_cast<TimeValue>(time), &start,
                                        reinterpret_cast<SampleDescriptionHandle>(Handle{description}),
                                        &index, std::size(runs), &count, runs);
    if (error != noErr || QRMemGetHandleSize(description) < Size{sizeof(SampleDescription)}) return;
    const SampleDescription samples = **reinterpret_cast<SampleDescriptionHandle>(Handle{description});
    next = start;
    for (const SampleRefRecord& run : std::span(runs, static_cast<std::size_t>(count))) {
      next += TimeValue64{run.durationPerSample} * run.numberOfSamples;
      see(+samples.dataRefIndex, +samples.format, run);
    }
    if (next <= time || next > std::numeric_limits<TimeValue>::max()) return;
  }
}

std::uint64_t endOf(const SampleRefRecord& run) {
  return static_cast<std::uint64_t>(run.dataOffset) + run.dataSize;
}

// Some kinds of sound have samples that differ by a byte.
bool isAboutTheSame(std::uint32_t smallest, std::uint32_t largest) {
  return largest - smallest <= largest / 16;
}

SamplesInFile samplesOf(const SampleRefRecord& run, OSType format) {
  const bool haveOneSize = run.numberOfSamples > 0 && run.dataSize % run.numberOfSamples == 0;
  return {endOf(run) - run.dataSize, endOf(run), haveOneSize ? run.dataSize / run.numberOfSamples : 0,
          format};
}

// What a media has in each of its files.
std::map<std::int16_t, FormerData> dataOf(Media media) {
  constexpr std::size_t enough = 4096;
  struct Sizes {
    std::uint32_t smallest = std::numeric_limits<std::uint32_t>::max(), largest = 0;
  };
  std::map<std::int16_t, FormerData> files;
  std::map<std::int16_t, Sizes> sizes;
  forEachRun(media, [&](std::int16_t index, OSType format, const SampleRefRecord& run) {
    FormerData& file = files[index];
    file.end = std::max(file.end, endOf(run));
    if (run.numberOfSamples == 0) return;
    if (run.dataSize > 0) file.samples.push_back(samplesOf(run, format));
    if (file.ends.size() >= enough) return;
    file.ends.push_back(endOf(run));
    const std::uint32_t size = run.dataSize / run.numberOfSamples;
    sizes[index].smallest = std::min(sizes[index].smallest, size);
    sizes[index].largest = std::max(sizes[index].largest, size);
  });
  for (auto& [index, file] : files) {
    if (isAboutTheSame(sizes[index].smallest, sizes[index].largest)) file.ends.clear();
    std::ranges::sort(file.ends);
    std::ranges::sort(file.samples, {}, &SamplesInFile::start);
  }
  return files;
}

thread_local FormerDataOfAll* ofAll = nullptr;

class CandidateFilm {
 public:
  explicit CandidateFilm(const FSSpec& file) : type_('alis') {
    if (NewAliasMinimal(&file, dataRef_.out()) == noErr) open();
  }
  // One version of what an address has.
  explicit CandidateFilm(OwnedHandle bound) : dataRef_(std::move(bound)), type_('url ') { open(); }
  ~CandidateFilm() {
    if (movie_) DisposeMovie_priv(movie_);
  }
  CandidateFilm(const CandidateFilm&) = delete;
  CandidateFilm& operator=(const CandidateFilm&) = delete;
  explicit operator bool() const { return movie_; }

  // Another program is still writing or copying it, or was interrupted. This library's own films are made from samples
  // that are there before the movie.
  bool isUnfinished() const {
    FoundAtom found;
    return readFile([&](MovieStorage& storage) {
      const OSErr error = findMovieAtom(storage, &found);
      std::int64_t end = 0;
      const bool hasMovie =
          error == noErr && storage.getSize(&end) == noErr && found.atom.start + found.atom.size <= end;
      return (error == noErr || error == notAMovieFile) && !hasMovie && Handle{found.fileType} &&
             !isOwnFileType(found.fileType);
    });
  }
  // With what this program has appended and not written yet.
  std::uint64_t fileSize() const {
    std::int64_t size = 0;
    return readFile([&](MovieStorage& storage) { return storage.getSize(&size) == noErr; })
               ? static_cast<std::uint64_t>(size)
               : 0;
  }
  // Where its movie atom lies; empty when it has none.
  SamplesInFile movieAtom() const {
    FoundAtom found;
    const bool hasOne =
        readFile([&](MovieStorage& storage) { return findMovieAtom(storage, &found) == noErr; });
    if (!hasOne || found.atom.type != 'moov') return {};
    return {static_cast<std::uint64_t>(found.atom.start),
            static_cast<std::uint64_t>(found.atom.start + found.atom.size),
            static_cast<std::uint64_t>(found.atom.size), 'moov'};
  }

  // Shows all runs of samples that lie in the file itself.
  template <typename See>
  void forEachOwnRun(See see) const {
    forEachDataRef(movie_, [&](Media media, std::int16_t index) {
      bool isOwn = false;
      if (MediaCompareDataRefBlob((*media)->handler, index, dataRef_, type_, &isOwn) != noErr || !isOwn)
        return;
      forEachRun(media, [&](std::int16_t itsIndex, OSType format, const SampleRefRecord& run) {
        if (itsIndex == index) see(format, run);
      });
    });
  }

 private:
  void open() {
    constexpr std::uint32_t quietly = newMovieDontResolveDataRefs | newMovieDontAskUnresolvedDataRefs |
                                      newMovieDontAutoAlternates | newMovieWithoutUser |
                                      newMovieIdleImportOK | newMovieDontBlock;
    if (NewMovieFromDataRef_priv(&movie_, quietly, nullptr, dataRef_, type_) != noErr) movie_ = nullptr;
  }

  template <typename Read>
  bool readFile(Read read) const {
    OwnedInstance data;
    if (OpenADataHandler_priv(dataRef_, type_, nullptr, 0, nullptr, dataRefCanRead, data.out()) != noErr)
      return false;
    HandlerStorage storage(data);
    return read(storage);
  }

  OwnedHandle dataRef_;
  const OSType type_;
  Movie movie_ = nullptr;
};

// Of samples that overlap. Those of packed sound have no size of their own, and each film has other runs of them.
bool areSame(const SamplesInFile& before, const SamplesInFile& now) {
  if (before.size == 0 || now.size == 0) return before.format == now.format;
  const std::uint64_t distance = std::max(before.start, now.start) - std::min(before.start, now.start);
  return before.format == now.format && before.size == now.size && distance % now.size == 0;
}

// Whether something lies now where the samples were: others, the movie atom, or all of a film that ends before them. One
// that was cut off still has its own behind its end.
bool isWrittenOver(const FormerData& former, const CandidateFilm& film) {
  bool hasOthers = false;
  std::uint64_t end = 0;
  const auto compare = [&](const SamplesInFile& now) {
    // None of them overlap, unless several tracks have the same.
    bool overlaps = false, isKnown = false;
    auto before = std::ranges::lower_bound(former.samples, now.end, {}, &SamplesInFile::start);
    while (!isKnown && before != former.samples.begin() && (--before)->end > now.start) {
      overlaps = true;
      isKnown = areSame(*before, now);
    }
    hasOthers = hasOthers || (overlaps && !isKnown);
  };
  compare(film.movieAtom());
  film.forEachOwnRun([&](OSType format, const SampleRefRecord& run) {
    if (run.dataSize == 0) return;
    const SamplesInFile now = samplesOf(run, format);
    end = std::max(end, now.end);
    compare(now);
  });
  const std::uint64_t fileSize = film.fileSize();
  return hasOthers || (fileSize < former.end && end <= fileSize);
}

// While one lives, this thread reads what lies there now.
struct Comparison {
  Comparison() { isRunning = true; }
  ~Comparison() { isRunning = false; }
  Comparison(const Comparison&) = delete;
  Comparison& operator=(const Comparison&) = delete;
  static thread_local bool isRunning;
};
thread_local bool Comparison::isRunning = false;

}  // namespace

FormerDataOfAll::FormerDataOfAll() : outer_(ofAll) { ofAll = this; }
FormerDataOfAll::~FormerDataOfAll() { ofAll = outer_; }

const FormerData& FormerDataOfAll::find(Media media, std::int16_t dataRefIndex) {
  const auto [place, isNew] = media_.try_emplace(media);
  if (isNew) place->second = dataOf(media);
  return place->second[dataRefIndex];
}

// Whoever had a film open when a new one took its place goes on with the old one.
static bool readsAnother(Media media, std::int16_t dataRefIndex, std::int32_t file) {
  const std::int32_t source = dataSourceOf((*media)->handler, dataRefIndex);
  return source != 0 && source != file;
}

FormerData formerData(Media media, std::int16_t dataRefIndex, std::int32_t file) {
  if (!ofAll) {
    const FormerDataOfAll once;
    return formerData(media, dataRefIndex, file);
  }
  MoviesErrorScope steps;
  FormerData data = ofAll->find(media, dataRefIndex);
  const Movie movie = (*media)->track ? (*(*media)->track)->movie : nullptr;
  OwnedHandle dataRef;
  // A film may have lost a track since, and plain sound tells nothing.
  if (movie &&
      MediaGetDataRefBlob((*media)->handler, dataRefIndex, dataRef.out(), nullptr, nullptr) == noErr) {
    forEachDataRef(movie, [&](Media other, std::int16_t index) {
      OwnedHandle others;
      if (other == media ||
          MediaGetDataRefBlob((*other)->handler, index, others.out(), nullptr, nullptr) != noErr ||
          !EqualHandles_priv(others, dataRef) || (file != 0 && readsAnother(other, index, file)))
        return;
      const FormerData& same = ofAll->find(other, index);
      data.end = std::max(data.end, same.end);
      data.ends.insert(data.ends.end(), same.ends.begin(), same.ends.end());
      data.samples.insert(data.samples.end(), same.samples.begin(), same.samples.end());
    });
    std::ranges::sort(data.ends);
    std::ranges::sort(data.samples, {}, &SamplesInFile::start);
  }
  steps.forget();
  return data;
}

std::uint64_t sizeOfFile(const FSSpec& file) {
  FSRef item;
  FSCatalogInfo info{};
  if (FSpMakeFSRef(&file, &item) != noErr) return 0;
  FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  return static_cast<std::uint64_t>(info.dataSize);
}

Likeness compareWithFormer(const FormerData& former, const FSSpec& file) {
  if (former.samples.empty()) return Likeness::unknown;
  MoviesErrorScope steps;
  const CandidateFilm film(file);
  std::vector<bool> isFound(former.ends.size());
  bool isOver = false;
  if (film) {
    isOver = isWrittenOver(former, film);
    film.forEachOwnRun([&](OSType, const SampleRefRecord& run) {
      const auto place = std::ranges::lower_bound(former.ends, endOf(run));
      if (place != former.ends.end() && *place == endOf(run))
        isFound[static_cast<std::size_t>(place - former.ends.begin())] = true;
    });
  }
  steps.forget();
  if (isOver || (!film && film.isUnfinished())) return Likeness::other;
  if (!film || isFound.empty()) return Likeness::unknown;
  // Importers may take several packets for one sample, and other films have some ends in common by chance.
  const auto found = static_cast<std::size_t>(std::ranges::count(isFound, true));
  return found * 2 >= isFound.size()    ? Likeness::same
         : found * 64 <= isFound.size() ? Likeness::other
                                        : Likeness::unknown;
}

namespace {

template <typename Place>
Likeness compareWithFilmIn(Place place, const FormerData& former) {
  MoviesErrorScope steps;
  const CandidateFilm film(std::move(place));
  const bool isOver = film ? isWrittenOver(former, film) : film.isUnfinished();
  steps.forget();
  return isOver ? Likeness::other : film ? Likeness::same : Likeness::unknown;
}

// What the media reads from a server, whatever the address has by now. NULL where the server names no versions.
OwnedHandle boundAddress(Media media, std::int16_t dataRefIndex) {
  ComponentInstance data = nullptr;
  OwnedHandle bound;
  if (MediaGetDataHandler((*media)->handler, dataRefIndex, &data) == noErr)
    KMGetComponentProperty(data, 'dhlr', dataHandlerBoundRef, sizeof(Handle), bound.out(), nullptr);
  return bound;
}

}  // namespace

Likeness compareInPlace(const FormerData& former, const FSSpec& file) {
  return compareWithFilmIn(file, former);
}

void KMCompareMediaFile_priv(Media media, std::int16_t dataRefIndex, bool* isOther) {
  // Nothing is missing of a new media. A copy of a film gets hundreds of them.
  if (Comparison::isRunning || !isMedia(media) || GetMediaSampleCount_priv(media) == 0) return;
  FSSpec file;
  OwnedHandle address;
  const std::int32_t source = dataSourceOf((*media)->handler, dataRefIndex);
  const bool isFile = source <= INT16_MAX;
  if (!isFile) address = boundAddress(media, dataRefIndex);
  if (isFile ? GetOpenFileInfo(static_cast<std::int16_t>(source), &file, nullptr, nullptr) != noErr
             : !address)
    return;
  const Comparison comparison;
  const FormerData former = formerData(media, dataRefIndex, source);
  const Likeness likeness =
      isFile ? compareInPlace(former, file) : compareWithFilmIn(std::move(address), former);
  if (likeness != Likeness::unknown) *isOther = likeness == Likeness::other;
}
