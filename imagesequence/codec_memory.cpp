// Memory in which a codec wants data to lie.
#include <new>
#include <utility>

#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

struct CodecMemory {
  CodecMemory* next;
  void* memory;
  ComponentInstance codec;
  ICMMemoryDisposedUPP memoryGone;
  Word refCon;
  ICMSequence sequence;
  bool isGoing;  // the client is just being told
};

namespace {

// False: it is no longer in its sequence's list, and somebody else deletes it.
bool unlink(CodecMemory* memory) {
  CodecMemory** link = &memory->sequence->codecMemory;
  while (*link && *link != memory) link = &(*link)->next;
  if (!*link) return false;
  *link = memory->next;
  return true;
}

// Called by the codec when it takes memory back.
ComponentResult ICMCodecMemoryDisposed(Word address, Word reference) {
  auto* memory = reference.to<CodecMemory*>();
  memory->isGoing = true;
  memory->memoryGone(address, memory->refCon);
  if (unlink(memory)) delete memory;
  return noErr;
}

}  // namespace

OSErr CDSequenceNewMemory(ICMSequence sequence, void** out, std::int32_t size, std::uint32_t use,
                          ICMMemoryDisposedUPP memoryGone, Word refCon) {
  if (!isValid(sequence) || !out || !memoryGone) return paramErr;
  if (!sequence->codec || !CallComponentCanDo(sequence->codec, ImageCodecNewMemorySelector)) {
    return unimplementedEntry;
  }
  auto* memory =
      new (std::nothrow) CodecMemory{nullptr, nullptr, sequence->codec, memoryGone, refCon, sequence, false};
  if (!memory) return memFullErr;
  memory->next = std::exchange(sequence->codecMemory, memory);
  const auto error = static_cast<OSErr>(
      ImageCodecNewMemory(sequence->codec, &memory->memory, size, use, Word(ICMCodecMemoryDisposed), memory));
  *out = memory->memory;
  if (error != noErr && unlink(memory)) delete memory;
  return error;
}

OSErr CDSequenceDisposeMemory(ICMSequence sequence, void* address) {
  if (!isValid(sequence)) return paramErr;
  CodecMemory* memory = sequence->codecMemory;
  while (memory && memory->memory != address) memory = memory->next;
  if (!memory) return paramErr;
  if (memory->isGoing) return noErr;
  unlink(memory);
  // The codec may still report that the memory is gone.
  const auto error = static_cast<OSErr>(ImageCodecDisposeMemory(memory->codec, address));
  delete memory;
  return error;
}

void disposeCodecMemory(ICMSequence sequence) {
  CodecMemory* memory = sequence->codecMemory;
  while (memory) {
    if (memory->isGoing) {
      memory = memory->next;
    } else {
      CDSequenceDisposeMemory(sequence, memory->memory);
      memory = sequence->codecMemory;
    }
  }
}
