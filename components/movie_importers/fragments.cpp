// Movies in fragments: what follows the part of the movie that its atom describes. Each fragment is an atom
// 'moof', which lists samples of some tracks; the data is there when the atom is.
#include <algorithm>
#include <map>
#include <memory>
#include <utility>

#include "atoms.h"
#include "growing_track.h"
#include "host/clock.h"
#include "host/mirel/owned.h"
#include "importer.h"
#include "mp4.h"
#include "shared/storage.h"

namespace {

constexpr OSErr notAFragment = invalidDataRef;

class FragmentImporter : public ImporterState {
 public:
  OSErr begin(Handle dataRef, OSType type, Movie movie) {
    movie_ = movie;
    if (const OSErr error = PtrToHand(*dataRef, dataRef_.out(), GetHandleSize(dataRef))) return error;
    input_ = std::make_unique<Input>(dataRef_, type);
    if (const OSErr error = input_->open()) return error;
    Handle atom = nullptr;
    const OSErr error = KMGetMovieProperty(movie, 'moov', 'mvex', sizeof atom, &atom, nullptr);
    if (error != noErr || !atom) return error;
    const HandleLock lock(atom);
    defaults_ = readFragmentDefaults({*atom, static_cast<std::size_t>(GetHandleSize(atom))});
    if (const OSErr ended = endEdits()) return ended;
    known_ = GetMovieDuration(movie);
    // From now on others may paste into their media.
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      const Track track = GetMovieIndTrack(movie, i);
      const auto id = static_cast<std::uint32_t>(GetTrackID(track));
      const auto edit = openEdits.tracks.find(id);
      const auto open = edit == openEdits.tracks.end() ? std::nullopt : std::optional(edit->second);
      if (GetTrackMedia(track)) tracks_.try_emplace(id, track, open, id == openEdits.fillingTrack);
      hasBegun_ = hasBegun_ || GetMediaSampleCount(GetTrackMedia(track)) > 0;
    }
    return noErr;
  }

  // Adds the fragments that are there, and those that are on their way if the opening may wait for them.
  void start() {
    const bool waitsForAll = waits && !(movieFlags & (newMovieIdleImportOK | newMovieAsyncOK));
    OSErr error = goOn();
    while (error == noErr && waitsForAll && isArriving()) {
      input_->waitForMore();
      error = goOn();
    }
    if (selectionStart_ > GetMovieDuration(movie_)) return;
    const bool wasChanged = HasMovieChanged(movie_);
    SetMovieSelection(movie_, selectionStart_, selectionDuration_);
    if (!wasChanged) ClearMovieChanged(movie_);
  }

  // Adds the fragments that have come.
  OSErr goOn() {
    if (!input_) return paramErr;  // it has not begun
    // Whoever asks whether the user has changed the movie does not mean this.
    const bool wasChanged = HasMovieChanged(movie_);
    const TimeValue end = GetMovieDuration(movie_), time = GetMovieTime(movie_, nullptr);
    const bool waits = GetMovieRate(movie_) > 0 && IsMovieDone(movie_);
    hasAdded_ = false;
    OSErr error = readFragments();
    looksInVain_ = hasAdded_ ? 0 : looksInVain_ + 1;
    lookForWriter();
    // Who opens a film that is whole gets it so at once. In one that grows, the last sample waits.
    const bool isWhole = !isArriving() && !isWritten_ && (std::exchange(isOpening_, false) || isComplete());
    if (isWhole) {
      for (auto& [id, track] : tracks_) {
        if (error == noErr && track.isThere()) error = track.finish();
      }
    }
    if (error == noErr) error = keepLastPicture(isWhole);
    if (!wasChanged) ClearMovieChanged(movie_);
    // A movie that has played all there was goes on there, however long the next fragment took.
    if (waits && GetMovieDuration(movie_) > end) SetMovieTimeValue(movie_, time);
    return error;
  }

