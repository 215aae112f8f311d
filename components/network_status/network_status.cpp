// Whether this computer is connected to a network. It sends nothing to find out.
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>

#include <memory>
#include <string_view>

#include "host/components.h"
#include "kinemo/calls/network_status.h"

namespace {

enum Status : std::int32_t { notConnected = 0, connected = 1 };

// An address that only this computer or this cable knows is no connection.
bool leadsOut(const ifaddrs& interface) {
  // An interface can be switched on without being ready to carry data, so both flags are required.
  constexpr unsigned isRunning = IFF_UP | IFF_RUNNING;
  if ((interface.ifa_flags & isRunning) != isRunning || interface.ifa_flags & IFF_LOOPBACK ||
      !interface.ifa_addr)
    return false;
  // The list may have entries without an address, which the test above must sort out before the
  // family is read.
  if (interface.ifa_addr->sa_family == AF_INET) return true;
  if (interface.ifa_addr->sa_family != AF_INET6) return false;
  // Interfaces give themselves such IPv6 addresses without any router, so they prove no
  // connection.
  return !IN6_IS_ADDR_LINKLOCAL(&reinterpret_cast<const sockaddr_in6*>(interface.ifa_addr)->sin6_addr);
}

struct Connections {
  bool any = false, anyDirect = false;
};
OSErr findConnections(Connections* found) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return ioErr;
  // Frees the whole list on return. It has to hold the first entry, while the loop moves on with
  // its own pointer.
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owned(list, freeifaddrs);
  // An interface appears once for each of its addresses, so the results are only ever set, not
  // counted.
  for (const ifaddrs* each = list; each; each = each->ifa_next) {
    if (!leadsOut(*each)) continue;
    found->any = true;
    // One other interface is enough: with en0 and ppp0 both connected, anyDirect is true.
    found->anyDirect |= !std::string_view(each->ifa_name).starts_with("ppp");
  }
  return noErr;
}

OSErr getCurrent(Word, std::int32_t* status) {
  if (!status) return paramErr;
  Connections found;
  const OSErr error = findConnections(&found);
  // After an error the caller's value is left as it was.
  if (error == noErr) *status = found.any ? connected : notConnected;
  return error;
}

// Behind a dialled connection may be a modem as well as a fast line.
OSErr getConnectionInfo(Word, Word, NetworkConnection* connection) {
  constexpr std::uint32_t cannotTell = 1;
  if (!connection) return paramErr;
  Connections found;
  const OSErr error = findConnections(&found);
  // Without any connection the flag is set too; getCurrent tells these cases apart.
  if (error == noErr) connection->flags = found.anyDirect ? 0 : cannotTell;
  return error;
}

constexpr ComponentOperation operations[] = {
    {NetworkStatusGetCurrentSelector, receiveCall<getCurrent>},
    {NetworkStatusGetCurrentConnectionInfoSelector, receiveCall<getConnectionInfo>},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  // Static, because the caller gets a pointer to it that must stay valid after the return.
  static const ComponentRegistration component = {
      {'nets', 'nets', 'vlmr', componentIsThreadSafe}, 0x00010000, "Network Status", operations};
  *count = 1;
  return &component;
}
