// Ways from object to object, and what the root and the settings answer.
#include "kinemo/object_navigation.h"

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/access_keys.h"
#include "kinemo/atoms.h"
#include "kinemo/library.h"
#include "kinemo/object_interfaces.h"
#include "kinemo/properties.h"
#include "tests/objectmodel/described.h"
#include "tests/objectmodel/objects.h"

namespace {

KMObjectToken settings() {
  KMObjectToken token{};
  EXPECT_EQ(KMGetObjectChild(&token, rootObject, 'pref', 0, 'indx', 1), noErr);
  return token;
}

template <typename T>
T read(KMObjectToken object, OSType propertyClass, OSType property, OSType type,
       std::initializer_list<ComponentMsgParam> parameters = {}, OSErr error = noErr) {
  T value{};
  EXPECT_EQ(KMGetObjectProperty(object, propertyClass, property, type, &value, sizeof value, nullptr,
                                parameters.begin(), static_cast<std::int32_t>(parameters.size())),
            error);
  return value;
}

template <typename T>
OSErr write(KMObjectToken object, OSType propertyClass, OSType property, OSType type, T value,
            std::initializer_list<ComponentMsgParam> parameters = {}) {
  return KMSetObjectProperty(object, propertyClass, property, type, &value, sizeof value, 0,
                             parameters.begin(), static_cast<std::int32_t>(parameters.size()));
}

}  // namespace

TEST(Navigation, GoesToChildrenParentsAndSiblings) {
  const KMObjectToken pref = settings();
  KMObjectToken token{};
  EXPECT_EQ(KMGetObjectParent(&token, pref), noErr);
  EXPECT_EQ(token, rootObject);
  EXPECT_EQ(KMGetObjectParent(&token, rootObject), noSuchObject);
  EXPECT_EQ(token, noObject);
  EXPECT_EQ(KMGetObjectParent(&token, noObject), paramErr);
  EXPECT_EQ(KMGetObjectChild(&token, rootObject, 'pref', 0, 'indx', 'last'), noErr);
  EXPECT_EQ(token, pref);
  EXPECT_EQ(KMGetObjectChild(&token, rootObject, 'pref', 0, 'indx', 2), noSuchObject);
  EXPECT_EQ(KMGetObjectChild(&token, rootObject, 'pref', 0, 'what', 1), unknownChildForm);
  EXPECT_EQ(KMGetObjectSibling(&token, pref, 'next'), noSuchObject);
  EXPECT_EQ(KMGetObjectChild(&token, pref, 'what', 0, 'indx', 1), noSuchObject);
  std::uint32_t count = 9;
  EXPECT_EQ(KMGetObjectChildCount(&count, rootObject, '****', 0), noErr);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(KMGetObjectChildCount(&count, pref, '****', 0), noErr);
  EXPECT_EQ(count, 0u);
}