  // Few files say how long they will be. A unit can be missing for good, since times are rounded; a sample
  // that short would come soon.
  bool isComplete() const {
    constexpr int looksForMore = 10;
    const bool isOver = looksInVain_ >= looksForMore && !isArriving() && !isWritten_;
    if (defaults_.movieDuration == 0 || rest_ || isArriving()) return isOver;
    const TimeValue64 whole = defaults_.movieDuration;
    TimeValue64 longest = known_, shortest = whole;
    for (const auto& [id, track] : tracks_) {
      longest = std::max(longest, track.duration());
      shortest = std::min(shortest, track.duration());
    }
    // One track can be there before the others, as a text that lasts until the end from early on.
    return shortest == whole || (whole - longest <= 1 && isOver);
  }
  // Looks again later.
  void wait() const {
    constexpr TimeValue perSecond = 2;
    if (idleManager) KMIdleManagerSetNextIdleTimeDelta(idleManager, 1, perSecond);
  }
  bool isArriving() const { return input_ && input_->available() < input_->size(); }
  // Until all has come; endless where nobody knows.
  TimeRecord timeLeft() const {
    constexpr TimeRecord endless{INT32_MAX, 1, nullptr};
    if (isWritten_) return endless;
    if (!isArriving()) return {0, 1, nullptr};
    const TimeScale speed = input_->speed();
    const bool isKnown = input_->size() != openSize && speed > 0;
    return isKnown ? TimeRecord{input_->size() - input_->available(), speed, nullptr} : endless;
  }
  // The rest will never come. What was there before plays.
  bool hasFailed() const { return hasFailed_; }
  // There is nothing but the beginning of a fragment.
  bool isCutOff() const { return !hasBegun_ && hasMore_; }

  KMIdleManager idleManager = nullptr;
  std::uint32_t movieFlags = 0;  // with which the movie is opened
  OpenEdits openEdits;           // of tracks that have no samples yet

