#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/components.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/calls/network_status.h"
#include "kinemo/library.h"
#include "kinemo/streaming_preferences.h"
#include "tests/support/bytes.h"
#include "tests/support/host_folder.h"
#include "tests/support/network_status.h"

namespace {

std::uint32_t connectionFlags;
std::string askedFor;
OSErr getConnection(Word, std::uint32_t*, NetworkConnection* connection) {
  askedFor = connection->server;
  connection->flags = connectionFlags;
  return noErr;
}
constexpr ComponentOperation operations[] = {
    {NetworkStatusGetCurrentConnectionInfoSelector, receiveCall<getConnection>}};

class ConnectionSpeed : public testing::Test {
 protected:
  ConnectionSpeed() { EnterMovies(); }
  ~ConnectionSpeed() override {
    KMSBandwidthCacheReset();
    ExitMovies();
  }
  static std::int32_t speed(const char* server, std::uint32_t flags = 0) {
    std::int32_t found = 0;
    EXPECT_EQ(KMSGetConnectionSpeed(server, &found, flags), noErr);
    return found;
  }
};

}  // namespace

TEST_F(ConnectionSpeed, IsWhatWasMeasured) {
  const struct {
    std::int32_t measured, speed, inBits;
  } cases[] = {{0, 51200, 512000},
               {300, 30000, 300000},
               {2147483, 214748300, 2147483000},
               {2147484, 214748400, INT32_MAX},
               {INT32_MAX, INT32_MAX, INT32_MAX}};
  for (const auto& one : cases) {
    KMSBandwidthCacheReset();
    KMSBandwidthCacheUpdate("media.example", "127.0.0.1", one.measured);
    EXPECT_EQ(speed("media.example"), one.speed);
    EXPECT_EQ(speed("media.example", kmsSpeedInBits), one.inBits);
  }
  EXPECT_EQ(speed("media.example", kmsSpeedIsUsual), 51200);

  // The user wants no estimate.
  OwnedContainer preference;
  ASSERT_EQ(KMNewAtomContainer_priv(preference.out()), noErr);
  EXPECT_EQ(KMInsertChild_priv(preference, rootAtom, 'acsd', 1, 0, 4, "\0\0\0\0", nullptr), noErr);
  ASSERT_EQ(SetKinemoPreference_priv('acsd', preference), noErr);
  EXPECT_EQ(speed("media.example"), 51200);
}

TEST_F(ConnectionSpeed, FromTheFutureIsForgotten) {
  KMSBandwidthCacheUpdate("media.example", "127.0.0.1", 300);
  EXPECT_EQ(KMSBandwidthCacheSave(), noErr);
  KMSBandwidthCacheDispose();
  for (const auto& entry : std::filesystem::recursive_directory_iterator(scratchFolder())) {
    if (entry.path().filename() != "StreamingBandwidth") continue;
    std::string text = contentsOf(entry.path());
    for (std::size_t at = 0; (at = text.find("<date>", at)) != text.npos; at += 6)
      text.replace(at + 6, 4, "2999");
    std::ofstream(entry.path()) << text;
  }
  EXPECT_EQ(speed("media.example"), 51200);
}

TEST_F(ConnectionSpeed, OfAModem) {
  bool isModem = false;
  removeNetworkStatus();
  EXPECT_NE(KMSIsModemConnection("media.example", &isModem), noErr) << "nobody knows";
  const Component component = RegisterComponent({{'nets', 'nets', 'test'}, 1, "", operations, {}});
  connectionFlags = 2;
  EXPECT_EQ(speed("media.example", kmsSpeedAsksForModem), 5600);
  EXPECT_EQ(speed("media.example"), 51200);
  const std::string url = "rtsp://user:word@a.example:554/movie";
  EXPECT_EQ(KMSIsModemConnectionWithURL(url.data(), static_cast<std::uint32_t>(url.size()), &isModem), noErr);
  EXPECT_TRUE(isModem);
  EXPECT_EQ(askedFor, "a.example");
  EXPECT_EQ(KMSIsModemConnectionWithURL("movie", 5, &isModem), paramErr);
  connectionFlags = 3;
  EXPECT_EQ(KMSIsModemConnection("media.example", &isModem), -2);
  EXPECT_EQ(speed("media.example", kmsSpeedAsksForModem), 51200);
  UnregisterComponent(component);
}

TEST_F(ConnectionSpeed, DecidesAboutInstantOn) {
  const struct {
    std::int32_t measured;
    std::uint32_t flags;
  } cases[] = {{111, 1}, {112, 3}};
  for (const auto& one : cases) {
    KMSBandwidthCacheReset();
    KMSBandwidthCacheUpdate("streaming.velmar.com", "127.0.0.1", one.measured);
    KMSInstantOnSettings settings{};
    EXPECT_EQ(KMSPrefsGetInstantOnSettings(&settings, 0), noErr);
    EXPECT_EQ(settings.flags, one.flags);
    EXPECT_EQ(settings.factor, 50u);
  }
  EXPECT_EQ(KMSPrefsReset(2), noErr);
  EXPECT_EQ(speed(nullptr), 51200) << "all forgotten";
}
