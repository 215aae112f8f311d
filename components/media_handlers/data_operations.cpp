// Data references, data handlers and chunks.
#include <algorithm>
#include <cstring>
#include <utility>

#include "handler.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/media_data.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "kinemo/own_plug_ins/damaged_tables.h"
#include "kinemo/own_plug_ins/media_copies.h"
#include "played_data.h"
#include "shared/whole_call.h"

namespace {

// --- Data references

OSErr getDataRef(MediaHandler* handler, std::int16_t index, Handle* dataRef, OSType* type,
                 std::uint32_t* attributes) {
  return handler->data().getCurrent(index, dataRef, type, attributes);
}

// The store is told that its frames changed only after the reference was really replaced, so a
// refused call leaves what was known about them alone.
OSErr setDataRef(MediaHandler* handler, std::int16_t index, Handle dataRef, OSType type) {
  const OSErr error = handler->data().set(index, dataRef, type);
  if (error == noErr) handler->store->framesChanged();
  return error;
}

// Unlike setDataRef() this leads to no framesChanged().
OSErr setDataRefAttributes(MediaHandler* handler, std::int16_t index, std::uint32_t attributes) {
  return handler->data().setAttributes(index, attributes);
}

OSErr getDataRefCount(MediaHandler* handler, std::int16_t* count) {
  store(count, handler->data().count());
  return noErr;
}

// A file of this machine may be yet to be made; what lies on a server is there.
OSErr addDataRef(MediaHandler* handler, std::int16_t* index, Handle dataRef, OSType type) {
  // The caller's index is written before the error is looked at, so after a failure it gets this 0
  // unless add() put something else there.
  std::int16_t added = 0;
  const OSErr error = handler->data().add(dataRef, type, &added);
  store(index, added);
  if (error != noErr || type != 'url ') return error;
  // The prefix matches "https" as well as "http". By now the reference is already added, so the
  // answer is noErr whatever becomes of holdFile().
  if (bytesIn(dataRef).starts_with("http")) handler->data().holdFile(added);
  return noErr;
}

OSErr compareDataRef(MediaHandler* handler, std::int16_t index, Handle dataRef, OSType type, bool* same) {
  if (!same) return paramErr;
  return handler->data().isSame(index, dataRef, type, same);
}

// Asked when a file of this name was found in another place.
OSErr isDataRefOK(MediaHandler* handler, std::int16_t index, Handle alias, bool* isOK) {
  // Both pointers are needed: the alias is what gets compared, and the answer has nowhere else to
  // go.
  if (!alias || !isOK) return paramErr;
  *isOK = handler->data().isFileWith(handler->samples().endOfData(index), alias);
  return noErr;
}

// Moves the samples of a clip and its marks together. Media that share samples have one store, and
// the first in its list does the work for them; the others answer noErr, as the same stretches
// would otherwise be moved once for each media.
OSErr moveClip(MediaHandler* handler, std::int16_t index, const MovedClip& clip) {
  // Each media of the film is told, also those that share their samples.
  if (handler->store->media.front() != handler->media) return noErr;
  // The new marks are worked out from the state before the move and kept aside here. They replace
  // the old ones after moveData() has succeeded, so an error in either step returns with the old
  // marks still set.
  ClipMarks marks;
  OSErr error = handler->data().getMovedMarks(index, clip, &marks);
  if (error == noErr) error = handler->samples().moveData(index, clip.stretches);
  if (error != noErr) return error;
  handler->data().setMovedMarks(index, std::move(marks));
  handler->store->framesChanged();
  return noErr;
}

// What second holds depends on the selector: a Handle, a pointer to a struct, or a pointer to a
// 64-bit number. Caller and case must agree on it, since nothing here can check the type.
OSErr setPrivateInfo(MediaHandler* handler, OSType what, std::int32_t value, Word second) {
  const auto index = static_cast<std::int16_t>(value);
  // Formed for all selectors but read for mediaDataIsStoredIn alone, where null has a meaning: it
  // passes on nullopt instead of a number.
  const auto* const file = second.to<const std::uint64_t*>();
  switch (what) {
    case mediaDataCopies:
      return handler->data().setCopies(index, second.to<Handle>());
    case mediaDataIsStoredIn:
      return handler->data().setStoredIn(index, file ? std::optional(*file) : std::nullopt);
    case mediaDataIsRefused:
      // The braces give both branches of the conditional the type OSErr.
      return second ? handler->data().refuse(index, *second.to<const RefusedData*>()) : OSErr{paramErr};
    case mediaFileNaming:
      return second ? handler->data().setNaming(index, *second.to<const FileNaming*>()) : OSErr{paramErr};
    case mediaDataIsFlushed:
      return handler->data().flush(index);
    case mediaDataMarks:
      // An index without marks is passed over and still gives noErr, while getPrivateInfo()
      // answers noSuchDataRef for it.
      if (ClipMarks* const marks = handler->data().marks(index))
        marks->set(rowsIn<const ClipMark>(second.to<Handle>()));
      return noErr;
    case mediaDataHasMoved:
      return second ? moveClip(handler, index, *second.to<const MovedClip*>()) : OSErr{paramErr};
    case mediaLosesSamples:
      handler->samples().keepTables({}, true);
      return noErr;
    default:
      return noErr;  // the others are about pictures
  }
}
// Each answer is written through second, whose type follows from the selector, so null is refused
// before anything else. A selector that is not known here gives paramErr, whereas setPrivateInfo()
// lets it pass with noErr.
OSErr getPrivateInfo(MediaHandler* handler, OSType what, std::int32_t value, Word second) {
  const auto index = static_cast<std::int16_t>(value);
  if (!second) return paramErr;
  // These two answers depend on where the clip is, so the search for it has to come before the
  // branches that read them.
  if (what == mediaDataIsOther || what == mediaDataIsCutShort) handler->data().lookForClip(index);
  if (what == mediaDataCopies) {
    *second.to<Handle*>() = handler->data().copies(index);
  } else if (what == mediaDataIsRefused) {
    *second.to<RefusedData*>() = handler->data().refused(index);
  } else if (what == mediaFileNaming) {
    *second.to<FileNaming*>() = handler->data().naming(index);
  } else if (what == mediaDataNeedsCopy) {
    *second.to<bool*>() = handler->data().needsCopy(index);
  } else if (what == mediaDataIsOther) {
    *second.to<bool*>() = handler->data().isOther(index);
  } else if (what == mediaDataIsCutShort) {
    *second.to<bool*>() = handler->data().isCutShort(index);
  } else if (what == mediaDataHasChanged) {
    *second.to<bool*>() = handler->data().hasChanged(index);
  } else if (what == mediaDataIsBack) {
    // The count itself is dropped. The call comes first because the next line should judge the
    // data as it is now.
    handler->data().timesGrown();
    *second.to<bool*>() = !handler->data().wasAllMissing() && findPlayedData(handler) != FoundData::none;
  } else if (what == mediaFileLikeness) {
    // This struct goes both ways: the caller fills in the alias, and the answer is put beside it.
    auto* const file = second.to<FileLikeness*>();
    file->answer = handler->data().compareWithFile(index, file->alias);
  } else if (what == mediaDataHasMoved) {
    // Here the error of the search is handed on, unlike in the branches that end in the common
    // noErr.
    return handler->data().findMovedClip(index, second.to<MovedClip*>());
  } else if (what == mediaClipIsLost) {
    *second.to<LostClip*>() = handler->data().findLost(index);
  } else if (what == mediaDataMarks) {
    const ClipMarks* const marks = handler->data().marks(index);
    if (!marks) return noSuchDataRef;
    // The marks are copied as plain rows, one behind the other, which is the form that
    // setPrivateInfo() reads back with rowsIn(). The size is in bytes: three marks take 3 *
    // sizeof(ClipMark).
    return QRMemPtrToHand(marks->all().data(), second.to<Handle*>(),
                          static_cast<Size>(marks->all().size() * sizeof(ClipMark)));
  } else if (what == mediaDataIsPlayed) {
    *second.to<std::vector<bool>*>() = playedData(handler);
  } else if (what == mediaLosesSamples) {
    // For this selector value is a flag and no index. With samples lacking and stored tables
    // present, 0 answers false and 1 answers true; without stored tables both answer true. If no
    // sample is lacking, the answer is false either way.
    const Samples& samples = handler->samples();
    *second.to<bool*>() = samples.lackSome() && (value != 0 || samples.storedTables().empty());
  } else {
    return paramErr;
  }
  return noErr;
}

// --- Data handlers

OSErr beginEdits(MediaHandler* handler, std::int16_t index) { return handler->data().beginEdits(index); }
OSErr endEdits(MediaHandler* handler, std::int16_t index) { return handler->data().endEdits(index); }

OSErr getDataHandler(MediaHandler* handler, std::int16_t index, ComponentInstance* instance) {
  return handler->data().handler(index, instance);
}

OSErr changeDataHandler(MediaHandler* handler, std::int16_t index, ComponentInstance instance) {
  const OSErr error = handler->data().setHandler(index, instance);
  if (error == noErr) handler->store->framesChanged();
  return error;
}

// Type, name and manufacturer are those of the component behind the data handler. They are written
// after both calls have succeeded, so an error leaves the caller's variables untouched.
OSErr getDataHandlerDescription(MediaHandler* handler, std::int16_t index, OSType* type, unsigned char* name,
                                OSType* manufacturer) {
  ComponentInstance instance;
  OSErr error = handler->data().handler(index, &instance);
  if (error) return error;
  ComponentDescription description{};
  // Begins empty, and GetComponentInfo() makes it as large as the name needs. OwnedHandle frees it
  // on each way out.
  const OwnedHandle text(QRMemNewHandle(0));
  error = GetComponentInfo(instance, &description, text);
  if (error) return error;
  store(type, description.subtype);
  store(manufacturer, description.manufacturer);
  // The name is a Pascal string, a length byte followed by the text, and is copied whole. The
  // caller's buffer must have room for it, which can be up to 256 bytes.
  if (name) std::memcpy(name, *Handle{text}, static_cast<std::size_t>(QRMemGetHandleSize(text)));
  return noErr;
}

// --- Chunks

OSErr setPreferredChunkSize(MediaHandler* handler, std::int32_t size, Word) {
  // A chunk of no bytes, or fewer, is refused, and the size set before stays.
  if (size < 1) return paramErr;
  handler->samples().setPreferredChunkSize(size);
  return noErr;
}

OSErr getPreferredChunkSize(MediaHandler* handler, std::int32_t* size, Word) {
  store(size, handler->samples().preferredChunkSize());
  return noErr;
}

OSErr getChunkCount(MediaHandler* handler, std::int32_t* count) {
  store(count, handler->samples().chunks().size());
  return noErr;
}

// Chunks are numbered from 1, but the vector counts from 0: of three chunks, 1 to 3 lead to
// elements 0 to 2, while 0 and 4 give null. The pointer leads into the vector of the samples, so
// use it before anything can change the chunks.
const Chunk* findChunk(MediaHandler* handler, std::int64_t number) {
  const std::vector<Chunk>& chunks = handler->samples().chunks();
  const bool isThere = number >= 1 && static_cast<std::size_t>(number) <= chunks.size();
  return isThere ? &chunks[static_cast<std::size_t>(number - 1)] : nullptr;
}

OSErr getChunkInfo(MediaHandler* handler, std::int32_t number, MediaChunkInfo* info) {
  const Chunk* chunk = findChunk(handler, number);
  if (!chunk) return noSuchSample;
  *info = {number, static_cast<std::int32_t>(chunk->firstSample),
           static_cast<std::int32_t>(chunk->sampleCount), chunk->description};
  return noErr;
}

// Goes through the chunk's number, so a number that findChunk() doesn't know ends in noSuchSample
// here too.
OSErr getChunkInfoOfSample(MediaHandler* handler, std::int32_t sampleNum, MediaChunkInfo* info) {
  return getChunkInfo(handler, static_cast<std::int32_t>(handler->samples().chunkOf(sampleNum)), info);
}

// The offset has 64 bits, as data can lie beyond the first 2 GB of a file.
OSErr getChunkOffset(MediaHandler* handler, std::int32_t number, std::int64_t* offset, std::int32_t* size) {
  const Chunk* chunk = findChunk(handler, number);
  if (!chunk) return noSuchSample;
  store(offset, chunk->offset);
  store(size, chunk->size);
  return noErr;
}

// A chunk doesn't name its data reference itself. It has the number of a sample description, whose
// dataRefIndex says which data handler reads the chunk.
OSErr getChunkDataHandler(MediaHandler* handler, std::int32_t number, ComponentInstance* instance) {
  const Chunk* chunk = findChunk(handler, number);
  if (!chunk) return noSuchSample;
  SampleDescriptionHandle description = nullptr;
  const OSErr error = KMSampleTableCopySampleDescription(handler->samples().table(), chunk->description,
                                                         nullptr, &description);
  if (error) return error;
  // The description is a copy that belongs to this function. It is freed after the return
  // expression has been evaluated, so dataRefIndex can still be read there.
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  return handler->data().handler((*description)->dataRefIndex, instance);
}

// Pairs each selector with its function. The receive templates take their parameters from the
// function's signature, so a changed signature changes what is expected of the caller.
constexpr ComponentOperation dataCalls[] = {
    {MediaSetPreferredChunkSizeSelector, receiveCall<setPreferredChunkSize>},
    {MediaGetDataRefBlobSelector, receiveCall<getDataRef>},
    {MediaSetDataRefBlobSelector, receiveCall<setDataRef>},
    {MediaSetDataRefBlobAttributesSelector, receiveCall<setDataRefAttributes>},
    {MediaSetPrivateInfoSelector, receiveCall<setPrivateInfo>},
    {MediaGetPrivateInfoSelector, receiveCall<getPrivateInfo>},
    {MediaGetDataRefBlobCountSelector, receiveCall<getDataRefCount>},
    {MediaBeginEditsSelector, receiveCall<beginEdits>},
    {MediaEndEditsSelector, receiveCall<endEdits>},
    {MediaIsDataRefOKSelector, receiveCall<isDataRefOK>},
    {MediaCompareDataRefBlobSelector, receiveCall<compareDataRef>},
    {MediaGetDataHandlerSelector, receiveWhole<getDataHandler>},
    {MediaChangeDataHandlerSelector, receiveCall<changeDataHandler>},
    {MediaGetDataHandlerDescriptionSelector, receiveCall<getDataHandlerDescription>},
    {MediaGetPreferredChunkSizeSelector, receiveCall<getPreferredChunkSize>},
    {MediaAddDataRefBlobSelector, receiveCall<addDataRef>},
    {MediaSTGetNumChunksSelector, receiveCall<getChunkCount>},
    {MediaSTSampleNumToChunkInfoSelector, receiveWhole<getChunkInfoOfSample>},
    {MediaSTChunkNumToChunkInfoSelector, receiveWhole<getChunkInfo>},
    {MediaSTGetChunkDataHandlerSelector, receiveWhole<getChunkDataHandler>},
    {MediaSTGetChunkOffset64SizeSelector, receiveCall<getChunkOffset>},
};

}  // namespace

// With constinit the table is ready before any code runs at start-up, so static objects elsewhere
// can use it in any order.
constinit const Operations dataOperations = dataCalls;
