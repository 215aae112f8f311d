/*
 * Copies a movie with all its samples into one file, and can store the movie there too, in the
 * data fork or as a resource. The entry points pack their arguments into a Request; flatten picks
 * between writing directly and writing a second file that then takes the place of the first.
 * flattenInto first measures with dry passes when the movie is to lie before its data, then
 * repeats the real pass until the movie fits its room. Each Pass fills a new movie through
 * MovieCopy, and a real one writes through a FlatFile.
 */
#include "moviefile/flattening/flattening.h"

#include <algorithm>
#include <optional>

#include "editing/editing.h"
#include "foundation/aliases.h"
#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/errors.h"
#include "kinemo/movie_files.h"
#include "kinemo/movies.h"
#include "movie/activation.h"
#include "movie/ask_handler.h"
#include "movie/in_use.h"
#include "movie/load_state.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "moviefile/atoms/compressed_movie.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/movie_in_storage.h"
#include "moviefile/files/replacing_file.h"
#include "moviefile/flattening/flat_file.h"
#include "moviefile/flattening/movie_copy.h"
#include "moviefile/flattening/own_movie.h"
#include "moviefile/flattening/source_tracks.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"
#include "moviefile/open/other_formats.h"

namespace {

struct Request {
  Movie movie;
  std::uint32_t flags;
  Handle dataRef;
  OSType dataRefType, creator;
  std::uint32_t creationFlags;
  // Looks at the flattening flags alone. The creation flags are a separate set with its own bits.
  bool has(std::uint32_t flag) const { return flags & flag; }
};

// One pass over the whole movie. A dry one only finds out how much there is.
class Pass {
 public:
  // offset_ starts behind the room for the movie, or behind the head of the media data when there
  // is none. A dry pass moves it on; in a real one it keeps this value. The request and the tracks
  // are held by reference and must outlive the pass.
  Pass(const Request& request, const SourceTracks& tracks, bool isDry, std::int64_t reserve)
      : request_(request),
        tracks_(tracks),
        source_(request.movie),
        isDry_(isDry),
        reserve_(reserve),
        offset_(reserve > 0 ? reserve : std::int64_t{sizeof(MediaDataStart)}) {}

  // movieNeedsMore when the compressed movie did not fit.
  OSErr run(OwnMovie* made) {
    OwnedHandle fileType;
    if (const OSErr error = getFileType(&fileType)) return error;
    std::optional<FlatFile> file;
    OSErr error = noErr;
    if (!isDry_) {
      file.emplace(request_.dataRef, request_.dataRefType);
      // The file has to be there before the copying, because the samples go into it.
      error = file->create(request_.creator, request_.creationFlags, fileType, reserve_);
    }
    if (error == noErr) error = copy(made);
    if (error == noErr && file) {
      error = file->finish(*made, request_.has(flattenAddMovieToDataFork),
                           request_.has(flattenCompressMovieResource), &needed_);
    }
    if (error != noErr && file) {
      DisposeMovie_priv(made->keep());  // its media may still have something to write
      // Comes after the movie is gone, so that anything its media still wrote is cut off as well.
      // When more room is needed, `ftyp` goes too, since the next pass writes it again.
      file->cutBack(error == FlatFile::movieNeedsMore);
    }
    return error;
  }
  // Where the media data ends, and how large the movie is.
  std::int64_t offset() const { return offset_; }
  std::int64_t needed() const { return needed_; }

 private:
  // Every flat file says what it is.
  OSErr getFileType(OwnedHandle* fileType) {
    bool isEnabled = false;
    dropError("the movie is there", KMIsMovieFileTypeInfoEnabled_priv(source_, &isEnabled));
    if (!isEnabled) {
      OwnedHandle own;
      const OSErr error = KMCreateFileTypeAtomWithKMBrandCurrentVersion_priv(own.out(), nullptr);
      if (error != noErr) return error;
      // The default type is set on the source movie itself and stays there after the flattening.
      if (KMSetMovieFileTypePublicHandle_priv(source_, own) == noErr)
        dropError("the movie is there", KMEnableMovieFileTypeInfo_priv(source_, true));
    }
    return KMGetMovieFileTypePublicHandle_priv(source_, fileType->out());
  }

