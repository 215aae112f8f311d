// Blocks of one size without an allocation for each, and lists whose links lie in their nodes.
// For the lists, every address must be there.
#pragma once

#include "host/mirel/allocator.h"
#include "kinemo/callbacks.h"

struct KMChunkPoolRecord;
using KMChunkPool = KMChunkPoolRecord*;

// The head of a list that is linked both ways; the offsets say where in a node its links are.
struct DblLinkedList {
  void* first;
  void* last;
  Size nextOffset, previousOffset;
};

extern "C" {

// A pool that gets its memory from the allocator (NULL: the default one), `blocksPerChunk` blocks at a time.
OSErr KMChunkPoolCreate(KMChunkPool* pool, std::uint32_t blockSize, std::uint32_t blocksPerChunk,
                        MRAllocatorRef allocator);
// The last release frees all blocks, also those in use. `count` may be NULL.
OSErr KMChunkPoolRetain(KMChunkPool pool, std::uint32_t* count);
OSErr KMChunkPoolRelease(KMChunkPool pool, std::uint32_t* count);

// Taking and returning blocks is for one thread at a time. A returned block's variable becomes NULL; paramErr
// for an address that is not one of the pool's blocks.
OSErr KMChunkPoolUseBlock(KMChunkPool pool, void** block);
OSErr KMChunkPoolReturnBlock(KMChunkPool pool, void** block);
OSErr KMChunkPoolCountBlocksInUse(KMChunkPool pool, std::uint32_t* count);

// Call the procedure for each free block, or for every block. `false` ends the walk through a chunk, and the
// next one follows. The answer is the block at which the last walk stopped, or the last block that was
// visited.
void* KMChunkPoolCallForEachFreePoolMember(KMChunkPool pool, KMMemPoolCallBackUPP procedure, Word refCon);
void* KMChunkPoolCallForEachPoolMember(KMChunkPool pool, KMMemPoolCallBackUPP procedure, Word refCon);

// A simple list is a variable with the first node; `linkOffset` says where a node has its link to the next.
OSErr SimpleListEnqueueNode(void** head, void* node, Size linkOffset);  // becomes the first
OSErr SimpleListAppendNode(void** head, void* node, Size linkOffset);
void* SimpleListDequeueListHead(void** head, Size linkOffset);
OSErr SimpleListDequeueNode(void** head, void* node, Size linkOffset);  // paramErr when it is not there

void DblLinkedListInit(DblLinkedList* list, Size nextOffset, Size previousOffset);
void DblLinkedListAppendNode(DblLinkedList* list, void* node);
void DblLinkedListEnqueueNode(DblLinkedList* list, void* node);  // becomes the first
void DblLinkedListDequeueNode(DblLinkedList* list, void* node);  // the node must be in the list

}  // extern "C"
