/*
 * Keeps a graph of stream modules, which are component instances joined by pairs of link ends, one
 * sending and one receiving. One table lists the ends of each module, the other holds each end's
 * module, type, reference value and partner; an end that is added or removed has to change in
 * both. Data and control sent through an end reach the module at the partner, and the default
 * receivers pass them on through the ends of the opposite type. Modules are called in the middle
 * of changes and may change the graph themselves, so ends are looked up again by identifier after
 * such calls.
 */
#include "kinemo/stream_modules.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "host/errors.h"
#include "host/lasting.h"
#include "kinemo/calls/streaming.h"
#include "kinemo/error_numbers.h"

namespace {

// One of the results after which KMSStreamModDefault_RcvControl passes a message on instead of
// returning.
constexpr OSErr notHandled = -8971;
constexpr std::uint32_t closesModule = 1;

// Flips the top bit, so 1 becomes 0x80000001 and back again. This relies on the types for sending
// and receiving ends differing in that bit alone.
constexpr std::uint32_t opposite(std::uint32_t type) { return type ^ 0x80000000; }

// An info.id of 0 marks a free slot in the table, and 0 in other means that the end has no
// partner.
struct LinkEnd {
  KMSLinkEndInfo info{};
  KMSLinkEndID other = 0;
  ComponentInstance module = nullptr;
};

// Components that are called may change everything here, so nothing is kept across a call but numbers.
using Ends = std::vector<KMSLinkEndID>;  // the newest one last
Lasting<std::unordered_map<ComponentInstance, Ends>> modules;

// NULL means that the module is not registered, which is not the same as a registered module with
// an empty list. The pointer is good only until the next call to a component or change to the
// table.
const Ends* endsOf(ComponentInstance module) {
  const auto found = modules->find(module);
  return found == modules->end() ? nullptr : &found->second;
}

// The low half of an identifier is the place in the table, the high half changes with every new end.
class LinkEnds {
 public:
  LinkEnd* find(KMSLinkEndID id) {
    const std::size_t place = id & 0xFFFF;
    // Comparing the whole identifier keeps stale ones out: once place 5 has been given away again
    // as 0x00070005, the older 0x00020005 finds nothing. Place 0 is never used, so 0 can stand for
    // no end.
    return place != 0 && place < slots_.size() && slots_[place].info.id == id ? &slots_[place] : nullptr;
  }
  LinkEnd* otherOf(KMSLinkEndID id) {
    const LinkEnd* const end = find(id);
    return end ? find(end->other) : nullptr;
  }

  OSErr add(ComponentInstance module, std::uint32_t type, KMSLinkEndID* id) {
    constexpr std::size_t mostSlots = 8192;
    std::size_t place = 1;
    while (place < slots_.size() && slots_[place].info.id != 0) ++place;
    // Places run from 1 to 8191, which fits the low half of an identifier.
    if (place >= mostSlots) return memFullErr;
    if (place >= slots_.size()) slots_.resize(place + 1);
    *id = static_cast<KMSLinkEndID>(place) | serial_;
    // In an empty table the first end gets 0x00000001 and the second 0x00010002: the place counts
    // in the low half and the serial in the high half.
    serial_ += 0x10000;
    slots_[place] = {{*id, type, 0}, 0, module};
    (*modules)[module].push_back(*id);
    // Comes after both tables have been filled in, because the module may ask about its new end
    // during the call. A partner is set only later by the caller, so otherOf finds none yet.
    introduce(*id);
    return noErr;
  }

  // Tells the end's module about it.
  void introduce(KMSLinkEndID id) {
    const LinkEnd* end = find(id);
    Word refCon = 0;
    // The module writes its reference value to a local variable, since the slot may move or be
    // cleared during the call. The end must exist when this is called; the first lookup is not
    // checked.
    KMSSMAddLinkEnd(end->module, id, end->info.type, &refCon);
    if (LinkEnd* const stillThere = find(id)) stillThere->info.refCon = refCon;
  }

  // Overwrites former partners without telling them. KMSModInsertModule gives both old partners a
  // new one, so no end keeps pointing at the wrong place.
  void pair(KMSLinkEndID a, KMSLinkEndID b) {
    LinkEnd *const first = find(a), *const second = find(b);
    if (!first || !second) return;
    first->other = b;
    second->other = a;
  }

