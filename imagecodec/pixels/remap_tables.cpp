// Making and sharing the tables that give codecs the pixels of a device.
#include "kinemo/remap_tables.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "foundation/mutexes.h"
#include "host/grevel/errors.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixels/remap_patterns.h"
#include "kinemo/resources.h"

namespace {

// The mark that gives an unused table one more round in its slot before findFreeSlot takes it.
constexpr std::uint16_t recentlyUsed = 0x2000;

// Guarded by the codec manager's lock for it.
RemapSlot slots[16];

// Every kind of table must begin with a RemapTable for this to hold.
RemapTable& headOf(Handle table) { return *reinterpret_cast<RemapTable*>(*table); }

template <typename Table>
Table* newTable(OwnedHandle* handle, OSErr* error) {
  // The block is cleared, so the flags and seeds in the head are 0 until somebody sets them.
  handle->reset(QRMemNewHandleClear(sizeof(Table), error));
  return *handle ? reinterpret_cast<Table*>(**handle) : nullptr;
}

// A source with direct colours is as good as one without a table.
std::uint32_t seedOfSource(CTabHandle source) {
  // Neither a missing nor an emptied colour table may be read; both count as seed 0.
  const std::uint32_t seed = source && *source ? +(**source).seed : 0;
  return seed == 15 || seed == 24 || seed == 32 ? 0 : seed;
}

bool hasDirectColors(const PixMap& pixels) { return pixels.pixelType == directColor; }

// Devices with pixels of different sizes can have the same colours.
bool isFor(const RemapTable& table, std::uint32_t source, const PixMap& device) {
  return table.sourceSeed == source && table.deviceSeed == (**device.colorTable).seed &&
         table.pixelSize == device.pixelSize;
}

RemapSlot* findShared(std::uint32_t source, const PixMap& device, bool blueNoise) {
  // A table with more uses than this is passed over, and the caller makes another one with the
  // same contents.
  constexpr std::int32_t mostUses = 0xFFFF;
  for (RemapSlot& slot : slots) {
    if (!slot.table) continue;
    const RemapTable& table = headOf(slot.table);
    const bool isBlueNoise = table.flags & remapTableIsBlueNoise;
    const bool fits = isFor(table, source, device) && slot.uses <= mostUses;
    // Blue noise depends on neither source nor device, so the first such table will do.
    if (blueNoise ? isBlueNoise : !isBlueNoise && fits) return &slot;
  }
  return nullptr;
}

RemapSlot* findSlotOf(Handle table) {
  const auto slot = std::find_if(std::begin(slots), std::end(slots),
                                 [&](const RemapSlot& each) { return each.table == table; });
  return slot == std::end(slots) ? nullptr : slot;
}

// An empty slot, or one that nobody uses and, if possible, that nobody has used since the last round.
RemapSlot* findFreeSlot() {
  const auto find = [](auto isFree) {
    const auto slot = std::find_if(std::begin(slots), std::end(slots), isFree);
    return slot == std::end(slots) ? nullptr : slot;
  };
  if (RemapSlot* slot = find([](const RemapSlot& each) { return !each.table; })) return slot;
  if (RemapSlot* slot = find([](const RemapSlot& each) { return each.uses == 0 && each.mark == 0; }))
    return slot;
  // Starts a new round: from now on a table counts as recently used only if MakeRemapTable hands
  // it out again.
  for (RemapSlot& slot : slots) slot.mark = 0;
  return find([](const RemapSlot& each) { return each.uses == 0; });
}

void share(Handle table) {
  RemapSlot* slot = findFreeSlot();
  // With all 16 slots in use the table stays unshared. DisposeRemapTable finds no slot for it and
  // frees it at once.
  if (!slot) return;
  // Nobody uses the old table, as findFreeSlot returns only slots that are empty or have no uses.
  if (slot->table) QRMemDisposeHandle(slot->table);
  *slot = {table, 1, recentlyUsed};
}

OSErr makeBlueNoise(OwnedHandle* made) {
  OSErr error = noErr;
  constexpr std::int16_t id = -19199;
  const OwnedHandle noise(KMGetDorvikResource('blue', id, 0, &error));
  if (!noise) return error;
  auto* table = newTable<BlueNoiseTable>(made, &error);
  if (!table) return error;
  table->head.flags = remapTableIsBlueNoise;
  const auto size = static_cast<std::size_t>(QRMemGetHandleSize(noise));
  // A shorter resource leaves the remaining thresholds at 0, and a longer one is cut off.
  std::memcpy(table->thresholds, *Handle{noise}, std::min(size, sizeof table->thresholds));
  for (int i = 0; i < 256; ++i) table->values[i] = static_cast<std::uint8_t>(i);
  std::fill(std::begin(table->above), std::end(table->above), 255);
  table->limit = table->values;
  return noErr;
}

// The current device's inverse table, made anew when its colours have changed.
OSErr updateInverseTable(const GDevice& device) {
  // Equal seeds mean that the inverse table was made from the present colours.
  if ((**device.inverseTable).seed == (**(**device.pixMap).colorTable).seed) return noErr;
  // Without arguments this works on the current device, so the callers need the device to have
  // been made current first.
  MakeITable(nullptr, nullptr, 0);
  return GVError();
}

OSErr makeColorCube(const GDevice& device, OwnedHandle* made) {
  if (const OSErr error = updateInverseTable(device)) return error;
  OSErr error = noErr;
  auto* table = newTable<ColorCubeTable>(made, &error);
  if (!table) return error;
  const ColorTable& colors = **(**device.pixMap).colorTable;
  auto* cell = table->cells;
  // Makes 32 * 32 * 16 cells with blue running fastest. A cell's index is red / 8 * 512 + green /
  // 8 * 16 + blue / 17, so 8, 16, 34 is found at 512 + 32 + 2 = 546.
  for (int red = 0; red < 256; red += 8) {
    for (int green = 0; green < 256; green += 8) {
      for (int blue = 0; blue < 256; blue += 17) {
        // Repeats the byte so that 255 becomes the full 65535. A device with two colours gets
        // patterns of 1 bit, any other gets four dithered pixels.
        const auto wide = [](int byte) { return static_cast<std::uint16_t>(byte * 0x101); };
        *cell++ = colors.last == 1 ? blackAndWhitePattern({wide(red), wide(green), wide(blue)})
                                   : ditheredCell(red, green, blue, **device.inverseTable, colors);
      }
    }
  }
  return noErr;
}

// The pixel as it is repeated in an entry.
std::uint32_t entryOf(std::uint32_t pixel, std::int16_t pixelSize) {
  // 8 bits of 12 become 12121212 and 16 bits of 1234 become 12341234, in hexadecimal. At 32 bits
  // the top byte is filled instead.
  switch (pixelSize) {
    case 8:
      return (pixel & 0xFF) * 0x01010101;
    case 16:
      return (pixel & 0xFFFF) * 0x00010001;
    case 32:
      return pixel | 0xFF000000;
    default:
      return pixel;
  }
}

std::span<const ColorSpec> colorsOf(CTabHandle table) {
  const Size size = QRMemGetHandleSize(reinterpret_cast<Handle>(table)) - Size{offsetof(ColorTable, entries)};
  // The count that the table states is held to what its handle has room for, and to the 256
  // entries that a remap table is filled with. A handle too short for one colour gives an empty
  // span.
  const Size count = std::min<Size>({(**table).last + Size{1}, size / Size{sizeof(ColorSpec)}, 256});
  return {(**table).entries, static_cast<std::size_t>(std::max<Size>(count, 0))};
}

OSErr makePatterns(CTabHandle source, const GDevice& device, OwnedHandle* made) {
  if (const OSErr error = updateInverseTable(device)) return error;
  OSErr error = noErr;
  auto* table = newTable<PatternRemapTable>(made, &error);
  if (!table) return error;
  const InverseTable& inverse = **device.inverseTable;
  constexpr std::uint32_t greys256 = 40, greys16 = 36;
  // From 256 greys to 16 the index alone tells the brightness, so no colours are looked up. Index
  // 0 becomes level 255, which is pixel value 0 throughout, and index 255 becomes level 0, pixel
  // value 15.
  const bool isGrey = (**source).seed == greys256 && inverse.seed == greys16;
  int index = 0;
  for (const ColorSpec& spec : colorsOf(source)) {
    isGrey ? greyPattern(255 - index, table->entries[index])
           : colorPattern(spec.color(), inverse, table->entries[index]);
    ++index;
  }
  return noErr;
}

OSErr makeColorRemap(CTabHandle source, const GDevice& device, OwnedHandle* made) {
  const std::int16_t pixelSize = (**device.pixMap).pixelSize;
  // Pixels of 4 bits get patterns of 16 pixels, and their flags stay 0, so such a table is
  // reported as needed.
  if (pixelSize == 4) return makePatterns(source, device, made);
  OSErr error = noErr;
  auto* table = newTable<ColorRemapTable>(made, &error);
  if (!table) return error;
  // At 1 bit the entries are patterns rather than pixels, so even equal indexes need the table.
  bool changes = pixelSize == 1;
  std::uint32_t index = 0;
  for (const ColorSpec& spec : colorsOf(source)) {
    const RGBColor color = spec.color();
    // Looks the colour up for the current device, which MakeRemapTable has set.
    const std::uint32_t pixel = Color2Index(&color);
    changes |= pixel != index;
    table->entries[index++] = pixelSize == 1 ? blackAndWhitePattern(color) : entryOf(pixel, pixelSize);
  }
  // Reached without a change only if every source index is its own pixel value on the device.
  // Callers can then leave out the remapping.
  if (!changes) table->head.flags = remapTableChangesNothing;
  return noErr;
}

// Makes a device current for a while.
class CurrentDevice {
 public:
  // The former device is read before the new one is set, and it comes back on every way out of the
  // scope.
  explicit CurrentDevice(GDHandle device) : before_(GetGDevice()) { SetGDevice(device); }
  ~CurrentDevice() { SetGDevice(before_); }
  CurrentDevice(const CurrentDevice&) = delete;
  CurrentDevice& operator=(const CurrentDevice&) = delete;

