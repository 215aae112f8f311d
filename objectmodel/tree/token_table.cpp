/*
 * Keeps the tree of objects as records found by token, each with a weak link up to its parent. One
 * lock guards everything: the public methods that touch the tables take it, and the private ones
 * they call expect it to be held. Records and handlers are shared, so they can outlive their
 * removal; a procedure set to NULL then tells whoever still holds them that they are gone.
 * Procedures are copied out under the lock, so that they can be called without it.
 */
#include "objectmodel/tree/token_table.h"

#include <algorithm>

#include "host/errors.h"
#include "host/mutex.h"

namespace {

// Guards all tables with their records and handlers.
constinit Mutex tree;

std::uint32_t number(KMObjectToken token) { return static_cast<std::uint32_t>(token); }
const char* word(bool value) { return value ? "true" : "false"; }
// What "%*s" takes: the width, and a blank to fill it from.
int widthOf(int indent) { return 4 * indent; }

}  // namespace

// The component gets the bare message: class, ID and reserved value are dropped.
std::int32_t ComponentMessageFilterDispatch(ComponentMessage message, OSType, OSType, std::uint32_t,
                                            Word component) {
  return SendComponentMessage(component.to<ComponentInstance>(), message, 0, nullptr, 0);
}

void KMOMessageHandlerPriv::print(const TextOutput& output, int indent) const {
  const int width = widthOf(indent);
  output.print("%*s      class    : %4.4s\n", width, " ", fourCharacters(spec.messageClass).c_str());
  output.print("%*s      ID       : %4.4s\n", width, " ", spec.id ? fourCharacters(spec.id).c_str() : "0");
  // Asked with its own class, ID and direction, a handler matches itself, so this is false only
  // once it is removed.
  output.print("%*s      valid    : %s\n", width, " ",
               word(procedureFor(spec.flags, spec.messageClass, spec.id)));
  output.print("%*s      bubbling : %s\n", width, " ", word(spec.flags == handlesBubbling));
  output.print("%*s      capture  : %s\n", width, " ", word(spec.flags == handlesCapture));
  output.print("\n");
}

// The answer is a copy taken under the lock. A removal that comes later does not take it back, so
// ask again for each message.
KMMessageDispatchUPP KMOMessageHandlerPriv::procedureFor(std::uint32_t direction, OSType messageClass,
                                                         OSType id) const {
  const Lock lock(tree);
  return isFor(direction, messageClass, id) ? procedure : nullptr;
}

// Both values are read under one lock, so a procedure is never paired with the reference of
// another moment.
bool KMObjectTokenPriv::getTarget(KMMessageDispatchUPP* procedure, Word* reference) const {
  const Lock lock(tree);
  *procedure = dispatch;
  *reference = refCon;
  return dispatch;
}

// Does nothing for objects with a procedure of their own, nor for one that is gone, whose dispatch
// is NULL. The table's map of components is not changed here.
void KMObjectTokenPriv::setComponent(ComponentInstance component) {
  const Lock lock(tree);
  if (dispatch == ComponentObjectDispatch) refCon = component;
}

// The list is copied but the handlers are shared: one removed after the copy is still in it, with
// a NULL procedure.
std::vector<MessageHandler> KMObjectTokenPriv::copyHandlers() const {
  const Lock lock(tree);
  return handlers;
}

void KMObjectTokenPriv::addHandler(const MessageHandler& handler) {
  const Lock lock(tree);
  handlers.push_back(handler);
}

bool KMObjectTokenPriv::hasHandler(std::uint32_t direction, OSType messageClass, OSType messageID) const {
  const Lock lock(tree);
  return std::any_of(handlers.begin(), handlers.end(),
                     [&](const auto& handler) { return handler->isFor(direction, messageClass, messageID); });
}

ObjectRecord KMObjectTokenTable::find(KMObjectToken token) const {
  const Lock lock(tree);
  return get(token);
}

ObjectRecord KMObjectTokenTable::get(KMObjectToken token) const {
  const auto found = records_.find(token);
  return found == records_.end() ? nullptr : found->second;
}