  void remove(KMSLinkEndID id) {
    if (!find(id)) return;
    // The module gets a copy, as the table may be reallocated while it is being called.
    const LinkEnd end = *find(id);
    KMSSMRemoveLinkEnd(end.module, &end.info);
    LinkEnd* const stillThere = find(id);
    if (!stillThere) return;
    // Reads the slot afresh, because the partner or module may have changed during the call.
    // Clearing it frees the place; the partner stays in the table as an unjoined end.
    const LinkEnd now = std::exchange(*stillThere, {});
    if (LinkEnd* const other = find(now.other)) other->other = 0;
    const auto module = modules->find(now.module);
    if (module != modules->end()) std::erase(module->second, id);
  }

 private:
  std::vector<LinkEnd> slots_;
  std::uint32_t serial_ = 0;
};
Lasting<LinkEnds> linkEnds;

// Where something arrives that is sent through an end; NULL also when the module there was closed.
const LinkEnd* receiverOf(KMSLinkEndID id) {
  const LinkEnd* const other = linkEnds->otherOf(id);
  return other && isOpenInstance(other->module) ? other : nullptr;
}

OSErr makeModule(KMSModSpec* spec) {
  if (spec->kind == KMSModSpec::isType) {
    const OSErr error = OpenADefaultComponent(spec->type, spec->subtype, &spec->component);
    if (error != noErr) return error;
  } else if (spec->kind != KMSModSpec::isInstance) {
    return unknownStreamData;
  }
  if (!spec->component) return paramErr;
  // Elements of an unordered_map stay where they are when it grows, so this pointer holds until
  // the module is erased.
  spec->module = &*modules->try_emplace(spec->component).first;
  return noErr;
}

// Erases the module before closing it, so that calls made during the closing no longer find it.
// Only the list of ends goes away here, so the ends themselves must have been removed or moved
// already.
void forget(ComponentInstance module, std::uint32_t flags) {
  modules->erase(module);
  if (flags & closesModule) CloseComponent(module);
}

// Closes down a module and all that can be reached from it. The ones at the far ends are closed first.
void closeDown(ComponentInstance first, std::uint32_t flags, std::unordered_set<ComponentInstance> visited) {
  std::vector<ComponentInstance> path;
  // Modules already in visited are neither walked nor closed. That ends loops in the graph and
  // lets callers spare a module by passing it in.
  const auto enter = [&](ComponentInstance module) {
    if (endsOf(module) && visited.insert(module).second) path.push_back(module);
  };
  enter(first);
  // Walks depth first, cutting links on the way out and closing on the way back. For A, B and C in
  // a row, A's link to B is cut, then B's to C; C has no ends left and is closed, then B, then A.
  while (!path.empty()) {
    const ComponentInstance module = path.back();
    const Ends* const ends = endsOf(module);
    if (ends && !ends->empty()) {
      const KMSLinkEndID end = ends->back();
      const LinkEnd* const other = linkEnds->otherOf(end);
      const ComponentInstance next = other ? other->module : nullptr;
      // The neighbour was noted before this, since removing an end clears its slot and other can
      // no longer be read.
      if (other) linkEnds->remove(other->info.id);
      linkEnds->remove(end);
      enter(next);
    } else {
      path.pop_back();
      // Only the first module follows the caller's flags; those reached from it are always closed.
      // Without ends the module has vanished in the meantime and must not be closed again.
      if (ends) forget(module, module == first ? flags : closesModule);
    }
  }
}

// Returns a copy, newest first, which callers can go through while the modules they call add or
// remove ends.
Ends endsOfType(const Ends& ends, std::uint32_t type) {
  Ends found;
  std::copy_if(ends.rbegin(), ends.rend(), std::back_inserter(found),
               [&](KMSLinkEndID id) { return linkEnds->find(id)->info.type == type; });
  return found;
}

OSErr createPair(KMSModSpec from, KMSModSpec to, KMSLinkEndID* sendingEnd, KMSLinkEndID* receivingEnd) {
  KMSModSpec both[] = {from, to};
  const OSErr error = KMSModCreateStream(both, 2);
  // The ends are handed out after an error too; one that was not made is 0.
  if (sendingEnd) *sendingEnd = both[0].sendingEnd;
  if (receivingEnd) *receivingEnd = both[1].receivingEnd;
  return error;
}
KMSModSpec instance(ComponentInstance module) {
  return {KMSModSpec::isInstance, 0, 0, nullptr, module, 0, 0};
}
KMSModSpec defaultOf(OSType type, OSType subtype) {
  return {KMSModSpec::isType, 0, 0, nullptr, nullptr, type, subtype};
}

// A direction of 1 makes the helper's module the sender, any other value the receiver. The helper
// keeps its own end of the pair.
OSErr createWithHelper(KMSSMPH* helper, const KMSModSpec& other, std::uint32_t direction, KMSLinkEndID* end) {
  constexpr std::uint32_t sends = 1;
  const KMSModSpec own = instance(helper->component);
  const OSErr error = direction == sends ? createPair(own, other, &helper->linkEnd, nullptr)
                                         : createPair(other, own, nullptr, &helper->linkEnd);
  if (end) *end = helper->linkEnd;
  return error;
}
// A helper has room for one link end, so a second join is refused.
bool canBeJoined(const KMSSMPH* helper) { return helper && helper->component && !helper->linkEnd; }

}  // namespace

