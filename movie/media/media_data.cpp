// The data of media: references, handlers, sizes and chunks.
#include "movie/media_data.h"

#include <algorithm>

#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/media_handlers.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "movie/ask_handler.h"
#include "movie/handles.h"
#include "movie/records.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/named_by_films.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/open/other_formats.h"

namespace {

// What a media says of the place of its data.
struct DataPlace {
  // The error is not passed on: what the handler doesn't fill in stays 0 or empty.
  DataPlace(Media media, std::int16_t index) {
    MediaGetDataRefBlob((*media)->handler, index, dataRef.out(), &type, &attributes);
  }
  // The exclusive or leaves just the attributes that differ, and the mask drops the mark for
  // unresolved data. Two places that differ in that mark alone are equal, so finding or losing a
  // file doesn't count as a change of the media.
  bool operator==(const DataPlace& other) const {
    constexpr std::uint32_t notStored = dataRefWasNotResolved;
    return type == other.type && ((attributes ^ other.attributes) & ~notStored) == 0 &&
           EqualHandles_priv(dataRef, other.dataRef);
  }
  OwnedHandle dataRef;
  OSType type = 0;
  std::uint32_t attributes = 0;
};

}  // namespace

OSErr GetMediaDataRefCount_priv(Media media, std::int16_t* count) {
  return askHandler(media, MediaGetDataRefBlobCount, count);
}

OSErr GetMediaDataRef_priv(Media media, std::int16_t index, Handle* dataRef, OSType* type,
                           std::uint32_t* attributes) {
  // Kept apart from type, which may be null, because the kind of reference is needed below in any
  // case. After an error the caller reads 0, unless the handler had already said a type.
  OSType found = 0;
  const OSErr error = askHandler(media, MediaGetDataRefBlob, index, dataRef, &found, attributes);
  if (type) *type = found;
  // Whoever has the reference may read the data at any time.
  constexpr std::uint8_t isTrue = 1;
  ComponentInstance data = nullptr;
  // The type can be 'hndl' only if a handler has answered, so the media has one to ask here.
  if (error == noErr && dataRef && found == 'hndl' &&
      MediaGetDataHandler((*media)->handler, index, &data) == noErr)
    KMSetComponentProperty(data, 'dhlr', dataHandlerStays, sizeof isTrue, &isTrue);
  if (error == noErr && dataRef) noteWhoNamed(media, index);
  return error;
}

OSErr AddMediaDataRef_priv(Media media, std::int16_t* index, Handle dataRef, OSType type) {
  std::int16_t added = 0;
  // A caller may do without the index, but it is still needed to note below who named the data.
  if (!index) index = &added;
  const OSErr error = changeByHandler(media, MediaAddDataRefBlob, index, dataRef, type);
  if (error == noErr && isMedia(media)) nameByProgram((*media)->handler, *index);
  return error;
}

OSErr SetMediaDataRef_priv(Media media, std::int16_t index, Handle dataRef, OSType type) {
  if (!isValid(media)) return invalidMedia;
  // Must be read before the handler is asked, since the old place can't be had afterwards.
  const DataPlace before(media, index);
  const OSErr error = askHandler(media, MediaSetDataRefBlob, index, dataRef, type);
  if (error != noErr || !isMedia(media)) return error;  // a client who heard of it may have disposed of it
  nameByProgram((*media)->handler, index);
  (*(*media)->track)->stateFlags &= ~trackIsUnresolved;
  // Setting the same reference again leaves the seed alone, so nobody who watches it takes the
  // media for changed.
  if (DataPlace(media, index) != before) BumpMediaSeed_priv(media);
  return noErr;
}

OSErr SetMediaDataRefAttributes_priv(Media media, std::int16_t index, std::uint32_t attributes) {
  if (!isValid(media)) return invalidMedia;
  const DataPlace before(media, index);
  const OSErr error = askHandler(media, MediaSetDataRefBlobAttributes, index, attributes);
  // Only attributes that count in the comparison move the seed. Setting or clearing the mark for
  // unresolved data does not.
  if (error == noErr && DataPlace(media, index) != before) BumpMediaSeed_priv(media);
  return error;
}

OSErr SetMediaDefaultDataRefIndex_priv(Media media, std::int16_t index) {
  if (!isValid(media)) return invalidMedia;
  // 0 and -1 pass without a look at the references and stand for no choice: edits then go to the
  // first one. Others must exist: with two references 1 and 2 are taken, while 3 and -2 give
  // noSuchDataRef.
  if (index != 0 && index != -1) {
    std::int16_t count = 0;
    const auto error = static_cast<OSErr>(MediaGetDataRefBlobCount((*media)->handler, &count));
    if (error != noErr) return recorded(error);
    if (index < 1 || index > count) return recorded(noSuchDataRef);
  }
  (*media)->defaultDataRefIndex = index;
  return noErr;
}

