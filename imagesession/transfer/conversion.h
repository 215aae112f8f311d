// A transfer between two pixel buffers, and what it keeps for the next one of the same kind.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "host/memory.h"
#include "host/pixel_buffers.h"
#include "host/vistrel/rows/rows.h"
#include "imagesession/transfer/gamma.h"
#include "kinemo/image_sequences.h"
#include "kinemo/pixel_transfers.h"

// A buffer's size, and the part of it that is read or written.
struct TransferSide {
  OSType format = 0;
  std::int32_t width = 0, height = 0;
  std::int32_t x = 0, y = 0, cleanWidth = 0, cleanHeight = 0;
  bool operator==(const TransferSide&) const = default;
};

// Pixels in memory, of one of the layouts of host/vistrel/rows/loops.h.
struct PixelView {
  OSType format;
  std::uint8_t* pixels;
  std::size_t rowBytes;
  std::size_t width, height;
  std::uint8_t* alpha = nullptr;  // the second plane of 'a2vy'
  std::size_t alphaRowBytes = 0;

  std::uint8_t* row(std::size_t v) const { return pixels + v * rowBytes; }
  std::uint8_t* alphaRow(std::size_t v) const { return alpha ? alpha + v * alphaRowBytes : nullptr; }
};
// A part of a locked buffer. `x` is even where pixels come in pairs.
PixelView viewOf(VIPixelBufferRef buffer, std::int32_t x, std::int32_t y, std::int32_t width,
                 std::int32_t height);
inline PixelView viewOf(VIPixelBufferRef buffer, const TransferSide& side) {
  return viewOf(buffer, side.x, side.y, side.cleanWidth, side.cleanHeight);
}

using PixelConverter = OSErr (*)(const PixelView& source, const PixelView& destination,
                                 PixelConversion& conversion);

struct PixelConversion {
  PixelConversion() = default;
  PixelConversion(const PixelConversion&) = delete;
  PixelConversion& operator=(const PixelConversion&) = delete;
  ~PixelConversion() { toss(); }

  // Ends and frees everything but the description.
  void toss();

  TransferSide source,
      destination;  // of the last transfer; format 0 in the source: there is none to go on with
  GammaTable gamma;

  // By a converter of our own
  PixelConverter converter = nullptr;
  bool sourceIs709 = false, destinationIs709 = false;
  bool hasTwoFields = false;
  std::vector<std::uint8_t> staging;

  // By a sequence, which draws into a world over the destination's memory
  OwnedHandle sourceDescription;
  std::size_t sourceRowBytes = 0;
  double requestedGamma = 0;  // of the codecs; 0: none
  GWorldPtr world = nullptr;
  ICMSequence sequence = nullptr;
  std::unique_ptr<PixelConversion> toColors;  // between videos of two matrices, the way to 32-bit pixels
};

// All of a locked buffer. Without a format when the table has none for it.
PixelArea areaOf(VIPixelBufferRef buffer);

// Which of a buffer's colours another one receives, and what else it must not.
class Propagation {
 public:
  Propagation(VIPixelBufferRef source, VIPixelBufferRef destination);
  bool includesMatrix() const { return passesMatrix_; }
  void carryOut(bool withGamma) const;

 private:
  VIPixelBufferRef source_, destination_;
  bool passesMatrix_, passesTransferFunction_, passesPrimaries_;
};

// The two buffers locked, as long as this lives.
class LockedPair {
 public:
  LockedPair(VIPixelBufferRef source, VIPixelBufferRef destination);
  ~LockedPair();
  LockedPair(const LockedPair&) = delete;
  LockedPair& operator=(const LockedPair&) = delete;
  [[nodiscard]] OSErr error() const { return error_; }

 private:
  VIPixelBufferRef source_, destination_;
  OSErr error_;
};

double gammaOf(VIPixelBufferRef buffer);  // 0: not stated
bool has709Matrix(VIPixelBufferRef buffer);
// Whether the destination keeps another matrix than the source has.
bool changesMatrix(VIPixelBufferRef source, VIPixelBufferRef destination);

// Answer of those that leave a transfer to others.
inline constexpr OSErr notApplicable = -4;

// Makes the destination black outside the part that is written. notApplicable: its format is not in the
// table.
[[nodiscard]] OSErr icmFillUncleanPixels(VIPixelBufferRef destination, const TransferSide& side);
void correctGamma(const PixelView& view, const GammaTable& table);
void correctGamma(const PixelArea& area, const TransferSide& side, GammaTable& table);

// --- The three ways

// For pairs of formats that there is a converter for; see icmCopyFromPixelBufferToPixelBuffer.
[[nodiscard]] OSErr icmCopyUsingRastra(VIPixelBufferRef source, VIPixelBufferRef destination,
                                       PixelConversion& conversion, const TransferSide& from,
                                       const TransferSide& to, std::uint32_t flags);
// All rows as they are. Any answer but noErr means that nothing was copied.
[[nodiscard]] OSErr icmCopyUsing1xSpecialCaseIfPossible(VIPixelBufferRef source,
                                                        VIPixelBufferRef destination);
[[nodiscard]] OSErr copyWithSequence(VIPixelBufferRef source, VIPixelBufferRef destination,
                                     PixelConversion& conversion, const TransferSide& from,
                                     const TransferSide& to, std::uint32_t flags);

// The aspect factor multiplies the source's aspect ratio in the modes 'lett' and 'trim'.
[[nodiscard]] OSErr icmCopyFromPixelBufferToPixelBuffer(VIPixelBufferRef source, VIPixelBufferRef destination,
                                                        PixelConversion& conversion, OSType scalingMode,
                                                        double aspectFactor, std::uint32_t flags);
