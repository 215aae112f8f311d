// The colour table of an image description.
#include <algorithm>
#include <cstring>
#include <span>

#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/extensions.h"
#include "imagecodec/image_descriptions.h"

namespace {

// A colorTableID saying that no table is embedded or numbered: the colours follow from the depth.
constexpr std::int16_t usualTable = -1;

CTabHandle newTable(Size size) { return reinterpret_cast<CTabHandle>(QRMemNewHandleClear(size)); }

OSErr copyEmbedded(ImageDescriptionHandle description, CTabHandle* colors) {
  // The table fills the space between the head and the first extension. A start of -1 makes the
  // difference negative, which the next line catches.
  const Size size = extensionStart(description) - Size{sizeof(ImageDescription)};
  if (size < 0) return paramErr;
  *colors = newTable(size);
  if (!*colors) return memFullErr;
  std::memcpy(static_cast<void*>(**colors), *description + 1, static_cast<std::size_t>(size));
  (**colors)->seed = GetCTSeed();
  return noErr;
}

OSErr usualOfDepth(std::int16_t depth, CTabHandle* colors) {
  // These depths get a cleared table that carries little more than its seed. Depth 16 gets seed
  // 15, while 24 and 32 keep their own number; numberOf knows these three seeds again as the usual
  // table.
  if (depth >= 16 && depth <= 32) {
    *colors = newTable(sizeof(ColorTable));
    if (!*colors) return memFullErr;
    (**colors)->seed = static_cast<std::uint32_t>(depth == 16 ? 15 : depth);
    return noErr;
  }
  *colors = GetCTable(depth);
  return *colors ? noErr : paramErr;
}

// The number that a description gives to a standard table, and 0 for one that it must hold itself.
std::int16_t numberOf(const ColorTable& table) {
  // A seed of 8 gives 8, so the description only names that table. A seed of 200 gives 0, and the
  // table is embedded.
  const std::uint32_t seed = table.seed;
  if (seed == 15 || seed == 24 || seed == 32) return usualTable;
  return seed < 128 ? static_cast<std::int16_t>(seed) : 0;
}

std::span<const ColorSpec> entriesOf(CTabHandle table) {
  const Size size = QRMemGetHandleSize(reinterpret_cast<Handle>(table));
  if (size < Size{sizeof(ColorTable)}) return {};
  // The 1 is the entry inside ColorTable itself. The count is kept within this room, so a last
  // that claims too much does not lead past the handle, and a last of -1 gives no entries.
  const Size room = (size - Size{sizeof(ColorTable)}) / Size{sizeof(ColorSpec)} + 1;
  return {(*table)->entries, static_cast<std::size_t>(std::clamp<Size>((*table)->last + 1, 0, room))};
}

}  // namespace

bool areSameColors(CTabHandle one, CTabHandle other) {
  // A missing table counts as equal to any other.
  if (!one || !other || one == other) return true;
  const std::span<const ColorSpec> a = entriesOf(one), b = entriesOf(other);
  // Tables of different length differ. Within the entries only the colours are compared, not the
  // other contents.
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](const ColorSpec& x, const ColorSpec& y) { return x.color() == y.color(); });
}

bool haveSameColors(ImageDescriptionHandle one, ImageDescriptionHandle other) {
  if ((*one)->colorTableID != (*other)->colorTableID) return false;
  // An equal ID other than 0 settles it without comparing tables or depths.
  if ((*one)->colorTableID != 0) return true;
  CTabHandle a = nullptr, b = nullptr;
  const OSErr error = GetImageDescriptionCTable(one, &a), otherError = GetImageDescriptionCTable(other, &b);
  // Both tables were made for this comparison, and these owners dispose of them on return.
  const OwnedHandle ownedA(reinterpret_cast<Handle>(a)), ownedB(reinterpret_cast<Handle>(b));
  // If both fail with the same error, the tables are null and count as the same.
  return error == otherError && areSameColors(a, b);
}

OSErr GetImageDescriptionCTable(ImageDescriptionHandle description, CTabHandle* colors) {
  InitCodecManager();
  if (colors) *colors = nullptr;
  if (!isImageDescription(description) || !colors) return paramErr;
  const std::int16_t id = (*description)->colorTableID, depth = (*description)->depth;
  if (id == 0) return copyEmbedded(description, colors);
  if (id != usualTable) *colors = GetCTable(id);
  // Filled only when a numbered table was found. Otherwise an ID below 128, which includes
  // usualTable, falls back on the depth, and a higher one is an error.
  if (*colors) return noErr;
  return id < 128 ? usualOfDepth(depth, colors) : OSErr{paramErr};
}

OSErr SetImageDescriptionCTable(ImageDescriptionHandle description, CTabHandle colors) {
  InitCodecManager();
  if (!isImageDescription(description)) return paramErr;
  const ColorTable* table = colors ? *colors : nullptr;
  if (table && QRMemGetHandleSize(reinterpret_cast<Handle>(colors)) < Size{sizeof *table}) return paramErr;
  // Without a table the ID becomes usualTable and size stays 0, which takes out any embedded
  // table.
  const std::int16_t number = table ? numberOf(*table) : usualTable;
  Size size = 0;
  if (number == 0) {
    // One ColorTable with its first entry, and last further entries. The handle has to hold them
    // all before they are copied.
    size = Size{sizeof(ColorTable)} + Size{sizeof(ColorSpec)} * table->last;
    if (table->last < 0 || size > QRMemGetHandleSize(reinterpret_cast<Handle>(colors))) return paramErr;
  }
  constexpr Size place = sizeof(ImageDescription);
  // A new description is all zeros, and then says that it has a table which is not there.
  const bool isHeadOnly = (*description)->size == place;
  const Size oldSize = isHeadOnly ? 0 : extensionStart(description) - place;
  if (oldSize < 0) return paramErr;
  OSErr error = noErr;
  // Puts the new table in place of the old one, and the extensions behind it move along. For size
  // 0 the pointer is still not null, so the old table is deleted.
  QRMemMunger(reinterpret_cast<Handle>(description), place, nullptr, oldSize,
              table ? static_cast<const void*>(table) : "", size, &error);
  if (error != noErr) return error;
  // Taken only now, since the Munger may have moved the block.
  ImageDescription& image = **description;
  image.size = static_cast<std::int32_t>(image.size + size - oldSize);
  image.colorTableID = number;
  if (number == 0) {
    std::memset(image.reserved, 0, sizeof image.reserved);
    // An embedded table keeps no seed of its own; copyEmbedded gives a new one to each copy it
    // makes.
    reinterpret_cast<ColorTable*>(&image + 1)->seed = 0;
  }
  return noErr;
}
