/*
 * Keeps three kinds of linked queue whose elements carry their own links, so that adding one
 * allocates nothing. The two thread-safe kinds share the templates below, which reach the links
 * through towardTail and towardHead and change them under the queue's mutex. Init has to succeed
 * before other calls, and Dispose has to come after the last of them, since it destroys that
 * mutex. The third kind leaves the linking to the host's Enqueue and Dequeue and keeps its count
 * atomically in the header's flags.
 */
#include "streaming/toolkit/queues.h"

#include <utility>

#include "host/errors.h"

namespace {

class Locked {
 public:
  explicit Locked(KMMLMutex* mutex) : mutex_(mutex) { KMMLGrabMutex(mutex_); }
  ~Locked() { KMMLReturnMutex(mutex_); }
  // A copy would return the mutex a second time.
  Locked(const Locked&) = delete;
  Locked& operator=(const Locked&) = delete;

 private:
  KMMLMutex* const mutex_;
};

// The two kinds of queue link their elements the opposite way round.
KMSQueueNode*& towardTail(KMSQueueNode& node) { return node.next; }
KMSQueueNode*& towardHead(KMSQueueNode& node) { return node.previous; }
KMSStreamBuffer*& towardTail(KMSStreamBuffer& message) { return message.previous; }
KMSStreamBuffer*& towardHead(KMSStreamBuffer& message) { return message.next; }

template <class Queue>
OSErr start(Queue& queue) {
  queue.count = 0;
  queue.head = queue.tail = nullptr;
  queue.mutex = KMMLCreateMutex();
  // On failure the queue is empty but has no mutex, so it must not be used.
  return queue.mutex ? noErr : memFullErr;
}

template <class Queue>
void end(Queue& queue) {
  // No lock is taken here: other threads must be done with the queue.
  KMMLDestroyMutex(std::exchange(queue.mutex, nullptr));
  queue.count = 0;
  queue.head = queue.tail = nullptr;
}

template <class Queue, class Element>
void append(Queue& queue, Element& element) {
  const Locked locked(queue.mutex);
  // The old links are overwritten, so the element must not be in a queue already.
  towardTail(element) = nullptr;
  towardHead(element) = queue.tail;
  (queue.tail ? towardTail(*queue.tail) : queue.head) = &element;
  queue.tail = &element;
  ++queue.count;
}

template <class Queue>
auto takeHead(Queue& queue) {
  const Locked locked(queue.mutex);
  auto* const element = queue.head;
  if (element) {
    queue.head = towardTail(*element);
    (queue.head ? towardHead(*queue.head) : queue.tail) = nullptr;
    // Clearing both links leaves the removed element with no pointers into the queue.
    towardTail(*element) = towardHead(*element) = nullptr;
    --queue.count;
  }
  return element;
}

std::atomic_ref<std::int16_t> countOf(const KMSQueue* queue) {
  // The cast is there because atomic_ref is given a type that is not const; KMSQueueLength just
  // loads through it.
  return std::atomic_ref(const_cast<KMSQueue*>(queue)->flags);
}

}  // namespace

OSErr KMSThreadSafeQueue_Init(KMSThreadSafeQueue* queue) { return start(*queue); }
void KMSThreadSafeQueue_Dispose(KMSThreadSafeQueue* queue) { end(*queue); }

// Push followed by Pop works as a stack, while Add followed by Remove keeps the order of arrival.
void KMSThreadSafeQueue_Push(KMSThreadSafeQueue* queue, void* node) {
  const Locked locked(queue->mutex);
  auto& element = *static_cast<KMSQueueNode*>(node);
  element = {queue->head, nullptr};
  (queue->head ? queue->head->previous : queue->tail) = &element;
  queue->head = &element;
  ++queue->count;
}

void KMSThreadSafeQueue_Add(KMSThreadSafeQueue* queue, void* node) {
  append(*queue, *static_cast<KMSQueueNode*>(node));
}

void* KMSThreadSafeQueue_Pop(KMSThreadSafeQueue* queue) { return takeHead(*queue); }
void* KMSThreadSafeQueue_Remove(KMSThreadSafeQueue* queue) { return takeHead(*queue); }

std::uint32_t KMSThreadSafeQueue_GetNumItems(const KMSThreadSafeQueue* queue) {
  // The count is atomic and read without the mutex, so it may be outdated once the caller sees it.
  return queue ? queue->count.load() : 0;
}

OSErr KMSThreadSafeBufferQueue_Init(KMSThreadSafeBufferQueue* queue) { return start(*queue); }

void KMSThreadSafeBufferQueue_Dispose(KMSThreadSafeBufferQueue* queue, bool freeMessages) {
  while (freeMessages) {
    // takeHead has released the mutex by the time the message is freed. Without `freeMessages` the
    // messages stay allocated and linked, and the queue merely forgets them.
    KMSStreamBuffer* const message = takeHead(*queue);
    if (!message) break;
    KMSFreeMessage(message);
  }
  end(*queue);
}

void KMSThreadSafeBufferQueue_Add(KMSThreadSafeBufferQueue* queue, KMSStreamBuffer* message) {
  append(*queue, *message);
}

KMSStreamBuffer* KMSThreadSafeBufferQueue_Remove(KMSThreadSafeBufferQueue* queue) { return takeHead(*queue); }

void KMSQueueInitialize(KMSQueue* queue) { *queue = {}; }
void KMSDisposeQueue(KMSQueue*) {}

void KMSEnqueue(KMSQueue* queue, void* element) {
  if (!element) return;
  Enqueue(element, queue);
  ++countOf(queue);
}

void* KMSDequeue(KMSQueue* queue) {
  // Another thread may take the head away before we do: then there is a new one.
  while (QueueElement* const head = std::atomic_ref(queue->head).load()) {
    // On failure the loop reads the head afresh, and it ends when that is null.
    if (KMSDequeueElement(queue, head) == noErr) return head;
  }
  return nullptr;
}

OSErr KMSDequeueElement(KMSQueue* queue, void* element) {
  const OSErr error = Dequeue(element, queue);
  // Failed attempts, such as a lost race in KMSDequeue, must not lower the count.
  if (error == noErr) --countOf(queue);
  return error;
}

std::int16_t KMSQueueLength(const KMSQueue* queue) { return countOf(queue).load(); }
