// Memory in which a codec wants data to lie.
#include <utility>

#include "foundation/live_set.h"
#include "foundation/mutexes.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

struct CodecMemory : KeptRecord {
  CodecMemory* next = nullptr;
  void* memory = nullptr;
  ComponentInstance codec = nullptr;
  ICMMemoryDisposedUPP memoryGone = nullptr;  // until the client has been told
  Word refCon;
  ICMSequence sequence = nullptr;  // NULL when it has ended
  bool isGoing = false;            // the client is just being told
};

namespace {

// Codecs may report memory twice, or when it was given back long ago.
constinit LiveSet<CodecMemory> memories;

// Codecs take memory back on threads of their own, also while a sequence ends.
KMMLMutex* listLock() { return InitCodecManager()->sequenceLock; }

void unlink(CodecMemory* memory) {
  const MutexHold hold(listLock());
  const ICMSequence sequence = std::exchange(memory->sequence, nullptr);
  if (!sequence) return;
  CodecMemory** link = &sequence->codecMemory;
  while (*link != memory) link = &(*link)->next;
  *link = memory->next;
}

void forget(CodecMemory* memory) {
  unlink(memory);
  if (memories.remove(memory)) letGo(memory);
}

// Called by the codec when it takes memory back.
ComponentResult memoryWasDisposed(Word address, Word reference) {
  const Kept<CodecMemory> memory = memories.find(reference.to<CodecMemory*>());
  if (!memory) return noErr;
  ICMMemoryDisposedUPP memoryGone = nullptr;
  {
    const MutexHold hold(listLock());
    memory->isGoing = true;
    std::swap(memoryGone, memory->memoryGone);
  }
  if (memoryGone) memoryGone(address, memory->refCon);
  // The client may have ended the sequence meanwhile.
  forget(memory.get());
  return noErr;
}

// Has the codec make memory, which it may take back at any time. `make` notes the address in the record.
template <typename Make>
OSErr newMemory(ICMSequence sequence, ICMMemoryDisposedUPP memoryGone, Word refCon, Make make, void** out) {
  auto* const made = makeRecord<CodecMemory>();
  if (!made) return memFullErr;
  if (!memories.add(made)) {
    letGo(made);
    return memFullErr;
  }
  const Kept<CodecMemory> memory(made);
  memory->codec = sequence->codec;
  memory->memoryGone = memoryGone;
  memory->refCon = refCon;
  memory->sequence = sequence;
  {
    const MutexHold hold(listLock());
    memory->next = std::exchange(sequence->codecMemory, made);
  }
  const auto error = static_cast<OSErr>(make(made));
  *out = memory->memory;
  if (error != noErr) forget(made);
  return error;
}

// The pixels between two stages have gone, because a display has changed perhaps.
ComponentResult bufferIsGone(Word, Word reference) {
  const auto stage = reference.to<ICMSequence>();
  const KeptSequence kept = keepKnown(stage);
  if (!kept) return noErr;
  ICMSequence root = stage;
  while (root->parent) root = root->parent;
  WaitSequenceDone(root->codec, root, true);
  stage->bufferKind = BufferKind::own;  // nobody gives that memory back
  RemoveBandWorld(stage);
  root->changes |= mustChooseCodec;
  return noErr;
}

}  // namespace

OSErr CDSequenceNewMemory(ICMSequence sequence, void** out, std::int32_t size, std::uint32_t use,
                          ICMMemoryDisposedUPP memoryGone, Word refCon) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !out || !memoryGone) return paramErr;
  if (!sequence->codec || !CallComponentCanDo(sequence->codec, ImageCodecNewMemorySelector)) {
    return unimplementedEntry;
  }
  const auto make = [&](CodecMemory* memory) {
    return ImageCodecNewMemory(memory->codec, &memory->memory, size, use, Word(memoryWasDisposed), memory);
  };
  return newMemory(sequence, memoryGone, refCon, make, out);
}

OSErr newBufferMemory(ICMSequence stage, CodecDecompressParams* parameters) {
  PixMap& buffer = parameters->destination;
  buffer.baseAddr = nullptr;
  const auto make = [&](CodecMemory* memory) -> ComponentResult {
    const ComponentResult result =
        ImageCodecNewImageBufferMemory(memory->codec, parameters, 0, Word(memoryWasDisposed), memory);
    memory->memory = buffer.baseAddr;
    return result == noErr && !buffer.baseAddr ? memFullErr : result;
  };
  void* address = nullptr;
  return newMemory(stage->nextStage, bufferIsGone, stage, make, &address);
}

OSErr CDSequenceDisposeMemory(ICMSequence sequence, void* address) {
  const KeptSequence kept = keepKnown(sequence);
  if (!kept) return paramErr;
  MutexHold hold(listLock());
  CodecMemory* memory = sequence->codecMemory;
  while (memory && memory->memory != address) memory = memory->next;
  if (!memory) return paramErr;
  if (memory->isGoing) return noErr;
  const Kept<CodecMemory> held(memory);
  unlink(memory);
  hold.release();
  // The codec may still report that the memory is gone.
  const auto error = static_cast<OSErr>(ImageCodecDisposeMemory(memory->codec, address));
  forget(memory);
  return error;
}

void disposeCodecMemory(ICMSequence sequence, bool tellsClient) {
  for (;;) {
    MutexHold hold(listLock());
    CodecMemory* memory = sequence->codecMemory;
    if (!memory) return;
    if (memory->isGoing) {
      unlink(memory);
      continue;
    }
    const Kept<CodecMemory> held(memory);
    void* const address = memory->memory;
    const auto memoryGone = tellsClient ? std::exchange(memory->memoryGone, nullptr) : nullptr;
    memory->isGoing = memoryGone != nullptr;
    hold.release();
    if (memoryGone) {
      memoryGone(address, memory->refCon);
      memory->isGoing = false;
    }
    CDSequenceDisposeMemory(sequence, address);
  }
}
