// What the controller of a panorama tells about it, in two kinds of atom containers: one for the whole world,
// and one for each node.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kinemo/types.h"

inline constexpr OSErr noSuchHotSpot = -30551;

std::vector<std::uint32_t> readNodeIDs(KMAtomContainer world);
std::uint32_t readDefaultNodeID(KMAtomContainer world);  // 0 when it does not say

struct PanoramaText {
  std::string name, comment;
};
PanoramaText readNodeText(KMAtomContainer node);

struct HotSpot {
  std::uint32_t id;
  OSType type = 'undf';
  PanoramaText text;
  std::string destination;  // the number of a node, or a URL
};
std::vector<HotSpot> readHotSpots(KMAtomContainer node);