  OSErr copy(OwnMovie* made) {
    const MoviesErrorScope steps;
    if (!made->make()) return steps.error();
    Movie target = made->movie();
    OSErr error = SetMovieTimeScale_priv(target, (*source_)->timeScale);
    if (error == noErr) error = SetMovieDefaultDataRef_priv(target, request_.dataRef, request_.dataRefType);
    // With a place to count on, MovieCopy writes nothing and moves offset_ along instead. Both
    // kinds of pass take the same steps, so that the measured movie resembles the real one.
    MovieCopy copy(source_, tracks_, target, isDry_ ? &offset_ : nullptr);
    if (error == noErr) error = copy.addTracks(request_.dataRef, request_.dataRefType);
    if (error == noErr) error = copy.copyMedia(settings());
    return error == noErr ? copy.copySettings() : error;
  }

  CopySettings settings() const {
    // The top 8 bits of the flags are a multiplier for the slice, and 0 counts as 1. At a time
    // scale of 600 a slice is 300 units, and with a multiplier of 4 it is 1200. A value stored in
    // the movie goes before both.
    const std::int32_t multiplier = static_cast<std::int32_t>(request_.flags >> 24);
    const std::int64_t usual = std::int64_t{(*source_)->timeScale} / 2 * std::max(multiplier, 1);
    const std::int64_t chosen = (*source_)->info.fltiValue;
    // Damaged films claim to last for months: more slices would keep the program busy for minutes.
    const std::int64_t least = (*source_)->duration >> 18;
    CopySettings settings;
    settings.interleaves = !request_.has(flattenDontInterleaveFlatten);
    settings.copiesPreloadedFirst = settings.interleaves;
    settings.honoursPreroll = !(*source_)->info.flprFlag;
    settings.loadsAhead = !isDry_ && !request_.has(flattenDontLoadTracks);
    // More than duration / 2^18 for each slice keeps their number below 262,144: a duration of
    // 1,572,864,000 gives at least 6001. The added 1 also keeps the slice above 0 for an empty
    // movie or a time scale of 1.
    settings.slice =
        static_cast<TimeValue>(std::clamp<std::int64_t>(chosen ? chosen : usual, least + 1, INT32_MAX));
    settings.end = (*source_)->duration;
    return settings;
  }

