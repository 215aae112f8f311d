// The nodes of a panorama and their hot spots as objects.
#pragma once

#include "foundation/atoms.h"
#include "kinemo/panoramas.h"
#include "objectmodel/panoramas/panorama_world.h"
#include "objectmodel/tree/generic_object.h"

class KMOMovieObject;

// Has to be held by a shared_ptr: hot spots take their weak reference from it, and with an empty
// one they could answer only noSuchObject.
class KMONodeObject : public KMOGenericObject {
 public:
  KMONodeObject(std::int32_t number, std::uint32_t id, KMOMovieObject& movie);

  std::uint32_t id() const { return id_; }
  // The panorama, while the movie is open, and what it tells about the node.
  [[nodiscard]] OSErr getInfo(KMVRInstance* panorama, OwnedContainer* info) const;

  [[nodiscard]] OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr CountChildren(ComponentMessage message, OSType childClass, OSType subclass) override;
  [[nodiscard]] OSErr ResolveChild(KMObjectToken* child, const ChildKey& key) override;

 protected:
  const InterfaceDescription& description() const override;

 private:
  std::int32_t number_;  // from 1
  // The controller is asked by this, never by number_.
  std::uint32_t id_;
  // Does not keep the movie alive; once it is gone, getInfo gives noSuchObject.
  std::weak_ptr<KMOGenericObject> movie_;
  // Number n is in slot n - 1; the other slots are empty.
  std::vector<std::shared_ptr<KMOGenericObject>> hotSpots_;  // those that were looked up
};

// Stands for a place in the node's list, not for an ID: when the list changes, it tells of
// whatever is at that place then.
class KMOHotSpotObject : public KMOGenericObject {
 public:
  KMOHotSpotObject(std::int32_t number, KMONodeObject& node);

  [[nodiscard]] OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SendCommand(OSType command, ComponentMessage message) override;

 protected:
  const InterfaceDescription& description() const override;

 private:
  [[nodiscard]] OSErr getInfo(KMVRInstance* panorama, OwnedContainer* info, HotSpot* hotSpot) const;

  std::int32_t number_;  // from 1
  // Weak, because the node owns its hot spots and a shared pointer back would keep both forever.
  std::weak_ptr<KMOGenericObject> node_;
};