 private:
  GDHandle before_;
};

}  // namespace

OSErr MakeRemapTable(CTabHandle source, GDHandle device, Handle* table, std::uint16_t flags,
                     std::uint16_t* result) {
  // UpdateRemapTable and MakeDitherTable call this while they hold the same lock, so it has to be
  // one that its holder can take again.
  const MutexHold hold(InitCodecManager()->remapLock);
  if (result) *result = 0;
  if (!table) return paramErr;
  *table = nullptr;
  // Clears an earlier error, which GVError could otherwise report after the inverse table is made.
  LMSetGVErr(noErr);
  if (!device) device = GetGDevice();
  if (!*device) return paramErr;
  const PixMap& pixels = **(**device).pixMap;
  const std::uint32_t sourceSeed = seedOfSource(source);
  const bool blueNoise = flags & remapTableIsBlueNoise;
  // Direct colours on both sides need no table: the caller gets null with noErr and a result of 0.
  if (!blueNoise && sourceSeed == 0 && hasDirectColors(pixels)) return noErr;
  if (RemapSlot* slot = findShared(sourceSeed, pixels, blueNoise)) {
    ++slot->uses;
    slot->mark = recentlyUsed;
    *table = slot->table;
  } else {
    OwnedHandle made;
    OSErr error;
    if (blueNoise) {
      error = makeBlueNoise(&made);
    } else {
      // Both makers depend on the current device, for the inverse table and for Color2Index.
      const CurrentDevice use(device);
      error = sourceSeed ? makeColorRemap(source, **device, &made) : makeColorCube(**device, &made);
    }
    if (error != noErr) return error;
    *table = made.release();
    // These three values are what isFor compares, so they must be set before the table is shared.
    // Blue noise is recognised by its flag.
    if (!blueNoise) {
      headOf(*table).sourceSeed = sourceSeed;
      headOf(*table).deviceSeed = (**pixels.colorTable).seed;
      headOf(*table).pixelSize = pixels.pixelSize;
    }
    share(*table);
  }
  if (result && !(headOf(*table).flags & remapTableChangesNothing)) *result = remapIsNeeded;
  return noErr;
}

