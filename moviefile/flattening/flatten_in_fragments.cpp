/*
 * Writes a movie as an initial part, a movie atom with its data, and then fragments that each
 * carry their own atom and data. An atom stores where its data lies, yet comes before it, so both
 * kinds of part are gone through twice: once to learn the size of the atom, once to write. flatten
 * prepares the source and the target file, and Flattening::run leads through dividing, the initial
 * part and the fragments. If the movie cannot be divided, the initial part holds all of it.
 */
#include <algorithm>

#include "editing/editing.h"
#include "editing/parameter_sets.h"
#include "editing/sample_formats.h"
#include "foundation/movies_error.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "movie/activation.h"
#include "movie/ask_handler.h"
#include "movie/in_use.h"
#include "movie/load_state.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "moviefile/files/replacing_file.h"
#include "moviefile/flattening/flatten_settings.h"
#include "moviefile/flattening/flattening.h"
#include "moviefile/flattening/fragment_atoms.h"
#include "moviefile/flattening/fragment_file.h"
#include "moviefile/flattening/fragment_log.h"
#include "moviefile/flattening/fragment_track.h"
#include "moviefile/flattening/movie_copy.h"
#include "moviefile/flattening/own_movie.h"
#include "moviefile/flattening/source_tracks.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"

namespace {

class Flattening {
 public:
  Flattening(Movie movie, Handle dataRef, OSType dataRefType, const FlattenSettings& settings)
      : movie_(movie),
        duration_((*movie)->duration),
        dataRef_(dataRef),
        dataRefType_(dataRefType),
        settings_(settings),
        file_(dataRef, dataRefType) {}

  OSErr run() {
    // Takes the tracks whether they are active or not.
    if (const OSErr error = sources_.find(movie_, false)) return error;
    for (const SourceTrack& source : sources_.all()) {
      const std::uint32_t flags = settings_.writesFragments ? settings_.trackFlags(source.parts[0]) : 0;
      // Keeps the order of the sources. copyInitialPart relies on it when it pairs tracks_[i] with
      // copy.tracks()[i].
      tracks_.emplace_back(source.track, flags, log_);
    }
    if (tracks_.empty()) return noErr;
    divide();
    OSErr error = writeInitialPart();
    // With an initial part of 6000, fragments of 3000 and a duration of 10,000, this writes 6000
    // to 9000 and 9000 to 10,000. Skipping stops before the duration, so a started round has
    // something left to cover.
    for (TimeValue64 start = settings_.initial; error == noErr && hasFragments_ && start < duration_;
         start += settings_.fragment) {
      start += skipEmptyFragments(start);
      error = writeFragment(start, std::min<TimeValue64>(start + settings_.fragment, duration_));
    }
    const OSErr closed = file_.close();
    return error == noErr ? closed : error;
  }

 private:
  // A movie that is short, or goes on in a way that fragments cannot tell, has none.
  void divide() {
    if (!settings_.writesFragments) return;
    const TimeValue slice = settings_.interleaves ? settings_.slice : 0;
    // A movie that is exactly as long as the initial part leaves nothing for a fragment. One track
    // that cannot be divided turns fragments off for all.
    hasFragments_ = duration_ > settings_.initial;
    for (FragmentTrack& track : tracks_) {
      if (!hasFragments_) break;
      const Media media = (*track.track())->media;
      // Frames of several encoders are written otherwise, and in fragments other programs notice no other format.
      hasFragments_ = (!media || (hasOneEncoder(media) && sampleFormatsOf(media).size() <= 1)) &&
                      track.divide(settings_.initial);
    }
    if (hasFragments_) {
      log_.write(
          "----- Generating fragments, initial dur=%ld, subseq dur=%ld, interleave dur=%ld, timescale %ld",
          settings_.initial, settings_.fragment, slice, (*movie_)->timeScale);
    } else {
      log_.write(
          "----- Fragments enabled, but movie duration %ld < initial dur =%ld, subseq dur=%ld, interleave "
          "dur=%ld, timescale %ld",
          duration_, settings_.initial, settings_.fragment, slice, (*movie_)->timeScale);
      log_.write("----- Turning off fragments for this movie");
    }
  }

  // --- The movie atom and what it describes

