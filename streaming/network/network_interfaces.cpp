#include "streaming/network/network_interfaces.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

namespace {

in_addr addressOf(const sockaddr* address) { return reinterpret_cast<const sockaddr_in*>(address)->sin_addr; }
std::string dotted(in_addr address) {
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &address, text, sizeof text);
  return text;
}

}  // namespace

std::vector<NetworkInterface> currentInterfaces() {
  std::vector<NetworkInterface> interfaces;
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return interfaces;
  for (const ifaddrs* one = list; one; one = one->ifa_next) {
    constexpr unsigned isConnected = IFF_UP | IFF_RUNNING;
    if ((one->ifa_flags & isConnected) != isConnected || !one->ifa_addr || !one->ifa_netmask) continue;
    if (one->ifa_addr->sa_family != AF_INET) continue;
    const in_addr address = addressOf(one->ifa_addr);
    const in_addr network{address.s_addr & addressOf(one->ifa_netmask).s_addr};
    interfaces.push_back({one->ifa_name, dotted(address), dotted(network)});
  }
  freeifaddrs(list);
  return interfaces;
}