OSErr KMSModCreateStream(KMSModSpec* specs, std::uint32_t count) {
  return withoutExceptions([&]() -> OSErr {
    if (!specs) return paramErr;
    // All modules are made before the first link, so an unusable spec ends the call before any
    // ends exist.
    for (KMSModSpec* spec = specs; spec != specs + count; ++spec) {
      spec->receivingEnd = spec->sendingEnd = 0;
      if (const OSErr error = makeModule(spec)) return error;
    }
    // Joins neighbours: three specs give two pairs, 0 to 1 and 1 to 2, while the receiving end of
    // the first and the sending end of the last stay 0. A single spec is just registered. The test
    // of count also keeps 0 from putting the loop's end before the array.
    for (KMSModSpec* spec = specs; count > 1 && spec != specs + count - 1; ++spec) {
      OSErr error = linkEnds->add(spec->component, kmsSendingEnd, &spec->sendingEnd);
      if (error == noErr) error = linkEnds->add(spec[1].component, kmsReceivingEnd, &spec[1].receivingEnd);
      if (error != noErr) return error;
      linkEnds->pair(spec->sendingEnd, spec[1].receivingEnd);
    }
    return noErr;
  });
}

OSErr KMSSMCreateStreamII(ComponentInstance from, ComponentInstance to, KMSLinkEndID* sendingEnd,
                          KMSLinkEndID* receivingEnd) {
  return withoutExceptions(
      [&]() -> OSErr { return createPair(instance(from), instance(to), sendingEnd, receivingEnd); });
}
OSErr KMSSMCreateStreamIT(ComponentInstance from, OSType type, OSType subtype, KMSLinkEndID* sendingEnd,
                          KMSLinkEndID* receivingEnd) {
  return withoutExceptions([&]() -> OSErr {
    return createPair(instance(from), defaultOf(type, subtype), sendingEnd, receivingEnd);
  });
}
OSErr KMSSMCreateStreamTI(OSType type, OSType subtype, ComponentInstance to, KMSLinkEndID* sendingEnd,
                          KMSLinkEndID* receivingEnd) {
  return withoutExceptions([&]() -> OSErr {
    return createPair(defaultOf(type, subtype), instance(to), sendingEnd, receivingEnd);
  });
}

OSErr KMSModInsertModule(KMSModSpec* spec, KMSLinkEndID id) {
  return withoutExceptions([&]() -> OSErr {
    if (!spec) return paramErr;
    const LinkEnd* const other = linkEnds->otherOf(id);
    if (!other) return unknownStreamData;
    // A copy, because makeModule and add call components that may change the table.
    const KMSLinkEndInfo far = other->info;
    if (const OSErr error = makeModule(spec)) return error;
    const bool sends = far.type == kmsReceivingEnd;  // the end that was given
    // If the given end sends, the far one receives, so the new module needs a sending end towards
    // the far side and a receiving one towards the near side. The two add calls derive the same
    // types from far.type.
    KMSLinkEndID* const towardsFar = sends ? &spec->sendingEnd : &spec->receivingEnd;
    KMSLinkEndID* const towardsNear = sends ? &spec->receivingEnd : &spec->sendingEnd;
    OSErr error = linkEnds->add(spec->component, opposite(far.type), towardsFar);
    if (error == noErr) {
      error = linkEnds->add(spec->component, far.type, towardsNear);
      if (error != noErr) linkEnds->remove(*towardsFar);
    }
    if (error != noErr) {
      // Only a module opened by this call is closed; an instance passed in stays the caller's.
      if (spec->kind == KMSModSpec::isType) forget(spec->component, closesModule);
      return error;
    }
    // The old link holds until both new ends exist, so an earlier failure leaves the stream joined
    // as before.
    linkEnds->pair(id, *towardsNear);
    linkEnds->pair(far.id, *towardsFar);
    return noErr;
  });
}