// The same XOR leads both ways, and 0 stays 0. With a mask of 5, token 100 becomes 97, and 97
// becomes 100 again in tokenOf.
KMObjectPrivateRef KMObjectTokenTable::ownerOf(KMObjectToken token) const {
  return KMObjectPrivateRef{token == KMObjectToken{} ? 0 : number(token) ^ mask_};
}

KMObjectToken KMObjectTokenTable::tokenOf(KMObjectPrivateRef owner) const {
  return KMObjectToken{owner == KMObjectPrivateRef{} ? 0 : static_cast<std::uint32_t>(owner) ^ mask_};
}

OSErr KMObjectTokenTable::RegisterToken(KMObjectToken token, KMObjectPrivateRef* owner,
                                        const ObjectDescription& description) {
  const Lock lock(tree);
  return add(token, owner, description);
}

// Refuses a token already in use, a missing dispatch and, except for the root, a parent that is
// not in the table. *owner is written only once the record is stored.
OSErr KMObjectTokenTable::add(KMObjectToken token, KMObjectPrivateRef* owner,
                              const ObjectDescription& description) {
  return withoutExceptions([&]() -> OSErr {
    const bool isRoot = token == rootObject;
    const ObjectRecord parent = isRoot ? nullptr : get(description.parent);
    if ((!isRoot && !parent) || !description.dispatch || get(token)) return paramErr;
    const auto record = std::make_shared<KMObjectTokenPriv>();
    record->id = token;
    record->parent = parent;
    record->dispatch = description.dispatch;
    record->refCon = description.refCon;
    records_.emplace(token, record);
    *owner = ownerOf(token);
    return noErr;
  });
}

// Until the numbers have wrapped, next_ is taken as it is. After that, tokens in use are skipped:
// with 100 and 101 taken, a search from 100 ends at 102. Coming back to the start means that none
// is free, which addNew reports as memFullErr.
bool KMObjectTokenTable::findFreeToken() {
  const KMObjectToken start = next_;
  while (hasWrapped_ && records_.contains(next_)) {
    next_ = KMObjectToken{number(next_) + 1};
    if (next_ == noObject) next_ = firstToken;
    if (next_ == start) return false;
  }
  return true;
}

OSErr KMObjectTokenTable::NewToken(KMObjectToken* token, KMObjectPrivateRef* owner,
                                   const ObjectDescription& description) {
  const Lock lock(tree);
  return addNew(token, owner, description);
}

OSErr KMObjectTokenTable::addNew(KMObjectToken* token, KMObjectPrivateRef* owner,
                                 const ObjectDescription& description) {
  if (!findFreeToken()) return memFullErr;
  const OSErr error = add(next_, owner, description);
  // next_ has not moved yet, so a refused description uses up no token.
  if (error != noErr) return error;
  *token = next_;
  next_ = KMObjectToken{number(next_) + 1};
  if (next_ == noObject) {
    next_ = firstToken;
    hasWrapped_ = true;
  }
  return noErr;
}

OSErr KMObjectTokenTable::NewTokenForComponent(KMObjectToken* token, KMObjectPrivateRef* owner,
                                               KMObjectToken parent, ComponentInstance component,
                                               const ComponentInstance* aliases, std::int32_t aliasCount) {
  const Lock lock(tree);
  return withoutExceptions([&]() -> OSErr {
    if (!component) return paramErr;
    const auto known = components_.find(component);
    // A component already known keeps its token and its place in the tree; parent counts only for
    // a new one. Aliases are entered in both cases.
    if (known != components_.end() && get(known->second)) {
      *token = known->second;
      *owner = ownerOf(*token);
    } else {
      const OSErr error = addNew(token, owner, {parent, ComponentObjectDispatch, component});
      if (error != noErr) return error;
      components_[component] = *token;
    }
    for (std::int32_t i = 0; aliases && i < aliasCount; ++i) components_[aliases[i]] = *token;
    return noErr;
  });
}

