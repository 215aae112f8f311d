/*
 * Judges whether a file is the one a media's data used to lie in, by comparing the places where
 * runs of samples end. formerData gathers these ends from the media and from others that shared
 * its name; compareWithFormer opens the candidate as a film and counts how many of them turn up
 * there. followClip goes further and moves media over to a file that was written anew.
 * FormerDataOfAll keeps the sample walks and the answers for its thread, and the free functions
 * that need one use the innermost living one or make one for the call.
 */
#include "moviefile/former_data.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <span>
#include <utility>

#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/handle_contents.h"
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
#include "moviefile/moved_clips.h"
#include "moviefile/open/movie_search.h"
#include "moviefile/opening.h"

namespace {

// Shows all runs of samples of a media, each with the number of its file.
template <typename See>
void forEachRun(Media media, See see) {
  // Bounds the walk: 10,000 turns of at most 256 runs show no more than 2,560,000 runs.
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
      see(+samples.dataRefIndex, run);
    }
    // A turn that gets no further in time would repeat itself, and a time beyond TimeValue could
    // not be passed to the next call, so both end the walk.
    if (next <= time || next > std::numeric_limits<TimeValue>::max()) return;
  }
}

std::uint64_t endOf(const SampleRefRecord& run) {
  return static_cast<std::uint64_t>(run.dataOffset) + run.dataSize;
}

// Some kinds of sound have samples that differ by a byte.
bool isAboutTheSame(std::uint32_t smallest, std::uint32_t largest) {
  // With 417 and 418 bytes the difference of 1 is within 418 / 16 = 26, so they pass; 100 and 4000
  // do not.
  return largest - smallest <= largest / 16;
}

// What a media has in each of its files.
std::map<std::int16_t, FormerData> dataOf(Media media) {
  constexpr std::size_t enough = 4096;
  struct Sizes {
    std::uint32_t smallest = std::numeric_limits<std::uint32_t>::max(), largest = 0;
  };
  std::map<std::int16_t, FormerData> files;
  std::map<std::int16_t, Sizes> sizes;
  forEachRun(media, [&](std::int16_t index, const SampleRefRecord& run) {
    FormerData& file = files[index];
    // The end takes in every run shown, also those past the limit on how many ends are kept.
    file.end = std::max(file.end, endOf(run));
    if (run.numberOfSamples == 0) return;
    if (file.ends.size() >= enough) return;
    file.ends.push_back(endOf(run));
    const std::uint32_t size = run.dataSize / run.numberOfSamples;
    sizes[index].smallest = std::min(sizes[index].smallest, size);
    sizes[index].largest = std::max(sizes[index].largest, size);
  });
  for (auto& [index, file] : files) {
    // Without ends compareWithFormer answers unknown. Where no run had samples, largest - smallest
    // wraps round to 1, which is more than 0 / 16, but then ends is empty anyway.
    if (isAboutTheSame(sizes[index].smallest, sizes[index].largest)) file.ends.clear();
    std::ranges::sort(file.ends);
  }
  return files;
}

// The innermost one living on this thread, or null. Each puts back the one before it when it goes,
// so they have to go in the reverse order of their making.
thread_local FormerDataOfAll* ofAll = nullptr;

// Shows which media of a film have their data in its own file. False when it is no film.
template <typename See>
bool openFilm(const FSSpec& file, See see) {
  // Keeps the opening from looking for other files or asking the user about them.
  constexpr std::uint32_t quietly = newMovieDontResolveDataRefs | newMovieDontAskUnresolvedDataRefs |
                                    newMovieDontAutoAlternates | newMovieWithoutUser | newMovieIdleImportOK |
                                    newMovieDontBlock;
  OwnedHandle alias;
  Movie movie = nullptr;
  if (NewAliasMinimal(&file, alias.out()) != noErr ||
      NewMovieFromDataRef_priv(&movie, quietly, nullptr, alias, 'alis') != noErr)
    return false;
  std::vector<DataUser> tracks;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    bool isOwn = false;
    if (MediaCompareDataRefBlob((*media)->handler, index, alias, 'alis', &isOwn) == noErr && isOwn)
      tracks.push_back({media, index});
  });
  // The tracks belong to the movie that is disposed of next, so see must not keep them. It is
  // called even when there are none.
  see(tracks);
  DisposeMovie_priv(movie);
  return true;
}

}  // namespace

// Names are noted once, here, so a media whose data reference changes later is still found under
// its former name. Without a movie there are no names, and usersOfName gives the media alone.
FormerDataOfAll::FormerDataOfAll(Movie movie) : outer_(ofAll) {
  if (movie) {
    forEachDataRef(movie, [&](Media media, std::int16_t index) {
      OwnedHandle name;
      if (MediaGetDataRefBlob((*media)->handler, index, name.out(), nullptr, nullptr) == noErr)
        names_.push_back({std::string(bytesIn(name)), {media, index}});
    });
  }
  ofAll = this;
}
FormerDataOfAll::~FormerDataOfAll() { ofAll = outer_; }

