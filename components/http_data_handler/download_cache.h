// Data that came from servers and is kept on the disk, for those who want the same address again. The server
// is then asked whether it still counts. All calls may be made on any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "arriving_file.h"

struct KeptData {
  std::string url, source, mimeType, validator;  // source: the address behind all redirections
  std::int64_t size;
  std::shared_ptr<const ArrivingFile> file;
};

// How many bytes are kept at most: 0 at first.
void setDownloadCacheSize(std::int64_t bytes);
std::int64_t downloadCacheSize();

// Takes the place of what was kept of this address, and of the oldest others when there is no more room.
void keepDownload(const std::shared_ptr<const KeptData>& data);
// NULL when nothing is kept of the address.
std::shared_ptr<const KeptData> findKeptDownload(const std::string& url);
