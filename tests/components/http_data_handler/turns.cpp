/*
 * Opens five readers whose servers stop after 50,000 of 200,000 bytes, and lets the first one need
 * the rest. That reader must be served while the others wait; then these have to get everything
 * too. The clock stands still except where it is turned.
 */
#include "components/http_data_handler/turns.h"

#include <gtest/gtest.h>

#include <vector>

#include "host/testing/clock.h"
#include "tests/support/patience.h"
#include "tests/support/remote_data.h"

// Of many films that are open, the one that plays is not the last to come.
TEST(Turns, BelongToWhatSomebodyNeedsNow) {
  Server server;
  StoppedClock clock;
  const std::string data(200'000, 'k');
  constexpr std::size_t count = 5, first = 50'000;
  std::vector<OwnedInstance> readers;
  for (std::size_t i = 0; i < count; ++i) {
    const std::string path = "/" + std::to_string(i);
    server.answer(path, [&](const std::string& request) {
      Page page = partOf(data, request);
      if (startOf(request) == 0) page.steps = {sendBytes(first), standStill()};
      return page;
    });
    readers.push_back(openReader(server, path));
    std::string bytes(first, 0);
    ASSERT_EQ(readBytes(readers.back(), 0, &bytes), noErr);
    // Waiting for each pause before the next reader is opened keeps the connections in a known
    // order.
    ASSERT_TRUE(server.hasPaused(static_cast<int>(i) + 1));
  }
  clock.advance(2);
  const std::int64_t missing = first;
  std::int64_t place = 0;
  Size lacks = 0;
  std::string rest(data.size() - first, 0);
  EXPECT_EQ(DataHGetDataAvailability64(readers[0], &missing, std::ssize(rest), &place, &lacks), noErr);
  // Nothing behind the first 50,000 bytes has arrived, so all 150,000 are lacking.
  EXPECT_EQ(lacks, std::ssize(rest));
  server.goOn();
  EXPECT_EQ(readBytes(readers[0], missing, &rest), noErr);

  for (std::size_t i = 1; i < count; ++i) server.goOn();
  // Five first requests and one more from each of the four others make nine.
  EXPECT_TRUE(comesTrue([&] { return server.requests().size() == 2 * count - 1; }))
      << "the others find out whether the rest can be had later, " << server.requests().size();
  for (const auto& reader : readers) {
    std::int64_t available = 0;
    EXPECT_TRUE(comesTrue([&] {
      if (server.isLeftAlone()) clock.advance(0.5);  // or a reader that is late gives up
      return DataHGetAvailableFileSize64(reader, &available) == noErr && available == std::ssize(data);
    })) << available;
  }
}