 private:
  // The film gets shorter until its fragments have come, but what is marked in them stays so.
  OSErr endEdits() {
    const bool wasChanged = HasMovieChanged(movie_);
    const TimeValue poster = GetMoviePosterTime(movie_);
    TimeValue previewStart = 0, previewDuration = 0;
    GetMoviePreviewTime(movie_, &previewStart, &previewDuration);
    GetMovieSelection(movie_, &selectionStart_, &selectionDuration_);
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie_); ++i) {
      const Track track = GetMovieIndTrack(movie_, i);
      const OSErr ended = GetTrackMedia(track) ? endEditsWithMedia(track) : OSErr{noErr};
      if (ended != noErr) return ended;
    }
    SetMoviePosterTime(movie_, poster);
    SetMoviePreviewTime(movie_, previewStart, previewDuration);
    if (!wasChanged) ClearMovieChanged(movie_);
    return noErr;
  }

  // Sound that is there already is no reason to show nothing. A subtitle often is there long before the pictures
  // that it belongs to, and the film waits for those.
  OSErr keepLastPicture(bool isWhole) {
    TimeValue64 end = 0;
    for (const auto& [id, track] : tracks_) {
      if (track.isThere() && (isWhole || track.hasSound())) end = std::max(end, track.duration());
    }
    GrowingTrack* const pictures = trackWith(openEdits.fillingTrack);
    return pictures ? pictures->stayUntil(end) : OSErr{noErr};
  }

  // Recorders write a fragment every few seconds, and some seldom.
  void lookForWriter() {
    constexpr std::uint32_t interval = 300;  // ticks
    const std::uint32_t now = TickCount();
    isWritten_ = isWritten_ && !hasIndex_;
    if (hasIndex_ || (hasLookedForWriter_ && now - lookedForWriterAt_ < interval)) return;
    hasLookedForWriter_ = true;
    lookedForWriterAt_ = now;
    isWritten_ = input_->isWritten();
  }

  // What lies behind the last fragment may still become one: the writer keeps room for it.
  OSErr readFragments() {
    // What has come before its server broke off is there.
    const OSErr failure = input_->measure();
    hasFailed_ = failure != noErr;
    std::int64_t place = next_;
    hasIndex_ = false;
    AtomPlace atom;
    while (place <= input_->available() - std::int64_t{atomHeadSize} && findAtom(*input_, place, &atom)) {
      if (atom.type == 'moof') {
        if (atom.end() > input_->available()) break;
        bool isThere = true;
        const OSErr error = addFragment(atom, &isThere);
        const bool mayStillCome = hasFailed_ || error == eofErr || error == memFullErr;
        if (error != noErr && !mayStillCome) tellOfLoss();
        if (error != noErr) return hasFailed_ ? failure : error;
        if (!isThere) break;
        next_ = atom.end();
      }
      place = atom.end();
      hasIndex_ = atom.type == 'mfra';
    }
    hasMore_ = place < input_->available();
    return failure;
  }

  OSErr readFragmentAt(const AtomPlace& atom) {
    std::string contents;
    if (!readContents(*input_, atom, &contents)) return eofErr;
    Fragment fragment;
    if (!readFragment(contents, atom.start, defaults_, &fragment)) return notAFragment;
    for (TrackFragment& part : fragment.tracks) {
      const auto edit = openEdits.tracks.find(part.trackID);
      const GrowingTrack* const track = trackWith(part.trackID);
      if (track && edit != openEdits.tracks.end() && edit->second.fileScale > 0)
        changeTimeScale(&part, edit->second.fileScale, track->mediaScale());
    }
    rest_ = std::move(fragment);
    return noErr;
  }

  // A recording that broke off ends in the middle of a fragment, which can be many seconds long. What is there
  // of it plays, and the rest of it when that comes.
  OSErr addFragment(const AtomPlace& atom, bool* isThere) {
    if (!rest_) {
      if (const OSErr error = readFragmentAt(atom)) return error;
    }
    const std::int64_t end = input_->knownEnd();
    *isThere = rest_->dataEnd <= end;
    for (TrackFragment& part : rest_->tracks) {
      TrackFragment left = part;
      const TrackFragment added = takeSamplesBefore(end, &left);
      if (added.runs.empty() && added.pause == 0) continue;
      if (!std::exchange(hasBegun_, true)) findOrigin(*rest_);
      GrowingTrack* const track = trackWith(part.trackID);
      // Who removed a track from the movie may have left it in the fragments.
      const bool wasRemoved = !defaults_.tracks.contains(part.trackID);
      if (!tracks_.contains(part.trackID) && !wasRemoved) tellOfLoss();
      const OSErr error = track ? track->add(added) : OSErr{noErr};
      if (error != noErr) return error;
      part = std::move(left);
      hasAdded_ = true;
    }
    if (*isThere) rest_.reset();
    return noErr;
  }

  // There are samples that only the file knows, and it would not any more when the movie is saved there.
  void tellOfLoss() {
    for (const auto& [id, track] : tracks_) {
      if (track.isThere()) track.lacksSamples();
    }
  }

  // Whoever joins a broadcast gets its times, which began long ago. The movie begins where its fragments do.
  void findOrigin(const Fragment& first) {
    double origin = INT32_MAX;
    for (const TrackFragment& part : first.tracks) {
      const GrowingTrack* const track = trackWith(part.trackID);
      if (!track || (part.runs.empty() && part.pause == 0)) continue;
      origin = std::min(
          origin, static_cast<double>(part.time.value_or(0)) / static_cast<double>(track->mediaScale()));
    }
    if (origin == INT32_MAX) return;
    for (auto& [id, track] : tracks_) track.beginAt(origin);
  }

  // NULL for a track that is gone for good. One that was only taken out of the movie may come back.
  GrowingTrack* trackWith(std::uint32_t id) {
    const auto found = tracks_.find(id);
    return found != tracks_.end() && found->second.isThere() ? &found->second : nullptr;
  }

  Movie movie_ = nullptr;
  OwnedHandle dataRef_;
  std::unique_ptr<Input> input_;
  FragmentDefaults defaults_;
  std::map<std::uint32_t, GrowingTrack> tracks_;          // by ID
  TimeValue selectionStart_ = 0, selectionDuration_ = 0;  // of the whole film
  TimeValue known_ = 0;                                   // the duration of the movie when it was opened
  std::int64_t next_ = 0;                                 // behind the last fragment
  std::optional<Fragment> rest_;                          // of the next one, what has not been added yet
  int looksInVain_ = 0;                                   // since something came
  bool hasBegun_ = false, isOpening_ = true, hasFailed_ = false, hasAdded_ = false;
  bool hasMore_ = false;    // than whole fragments
  bool hasIndex_ = false;   // of all fragments, which is written last
  bool isWritten_ = false;  // by a program that may add more
  bool hasLookedForWriter_ = false;
  std::uint32_t lookedForWriterAt_ = 0;  // ticks
};

