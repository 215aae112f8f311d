// Where the compositor puts the images of a movie's tracks.
#pragma once

#include <vector>

#include "host/matrix.h"
#include "images.h"
#include "kinemo/visual_units.h"

// One track. Its properties are described in kinemo/visual_units.h.
struct PortLayout {
  Owned<KMVisualContext> input;
  std::int32_t order = 0;
  std::int32_t layer = 0;
  MatrixRecord matrix = identityMatrix;
  Fixed width = 0, height = 0;
  std::int32_t mode = 0;
  RGBColor color{};
  Image matte;
  // Whether it is seen, and from when on.
  bool wasActive = false, isActive = false;
  std::uint64_t changes = 0;

  [[nodiscard]] OSErr set(OSType property, std::uint32_t size, const void* value);
  bool isActiveAt(std::uint64_t hostTime) const { return hostTime < changes ? wasActive : isActive; }
  bool operator==(const PortLayout&) const;
};

struct Layout {
  Rect box{};
  Image mask;  // where there are tracks; none: everywhere
  ARGBColor background{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF}, boxColor{};
  bool drawsBox = false;
  std::vector<PortLayout> ports;  // those behind first

  [[nodiscard]] OSErr set(OSType propertyClass, OSType property, std::uint32_t size, const void* value);
  void sort();
  std::vector<bool> activeAt(std::uint64_t hostTime) const;
  bool operator==(const Layout&) const;
};

// Puts the images, one for each port or none, into one as large as the box. None when there are none.
[[nodiscard]] OSErr compose(const Layout& layout, const std::vector<Image>& images, ImageMakers* makers,
                            Image* composed);
