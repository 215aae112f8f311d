/*
 * Creates the reference-counted objects that hold the metadata of a movie, track or media, or of
 * nobody, and hands out what they store. Each object is a data object of the class 'meta' whose
 * private storage is a record with its own mutex, so the class has to be registered before the
 * first object is made. Calls reach the record through a hold, which takes the mutex and then
 * tests that the owner is still there. The 'mdta' container is made only when first asked for, so
 * code here has to expect a record without one. Copies between objects travel as a serialized
 * atom, which is parsed into a new container.
 */
#include "metadata/metadata_object.h"

#include <algorithm>
#include <new>

#include "kinemo/data_objects.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

// The order matters beyond searching: a format's place is its number in an item. 'udta' is number
// 3 for a movie but number 2 for a track, so a number means nothing without the kind of its owner.
constexpr OSType movieFormats[] = {'mdta', 'tnrs', 'udta'};
constexpr OSType trackFormats[] = {'mdta', 'udta'};

// --- The class of data objects

std::int32_t beginContext(KMDataObject, void* data, KMDataObjectPropertyItemSet*, Word) {
  // The storage comes from the data object library, with the size that sizeOfContext gives. The
  // record is therefore constructed in place, and endContext runs its destructor without freeing
  // the memory. Constructing it also creates the mutex, which is why a null mutex is the failure
  // to look for.
  const auto* record = new (data) MetaDataRecord;
  return record->mutex ? noErr : memFullErr;
}
void endContext(KMDataObject, void* data, Word) { static_cast<MetaDataRecord*>(data)->~MetaDataRecord(); }
std::uint32_t sizeOfContext(KMDataObjectPropertyItemSet*, Word) { return sizeof(MetaDataRecord); }

// Answers null for an object of another class, because the data pointer is only fetched after the
// class test. Callers have to test for null before they use the record.
MetaDataRecord* recordOf(KMMetaDataContext metaData) {
  const auto object = reinterpret_cast<KMDataObject>(metaData);
  void* data = nullptr;
  if (KMDataObjectIsMemberOfClass(object, 'meta')) KMDataObjectGetDataPtr(object, &data);
  return static_cast<MetaDataRecord*>(data);
}

// A new object with a container, which may be none.
OSErr newObject(const MetaDataOwner& owner, OwnedContainer container, KMMetaDataContext* metaData) {
  *metaData = nullptr;
  if (!owner.isThere()) return badMetaData;
  KMDataObject object = nullptr;
  if (KMDataObjectCreateInstance(&object, 'meta', nullptr, nullptr) != noErr) return memFullErr;
  *metaData = reinterpret_cast<KMMetaDataContext>(object);
  MetaDataRecord* record = recordOf(*metaData);
  record->owner = owner;
  record->metaData = std::move(container);
  // The container carries its own copy of the owner, so both have to be set wherever a container
  // and a record come together.
  if (record->metaData) record->metaData->owner = owner;
  return noErr;
}

// The object of a movie, track or media, which keeps the first reference.
template <typename Owner>
OSErr copyOwn(Owner owner, OSType kind, OSErr invalidOwner, KMMetaDataContext* metaData) {
  if (!metaData) return noErr;
  *metaData = nullptr;
  if (!isValid(owner)) return invalidOwner;
  // The owner's own field is filled on first use and keeps that reference. The retain below adds a
  // second one for the caller, who has to release it.
  const OSErr error = (*owner)->metaData ? OSErr{noErr} : newObject({owner, kind}, {}, &(*owner)->metaData);
  *metaData = KMMetaDataRetain_priv((*owner)->metaData);
  return error;
}

// The container of the storage format 'mdta', ready to be given away.
OSErr finishedContainer(const MetaDataHold& object, KMMDContainer** container) {
  // The container still belongs to the record, so it may be used only as long as the caller's hold
  // lasts. A record without a container gets a new one here, and the key table is cleaned up
  // before anyone reads the bytes.
  if (object.error != noErr) return object.error;
  const OSErr error = KMMetaDataPrivKMMDGetContainer(*object, container);
  return error == noErr ? KMMetaDataKeyTableCleanup(**container) : error;
}

