/*
 * Keeps the list of further inputs of each sequence and tells the codec when their data change. A
 * source has the client's data and, beside it, the data that the codec reads; the two are the same
 * until a conversion exists. With one, new data are either translated at once or marked, and
 * translateChangedSources does the marked ones later. Calls that get only a source first search
 * the lists of all sequences for it, and hold its sequence while they work.
 */
#include <new>
#include <utility>

#include "foundation/mutexes.h"
#include "host/clock.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"

namespace {

// Whoever looks for a source goes through those of all sequences, on any thread: so every change of such a
// list is made under this lock.
MutexHold lockLists() { return MutexHold(InitCodecManager()->sequenceLock); }

// Holds the sequence of a source. Nothing: there is no such source, or its sequence has ended.
KeptSequence keepSequenceOf(const ImageSequenceDataSource* source) {
  const MutexHold hold = lockLists();
  for (ICMSequence sequence = InitCodecManager()->firstSequence; sequence; sequence = sequence->next) {
    for (const ImageSequenceDataSource* other = sequence->sources.first; other; other = other->next) {
      // The given pointer is only compared and not read through, so one that is in no list is
      // refused without touching its memory.
      if (other == source) return keep(sequence);
    }
  }
  return KeptSequence(nullptr);
}

// The source must be out of its list by now. Its copy of the client's description goes here
// because emptySourceConversionFields leaves that one alone.
void dispose(DataSource* source) {
  emptySourceConversionFields(source);
  if (source->copy) QRMemDisposeHandle(reinterpret_cast<Handle>(source->copy));
  delete source;
}

void tellCodec(ICMSequence sequence) {
  if (!sequence->codec) return;
  std::uint32_t flags = 0;
  ImageCodecSourceChanged(sequence->codec, sequence->sources.majorSeed, sequence->sources.minorSeed,
                          firstSource(sequence), &flags);
}

// The seeds go up before the codec is told, since it is handed the sequence's seeds in that call.
void noteChange(DataSource* source) {
  ++source->changeSeed;
  ++source->sequence->sources.minorSeed;
  tellCodec(source->sequence);
}

// A codec that wants the data in another form has to ask anew.
void showClientData(DataSource* source) {
  source->description = source->clientDescription;
  source->data = source->clientData;
  source->dataSize = source->clientDataSize;
}

// One buffer with a use count above 0 is enough to keep the whole queue in use; an empty queue is
// not.
bool isInUse(const ImageDataQueue* queue) {
  for (const ImageDataBuffer* buffer = queue->first; buffer; buffer = buffer->next) {
    if (buffer->useCount > 0) return true;
  }
  return false;
}

}  // namespace

ImageSequenceDataSource* firstSource(ICMSequence sequence) { return sequence->sources.first; }

// Takes one source at a time from the head and disposes of it outside the lock, because that can
// end the sequences of its conversion. The head is read anew on each round.
void disposeSources(ICMSequence sequence) {
  const auto takeOut = [sequence] {
    const MutexHold hold = lockLists();
    DataSource* const first = sequence->sources.first;
    if (first) sequence->sources.first = static_cast<DataSource*>(first->next);
    return first;
  };
  while (DataSource* const source = takeOut()) dispose(source);
}

// Reaches only sources that have a conversion. Those with data are marked for translation and
// their seeds raised, but nothing is translated here and the codec is not called.
void setSourceAccuracy(ICMSequence sequence, std::uint32_t accuracy) {
  for (DataSource* source = sequence->sources.first; source;
       source = static_cast<DataSource*>(source->next)) {
    if (!source->decompression) continue;
    SetDSequenceAccuracy(source->decompression, accuracy);
    if (!source->clientData) continue;
    source->needsTranslation = sequence->sources.haveChanged = true;
    ++source->changeSeed;
    ++sequence->sources.minorSeed;
  }
}

OSErr translateChangedSources(ICMSequence sequence) {
  // The flag for the whole sequence spares the walk through the list when nothing is marked.
  if (!std::exchange(sequence->sources.haveChanged, false)) return noErr;
  for (DataSource* source = sequence->sources.first; source;
       source = static_cast<DataSource*>(source->next)) {
    if (!source->needsTranslation) continue;
    if (const OSErr error = CDSequenceTranslateSource(source)) return error;
    if (sequence->hasEnded) return paramErr;  // and the client's data has gone
  }
  return noErr;
}

