#include "objectmodel/panoramas/panorama_objects.h"

#include <algorithm>

#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/names.h"

namespace {

constexpr std::uint32_t readable = propertyIsReadable;
constexpr std::uint32_t readableObject = propertyIsReadable | propertyIsRetained | propertyIsObject;
constexpr std::uint32_t reference = sizeof(void*);

constexpr ComponentPropertyInfo nodeRows[] = {
    {'nrml', 'cmmt', 'cbuf', 4, readable}, {'nrml', 'ID  ', 'ui32', 4, readable},
    {'nrml', 'nam1', 'cbuf', 4, readable}, {'nrml', 'numb', 'long', 4, readable},
    {'nrml', 'type', 'code', 4, readable}, {'intf', 'imsg', 'mrdr', reference, readableObject}};
constexpr ComponentPropertyInfo hotSpotRows[] = {
    {'nrml', 'cmmt', 'cbuf', 4, readable}, {'nrml', 'enab', 'bool', 1, readable | propertyIsWritable},
    {'nrml', 'ID  ', 'ui32', 4, readable}, {'nrml', 'dest', 'cbuf', 4, readable},
    {'nrml', 'nam1', 'cbuf', 4, readable}, {'nrml', 'numb', 'long', 4, readable},
    {'nrml', 'type', 'code', 4, readable}};

using Entry = InterfaceEntry;
constexpr std::uint8_t readOnly = Entry::isReadOnly;
constexpr std::uint8_t object = Entry::isReadOnly | Entry::isReleased | Entry::isObject;
constexpr Entry nodeProperties[] = {
    {"Duration", 'time', 'dura', 'trcd', readOnly},       {"EndTime", 'time', 'endt', 'trcd', readOnly},
    {"Name", 'nrml', 'name', 'cbuf', readOnly},           {"Number", 'nrml', 'numb', 'long', readOnly},
    {"StartTime", 'time', 'strt', 'trcd', readOnly},      {"Comments", 'nrml', '@cmt', 'cbuf', readOnly},
    {"MessagesInterface", 'intf', 'imsg', 'mrdr', object}};
constexpr Entry nodeMessages[] = {{"ResolveChildByID", 'kids', 'ID  ', 0, 0, childByID},
                                  {"ResolveChildByIndex", 'kids', 'indx', 0, 0, childByNumber},
                                  {"ResolveChildByName", 'kids', 'name', 0, 0, childByName},
                                  {"CountChildrenOfType", 'kids', 'cont', 0, 0, childrenOfKind}};
constexpr Entry hotSpotProperties[] = {
    {"Comments", 'nrml', '@cmt', 'cbuf', readOnly}, {"Enabled", 'nrml', 'enab', 'bool'},
    {"UniqueID", 'nrml', 'ID  ', 'ui32', readOnly}, {"LinkDestination", 'nrml', 'dest', 'cbuf', readOnly},
    {"Name", 'nrml', 'name', 'cbuf', readOnly},     {"Number", 'nrml', 'numb', 'long', readOnly},
    {"Type", 'nrml', 'type', 'code', readOnly},     {"MessagesInterface", 'intf', 'imsg', 'mrdr', object}};
constexpr Entry hotSpotMessages[] = {{"MouseTrigger", 'cmd ', 'trig'}};

template <std::size_t count>
bool isOneOf(const ComponentPropertyInfo (&rows)[count], OSType property) {
  return property != 'imsg' &&
         std::any_of(rows, rows + count, [&](const auto& row) { return row.property == property; });
}

OSErr setCharacters(ComponentMessage message, const std::string& text) {
  return SetNamedComponentMessageParameter(
      message, 0, 'rslt', 'cbuf', static_cast<std::uint32_t>(text.size()), text.data(), replyParameter);
}

}  // namespace

// ---- Nodes

KMONodeObject::KMONodeObject(std::int32_t number, std::uint32_t id, KMOMovieObject& movie)
    : KMOGenericObject('node', movie.token()), number_(number), id_(id), movie_(movie.weak_from_this()) {}

std::vector<ComponentPropertyInfo> KMONodeObject::GetPropertiesArray() const {
  return {std::begin(nodeRows), std::end(nodeRows)};
}
Owned<ComponentInterfaceDictionary> KMONodeObject::GetInterfacePListDict() const {
  static const auto& interface = *new auto(createInterfaceDictionary({nodeProperties, {}, nodeMessages}));
  return interface;
}

