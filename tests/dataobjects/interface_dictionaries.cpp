/*
 * Checks how XML descriptions of a component's interface become dictionaries, and how those of a
 * component, its instance and a superclass are merged. The helpers build the XML from the inside
 * out, from entry to kind to whole description, and another turns the resulting dictionary back
 * into a short string. Tests compare these strings, so they depend on the order in which the
 * dictionary hands out its entries.
 */
#include "kinemo/interface_dictionaries.h"

#include <gtest/gtest.h>

#include <string>

#include "host/components.h"
#include "host/mirel/mirel.h"
#include "kinemo/calls/standard.h"

namespace {

// The key for the class can be given, so that a test can spell it in another case. Its value is
// the same in every entry, so entries differ by their ID.
std::string entry(const std::string& name, const std::string& id, const std::string& keyForClass = "Class") {
  return "<dict><key>" + keyForClass + "</key><string>nrml</string><key>ID</key><string>" + id +
         "</string><key>Name</key><string>" + name + "</string></dict>";
}
std::string kind(const std::string& key, const std::string& entries) {
  return "<key>" + key + "</key><array>" + entries + "</array>";
}
std::string description(const std::string& kinds, const std::string& cacheFlags = "") {
  const std::string flags =
      cacheFlags.empty() ? "" : "<key>CacheFlags</key><string>" + cacheFlags + "</string>";
  return "<?xml version=\"1.0\"?><plist version=\"1.0\"><dict>" + flags +
         "<key>ComponentMetaData</key><dict>" + kinds + "</dict></dict></plist>";
}
Owned<MRDataRef> data(const std::string& xml) {
  return Owned<MRDataRef>(MRDataCreate(nullptr, xml.data(), static_cast<MRIndex>(xml.size())));
}

// "Properties: nrmlaaaa=First" and so on, in the order of the kinds.
std::string shown(ComponentInterfaceDictionary dictionary) {
  std::string text;
  for (const char* kindName : {"Properties", "Notifications", "Messages"}) {
    const Owned<MRStringRef> key(MRStringCreateWithCString(nullptr, kindName, 0x600));
    auto entries = static_cast<MRDictionaryRef>(MRDictionaryGetValue(dictionary, key));
    // A missing kind leaves no trace in the text, while an empty one would still show its name and
    // a colon.
    if (!entries) continue;
    text += kindName + std::string(":");
    // The dictionary takes a plain function, so the lambda captures nothing and gets the string
    // through the context pointer.
    const auto add = [](const void* id, const void* value, void* context) {
      char name[32] = {}, identifier[32] = {};
      MRStringGetCString(static_cast<MRStringRef>(id), identifier, 32, 0x600);
      MRTypeRef nameObject = MRDictionaryGetValue(static_cast<MRDictionaryRef>(value), MRLiteral("Name"));
      MRStringGetCString(static_cast<MRStringRef>(nameObject), name, 32, 0x600);
      *static_cast<std::string*>(context) += std::string(" ") + identifier + "=" + name;
    };
    MRDictionaryApply(entries, add, &text);
    text += "; ";
  }
  return text;
}

// An empty superclass is passed as null data. The result "none" means that no dictionary was made,
// while an empty string means one without any of the three kinds.
std::string created(const std::string& xml, const std::string& superclass = "", OSErr expected = 0) {
  Owned<MRDictionaryRef> dictionary;
  const Owned<MRDataRef> second = superclass.empty() ? Owned<MRDataRef>() : data(superclass);
  EXPECT_EQ(CreateComponentInterfaceDictionaryFromXMLData(dictionary.out(), nullptr, data(xml), second, 0),
            expected);
  return dictionary ? shown(dictionary) : "none";
}

}  // namespace