OSErr import(FragmentImporter* importer, Handle dataRef, OSType type, Movie movie, Word, Word, Word,
             TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  if (!dataRef || !movie || !did) return paramErr;
  *did = 0;
  const TimeValue before = GetMovieDuration(movie);
  if (const OSErr error = importer->begin(dataRef, type, movie)) return error;
  // A fragment that cannot be read is told of while the movie plays, which has all before it.
  importer->start();
  if (added) *added = GetMovieDuration(movie) - before;
  if (flags & importMayGoOn && !importer->isComplete()) *did = importGoesOn;
  return noErr;
}

bool hasFragments(Movie movie) {
  Handle atom = nullptr;
  return KMGetMovieProperty(movie, 'moov', 'mvex', sizeof atom, &atom, nullptr) == noErr && atom;
}

OSErr importMP4(FragmentImporter* importer, Handle dataRef, OSType type, Movie movie, Word track, Word used,
                Word start, TimeValue* added, std::uint32_t flags, std::uint32_t* did);

// Fragments name the tracks of their own film. So that becomes a movie first, as far as it is there, and is
// then added to the one that has tracks already.
OSErr addMP4(FragmentImporter* importer, Handle dataRef, OSType type, Movie movie) {
  const Movie film = NewMovie(0);
  if (!film) return GetMoviesError();
  std::uint32_t did = 0;
  const OwnedHandle stored(NewHandle(0));
  Owned<KMSecurityPolicy> rules;  // what that one may not use is not even asked for
  OSErr error = KMGetMovieProperty(movie, 'ctxt', 'cops', sizeof(KMSecurityPolicy), rules.out(), nullptr);
  KMSecurityPolicy policy = rules;
  if (error == noErr) error = KMSetMovieProperty(film, 'ctxt', 'cops', sizeof policy, &policy);
  if (error == noErr) error = importMP4(importer, dataRef, type, film, 0, 0, 0, nullptr, 0, &did);
  if (error == noErr) error = PutMovieForDataRefIntoHandle(film, dataRef, type, stored);
  if (error == noErr) error = addStoredMovie(stored, dataRef, type, movie, importer->movieFlags);
  DisposeMovie(film);
  return error;
}

// Such files name no part to play as a preview, unless the film was saved here before: it is their beginning.
void makePreview(Movie movie) {
  TimeValue saved = 0;
  GetMoviePreviewTime(movie, nullptr, &saved);
  if (saved > 0) return;
  constexpr TimeValue seconds = 5;
  const std::int64_t longest = std::int64_t{seconds} * GetMovieTimeScale(movie);
  SetMoviePreviewTime(movie, 0,
                      static_cast<TimeValue>(std::min<std::int64_t>(GetMovieDuration(movie), longest)));
}