OSErr KMONodeObject::getInfo(KMVRInstance* panorama, OwnedContainer* info) const {
  const auto movie = movie_.lock();
  if (!movie) return noSuchObject;
  *panorama = static_cast<KMOMovieObject&>(*movie).GetVRInstance();
  return *panorama ? KMVRGetNodeInfo(*panorama, id_, info->out()) : noPanoramaController;
}

OSErr KMONodeObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (!isOneOf(nodeRows, property)) return KMOGenericObject::GetProperty(propertyClass, property, message);
  if (property == 'numb') return setResult(message, 'ui32', number_);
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
  return isOneOf(nodeRows, property) ? propertyIsReadOnly
                                     : KMOGenericObject::SetProperty(propertyClass, property, message);
}

OSErr KMONodeObject::CountChildren(ComponentMessage message, OSType childClass, OSType) {
  if (childClass != '****' && childClass != 'hspt') return paramErr;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  const OSErr error = getInfo(&panorama, &info);
  return error != noErr ? error
                        : setResult(message, 'long', static_cast<std::int32_t>(readHotSpots(info).size()));
}

OSErr KMONodeObject::ResolveChild(KMObjectToken* child, const ChildKey& key) {
  if (key.childClass != '****' && key.childClass != 'hspt') return paramErr;
  if (key.form == 'rele' || (key.childClass == '****' && key.form != 'indx')) return noSuchObject;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  const OSErr error = getInfo(&panorama, &info);
  if (error != noErr) return error;
  const std::vector<HotSpot> all = readHotSpots(info);
  const auto count = static_cast<std::int32_t>(all.size());
  std::int32_t index = resolveIndex(key.value, count);
  if (key.form != 'indx') {
    const auto found = std::find_if(all.begin(), all.end(), [&](const HotSpot& hotSpot) {
      return key.form == 'ID  ' ? hotSpot.id == static_cast<std::uint32_t>(key.value)
                                : isSameName(key.name, nameFromStored(hotSpot.text.name));
    });
    index = static_cast<std::int32_t>(found - all.begin()) + 1;
  }
  if (index < 1 || index > count) return noSuchObject;
  const auto place = static_cast<std::size_t>(index - 1);
  if (hotSpots_.size() <= place) hotSpots_.resize(place + 1);
  if (!hotSpots_[place]) hotSpots_[place] = std::make_shared<KMOHotSpotObject>(index, *this);
  *child = hotSpots_[place]->GetToken();
  return noErr;
}

// ---- Hot spots

KMOHotSpotObject::KMOHotSpotObject(std::int32_t number, KMONodeObject& node)
    : KMOGenericObject('hspt', node.token()), number_(number), node_(node.weak_from_this()) {}

std::vector<ComponentPropertyInfo> KMOHotSpotObject::GetPropertiesArray() const {
  return {std::begin(hotSpotRows), std::end(hotSpotRows)};
}
Owned<ComponentInterfaceDictionary> KMOHotSpotObject::GetInterfacePListDict() const {
  static const auto& interface =
      *new auto(createInterfaceDictionary({hotSpotProperties, {}, hotSpotMessages}));
  return interface;
}

OSErr KMOHotSpotObject::getInfo(KMVRInstance* panorama, OwnedContainer* info, HotSpot* hotSpot) const {
  const auto node = node_.lock();
  if (!node) return noSuchObject;
  const OSErr error = static_cast<KMONodeObject&>(*node).getInfo(panorama, info);
  if (error != noErr) return error;
  const std::vector<HotSpot> all = readHotSpots(*info);
  if (number_ > static_cast<std::int32_t>(all.size())) return noSuchHotSpot;
  *hotSpot = all[static_cast<std::size_t>(number_ - 1)];
  return noErr;
}

OSErr KMOHotSpotObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (!isOneOf(hotSpotRows, property)) return KMOGenericObject::GetProperty(propertyClass, property, message);
  constexpr OSErr nobodyKnows = -1;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  HotSpot hotSpot{};
  const OSErr error = getInfo(&panorama, &info, &hotSpot);
  if (error != noErr) return error;
  switch (property) {
    case 'numb':
      return setResult(message, 'ui32', number_);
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
    default:
      return nobodyKnows;
  }
}

OSErr KMOHotSpotObject::SetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (!isOneOf(hotSpotRows, property)) return KMOGenericObject::SetProperty(propertyClass, property, message);
  if (property != 'enab') return propertyIsReadOnly;
  bool isEnabled = false;
  KMVRInstance panorama = nullptr;
  OwnedContainer info;
  HotSpot hotSpot{};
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
  return error != noErr ? error : KMVRTriggerHotSpot(panorama, hotSpot.id, info, 0);
}
