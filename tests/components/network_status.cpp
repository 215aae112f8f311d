/*
 * Checks that the network status component reports interfaces as they come up while it is open.
 * The test first leaves the network of the machine, then adds two interfaces of its own and asks
 * the same instance again after each. Where the system does not permit this, it is skipped.
 */
#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

#include "host/components.h"
#include "kinemo/calls/network_status.h"

namespace {

// Gives this process, which has no network any more, one of its own.
bool connect(const char* interface) {
  ifreq request{};
  std::strcpy(request.ifr_name, interface);
  request.ifr_flags = IFF_TUN | IFF_NO_PI;
  // The interface lasts as long as this descriptor is open, so it stays open after the return.
  const int device = open("/dev/net/tun", O_RDWR), any = socket(AF_INET, SOCK_DGRAM, 0);
  if (device < 0 || ioctl(device, TUNSETIFF, &request) != 0) return false;
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = inet_addr("10.1.1.1");
  std::memcpy(&request.ifr_addr, &address, sizeof address);
  if (ioctl(any, SIOCSIFADDR, &request) != 0) return false;
  // Flags and address share their bytes in the request, so the flags can be set just after the
  // address has been used.
  request.ifr_flags = IFF_UP;
  return ioctl(any, SIOCSIFFLAGS, &request) == 0;
}

}  // namespace

TEST(NetworkStatus, FollowsTheNetwork) {
  if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) GTEST_SKIP() << "this machine cannot be disconnected";
  OwnedInstance network;
  ASSERT_EQ(OpenADefaultComponent('nets', 'nets', network.out()), noErr);
  const auto status = [&] {
    // Not an answer expected here, so one that is left unwritten fails.
    std::int32_t answer = -2;
    EXPECT_EQ(NetworkStatusGetCurrent(network, &answer), noErr);
    return answer;
  };
  const auto flags = [&] {
    std::uint32_t information = 0;
    NetworkConnection connection{99, "a.example"};
    EXPECT_EQ(NetworkStatusGetCurrentConnectionInfo(network, &information, &connection), noErr);
    return connection.flags;
  };
  EXPECT_EQ(status(), 0);
  if (!connect("ppp7")) GTEST_SKIP() << "this machine cannot be connected";
  EXPECT_EQ(status(), 1);
  EXPECT_EQ(flags(), 1u) << "it may be a modem";
  ASSERT_TRUE(connect("lan7"));
  // The first interface is still there, but the new one decides.
  EXPECT_EQ(flags(), 0u);
}
