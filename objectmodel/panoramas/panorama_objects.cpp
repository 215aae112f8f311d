/*
 * Lets scripts reach the nodes of a panorama and their hot spots. An object keeps little more than
 * its number and a weak reference to its parent; apart from a node's number and ID, what it tells
 * is read anew for each message. A hot spot asks its node, the node gets the panorama from the
 * movie and the node's atom container from the controller, and the readers of panorama_world.h
 * take that apart. When a parent is gone or there is no panorama, the message ends with an error.
 * Properties and commands not handled here go on to KMOGenericObject.
 */
#include "objectmodel/panoramas/panorama_objects.h"

#include <algorithm>

#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/names.h"

namespace {

using Entry = InterfaceEntry;
constexpr std::uint8_t readOnly = Entry::isReadOnly;
constexpr Entry nodeProperties[] = {
    {"Name", 'nrml', 'name', 'cbuf', readOnly},     {"Number", 'nrml', 'numb', 'long', readOnly},
    {"UniqueID", 'nrml', 'ID  ', 'ui32', readOnly}, {"Type", 'nrml', 'type', 'code', readOnly},
    {"Comments", 'nrml', 'cmmt', 'cbuf', readOnly}, {"MessagesInterface", 'intf', 'imsg', 'mrdr', readOnly}};
constexpr Entry nodeMessages[] = {{"ResolveChildByID", 'kids', 'ID  ', 0, 0, childByID},
                                  {"ResolveChildByIndex", 'kids', 'indx', 0, 0, childByNumber},
                                  {"ResolveChildByName", 'kids', 'name', 0, 0, childByName},
                                  {"CountChildrenOfType", 'kids', 'cont', 0, 0, childrenOfKind}};
constexpr Entry hotSpotProperties[] = {
    {"Comments", 'nrml', 'cmmt', 'cbuf', readOnly}, {"Enabled", 'nrml', 'enab', 'bool', Entry::isWriteOnly},
    {"UniqueID", 'nrml', 'ID  ', 'ui32', readOnly}, {"LinkDestination", 'nrml', 'dest', 'cbuf', readOnly},
    {"Name", 'nrml', 'name', 'cbuf', readOnly},     {"Number", 'nrml', 'numb', 'long', readOnly},
    {"Type", 'nrml', 'type', 'code', readOnly},     {"MessagesInterface", 'intf', 'imsg', 'mrdr', readOnly}};
constexpr Entry hotSpotMessages[] = {{"MouseTrigger", 'cmd ', 'trig'}};

// Compares only the code of the property, not its class. 'imsg' stands in both tables but is
// passed over, so that KMOGenericObject answers it.
bool isOneOf(std::span<const Entry> properties, OSType property) {
  return property != 'imsg' && std::ranges::any_of(properties, [&](const Entry& entry) {
           return propertyInfoOf(entry).property == property;
         });
}

// The size counts no terminating zero, and an empty text is a result of size 0, not an error.
OSErr setCharacters(ComponentMessage message, const std::string& text) {
  return SetNamedComponentMessageParameter(
      message, 0, 'rslt', 'cbuf', static_cast<std::uint32_t>(text.size()), text.data(), replyParameter);
}

}  // namespace

// ---- Nodes

KMONodeObject::KMONodeObject(std::int32_t number, std::uint32_t id, KMOMovieObject& movie)
    : KMOGenericObject('node', movie.token()), number_(number), id_(id), movie_(movie.weak_from_this()) {}

const InterfaceDescription& KMONodeObject::description() const {
  static const auto& description = *new InterfaceDescription({nodeProperties}, {}, {nodeMessages});
  return description;
}

OSErr KMONodeObject::getInfo(KMVRInstance* panorama, OwnedContainer* info) const {
  // Holding the movie until the return keeps it alive during the call to the controller. The cast
  // below is valid because the constructor takes nothing but a KMOMovieObject.
  const auto movie = movie_.lock();
  if (!movie) return noSuchObject;
  *panorama = static_cast<KMOMovieObject&>(*movie).GetVRInstance();
  return *panorama ? KMVRGetNodeInfo(*panorama, id_, info->out()) : noPanoramaController;
}

OSErr KMONodeObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (!isOneOf(nodeProperties, property))
    return KMOGenericObject::GetProperty(propertyClass, property, message);
  // Number and ID are in the object, so these two are answered without the movie; the rest needs
  // an open panorama.
  if (property == 'numb') return setResult(message, 'long', number_);
  if (property == 'ID  ') return setResult(message, 'ui32', id_);
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  const OSErr error = getInfo(&panorama, &info);
  if (error != noErr) return error;
  if (property == 'type') return setResult(message, 'code', KMVRGetNodeType(panorama, id_));
  const PanoramaText text = readNodeText(info);
  return setCharacters(message, property == 'nam1' ? text.name : text.comment);
}

OSErr KMONodeObject::SetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  // Every property in the table is read-only, so the message need not be looked at.
  return isOneOf(nodeProperties, property) ? propertyIsReadOnly
                                           : KMOGenericObject::SetProperty(propertyClass, property, message);
}

OSErr KMONodeObject::CountChildren(ComponentMessage message, OSType childClass, OSType) {
  // A node has no children but hot spots, so both classes give the same count.
  if (childClass != '****' && childClass != 'hspt') return paramErr;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  const OSErr error = getInfo(&panorama, &info);
  return error != noErr ? error
                        : setResult(message, 'long', static_cast<std::int32_t>(readHotSpots(info).size()));
}

