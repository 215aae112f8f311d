// Movies in fragments: what follows the part of the movie that its atom describes. Each fragment is an atom
// 'moof', which lists samples of some tracks; the data is there when the atom is.
#include <algorithm>
#include <map>
#include <memory>
#include <new>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "importer.h"

namespace {

using Number = Big<std::uint32_t>;
using Bytes = std::span<const char>;

constexpr OSErr notAFragment = invalidDataRef;
constexpr std::int64_t largestPlace = std::int64_t{1} << 61;  // what is beyond no file reaches

struct AtomHead {
  Number size, type;
};

// Numbers one after the other. Behind the end there are only zeros, and it is no longer valid.
class Fields {
 public:
  explicit Fields(Bytes bytes) : bytes_(bytes) {}
  template <typename T = std::uint32_t>
  T next() {
    Big<T> value{};
    isValid_ = isValid_ && bytes_.size() >= sizeof value;
    if (!isValid_) return 0;
    std::copy_n(bytes_.data(), sizeof value, reinterpret_cast<char*>(&value));
    bytes_ = bytes_.subspan(sizeof value);
    return value;
  }
  bool isValid() const { return isValid_; }

 private:
  Bytes bytes_;
  bool isValid_ = true;
};

// Calls see(type, contents) for each atom, until it answers false. The last atom may be there in part. False
// when an atom is none.
template <typename See>
bool forEachAtom(Bytes bytes, See see) {
  while (bytes.size() >= sizeof(AtomHead)) {
    Fields head(bytes);
    const std::size_t size = head.next();
    if (size < sizeof(AtomHead)) return false;
    const std::size_t there = std::min(size, bytes.size());
    if (!see(OSType{head.next()}, bytes.subspan(sizeof(AtomHead), there - sizeof(AtomHead)))) return false;
    bytes = bytes.subspan(there);
  }
  return true;
}

struct Defaults {
  std::uint32_t description, duration, size, flags;
};

enum HeaderFlags : std::uint32_t {
  hasBase = 0x1,
  hasDescription = 0x2,
  hasDuration = 0x8,
  hasSize = 0x10,
  hasFlags = 0x20,
  isNothing = 0x10000,
  beginsAtFragment = 0x20000,
};
enum RunFlags : std::uint32_t {
  runHasOffset = 0x1,
  runHasFirstFlags = 0x4,
  runHasDurations = 0x100,
  runHasSizes = 0x200,
  runHasFlags = 0x400,
  runHasDisplayOffsets = 0x800,
};

// Samples that are alike and lie together.
struct Run {
  std::int64_t place;
  std::uint32_t size, duration, flags;  // of each
  std::int32_t displayOffset;
  std::int64_t count;

  // Whether the data can lie in a file, and the samples in a media.
  bool isPossible() const {
    return place >= 0 && place <= largestPlace && count <= largestPlace / std::max(size, 1u) &&
           count <= INT32_MAX / std::max<std::int64_t>(duration, 1);
  }
  std::int64_t end() const { return place + count * size; }
  bool goesOnWith(const Run& next) const {
    return end() == next.place && size == next.size && duration == next.duration && flags == next.flags &&
           displayOffset == next.displayOffset;
  }
};

struct TrackPart {
  Track track = nullptr;
  std::uint32_t description = 0;
  TimeValue64 pause = 0;  // instead of samples, in the time scale of the movie
  std::vector<Run> runs;
};

class FragmentReader {
 public:
  FragmentReader(Movie movie, const std::map<std::uint32_t, Defaults>& defaults, std::int64_t start)
      : movie_(movie), defaults_(defaults), start_(start), dataEnd_(start) {}

  bool read(Bytes fragment) {
    return forEachAtom(fragment,
                       [&](OSType type, Bytes contents) { return type != 'traf' || readTrack(contents); });
  }
  std::vector<TrackPart> parts;
  std::int64_t end = 0;  // of all data

 private:
  bool readTrack(Bytes atoms) {
    TrackPart part;
    Defaults defaults{};
    std::int64_t base = dataEnd_;
    const bool isRead = forEachAtom(atoms, [&](OSType type, Bytes contents) {
      Fields fields(contents);
      if (type == 'tfhd') return readHeader(fields, &part, &defaults, &base);
      return type != 'trun' || readRun(fields, defaults, base, &part.runs);
    });
    if (part.track) parts.push_back(std::move(part));
    return isRead;
  }

