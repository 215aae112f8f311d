#include "moviefile/files/media_copies.h"

#include <algorithm>

#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/media_copies.h"
#include "movie/movie.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/files/storage.h"

namespace {

bool isInMemory(Media media, std::int16_t index) {
  OSType type = 0;
  ComponentInstance handler = nullptr;
  return MediaGetDataRefBlob((*media)->handler, index, nullptr, &type, nullptr) == noErr && type == 'hndl' &&
         MediaGetDataHandler((*media)->handler, index, &handler) == noErr;
}

}  // namespace

OSErr MediaCopies::putInto(const FSRef& file, Movie movie) {
  std::vector<Copy> found;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Media media = (*(*movie)->tracks[i])->media;
    std::int16_t count = 0;
    if (media) MediaGetDataRefBlobCount((*media)->handler, &count);
    for (std::int16_t index = 1; index <= count; ++index) {
      if (isInMemory(media, index)) found.push_back({media, index});
    }
  }
  if (found.empty()) return noErr;
  if (playsFromFormerFile(movie, file)) return fnfErr;
  std::int16_t fork = 0;
  OSErr error = DKOpenUnicodeWithFlags_priv(nullptr, openForReadingAndWriting, &fork, nullptr, nullptr, &file,
                                            0, nullptr, nullptr, 0);
  if (error != noErr) return error;
  for (const Copy& each : found) {
    if (error == noErr) error = copy(each.media, each.index, fork);
  }
  const OSErr flushed = DKFlush_priv(fork);
  DKClose_priv(fork);
  return error == noErr ? flushed : error;
}

OSErr MediaCopies::copy(Media media, std::int16_t index, std::int16_t fork) {
  ComponentInstance handler = nullptr;
  auto error = static_cast<OSErr>(MediaGetDataHandler((*media)->handler, index, &handler));
  if (error != noErr) return error;
  HandlerStorage memory(handler);
  std::int64_t size = 0;
  error = memory.getSize(&size);
  constexpr std::int64_t most = 0x100000;
  const OwnedHandle part(QRMemNewHandle(static_cast<Size>(std::min(size, most))));
  if (error == noErr && !part) error = memFullErr;
  if (error != noErr) return error;
  const HandleLock lock(part);
  // Nobody else may append between the parts.
  const OpenFiles files;
  std::int64_t start = 0;
  for (std::int64_t done = 0; done < size && error == noErr;) {
    Size count = static_cast<Size>(std::min(size - done, most));
    std::int64_t place = 0;
    error = memory.read(done, *Handle{part}, count);
    if (error == noErr) error = DKAppend64_priv(fork, &count, *Handle{part}, &place);
    if (done == 0) start = place;
    done += count;
  }
  if (error != noErr) return error;
  copies_.push_back({media, index});
  return static_cast<OSErr>(MediaSetPrivateInfo((*media)->handler, mediaDataHasCopy, index, &start));
}

MediaCopies::~MediaCopies() {
  for (const Copy& each : copies_)
    MediaSetPrivateInfo((*each.media)->handler, mediaDataHasCopy, each.index, nullptr);
}