  // With a place nothing is written, see MovieCopy.
  OSErr copyInitialPart(OwnMovie* made, std::int64_t* place) {
    if (!made->make()) return memFullErr;
    OSErr error = SetMovieTimeScale_priv(*made, (*movie_)->timeScale);
    if (error == noErr) error = SetMovieDefaultDataRef_priv(*made, dataRef_, dataRefType_);
    MovieCopy copy(movie_, sources_, *made, place);
    if (error == noErr) error = copy.addTracks(dataRef_, dataRefType_);
    CopySettings settings;
    settings.interleaves = settings_.interleaves;
    settings.honoursPreroll = settings_.honoursPreroll;
    settings.copiesPreloadedFirst = settings_.copiesPreloadedFirst;
    // Loading ahead helps when samples are really read; while measuring they are not.
    settings.loadsAhead = !place && settings_.interleaves;
    settings.slice = settings_.slice;
    settings.end = duration_;
    if (hasFragments_) {
      // The tracks may end at different times. If two end at 6000 and 6200, the copying runs to
      // 6200, while each track stops at its own end.
      settings.end = 0;
      for (std::size_t i = 0; error == noErr && i < tracks_.size(); ++i) {
        TrackCopy& one = copy.tracks()[i];
        one.end = tracks_[i].initialEnd();
        settings.end = std::max(settings.end, one.end);
        // The fragments count as the source does.
        if (const Media source = (*one.source)->media) {
          error = SetMediaTimeScale_priv((*one.target)->media, (*source)->timeScale);
        }
        // The descriptions go in before the samples, in the measuring run as in the real one, so
        // that both movie atoms come out alike.
        if (error == noErr) error = tracks_[i].addDescriptions((*one.target)->media);
      }
    }
    if (error == noErr) error = copy.copyMedia(settings);
    // Tells the fragments where the copied part of their track stopped, so it has to follow
    // copyMedia.
    for (std::size_t i = 0; error == noErr && hasFragments_ && i < tracks_.size(); ++i) {
      error = tracks_[i].goOnAfter(copy.tracks()[i].target);
    }
    return error == noErr ? copy.copySettings() : error;
  }

  OSErr makeMovieAtom(Movie movie, OwnedHandle* atom, bool* isJournal) const {
    atom->reset(QRMemNewHandle(0));
    if (!*atom) return memFullErr;
    const OSErr error =
        PutMovieForDataRefIntoHandleWithJournal(movie, dataRef_, dataRefType_, *atom, isJournal);
    // The atom that announces fragments is added to the finished movie atom, so its bytes are part
    // of the measured size.
    return error == noErr && hasFragments_ ? addExtendsAtom(duration_, tracks_, *atom) : error;
  }

  // Where the data lies beyond 4 GB depends on what comes before it, so it may be looked at twice.
  OSErr measure(std::int64_t headerSize, std::int64_t* size) {
    std::int64_t start = 0;
    // The first round counts the data from 0, so end + start is where it would really stop. With
    // 32 bytes of other atoms and a movie atom of 5000, start becomes 5056. Only when the sum
    // reaches 4 GB does a second round count from there.
    for (bool isSecond = false;; isSecond = true) {
      OwnMovie measured;
      std::int64_t end = start;
      OSErr error = copyInitialPart(&measured, &end);
      if (error != noErr) return error;
      SetMovieActive_priv(measured, false);
      OwnedHandle atom;
      bool isJournal = false;
      error = pointToItself(measured);
      if (error == noErr) error = makeMovieAtom(measured, &atom, &isJournal);
      if (error != noErr) return error;
      *size = settings_.lengthOf(atom);
      constexpr int heads = 24;
      start = headerSize + *size + heads;
      if (isJournal || isSecond || (end + start) >> 32 == 0) return noErr;
    }
  }

  OSErr writeInitialPart() {
    OwnedHandle fileType, others;
    OSErr error = settings_.getAtoms('ftyp', fileType.out());
    if (error == noErr) error = settings_.getAtoms('uuid', others.out());
    std::int64_t headerSize = 0, size = 0, place = 0;
    for (Handle atoms : {Handle{fileType}, Handle{others}}) {
      if (atoms) headerSize += QRMemGetHandleSize(atoms);
    }
    if (error == noErr) error = measure(headerSize, &size);
    // Less than the head of an atom cannot be a movie atom. This is found out before the file is
    // created.
    if (error == noErr && size < 8) error = noAtom;
    if (error == noErr) error = file_.create(settings_.creator, settings_.fileType);
    for (Handle atoms : {Handle{fileType}, Handle{others}}) {
      if (error == noErr && atoms) error = file_.add(atoms);
    }
    // Keeps the measured room for the movie atom; endPart puts the atom there once the samples
    // have their places.
    if (error == noErr) error = file_.beginPart(size, &place);
    // The copying below reaches the file through the movie's own data reference, so ours is closed
    // meanwhile and opened again for the atom.
    if (error == noErr) error = file_.close();
    OwnMovie made;
    if (error == noErr) error = copyInitialPart(&made, nullptr);
    OwnedHandle atom;
    // Made a second time, now from the movie whose samples are in the file.
    if (error == noErr) error = makeMovieAtom(made, &atom, nullptr);
    if (error == noErr) error = file_.open();
    if (error != noErr) return error;
    // complete may put another handle in place of this one, so ownership is given up before the
    // call and taken back after it.
    Handle changed = atom.release();
    settings_.complete(&changed);
    atom.reset(changed);
    // No client is called any more.
    if (!std::all_of(tracks_.begin(), tracks_.end(), [](const auto& track) { return track.hasItsMedia(); }))
      return invalidMedia;
    return file_.endPart(atom, settings_.allowsFreeAtoms);
  }

  // --- Fragments