  bool readHeader(Fields& fields, TrackPart* part, Defaults* defaults, std::int64_t* base) {
    const std::uint32_t flags = fields.next(), trackID = fields.next();
    part->track = GetMovieTrack(movie_, static_cast<std::int32_t>(trackID));
    if (const auto found = defaults_.find(trackID); found != defaults_.end()) *defaults = found->second;
    if (flags & beginsAtFragment) *base = start_;
    if (flags & hasBase) *base = fields.next<std::int64_t>();
    if (flags & hasDescription) defaults->description = fields.next();
    if (flags & hasDuration) defaults->duration = fields.next();
    if (flags & hasSize) defaults->size = fields.next();
    if (flags & hasFlags) defaults->flags = fields.next();
    dataEnd_ = *base;
    part->description = defaults->description;
    if (flags & isNothing) part->pause = defaults->duration;
    return fields.isValid() && *base >= 0 && *base <= largestPlace;
  }

  bool readRun(Fields& fields, const Defaults& defaults, std::int64_t base, std::vector<Run>* runs) {
    constexpr int flagsShift = 16;  // they are the upper half of a number
    constexpr std::uint32_t eachHas = runHasDurations | runHasSizes | runHasFlags | runHasDisplayOffsets;
    const std::uint32_t flags = fields.next();
    std::uint32_t left = fields.next();
    if (flags & runHasOffset) dataEnd_ = base + fields.next<std::int32_t>();
    std::optional<std::uint32_t> firstFlags;
    if (flags & runHasFirstFlags) firstFlags = fields.next();
    while (left > 0 && fields.isValid()) {
      Run run{dataEnd_, defaults.size, defaults.duration, defaults.flags, 0, 1};
      if (flags & runHasDurations) run.duration = fields.next();
      if (flags & runHasSizes) run.size = fields.next();
      if (flags & runHasFlags) run.flags = fields.next();
      if (flags & runHasDisplayOffsets) run.displayOffset = fields.next<std::int32_t>();
      if (firstFlags) {
        run.flags = *firstFlags;
        firstFlags.reset();
      } else if (!(flags & eachHas)) {
        run.count = left;
      }
      run.flags = run.flags >> flagsShift & (sampleIsNotSync | sampleIsPartialSync);
      left -= static_cast<std::uint32_t>(run.count);
      if (!run.isPossible()) return false;
      dataEnd_ = run.end();
      end = std::max(end, dataEnd_);
      if (!runs->empty() && runs->back().goesOnWith(run)) {
        runs->back().count += run.count;
      } else {
        runs->push_back(run);
      }
    }
    return fields.isValid();
  }

  const Movie movie_;
  const std::map<std::uint32_t, Defaults>& defaults_;
  const std::int64_t start_;
  std::int64_t dataEnd_;  // of the samples before, where the next ones lie if nothing else is said
};

struct TableRelease {
  void operator()(KMSampleTable table) const { KMSampleTableRelease(table); }
};
using OwnedTable = std::unique_ptr<std::remove_pointer_t<KMSampleTable>, TableRelease>;

OSErr addRuns(KMSampleTable table, const std::vector<Run>& runs) {
  for (Run run : runs) {
    if (run.duration == 0) continue;  // is never shown
    while (run.count > 0) {
      const std::int64_t count = std::min<std::int64_t>(run.count, UINT32_MAX / std::max(run.size, 1u));
      const OSErr error = KMSampleTableAddSampleReferences(table, run.place, run.size, run.duration,
                                                           run.displayOffset, count, run.flags, 0, nullptr);
      if (error != noErr) return error;
      run.place += count * run.size;
      run.count -= count;
    }
  }
  return noErr;
}

class FragmentImporter {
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
    readExtends({*atom, static_cast<std::size_t>(GetHandleSize(atom))});
    return noErr;
  }

  // Adds the fragments that have come.
  OSErr goOn() {
    if (!input_) return paramErr;  // it has not begun
    // Whoever asks whether the user has changed the movie does not mean this.
    const bool wasChanged = HasMovieChanged(movie_);
    const TimeValue end = GetMovieDuration(movie_), time = GetMovieTime(movie_, nullptr);
    const bool waits = GetMovieRate(movie_) > 0 && IsMovieDone(movie_);
    const std::int64_t before = next_;
    const OSErr error = readFragments();
    looksInVain_ = next_ == before ? looksInVain_ + 1 : 0;
    if (!wasChanged) ClearMovieChanged(movie_);
    // A movie that has played all there was goes on there, however long the next fragment took.
    if (waits && GetMovieDuration(movie_) > end) SetMovieTimeValue(movie_, time);
    return error;
  }
  // A unit can be missing for good, since times are rounded; a sample that short would come soon.
  bool isComplete() const {
    constexpr int looksForAUnit = 10;
    const TimeValue64 missing = duration_ - GetMovieDuration(movie_);
    return missing <= 0 || (missing == 1 && looksInVain_ >= looksForAUnit);
  }
  // Looks again later.
  void wait() const {
    constexpr TimeValue perSecond = 2;
    if (idleManager) KMIdleManagerSetNextIdleTimeDelta(idleManager, 1, perSecond);
  }
  bool isArriving() const { return input_ && input_->available() < input_->size(); }

