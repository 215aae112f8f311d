// Movies to files and data references.
#include "editing/conversion.h"
#include "editing/conversion/exporters.h"
#include "editing/conversion/movie_export.h"
#include "editing/export_dialog.h"
#include "editing/progress.h"
#include "foundation/aliases.h"
#include "foundation/movies_error.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/ask_handler.h"
#include "movie/media_handlers.h"

namespace {

// As a mask, both bits count: a description with exportsMovies alone finds exporters without
// exporterNamesMediaType, and one with kinds finds those that have both. The two passes below
// therefore do not overlap.
constexpr std::uint32_t kinds = exportsMovies | exporterNamesMediaType;

// One export to one destination. begin() must have returned noErr before toDataRef() or toFile()
// is called, since it checks the movie and settles the exporter that they start from.
class Conversion {
 public:
  Conversion(Movie movie, Track onlyTrack, OSType fileType, OSType creator, std::uint32_t flags)
      : request_{movie, onlyTrack, nullptr, nullptr, 0, fileType, creator, flags, nullptr, {}} {}

  // What the caller gives, which may be only a proposal.
  OSErr begin(ComponentInstance exporter, bool hasOutput) {
    if (!isMovie(request_.movie)) return invalidMovie;
    if (request_.onlyTrack && !isTrack(request_.onlyTrack)) return invalidTrack;
    // The dialog is refused on a thread whose components mode is not 0, before anything is opened.
    if (asks() && QRGetComponentsThreadMode() != 0) return componentNotThreadSafeErr;
    if (!asks() && !hasOutput) return paramErr;
    GetMovieProgressProc_priv(request_.movie, &request_.progress, &request_.progressRefCon);
    request_.exporter = exporter;
    // Small values are choices, not components, so there is nothing to open. NULL passes too, and
    // leaves the exporter to the dialog or to a search.
    if (!isExporter(exporter)) return exporter > exportAsWholeMovie ? paramErr : OSErr{noErr};
    // A failure to open is not reported. The exporter becomes NULL, as if none had been given.
    if (openGiven(exporter, &opened_, &request_.exporter) != noErr) request_.exporter = nullptr;
    if (opened_) beginExporter(opened_);
    if (request_.exporter) tellExporter(request_.exporter, request_.movie, request_.onlyTrack);
    // Kept so that take() can tell an instance the dialog opened from the one that was proposed to
    // it.
    given_ = request_.exporter;
    return noErr;
  }
  bool asks() const { return request_.flags & conversionShowsDialog; }

  OSErr toDataRef(Handle output, OSType type) {
    SaveReply reply;
    OwnedHandle chosen;
    OSErr error = noErr;
    if (asks()) {
      ComponentDescription wanted = description(exportsMovies);
      error = take(DoExportFileDialogDataRef(request_.movie, request_.onlyTrack, &wanted, output, type,
                                             &request_.exporter, offersMovieFiles(), chosen.out(), &type,
                                             &reply));
      // `chosen` owns the new handle until this method returns, which is after run() has used it.
      output = chosen;
      replaceIfWanted(reply);
    } else if (!request_.exporter) {
      error = findExporter();
    }
    if (error == noErr) error = run(output, type);
    if (error == noErr) reply.complete();
    return error;
  }

  OSErr toFile(FSSpec* output, std::int16_t script, std::int16_t* id) {
    request_.isForFiles = true;
    request_.script = script;
    request_.id = id;
    SaveReply reply;
    FSSpec chosen{};
    // NULL gets this far only with a dialog, which then fills in `chosen`; begin() refuses it
    // otherwise.
    if (!output) output = &chosen;
    if (asks()) {
      ComponentDescription wanted = description(exportsMovies);
      const OSErr error = take(DoExportFileDialog_priv(request_.movie, request_.onlyTrack, &wanted, output,
                                                       &request_.exporter, offersMovieFiles(), &reply));
      if (error != noErr) return error;
      replaceIfWanted(reply);
    }
    // Made after the dialog, which may have changed what `output` names.
    OwnedHandle alias;
    OSErr error = KMNewAlias_priv(output, alias.out(), false);
    // A settled exporter gets one try. Without one, tryExporters() may go through several.
    if (error == noErr) error = request_.exporter ? run(alias, 'alis') : tryExporters(alias);
    if (error == noErr) reply.complete();
    return error;
  }

