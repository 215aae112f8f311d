/*
 * Hands out blocks of one size, cut from larger chunks that come from an allocator. Each chunk
 * links its free blocks through their first words, so that taking or returning a block is a change
 * at the head of that list. Both operations look through the chunks from the newest on and give
 * spare ones back on the way. Walks that call a procedure for blocks hold the pool and put this
 * off until they end. The mutex guards the retain count alone: threads that share a pool must take
 * turns with everything else.
 */
#include <algorithm>
#include <functional>
#include <new>

#include "host/errors.h"
#include "host/mutex.h"
#include "kinemo/pools.h"

namespace {

// Begins each allocation; the blocks follow it. A free block's first word is the next free one.
struct Chunk {
  Chunk* next;
  std::uint32_t inUse;
  void* firstFree;
};

constexpr std::uint64_t alignment = alignof(std::max_align_t);
// Rounded up so that the first block is aligned as well as the chunk: a header of 24 bytes with an
// alignment of 16 takes (24 + 15) / 16 * 16 = 32.
constexpr std::uint64_t chunkHeaderSize = (sizeof(Chunk) + alignment - 1) / alignment * alignment;

void*& nextFree(void* block) { return *static_cast<void**>(block); }

}  // namespace

struct KMChunkPoolRecord {
  Word self = this;
  std::uint64_t blockSize;
  std::uint32_t blocksPerChunk;
  MRAllocatorRef allocator;
  Chunk* chunks = nullptr;  // newest first
  std::uint32_t chunkCount = 0;
  std::uint32_t freeCount = 0;
  std::uint32_t visits = 0;  // procedures that are called for its blocks, and may take and return them
  Mutex mutex;
  std::uint32_t retainCount GUARDED_BY(mutex) = 1;

  char* blocks(Chunk* chunk) const { return reinterpret_cast<char*>(chunk) + chunkHeaderSize; }
  char* blocksEnd(Chunk* chunk) const { return blocks(chunk) + blockSize * blocksPerChunk; }

  Chunk* makeChunk() {
    const std::uint64_t size = chunkHeaderSize + blockSize * blocksPerChunk;
    if (size > INT32_MAX) return nullptr;
    auto* chunk = static_cast<Chunk*>(MRAllocatorAllocate(allocator, static_cast<Size>(size), 0));
    if (!chunk) return nullptr;
    *chunk = {chunks, 0, nullptr};
    // Each block goes to the front, so three blocks A, B, C end up linked as C, B, A, and the one
    // with the highest address is taken first.
    for (char* block = blocks(chunk); block < blocksEnd(chunk); block += blockSize) {
      nextFree(block) = chunk->firstFree;
      chunk->firstFree = block;
    }
    chunks = chunk;
    ++chunkCount;
    freeCount += blocksPerChunk;
    return chunk;
  }

  // An empty chunk goes while more than a tenth of a chunk is free elsewhere, but none while blocks are visited.
  // Answers whether it went.
  bool dropIfSpare(Chunk** place) {
    Chunk* chunk = *place;
    // The order matters: a chunk with nothing in use has all its blocks in freeCount, so the
    // subtraction can't wrap. With 100 blocks per chunk, 10 free elsewhere keep it and 11 let it
    // go. After a drop `*place` is already the next chunk, so loops must not move on.
    if (visits > 0 || chunk->inUse > 0 || chunkCount < 2 || freeCount - blocksPerChunk <= blocksPerChunk / 10)
      return false;
    *place = chunk->next;
    --chunkCount;
    freeCount -= blocksPerChunk;
    MRAllocatorDeallocate(allocator, chunk);
    return true;
  }
};

namespace {
bool isValid(KMChunkPool pool) { return pool && pool->self == Word(pool); }
constexpr std::uint32_t deadPool = 0xDEADC0DE;

// Keeps the pool and its chunks while procedures are called for blocks.
class Visit {
 public:
  explicit Visit(KMChunkPool pool) : pool_(pool) {
    KMChunkPoolRetain(pool, nullptr);
    ++pool->visits;
  }
  // `visits` goes down first, or dropIfSpare would refuse; the release comes last, because it may
  // delete the pool.
  ~Visit() {
    --pool_->visits;
    for (Chunk** place = &pool_->chunks; *place;) {
      if (!pool_->dropIfSpare(place)) place = &(*place)->next;
    }
    KMChunkPoolRelease(pool_, nullptr);
  }
  Visit(const Visit&) = delete;
  Visit& operator=(const Visit&) = delete;

 private:
  const KMChunkPool pool_;
};
}  // namespace

OSErr KMChunkPoolCreate(KMChunkPool* out, std::uint32_t blockSize, std::uint32_t blocksPerChunk,
                        MRAllocatorRef allocator) {
  if (!out) return paramErr;
  *out = nullptr;
  if (blocksPerChunk == 0) return paramErr;
  auto* pool = new (std::nothrow) KMChunkPoolRecord;
  if (!pool) return memFullErr;
  // Every block has room for a link and is aligned for addresses.
  constexpr std::uint64_t word = sizeof(void*);
  // With addresses of 8 bytes, 20 becomes 24 and 0 becomes 8.
  pool->blockSize = std::max<std::uint64_t>((blockSize + word - 1) / word * word, word);
  pool->blocksPerChunk = blocksPerChunk;
  pool->allocator = allocator ? allocator : MRAllocatorGetDefault();
  if (!pool->makeChunk()) {
    delete pool;
    return memFullErr;
  }
  *out = pool;
  return noErr;
}

