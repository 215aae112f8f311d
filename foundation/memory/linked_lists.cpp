/*
 * Keeps single and double lists whose links lie inside the caller's nodes, at offsets in bytes.
 * Nodes are neither allocated nor freed here, and a node must not be in two lists through the same
 * link. Single lists get the offset with each call, and it must stay the same for one list; double
 * ones store theirs in DblLinkedListInit, which has to come first.
 */
#include "host/errors.h"
#include "kinemo/pools.h"

namespace {
void*& link(void* node, Size offset) { return *reinterpret_cast<void**>(static_cast<char*>(node) + offset); }
}  // namespace

OSErr SimpleListEnqueueNode(void** head, void* node, Size linkOffset) {
  link(node, linkOffset) = *head;
  *head = node;
  return noErr;
}

OSErr SimpleListAppendNode(void** head, void* node, Size linkOffset) {
  link(node, linkOffset) = nullptr;
  // Points at the link to change, so that an empty list needs no case of its own.
  void** place = head;
  while (*place) place = &link(*place, linkOffset);
  *place = node;
  return noErr;
}

void* SimpleListDequeueListHead(void** head, Size linkOffset) {
  void* node = *head;
  if (node) *head = link(node, linkOffset);
  return node;
}

OSErr SimpleListDequeueNode(void** head, void* node, Size linkOffset) {
  void** place = head;
  while (*place && *place != node) place = &link(*place, linkOffset);
  if (!*place) return paramErr;
  *place = link(node, linkOffset);
  return noErr;
}

void DblLinkedListInit(DblLinkedList* list, Size nextOffset, Size previousOffset) {
  *list = {nullptr, nullptr, nextOffset, previousOffset};
}

void DblLinkedListAppendNode(DblLinkedList* list, void* node) {
  link(node, list->previousOffset) = list->last;
  link(node, list->nextOffset) = nullptr;
  (list->last ? link(list->last, list->nextOffset) : list->first) = node;
  // Set after the line above, which still needs the old end.
  list->last = node;
}

void DblLinkedListEnqueueNode(DblLinkedList* list, void* node) {
  link(node, list->nextOffset) = list->first;
  link(node, list->previousOffset) = nullptr;
  (list->first ? link(list->first, list->previousOffset) : list->last) = node;
  list->first = node;
}

void DblLinkedListDequeueNode(DblLinkedList* list, void* node) {
  void*& next = link(node, list->nextOffset);
  void*& previous = link(node, list->previousOffset);
  (next ? link(next, list->previousOffset) : list->last) = previous;
  (previous ? link(previous, list->nextOffset) : list->first) = next;
  // Both are references into the node, so they are cleared once its neighbours are joined.
  next = previous = nullptr;
}
