/*
 * Tells whether an open file holds another film by now, doing as little as it can: a cheap number
 * shows a change, a hash of the first 256 bytes shows a new beginning, and only then are media and
 * file compared. The last answer is kept and given again in between.
 */
#include "rendered_anew.h"

#include <functional>
#include <string_view>

#include "host/clock.h"
#include "host/lost_files.h"
#include "kinemo/calls/standard.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/own_plug_ins/rendered_anew.h"
#include "shared/reading_data.h"

namespace {

// 0 when nothing can be compared. What a server has sent stays what it is.
std::uint64_t changeOf(ComponentInstance data, bool waits) {
  std::int32_t source = 0;
  const ComponentResult result =
      KMGetComponentProperty(data, 'dhlr', dataHandlerSource, sizeof source, &source, nullptr);
  if (result != noErr || source <= 0) return 0;
  if (source <= INT16_MAX) return ChangeOfOpenFile(static_cast<std::int16_t>(source));
  return waits ? static_cast<std::uint64_t>(source) : 0;
}

// It tells how much media data follows, or which movie.
std::size_t beginningOf(ComponentInstance data) {
  char bytes[256];
  return readData(data, 0, bytes, sizeof bytes) == noErr
             ? std::hash<std::string_view>()({bytes, sizeof bytes})
             : std::size_t{0};
}

}  // namespace

bool RenderedAnew::isTrueFor(Media media, std::int16_t dataRefIndex, ComponentInstance data, When when) {
  constexpr std::uint64_t restForEachLook = 10;
  const std::uint64_t change = changeOf(data, when == waiting);
  if (change == change_ || change == 0) return isTrue_;
  const std::uint64_t start = HostNanoseconds();
  const std::size_t beginning = beginningOf(data);
  // This return leaves change_ as it was, so the next call sees the difference again and the
  // comparison is only put off.
  if (when == nowAndThen && start < nextLook_ && beginning == beginning_) return isTrue_;
  change_ = change;
  beginning_ = beginning;
  KMCompareMediaFile(media, dataRefIndex, &isTrue_);
  const std::uint64_t end = HostNanoseconds();
  // A comparison that took 2 ms is followed by 20 ms of rest.
  nextLook_ = end + (end - start) * restForEachLook;
  return isTrue_;
}