OSErr KMChunkPoolRetain(KMChunkPool pool, std::uint32_t* count) {
  if (count) *count = 0;
  if (!isValid(pool)) return pool ? paramErr : noErr;
  const Lock hold(pool->mutex);
  ++pool->retainCount;
  if (count) *count = pool->retainCount;
  return noErr;
}

OSErr KMChunkPoolRelease(KMChunkPool pool, std::uint32_t* count) {
  if (count) *count = 0;
  if (!isValid(pool)) return pool ? paramErr : noErr;
  {
    // This lock ends with the braces, before the pool and the mutex in it are deleted.
    const Lock hold(pool->mutex);
    --pool->retainCount;
    if (count) *count = pool->retainCount;
    if (pool->retainCount > 0) return noErr;
  }
  while (Chunk* chunk = pool->chunks) {
    pool->chunks = chunk->next;
    MRAllocatorDeallocate(pool->allocator, chunk);
  }
  pool->self = deadPool;
  delete pool;
  return noErr;
}

OSErr KMChunkPoolUseBlock(KMChunkPool pool, void** block) {
  if (!block) return paramErr;
  *block = nullptr;
  if (!isValid(pool)) return paramErr;
  Chunk* chunk = nullptr;
  for (Chunk** place = &pool->chunks; *place;) {
    // A drop can't leave the search with nothing: it needs a free block elsewhere, and the chunks
    // passed so far had none.
    if (pool->dropIfSpare(place)) continue;
    if ((*place)->firstFree) {
      chunk = *place;
      break;
    }
    place = &(*place)->next;
  }
  if (!chunk) chunk = pool->makeChunk();
  if (!chunk) return memFullErr;
  *block = chunk->firstFree;
  chunk->firstFree = nextFree(*block);
  ++chunk->inUse;
  --pool->freeCount;
  return noErr;
}

OSErr KMChunkPoolReturnBlock(KMChunkPool pool, void** block) {
  if (!isValid(pool)) return paramErr;
  if (!block || !*block) return noErr;
  // Unlike the plain operator, std::less is sure to order addresses from separate allocations.
  const std::less<const char*> isBelow;
  const char* address = static_cast<const char*>(*block);
  for (Chunk** place = &pool->chunks; *place;) {
    if (pool->dropIfSpare(place)) continue;
    Chunk* chunk = *place;
    if (isBelow(address, pool->blocks(chunk)) || !isBelow(address, pool->blocksEnd(chunk))) {
      place = &chunk->next;
      continue;
    }
    const auto offset = static_cast<std::uint64_t>(address - pool->blocks(chunk));
    // With blocks of 24 bytes, an offset of 48 begins a block and 50 lies inside one. A chunk with
    // nothing in use has nothing to take back.
    if (chunk->inUse == 0 || offset % pool->blockSize != 0) return paramErr;
    nextFree(*block) = chunk->firstFree;
    chunk->firstFree = *block;
    --chunk->inUse;
    ++pool->freeCount;
    *block = nullptr;
    pool->dropIfSpare(place);
    return noErr;
  }
  return paramErr;
}

OSErr KMChunkPoolCountBlocksInUse(KMChunkPool pool, std::uint32_t* count) {
  if (!isValid(pool) || !count) return paramErr;
  *count = 0;
  for (const Chunk* chunk = pool->chunks; chunk; chunk = chunk->next) *count += chunk->inUse;
  return noErr;
}

void* KMChunkPoolCallForEachFreePoolMember(KMChunkPool pool, KMMemPoolCallBackUPP procedure, Word refCon) {
  if (!isValid(pool)) return nullptr;
  const Visit visit(pool);
  void* stoppedAt = nullptr;
  // Chunks made by the procedure go to the front, behind this walk, and are not visited.
  for (Chunk* chunk = pool->chunks; chunk; chunk = chunk->next) {
    stoppedAt = chunk->firstFree;
    while (stoppedAt) {
      void* following = nextFree(stoppedAt);  // the procedure may take the block
      if (!procedure(stoppedAt, refCon)) break;
      stoppedAt = following;
    }
  }
  return stoppedAt;
}

void* KMChunkPoolCallForEachPoolMember(KMChunkPool pool, KMMemPoolCallBackUPP procedure, Word refCon) {
  if (!isValid(pool)) return nullptr;
  // Without this, a procedure that returns blocks could free the chunk being walked.
  const Visit visit(pool);
  void* last = nullptr;
  for (Chunk* chunk = pool->chunks; chunk; chunk = chunk->next) {
    for (char* block = pool->blocks(chunk); block < pool->blocksEnd(chunk); block += pool->blockSize) {
      last = block;
      if (!procedure(block, refCon)) break;
    }
  }
  return last;
}
