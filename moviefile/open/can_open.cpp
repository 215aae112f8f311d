/*
 * Answers whether a file, a data reference or a mere type or extension can be opened as an image,
 * as a movie, or better as an image. Both calls at the end make one Question and ask it once. It
 * settles type and extension first, then judges the image, then the movie, and last compares the
 * two. Installed components are looked up by type and extension before anything is opened to see
 * its contents.
 */
#include "moviefile/open/can_open.h"

#include "foundation/data_handlers.h"
#include "foundation/data_references.h"
#include "host/aliases.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/errors.h"
#include "kinemo/graphics_importers.h"
#include "movie/media_samples.h"
#include "movie/movie.h"
#include "movie/track.h"
#include "moviefile/open/contents.h"
#include "moviefile/open/importer_choice.h"
#include "moviefile/open/importers.h"

namespace {

// Good for one answer, as the steps leave their findings in the members: judgeMovie relies on
// imageIsMovie_ from judgeImage, and compare on importer_ from judgeMovie.
class Question {
 public:
  Question(const FSSpec* file, Handle dataRef, OSType dataRefType, OSType fileType, OSType extension,
           std::uint32_t flags)
      : file_(file),
        dataRef_(dataRef),
        dataRefType_(dataRefType),
        fileType_(fileType),
        extension_(extension),
        flags_(flags) {}

  OSErr answer(bool* asImage, bool* asMovie, bool* betterAsImage) {
    // Any of the three may be NULL when it is not asked for. The others start as false, and so
    // remain when a later step fails.
    for (bool* one : {asImage, asMovie, betterAsImage}) {
      if (one) *one = false;
    }
    const bool hasDataRef = dataRef_ && dataRefType_ != 0;
    // A file excludes a data reference and its type. Without a file there must be a full data
    // reference, or at least a file type or an extension.
    if (file_ ? dataRef_ || dataRefType_ != 0 : !hasDataRef && fileType_ == 0 && extension_ == 0) {
      return paramErr;
    }
    OSErr error = findType();
    if (error != noErr) return error;

    // The caller is content with either answer, so a found image spares the search for a movie;
    // asMovie then stays false.
    const bool imageIsEnough = asImage && asMovie && !betterAsImage && flags_ & canOpenStopsAtImage;
    imagesAreMovies_ = asMovie && flags_ & canOpenImageAsMovie && !imageIsEnough && hasImporter('grip', 0, 0);
    // Images are judged even if nobody asked for them, when an image would also count as a movie.
    if (asImage || imagesAreMovies_) {
      error = judgeImage();
      if (error != noErr) return error;
    }
    if (asImage) *asImage = isImage_;
    if (!asMovie || (imageIsEnough && isImage_)) return noErr;
    error = judgeMovie(asMovie);
    if (error == noErr && asImage && betterAsImage && isImage_ && *asMovie) error = compare(betterAsImage);
    return error;
  }

 private:
  bool has(std::uint32_t flag) const { return flags_ & flag; }

  OSErr openHandler() {
    // Without a data reference this succeeds and leaves handler_ empty, so callers must look at it
    // before they use it.
    if (handler_ || !dataRef_) return noErr;
    return OpenADataHandler_priv(dataRef_, dataRefType_, nullptr, 0, nullptr, dataRefCanRead, handler_.out());
  }

  OSErr findType() {
    // A type or extension from the caller is kept; only a missing one is looked up.
    if (fileType_ == 0 && file_) {
      FilewellInfo info;
      if (const OSErr error = FSpGetFInfo(file_, &info)) return error;
      fileType_ = info.type;
    } else if (fileType_ == 0) {
      if (const OSErr error = openHandler()) return error;
      if (handler_) DataHGetHaldenOSFileType(handler_, &fileType_);
    }
    if (extension_ != 0) return noErr;
    if (file_) return KMGetFileNameExtension(file_->name, 'TEXT', &extension_);
    if (!dataRef_ ||
        KMGetDataReferenceTargetNameExtension(dataRef_, dataRefType_, 'TEXT', &extension_) == noErr) {
      return noErr;
    }
    if (const OSErr error = openHandler()) return error;
    // No extension is an ordinary answer, so the error is dropped and 0 stands for none.
    if (KMGetDataHandlerTargetNameExtension(handler_, 'TEXT', &extension_) != noErr) extension_ = 0;
    return noErr;
  }

  // Files as data references, for whoever takes nothing else.
  OSErr makeAlias() {
    // alias_ owns the handle and dataRef_ only borrows it. Later steps then treat a file like any
    // data reference, and a second call does nothing.
    if (!file_ || alias_) return noErr;
    const OSErr error = NewAliasMinimal(file_, alias_.out());
    dataRef_ = alias_;
    dataRefType_ = 'alis';
    return error;
  }

