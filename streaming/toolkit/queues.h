// Queues of records that others own. Those named thread-safe have a lock of their own.
#pragma once

#include <atomic>

#include "host/system.h"
#include "kinemo/mutexes.h"
#include "kinemo/streaming_memory.h"

// Stands first in every record that goes into a KMSThreadSafeQueue.
struct KMSQueueNode {
  KMSQueueNode *next, *previous;  // toward the tail and toward the head
};

struct KMSThreadSafeQueue {
  KMMLMutex* mutex;
  std::atomic<std::uint32_t> count;
  KMSQueueNode *head, *tail;
};

[[nodiscard]] OSErr KMSThreadSafeQueue_Init(KMSThreadSafeQueue* queue);
void KMSThreadSafeQueue_Dispose(KMSThreadSafeQueue* queue);           // the nodes stay with their owners
void KMSThreadSafeQueue_Push(KMSThreadSafeQueue* queue, void* node);  // at the head
void KMSThreadSafeQueue_Add(KMSThreadSafeQueue* queue, void* node);   // at the tail
// Both take the node at the head; NULL when there is none.
void* KMSThreadSafeQueue_Pop(KMSThreadSafeQueue* queue);
void* KMSThreadSafeQueue_Remove(KMSThreadSafeQueue* queue);
std::uint32_t KMSThreadSafeQueue_GetNumItems(const KMSThreadSafeQueue* queue);  // 0 for NULL

// A queue of messages. Their links run the other way: `previous` leads toward the tail.
struct KMSThreadSafeBufferQueue {
  KMMLMutex* mutex;
  std::atomic<std::uint32_t> count;
  KMSStreamBuffer *head, *tail;
};

[[nodiscard]] OSErr KMSThreadSafeBufferQueue_Init(KMSThreadSafeBufferQueue* queue);
void KMSThreadSafeBufferQueue_Dispose(KMSThreadSafeBufferQueue* queue, bool freeMessages);
void KMSThreadSafeBufferQueue_Add(KMSThreadSafeBufferQueue* queue, KMSStreamBuffer* message);
KMSStreamBuffer* KMSThreadSafeBufferQueue_Remove(KMSThreadSafeBufferQueue* queue);

// The host's queue, whose flags count the elements.
using KMSQueue = QueueHeader;

void KMSQueueInitialize(KMSQueue* queue);
void KMSDisposeQueue(KMSQueue* queue);
void KMSEnqueue(KMSQueue* queue, void* element);  // ignores NULL
void* KMSDequeue(KMSQueue* queue);                // NULL when it is empty
[[nodiscard]] OSErr KMSDequeueElement(KMSQueue* queue, void* element);
std::int16_t KMSQueueLength(const KMSQueue* queue);
