#include "moviefile/files/replacing_file.h"

#include "foundation/data_handlers.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "movie/media_data.h"
#include "movie/movie.h"
#include "moviefile/files/safe_save.h"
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
  const OSErr error = OpenADataHandler_priv(target, type, nullptr, 0, nullptr,
                                            dataRefCanRead | dataRefCanWrite, handler_.out());
  if (error != noErr) return error;
  return hasData(handler_) ? findPlace(target, type) : OSErr{fnfErr};
}

OSErr ReplacingFile::beginAlsoNew(Handle target, OSType type) {
  const OSErr error = begin(target, type);
  if (error != fnfErr || !handler_) return error;
  return CallComponentCanDo(handler_, DataHRenameFileSelector) ? findPlace(target, type) : OSErr{dupFNErr};
}

OSErr ReplacingFile::findPlace(Handle target, OSType type) {
  if (!canDataHPerformSafeSave(handler_, &useExchange_)) return dupFNErr;
  if (DataHUseTemporaryDataRef(handler_, useExchange_ ? 2 : 1) != noErr) return dupFNErr;
  target_ = target;
  type_ = type;
  return static_cast<OSErr>(DataHGetDataRef(handler_, dataRef_.out()));
}

OSErr ReplacingFile::takePlace() { return performSafeSave(type_, useExchange_, target_, dataRef_); }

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