 private:
  ComponentDescription description(std::uint32_t flags) const {
    // The manufacturer field holds the media type an exporter is for. Exporters that name their
    // type themselves are looked up with 0 there, which matches any, and ExporterSearch asks them
    // instead.
    const OSType mediaType = flags & exporterNamesMediaType ? 0 : mediaTypeOf(request_.onlyTrack);
    return {'spit', request_.fileType, mediaType, flags, kinds};
  }
  bool offersMovieFiles() const {
    const bool isForMovies = request_.fileType == 0 || request_.fileType == 'MooV';
    return !(request_.flags & conversionOffersOnlyExporters) && isForMovies;
  }

  void replaceIfWanted(const SaveReply& reply) {
    // Set in request_, so it has to happen before run() copies that.
    if (reply.isReplacing()) request_.flags |= conversionReplacesFile;
  }

  // An instance that the dialog has opened is closed here.
  OSErr take(OSErr error) {
    // A choice such as a movie file is no instance, and the proposed one already has its owner, be
    // it opened_ or the caller. Taking either would close something wrongly.
    if (error == noErr && isExporter(request_.exporter) && request_.exporter != given_)
      opened_.reset(request_.exporter);
    return error;
  }

  OSErr findExporter() {
    OSErr error = noErr, reason = handlerNotOpened;
    // A braced list in a for needs elements of one type, hence the + 0u.
    for (const std::uint32_t flags : {exportsMovies + 0u, kinds}) {
      const ComponentDescription wanted = description(flags);
      opened_.reset(FindMovieExporterFromComponentDescription(request_.movie, request_.onlyTrack,
                                                              mediaTypeOf(request_.onlyTrack), &wanted,
                                                              flags == kinds, &error));
      request_.exporter = opened_;
      if (opened_) return noErr;
      if (error == componentNotThreadSafeErr) return error;
      // This reason outlasts others: noTrackAtIndex in the first pass and paramErr in the second
      // give noTrackAtIndex, while paramErr in both gives handlerNotOpened.
      if (error == noTrackAtIndex) reason = error;
    }
    return reason;
  }

  // For files the next exporter goes on when one fails.
  OSErr tryExporters(Handle target) {
    MoviesErrorScope steps;
    for (const std::uint32_t flags : {exportsMovies + 0u, kinds}) {
      const bool mustMatch = flags == kinds;
      ExporterSearch search(request_.movie, request_.onlyTrack, description(flags),
                            mustMatch ? mediaTypeOf(request_.onlyTrack) : 0);
      OSErr failure = noErr;
      while (search.next(&opened_)) {
        request_.exporter = opened_;
        failure = run(target, 'alis');
        if (failure == noErr) steps.forget();
        // A stop through the progress procedure is final, and without a valid movie the next
        // exporter would have nothing to export.
        if (failure == noErr || failure == stoppedByProgress || !isMovie(request_.movie)) return failure;
      }
      // If no export was run in this pass, the search says why candidates were passed over. The
      // second pass comes only when the first met no failure of either kind.
      if (failure == noErr) failure = search.error();
      if (failure != noErr) return failure;
    }
    return noHandlerFound;
  }

  OSErr run(Handle target, OSType type) {
    // A copy, because completeTypes() fills in what is open for this exporter alone. With file
    // type 0, an exporter of subtype 'AIFF' gets 'AIFF'; if it fails, request_ still holds 0 and
    // the next one gets its own subtype.
    MovieExport one = request_;
    one.target = target;
    one.targetType = type;
    completeTypes(one.exporter, &one.fileType, &one.creator);
    return runMovieExport(&one);
  }

  MovieExport request_;
  ComponentInstance given_ = nullptr;
  OwnedInstance opened_;
};

}  // namespace

OSErr ConvertMovieToDataRef_priv(Movie movie, Track onlyTrack, Handle output, OSType outputType,
                                 OSType fileType, OSType creator, std::uint32_t flags,
                                 ComponentInstance exporter) {
  Conversion conversion(movie, onlyTrack, fileType, creator, flags);
  const OSErr error = conversion.begin(exporter, output);
  return recorded(error == noErr ? conversion.toDataRef(output, outputType) : error);
}

void ConvertMovieToFile_priv(Movie movie, Track onlyTrack, FSSpec* output, OSType fileType, OSType creator,
                             std::int16_t script, std::int16_t* id, std::uint32_t flags,
                             ComponentInstance exporter) {
  // Nothing is returned here, so the outcome goes through recorded().
  Conversion conversion(movie, onlyTrack, fileType, creator, flags);
  const OSErr error = conversion.begin(exporter, output);
  recorded(error == noErr ? conversion.toFile(output, script, id) : error);
}
