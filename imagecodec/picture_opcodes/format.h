// The records in the library's own picture opcodes; formats.md lays them down.
#pragma once

#include "host/matrix.h"
#include "host/types.h"

enum PictureOpcode : std::uint16_t {
  nothingOpcode = 0x0000,
  penSizeOpcode = 0x0007,
  bitsOpcode = 0x0098,
  compressedImageOpcode = 0x8200,
  matteOpcode = 0x8201,
  olderCompressedImageOpcode = 0x8202,
};

// Nine big-endian numbers in the field order of MatrixRecord: a, b, u, c, d, v, tx, ty, w. The
// conversions both ways rely on this order.
struct StoredMatrix {
  Big<std::int32_t> values[9];

  constexpr StoredMatrix() = default;
  constexpr StoredMatrix(const MatrixRecord& m) : values{m.a, m.b, m.u, m.c, m.d, m.v, m.tx, m.ty, m.w} {}
  constexpr operator MatrixRecord() const {
    return {values[0], values[1], values[2], values[3], values[4],
            values[5], values[6], values[7], values[8]};
  }
};

// What both opcodes begin with, behind their length.
struct MatteHead {
  Big<std::int16_t> version;
  StoredMatrix matrix;
  Big<std::int32_t> matteSize;
  BigRect matteRect;
};
// 2 + 36 + 4 + 8 bytes. Padding between the fields would shift everything that follows in the
// picture.
static_assert(sizeof(MatteHead) == 50);

// Adds 2 + 8 + 4 + 4 = 18 bytes behind the 50 of MatteHead, so its fields must stay the base.
struct CompressedImageHead : MatteHead {
  Big<std::int16_t> mode;
  BigRect sourceRect;
  Big<std::uint32_t> accuracy;
  Big<std::int32_t> maskSize;
};
static_assert(sizeof(CompressedImageHead) == 68);