  // A picture may be shown for days. The fragments in which nothing begins are only counted.
  TimeValue64 skipEmptyFragments(TimeValue64 start) {
    // The limit of duration_ - 1 leaves a last fragment to write even if no track has anything
    // more to begin.
    TimeValue64 next = duration_ - 1;
    for (const FragmentTrack& track : tracks_) next = std::min(next, track.nextTime());
    // From 6000 with fragments of 3000 and the next sample at 13,000, two are skipped and writing
    // goes on at 12,000. They use up their numbers, so the written ones may have gaps between
    // them.
    const TimeValue64 count = std::max<TimeValue64>(next - start, 0) / settings_.fragment;
    number_ += static_cast<std::int32_t>(count);
    return count * settings_.fragment;
  }

  OSErr writeFragment(TimeValue64 start, TimeValue64 end) {
    log_.write("------- Processing fragment, start %ld, end %ld", start, end);
    // Taken before it is known whether there is anything to write, so an empty fragment uses up
    // its number too.
    const std::int32_t number = ++number_;
    std::int64_t place = 0;
    OSErr error = file_.getEnd(&place);
    for (FragmentTrack& track : tracks_) track.beginFragment();
    // Without a file this only gathers the runs, from which the size of the atom follows. The
    // place is provisional, as the atom will lie in front of the data.
    if (error == noErr) error = collect(start, end, nullptr, place);
    const bool isEmpty =
        std::all_of(tracks_.begin(), tracks_.end(), [](const auto& track) { return track.runs().empty(); });
    if (error != noErr || isEmpty) return error;
    OwnedHandle atom;
    error = makeFragmentAtom(number, tracks_, &atom);
    if (error == noErr) error = file_.beginPart(QRMemGetHandleSize(atom), &place);
    // Takes the tracks back to the start of the fragment, so that the second collect goes through
    // the same samples, now with the file and the final place.
    for (FragmentTrack& track : tracks_) track.beginAgain();
    if (error == noErr) error = collect(start, end, &file_, place);
    // The runs now hold the places that were really used, so the atom is built anew before it is
    // stored.
    if (error == noErr) error = makeFragmentAtom(number, tracks_, &atom);
    return error == noErr ? file_.endPart(atom, settings_.allowsFreeAtoms) : error;
  }

  // What plays together lies together.
  OSErr collect(TimeValue64 start, TimeValue64 end, FragmentFile* file, std::int64_t place) {
    // If neither case below applies, the slice is the whole fragment and the data of each track
    // lies in one piece.
    TimeValue64 slice = end - start;
    if (tracks_.size() == 1) {
      slice = std::min<TimeValue64>(slice, settings_.singleTrackSlice);
    } else if (settings_.interleaves) {
      slice = settings_.slice;
    }
    while (start < end) {
      // start is moved first and then serves as the end of the slice. From 6000 to 9000 with a
      // slice of 600 there are five rounds, the first up to 6600. The slice has to be above 0, or
      // the loop would not end.
      start = std::min(start + slice, end);
      for (FragmentTrack& track : tracks_) {
        // The tracks share one place, and each moves it on behind its own data.
        if (const OSErr error = track.collect(start, file, &place)) return error;
      }
    }
    return noErr;
  }

  const Movie movie_;
  const TimeValue duration_;  // whatever a client changes meanwhile
  const Handle dataRef_;
  const OSType dataRefType_;
  // Belongs to the caller and has to outlive this object.
  const FlattenSettings& settings_;
  const FragmentLog log_;
  FragmentFile file_;
  SourceTracks sources_;
  std::vector<FragmentTrack> tracks_;  // one for each of these
  bool hasFragments_ = false;
  // The last number given out; the first fragment gets 1 unless some were skipped before it.
  std::int32_t number_ = 0;
};

OSErr flatten(Movie movie, Handle dataRef, OSType dataRefType, KMFlattenCallBackUPP procedure, Word refCon) {
  if (!isValid(movie)) return invalidMovie;
  if (!dataRefType) return paramErr;
  const MovieInUse inUse(movie);
  if (const OSErr error = finishImport(movie)) return error;
  lookForMissingData(movie);
  const FlattenSettings settings(movie, procedure, refCon);
  // A movie without tracks succeeds without touching the target.
  if ((*movie)->trackCount == 0) return noErr;
  ReplacingFile beside;
  OSErr error = beside.begin(dataRef, dataRefType);
  if (error != noErr) {
    // A new file is written in its place, so that others can follow it. One that can only be emptied must not
    // be read.
    const bool isRead = error != fnfErr && keepsDataOf(movie, dataRef, dataRefType);
    return isRead ? OSErr{dupFNErr} : Flattening(movie, dataRef, dataRefType, settings).run();
  }
  error = Flattening(movie, beside.dataRef(), dataRefType, settings).run();
  // The target is replaced only after a complete run; an error leaves the unfinished file out of
  // its place.
  return error == noErr ? beside.takePlace(movie) : error;
}

}  // namespace

OSErr FlattenMovieDataWithProc_priv(Movie movie, Handle dataRef, OSType dataRefType,
                                    KMFlattenCallBackUPP procedure, Word refCon) {
  const OSErr error = flatten(movie, dataRef, dataRefType, procedure, refCon);
  // Has to come before recorded, which would otherwise lose its result to the clearing.
  ZeroOutMoviesError();  // what single steps left there
  return recorded(error);
}