OSErr KMSModRemoveModule(ComponentInstance module, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    const Ends* const found = endsOf(module);
    if (!found) return unknownStreamData;
    const Ends ends = *found;
    // With fewer than two ends nothing flows through the module, so its link is cut and nothing
    // takes its place. Otherwise a generic module takes over the ends with their identifiers, and
    // the neighbours' links stay valid.
    if (ends.size() < 2) {
      for (KMSLinkEndID end : ends) {
        if (const LinkEnd* const other = linkEnds->otherOf(end)) linkEnds->remove(other->info.id);
        linkEnds->remove(end);
      }
      forget(module, flags);
      return noErr;
    }
    ComponentInstance replacement = nullptr;
    if (const OSErr error = OpenADefaultComponent('strm', 'gnrc', &replacement)) return error;
    for (KMSLinkEndID id : ends) {
      const LinkEnd* const end = linkEnds->find(id);
      if (!end) continue;
      const KMSLinkEndInfo info = end->info;
      KMSSMRemoveLinkEnd(module, &info);
    }
    modules->erase(module);
    Ends& moved = (*modules)[replacement];
    // All ends are moved before the first one is introduced: introducing calls the replacement,
    // which may look at its other ends.
    for (KMSLinkEndID id : ends) {
      if (LinkEnd* const end = linkEnds->find(id)) {
        end->module = replacement;
        moved.push_back(id);
      }
    }
    for (KMSLinkEndID id : ends) {
      if (linkEnds->find(id)) linkEnds->introduce(id);
    }
    return noErr;
  });
}

void KMSModDestroyStream(KMSLinkEndID id, std::uint32_t flags) {
  withoutExceptions([&] {
    const LinkEnd* const end = linkEnds->find(id);
    if (!end) return;
    const ComponentInstance module = end->module;
    // With this flag everything connected is closed, the module of the given end included.
    if (flags & closesModule) return closeDown(module, flags, {});
    const LinkEnd* const other = linkEnds->otherOf(id);
    const ComponentInstance next = other ? other->module : nullptr;
    if (other) linkEnds->remove(other->info.id);
    linkEnds->remove(id);
    // Without the flag only the far side is closed. Passing the module as visited spares it even
    // when another path leads back to it.
    if (next) closeDown(next, closesModule, {module});
  });
}

void KMSModIdleStream(ComponentInstance first) {
  withoutExceptions([&] {
    std::unordered_set<ComponentInstance> visited;
    std::vector<ComponentInstance> waiting;
    if (endsOf(first)) waiting.push_back(first);
    while (!waiting.empty()) {
      const ComponentInstance module = waiting.back();
      waiting.pop_back();
      // A module that can be reached in several ways may wait several times, but is idled once.
      if (!visited.insert(module).second) continue;
      KMSSMIdle(module);
      const Ends* const ends = endsOf(module);
      if (!ends) continue;
      // The newest end is followed first.
      for (KMSLinkEndID end : *ends) {
        if (const LinkEnd* const other = linkEnds->otherOf(end)) waiting.push_back(other->module);
      }
    }
  });
}

// Takes over the message in every case: it goes to the receiver, or is freed here when there is
// none. The caller must not touch it afterwards.
OSErr KMSModSendData(KMSLinkEndID id, KMSStreamBuffer* message) {
  const LinkEnd* const other = receiverOf(id);
  if (!other) {
    KMSFreeMessage(message);
    return unknownStreamData;
  }
  const KMSLinkEndInfo info = other->info;
  return static_cast<OSErr>(KMSSMRcvData(other->module, &info, message));
}

OSErr KMSModSendControl(KMSLinkEndID id, OSType what, Word parameters, std::uint32_t flags) {
  const LinkEnd* const other = receiverOf(id);
  if (!other) return unknownStreamData;
  const KMSLinkEndInfo info = other->info;
  return static_cast<OSErr>(KMSSMRcvControl(other->module, &info, what, parameters, flags));
}

