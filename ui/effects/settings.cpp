// Files with the settings of an effect: atoms, each a size with these 8 bytes and a type, big-endian.
//   pnot   there is a preview: date (4 bytes), version 0 and padding, 'PICT', number 1 and padding
//   PICT   the preview, 80 by 59
//   kmfx   the atom container that the effect has answered
#include <algorithm>
#include <cstring>
#include <string>

#include "host/clock.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/owned.h"
#include "host/resources.h"
#include "host/stored_names.h"
#include "kinemo/offscreen_worlds.h"
#include "ui/effects/parameter_dialog.h"

namespace {

constexpr OSType settingsCreator = 0x8C6E6436;
// An atom with more than 16,777,216 bytes of contents is refused before memory is asked for.
constexpr Size mostSettings = 16 << 20;

// Goes to and from files as raw bytes, so both fields must be big-endian and together exactly 8
// bytes long.
struct AtomHead {
  Big<std::uint32_t> size;
  Big<OSType> type;
};

// ---- Reading

// NULL: there are none in the file.
OwnedHandle readSettings(const FSSpec& file) {
  // Walks the atoms from the start of the file up to the first one with settings. The walk leaves
  // its loop by break alone, so the fork is closed however it ends.
  std::int16_t fork = -1;
  if (FSpOpenDF(&file, openForReading, &fork) != noErr) return {};
  OwnedHandle found;
  for (AtomHead head{};;) {
    Size size = sizeof head;
    // FSRead writes back how many bytes it read, so a file that ends inside a head stops the walk.
    // A size below 8 would make the contents negative; one of exactly 8 is an empty atom.
    if (FSRead(fork, &size, &head) != noErr || size != sizeof head || head.size < sizeof head) break;
    if (head.size > INT32_MAX) break;
    const auto contents = static_cast<Size>(head.size - sizeof head);
    if (head.type != settingsType) {
      // The mark is already behind the head, so it moves by the contents alone: past a pnot atom
      // of size 24 it goes 16 bytes on, to the next head.
      if (SetFPos(fork, fromMark, contents) != noErr) break;
      continue;
    }
    if (contents > mostSettings) break;
    OwnedHandle bytes(QRMemNewHandle(contents));
    size = contents;
    if (bytes) FSRead(fork, &size, *Handle{bytes});
    // A file that was cut short gives fewer bytes than its head promises, and then counts as one
    // without settings.
    if (bytes && size == contents) found = std::move(bytes);
    break;
  }
  FSCloseFork(fork);
  return found;
}

// With all groups open, as they are then. -1, and nothing has changed: the list has no such effect.
std::int16_t showRowOf(StandardParameterDialogRecord& record, OSType effect) {
  // Headers are passed over, because 0 stands for no effect and a header whose type is 0 would
  // match it too.
  const auto found = std::ranges::find_if(record.entries, [&](const EffectListEntry& each) {
    return each.type == effect && (each.kind == effectEntry || each.kind == noEffectEntry);
  });
  if (found == record.entries.end()) return -1;
  // An index in the entries is also a row only while nothing is closed. With a closed group of 3
  // before it, the entry with index 6 would be in row 3.
  twistAll(record, twistOpen);
  return static_cast<std::int16_t>(found - record.entries.begin());
}

// ---- Writing

void append(std::string* file, OSType type, const char* bytes, Size size) {
  // The size counts the head as well: 16 bytes of contents are written with the size 24.
  const AtomHead head{static_cast<std::uint32_t>(size) + std::uint32_t{sizeof(AtomHead)}, type};
  file->append(reinterpret_cast<const char*>(&head), sizeof head);
  file->append(bytes, static_cast<std::size_t>(size));
}

// What the effect shows, halfway; without a preview of its own there is none.
void appendPreview(const StandardParameterDialogRecord& record, std::string* file) {
  // Both sides of the large picture are four times those of the small one, so shrinking keeps the
  // proportions. If there is no memory for the large world, the effect draws at the small size
  // from the start.
  constexpr Rect large{0, 0, 236, 320}, small{0, 0, 59, 80};
  GWorldPtr world = nullptr;
  Rect bounds = large;
  if (KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0) != noErr) {
    bounds = small;
    if (KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0) != noErr) return;
  }
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&port, &device);
  SetGWorld(world, nullptr);
  EraseRect(&bounds);
  const EffectPreview preview{world, 0x8000};
  PicHandle picture = nullptr;
  if (record.effect && tellEffect(record, dialogDrawPreview, &preview) == noErr) {
    const auto* const pixels = reinterpret_cast<const BitMap*>(*GetPortPixMap(world));
    constexpr std::int16_t dithered = 64, plain = 0;
    // Shrinks within the same world, and before the picture is opened. The picture then records
    // just the plain copy of 80 by 59 pixels below, and not the large drawing.
    CopyBits(pixels, pixels, &bounds, &small, dithered, nullptr);
    picture = OpenPicture(&small);
    if (picture) {
      CopyBits(pixels, pixels, &small, &small, plain, nullptr);
      ClosePicture();
    }
  }
  // The former port must be current again before the world goes, or drawing would continue in a
  // port that no longer exists.
  SetGWorld(port, device);
  DisposeGWorld(world);
  if (!picture) return;
  std::uint32_t date = 0;
  GetDateTime(&date);
  const struct {
    Big<std::uint32_t> date;
    Big<std::uint16_t> version, filler;
    Big<OSType> type;
    Big<std::uint16_t> index, end;
  } note{date, 0, 0, 'PICT', 1, 0};
  // The note is written as it lies in memory, so padding between its fields would end up in the
  // file.
  static_assert(sizeof note == 16);
  append(file, 'pnot', reinterpret_cast<const char*>(&note), sizeof note);
  append(file, 'PICT', reinterpret_cast<const char*>(*picture),
         QRMemGetHandleSize(reinterpret_cast<Handle>(picture)));
  KillPicture(picture);
}

