#include <atomic>

#include "host/errors.h"
#include "host/mutex.h"
#include "host/system.h"

// One lock for all queues: it is held for a few instructions only, and a header needs no room for one.
static Mutex queueMutex;

// Others may look at the head without the lock.
static void setHead(QueueHeader* queue, QueueElement* head) { std::atomic_ref(queue->head).store(head); }

void Enqueue(void* element, QueueHeader* queue) {
  auto* added = static_cast<QueueElement*>(element);
  const Lock lock(queueMutex);
  added->next = nullptr;
  if (queue->tail) {
    queue->tail->next = added;
  } else {
    setHead(queue, added);
  }
  queue->tail = added;
}

OSErr Dequeue(void* element, QueueHeader* queue) {
  const Lock lock(queueMutex);
  QueueElement* before = nullptr;
  for (QueueElement* at = queue->head; at; before = at, at = at->next) {
    if (at != element) continue;
    if (before) {
      before->next = at->next;
    } else {
      setHead(queue, at->next);
    }
    if (queue->tail == at) queue->tail = before;
    at->next = nullptr;
    return noErr;
  }
  return queueErr;
}