  const Request& request_;
  const SourceTracks& tracks_;
  const Movie source_;
  const bool isDry_;
  const std::int64_t reserve_;
  std::int64_t offset_, needed_ = 0;
};

// How large the movie will be that plays from the file. Where its data lies beyond 4 GB depends on that size,
// so it may be looked at twice.
OSErr measure(const Request& request, const SourceTracks& tracks, std::int64_t* size) {
  *size = 0;
  OSErr error = noErr;
  // The first round counts from 0. If the data and the movie together reach 4 GB, as 4,294,900,000
  // and 100,000 do, the second starts behind the size just found, so that places beyond the limit
  // are stored at their full length. There is no third round.
  for (bool isSecond = false;; isSecond = true) {
    OwnMovie measured;
    Pass pass(request, tracks, true, *size);
    const OwnedHandle stored(QRMemNewHandle(0));
    error = stored ? pass.run(&measured) : OSErr{memFullErr};
    bool isJournal = false;
    if (error == noErr) {
      SetMovieActive_priv(measured, false);
      error = pointToItself(measured);
    }
    if (error == noErr) {
      error = PutMovieForDataRefIntoHandleWithJournal(measured, nullptr, 0, stored, &isJournal);
    }
    const bool isCompressed = request.has(flattenCompressMovieResource);
    if (error == noErr && isCompressed) error = compressMovieResource(stored);
    if (error != noErr) break;
    *size = QRMemGetHandleSize(stored);
    // The real places differ from the measured ones, so an eighth is added: 8000 becomes 9000. If
    // that is still too little, the real pass answers movieNeedsMore.
    if (isCompressed) *size += *size / 8;  // numbers compress as they come
    if (isJournal || isSecond || (pass.offset() + *size) >> 32 == 0) break;
  }
  return error;
}

OSErr flattenInto(const Request& request, bool isNewFile, Movie* flat) {
  SourceTracks tracks;
  if (const OSErr error = tracks.find(request.movie, request.has(flattenActiveTracksOnly))) return error;
  std::int64_t reserve = 0;
  // Room is kept in front only in a file that is new or made anew, or when the caller insists.
  // Otherwise the reserve stays 0 and the movie goes behind its data.
  const bool goesFirst = request.has(flattenForceMovieResourceBeforeMovieData) || isNewFile ||
                         request.creationFlags & createMovieFileDeleteCurFile;
  if (request.has(flattenAddMovieToDataFork) && goesFirst) {
    if (const OSErr error = measure(request, tracks, &reserve)) return error;
  }
  // Usually one round. A compressed movie that did not fit, or had no room because the reserve was
  // 0, brings another with a larger reserve; each round starts with a new movie and a file that
  // was cut back.
  for (;;) {
    OwnMovie made;
    Pass pass(request, tracks, false, reserve);
    const OSErr error = pass.run(&made);
    if (error == noErr) *flat = made.keep();
    if (error != FlatFile::movieNeedsMore) return error;
    constexpr int slack = 32;
    // Moving the data changes the places and with them the compressed size, hence a little more
    // than was asked for: 9100 needed gives 9132.
    reserve = pass.needed() + slack;
  }
}

OSErr flatten(const Request& request, bool isNewFile, Movie* flat) {
  if (!isValid(request.movie)) return invalidMovie;
  const MovieInUse inUse(request.movie);
  // The import has to be finished before the tracks are looked up, or the copy would miss what is
  // still to come.
  if (const OSErr error = finishImport(request.movie)) return error;
  lookForMissingData(request.movie);
  if (!(request.creationFlags & createMovieFileDeleteCurFile)) {
    const OSErr error =
        checkRoomForMovie(request.dataRef, request.dataRefType, request.has(flattenAddMovieToDataFork));
    return error == noErr ? flattenInto(request, isNewFile, flat) : error;
  }
  ReplacingFile file;
  OSErr error = file.begin(request.dataRef, request.dataRefType);
  if (error == permErr) return error;
  if (error != noErr) {
    // There is nothing to replace, or it can only be emptied.
    const bool isRead = error != fnfErr && keepsDataOf(request.movie, request.dataRef, request.dataRefType);
    return isRead ? OSErr{dupFNErr} : flattenInto(request, isNewFile, flat);
  }
  Request beside = request;
  beside.dataRef = file.dataRef();
  OwnMovie made;
  Movie movie = nullptr;
  error = flattenInto(beside, isNewFile, &movie);
  // Owned from here on, so that the returns below dispose of it.
  made.take(movie);
  if (error != noErr) return error;
  error = file.takePlace(request.movie);
  if (error != noErr) return error;
  // The new movie still points to the file beside. Its references may name the target only now
  // that the data lies there, and the caller gets the movie only if that worked.
  error = moveDataRefs(made, request.dataRef, request.dataRefType);
  if (error == noErr) *flat = made.keep();
  return error;
}

}  // namespace

Movie FlattenMovieData_priv(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator,
                            std::int16_t, std::uint32_t creationFlags) {
  Request request{movie, flags, nullptr, 'alis', creator, creationFlags};
  OwnedHandle alias;
  OSErr error = noErr;
  bool isNewFile = false;
  // With this flag the pointer leads to a DataReferenceRecord and must not be read as an FSSpec.
  // isNewFile then stays false, so the movie goes first only if the flags ask for it.
  if (flags & flattenFSSpecPtrIsDataRefRecordPtr) {
    const auto* target = reinterpret_cast<const DataReferenceRecord*>(file);
    request.dataRef = target->dataRef;
    request.dataRefType = target->type;
  } else {
    FilewellInfo info;
    isNewFile = FSpGetFInfo(file, &info) == fnfErr;
    // The request borrows this handle, so the alias has to live until flatten returns.
    error = KMNewAlias_priv(file, alias.out(), false);
    request.dataRef = alias;
  }
  Movie flat = nullptr;
  if (error == noErr) error = flatten(request, isNewFile, &flat);
  if (flat && creationFlags & newMovieActive) SetMovieActive_priv(flat, true);
  // The file already holds the movie as it is, so there is nothing left to save.
  if (flat && request.has(flattenAddMovieToDataFork)) ClearMovieChanged_priv(flat);
  recorded(error);
  return flat;
}

