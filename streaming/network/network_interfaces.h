// The networks that this computer is connected to.
#pragma once

#include <string>
#include <vector>

struct NetworkInterface {
  std::string device, address, network;  // dotted; the network is the address under its mask
};
std::vector<NetworkInterface> currentInterfaces();