OSErr CDSequenceNewDataSource(ICMSequence sequence, ImageSequenceDataSource** out, OSType type,
                              std::int32_t inputNumber, ImageDescriptionHandle description,
                              ICMConvertDataFormatUPP convert, Word refCon) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !out || type == 0) return paramErr;
  // The braces set all fields to zero, and a NULL decompression is what says that the codec reads
  // the client's data as they are.
  auto* source = new (std::nothrow) DataSource{};
  *out = source;
  if (!source) return memFullErr;
  // The size of the part that codecs know, without the fields that DataSource adds.
  source->recordSize = sizeof(ImageSequenceDataSource);
  source->sequence = sequence;
  source->identifier = source;
  source->type = type;
  source->inputNumber = inputNumber;
  source->description = source->clientDescription = description;
  source->changeSeed = 1;
  source->convert = ICMConvertDataFormat;
  // ICMConvertDataFormat takes its reference as a pointer to the base and casts down from there,
  // so the same type has to go in here.
  source->convertRefCon = static_cast<ImageSequenceDataSource*>(source);
  source->clientConvert = convert;
  source->clientRefCon = refCon;
  {
    const MutexHold hold = lockLists();
    source->next = std::exchange(sequence->sources.first, source);
  }
  // The major seed counts sources that come or go, while the minor seed also counts changes of
  // their data.
  ++sequence->sources.majorSeed;
  ++sequence->sources.minorSeed;
  return noErr;
}

OSErr CDSequenceDisposeDataSource(ImageSequenceDataSource* source) {
  const KeptSequence kept = keepSequenceOf(source);
  if (!kept) return paramErr;
  const ICMSequence sequence = source->sequence;
  {
    const MutexHold hold = lockLists();
    if (sequence->sources.first == source) {
      sequence->sources.first = static_cast<DataSource*>(source->next);
    } else {
      // The walk has no test for the end of the list: it relies on keepSequenceOf having found the
      // source there.
      ImageSequenceDataSource* before = sequence->sources.first;
      while (before->next != source) before = before->next;
      before->next = source->next;
    }
  }
  dispose(static_cast<DataSource*>(source));
  ++sequence->sources.majorSeed;
  ++sequence->sources.minorSeed;
  return noErr;
}

// Finding nothing is no error: the result is then noErr with NULL in out. New sources go to the
// front, so of two with the same type and number the later one is found.
OSErr CDSequenceGetDataSource(ICMSequence sequence, ImageSequenceDataSource** out, OSType type,
                              std::int32_t inputNumber) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !out || type == 0) return paramErr;
  ImageSequenceDataSource* source = sequence->sources.first;
  while (source && (source->type != type || source->inputNumber != inputNumber)) source = source->next;
  *out = source;
  return noErr;
}

OSErr CDSequenceSetSourceData(ImageSequenceDataSource* given, const void* data, std::int32_t dataSize) {
  const KeptSequence kept = keepSequenceOf(given);
  if (!kept) return paramErr;
  auto* source = static_cast<DataSource*>(given);
  const ICMSequence sequence = source->sequence;
  source->clientData = data;
  source->clientDataSize = dataSize;
  // Data set directly take the place of a queue.
  source->queue = nullptr;
  source->descriptionSeed = 0;
  OSErr error = noErr;
  if (!source->decompression) {
    showClientData(source);
  } else if (!data) {
    source->data = nullptr;
    // While the sequence is at work the translation cannot wait for translateChangedSources.
    // Otherwise it is put off, and setting data several times before then costs one translation.
    source->dataSize = 0;
  } else if (sequence->isAtWork()) {
    error = CDSequenceTranslateSource(source);
  } else {
    source->needsTranslation = sequence->sources.haveChanged = true;
  }
  // The codec hears of the change even if the translation failed; the client gets the error.
  noteChange(source);
  return error;
}

// For data that the client has altered in place, so pointer and size stay. A source with a queue
// is refused.
OSErr CDSequenceChangedSourceData(ImageSequenceDataSource* source) {
  const KeptSequence kept = keepSequenceOf(source);
  if (!kept || source->queue) return paramErr;
  auto* changed = static_cast<DataSource*>(source);
  if (changed->decompression) {
    changed->needsTranslation = changed->sequence->sources.haveChanged = true;
  } else {
    // This also withdraws what the client's own procedure converted earlier, as that leaves no
    // decompression behind.
    showClientData(changed);
  }
  noteChange(changed);
  return noErr;
}

OSErr CDSequenceSetSourceDataQueue(ImageSequenceDataSource* source, ImageDataQueue* queue) {
  const KeptSequence kept = keepSequenceOf(source);
  if (!kept) return paramErr;
  const ICMSequence sequence = source->sequence;
  // Taking a queue away waits until none of its buffers is in use, and calls CDSequenceBusy on
  // each round. Replacing it by another flushes the sequence instead.
  if (source->queue && !queue) {
    while (!sequence->hasEnded && isInUse(source->queue)) {
      CDSequenceBusy(sequence);
      SleepMicroseconds(500);
    }
  } else if (source->queue && source->queue != queue) {
    CDSequenceFlush(sequence);
  }
  // With the sequence its client may have given up the queues.
  if (sequence->hasEnded) return paramErr;
  // Compares only whether there is a queue. Going from none to one, or back, clears the data, but
  // one queue in place of another leaves them.
  if (!source->queue != !queue) {
    source->clientData = source->data = nullptr;
    source->clientDataSize = source->dataSize = 0;
  }
  source->queue = queue;
  tellCodec(sequence);
  return noErr;
}