TEST(Navigation, SpecifiersRememberAWay) {
  // An object whose children are itself, and that writes down what they are asked by.
  static std::string asked;
  TestObject object;
  static KMObjectToken token;
  token = object.token;
  object.answer = [](ComponentMessage message) {
    char text[16] = "";
    GetNamedComponentMessageParameter(message, 0, 'valu', 'cstr', sizeof text, text, nullptr, nullptr, 0);
    asked += std::string(text) + " ";
    SetNamedComponentMessageParameter(message, 0, 'rslt', 'mobj', sizeof token, &token, replyParameter);
  };
  KMObjectSpecifier way = nullptr, copy = nullptr;
  ASSERT_EQ(KMNewObjectSpecifier(&way), noErr);
  KMObjectToken found{};
  EXPECT_EQ(KMResolveObjectSpecifier(&found, object.token, way), noErr);
  EXPECT_EQ(found, noObject);
  EXPECT_EQ(KMAddLeafToObjectSpecifier(way, 'trak', 0, 'name', "first", 5), noErr);
  EXPECT_EQ(KMAddLeafToObjectSpecifier(way, 'chap', 'text', 'indx', 3, 0), noErr);
  EXPECT_EQ(KMAddLeafToObjectSpecifier(way, 'trak', 0, 'name', "last", 4), noErr);
  EXPECT_EQ(KMResolveObjectSpecifier(&found, object.token, way), noErr);
  EXPECT_EQ(found, object.token);
  EXPECT_EQ(asked, "first 3 last ");

  const struct {
    std::string name;
    std::int32_t number;
  } leaves[] = {{"last", 0}, {"", 3}, {"first", 0}};
  OSType childClass = 0, subclass = 0, form = 0;
  Word key;
  std::uint32_t length = 0;
  for (std::int32_t i = 0; i < 3; ++i) {
    ASSERT_EQ(KMGetLeafFromObjectSpecifier(way, i, &childClass, &subclass, &form, &key, &length), noErr);
    if (form == 'name') {
      EXPECT_EQ(std::string(key.to<const char*>(), length), leaves[i].name);
    } else {
      EXPECT_EQ(key.to<std::int32_t>(), leaves[i].number);
      EXPECT_EQ(subclass, 'text');
    }
  }
  EXPECT_EQ(KMGetLeafFromObjectSpecifier(way, 3, &childClass, &subclass, &form, &key, &length), paramErr);

  std::uint32_t count = 0;
  KMRetainObjectSpecifier(way, &count);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(KMDuplicateObjectSpecifier(&copy, way), noErr);
  EXPECT_EQ(KMReleaseObjectSpecifier(copy, &count), noErr);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(KMReleaseObjectSpecifier(way, &count), noErr);
  EXPECT_EQ(KMReleaseObjectSpecifier(way, &count), noErr);
  EXPECT_EQ(KMReleaseObjectSpecifier(way, &count), paramErr);
}

TEST(Navigation, ASpecifierOfTheRootAsksNobody) {
  const WatchingHandler handler("asked", rootObject, handlesCapture, 'kids');
  KMObjectSpecifier root = nullptr;
  KMNewObjectSpecifier(&root);
  KMAddLeafToObjectSpecifier(root, 'kmim', 0, 'indx', 1, 0);
  KMObjectToken found{};
  EXPECT_EQ(KMResolveObjectSpecifier(&found, noObject, root), noErr);
  EXPECT_EQ(found, rootObject);
  EXPECT_EQ(takeLog(), "");
  EXPECT_EQ(KMResolveObjectSpecifier(&found, rootObject, root), noSuchObject);
  EXPECT_EQ(takeLog(), "asked4 ");
  KMReleaseObjectSpecifier(root, nullptr);
}

TEST(RootObject, KnowsVersionsAndErrors) {
  EnterMovies();
  EXPECT_EQ(read<std::uint32_t>(rootObject, 'nrml', 'omvr', 'vers'), 0x0120200Fu);
  const OSType type = 'dhlr', selector = 'kmim';
  EXPECT_NE(read<std::uint32_t>(rootObject, 'nrml', 'cvrs', 'ui32', {{'type', 'code', 4, 0, &type}}), 0u);
  EXPECT_EQ(read<std::uint32_t>(rootObject, 'nrml', 'gest', 'ui32', {{'type', 'code', 4, 0, &selector}}),
            read<std::uint32_t>(rootObject, 'nrml', 'vers', 'vers'));
  read<std::uint32_t>(rootObject, 'nrml', 'gest', 'ui32', {}, noSuchParameter);
  read<std::uint32_t>(rootObject, 'nrml', 'none', 'ui32', {}, noSuchProperty);
  EXPECT_EQ(write(rootObject, 'objt', 'clas', 'code', type), propertyIsReadOnly);
  EXPECT_EQ(write(rootObject, 'objt', 'scls', 'code', type), noSuchProperty);

  for (const auto& [number, text] : {std::pair{-2186, "Error: kmNoSuchObjectErr"}, {5, "Error #: 5"}}) {
    const ComponentMsgParam data{'data', 'long', 4, 0, &number};
    Owned<ComponentMessage> message;
    KMCreateMessage(message.out(), 0, nullptr, 'cmd ', 'ferr', &data, 1, 0);
    EXPECT_EQ(KMSendMessageToObject(message, rootObject, 0), noErr);
    char answer[64] = "";
    GetNamedComponentMessageParameter(message, 0, 'rslt', 'cstr', sizeof answer, answer, nullptr, nullptr, 0);
    EXPECT_STREQ(answer, text);
  }
  ExitMovies();
}

