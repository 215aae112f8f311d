// Copies of what finds samples, for threads that the media does not belong to.

#include "handler.h"
#include "kinemo/calls/media_handler.h"
#include "shared/whole_call.h"

namespace {

// What the cache has is only touched while its owner refreshes it: the owner keeps questions out meanwhile.
struct StateCache {
  std::unique_ptr<Samples> samples;
};

OSErr refreshCache(MediaHandler* handler, StateCache* cache) {
  if (!cache) return paramErr;
  auto copy = std::make_unique<Samples>();
  const OSErr error = copy->copyFrom(handler->samples());
  if (!error) cache->samples = std::move(copy);
  return error;
}

OSErr newCache(MediaHandler* handler, Word, StateCache** cache) {
  auto made = std::make_unique<StateCache>();
  const OSErr error = refreshCache(handler, made.get());
  *cache = error ? nullptr : made.release();
  return error;
}

OSErr disposeCache(MediaHandler*, StateCache* cache) {
  delete cache;
  return noErr;
}

OSErr mediaTimeToSampleNum(MediaHandler*, StateCache* cache, const std::int64_t* time,
                           std::int32_t* sampleNum, std::int32_t* sampleTime, Word) {
  if (!cache) return paramErr;
  STSampleInfo info{};
  std::int64_t appears = 0;
  const OSErr error = cache->samples->findShown(*time, &info, &appears, nullptr);
  if (error) return error;
  store(sampleNum, info.sampleNum);
  store(sampleTime, appears);
  return noErr;
}

constexpr ComponentOperation stateCacheCalls[] = {
    {MediaNewMediaStateCacheSelector, receiveWhole<newCache>},
    {MediaDisposeMediaStateCacheSelector, receiveCall<disposeCache>},
    {MediaRefreshMediaStateCacheSelector, receiveCall<refreshCache>},
    {MediaMediaStateCacheMediaTimeToSampleNumSelector, receiveCall<mediaTimeToSampleNum>},
};

}  // namespace

constinit const Operations stateCacheOperations = stateCacheCalls;
