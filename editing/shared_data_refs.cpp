#include "editing/shared_data_refs.h"

#include "host/counting.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/media_data.h"
#include "kinemo/own_plug_ins/refused_data.h"
#include "movie/handles.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "moviefile/held_files.h"

namespace {

// Also when there is one of the same name.
OSErr addAnotherDataRef(ComponentInstance media, Handle dataRef, OSType type, std::int16_t* index) {
  std::int16_t count = 0;
  MediaGetDataRefBlobCount(media, &count);
  OwnedHandle unique;
  OSErr error = QRMemPtrToHand(&count, unique.out(), sizeof count);
  if (error == noErr) error = static_cast<OSErr>(MediaAddDataRefBlob(media, index, unique, type));
  return error == noErr ? static_cast<OSErr>(MediaSetDataRefBlob(media, *index, dataRef, type)) : error;
}

// Also when there is one of the same name that leads to another file, or whose clip is missing. One that leads nowhere will
// do.
OSErr addDataRef(ComponentInstance media, Handle dataRef, OSType type, std::int16_t* index,
                 bool isMissing = false) {
  std::int16_t before = 0, after = 0;
  MediaGetDataRefBlobCount(media, &before);
  const auto error = static_cast<OSErr>(MediaAddDataRefBlob(media, index, dataRef, type));
  MediaGetDataRefBlobCount(media, &after);
  if (error != noErr || after > before) return error;
  const bool isOther = !isMissing && dataAttributesOf(media, *index) & dataRefWasNotResolved;
  if (!isOther && !dataSourceOf(media, *index)) return error;
  return addAnotherDataRef(media, dataRef, type, index);
}

// What was refused leads nowhere here either, but keeps its name for the film's own file: see refused_data.h.
OSErr shareRefused(const RefusedData& refused, ComponentInstance to, std::int16_t* there) {
  std::int16_t count = 0;
  MediaGetDataRefBlobCount(to, &count);
  for (const std::int16_t i : upTo(count)) {
    const RefusedData known = refusedDataOf(to, i);
    if (known.dataRef && known.type == refused.type && known.filmFile == refused.filmFile &&
        EqualHandles_priv(known.dataRef, refused.dataRef)) {
      *there = i;
      return noErr;
    }
  }
  OSErr error = noErr;
  const OwnedHandle nothing(QRMemNewHandle(0, &error));
  if (error == noErr) error = addAnotherDataRef(to, nothing, 'null', there);
  if (error == noErr)
    error = static_cast<OSErr>(MediaSetDataRefBlobAttributes(to, *there, dataRefWasNotResolved));
  return error == noErr ? static_cast<OSErr>(MediaSetPrivateInfo(to, mediaDataIsRefused, *there, &refused))
                        : error;
}

OSErr findOrAddDataRef(ComponentInstance from, std::int16_t index, ComponentInstance to,
                       std::int16_t* there) {
  if (const RefusedData refused = refusedDataOf(from, index); refused.dataRef)
    return shareRefused(refused, to, there);
  const std::uint32_t attributes = dataAttributesOf(from, index);
  OwnedHandle dataRef;
  OSType type = 0;
  auto error = static_cast<OSErr>(MediaGetDataRefBlob(from, index, dataRef.out(), &type, nullptr));
  if (error != noErr) return error;
  if (attributes & dataRefWasNotResolved) {
    // Its name may lead to another file. A new track has it already, but not the marks.
    error = addDataRef(to, dataRef, type, there, true);
    if (error == noErr) shareMarks(from, index, to, *there);
    return error == noErr ? static_cast<OSErr>(MediaSetDataRefBlobAttributes(to, *there, attributes)) : error;
  }
  const std::int32_t source = dataSourceOf(from, index);
  if (!source) return static_cast<OSErr>(MediaAddDataRefBlob(to, there, dataRef, type));
  std::int16_t count = 0;
  MediaGetDataRefBlobCount(to, &count);
  for (const std::int16_t i : upTo(count)) {
    if (dataSourceOf(to, i) == source && haveSameClip(from, index, to, i)) {
      *there = i;
      return noErr;
    }
  }
  if (const OSErr failed = addDataRef(to, dataRef, type, there)) return failed;
  error = dataSourceOf(to, *there) == source ? OSErr{noErr} : readFromSource(to, *there, source);
  // A new track already has the name, which leads nowhere when the file was deleted. Of a clip that is there the marks of the
  // copied part tell more.
  if (error == noErr && hasChangedClip(from, index)) shareMarks(from, index, to, *there);
  return error;
}

}  // namespace

OSErr shareDataRef(ComponentInstance from, std::int16_t index, ComponentInstance to, std::int16_t* there) {
  std::int16_t before = 0;
  MediaGetDataRefBlobCount(to, &before);
  const OSErr error = findOrAddDataRef(from, index, to, there);
  if (error == noErr && *there > before) copyNaming(from, index, to, *there);
  return error;
}

void followSharedClips(Media from, const std::set<std::int16_t>& dataRefs, Media to) {
  std::set<std::int32_t> sources;
  for (const std::int16_t i : dataRefs) sources.insert(dataSourceOf((*from)->handler, i));
  sources.erase(0);  // nobody else writes there
  for (const Media media : {from, to}) {
    const ComponentInstance handler = (*media)->handler;
    bool hasAnyChanged = false;
    std::int16_t count = 0;
    MediaGetDataRefBlobCount(handler, &count);
    for (const std::int16_t i : upTo(count)) {
      if (sources.contains(dataSourceOf(handler, i))) hasAnyChanged |= hasChangedClip(handler, i);
    }
    if (hasAnyChanged) followClips(media);
  }
}