OSErr importMP4(FragmentImporter* importer, Handle dataRef, OSType type, Movie movie, Word track, Word used,
                Word start, TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  if (!dataRef || !movie || !did) return paramErr;
  *did = 0;
  const TimeValue before = GetMovieDuration(movie);
  if (GetMovieTrackCount(movie) > 0) {
    const OSErr error = addMP4(importer, dataRef, type, movie);
    if (error == noErr && added) *added = GetMovieDuration(movie) - before;
    return error;
  }
  Input input(dataRef, type, importer->waits);
  OSErr error = readMP4(input, movie, importer->movieFlags, &importer->openEdits);
  if (input.isLate()) return dataStillArriving;
  if (error == noErr && hasFragments(movie)) {
    error = import(importer, dataRef, type, movie, track, used, start, nullptr, flags, did);
  }
  if (error == noErr) makePreview(movie);
  if (error == noErr && added) *added = GetMovieDuration(movie) - before;
  return error;
}
OSErr setMovieFlags(FragmentImporter* importer, std::uint32_t flags) {
  importer->movieFlags = flags;
  return noErr;
}

OSErr idle(FragmentImporter* importer, Word, std::uint32_t* did) {
  OSErr error = importer->goOn();
  const bool isOver = !importer->hasFailed() && (error != noErr || importer->isComplete());
  if (!isOver) importer->wait();
  if (isOver && error == noErr && importer->isCutOff())
    error = eofErr;  // or users would wonder at an empty film
  if (did) *did = isOver ? std::uint32_t{importHasFinished} : 0;
  return error;
}

OSErr setIdleManager(FragmentImporter* importer, KMIdleManager manager) {
  importer->idleManager = manager;
  return noErr;
}

// When all is read that there is, nobody knows whether more will come: the writer may have died.
OSErr getLoadState(FragmentImporter* importer, std::int32_t* state) {
  if (!state) return paramErr;
  *state = importer->hasFailed()    ? loadStateError
           : importer->isArriving() ? loadStatePlayable
                                    : loadStateComplete;
  return noErr;
}

OSErr estimateCompletionTime(FragmentImporter* importer, TimeRecord* left) {
  if (!left) return paramErr;
  *left = importer->timeLeft();
  return noErr;
}

constexpr DeclaredType mp4Types[] = {{'mime', "video/mp4"},   {'mime', "audio/mp4"},  {'mime', "video/x-m4v"},
                                     {'mime', "audio/x-m4a"}, {'mime', "video/3gpp"}, {'mime', "audio/3gpp"}};

template <ValidateFunction validate>
constexpr ComponentOperation movieOperations[] = {
    {openComponentSelector, receiveCall<makeStorage<FragmentImporter>>},
    {closeComponentSelector, receiveCall<deleteStorage<FragmentImporter>>},
    {MovieImportSetDontBlockSelector, receiveCall<setDontBlock>},
    {MovieImportDataRefSelector, receiveCall<importMP4>},
    {MovieImportValidateDataRefSelector, receiveCall<validateDataRef<validate>>},
    {MovieImportSetNewMovieFlagsSelector, receiveCall<setMovieFlags>},
    {MovieImportGetMIMETypeListSelector, receiveCall<getMIMETypes<mp4Types>>},
    {MovieImportIdleSelector, receiveCall<idle>},
    {MovieImportSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MovieImportGetLoadStateSelector, receiveCall<getLoadState>},
    {MovieImportEstimateCompletionTimeSelector, receiveCall<estimateCompletionTime>},
};

constexpr ComponentOperation fragmentCalls[] = {
    {openComponentSelector, receiveCall<makeStorage<FragmentImporter>>},
    {closeComponentSelector, receiveCall<deleteStorage<FragmentImporter>>},
    {MovieImportSetDontBlockSelector, receiveCall<setDontBlock>},
    {MovieImportSetNewMovieFlagsSelector, receiveCall<setMovieFlags>},
    {MovieImportDataRefSelector, receiveCall<import>},
    {MovieImportIdleSelector, receiveCall<idle>},
    {MovieImportSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MovieImportGetLoadStateSelector, receiveCall<getLoadState>},
    {MovieImportEstimateCompletionTimeSelector, receiveCall<estimateCompletionTime>},
};

}  // namespace

std::span<const ComponentOperation> mp4Operations() { return movieOperations<validateMP4>; }
std::span<const ComponentOperation> namedMP4Operations() { return movieOperations<validateNamedMP4>; }
std::span<const ComponentOperation> fragmentOperations() { return fragmentCalls; }
