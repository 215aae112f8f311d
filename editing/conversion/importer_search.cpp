/*
 * Ranks the movie importers that fit some data and hands them out one by one, the highest score
 * first. When those run out, next() goes on to the graphics importers, then to importers for plain
 * text, and last to the first bytes of the data. What has been tried is kept between calls, so a
 * caller whose import failed hands the error to note() and calls next() again.
 */
#include "editing/conversion/importer_search.h"

#include <algorithm>

#include "kinemo/calls/movie_importer.h"
#include "kinemo/errors.h"
#include "kinemo/graphics_importers.h"
#include "moviefile/open/contents.h"
#include "moviefile/open/importers.h"

// The extension, when there is one, counts before the file type. The source is kept by reference
// and must outlive the search.
ImporterSearch::ImporterSearch(const ImportSource& source) : source_(source) {
  wanted_ = importerDescription(source.fileType, importsFiles, importsFiles);
  if (source.extension != 0) {
    constexpr std::uint32_t byExtension = importsFiles | subtypeIsExtension;
    wanted_ = importerDescription(source.extension, byExtension, byExtension);
  }
}

bool ImporterSearch::wasTried(Component importer) const {
  return std::find(tried_.begin(), tried_.end(), importer) != tried_.end();
}

// 0: it does not take the data.
std::uint8_t ImporterSearch::scoreOf(Component component) {
  // An importer that checks nothing scores 1, one that accepts the file 128, and one that checks
  // data references gives its own number: 200 would beat both, 100 only the first.
  constexpr std::uint8_t takesFile = 0x80;
  const std::uint32_t flags = importerFlags(component);
  const bool validatesFile = flags & validatesFiles && source_.isFile;
  if (!(flags & validatesDataRefs) && !validatesFile) return 1;
  OwnedInstance importer;
  std::uint8_t answer = 1;
  if (const OSErr error = OpenAComponent(component, importer.out()); error != noErr) {
    failure_ = error == componentNotThreadSafeErr ? error : handlerNotOpened;
    return 0;
  }
  if (flags & validatesDataRefs) {
    MovieImportValidateDataRef(importer, source_.dataRef, source_.dataRefType, &answer);
    return answer;
  }
  MovieImportValidate(importer, &source_.file, nullptr, &answer);
  return answer ? takesFile : 0;
}

Component ImporterSearch::findBest() {
  Component best = nullptr;
  std::uint8_t bestScore = 0;
  for (Component each : findImporters(wanted_.subtype, wanted_.flags, wanted_.flagsMask)) {
    const std::uint8_t score = wasTried(each) ? std::uint8_t{0} : scoreOf(each);
    // Among equals the first one found stays, and a score of 0 is never chosen.
    if (score <= bestScore) continue;
    best = each;
    bestScore = score;
  }
  return best;
}

bool ImporterSearch::findsImage() const {
  OwnedInstance image;
  return GetGraphicsImporterForDataRefWithFlags(source_.dataRef, source_.dataRefType, image.out(), 0) ==
         noErr;
}

OSErr ImporterSearch::next(OwnedInstance* importer, bool* isMovie) {
  *isMovie = source_.fileType == 'MooV' || (wanted_.flags & subtypeIsExtension && wanted_.subtype == 'MOV ' &&
                                            hasImporter(wanted_.subtype, wanted_.flags, wanted_.flagsMask));
  if (*isMovie) return noErr;
  for (;;) {
    if (const Component best = findBest()) {
      // Noted before it is opened, or one that fails to open would be chosen again without end.
      tried_.push_back(best);
      const OSErr error = OpenAComponent(best, importer->out());
      if (error == noErr) return noErr;
      failure_ = error == componentNotThreadSafeErr ? error : handlerNotOpened;
    } else if (!triedImages_) {
      triedImages_ = true;
      if (findsImage() && OpenADefaultComponent('eat ', 'grip', importer->out()) == noErr) return noErr;
    } else if (wanted_.flags & subtypeIsExtension && source_.fileType == 'TEXT') {
      // Any text is text, whatever its name ends with.
      wanted_.subtype = source_.fileType;
      // This branch cannot be taken twice, as the flag is now gone. The loop then looks for
      // importers of the file type 'TEXT', without those already tried.
      wanted_.flags &= ~subtypeIsExtension;
    } else if (failure_ == noErr && opensByContents(source_.dataRef, source_.dataRefType)) {
      *isMovie = true;  // nothing but its first bytes tells it
      return noErr;
    } else {
      // An earlier failure tells more than noHandlerFound, so it goes first.
      return failure_ != noErr ? failure_ : OSErr{noHandlerFound};
    }
  }
}
