/*
 * Keeps data by address in one list for the whole process, under one lock. keepDownload puts new
 * data at the end, and makeRoom drops from the front until the sum of the sizes and the number of
 * entries are within their limits. setDownloadCacheSize makes room too, so a smaller limit counts
 * at once.
 */
#include "download_cache.h"

#include <algorithm>
#include <list>

#include "host/mutex.h"

namespace {

struct Cache {
  static constexpr std::size_t most = 1000;  // small ones cost more than their bytes

  void makeRoom() REQUIRES(lock) {
    std::int64_t used = 0;
    for (const auto& each : kept) used += each->size;
    // With room for 100 and sizes 60, 30 and 40, the 60 goes and 70 remain.
    for (; used > room || kept.size() > most; kept.pop_front()) used -= kept.front()->size;
  }

  Mutex lock;
  std::list<std::shared_ptr<const KeptData>> kept GUARDED_BY(lock);  // the oldest first
  std::int64_t room GUARDED_BY(lock) = 0;
};
Cache& cache() {
  static auto& made = *new Cache;
  return made;
}

}  // namespace

void setDownloadCacheSize(std::int64_t bytes) {
  const Lock hold(cache().lock);
  cache().room = std::max<std::int64_t>(bytes, 0);
  cache().makeRoom();
}
std::int64_t downloadCacheSize() {
  const Lock hold(cache().lock);
  return cache().room;
}

void keepDownload(const std::shared_ptr<const KeptData>& data) {
  if (data->validator.empty()) return;
  const Lock hold(cache().lock);
  // Checked before the older entry is erased, so data too big to be kept leaves that one in place.
  if (data->size > cache().room) return;
  std::erase_if(cache().kept, [&](const auto& each) { return each->url == data->url; });
  cache().kept.push_back(data);
  cache().makeRoom();
}

std::shared_ptr<const KeptData> findKeptDownload(const std::string& url) {
  const Lock hold(cache().lock);
  const auto found = std::find_if(cache().kept.begin(), cache().kept.end(),
                                  [&](const auto& each) { return each->url == url; });
  return found == cache().kept.end() ? nullptr : *found;
}