// Gives an owner's object a copy of another object's container, if that has one.
template <typename Owner>
OSErr copyContainer(KMMetaDataContext from, Owner owner, OSErr (*copyObject)(Owner, KMMetaDataContext*)) {
  // Only the 'mdta' container is copied. A source without an object or without a container is no
  // error and leaves the owner as it was.
  if (!from) return noErr;
  OwnedHandle atom;
  {
    // This scope ends before the other object is locked, so the two locks are never held together
    // here and two opposite copies cannot wait for each other.
    const MetaDataHold source(from);
    if (source.error != noErr || !source->metaData) return source.error;
    OSErr error = KMMetaDataKeyTableCleanup(*source->metaData);
    if (error == noErr) error = KMMDContainerCopyHandle(*source->metaData, &atom);
    if (error != noErr) return error;
  }
  OwnedContainer copy;
  OSErr error = KMMDContainerNewFromHandle(atom, &copy);
  KMMetaDataContext metaData = nullptr;
  if (error == noErr) error = copyObject(owner, &metaData);
  if (error != noErr) return error;
  {
    const MetaDataHold object(metaData);
    copy->owner = object->owner;
    // Replaces whatever container the owner's object had. The release below gives back only the
    // reference that copyObject handed out.
    object->metaData = std::move(copy);
  }
  KMMetaDataRelease_priv(metaData);
  return noErr;
}

OSErr containerFrom(const void* atom, std::uint32_t size, OwnedContainer* container) {
  // No bytes means no container, which is no error: the object starts without one and gets it on
  // first use.
  if (!atom || size == 0) return noErr;
  OwnedHandle copy;
  const OSErr error = QRMemPtrToHand(atom, copy.out(), static_cast<Size>(size));
  return error == noErr ? KMMDContainerNewFromHandle(copy, container) : error;
}

}  // namespace

OSErr registerMetaDataClass() {
  KMDataObjectClassCallbacks callbacks{};
  callbacks.create = beginContext;
  callbacks.finalize = endContext;
  callbacks.instanceSize = sizeOfContext;
  constexpr std::string_view name = "Metadata Context";
  KMDataObjectClass made = nullptr;
  return KMDataObjectRegisterClass(&made, nullptr, 0, 'meta', name.data(), name.size(), 0, &callbacks, {});
}

std::span<const OSType> storageFormatsOf(const MetaDataRecord& record) {
  const OSType owner = record.owner.kind;
  if (owner == 'moov') return movieFormats;
  if (owner == 'trak' || owner == 'mdia') return trackFormats;
  // A table of samples or nobody has no user data, so only 'mdta' is left.
  return std::span(trackFormats).first(1);
}

// The members are set in the order of their declaration, and that order is needed: the lock comes
// from the record, and the owner is tested with the lock held. leaveMetaData takes the same lock,
// so it cannot slip in between the test and the work that follows.
MetaDataHold::MetaDataHold(KMMetaDataContext metaData)
    : record(recordOf(metaData)),
      lock(record ? record->mutex : nullptr),
      error(record && record->owner.isThere() ? noErr : badMetaData) {}

MetaDataLock::MetaDataLock(KMMetaDataContext metaData)
    : hold_([&] {
        MetaDataRecord* const record = recordOf(metaData);
        return record ? record->mutex : nullptr;
      }()) {}

// Takes the plain lock, since whether the owner is there does not matter here. Afterwards each new
// hold on the object of a movie, track or media answers badMetaData, even while clients still keep
// references.
void leaveMetaData(KMMetaDataContext metaData) {
  const MetaDataLock lock(metaData);
  if (MetaDataRecord* const record = recordOf(metaData)) record->owner.leave();
}

KMMetaDataContext KMMetaDataRetain_priv(KMMetaDataContext metaData) { return MRRetain(metaData); }
void KMMetaDataRelease_priv(KMMetaDataContext metaData) { MRRelease(metaData); }

OSErr KMCopyMovieMetaData_priv(Movie movie, KMMetaDataContext* metaData) {
  return copyOwn(movie, 'moov', invalidMovie, metaData);
}
OSErr KMCopyTrackMetaData_priv(Track track, KMMetaDataContext* metaData) {
  return copyOwn(track, 'trak', invalidTrack, metaData);
}
OSErr KMCopyMediaMetaData_priv(Media media, KMMetaDataContext* metaData) {
  return copyOwn(media, 'mdia', invalidMedia, metaData);
}

OSErr KMMetaDataNew_priv(KMMetaDataContext* metaData) {
  return metaData ? newObject({}, {}, metaData) : OSErr{noErr};
}

OSErr KMMetaDataNewFromBufferWithOwner_priv(const void* atom, std::uint32_t size, Word owner,
                                            OSType ownerKind, std::uint32_t, KMMetaDataContext* metaData) {
  if (!metaData) return noErr;
  *metaData = nullptr;
  OwnedContainer container;
  // The atom is parsed before an object is made, so a failure leaves nothing to release and the
  // caller has null.
  const OSErr error = containerFrom(atom, size, &container);
  return error == noErr ? newObject({owner, ownerKind}, std::move(container), metaData) : error;
}
OSErr KMMetaDataNewFromBuffer_priv(const void* atom, std::uint32_t size, std::uint32_t flags,
                                   KMMetaDataContext* metaData) {
  return KMMetaDataNewFromBufferWithOwner_priv(atom, size, {}, 'self', flags, metaData);
}
OSErr KMMetaDataCreateFromBuffer_priv(const void* atom, std::uint32_t size, KMMetaDataContext* metaData) {
  return KMMetaDataNewFromBuffer_priv(atom, size, 0, metaData);
}