// The whole file is put together in memory first. If the effect cannot give its values, nothing on
// the disk has been touched.
OSErr write(const StandardParameterDialogRecord& record, const FSSpec& file) {
  return withoutExceptions([&]() -> OSErr {
    OwnedContainer values;
    OSErr error = KMNewAtomContainer_priv(values.out());
    if (error != noErr) return error;
    if (record.effect) {
      error = tellEffect(record, effectGetValues, values.operator KMAtomContainer());
    } else {
      // A file saved without an effect still needs this atom, since openSettings turns away a
      // container that lacks it. The 0 leads back to the entry without an effect.
      const Big<OSType> none = 0;
      error = KMInsertChild_priv(values, rootAtom, 'what', 1, 0, sizeof none, &none, nullptr);
    }
    if (error != noErr) return error;
    std::string bytes;
    appendPreview(record, &bytes);
    append(&bytes, settingsType, *KMAtomContainer{values}, QRMemGetHandleSize(values));
    error = FSpCreate(&file, settingsCreator, settingsType, 0);
    const bool isNew = error == noErr;
    // dupFNErr means that the file is there already, and its contents are then replaced.
    if (error != noErr && error != dupFNErr) return error;
    error = FSReplaceData(&file, bytes.data(), static_cast<Size>(bytes.size()), false);
    // Removes a file that was created just above; one that was there before the call is not
    // deleted.
    if (error != noErr && isNew) FSpDelete(&file);
    FilewellInfo info{};
    if (error == noErr && !isNew && FSpGetFInfo(&file, &info) == noErr && info.type != settingsType) {
      info.type = settingsType;  // or it would not be offered to open
      info.creator = settingsCreator;
      error = FSpSetFInfo(&file, &info);
    }
    return error;
  });
}

}  // namespace

OSErr replaceContainer(KMAtomContainer container, KMAtomContainer by) {
  const Size size = QRMemGetHandleSize(by);
  if (const OSErr error = QRMemSetHandleSize(container, size)) return error;
  // Both handles are followed after the resizing, which may move the block.
  std::memcpy(*container, *by, static_cast<std::size_t>(size));
  constexpr std::size_t lockCount = 10;
  // The lock count came along with the copied bytes, but it belongs to the other container; this
  // one starts without locks.
  std::memset(*container + lockCount, 0, 2);
  return noErr;
}

void openSettings(StandardParameterDialogRecord& record) {
  FSSpec file{};
  // The list is looked at after the user has chosen, not before.
  if (!chooseSettingsToOpen(record, &file) || !record.list) return;
  // A file may hold anything: a copy has only what is sound.
  const OwnedHandle stored = readSettings(file);
  OwnedContainer settings;
  if (!stored || KMCopyAtom_priv(stored, rootAtom, settings.out()) != noErr ||
      !KMFindChildByID_priv(settings, rootAtom, 'what', 1, nullptr)) {
    return;
  }
  // The row is looked for before the parameters are replaced, so settings of an effect that is not
  // in the list leave the parameters as they were.
  const std::int16_t row = showRowOf(record, effectOf(settings));
  if (row < 0 || replaceContainer(record.parameters, settings) != noErr) return;
  selectEffectRow(record, row);
  dropError("the panel says that the effect cannot be shown", SelectNewComponent(record, row, false));
}

void saveSettings(StandardParameterDialogRecord& record) {
  constexpr std::int16_t texts = -19099, prompt = 2;
  Str255 message{};
  GetIndString(message, texts, prompt);
  // With no row selected there is no entry, and the proposed name is just the extension.
  const EffectListEntry* const entry = entryOfRow(record, selectedEffectRow(record));
  const Owned<MRStringRef> name = nameFromStored((entry ? entry->name : std::string()) + settingsExtension);
  FSSpec file{};
  // A cancelled panel ends here as quietly as a successful write; just a failed write goes on to
  // the message.
  if (!name || !chooseSettingsToSave(record, message, name, &file) || write(record, file) == noErr) return;
  // The octal 44 is the length byte of the Pascal string, 36 characters. It must change with the
  // text.
  const auto failed = reinterpret_cast<ConstStr255Param>("\44The settings could not be saved now.");
  dropError("there is no other way to tell the user",
            KMStandardParameterDialogDoAction_priv(&record, dialogShowError, failed));
}
