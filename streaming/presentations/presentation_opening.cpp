/*
 * Turns data that a client names into an open conductor for a presentation. A central dispatcher
 * looks at the type: file specs, aliases and atom containers are followed to what they name, types
 * with an importer are first turned into a container, and the rest goes to a conductor. Files and
 * containers can lead back to the dispatcher, so the functions call each other in turn, with a
 * step count that ends the chain. All of them work on the same presentation, which takes one
 * conductor only. A status handler is made beforehand, unless there is one or the flags decline
 * it.
 */
#include <cstring>

#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/files.h"
#include "kinemo/calls/stream_conductor.h"
#include "kinemo/calls/streaming.h"
#include "kinemo/error_numbers.h"
#include "kinemo/status_handlers.h"
#include "streaming/components.h"
#include "streaming/presentations/presentation.h"
#include "streaming/toolkit/files.h"

namespace {

// Data can name further data, such as a file that holds an atom container; but not without end.
constexpr int mostSteps = 16;
// Declared early because openFromContainer and openFromFile call it and are in turn called by it.
OSErr open(Presentation& presentation, OSType type, const void* data, std::int64_t length, int step);

// Only what the client itself hands over may hold addresses. Bytes that were found somewhere hold none, whatever
// is said of them.
bool canLieInBytes(OSType type, std::int64_t length) {
  const bool isAddress = type == 'alis' || type == 'kmac' || type == 'kmat' || type == 'dref';
  // An 'fspc' needs its full length, since open reads a whole FSSpec from the bytes. The
  // comparison is signed, so a negative length fails too.
  return !isAddress && (type != 'fspc' || length >= std::int64_t{sizeof(FSSpec)});
}

Component find(OSType type, OSType subtype) { return FindSpecificComponent(type, subtype, 0, 0, 0); }
Component findConductor(const Presentation& presentation, OSType type) {
  return find(presentation.flags & kmsSends ? 'cons' : 'conr', type);
}

// What the conductor gets that is found for a type.
OSErr openConductor(Presentation& presentation, OSType type, const void* data, std::int64_t length) {
  const Component component = findConductor(presentation, type);
  if (!component) return dataWithoutConductor;
  // A second conductor is refused, not exchanged for the first.
  if (presentation.conductor) return paramErr;
  if (const OSErr error = OpenAComponent(component, presentation.conductor.out())) return error;
  // The conductor gets its notification procedure only with the parameters below, so this notice
  // comes before any that it sends through that.
  presentation.tell(noErr, 'nprs', presentation.id);
  // The data can lie in a local array or a handle that a caller gives up on return, so the
  // conductor may rely on the pointer only during KMSCondInitialize.
  KMSCondInitParams params{type,
                           data,
                           length,
                           presentation.editList,
                           presentation.flags,
                           0,
                           presentation.timeBase,
                           presentation.timeScale,
                           &presentation.mediaParams,
                           presentation.startMode,
                           KMSPresD_ConductorNotification,
                           presentation.id};
  return static_cast<OSErr>(KMSCondInitialize(presentation.conductor, &params));
}

// dataType says how the data is to be read, and atomType which atom beside the header holds it. If
// atomType is 'kmat' without isFurtherData, the conductor gets the 'pres' atom itself. isForHandle
// counts only together with isFurtherData.
struct PresentationHeader {
  static constexpr std::uint32_t isFurtherData = 0x100, isForHandle = 0x200;
  Big<std::uint32_t> flags;
  Big<OSType> dataType, atomType;
};

// Points into the container's own memory, so it holds only while that handle stays locked.
struct AtomData {
  void* bytes = nullptr;
  std::int32_t size = 0;
};
bool findData(KMAtomContainer container, KMAtom parent, OSType type, AtomData* data) {
  const KMAtom atom = KMFindChildByIndex_priv(container, parent, type, 1, nullptr);
  return atom && KMGetAtomDataPtr_priv(container, atom, &data->size, &data->bytes) == noErr;
}

// The presentation keeps the container, in which everything is found.
OSErr openFromContainer(Presentation& presentation, KMAtomContainer container, KMAtom parent, int step) {
  const KMAtom atom = container ? KMFindChildByIndex_priv(container, parent, 'pres', 1, nullptr) : 0;
  if (!atom) return unknownStreamData;
  OwnedContainer copy;
  // Copied from the root even if parent lies deeper. When containers are nested, each step
  // replaces the copy before it, so the last one reached stays.
  if (const OSErr error = KMCopyAtom_priv(container, rootAtom, copy.out())) return error;
  presentation.atoms.reset(copy.release());

  // The pointers from findData lead into this handle, which must not move until the nested call
  // that reads them has returned.
  const HandleLock lock(container);
  AtomData head, data;
  // The size is compared as an int: against an unsigned sizeof, a negative size would turn into a
  // large number and pass.
  if (!findData(container, atom, 'phdr', &head) || head.size < int{sizeof(PresentationHeader)}) {
    return unknownStreamData;
  }
  const PresentationHeader header = *static_cast<const PresentationHeader*>(head.bytes);
  const bool isFurtherData = header.flags & PresentationHeader::isFurtherData;
  if (header.atomType == 'kmat' && !isFurtherData) {
    // The same layout that open reads for 'kmat': the container first, then the atom.
    const Word pair[] = {container, atom};
    return openConductor(presentation, header.dataType, pair, sizeof pair);
  }
  if (!findData(container, atom, header.atomType, &data)) return unknownStreamData;
  const bool isForHandle = isFurtherData && header.flags & PresentationHeader::isForHandle;
  // With isForHandle, the bytes of an alias or container are copied into a new handle below, so
  // nothing in them is taken for an address. Without it canLieInBytes refuses them, and it refuses
  // 'kmat' either way.
  const bool isHandle = isForHandle && (header.dataType == 'alis' || header.dataType == 'kmac');
  if (!isHandle && !canLieInBytes(header.dataType, data.size)) return unknownStreamData;
  if (!isFurtherData) return openConductor(presentation, header.dataType, data.bytes, data.size);
  OwnedHandle inHandle;
  if (isForHandle) {
    if (const OSErr error = QRMemPtrToHand(data.bytes, inHandle.out(), data.size)) return error;
    data.bytes = Handle{inHandle};
  }
  return open(presentation, header.dataType, data.bytes, data.size, step);
}

// Works byte by byte from the top and changes only A to Z: 'Mp3 ' is 0x4D703320 and becomes
// 0x6D703320, 'mp3 '.
OSType inSmallLetters(OSType type) {
  OSType small = 0;
  for (int shift = 24; shift >= 0; shift -= 8) {
    const OSType letter = type >> shift & 0xFF;
    small = small << 8 | (letter >= 'A' && letter <= 'Z' ? letter - 'A' + 'a' : letter);
  }
  return small;
}

OSErr openFromFile(Presentation& presentation, const FSSpec& file, int step) {
  const auto canBeOpened = [&](OSType type) {
    return type && (find('simp', type) || findConductor(presentation, type));
  };
  OSType type = 0;
  // Three types are tried in turn: the extension as written, the extension in small letters, and
  // the type in the file's info. One counts only if it has an importer or a conductor for the
  // presentation's direction; 0 does not count.
  dropError("it has none then", GetFileExtension(&file, &type));
  if (!canBeOpened(type)) type = inSmallLetters(type);
  FilewellInfo info{};
  if (!canBeOpened(type)) type = FSpGetFInfo(&file, &info) == noErr ? OSType{info.type} : 0;
  if (!canBeOpened(type)) return unknownStreamData;

  std::int16_t fork = 0;
  if (const OSErr error = FSpOpenDF(&file, openForReading, &fork)) return error;
  std::int64_t size = 0;
  OSErr error = FSGetForkSize(fork, &size);
  OwnedHandle contents;
  if (error == noErr) contents.reset(QRMemNewHandle(static_cast<Size>(size), &error));
  Size read = 0;
  if (error == noErr)
    error = FSReadFork(fork, fromStart, 0, static_cast<Size>(size), *Handle{contents}, &read);
  // Closed before the error is looked at, so that a failed size, allocation or read does not leave
  // the fork open.
  FSCloseFork(fork);
  if (error != noErr) return error;
  // The type came from the file's name or info, so a file marked 'alis' must not have its contents
  // used as a handle.
  if (!canLieInBytes(type, size)) return unknownStreamData;
  const HandleLock lock(contents);
  return open(presentation, type, *Handle{contents}, size, step);
}

OSErr openWithImporter(Presentation& presentation, OSType type, const void* data, std::int64_t length,
                       int step) {
  OwnedInstance importer;
  OwnedContainer container;
  // The importer takes the length in 32 bits, so a larger one would be cut short by the cast
  // below.
  if (length < 0 || length > UINT32_MAX) return unknownStreamData;
  OSErr error = OpenADefaultComponent('simp', type, importer.out());
  if (error != noErr) return error;
  error = static_cast<OSErr>(
      KMSImporterNewAtomContainerFromData(importer, type, data, static_cast<std::uint32_t>(length),
                                          presentation.flags & (kmsSends | kmsReceives), container.out()));
  // Closed here and not on return, because openFromContainer can lead to further importers, which
  // would otherwise be open all at once.
  importer.reset();
  return error != noErr ? error : openFromContainer(presentation, container, rootAtom, step);
}

OSErr open(Presentation& presentation, OSType type, const void* data, std::int64_t length, int step) {
  // The first call arrives with 0 and counts as step 1. The sixteenth nested call still goes
  // through, and the seventeenth fails, which also ends a file that names itself.
  if (!data || ++step > mostSteps) return unknownStreamData;
  if (type == 'fspc') return openFromFile(presentation, *static_cast<const FSSpec*>(data), step);
  if (type == 'alis') {
    FSSpec file;
    bool hasChanged = false;
    const Handle alias = static_cast<Handle>(const_cast<void*>(data));
    const OSErr error = ResolveAlias(nullptr, alias, &file, &hasChanged);
    return error != noErr ? error : openFromFile(presentation, file, step);
  }
  if (type == 'kmac') {
    // The pointer itself is the handle here, while for 'kmat' it points to two words.
    return openFromContainer(presentation, static_cast<Handle>(const_cast<void*>(data)), rootAtom, step);
  }
  if (type == 'kmat') {
    const Word* const pair = static_cast<const Word*>(data);
    return openFromContainer(presentation, pair[0].to<KMAtomContainer>(), pair[1].to<KMAtom>(), step);
  }
  // If a type has both an importer and a conductor, the importer goes first.
  if (find('simp', type)) return openWithImporter(presentation, type, data, length, step);
  return openConductor(presentation, type, data, length);
}

OSErr makeStatusHandler(Presentation& presentation) {
  presentation.sendsMediaParams = true;
  KMSStatusHandler handler = 0;
  if (const OSErr error = KMSStatusHNewHandlerWithPres(presentation.id, presentation.editList, 0, &handler)) {
    return error;
  }
  // Must be stored before the update, which takes the handler from the presentation and does
  // nothing if it is 0.
  presentation.statusHandler = handler;
  presentation.ownsStatusHandler = handler != 0;
  KMSPresDUpdateStatusHandler(presentation);
  return noErr;
}

}  // namespace

OSErr KMSPresD_OpenConductorFromData(Presentation& presentation, OSType type, const void* data,
                                     std::int64_t length) {
  // If a status handler is wanted but cannot be made, no data is opened.
  if (!presentation.statusHandler && !(presentation.flags & kmsNoStatusHandler)) {
    if (const OSErr error = makeStatusHandler(presentation)) return error;
  }
  return open(presentation, type, data, length, 0);
}