// --- Edits

namespace {

// A default of 0 or -1 becomes 1, and a default of 3 stays 3. Beginning and ending edits both go
// through here, so they meet the same reference as long as the default isn't changed in between.
std::int16_t editedDataRef(Media media) { return std::max<std::int16_t>((*media)->defaultDataRefIndex, 1); }

}  // namespace

OSErr BeginMediaEdits_priv(Media media) {
  if (!isValid(media)) return invalidMedia;
  const std::int16_t index = editedDataRef(media);
  // The handler begins first, and only then is the place of the data examined. When no data
  // handler can be had, the checks are passed over and the edits stand.
  OSErr error = askHandler(media, MediaBeginEdits, index);
  // A movie that was imported begins with the imported file as the place of its new data.
  ComponentInstance data = nullptr;
  if (error == noErr && MediaGetDataHandler((*media)->handler, index, &data) == noErr) {
    FSRef file;
    HandlerStorage storage(data);
    // Each check runs only if those before it passed, so the caller hears of the first obstacle.
    error = recorded(checkIsNotImported(data));
    if (error == noErr) error = recorded(checkIsForMedia(media, index, data));
    if (error == noErr && findFileOf(data, &file) &&
        wasFileReplaced((*(*media)->track)->movie, file, storage))
      error = recorded(fnfErr);  // another program has made its film there since
    // New data would lie where the lost data was.
    if (error == noErr && hasLostData((*(*media)->track)->movie, storage)) error = recorded(eofErr);
    // The handler has already begun, so a refusal has to end its edits again. Otherwise it would
    // stay in them while the media says that it is not being edited.
    if (error != noErr) MediaEndEdits((*media)->handler, index);
  }
  (*media)->editing = error == noErr;
  return error;
}

OSErr EndMediaEdits_priv(Media media) {
  if (!isValid(media)) return invalidMedia;
  (*media)->editing = false;
  // The media counts as no longer edited even if the handler answers with an error here.
  return askHandler(media, MediaEndEdits, editedDataRef(media));
}

// --- Data handlers

ComponentInstance GetMediaDataHandler_priv(Media media, std::int16_t index) {
  ComponentInstance handler = nullptr;
  // Callers get no error code, only null. Who asked is noted only when there is a handler to give.
  if (askHandler(media, MediaGetDataHandler, index, &handler) != noErr) return nullptr;
  noteWhoNamed(media, index);
  return handler;
}

OSErr SetMediaDataHandler_priv(Media media, std::int16_t index, Component component) {
  if (!isValid(media)) return invalidMedia;
  ComponentDescription description{};
  if (const OSErr error = GetComponentInfo(component, &description, nullptr)) return recorded(error);
  if (description.type != 'dhlr') return recorded(unsuitableComponent);
  // An instance, which is no component, has the number of its component there.
  if (Word(description.flagsMask) != Word(component)) return recorded(handlerNotOpened);
  // Closes the new instance on each way out until it is released.
  OwnedInstance instance;
  if (OpenAComponent(component, instance.out()) != noErr) return recorded(handlerNotOpened);
  const OSErr error = askHandler(media, MediaChangeDataHandler, index, ComponentInstance{instance});
  // From here on the media's handler has the instance. Released any earlier, it would stay open
  // after a refusal.
  if (error == noErr) instance.release();
  return error;
}

OSErr GetMediaDataHandlerDescription_priv(Media media, std::int16_t index, OSType* type, Str255 name,
                                          OSType* manufacturer) {
  // Cleared before anything is asked: a media without a handler is no error here, and its caller
  // reads zeros and an empty name.
  store(type, 0);
  store(manufacturer, 0);
  if (name) name[0] = 0;
  if (hasNoHandler(media)) return noErr;
  return askHandler(media, MediaGetDataHandlerDescription, index, type, name, manufacturer);
}

// --- Sizes

namespace {

// The size is cleared before the media is looked at, so after every later error the caller reads
// 0. Both size calls come through here before they ask the handler.
OSErr checkRange(Media media, TimeValue64 start, TimeValue64 duration, std::int64_t* size) {
  if (!size) return recorded(paramErr);
  *size = 0;
  if (!isValid(media)) return invalidMedia;
  if (start < 0) return recorded(noSampleAtTime);
  return duration > (*media)->displayEndTime ? recorded(badDuration) : OSErr{noErr};
}

}  // namespace

OSErr GetMediaDataSize64_priv(Media media, TimeValue start, TimeValue duration, std::int64_t* size) {
  const OSErr error = checkRange(media, start, duration, size);
  return error != noErr ? error : askHandler(media, MediaGetDataSize64, start, duration, size);
}

