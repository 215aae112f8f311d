#include "moviefile/files/replacing_file.h"

#include "foundation/data_handlers.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "movie/media_data.h"
#include "movie/movie.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"

namespace {

template <typename See>
void forEachDataRef(Movie movie, See see) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Media media = (*(*movie)->tracks[i])->media;
    std::int16_t count = 0;
    if (media) MediaGetDataRefBlobCount((*media)->handler, &count);
    for (std::int16_t index = 1; index <= count; ++index) {
      see(media, index);
    }
  }
}

}  // namespace

OSErr ReplacingFile::begin(Handle target, OSType type) {
  constexpr std::uint32_t exchangesFiles = 0x20;
  std::uint32_t abilities = 0;
  std::int64_t size = 0;
  OSErr error = OpenADataHandler_priv(target, type, nullptr, 0, nullptr, dataRefCanRead | dataRefCanWrite,
                                      handler_.out());
  if (error != noErr) return error;
  if (DataHOpenForRead(handler_) != noErr || DataHGetFileSize64(handler_, &size) != noErr) return fnfErr;
  DataHCloseForRead(handler_);
  KMGetComponentProperty(handler_, 'dhlr', 'volf', sizeof abilities, &abilities, nullptr);
  if (!(abilities & exchangesFiles) || DataHUseTemporaryDataRef(handler_, 0) != noErr) return dupFNErr;
  target_ = target;
  return static_cast<OSErr>(DataHGetDataRef(handler_, dataRef_.out()));
}

OSErr ReplacingFile::takePlace() { return static_cast<OSErr>(DataHExchangeFiles(handler_, target_)); }

// What is left there is the old file, or a new one that is not whole.
ReplacingFile::~ReplacingFile() {
  if (target_) DataHDeleteFile(handler_);
}

bool keepsDataOf(Movie movie, Handle dataRef, OSType type) {
  bool keeps = false;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    OwnedHandle own;
    OSType ownType = 0;
    ComponentInstance handler = nullptr;
    bool isSame = false;
    if (MediaGetDataRefBlob((*media)->handler, index, own.out(), &ownType, nullptr) == noErr &&
        ownType == type && MediaGetDataHandler((*media)->handler, index, &handler) == noErr &&
        DataHCompareDataRef(handler, dataRef, &isSame) == noErr && isSame) {
      DataHOpenForRead(handler);
      keeps = true;
    }
  });
  return keeps;
}

void moveDataRefs(Movie movie, Handle dataRef, OSType type) {
  forEachDataRef(movie,
                 [&](Media media, std::int16_t index) { SetMediaDataRef_priv(media, index, dataRef, type); });
  SetMovieDefaultDataRef_priv(movie, dataRef, type);
}