TEST(RootObject, DescribesItself) {
  const Owned<MRDataRef> list(read<MRDataRef>(rootObject, 'pnfo', 'list', 'mrdt'));
  ASSERT_TRUE(list);
  const Owned<MRDictionaryRef> all(read<MRDictionaryRef>(rootObject, 'intf', 'iall', 'mrdr')),
      properties(read<MRDictionaryRef>(rootObject, 'intf', 'iprp', 'mrdr')),
      messages(read<MRDictionaryRef>(rootObject, 'intf', 'imsg', 'mrdr'));
  ASSERT_TRUE(all && properties && messages);
  EXPECT_EQ(MRDictionaryGetValue(all, MRLiteral("Messages")), messages.get());
  // Both forms have the same properties.
  EXPECT_EQ(MRDictionaryGetCount(properties) * MRIndex{sizeof(ComponentPropertyInfo)}, MRDataGetLength(list));
  expectPropertiesAsDescribed(rootObject);
  expectPropertiesAsDescribed(settings());
  const auto* version = static_cast<MRDictionaryRef>(MRDictionaryGetValue(properties, MRLiteral("nrmlcvrs")));
  ASSERT_TRUE(version);
  EXPECT_TRUE(MREqual(MRDictionaryGetValue(version, MRLiteral("Name")), MRLiteral("ComponentVersion")));
  EXPECT_EQ(MRArrayGetCount(static_cast<MRArrayRef>(MRDictionaryGetValue(version, MRLiteral("Parameters")))),
            3);
  read<MRDictionaryRef>(rootObject, 'intf', 'inti', 'mrdr', {}, noSuchProperty);
}

TEST(ObjectInterfaces, AreLookedUpEntryByEntry) {
  const OSType version[] = {'nrml', 'cvrs'};
  const std::int16_t second = 1;
  const struct {
    OSType kind, form, type;
    std::uint32_t size;
    const void* value;
    const char* name;
  } entries[] = {{'prop', 'ID  ', 'pspc', 8, version, "ComponentVersion"},
                 {'prop', 'name', 'cstr', 17, "componentversion", "ComponentVersion"},
                 {'mesg', 'indx', 'shor', 2, &second, "CreateChild"}};
  MRTypeRef found = nullptr;
  for (const auto& e : entries) {
    ASSERT_EQ(KMCopyObjectInterface(&found, rootObject, e.kind, e.form, e.type, e.size, e.value), noErr)
        << e.name;
    const Owned<MRStringRef> name(MRStringCreateWithCString(nullptr, e.name, 0x600));
    EXPECT_TRUE(
        MREqual(MRDictionaryGetValue(static_cast<MRDictionaryRef>(found), MRLiteral("Name")), name.get()));
    MRRelease(found);
  }
  EXPECT_EQ(KMCopyObjectInterface(&found, rootObject, '****', 0, 0, 0, nullptr), noErr);
  EXPECT_EQ(MRDictionaryGetCount(static_cast<MRDictionaryRef>(found)), 2);
  MRRelease(found);
  EXPECT_EQ(KMCopyObjectInterface(&found, rootObject, '****', 'indx', 'shor', 2, &second), paramErr);
  EXPECT_EQ(KMCopyObjectInterface(&found, rootObject, 'what', '****', 0, 0, nullptr), paramErr);
  EXPECT_EQ(KMCopyObjectInterface(&found, rootObject, 'noti', '****', 0, 0, nullptr), noSuchProperty);
  EXPECT_EQ(KMCopyObjectInterfaceByIndex(&found, rootObject, 'mesg', 70), noSuchProperty);
  EXPECT_EQ(found, nullptr);
}