OSErr GetMediaDataSizeTime64_priv(Media media, TimeValue64 start, TimeValue64 duration, std::int64_t* size) {
  const OSErr error = checkRange(media, start, duration, size);
  return error != noErr ? error : askHandler(media, MediaGetDisplayDataSize64, &start, &duration, size);
}

std::int32_t GetMediaDataSize_priv(Media media, TimeValue start, TimeValue duration) {
  std::int64_t size = 0;
  if (GetMediaDataSize64_priv(media, start, duration, &size) != noErr) return 0;
  // Sizes over 32 bits are cut to the largest number that fits: 3,000,000,000 bytes are told as
  // 2,147,483,647. A 0 can mean an error as well as no data.
  return static_cast<std::int32_t>(std::min<std::int64_t>(size, INT32_MAX));
}

OSErr KMGetMediaSampleSizes_priv(Media media, std::int64_t firstSample, std::int64_t sampleCount,
                                 std::int64_t* totalSize, bool* flag, std::int64_t* firstSampleOut,
                                 std::int64_t* sampleCountOut) {
  std::int64_t size = 0;
  const OSErr error = askHandler(media, MediaSTGetSizeOfSamples64, static_cast<std::int32_t>(firstSample),
                                 static_cast<std::int32_t>(sampleCount), &size);
  // The caller's variables are written only after success and keep their values otherwise.
  if (error != noErr) return error;
  store(totalSize, size);
  store(flag, false);
  // The size is that of the whole range asked for, so its first sample and count go back as they
  // came.
  store(firstSampleOut, firstSample);
  store(sampleCountOut, sampleCount);
  return noErr;
}

// --- Chunks. Handlers answer 32 bits.

std::int32_t KMGetMediaChunkCount_priv(Media media) {
  return countByHandler<std::int32_t>(media, MediaSTGetNumChunks);
}

OSErr KMSampleNumToChunkNum_priv(Media media, std::int64_t sampleNum, std::int64_t* chunkNum,
                                 std::int64_t* firstSampleInChunk, std::int64_t* samplesInChunk) {
  // One answer of the handler holds all three results, so they belong to the same chunk.
  MediaChunkInfo info{};
  const OSErr error =
      askHandler(media, MediaSTSampleNumToChunkInfo, static_cast<std::int32_t>(sampleNum), &info);
  if (error != noErr) return error;
  store(chunkNum, info.chunkNum);
  store(firstSampleInChunk, info.firstSampleNum);
  store(samplesInChunk, info.numberOfSamples);
  return noErr;
}

OSErr KMGetMediaChunkInfo_priv(Media media, std::int64_t chunkNum, std::int64_t* firstSample,
                               std::int64_t* sampleCount, std::int32_t* descriptionIndex,
                               std::int64_t* dataOffset, std::int64_t* dataSize) {
  const auto number = static_cast<std::int32_t>(chunkNum);
  MediaChunkInfo info{};
  OSErr error = askHandler(media, MediaSTChunkNumToChunkInfo, number, &info);
  std::int64_t offset = 0;
  std::int32_t size = 0;
  // Place and size take a second question, which is spared when the caller wants neither. If it
  // fails, nothing is stored, not even what the first one found.
  if (error == noErr && (dataOffset || dataSize)) {
    error = askHandler(media, MediaSTGetChunkOffset64Size, number, &offset, &size);
  }
  if (error != noErr) return error;
  store(firstSample, info.firstSampleNum);
  store(sampleCount, info.numberOfSamples);
  store(descriptionIndex, info.descriptionIndex);
  store(dataOffset, offset);
  store(dataSize, size);
  return noErr;
}

OSErr KMGetMediaChunkDataHandler_priv(Media media, std::int64_t chunkNum, ComponentInstance* dataHandler,
                                      Word reserved1, Word reserved2) {
  if (!isValid(media)) return invalidMedia;
  // Both reserved values must be empty, and the handler is not asked otherwise.
  if (!dataHandler || reserved1 != Word() || reserved2 != Word()) return recorded(paramErr);
  return askHandler(media, MediaSTGetChunkDataHandler, static_cast<std::int32_t>(chunkNum), dataHandler);
}

OSErr SetMediaPreferredChunkSize_priv(Media media, std::int32_t size) {
  // Without a handler there is nobody to keep the size, so this is an error, unlike asking for the
  // description of a data handler.
  if (hasNoHandler(media)) return recorded(mediaTypeMissing);
  return askHandler(media, MediaSetPreferredChunkSize, size, 0);
}

OSErr GetMediaPreferredChunkSize_priv(Media media, std::int32_t* size) {
  if (hasNoHandler(media)) return recorded(mediaTypeMissing);
  return askHandler(media, MediaGetPreferredChunkSize, size, 0);
}