  static bool isRead(OSType type, OSType subtype, std::uint32_t flags, std::uint32_t mask) {
    // Subtype 0 would match every component, so it is refused. A flag that is in the mask but not
    // in flags must be off, which leaves out components marked as missing software.
    const ComponentDescription wanted{type, subtype, 0, flags, mask | componentIsMissingSoftware};
    return subtype != 0 && FindNextComponent(nullptr, &wanted);
  }
  static bool imageIsRead(OSType subtype, std::uint32_t flags, bool aggressively) {
    // With aggressively, the mask leaves that flag out and importers of both kinds match; without
    // it, only those that do not have the flag.
    return isRead('grip', subtype, flags, subtypeIsExtension | (aggressively ? 0u : importsAggressively));
  }
  // True when nothing is left to find out.
  bool judgeImageBy(OSType subtype, std::uint32_t flags) {
    // An importer that only imports aggressively makes this an image but not yet a movie. The
    // answer is then false, and judgeImage tries the extension as well.
    if (!imageIsRead(subtype, flags, true)) return false;
    isImage_ = true;
    imageIsMovie_ =
        imagesAreMovies_ && (has(canOpenByAggressiveImporters) || imageIsRead(subtype, flags, false));
    return !imagesAreMovies_ || imageIsMovie_;
  }
  OSErr judgeImage() {
    if (judgeImageBy(fileType_, 0) || judgeImageBy(extension_, subtypeIsExtension)) return noErr;
    if (has(canOpenWithoutReading) || (!file_ && !dataRef_)) return noErr;
    if (const OSErr error = makeAlias()) return error;
    OwnedInstance importer;
    // Type and extension have been tried above, so only the contents are left to decide. Finding
    // no importer means no image, and is not an error.
    if (GetGraphicsImporterForDataRefWithFlags(dataRef_, dataRefType_, importer.out(),
                                               withoutFileType | withoutExtension) != noErr) {
      return noErr;
    }
    isImage_ = true;
    const ComponentInstance instance = importer;
    imageIsMovie_ = imagesAreMovies_ &&
                    (has(canOpenByAggressiveImporters) || !(importerFlags(instance) & importsAggressively));
    return noErr;
  }

  bool movieIsRead(OSType subtype, std::uint32_t flags) const {
    std::uint32_t wanted = flags, mask = subtypeIsExtension;
    // Flags in wanted are put into the mask too, so they must be on. With no options and a file
    // type, importsInPlace must be on, while subtypeIsExtension and importsAggressively must be
    // off.
    if (!has(canOpenMayMakeFiles)) wanted |= importsInPlace;
    if (!has(canOpenByAggressiveImporters)) mask |= importsAggressively;
    return file_ && isRead('eat ', subtype, wanted, mask | wanted);
  }
  OSErr judgeMovie(bool* asMovie) {
    *asMovie = imageIsMovie_ || fileType_ == 'MooV' || movieIsRead(fileType_, 0) || extension_ == 'MOV ' ||
               extension_ == 'KM  ' || extension_ == 'MQV ' || movieIsRead(extension_, subtypeIsExtension);
    // A data reference goes on even when reading is not allowed, since movieIsRead finds importers
    // for files alone. The choice below then runs without choiceTriesAllImages, and
    // opensByContents is not called.
    if (*asMovie || (!file_ && !dataRef_) || (file_ && has(canOpenWithoutReading))) return noErr;
    std::uint32_t how = has(canOpenWithoutReading) ? 0u : choiceTriesAllImages;
    // For files, movieIsRead has already tried type and extension. For data references it has not,
    // so there the choice may still use them.
    if (file_) how |= choiceWithoutFileType | choiceWithoutExtension;
    if (!imagesAreMovies_) how |= choiceWithoutImages;
    if (has(canOpenMayMakeFiles)) how |= choiceMayMakeFiles;
    if (!has(canOpenByAggressiveImporters)) how |= choiceIsAutomatic;
    if (const OSErr error = makeAlias()) return error;
    *asMovie = GetMovieImporterForDataRef_priv(dataRefType_, dataRef_, how, &importer_) == noErr ||
               (!has(canOpenWithoutReading) && opensByContents(dataRef_, dataRefType_));
    return noErr;
  }

  // A movie of one picture is better shown as an image.
  OSErr compare(bool* betterAsImage) {
    if (const OSErr error = makeAlias()) return error;
    // importer_ is still empty when type, extension or an image importer settled that it is a
    // movie. If none is found now, betterAsImage stays false without an error.
    if (!importer_ && GetMovieImporterForDataRef_priv(dataRefType_, dataRef_, 0, &importer_) != noErr) {
      return noErr;
    }
    Movie movie = NewMovie_priv(0);
    if (!movie) return memFullErr;
    Track used = nullptr;
    TimeValue duration = 0;
    std::uint32_t did = 0;
    // Only a trial import tells how many samples there are. It goes into a movie of its own, which
    // is thrown away whether or not this succeeds; the samples are counted before that, while the
    // track still exists.
    if (MovieImportDataRef(importer_, dataRef_, dataRefType_, movie, nullptr, &used, 0, &duration, 0, &did) ==
        noErr) {
      *betterAsImage = used && GetMediaSampleCount_priv(GetTrackMedia_priv(used)) == 1;
    }
    DisposeMovie_priv(movie);
    return noErr;
  }

  const FSSpec* const file_;
  Handle dataRef_;
  OSType dataRefType_, fileType_, extension_;
  const std::uint32_t flags_;
  OwnedHandle alias_;
  OwnedInstance handler_;
  Component importer_ = nullptr;
  bool imagesAreMovies_ = false, isImage_ = false, imageIsMovie_ = false;
};

}  // namespace

// Type and extension may be 0, and are then looked up from the file. The file may be NULL if one
// of them is given, and then they alone decide.
OSErr CanKinemoOpenFile_priv(const FSSpec* file, OSType fileType, OSType extension, bool* asImage,
                             bool* asMovie, bool* betterAsImage, std::uint32_t flags) {
  return Question(file, nullptr, 0, fileType, extension, flags).answer(asImage, asMovie, betterAsImage);
}
OSErr CanKinemoOpenDataRef_priv(Handle dataRef, OSType dataRefType, bool* asImage, bool* asMovie,
                                bool* betterAsImage, std::uint32_t flags) {
  return Question(nullptr, dataRef, dataRefType, 0, 0, flags).answer(asImage, asMovie, betterAsImage);
}