  KMIdleManager idleManager = nullptr;
  std::uint32_t movieFlags = 0;  // with which the movie is opened

 private:
  void readExtends(Bytes atoms) {
    forEachAtom(atoms, [&](OSType type, Bytes contents) {
      Fields fields(contents);
      fields.next();
      if (type == 'moov' || type == 'mvex') readExtends(contents);
      if (type == 'mehd') duration_ = fields.next();
      if (type == 'trex') {
        Defaults& track = defaults_[fields.next()];
        for (std::uint32_t* field : {&track.description, &track.duration, &track.size, &track.flags}) {
          *field = fields.next();
        }
      }
      return true;
    });
  }

  // What lies behind the last fragment may still become one: the writer keeps room for it.
  OSErr readFragments() {
    if (const OSErr error = input_->measure()) return error;
    std::int64_t place = next_;
    AtomHead head;
    while (place <= input_->available() - std::int64_t{sizeof head} && input_->read(place, &head)) {
      std::int64_t size = head.size;
      if (size == 1) {
        Big<std::int64_t> longSize;
        if (!input_->read(place + std::int64_t{sizeof head}, &longSize)) break;
        size = longSize;
      }
      if (size < std::int64_t{sizeof head} || size > input_->size() - place) break;
      if (head.type == 'moof') {
        if (place + size > input_->available()) break;
        bool isThere = true;
        const OSErr error = readFragment(place, size, &isThere);
        if (error != noErr || !isThere) return error;
        next_ = place + size;
      }
      place += size;
    }
    return noErr;
  }

  OSErr readFragment(std::int64_t place, std::int64_t size, bool* isThere) {
    std::vector<char> bytes(static_cast<std::size_t>(size));
    if (!input_->read(place, bytes.data(), size)) return eofErr;
    FragmentReader fragment(movie_, defaults_, place);
    if (!fragment.read(Bytes(bytes).subspan(sizeof(AtomHead)))) return notAFragment;
    *isThere = fragment.end <= input_->size();
    if (!*isThere) return noErr;
    for (const TrackPart& part : fragment.parts) {
      if (const OSErr error = add(part)) return error;
    }
    return noErr;
  }

  OSErr add(const TrackPart& part) {
    pauses_[part.track] += part.pause;
    const Media media = GetTrackMedia(part.track);
    if (!media || part.runs.empty()) return noErr;
    KMSampleTable made = nullptr;
    OSErr error = KMSampleTableCreateMutable(nullptr, GetMediaTimeScale(media), nullptr, &made);
    const OwnedTable table(made);
    if (error == noErr) error = addRuns(made, part.runs);
    if (error != noErr) return error;
    const std::uint32_t entries = KMSampleTableGetNumberOfEntries(made);
    const TimeValue64 start = GetMediaDisplayEndTime(media);
    if (entries == 0) return noErr;
    if (KMSampleTableGetTotalDecodeDuration(made, nullptr) > INT32_MAX - start) return notAFragment;

    const OwnedHandle description(NewHandle(0));
    if (!Handle{description}) return memFullErr;
    const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
    error = GetMediaSampleDescription(media, static_cast<std::int32_t>(part.description), of);
    if (error == noErr) error = AddSampleTableEntriesToMedia(media, of, made, 1, entries, nullptr);
    const TimeValue64 added = GetMediaDisplayEndTime(media) - start;
    if (error != noErr || added <= 0) return error;
    const TimeValue64 pause = std::exchange(pauses_[part.track], 0);
    const TimeValue64 trackStart = pause > 0 ? GetTrackDuration(part.track) + pause : -1;
    if (trackStart > INT32_MAX) return notAFragment;
    return InsertMediaIntoTrack(part.track, static_cast<TimeValue>(trackStart), static_cast<TimeValue>(start),
                                static_cast<TimeValue>(added), 0x10000);
  }

  Movie movie_ = nullptr;
  OwnedHandle dataRef_;
  std::unique_ptr<Input> input_;
  std::map<std::uint32_t, Defaults> defaults_;  // by track ID
  TimeValue64 duration_ = 0;                    // of the movie with all fragments
  std::int64_t next_ = 0;                       // behind the last fragment
  int looksInVain_ = 0;                         // since it came
  std::map<Track, TimeValue64> pauses_;         // before what comes next, a track plays nothing so long
};

