// The objects that there are: their names, their place in the tree, and who answers for them.
//
// Each thread has movies of its own, but the tree is one. All calls here can be made on any thread; no lock
// is held while a message travels.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "dataobjects/text_output.h"
#include "kinemo/objects.h"

// A handler of messages on an object.
struct KMOMessageHandlerPriv {
  KMMessageHandlerSpec spec;
  KMMessageDispatchUPP procedure;  // NULL once it is removed
  Word refCon;

  bool isFor(std::uint32_t direction, OSType messageClass, OSType id) const {
    return procedure && spec.flags == direction && spec.messageClass == messageClass &&
           (spec.id == 0 || spec.id == id);
  }
  // NULL when the handler is removed, or for other messages.
  KMMessageDispatchUPP procedureFor(std::uint32_t direction, OSType messageClass, OSType id) const;
  KMMessageHandlerRef reference() { return reinterpret_cast<KMMessageHandlerRef>(this); }
  void print(const TextOutput& output, int indent) const;
};

using MessageHandler = std::shared_ptr<KMOMessageHandlerPriv>;

struct KMObjectTokenPriv {
  KMObjectToken id = noObject;
  std::weak_ptr<KMObjectTokenPriv> parent;  // gone when the parent is
  KMMessageDispatchUPP dispatch = nullptr;  // NULL once the object is gone
  Word refCon;
  std::vector<MessageHandler> handlers;

  // False once the object is gone.
  bool getTarget(KMMessageDispatchUPP* procedure, Word* reference) const;
  void setComponent(ComponentInstance component);

  bool hasHandler(std::uint32_t direction, OSType messageClass, OSType id) const;
  std::vector<MessageHandler> copyHandlers() const;
  void addHandler(const MessageHandler& handler);
};
using ObjectRecord = std::shared_ptr<KMObjectTokenPriv>;

// Sends the message to the component: the procedure of handlers that are components.
std::int32_t ComponentMessageFilterDispatch(ComponentMessage message, OSType messageClass, OSType id,
                                            std::uint32_t reserved, Word component);
// The procedure of objects that are components. For one that knows no messages it also answers what every object
// says of itself.
std::int32_t ComponentObjectDispatch(ComponentMessage message, OSType messageClass, OSType id,
                                     std::uint32_t reserved, Word component);

// What a new object consists of.
struct ObjectDescription {
  KMObjectToken parent;
  KMMessageDispatchUPP dispatch;
  Word refCon;
};

class KMObjectTokenTable {
 public:
  explicit KMObjectTokenTable(std::uint32_t seed, KMObjectToken next = firstToken)
      : mask_(seed | 1), next_(next) {}

  ObjectRecord find(KMObjectToken token) const;  // NULL when there is none

  [[nodiscard]] OSErr RegisterToken(KMObjectToken token, KMObjectPrivateRef* owner,
                                    const ObjectDescription& description);
  // Chooses the token.
  [[nodiscard]] OSErr NewToken(KMObjectToken* token, KMObjectPrivateRef* owner,
                               const ObjectDescription& description);
  // Whatever a component goes by leads to one token.
  [[nodiscard]] OSErr NewTokenForComponent(KMObjectToken* token, KMObjectPrivateRef* owner,
                                           KMObjectToken parent, ComponentInstance component,
                                           const ComponentInstance* aliases, std::int32_t aliasCount);

  [[nodiscard]] OSErr InvalidateToken(KMObjectPrivateRef owner);
  // All objects below this one, but not the object itself.
  void invalidateBelow(KMObjectToken token);

  [[nodiscard]] OSErr removeHandler(KMMessageHandlerRef handler);

  // An owner's reference is the token under the mask, which is odd: the two are never equal.
  KMObjectToken tokenOf(KMObjectPrivateRef owner) const;

  void printTree(const KMObjectTokenPriv& record, const TextOutput& output, int indent) const;

 private:
  static constexpr KMObjectToken firstToken{100};

  // These are called under the lock.
  ObjectRecord get(KMObjectToken token) const;
  [[nodiscard]] OSErr add(KMObjectToken token, KMObjectPrivateRef* owner,
                          const ObjectDescription& description);
  [[nodiscard]] OSErr addNew(KMObjectToken* token, KMObjectPrivateRef* owner,
                             const ObjectDescription& description);
  KMObjectPrivateRef ownerOf(KMObjectToken token) const;
  bool findFreeToken();
  void invalidate(const ObjectRecord& record);

  std::uint32_t mask_;
  KMObjectToken next_;
  bool hasWrapped_ = false;  // tokens from before may still be in use
  std::map<KMObjectToken, ObjectRecord> records_;
  std::map<ComponentInstance, KMObjectToken> components_;
};