TEST(Settings, KeepWhatIsSet) {
  EnterMovies();
  const KMObjectToken pref = settings();
  EXPECT_EQ(read<OSType>(pref, 'objt', 'clas', 'code'), 'pref');
  EXPECT_EQ(write(pref, 'pref', 'lang', 'shor', std::int16_t{3}), paramErr) << "the system has that";
  EXPECT_EQ(write(pref, 'pref', 'dspe', 'bool', true), noErr);
  EXPECT_EQ(write(pref, 'pref', 'dspo', 'ui32', std::uint32_t{7}), noErr);
  EXPECT_EQ(read<std::uint32_t>(pref, 'pref', 'dspo', 'ui32'), 7u);
  EXPECT_TRUE(read<bool>(pref, 'pref', 'dspe', 'bool'));
  read<bool>(pref, 'pref', 'acsp', 'bool', {}, paramErr);
  EXPECT_EQ(write(pref, 'pref', 'acsp', 'bool', true), noErr);
  EXPECT_TRUE(read<bool>(pref, 'pref', 'acsp', 'bool'));
  EXPECT_EQ(write(pref, 'pref', 'cspd', 'ui32', std::uint32_t{1}), noErr);
  EXPECT_EQ(read<std::int32_t>(pref, 'pref', 'cspd', 'long'), 51200) << "nobody can change it";
  ExitMovies();
}

TEST(Settings, HoldOneAccessKeyOfAName) {
  EnterMovies();
  const KMObjectToken pref = settings();
  const ComponentMsgParam name{'name', 'cstr', 6, 0, "movie"};
  read<Handle>(pref, 'pref', 'mkey', 'text', {name}, paramErr);
  for (const char* key : {"first", "second"}) {
    EXPECT_EQ(KMSetObjectProperty(pref, 'pref', 'mkey', 'cstr', key,
                                  static_cast<std::uint32_t>(std::strlen(key) + 1), 0, &name, 1),
              noErr);
    const OwnedHandle stored(read<Handle>(pref, 'pref', 'mkey', 'text', {name}));
    EXPECT_EQ(std::string(*stored, static_cast<std::size_t>(QRMemGetHandleSize(stored))), key);
  }
  // The program may have one of its own beside that for all programs.
  OwnedHandle own;
  QRMemPtrToHand("own", own.out(), 3);
  EXPECT_EQ(KMRegisterAccessKey(reinterpret_cast<ConstStr255Param>("\5movie"), 0, own), noErr);
  EXPECT_EQ(KMSetObjectProperty(pref, 'pref', 'mkey', 'cstr', "third", 6, 0, &name, 1), noErr);
  KMAtomContainer keys = nullptr;
  EXPECT_EQ(KMGetAccessKeys(reinterpret_cast<ConstStr255Param>("\5movie"), 0, &keys), noErr);
  EXPECT_EQ(KMCountChildrenOfType(keys, rootAtom, 'acky'), 2);
  KMDisposeAtomContainer(keys);
  EXPECT_EQ(KMUnregisterAccessKey(reinterpret_cast<ConstStr255Param>("\5movie"), 0, own), noErr);
  EXPECT_EQ(KMSendToObject(pref, 0, nullptr, 'cmd ', 'dmky', &name, 1, 0), noErr);
  EXPECT_EQ(KMSendToObject(pref, 0, nullptr, 'cmd ', 'dmky', &name, 1, 0), paramErr)
      << "the first key is gone too";
  EXPECT_EQ(KMSendToObject(pref, 0, nullptr, 'cmd ', 'none', nullptr, 0, 0), unknownCommand);
  ExitMovies();
}
