/*
 * Lets a download fail at its first request for memory, then at its second and so on, until a run
 * needs fewer than that, and checks that every run ends and can be repeated.
 */
#include "components/http_data_handler/receiver.h"

#include <gtest/gtest.h>

#include "host/testing/memory.h"
#include "tests/support/server.h"

// Whoever reads waits until the download has ended.
TEST(Receiver, EndsWhateverRequestForMemoryIsRefused) {
  Server server;
  const std::string page(1000, 'k');
  server.answer("/page", [&](const std::string& request) { return partOf(page, request); });
  setDownloadCacheSize(10'000);
  bool happened = true;
  for (int n = 1; happened; ++n) {
    const auto file = std::make_shared<ArrivingFile>();
    Arrival arrival(server.url("/page"), {}, {}, file);
    arrival.join(false);
    Receiver receiver(arrival, file);
    {
      const MemoryFailure failure(n);
      receiver.run();
      happened = failure.happened();
    }
    EXPECT_TRUE(arrival.hasEnded) << n;
    // The second run has memory again and must bring all 1,000 bytes.
    if (arrival.error != noErr) receiver.run();
    EXPECT_EQ(arrival.error, noErr) << n;
    EXPECT_EQ(arrival.received, 1000) << n;
  }
}
