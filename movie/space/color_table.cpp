// The colours that a movie asks for on screens that show few at once.
#include "host/memory.h"
#include "imagecodec/image_descriptions.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/memory.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

// QRMemHandToHand replaces the handle it is given with that of the duplicate, so it works on a
// local variable and the caller's table stays as it is. A null table gives a null copy and noErr;
// a failure leaves null in *copy.
OSErr copyColors(CTabHandle colors, CTabHandle* copy) {
  auto handle = reinterpret_cast<Handle>(colors);
  const OSErr error = handle ? QRMemHandToHand(&handle) : OSErr{noErr};
  *copy = error == noErr ? reinterpret_cast<CTabHandle>(handle) : nullptr;
  return error;
}

// Whether the first pictures of the media come with colours of their own.
bool bringsColors(Media media, Handle description) {
  if (!isMedia(media) || (*media)->mediaType != 'vide' || !(*media)->handler) return false;
  if (MediaGetSampleDescription((*media)->handler, 1, description) != noErr) return false;
  // The size is tested first, because reading colorTableID from a shorter handle would go past its
  // end.
  return QRMemGetHandleSize(description) >= static_cast<Size>(sizeof(ImageDescription)) &&
         (*reinterpret_cast<ImageDescriptionHandle>(description))->colorTableID == 0;
}

OSErr copyColorsOfPictures(Movie movie, CTabHandle* colors) {
  const OwnedHandle description(QRMemNewHandle(0));
  if (!description) return memFullErr;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    // The first track that brings colours decides. Those after it are not asked, even when
    // fetching its table fails.
    if (!bringsColors((*(*movie)->tracks[i])->media, description)) continue;
    return GetImageDescriptionCTable(reinterpret_cast<ImageDescriptionHandle>(Handle{description}), colors);
  }
  return noErr;
}

}  // namespace

OSErr SetMovieColorTable_priv(Movie movie, CTabHandle colors) {
  if (!isValid(movie)) return invalidMovie;
  CTabHandle copy = nullptr;
  const OSErr error = copyColors(colors, &copy);
  RSetMoviesError_priv(error);
  if (error != noErr) return error;
  // The old table goes only once the copy exists, so a failure leaves the movie's colours
  // unchanged. Null colours end up here too and clear the table.
  if (CTabHandle old = (*movie)->info.colorTable) QRMemDisposeHandle(reinterpret_cast<Handle>(old));
  (*movie)->info.colorTable = copy;
  countChange(movie);
  return noErr;
}

OSErr GetMovieColorTable_priv(Movie movie, CTabHandle* colors) {
  if (!isValid(movie)) return invalidMovie;
  if (!colors) {
    return recorded(paramErr);
  }
  *colors = nullptr;
  CTabHandle own = (*movie)->info.colorTable;
  // The movie's own table is handed out as a copy, which the caller may change or dispose of
  // without touching the movie.
  const OSErr error = own ? copyColors(own, colors) : copyColorsOfPictures(movie, colors);
  return recorded(error);
}