OSErr KMMetaDataNewFromKMMetaData_priv(KMMetaDataContext from, KMMetaDataContext* metaData) {
  if (!metaData) return noErr;
  *metaData = nullptr;
  if (!from) return paramErr;
  // The hold lasts until the return, so the source stays locked while its bytes are copied. The
  // new object belongs to nobody, whoever owned the source.
  const MetaDataHold source(from);
  KMMDContainer* container = nullptr;
  const OSErr error = finishedContainer(source, &container);
  if (error != noErr) return error;
  const AtomBuffer atom = container->buffer();
  return KMMetaDataCreateFromBuffer_priv(atom.bytes, atom.limit, metaData);
}

OSErr KMMetaDataGetBytes_priv(KMMetaDataContext metaData, std::uint32_t size, void* buffer,
                              std::uint32_t* actualSize) {
  if (!actualSize && (!buffer || size == 0)) return paramErr;
  if (actualSize) *actualSize = 0;
  const MetaDataHold object(metaData);
  KMMDContainer* container = nullptr;
  const OSErr error = finishedContainer(object, &container);
  if (error != noErr) return error;
  const AtomBuffer atom = container->buffer();
  // A buffer that is too small gets nothing, and the answer is still noErr. With an atom of 120
  // bytes and a buffer of 100, only actualSize tells, by answering 120.
  if (buffer && size >= atom.limit) std::copy_n(atom.bytes, atom.limit, static_cast<char*>(buffer));
  if (actualSize) *actualSize = atom.limit;
  return noErr;
}

OSErr metaDataAtom(KMMetaDataContext metaData, Handle* atom) {
  *atom = nullptr;
  const MetaDataHold object(metaData);
  if (object.error != noErr || !object->metaData) return object.error;
  KMMDContainer& container = *object->metaData;
  // An atom that only says how its items would be named is what a new container begins with.
  const std::uint32_t handler = container.child('hdlr');
  // A container with nothing but its head and perhaps a 'hdlr' child counts as empty. If that
  // child takes 33 bytes, the empty size is the head plus 33; the answer is then noErr with a null
  // atom.
  const std::uint32_t emptySize = std::uint32_t{sizeof(AtomHead)} + (handler ? container.sizeAt(handler) : 0);
  if (container.sizeAt(0) == emptySize) return noErr;
  OSErr error = KMMetaDataKeyTableCleanup(container);
  // Some programs keep a table of keys in the user data too, and know only the first one in a movie.
  KMMDContainer* other = nullptr;
  // An error in getting the other container only skips this step, so owners without 'tnrs' still
  // get their atom.
  if (error == noErr && KMMetaDataPrivTunaraGetContainer(*object, &other) == noErr)
    error = beginWithKeysOf(container, *other);
  // This is the container's own handle and not a copy, so the caller must not dispose of it.
  if (error == noErr) *atom = container.atom;
  return error;
}

OSErr copyMetaDataTo(Movie owner, Movie from) {
  return copyContainer((*from)->metaData, owner, KMCopyMovieMetaData_priv);
}
OSErr copyMetaDataTo(Track owner, Track from) {
  return copyContainer((*from)->metaData, owner, KMCopyTrackMetaData_priv);
}
OSErr copyMetaDataTo(Media owner, Media from) {
  return copyContainer((*from)->metaData, owner, KMCopyMediaMetaData_priv);
}

// --- What the storage formats keep

OSErr KMMetaDataPrivKMMDGetContainer(MetaDataRecord& record, KMMDContainer** container) {
  // Even a call that only reads leaves a container behind in the record.
  if (!record.metaData) {
    if (const OSErr error = KMMDContainerNew('mdta', &record.metaData)) return error;
    record.metaData->owner = record.owner;
  }
  *container = record.metaData.get();
  return noErr;
}

OSErr KMMetaDataPrivUserDataGetContainer(const MetaDataRecord& record, UserData* userData) {
  // The owner is used as it was given, so the caller needs a hold without an error before it asks.
  const Word owner = record.owner.owner;
  switch (record.owner.kind) {
    case 'moov':
      *userData = GetMovieUserData_priv(owner.to<Movie>());
      break;
    case 'trak':
      *userData = GetTrackUserData_priv(owner.to<Track>());
      break;
    case 'mdia':
      *userData = GetMediaUserData_priv(owner.to<Media>());
      break;
    default:
      return badMetaData;
  }
  return *userData ? noErr : memFullErr;
}
