#include "objectmodel/tree/generic_object.h"

#include <algorithm>

#include "host/drop_error.h"
#include "host/mirel/mirel.h"
#include "host/stored_names.h"
#include "kinemo/object_navigation.h"
#include "objectmodel/core_values.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/names.h"

namespace {

template <typename Rows>
auto find(Rows& rows, OSType propertyClass, OSType property) {
  return std::find_if(std::begin(rows), std::end(rows), [&](const ComponentPropertyInfo& row) {
    return row.propertyClass == propertyClass && row.property == property;
  });
}

}  // namespace

// ---- The token

OSErr KMOGenericObject::AllocateObjectToken(KMObjectTokenTable* table, KMObjectToken requested) {
  const ObjectDescription description{parent_, DispatchKMMsg, this};
  if (requested == noObject) return table->NewToken(&token_, &owner_, description);
  const OSErr error = table->RegisterToken(requested, &owner_, description);
  if (error == noErr) token_ = requested;
  return error;
}

void KMOGenericObject::DisposeObjectToken() {
  if (token_ != noObject) KMDisposeObjectToken(owner_);
  token_ = noObject;
  owner_ = {};
}

KMObjectToken KMOGenericObject::GetToken() {
  KMOKinemoObject* root = nullptr;
  if (token_ == noObject && GetKinemoObject(&root) == noErr)
    dropError("the token stays 0 then", AllocateObjectToken(&root->tokens()));
  return token_;
}

OSErr KMOGenericObject::SendNotification(const KMNotificationDescription& notification,
                                         std::initializer_list<ToldValue> values) {
  ComponentMsgParam parameters[std::size(notification.parameters)];
  std::int32_t count = 0;
  for (const ToldValue& value : values) {
    const KMNotificationParameter& described = notification.parameters[count];
    const std::uint32_t flags = isCoreObjectType(described.type) ? std::uint32_t{coreObjectParameter} : 0;
    parameters[count++] = {described.id, described.type, value.size, flags, value.address};
  }
  return KMPostNotification(owner_, 0, nullptr, notification.messageClass, notification.id, parameters, count,
                            notification.flags);
}

// ---- Messages

std::int32_t KMOGenericObject::DispatchKMMsg(ComponentMessage message, OSType messageClass, OSType id,
                                             std::uint32_t, Word object) {
  // Nothing to hold means that the object is on its way out, and only its last notifications still travel.
  const auto held = object.to<KMOGenericObject*>()->weak_from_this().lock();
  const OSErr result = held ? held->answer(message, messageClass, id) : paramErr;
  ReplyComponentMessage(message, 0, result);
  return result;
}

OSErr KMOGenericObject::answer(ComponentMessage message, OSType messageClass, OSType id) {
  switch (messageClass) {
    case 'kids':
      return answerAboutChildren(message, id);
    case 'prop':
      return answerAboutProperty(message, id);
    case 'cmd ':
      return SendCommand(id, message);
    default:
      return paramErr;
  }
}

OSErr KMOGenericObject::answerAboutChildren(ComponentMessage message, OSType id) {
  OSType childClass = 0, subclass = 0;
  KMObjectToken child = noObject;
  switch (id) {
    case 'indx':
    case 'ID  ':
    case 'name':
    case 'next':
    case 'prev':
    case 'rele':
      return ResolveChildObject(message, id);
    case 'cont':
      dropError("it may be left out", getParameter(message, 'clas', 'code', &childClass));
      dropError("it may be left out", getParameter(message, 'modi', 'code', &subclass));
      return CountChildren(message, childClass, subclass);
    case 'brth':
      dropError("it may be left out", getParameter(message, 'clas', 'code', &childClass));
      return CreateChildObject(message, childClass);
    case 'deth':
      dropError("it may be left out", getParameter(message, 'reft', 'mobj', &child));
      return DeleteChildObject(message, child);
    default:
      return paramErr;
  }
}

OSErr KMOGenericObject::answerAboutProperty(ComponentMessage message, OSType id) {
  struct {
    OSType propertyClass, property;
  } name{};
  const OSErr error = getParameter(message, 'pspc', 'pspc', &name);
  if (error != noErr) return error;
  // The interface descriptions call it so.
  if (name.propertyClass == 'nrml' && name.property == 'name') name.property = 'nam1';
  if (id == 'get ') return GetProperty(name.propertyClass, name.property, message);
  return id == 'set ' ? SetProperty(name.propertyClass, name.property, message) : noErr;
}

// ---- Children

OSErr KMOGenericObject::CountChildren(ComponentMessage message, OSType, OSType) {
  return setResult(message, 'long', std::int32_t{0});
}
OSErr KMOGenericObject::CreateChildObject(ComponentMessage, OSType) { return paramErr; }
OSErr KMOGenericObject::DeleteChildObject(ComponentMessage, KMObjectToken) { return paramErr; }

// The child of the same class that comes before this one, or after it.
OSErr KMOGenericObject::resolveSibling(KMObjectToken* sibling, KMObjectToken child, int step) {
  ChildKey key{.form = 'indx'};
  const OSErr error = KMGetObjectProperty(child, 'objt', 'clas', 'code', &key.childClass,
                                          sizeof key.childClass, nullptr, nullptr, 0);
  if (error != noErr) return error;
  KMObjectToken found = noObject;
  do {
    ++key.value;
    if (ResolveChild(&found, key) != noErr) return noSuchObject;
  } while (found != child);
  key.value += step;
  return key.value < 1 ? noSuchObject : ResolveChild(sibling, key);
}