OSErr KMONodeObject::ResolveChild(KMObjectToken* child, const ChildKey& key) {
  if (key.childClass != '****' && key.childClass != 'hspt') return paramErr;
  // Without a particular class a child is found by its index only; 'rele' is refused for both
  // classes.
  if (key.form == 'rele' || (key.childClass == '****' && key.form != 'indx')) return noSuchObject;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  const OSErr error = getInfo(&panorama, &info);
  if (error != noErr) return error;
  const std::vector<HotSpot> all = readHotSpots(info);
  const auto count = static_cast<std::int32_t>(all.size());
  // Final for 'indx' only; the other forms replace it below.
  std::int32_t index = resolveIndex(key.value, count);
  if (key.form != 'indx') {
    const auto found = std::find_if(all.begin(), all.end(), [&](const HotSpot& hotSpot) {
      return key.form == 'ID  ' ? hotSpot.id == static_cast<std::uint32_t>(key.value)
                                : isSameName(key.name, nameFromStored(hotSpot.text.name));
    });
    // When nothing matches, this is one past the last: with 3 hot spots it becomes 4, which the
    // range check below turns into noSuchObject. Of several with the same name the first is taken.
    index = static_cast<std::int32_t>(found - all.begin()) + 1;
  }
  if (index < 1 || index > count) return noSuchObject;
  const auto place = static_cast<std::size_t>(index - 1);
  // Slots are filled on demand: if number 3 is asked for first, the vector grows to 3 and the
  // first two slots stay empty. Later lookups of that place find the same object again, whichever
  // form of key led there.
  if (hotSpots_.size() <= place) hotSpots_.resize(place + 1);
  if (!hotSpots_[place]) hotSpots_[place] = std::make_shared<KMOHotSpotObject>(index, *this);
  *child = hotSpots_[place]->GetToken();
  return noErr;
}

// ---- Hot spots

KMOHotSpotObject::KMOHotSpotObject(std::int32_t number, KMONodeObject& node)
    : KMOGenericObject('hspt', node.token()), number_(number), node_(node.weak_from_this()) {}

const InterfaceDescription& KMOHotSpotObject::description() const {
  static const auto& description = *new InterfaceDescription({hotSpotProperties}, {}, {hotSpotMessages});
  return description;
}

OSErr KMOHotSpotObject::getInfo(KMVRInstance* panorama, OwnedContainer* info, HotSpot* hotSpot) const {
  const auto node = node_.lock();
  if (!node) return noSuchObject;
  const OSErr error = static_cast<KMONodeObject&>(*node).getInfo(panorama, info);
  if (error != noErr) return error;
  const std::vector<HotSpot> all = readHotSpots(*info);
  // The list is read anew and may be shorter than when this object was made. Below 1 the number
  // cannot be, since ResolveChild turns such an index away, so the subtraction that follows stays
  // in range.
  if (number_ > static_cast<std::int32_t>(all.size())) return noSuchHotSpot;
  *hotSpot = all[static_cast<std::size_t>(number_ - 1)];
  return noErr;
}

OSErr KMOHotSpotObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (!isOneOf(hotSpotProperties, property))
    return KMOGenericObject::GetProperty(propertyClass, property, message);
  constexpr OSErr nobodyKnows = -1;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  HotSpot hotSpot{};
  // Unlike a node, a hot spot has to be found before it tells even its number; one past the end of
  // the list gives noSuchHotSpot.
  const OSErr error = getInfo(&panorama, &info, &hotSpot);
  if (error != noErr) return error;
  switch (property) {
    case 'numb':
      return setResult(message, 'long', number_);
    case 'ID  ':
      return setResult(message, 'ui32', hotSpot.id);
    case 'type':
      return setResult(message, 'code', hotSpot.type);
    case 'nam1':
      return setCharacters(message, hotSpot.text.name);
    case 'cmmt':
      return setCharacters(message, hotSpot.text.comment);
    case 'dest':
      return setCharacters(message, hotSpot.destination);
    // 'enab' ends here, since it can be set but not read.
    default:
      return nobodyKnows;
  }
}

OSErr KMOHotSpotObject::SetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (!isOneOf(hotSpotProperties, property))
    return KMOGenericObject::SetProperty(propertyClass, property, message);
  if (property != 'enab') return propertyIsReadOnly;
  bool isEnabled = false;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  HotSpot hotSpot{};
  // The value comes first: a message without a usable one fails before the panorama is asked for.
  OSErr error = getParameter(message, 'data', 'bool', &isEnabled);
  if (error == noErr) error = getInfo(&panorama, &info, &hotSpot);
  return error != noErr ? error : KMVREnableHotSpot(panorama, 0, hotSpot.id, isEnabled);
}

OSErr KMOHotSpotObject::SendCommand(OSType command, ComponentMessage message) {
  if (command != 'trig') return KMOGenericObject::SendCommand(command, message);
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  HotSpot hotSpot{};
  const OSErr error = getInfo(&panorama, &info, &hotSpot);
  // The controller gets the node's container along with the ID, so `info` has to last until the
  // call returns.
  return error != noErr ? error : KMVRTriggerHotSpot(panorama, hotSpot.id, info, 0);
}
