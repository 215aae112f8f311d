/*
 * Gathers early hints about data before it is parsed: whether it may hold a movie, and whether all
 * of it has arrived. learnOf goes from what the data handler can tell to the first eight bytes,
 * which are read only when the file type, the name's extension and the MIME type say nothing of a
 * movie. askWhetherIncomplete works independently of it.
 */
#include "moviefile/open/known_data.h"

#include <string_view>

#include "foundation/data_handlers.h"
#include "host/drop_error.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "movie/process_properties.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/open/arriving_data.h"
#include "moviefile/open/xml_movies.h"

namespace {

bool hasMIMETypeOfMovies(ComponentInstance handler, bool mayArriveLate) {
  Str255 type = {};
  ComponentResult result = noErr;
  if (mayArriveLate) result = DataHGetMIMETypeAsync(handler, type, nullptr, 0);
  // A handler that lacks the asynchronous call is asked the plain way even when data may arrive
  // late. Other errors stay in `result` and make the answer false.
  if (!mayArriveLate || notImplemented(result)) result = DataHGetMIMEType(handler, type);
  UpperString(type, false);
  const std::string_view text = charactersOf(type);
  return result == noErr && text.find("KINEMO") != text.npos;
}

}  // namespace

KnownData learnOf(ComponentInstance dataHandler, bool mayArriveLate) {
  KnownData known;
  dropError("it has none then", KMGetDataHandlerTargetNameExtension(dataHandler, 'TEXT', &known.extension));
  OSType type = 0;
  known.mayHoldMovie = (DataHGetHaldenOSFileType(dataHandler, &type) == noErr && type == 'MooV') ||
                       known.extension == 'MOV ' || known.extension == 'KML ' ||
                       hasMIMETypeOfMovies(dataHandler, mayArriveLate);
  // `error` is still noErr here, although no byte has been read yet.
  if (known.mayHoldMovie) return known;
  Big<OSType> start[2];
  known.error = ArrivingStorage(dataHandler, !mayArriveLate).read(0, start, sizeof start);
  // An atom has its type after its four-byte size, hence start[1]; the test for XML takes both
  // words.
  known.mayHoldMovie = known.error == noErr && (isFirstInMovieFile(start[1]) || isStartOfXML(start));
  return known;
}

OSErr askWhetherIncomplete(ComponentInstance dataHandler, bool* isIncomplete) {
  std::int64_t size = 0, available = 0;
  const ComponentResult result = DataHGetFileSizeAsync(dataHandler, &size, nullptr, 0);
  *isIncomplete = result == dataStillArriving;
  // With a size of 1000 and 400 bytes available, the data is incomplete. If the available size
  // can't be had, it counts as complete.
  if (result == noErr) {
    *isIncomplete = getAvailableFileSize(dataHandler, &available) == noErr && available < size;
  } else if (notImplemented(result)) {
    constexpr std::uint32_t loadsLater = 0x10;
    std::uint32_t info = 0;
    *isIncomplete = DataHGetInfoFlags(dataHandler, &info) == noErr && info & loadsLater && processHas('alht');
  }
  // Other errors go back to the caller, with *isIncomplete already false.
  const bool isAnswer = result == noErr || result == dataStillArriving || notImplemented(result);
  return isAnswer ? OSErr{noErr} : static_cast<OSErr>(result);
}
