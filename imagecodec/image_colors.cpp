// The colour table of an image description.
#include <cstring>

#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/image_descriptions.h"

namespace {

// QRMemNewHandleClear fills the table with zeroes, so a table for direct colours needs only its
// seed set.
CTabHandle newTable(Size size) { return reinterpret_cast<CTabHandle>(QRMemNewHandleClear(size)); }

// The table lies right behind the fixed part of the description. ColorTable already holds one
// entry, so a last index of 255 adds 255 more and makes 256. The size is checked against the
// handle before anything is copied.
OSErr copyEmbedded(ImageDescriptionHandle description, CTabHandle* colors) {
  const Size room =
      QRMemGetHandleSize(reinterpret_cast<Handle>(description)) - Size{sizeof(ImageDescription)};
  const auto* table = reinterpret_cast<const ColorTable*>(*description + 1);
  if (room < Size{sizeof(ColorTable)} || table->last < 0) return paramErr;
  const Size size = Size{sizeof(ColorTable)} + Size{sizeof(ColorSpec)} * table->last;
  if (size > room) return paramErr;
  *colors = newTable(size);
  if (!*colors) return memFullErr;
  std::memcpy(static_cast<void*>(**colors), table, static_cast<std::size_t>(size));
  (**colors)->seed = GetCTSeed();
  return noErr;
}

// Direct depths get a table of one zeroed entry whose seed tells the depth: 16 gives 15, 24 gives
// 24. Other depths, also 34 to 40, go to GetCTable.
OSErr usualOfDepth(std::int16_t depth, CTabHandle* colors) {
  if (depth >= 16 && depth <= 32) {
    *colors = newTable(sizeof(ColorTable));
    if (!*colors) return memFullErr;
    (**colors)->seed = static_cast<std::uint32_t>(depth == 16 ? 15 : depth);
    return noErr;
  }
  *colors = GetCTable(depth);
  return *colors ? noErr : paramErr;
}

}  // namespace

OSErr GetImageDescriptionCTable(ImageDescriptionHandle description, CTabHandle* colors) {
  if (!description || !colors) return paramErr;
  *colors = nullptr;
  const std::int16_t id = (*description)->colorTableID, depth = (*description)->depth;
  if (id == 0) return copyEmbedded(description, colors);
  if (id != -1) *colors = GetCTable(id);
  if (*colors) return noErr;
  // Reached with -1, or with an id that GetCTable did not find. Below 128 the depth decides; from
  // 128 on a missing table is an error.
  return id < 128 ? usualOfDepth(depth, colors) : OSErr{paramErr};
}
