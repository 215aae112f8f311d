// The objects that there are: their names, their place in the tree, and who answers for them.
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
  KMMessageHandlerRef reference() { return reinterpret_cast<KMMessageHandlerRef>(this); }
  void print(const TextOutput& output, int indent) const;
};

struct KMObjectTokenPriv {
  KMObjectToken id = noObject;
  std::weak_ptr<KMObjectTokenPriv> parent;  // gone when the parent is
  KMMessageDispatchUPP dispatch = nullptr;  // NULL once the object is gone
  Word refCon;
  std::vector<std::shared_ptr<KMOMessageHandlerPriv>> handlers;

  bool isValid() const { return dispatch; }
  bool isComponent() const;
  bool hasHandler(std::uint32_t direction, OSType messageClass, OSType id) const;
};
using ObjectRecord = std::shared_ptr<KMObjectTokenPriv>;

// Sends the message to the component. Objects that are components have it as their procedure, and so have the
// handlers that are.
std::int32_t ComponentMessageFilterDispatch(ComponentMessage message, OSType messageClass, OSType id,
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

  OSErr RegisterToken(KMObjectToken token, KMObjectPrivateRef* owner, const ObjectDescription& description);
  // Chooses the token.
  OSErr NewToken(KMObjectToken* token, KMObjectPrivateRef* owner, const ObjectDescription& description);
  // Whatever a component goes by leads to one token.
  OSErr NewTokenForComponent(KMObjectToken* token, KMObjectPrivateRef* owner, KMObjectToken parent,
                             ComponentInstance component, const ComponentInstance* aliases,
                             std::int32_t aliasCount);

  OSErr InvalidateToken(KMObjectPrivateRef owner);
  // All objects below this one, but not the object itself.
  void invalidateBelow(KMObjectToken token);

  OSErr removeHandler(KMMessageHandlerRef handler);

  // An owner's reference is the token under the mask, which is odd: the two are never equal.
  KMObjectToken tokenOf(KMObjectPrivateRef owner) const;

  void printTree(const KMObjectTokenPriv& record, const TextOutput& output, int indent) const;

 private:
  static constexpr KMObjectToken firstToken{100};

  KMObjectPrivateRef ownerOf(KMObjectToken token) const;
  bool findFreeToken();
  void invalidate(const ObjectRecord& record);

  std::uint32_t mask_;
  KMObjectToken next_;
  bool hasWrapped_ = false;  // tokens from before may still be in use
  std::map<KMObjectToken, ObjectRecord> records_;
  std::map<ComponentInstance, KMObjectToken> components_;
};
