#include "moviefile/open/contents.h"

#include "foundation/data_handlers.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/movie_search.h"

std::vector<Component> findImportersByContents(Handle dataRef, OSType dataRefType, bool* isLate) {
  constexpr std::uint32_t wanted = importsDataRefs | importsInPlace | validatesDataRefs;
  std::vector<Component> found;
  for (const Component each : findImporters('????', wanted, wanted | subtypeIsExtension)) {
    OwnedInstance importer;
    if (OpenAComponent(each, importer.out()) != noErr) continue;
    if (isLate && importerFlags(each) & importsWithoutBlocking) MovieImportSetDontBlock(importer, true);
    std::uint8_t sureness = 0;
    const ComponentResult error = MovieImportValidateDataRef(importer, dataRef, dataRefType, &sureness);
    if (isLate && error == dataStillArriving) *isLate = true;
    if (error == noErr && sureness > 0) found.push_back(each);
  }
  return found;
}

bool opensByContents(Handle dataRef, OSType dataRefType) {
  OwnedInstance handler;
  if (OpenADataHandler_priv(dataRef, dataRefType, nullptr, 0, nullptr, dataRefCanRead, handler.out()) !=
      noErr)
    return false;
  HandlerStorage storage(handler);
  FoundAtom found{};
  return findMovieAtom(storage, &found) == noErr ||
         !findImportersByContents(dataRef, dataRefType, nullptr).empty();
}