// The caller must pass a pointer of its own, not the one inside records_: the erase destroys that
// one, and the record is still used afterwards.
void KMObjectTokenTable::invalidate(const ObjectRecord& record) {
  records_.erase(record->id);
  // Aliases give one token several entries, so all of them are searched by value.
  std::erase_if(components_, [&](const auto& entry) { return entry.second == record->id; });
  // A message that is on its way may still hold the record and its handlers.
  for (const auto& handler : record->handlers) handler->procedure = nullptr;
  record->handlers.clear();
  record->dispatch = nullptr;
}

// Objects below this one stay in the table; invalidateBelow is what removes them.
OSErr KMObjectTokenTable::InvalidateToken(KMObjectPrivateRef owner) {
  const Lock lock(tree);
  const ObjectRecord record = get(tokenOf(owner));
  if (!record) return paramErr;
  invalidate(record);
  return noErr;
}

void KMObjectTokenTable::invalidateBelow(KMObjectToken token) {
  const Lock lock(tree);
  // Takes the record by value because it climbs with it, until it meets the token or runs out of
  // parents. In a chain 1, 100, 101, 102, the objects below 100 are 101 and 102.
  const auto isBelow = [&](ObjectRecord record) {
    while ((record = record->parent.lock())) {
      if (record->id == token) return true;
    }
    return false;
  };
  // All of them are found before the first one goes, because the others are found through it.
  std::vector<ObjectRecord> below;
  // Copying the pointers also keeps this loop from erasing entries of the map it runs over, and
  // gives invalidate pointers of its own.
  for (const auto& [other, record] : records_) {
    if (isBelow(record)) below.push_back(record);
  }
  for (const ObjectRecord& record : below) invalidate(record);
}

OSErr KMObjectTokenTable::removeHandler(KMMessageHandlerRef reference) {
  const Lock lock(tree);
  // The reference may be an old one: it is compared, not followed.
  for (const auto& [token, record] : records_) {
    auto& handlers = record->handlers;
    const auto found = std::find_if(handlers.begin(), handlers.end(),
                                    [&](const auto& handler) { return handler->reference() == reference; });
    if (found == handlers.end()) continue;
    (*found)->procedure = nullptr;
    // The procedure is cleared first because copies of the list may still hold this handler.
    handlers.erase(found);
    return noErr;
  }
  return paramErr;
}

namespace {

// Prints the record, then looks through the whole list for its children and prints each one 4
// columns further in. The lock must not be held here, since getTarget, copyHandlers and the
// handlers' print take it themselves.
void print(const KMObjectTokenPriv& record, const std::vector<ObjectRecord>& all, const TextOutput& output,
           int indent) {
  const int width = widthOf(indent);
  KMMessageDispatchUPP procedure = nullptr;
  Word reference;
  const bool isValid = record.getTarget(&procedure, &reference);
  output.print("%*s  Object ID %d\n", width, " ", static_cast<int>(record.id));
  output.print("%*s    valid     : %s\n", width, " ", word(isValid));
  output.print("%*s    component : %s\n", width, " ", word(procedure == ComponentObjectDispatch));
  const std::vector<MessageHandler> handlers = record.copyHandlers();
  if (!handlers.empty()) output.print("\n%*s    Message Handlers\n", width, " ");
  for (const MessageHandler& handler : handlers) handler->print(output, indent);
  output.print("\n");
  for (const ObjectRecord& other : all) {
    if (other->parent.lock().get() == &record) print(*other, all, output, indent + 1);
  }
}

}  // namespace

void KMObjectTokenTable::printTree(const KMObjectTokenPriv& record, const TextOutput& output,
                                   int indent) const {
  std::vector<ObjectRecord> all;
  {
    // Held only while the pointers are copied. They keep the records alive during printing, even
    // if objects are invalidated meanwhile.
    const Lock lock(tree);
    for (const auto& [token, other] : records_) all.push_back(other);
  }
  print(record, all, output, indent);
}