TEST(InterfaceDictionaries, EntriesAreFoundByClassAndIdentifier) {
  // The spellings "PROPERTIES" and "class" must be understood like the usual ones. First and Third
  // share class and ID, so the later one replaces the earlier.
  const std::string first = description(
      kind("PROPERTIES", entry("First", "aaaa") + entry("Second", "bbbb", "class") + entry("Third", "aaaa")) +
      kind("Messages", entry("Play", "play")));
  EXPECT_EQ(created(first), "Properties: nrmlbbbb=Second nrmlaaaa=Third; Messages: nrmlplay=Play; ");
  // The class above wins. What it lacks stays.
  EXPECT_EQ(created(first, description(kind("Properties", entry("Super", "bbbb")))),
            "Properties: nrmlaaaa=Third nrmlbbbb=Super; Messages: nrmlplay=Play; ");
  EXPECT_EQ(created("no list", "", -50), "none");
  // An entry with neither class nor ID is dropped without an error. As nothing is left, the kind
  // itself is missing too, or "Properties:" would show here.
  EXPECT_EQ(created(description(kind("Properties", "<dict/>"))), "");
}

namespace {
// Held outside the tests because the component's call is a plain function. It owns no reference,
// so the test must keep the dictionary alive.
MRDictionaryRef reported = nullptr;
// Stands in for the property call of a component. It retains what it hands out, because the caller
// receives a reference of its own to release.
ComponentResult getInterface(Word, Word, Word, Word, Word value, Word) {
  *value.to<MRDictionaryRef*>() = MRRetain(reported);
  return 0;
}
}  // namespace

TEST(InterfaceDictionaries, ComponentsDescribeThemselves) {
  const std::string xml = description(kind("Properties", entry("Resource", "aaaa")));
  const ComponentResource resource{'thni', 1, xml};
  Component onlyResource = RegisterComponent({{'test', 'reso', 'test', 0, 0}, 1, "a", {}, {&resource, 1}});
  Component none = RegisterComponent({{'test', 'none', 'test', 0, 0}, 1, "b", {}, {}});
  // This component has both sources, a resource and an instance that answers the property call, so
  // the merge of the two can be seen.
  const ComponentOperation operations[] = {{KMGetComponentPropertySelector, receiveCall<getInterface>}};
  Component both = RegisterComponent({{'test', 'both', 'test', 0, 0}, 1, "c", operations, {&resource, 1}});

  Owned<MRDictionaryRef> dictionary;
  EXPECT_EQ(CopyComponentInterfaceDictionary(dictionary.out(), onlyResource, nullptr, 0), 0);
  EXPECT_EQ(shown(dictionary), "Properties: nrmlaaaa=Resource; ");
  const OwnedInstance withoutProperties(OpenComponent(onlyResource));
  // The instance does not know the property call. That is no error: the resource alone is used, as
  // it is without an instance.
  EXPECT_EQ(CopyComponentInterfaceDictionary(dictionary.out(), onlyResource, withoutProperties, 0), 0);
  EXPECT_EQ(shown(dictionary), "Properties: nrmlaaaa=Resource; ");
  // With neither a resource nor an instance there is nothing to describe the component.
  EXPECT_EQ(CopyComponentInterfaceDictionary(dictionary.out(), none, nullptr, 0), resNotFound);

  Owned<MRDictionaryRef> instanceSays;
  const std::string other =
      description(kind("Properties", entry("Instance", "aaaa") + entry("More", "cccc")));
  CreateComponentInterfaceDictionaryFromXMLData(instanceSays.out(), nullptr, data(other), nullptr, 0);
  reported = instanceSays;
  const OwnedInstance instance(OpenComponent(both));
  EXPECT_EQ(CopyComponentInterfaceDictionary(dictionary.out(), both, instance, 0), 0);
  // For nrmlaaaa the resource wins over the instance's entry, and nrmlcccc, which the instance
  // alone has, is added.
  EXPECT_EQ(shown(dictionary), "Properties: nrmlaaaa=Resource nrmlcccc=More; ");
}