constexpr std::uint32_t mayGoOn = 0x10;
constexpr std::uint32_t goesOn = 0x20, hasFinished = 0x40;

OSErr open(Word, ComponentInstance instance) {
  auto* const importer = new (std::nothrow) FragmentImporter;
  SetComponentInstanceStorage(instance, importer);
  return importer ? noErr : memFullErr;
}
OSErr close(FragmentImporter* importer, ComponentInstance) {
  delete importer;
  return noErr;
}

OSErr import(FragmentImporter* importer, Handle dataRef, OSType type, Movie movie, Word, Word, Word,
             TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  if (!dataRef || !movie || !did) return paramErr;
  *did = 0;
  const TimeValue before = GetMovieDuration(movie);
  if (const OSErr error = importer->begin(dataRef, type, movie)) return error;
  // A fragment that cannot be read is told of while the movie plays, which has all before it.
  importer->goOn();
  if (added) *added = GetMovieDuration(movie) - before;
  if (flags & mayGoOn && !importer->isComplete()) *did = goesOn;
  return noErr;
}

bool hasFragments(Movie movie) {
  Handle atom = nullptr;
  return KMGetMovieProperty(movie, 'moov', 'mvex', sizeof atom, &atom, nullptr) == noErr && atom;
}

OSErr importMP4(FragmentImporter* importer, Handle dataRef, OSType type, Movie movie, Word track, Word used,
                Word start, TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  if (!dataRef || !movie || !did) return paramErr;
  *did = 0;
  const TimeValue before = GetMovieDuration(movie);
  OSErr error = readMP4(dataRef, type, movie, importer->movieFlags);
  if (error == noErr && hasFragments(movie)) {
    error = import(importer, dataRef, type, movie, track, used, start, nullptr, flags, did);
  }
  if (error == noErr && added) *added = GetMovieDuration(movie) - before;
  return error;
}
OSErr setMovieFlags(FragmentImporter* importer, std::uint32_t flags) {
  importer->movieFlags = flags;
  return noErr;
}

OSErr idle(FragmentImporter* importer, Word, std::uint32_t* did) {
  const OSErr error = importer->goOn();
  const bool isOver = error != noErr || importer->isComplete();
  if (!isOver) importer->wait();
  if (did) *did = isOver ? hasFinished : 0;
  return error;
}

OSErr setIdleManager(FragmentImporter* importer, KMIdleManager manager) {
  importer->idleManager = manager;
  return noErr;
}

// When all is read that there is, nobody knows whether more will come: the writer may have died.
OSErr getLoadState(FragmentImporter* importer, std::int32_t* state) {
  if (!state) return paramErr;
  *state = importer->isArriving() ? loadStatePlayable : loadStateComplete;
  return noErr;
}

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {MovieImportDataRefSelector, receiveCall<import>},
    {MovieImportIdleSelector, receiveCall<idle>},
    {MovieImportSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MovieImportGetLoadStateSelector, receiveCall<getLoadState>},
};

constexpr ComponentOperation mp4Operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {MovieImportDataRefSelector, receiveCall<importMP4>},
    {MovieImportValidateDataRefSelector, receiveCall<validateDataRef<validateMP4>>},
    {MovieImportSetNewMovieFlagsSelector, receiveCall<setMovieFlags>},
    {MovieImportIdleSelector, receiveCall<idle>},
    {MovieImportSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MovieImportGetLoadStateSelector, receiveCall<getLoadState>},
};

// What an atom 'ftyp' may say. Files of other programs name one of these too, beside brands of their own.
using namespace std::string_view_literals;
constexpr ComponentResource brands[] = {
    {'ftyp', 1, "isomiso2iso3iso4iso5iso6iso7iso8iso9mp41mp42avc1dash3gp43gp53gp6"sv}};

}  // namespace

ComponentRegistration mp4Importer(OSType subtype, std::uint32_t flags) {
  return {{'eat ', subtype, 'vlmr',
           flags | importsDataRefs | validatesDataRefs | importsInPlace | importsWhileIdled |
               importsAlwaysIdled | componentIsThreadSafe},
          1,
          "MP4",
          mp4Operations,
          brands};
}

ComponentRegistration fragmentImporter() {
  return {{'idlr', 'moof', 'vlmr',
           importsDataRefs | importsWhileIdled | importsAlwaysIdled | componentIsThreadSafe},
          1,
          "Movie Fragments",
          operations,
          {}};
}