// The first question about a media walks through its samples, and later ones use what was kept. An
// index without samples gets an entry with end 0. The reference holds until followClip drops that
// media.
const FormerData& FormerDataOfAll::find(Media media, std::int16_t dataRefIndex) {
  const auto [place, isNew] = media_.try_emplace(media);
  if (isNew) place->second = dataOf(media);
  return place->second[dataRefIndex];
}

static Movie movieOf(Media media) { return (*media)->track ? (*(*media)->track)->movie : nullptr; }

// A film may have lost a track since, and plain sound tells nothing.
std::vector<DataUser> FormerDataOfAll::usersOfName(Media media, std::int16_t dataRefIndex) const {
  // The media asked about comes first, which formerData relies on.
  std::vector<DataUser> users{{media, dataRefIndex}};
  const auto own = std::ranges::find_if(names_, [&](const NamedData& each) {
    return each.user.media == media && each.user.dataRefIndex == dataRefIndex;
  });
  if (own == names_.end()) return users;
  for (const auto& [name, user] : names_) {
    if (user.media != media && name == own->name) users.push_back(user);
  }
  return users;
}
std::vector<DataUser> usersOfName(Media media, std::int16_t dataRefIndex) {
  return ofAll ? ofAll->usersOfName(media, dataRefIndex)
               : FormerDataOfAll(movieOf(media)).usersOfName(media, dataRefIndex);
}

FormerData formerData(const std::vector<DataUser>& users, const FSSpec& file) {
  // find needs a living cache but no names, so one without a movie is enough for this call.
  if (!ofAll) {
    const FormerDataOfAll once(nullptr);
    return formerData(users, file);
  }
  MoviesErrorScope steps;
  FormerData data;
  OwnedHandle alias;
  const bool isThere = NewAliasMinimal(&file, alias.out()) == noErr;
  for (const DataUser& each : users) {
    // The first user always counts; another is left out only when the answer for it is a clear
    // other. If no alias can be made, all of them count.
    const bool isOther = &each != users.data() && isThere &&
                         likenessOfFile((*each.media)->handler, each.dataRefIndex, alias) == Likeness::other;
    if (isOther) continue;
    const FormerData& own = ofAll->find(each.media, each.dataRefIndex);
    data.end = std::max(data.end, own.end);
    data.ends.insert(data.ends.end(), own.ends.begin(), own.ends.end());
  }
  std::ranges::sort(data.ends);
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
  MoviesErrorScope steps;
  std::vector<bool> isFound(former.ends.size());
  const auto see = [&](const SampleRefRecord& run) {
    const auto place = std::ranges::lower_bound(former.ends, endOf(run));
    if (place != former.ends.end() && *place == endOf(run))
      isFound[static_cast<std::size_t>(place - former.ends.begin())] = true;
  };
  // Without ends to look for, the file is not even opened and the answer is unknown.
  const bool isFilm = !isFound.empty() && openFilm(file, [&](const std::vector<DataUser>& tracks) {
    for (const DataUser& track : tracks) {
      forEachRun(track.media, [&](std::int16_t index, const SampleRefRecord& run) {
        if (index == track.dataRefIndex) see(run);
      });
    }
  });
  steps.forget();
  if (!isFilm) return Likeness::unknown;
  // Importers may take several packets for one sample, and other films have some ends in common by chance.
  const auto found = static_cast<std::size_t>(std::ranges::count(isFound, true));
  // Of 100 ends, 50 found mean same and 1 means other; 2 to 49 stay unknown, since 2 * 64 = 128 is
  // already over 100.
  return found * 2 >= isFound.size()    ? Likeness::same
         : found * 64 <= isFound.size() ? Likeness::other
                                        : Likeness::unknown;
}

bool FormerDataOfAll::followClip(Media media, std::int16_t dataRefIndex, const FSSpec& file) {
  const std::string name(reinterpret_cast<const char*>(file.name), file.name[0] + std::size_t{1});
  auto& isFollowed = followed_[std::to_string(file.volume) + ' ' + std::to_string(file.folder) + name];
  const auto known = isFollowed.find({media, dataRefIndex});
  if (known != isFollowed.end()) return known->second;
  OwnedHandle alias;
  // Here no answer is kept, so the next call tries again.
  if (NewAliasMinimal(&file, alias.out()) != noErr) return false;
  MoviesErrorScope steps;
  const std::vector<DataUser> users = usersOfName(media, dataRefIndex);
  // All users of the name are first noted as not followed, so that one search answers for them
  // all. try_emplace leaves earlier answers as they are.
  for (const DataUser& each : users) isFollowed.try_emplace({each.media, each.dataRefIndex}, false);
  openFilm(file, [&](const std::vector<DataUser>& tracks) {
    for (const DataUser& each : followIntoFilm(alias, tracks, users)) {
      isFollowed[{each.media, each.dataRefIndex}] = true;
      // Its samples now lie elsewhere, so what find has kept about it no longer holds.
      media_.erase(each.media);
    }
  });
  steps.forget();
  return isFollowed[{media, dataRefIndex}];
}

bool followClip(Media media, std::int16_t dataRefIndex, const FSSpec& file) {
  return ofAll ? ofAll->followClip(media, dataRefIndex, file)
               : FormerDataOfAll(movieOf(media)).followClip(media, dataRefIndex, file);
}
