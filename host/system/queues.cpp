#include <mutex>

#include "host/errors.h"
#include "host/system.h"

// One lock for all queues: it is held for a few instructions only, and a header needs no room for one.
static std::mutex queueMutex;

void Enqueue(void* element, QueueHeader* queue) {
  auto* added = static_cast<QueueElement*>(element);
  std::lock_guard lock(queueMutex);
  added->next = nullptr;
  (queue->tail ? queue->tail->next : queue->head) = added;
  queue->tail = added;
}

OSErr Dequeue(void* element, QueueHeader* queue) {
  std::lock_guard lock(queueMutex);
  QueueElement* before = nullptr;
  for (QueueElement* at = queue->head; at; before = at, at = at->next) {
    if (at != element) continue;
    (before ? before->next : queue->head) = at->next;
    if (queue->tail == at) queue->tail = before;
    at->next = nullptr;
    return noErr;
  }
  return queueErr;
}