OSErr KMSModSendDataToLinkEndType(ComponentInstance module, std::uint32_t type, KMSStreamBuffer* message) {
  return withoutExceptions([&]() -> OSErr {
    const Ends* const all = endsOf(module);
    const Ends ends = all ? endsOfType(*all, type) : Ends{};
    if (ends.empty()) KMSFreeMessage(message);
    // A known module without ends of this type gives noErr, though the message has been freed.
    OSErr result = all ? noErr : unknownStreamData;
    for (std::size_t i = 0; i < ends.size(); ++i) {
      // A receiver may free the message at once, so the copy for the next one is made before.
      KMSStreamBuffer* copy = nullptr;
      OSErr error = noErr;
      // The last end gets the message itself, so three ends need two copies. If copying fails, the
      // current end is still served and the remaining ones get nothing.
      if (i + 1 < ends.size()) error = KMSDuplicateMessage(message, 0, &copy);
      result = KMSModSendData(ends[i], message);
      if (error != noErr) return error;
      message = copy;
    }
    return result;
  });
}

OSErr KMSModSendControlToLinkEndType(ComponentInstance module, std::uint32_t type, OSType what,
                                     Word parameters, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    const Ends* const all = endsOf(module);
    if (!all) return unknownStreamData;
    OSErr result = unknownStreamSelector;
    for (KMSLinkEndID end : endsOfType(*all, type)) {
      // Ends without a partner are skipped, so that their error does not replace a real answer.
      // The result is that of the last joined end, or unknownStreamSelector when there is none.
      if (linkEnds->otherOf(end)) result = KMSModSendControl(end, what, parameters, flags);
    }
    return result;
  });
}

OSErr KMSStreamModDefault_RcvData(ComponentInstance module, const KMSLinkEndInfo* end,
                                  KMSStreamBuffer* message) {
  if (end->type != kmsReceivingEnd && end->type != kmsSendingEnd) {
    KMSFreeMessage(message);
    return unknownStreamData;
  }
  // What arrives at a receiving end leaves through the sending ends, and the other way round.
  return KMSModSendDataToLinkEndType(module, opposite(end->type), message);
}

// Offers three kinds of question to the module itself first and returns its answer, errors
// included. If the module does not know the question, or it is of another kind, the message
// travels on through the opposite ends.
OSErr KMSStreamModDefault_RcvControl(ComponentInstance module, const KMSLinkEndInfo* end, OSType what,
                                     Word parameters, std::uint32_t flags) {
  if (end->type != kmsReceivingEnd && end->type != kmsSendingEnd) return unknownStreamData;
  ComponentResult result = badSelector;
  if (what == 'ginf' || what == 'sinf' || what == 'hchr') {
    Word* const words = parameters.to<Word*>();
    if (!words) return paramErr;
    if (what == 'ginf') result = KMSSMGetInfo(module, words[0], words[1]);
    if (what == 'sinf') result = KMSSMSetInfo(module, words[0], words[1]);
    // Here the second word receives the answer, so its address is passed; for the other two it is
    // passed as it stands.
    if (what == 'hchr') result = KMSSMHasCharacteristic(module, words[0], &words[1]);
  }
  if (!notImplemented(result) && result != unknownStreamSelector && result != notHandled) {
    return static_cast<OSErr>(result);
  }
  return KMSModSendControlToLinkEndType(module, opposite(end->type), what, parameters, flags);
}

OSErr KMSModGetComponent(KMSLinkEndID id, ComponentInstance* module) {
  if (!module) return paramErr;
  const LinkEnd* const end = linkEnds->find(id);
  if (!end) return unknownStreamData;
  *module = end->module;
  return noErr;
}
OSErr KMSModGetLinkEndRefCon(KMSLinkEndID id, Word* refCon) {
  if (!refCon) return paramErr;
  const LinkEnd* const end = linkEnds->find(id);
  if (!end) return unknownStreamData;
  *refCon = end->info.refCon;
  return noErr;
}
OSErr KMSModSetLinkEndRefCon(KMSLinkEndID id, Word refCon) {
  LinkEnd* const end = linkEnds->find(id);
  if (!end) return unknownStreamData;
  end->info.refCon = refCon;
  return noErr;
}
OSErr KMSModGetOtherLinkEnd(KMSLinkEndID id, KMSLinkEndInfo* info) {
  if (!info) return paramErr;
  const LinkEnd* const other = linkEnds->otherOf(id);
  if (!other) return unknownStreamData;
  *info = other->info;
  return noErr;
}