Movie FlattenMovieDataToDataRef_priv(Movie movie, std::uint32_t flags, Handle dataRef, OSType dataRefType,
                                     OSType creator, std::int16_t script, std::uint32_t creationFlags) {
  // Lives on the stack, which is enough because the call below is done with it when it returns.
  const DataReferenceRecord target{dataRefType, dataRef};
  return FlattenMovieData_priv(movie, flags | flattenFSSpecPtrIsDataRefRecordPtr,
                               reinterpret_cast<const FSSpec*>(&target), creator, script, creationFlags);
}

namespace {

// The movie goes into a resource, its data into the data fork. Without a place beside it, that is the file.
OSErr flattenIntoResource(Movie movie, std::uint32_t flags, const FSSpec* file, Handle beside, OSType creator,
                          std::int16_t script, std::uint32_t creationFlags, std::int16_t* id,
                          ConstStr255Param name) {
  OwnMovie flat;
  const MoviesErrorScope steps;
  flat.take(beside
                ? FlattenMovieDataToDataRef_priv(movie, flags, beside, 'alis', creator, script, creationFlags)
                : FlattenMovieData_priv(movie, flags, file, creator, script, creationFlags));
  if (!flat) return steps.error();
  FSSpec made;  // a name that is long or not in Roman letters has a short form only when the file is there
  if (beside) {
    if (const OSErr error = ResolveAlias(nullptr, beside, &made, nullptr)) return error;
    file = &made;
  }
  // Without an id the movie goes into a resource.
  const bool goesIntoDataFork = id && *id == movieInDataForkResID;
  if (goesIntoDataFork && flags & flattenAddMovieToDataFork) return noErr;  // it is there already
  if (!goesIntoDataFork) FSpCreateResFile(file, creator, 'MooV', script);
  std::int16_t reference = 0;
  OSErr error = OpenMovieFile_priv(file, &reference, openForReadingAndWriting);
  if (error != noErr) return error;
  // The same reference that the movie is saved with, so that its data is known to lie in the same file.
  OwnedHandle alias;
  error = PiltAliasFromOpenFile_priv(reference, alias.out());
  // Has to come before the movie is saved, because the references are stored with it.
  if (error == noErr) error = moveDataRefs(flat, alias, 'alis');
  if (error == noErr) error = AddMovieResource_priv(flat, reference, id, name);
  // Closes after an error as well, and the earlier error wins.
  const OSErr closed = CloseMovieFile_priv(reference);
  return error == noErr ? closed : error;
}

}  // namespace

void FlattenMovie_priv(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator,
                       std::int16_t script, std::uint32_t creationFlags, std::int16_t* id,
                       ConstStr255Param name) {
  if (!isValid(movie)) return void(recorded(invalidMovie));
  if (!file) return void(recorded(paramErr));
  const MovieInUse inUse(movie);
  const bool mayReplace = creationFlags & createMovieFileDeleteCurFile;
  OwnedHandle alias;
  ReplacingFile beside;
  const bool hasAlias = KMNewAlias_priv(file, alias.out(), false) == noErr;
  // A failure here is not reported: the file is then written directly, and flatten makes its own
  // attempt to replace it and decides which errors count.
  const bool replaces = mayReplace && hasAlias && beside.begin(alias, 'alis') == noErr;
  OSErr error = noErr;
  // Asked before anything is written. A file that may be replaced needs no room beside what it
  // holds.
  if (!mayReplace && hasAlias && id && *id == movieInDataForkResID)
    error = checkRoomForMovie(alias, 'alis', true);
  if (error == noErr) {
    error = flattenIntoResource(movie, flags, file, replaces ? beside.dataRef() : nullptr, creator, script,
                                creationFlags, id, name);
  }
  // The file beside is complete and closed by now. After an error this is skipped, and the target
  // does not get the unfinished file.
  if (error == noErr && replaces) error = beside.takePlace(movie);
  recorded(error);
}
