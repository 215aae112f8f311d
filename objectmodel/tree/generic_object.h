// What all scriptable objects of the library have in common. A class of objects overrides what it knows, and
// hands on the rest.
#pragma once

#include <initializer_list>
#include <memory>
#include <vector>

#include "dataobjects/parameters.h"
#include "host/mirel/string.h"
#include "kinemo/objects.h"
#include "kinemo/properties.h"
#include "objectmodel/tree/interface_description.h"

class KMObjectTokenTable;

// Which child is wanted.
struct ChildKey {
  OSType childClass, subclass;
  OSType form;         // 'indx' 'ID  ' 'rele' 'name'
  std::int32_t value;  // an index from 1, an identifier, a position such as 'firs'
  Owned<MRStringRef> name;
};

// A value that a notification brings. It must last until all have heard.
struct ToldValue {
  template <typename T>
  ToldValue(const T& plain) : address(&plain), size(sizeof plain) {}
  ToldValue(const std::string& text) : address(text.data()), size(static_cast<std::uint32_t>(text.size())) {}
  ToldValue(ConstStr255Param text) : address(text), size(text[0] + 1u) {}

  const void* address;
  std::uint32_t size;
};

// Objects are made with std::make_shared: one that answers a message stays for as long as that takes.
class KMOGenericObject : public std::enable_shared_from_this<KMOGenericObject> {
 public:
  KMOGenericObject(OSType objectClass, KMObjectToken parent) : objectClass_(objectClass), parent_(parent) {}
  virtual ~KMOGenericObject() { DisposeObjectToken(); }
  KMOGenericObject(const KMOGenericObject&) = delete;
  KMOGenericObject& operator=(const KMOGenericObject&) = delete;

  OSType objectClass() const { return objectClass_; }
  KMObjectToken parent() const { return parent_; }

  // noObject until somebody asked GetToken, which makes one.
  KMObjectToken token() const { return token_; }
  KMObjectToken GetToken();
  // Its handlers go too.
  void DisposeObjectToken();

  // Tells the handlers what happened, with the values of its parameters in their order. Those at the end may
  // be missing. userCanceledErr when a handler prevents what is about to happen.
  [[nodiscard]] OSErr SendNotification(const KMNotificationDescription& notification,
                                       std::initializer_list<ToldValue> values = {});

  // All properties, also those that every object has.
  std::vector<ComponentPropertyInfo> CopyObjectPropertiesMetaData() const;

  // The answers to messages. Those that get the message put their result into it.
  [[nodiscard]] virtual OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message);
  [[nodiscard]] virtual OSErr SetProperty(OSType propertyClass, OSType property, ComponentMessage message);
  [[nodiscard]] virtual OSErr SendCommand(OSType command, ComponentMessage message);
  [[nodiscard]] virtual OSErr CountChildren(ComponentMessage message, OSType childClass, OSType subclass);
  [[nodiscard]] virtual OSErr CreateChildObject(ComponentMessage message, OSType childClass);
  [[nodiscard]] virtual OSErr DeleteChildObject(ComponentMessage message, KMObjectToken child);
  [[nodiscard]] virtual OSErr ResolveChildObject(ComponentMessage message, OSType form);
  [[nodiscard]] virtual OSErr ResolveChild(KMObjectToken* child, const ChildKey& key);

 protected:
  // What the class says of itself, made once.
  virtual const InterfaceDescription& description() const;
  // Whether this object has a property of its class at the moment.
  virtual bool hasProperty(const InterfaceEntry&) const { return true; }
  // The class's own properties, and all that the object can do.
  virtual std::vector<ComponentPropertyInfo> GetPropertiesArray() const;
  virtual Owned<ComponentInterfaceDictionary> GetInterfacePListDict() const {
    return description().dictionary();
  }
  virtual OSType GetObjectSubClass() const { return objectClass_; }
  // 2: the description changes, and nobody should keep it. The version changes with it.
  virtual std::uint32_t InterfaceCacheFlags() const { return 0; }
  virtual std::uint32_t InterfaceVersion() const { return 0x04000000; }

  [[nodiscard]] OSErr AllocateObjectToken(KMObjectTokenTable* table, KMObjectToken requested = noObject);

  // The answer to any message, without the reply.
  [[nodiscard]] OSErr answer(ComponentMessage message, OSType messageClass, OSType id);

 private:
  static std::int32_t DispatchKMMsg(ComponentMessage message, OSType messageClass, OSType id, std::uint32_t,
                                    Word object);
  [[nodiscard]] OSErr answerAboutChildren(ComponentMessage message, OSType id);
  [[nodiscard]] OSErr resolveSibling(KMObjectToken* sibling, KMObjectToken child, int step);
  [[nodiscard]] OSErr answerAboutProperty(ComponentMessage message, OSType id);
  [[nodiscard]] OSErr getInterface(ComponentMessage message, MRStringRef kind) const;

  OSType objectClass_;
  KMObjectToken parent_, token_ = noObject;
  KMObjectPrivateRef owner_{};
};
