/*
 * Lets a client's callback run on an event loop after the source has been signalled. Adding a
 * source makes a SourceEntry for the loop to hold; the entry retains the source, while the source
 * knows its loop and entry only weakly. Signalling sets a flag and wakes the loop, and the entry's
 * perform takes the flag back and calls the client. The mutex in the place guards where the source
 * is, but not the flag.
 */
#include <atomic>

#include "host/errors.h"
#include "host/mirel/fields.h"
#include "host/mirel/owned.h"
#include "host/mirel/run_loops/run_loop_items.h"

namespace {

// Since the entry retains the source, a client may release its own hold while the source is still
// in a loop.
class SourceEntry : public LoopEntry<LoopSource> {
 public:
  SourceEntry(MRRunLoopSourceRef source, MRIndex order) : LoopEntry(order), source_(MRRetain(source)) {}
  bool perform() override;

 private:
  const Owned<MRRunLoopSourceRef> source_;
};

}  // namespace

struct MRRunLoopSource : MRObject {
  struct Fields {
    MRRunLoopSourceContext context;
    MRIndex order;
    // Atomic, because signalling and performing touch it without the mutex. It does not count: two
    // signals before one perform lead to a single call.
    std::atomic<bool> signalled = false;
    LoopPlace<SourceEntry> place;
  } fields;
};

namespace {

constexpr MRRuntimeClass sourceClass = {
    .name = "MRRunLoopSource", .init = beginFields<MRRunLoopSource>, .finalize = endFields<MRRunLoopSource>};

// The signal is taken first, so that one that comes during the call leads to another.
bool SourceEntry::perform() {
  if (!source_.get()->fields.signalled.exchange(false)) return false;
  const MRRunLoopSourceContext& context = source_.get()->fields.context;
  context.perform(context.info);
  return true;
}

}  // namespace

MRTypeID MRRunLoopSourceGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&sourceClass);
  return type;
}

MRRunLoopSourceRef MRRunLoopSourceCreate(MRAllocatorRef allocator, MRIndex order,
                                         const MRRunLoopSourceContext* context) {
  // Refused here, so that perform can call the callback without a check.
  if (!context || !context->perform) return nullptr;
  auto* source = createInstance<MRRunLoopSource>(allocator, MRRunLoopSourceGetTypeID());
  if (!source) return nullptr;
  source->fields.context = *context;
  source->fields.order = order;
  return source;
}

void MRRunLoopSourceSignal(MRRunLoopSourceRef source) {
  if (!source) return;
  // Set before the wake, so that the woken loop finds it. A source that is in no loop keeps the
  // signal until it is added and performed.
  source->fields.signalled = true;
  const Lock lock(source->fields.place.mutex);
  if (const auto loop = source->fields.place.loop.lock()) loop->wake();
}

void MRRunLoopAddSource(MRRunLoopRef runLoop, MRRunLoopSourceRef source, MRStringRef mode) {
  withoutExceptions([&] {
    const auto loop = eventLoopOf(runLoop);
    if (!loop || !source) return;
    auto& place = source->fields.place;
    std::shared_ptr<SourceEntry> entry;
    const Lock lock(place.mutex);
    if ((entry = place.entryIn(loop))) {
      entry->addMode(makeMode(runLoop, mode));
      loop->wake();
    } else if (place.entry.expired()) {
      // Reached only when no entry is alive. A source that is still in another loop passes both
      // branches, and the call changes nothing.
      entry = std::make_shared<SourceEntry>(source, source->fields.order);
      entry->addMode(makeMode(runLoop, mode));
      place.loop = loop;
      place.entry = entry;
      loop->addSource(entry);
    }
  });
}

void MRRunLoopRemoveSource(MRRunLoopRef runLoop, MRRunLoopSourceRef source, MRStringRef mode) {
  const auto loop = eventLoopOf(runLoop);
  if (!loop || !source) return;
  auto& place = source->fields.place;
  std::shared_ptr<SourceEntry> entry;
  const Lock lock(place.mutex);
  entry = place.entryIn(loop);
  const auto known = findMode(runLoop, mode);
  // The order matters, because removeMode changes the entry. For a source in two modes, removing
  // the first ends here, and removing the second takes it out of the loop.
  if (!entry || !known || !entry->removeMode(*known)) return;
  loop->removeSource(entry.get());
  // Without this the source would count as placed for as long as anyone still held the entry, and
  // could not be added again.
  place.entry.reset();
}