OSErr KMOGenericObject::ResolveChildObject(ComponentMessage message, OSType form) {
  ChildKey key{};
  key.form = form;
  dropError("it may be left out", getParameter(message, 'clas', 'code', &key.childClass));
  dropError("it may be left out", getParameter(message, 'modi', 'code', &key.subclass));
  KMObjectToken child = noObject;
  OSErr error = noErr;
  switch (form) {
    case 'next':
    case 'prev':
      error = getParameter(message, 'reff', 'mobj', &child);
      if (error == noErr) error = resolveSibling(&child, child, form == 'next' ? 1 : -1);
      return error == noErr ? setResult(message, 'mobj', child) : error;
    case 'name':
      error = getParameter(message, 'valu', 'mrst', &key.name);
      break;
    case 'indx':
    case 'ID  ':
    case 'rele': {
      // Identifiers and codes may need all 32 bits.
      std::uint32_t value = 0;
      error = getParameter(message, 'valu', 'ui32', &value);
      key.value = static_cast<std::int32_t>(value);
      break;
    }
    default:
      error = unknownChildForm;
  }
  if (error == noErr) error = ResolveChild(&child, key);
  if (error == noSuchObject && form == 'name') {
    // Characters were read as Halden Roman, and may be UTF-8.
    if (const auto characters = encode(key.name, encodingRoman)) {
      key.name = nameFromStored(*characters);
      error = ResolveChild(&child, key);
    }
  }
  return error == noErr ? setResult(message, 'mobj', child) : error;
}
OSErr KMOGenericObject::ResolveChild(KMObjectToken*, const ChildKey&) { return noSuchObject; }

// ---- Commands

OSErr KMOGenericObject::SendCommand(OSType, ComponentMessage) { return unknownCommand; }

// ---- Properties

std::vector<ComponentPropertyInfo> KMOGenericObject::CopyObjectPropertiesMetaData() const {
  std::vector<ComponentPropertyInfo> rows = GetPropertiesArray();
  for (const InterfaceEntry& entry : propertiesOfEveryObject) {
    const ComponentPropertyInfo row = propertyInfoOf(entry);
    const auto own = find(rows, row.propertyClass, row.property);
    if (own == rows.end()) {
      rows.push_back(row);
    } else {
      *own = row;
    }
  }
  return rows;
}

const InterfaceDescription& KMOGenericObject::description() const {
  static const auto& nothingOfItsOwn = *new InterfaceDescription({}, {}, {});
  return nothingOfItsOwn;
}

std::vector<ComponentPropertyInfo> KMOGenericObject::GetPropertiesArray() const {
  std::vector<ComponentPropertyInfo> rows;
  for (const InterfaceEntry& property : description().properties()) {
    if (hasProperty(property)) rows.push_back(propertyInfoOf(property));
  }
  return rows;
}

// NULL stands for all kinds.
OSErr KMOGenericObject::getInterface(ComponentMessage message, MRStringRef kind) const {
  const auto whole = GetInterfacePListDict();
  if (!whole) return memFullErr;
  if (!kind) return setResult(message, 'mrdr', whole);
  const auto part = static_cast<MRDictionaryRef>(MRDictionaryGetValue(whole, kind));
  return part ? setResult(message, 'mrdr', Owned<MRDictionaryRef>::retained(part)) : noSuchProperty;
}

OSErr KMOGenericObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (propertyClass == 'pnfo' && property == 'meta') property = 'iprp';
  switch (property) {
    case 'clas':
      return setResult(message, 'code', objectClass());
    case 'scls':
      return setResult(message, 'code', GetObjectSubClass());
    case 'flgs':
      return setResult(message, 'ui32', InterfaceCacheFlags());
    case 'seed':
      return setResult(message, 'ui32', InterfaceVersion());
    case 'tokn':
      return setResult(message, 'mobj', token());
    case 'momy':
      return setResult(message, 'mobj', parent());
    case 'list': {
      const auto rows = CopyObjectPropertiesMetaData();
      const Owned<MRDataRef> list(
          MRDataCreate(nullptr, rows.data(), static_cast<MRIndex>(rows.size() * sizeof rows[0])));
      return list ? setResult(message, 'mrdt', list) : memFullErr;
    }
    case 'iall':
      return getInterface(message, nullptr);
    case 'iprp':
      return getInterface(message, MRLiteral("Properties"));
    case 'imsg':
      return getInterface(message, MRLiteral("Messages"));
    case 'inti':
      return getInterface(message, MRLiteral("Notifications"));
    default:
      return noSuchProperty;
  }
}

OSErr KMOGenericObject::SetProperty(OSType, OSType property, ComponentMessage) {
  for (const OSType readOnly : {'clas', 'tokn', 'momy', 'list', 'iprp', 'iall', 'imsg', 'inti'}) {
    if (property == readOnly) return propertyIsReadOnly;
  }
  return noSuchProperty;
}