OSErr KMSModGetNextLinkEnd(ComponentInstance module, KMSLinkEndID id, KMSLinkEndInfo* next) {
  const Ends* const ends = endsOf(module);
  if (!ends || !next) return paramErr;
  auto place = ends->rbegin();
  // Goes from the newest end to the oldest, starting with id 0. With ends a and then b, 0 gives b,
  // b gives a, and a gives paramErr, as does an end that is not the module's.
  if (id != 0) {
    place = std::find(ends->rbegin(), ends->rend(), id);
    if (place != ends->rend()) ++place;
  }
  if (place == ends->rend()) return paramErr;
  *next = linkEnds->find(*place)->info;
  return noErr;
}
std::int32_t KMSModGetNumLinkEnds(ComponentInstance module, std::uint32_t type) {
  const Ends* const ends = endsOf(module);
  if (!ends) return 0;
  // Type 0 counts ends of all types.
  return static_cast<std::int32_t>(type == 0 ? ends->size() : endsOfType(*ends, type).size());
}

OSErr KMSOpenStreamModuleProcComponent(Word procedure, Word refCon, ComponentInstance* module) {
  if (!module) return paramErr;
  *module = nullptr;
  OwnedInstance opened;
  OSErr error = OpenADefaultComponent('strm', 'gnrc', opened.out());
  if (error == noErr) error = static_cast<OSErr>(KMSSMSetStreamModuleProc(opened, procedure, refCon));
  // Ownership passes to the caller only once the procedure is set; on failure the opened instance
  // stays with its owner and the result stays NULL.
  if (error == noErr) *module = opened.release();
  return error;
}

void KMSSMPHInitialize(KMSSMPH* helper) { *helper = {}; }
OSErr KMSSMPHInstallProc(KMSSMPH* helper, Word procedure, Word refCon) {
  helper->procedure = procedure;
  // The first call opens the helper's module; later calls only give the existing one a new
  // procedure and reference value.
  if (!helper->component) return KMSOpenStreamModuleProcComponent(procedure, refCon, &helper->component);
  return static_cast<OSErr>(KMSSMSetStreamModuleProc(helper->component, procedure, refCon));
}
OSErr KMSSMPHCreateStreamT(KMSSMPH* helper, OSType type, OSType subtype, std::uint32_t direction,
                           KMSLinkEndID* end) {
  if (!canBeJoined(helper)) return paramErr;
  return createWithHelper(helper, defaultOf(type, subtype), direction, end);
}
OSErr KMSSMPHCreateStreamC(KMSSMPH* helper, std::uint32_t direction, KMSLinkEndID* end, Component component) {
  return withoutExceptions([&]() -> OSErr {
    if (!canBeJoined(helper)) return paramErr;
    ComponentInstance other = nullptr;
    OSErr error = OpenAComponent(component, &other);
    if (error != noErr) return error;
    error = createWithHelper(helper, instance(other), direction, end);
    // Closes the component opened above along with anything joined to it, but passes the helper's
    // module as visited so that it stays open.
    if (error != noErr) closeDown(other, closesModule, {helper->component});
    return error;
  });
}
void KMSSMPHIdle(KMSSMPH* helper) { KMSModIdleStream(helper->component); }
void KMSSMPHDispose(KMSSMPH* helper) {
  withoutExceptions([&] {
    if (!helper) return;
    // Cuts the helper's link and closes what lies beyond it, leaving the helper's own module for
    // the next step.
    KMSModDestroyStream(helper->linkEnd, 0);
    // A module that was never joined is not in the table, where closeDown would pass over it, so
    // it is closed directly. The component is read again here because the calls above may have led
    // to KMSModProcH_ComponentClosed clearing it.
    if (endsOf(helper->component)) {
      closeDown(helper->component, closesModule, {});
    } else if (helper->component) {
      CloseComponent(helper->component);
    }
    *helper = {};
  });
}
// Forgets the instance and its end without closing either, so a later KMSSMPHDispose does not
// close the component a second time.
void KMSModProcH_ComponentClosed(KMSSMPH* helper) {
  helper->component = nullptr;
  helper->linkEnd = 0;
}
ComponentInstance KMSSMPH_GetComponentInstance(const KMSSMPH* helper) { return helper->component; }
KMSLinkEndID KMSSMPH_GetLinkEnd(const KMSSMPH* helper) { return helper->linkEnd; }
