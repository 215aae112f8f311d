/*
 * Asks a download for its measurement at each call of tell, and gives the client one result as
 * soon as isEnough is satisfied.
 */
#include "bandwidth_test.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::uint64_t millisecond = 1'000'000;

// So much, or so much in some time, or whatever there is when the client has waited long enough.
bool isEnough(const Download::Measurement& measured) {
  // 5000 bytes after 300 ms are not enough yet; after 400 ms they are.
  constexpr std::int64_t plenty = 65536, some = 4096;
  constexpr std::uint64_t aWhile = 400 * millisecond, longest = 2000 * millisecond;
  const Speed::Measured& speed = measured.speed;
  return measured.hasEnded || measured.sinceBegin >= longest || speed.bytes >= plenty ||
         (speed.bytes >= some && speed.elapsed >= aWhile);
}

}  // namespace

bool BandwidthTest::tell(const Download& download) {
  if (!parameters_) return false;
  const Download::Measurement measured = download.measure();
  if (!isEnough(measured)) return false;
  // Emptied before the call, since the client may dispose of this object or set a new test. No
  // member is touched afterwards.
  const BandwidthTestParameters client = *std::exchange(parameters_, std::nullopt);
  const BandwidthTestResult result{
      measured.localAddress,
      static_cast<std::uint32_t>(std::min<std::int64_t>(measured.speed.bytes, UINT32_MAX)),
      std::max<std::uint64_t>(measured.speed.elapsed / millisecond, 1)};
  if (client.procedure) client.procedure(&result, client.refCon);
  return true;
}
