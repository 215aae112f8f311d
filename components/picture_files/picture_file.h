// Picture files: 512 bytes that belong to the program that wrote the file, then a picture.
#pragma once

#include <span>

#include "host/components.h"
#include "host/grevel/pictures.h"
#include "kinemo/atoms.h"

inline constexpr std::int64_t fileHeadSize = 512;

// How every picture begins.
struct PictureHead {
  Picture picture;
  Big<std::uint16_t> versionOpcode, version;
};
static_assert(sizeof(PictureHead) == 14);

constexpr Rect frameOf(const Picture& picture) {
  return {picture.frame.top, picture.frame.left, picture.frame.bottom, picture.frame.right};
}
constexpr bool isPicture(const PictureHead& head) {
  constexpr std::uint16_t versionOpcode = 0x11, version = 0x2FF;
  const Rect frame = frameOf(head.picture);
  return head.versionOpcode == versionOpcode && head.version == version && frame.top < frame.bottom &&
         frame.left < frame.right;
}

std::span<const ComponentOperation> importerOperations();
std::span<const ComponentOperation> exporterOperations();
// What clients find such files by.
OSErr declareTypes(KMAtomContainer* list);
