#include "moviefile/held_files.h"

#include <algorithm>

#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/own_plug_ins/media_copies.h"
#include "movie/records.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/files/open_files.h"

std::int16_t dataForkOf(ComponentInstance media, std::int16_t index) {
  OSType type = 0;
  ComponentInstance data = nullptr;
  std::int16_t fork = 0;
  const bool isOpen =
      MediaGetDataRefBlob(media, index, nullptr, &type, nullptr) == noErr &&
      (type == 'alis' || type == 'url ') && MediaGetDataHandler(media, index, &data) == noErr &&
      KMGetComponentProperty(data, 'dhlr', dataHandlerFork, sizeof fork, &fork, nullptr) == noErr;
  return isOpen ? fork : std::int16_t{0};
}

OSErr readFromFork(ComponentInstance media, std::int16_t index, std::int16_t fork) {
  ComponentInstance data = nullptr;
  const auto error = static_cast<OSErr>(MediaGetDataHandler(media, index, &data));
  return error != noErr
             ? error
             : static_cast<OSErr>(KMSetComponentProperty(data, 'dhlr', dataHandlerFork, sizeof fork, &fork));
}

HeldFiles::HeldFiles(Movie movie) {
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    const ComponentInstance handler = (*media)->handler;
    const std::int16_t fork = dataForkOf(handler, index);
    File file{(*(*media)->track)->trackID, index, fork, {}, 0};
    if (!fork || MediaGetDataRefBlob(handler, index, file.dataRef.out(), &file.type, nullptr) != noErr)
      return;
    files_.push_back(std::move(file));
    if (DKOpenAgain_priv(fork) != noErr) files_.pop_back();
  });
}
HeldFiles::~HeldFiles() {
  for (const File& each : files_) DKClose_priv(each.fork);
}

bool HeldFiles::giveTo(Media media, std::int16_t index) const {
  const std::int32_t trackID = (*(*media)->track)->trackID;
  const auto file = std::ranges::find_if(
      files_, [&](const File& each) { return each.trackID == trackID && each.index == index; });
  const ComponentInstance handler = (*media)->handler;
  return file != files_.end() && MediaSetDataRefBlob(handler, index, file->dataRef, file->type) == noErr &&
         readFromFork(handler, index, file->fork) == noErr;
}
