/*
 * Gives out the numbers that stand for components and instances, from one table of fixed size.
 * takeNumber fills a free slot and publishes its number last, and giveBackNumber sets that number
 * to 0, after which old copies of it find nothing. lookUp takes no lock: it checks the number
 * before and after it reads the slot. Whatever writes to a slot holds the lock.
 */
#include "host/quorel/slots.h"

#include <utility>

#include "host/mutex.h"

namespace {

// The low 15 bits of a number are its place and the bits above count the uses of that place: place
// 5 in its first use has the number 32768 + 5 = 32773.
constexpr unsigned placeBits = 15;
constexpr std::uint32_t placeCount = 1u << placeBits;
constexpr std::uint32_t highestUse = 0xFFFF;  // so the number stays below 2^31

struct Slot {
  std::atomic<std::uint32_t> number;  // 0: free
  std::atomic<ComponentRecord*> record;
  std::atomic<std::intptr_t> storage;
  // Under the lock:
  std::uint16_t uses;
  OSErr error;
  bool closing;
};

constinit Slot slots[placeCount]{};
Mutex lock;  // for whoever writes
std::uint32_t nextPlace GUARDED_BY(lock) = 0;

Slot* slotOf(ComponentInstance instance) {
  const auto number = reinterpret_cast<std::uintptr_t>(instance);
  // Numbers below placeCount would have a use of 0, which is not given out. This also sorts out
  // NULL.
  if (number < placeCount || number > 0x7FFFFFFF) return nullptr;
  Slot& slot = slots[number % placeCount];
  return slot.number.load(std::memory_order_acquire) == number ? &slot : nullptr;
}

ComponentInstance fromNumber(std::uint32_t number) {
  return reinterpret_cast<ComponentInstance>(static_cast<std::uintptr_t>(number));
}

}  // namespace

ComponentTarget lookUp(ComponentInstance instance) {
  const Slot* slot = slotOf(instance);
  if (!slot) return {};
  const ComponentTarget target{slot->record.load(std::memory_order_acquire),
                               slot->storage.load(std::memory_order_acquire)};
  // When the place has changed hands meanwhile, record and storage may be those of the next one.
  return slotOf(instance) ? target : ComponentTarget{};
}

ComponentInstance takeNumber(ComponentRecord* record) {
  const Lock guard(lock);
  // In a circle, so that a number comes back late.
  for (std::uint32_t tries = 0; tries < placeCount; ++tries) {
    const std::uint32_t place = nextPlace++ % placeCount;
    Slot& slot = slots[place];
    if (slot.number.load(std::memory_order_relaxed) != 0) continue;
    // After 65535 the count goes back to 1 and not to 0, whose numbers slotOf refuses.
    slot.uses = slot.uses == highestUse ? 1 : slot.uses + 1;
    slot.error = noErr;
    slot.closing = false;
    slot.record.store(record, std::memory_order_release);
    slot.storage.store(0, std::memory_order_release);
    const std::uint32_t number = std::uint32_t{slot.uses} << placeBits | place;
    // Stored last: a thread that sees the new number also sees the record and the cleared storage.
    slot.number.store(number, std::memory_order_release);
    return fromNumber(number);
  }
  // All places are taken.
  return nullptr;
}

void giveBackNumber(ComponentInstance instance) {
  const Lock guard(lock);
  if (Slot* slot = slotOf(instance)) slot->number.store(0, std::memory_order_release);
}

bool beginClosing(ComponentInstance instance) {
  const Lock guard(lock);
  Slot* slot = slotOf(instance);
  // True only for the first caller; the mark stays until the place is used again.
  return slot && !std::exchange(slot->closing, true);
}

void setStorage(ComponentInstance instance, Word storage) {
  const Lock guard(lock);
  if (Slot* slot = slotOf(instance))
    slot->storage.store(storage.to<std::intptr_t>(), std::memory_order_release);
}

void setInstanceError(ComponentInstance instance, OSErr error) {
  const Lock guard(lock);
  if (Slot* slot = slotOf(instance)) slot->error = error;
}

OSErr instanceError(ComponentInstance instance) {
  const Lock guard(lock);
  const Slot* slot = slotOf(instance);
  // An unknown number gives noErr, so callers who need to tell the difference check the instance
  // first.
  return slot ? slot->error : noErr;
}