OSErr UpdateRemapTable(CTabHandle source, GDHandle device, Handle* table, std::uint16_t flags,
                       std::uint16_t* result) {
  const MutexHold hold(InitCodecManager()->remapLock);
  std::uint16_t ignored;
  if (!result) result = &ignored;
  *result = 0;
  if (!table || (device && !*device)) return paramErr;
  // A table that still fits is kept with its use count unchanged. Blue noise fits whatever the
  // colours are.
  if (*table) {
    const RemapTable& head = headOf(*table);
    if (head.flags & remapTableIsBlueNoise) return noErr;
    const PixMap& pixels = **(**(device ? device : GetGDevice())).pixMap;
    const bool isNeeded = seedOfSource(source) || !hasDirectColors(pixels);
    if (isNeeded && isFor(head, seedOfSource(source), pixels)) {
      if (!(head.flags & remapTableChangesNothing)) *result = remapIsNeeded;
      return noErr;
    }
    // Gives up one use, not necessarily the table itself, as others may share it. The caller's
    // handle is cleared first.
    DisposeRemapTable(std::exchange(*table, nullptr));
  }
  // This call resets the result, so the flag for a new table can be added only afterwards.
  const OSErr error = MakeRemapTable(source, device, table, flags, result);
  *result |= remapTableIsNew;
  return error;
}

OSErr DisposeRemapTable(Handle table) {
  const MutexHold hold(InitCodecManager()->remapLock);
  if (!table) return noErr;
  RemapSlot* slot = findSlotOf(table);
  if (!slot) {
    QRMemDisposeHandle(table);
  } else if (slot->uses > 0) {
    // A shared table without uses stays in its slot for the next request, until share needs the
    // place or disposeRemapTables runs.
    --slot->uses;
  }
  return noErr;
}

OSErr LockRemapTable(Handle) {
  InitCodecManager();
  return noErr;
}

OSErr MakeDitherTable(GDHandle device, RemapSlot** slot) {
  const MutexHold hold(InitCodecManager()->remapLock);
  if (!slot) return paramErr;
  *slot = nullptr;
  Handle table = nullptr;
  // A source of null asks for the colour cube of the device.
  if (const OSErr error = MakeRemapTable(nullptr, device, &table, 0, nullptr)) return error;
  *slot = table ? findSlotOf(table) : nullptr;
  if (*slot) return noErr;
  // There is no slot if the device has direct colours, where the table is null, or if the table
  // couldn't be shared. The latter is freed here.
  DisposeRemapTable(table);
  return -1;
}

OSErr DisposeDitherTable(RemapSlot* slot) { return DisposeRemapTable(slot ? slot->table : nullptr); }

const void* addressOfRemapTables() { return slots; }

void disposeRemapTables() {
  for (RemapSlot& slot : slots) {
    // Tables go whatever their use count, so none that came from a slot may be used afterwards.
    if (slot.table) QRMemDisposeHandle(slot.table);
    slot = {};
  }
}
