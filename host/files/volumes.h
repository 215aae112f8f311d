// The volumes: the root of the machine, and what lies in the host's folder `Volumes`.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct Volume {
  std::int16_t reference;
  std::string name;  // as Linux has it
  std::string root;  // canonical path
};

inline constexpr const char* bootVolumeName = "Halden";

// All that are there now, the boot volume first, then by name. A volume keeps its reference while the process
// lives. With a path, servers are left out on which that does not lie.
std::vector<Volume> allVolumes(const std::string& around = {});

// The volume that a canonical path lies on: the one with the innermost root.
Volume volumeOfPath(const std::string& canonical);

// Whether what lies at a path is on this machine and not on a server.
bool isLocalPath(const std::string& path);

// A path as it can be kept: under /Volumes/<name>, /System or /Library where the item lies there, so that it
// stays good when a volume or the host's own folder moves. The reverse of hostPath.
std::string keptPath(const std::string& canonical, const Volume& volume);
inline std::string keptPath(const std::string& canonical) {
  return keptPath(canonical, volumeOfPath(canonical));
}
