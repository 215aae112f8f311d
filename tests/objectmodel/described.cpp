/*
 * Holds an object to its own description. The object lists its properties and notifications as
 * dictionaries, and these tell what to ask and which types to expect. Readable properties are read
 * by message and, if they may be written, set to the value just read. For notifications a handler
 * is installed for each entry, and what arrives is counted by name, with a mark on the name if the
 * parameters differ from the description.
 */
#include "tests/objectmodel/described.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/error_numbers.h"
#include "kinemo/object_interfaces.h"
#include "kinemo/object_navigation.h"
#include "kinemo/objects.h"

namespace {

using Entry = MRDictionaryRef;
using Entries = Owned<MRTypeRef>;

std::string textOf(MRTypeRef string) {
  char text[80] = "";
  if (string) MRStringGetCString(static_cast<MRStringRef>(string), text, sizeof text, 0);
  return text;
}
// Puts the characters together from the left, so "prop" becomes 'prop'. A missing key gives an
// empty text and so 0.
OSType codeOf(Entry entry, MRStringRef key) {
  OSType code = 0;
  for (const char c : textOf(MRDictionaryGetValue(entry, key))) {
    code = code << 8 | static_cast<unsigned char>(c);
  }
  return code;
}
// A missing key is not false, so a property counts as readable and writable unless its entry
// denies it.
bool isFalse(Entry entry, MRStringRef key) { return MRDictionaryGetValue(entry, key) == kMRBooleanFalse; }

Entries entriesOf(KMObjectToken object, OSType kind) {
  Entries entries;
  EXPECT_EQ(KMCopyObjectInterface(entries.out(), object, kind, '****', 0, 0, nullptr), noErr);
  return entries;
}

// The function travels as the context pointer of a plain callback. It only has to live until the
// dictionary has been gone through, which the parameter does.
void forEach(MRDictionaryRef entries, std::function<void(Entry)> call) {
  const auto callOne = [](const void*, const void* entry, void* context) {
    (*static_cast<std::function<void(Entry)>*>(context))(static_cast<Entry>(entry));
  };
  MRDictionaryApply(entries, callOne, &call);
}

// What some properties want to know; the others do not mind.
constexpr OSType componentType = 'dhlr', selector = 'kmim', characteristic = 'eyes', key = "\251nam"_code;
// Sent along with each question. The last two, from index 3 on, also accompany the writing of a
// property. The name is a Pascal string: one byte of length and five letters make 6.
constexpr ComponentMsgParam questions[] = {{'type', 'code', 4, 0, &componentType},
                                           {'sele', 'code', 4, 0, &selector},
                                           {'data', 'code', 4, 0, &characteristic},
                                           {'key ', 'code', 4, 0, &key},
                                           {'name', 'pstr', 6, 0, "\5movie"}};

struct PropertyName {
  OSType propertyClass, property;
};

OSErr ask(KMObjectToken object, const PropertyName& name, Owned<ComponentMessage>* message) {
  std::vector<ComponentMsgParam> parameters(std::begin(questions), std::end(questions));
  parameters.push_back({'pspc', 'pspc', sizeof name, 0, &name});
  KMCreateMessage(message->out(), 0, nullptr, 'prop', 'get ', parameters.data(),
                  static_cast<std::int32_t>(parameters.size()), 0);
  return KMSendMessageToObject(*message, object, 0);
}

void expectAsDescribed(KMObjectToken object, Entry entry) {
  const PropertyName name{codeOf(entry, MRLiteral("Class")), codeOf(entry, MRLiteral("ID"))};
  const OSType type = codeOf(entry, MRLiteral("DataType"));
  if (isFalse(entry, MRLiteral("CanRead"))) return;
  Owned<ComponentMessage> answer;
  const OSErr error = ask(object, name, &answer);
  // What is not there now has an error of its own.
  EXPECT_NE(error, unknownCommand);
  OSType answered = 0;
  std::uint32_t size = 0;
  const void* value = nullptr;
  // An error or an answer without a result leaves nothing to compare. The message is only looked
  // into when there was no error.
  if (error != noErr || GetNamedComponentMessageParameterInfo(answer, 0, 'rslt', &answered, &size, &value)) {
    return;
  }
  EXPECT_EQ(answered, type);
  if (isFalse(entry, MRLiteral("CanWrite"))) return;
  const bool isObject = MRDictionaryGetValue(entry, MRLiteral("ValueIsMRTypeRef")) == kMRBooleanTrue;
  // Writes back what was just read, so the object should keep its state. The value points into the
  // answer, which therefore has to live until this call is over.
  const OSErr written =
      KMSetObjectProperty(object, name.propertyClass, name.property, type, value, size,
                          isObject ? std::uint32_t{coreObjectParameter} : 0, questions + 3, 2);
  const bool lacksController = written == noMovieController || written == plugInLacksCall;
  EXPECT_TRUE(written == noErr || lacksController) << written;
}

}  // namespace

void expectPropertiesAsDescribed(KMObjectToken object) {
  const Entries properties = entriesOf(object, 'prop');
  forEach(static_cast<MRDictionaryRef>(properties.get()), [&](Entry entry) {
    SCOPED_TRACE(textOf(MRDictionaryGetValue(entry, MRLiteral("Name"))));
    expectAsDescribed(object, entry);
  });
}

DescribedNotifications::DescribedNotifications(KMObjectToken object) {
  // The list is taken over from its owner here, since hear needs it for each message; the
  // destructor releases it after the handlers are gone.
  all_ = static_cast<MRDictionaryRef>(entriesOf(object, 'noti').give());
  forEach(all_, [&](Entry entry) {
    // Starts at 0, so a notification that never came can be told from one that is not described.
    heard[textOf(MRDictionaryGetValue(entry, MRLiteral("Name")))] = 0;
    const KMMessageHandlerSpec spec{object, codeOf(entry, MRLiteral("Class")), codeOf(entry, MRLiteral("ID")),
                                    handlesBubbling};
    KMMessageHandlerRef handler = nullptr;
    EXPECT_EQ(KMInstallMessageHandler(&handler, &spec, hear, this, 0), noErr);
    handlers_.push_back(handler);
  });
}
DescribedNotifications::~DescribedNotifications() {
  for (KMMessageHandlerRef handler : handlers_) KMRemoveMessageHandler(handler);
  MRRelease(all_);
}

std::int32_t DescribedNotifications::hear(ComponentMessage message, OSType messageClass, OSType id,
                                          std::uint32_t, Word listener) {
  auto& self = *listener.to<DescribedNotifications*>();
  forEach(self.all_, [&](Entry entry) {
    if (codeOf(entry, MRLiteral("Class")) != messageClass || codeOf(entry, MRLiteral("ID")) != id) return;
    std::string name = textOf(MRDictionaryGetValue(entry, MRLiteral("Name")));
    const auto parameters = static_cast<MRArrayRef>(MRDictionaryGetValue(entry, MRLiteral("Parameters")));
    for (MRIndex i = 0; parameters && i < MRArrayGetCount(parameters); ++i) {
      const auto parameter = static_cast<Entry>(MRArrayGetValueAtIndex(parameters, i));
      OSType type = 0;
      // A parameter that is absent leaves the type at 0, which differs from the described one just
      // as a wrong type does. Each such parameter adds a mark, so two of them are counted under
      // the name with "!!" and the plain name stays as it was.
      GetNamedComponentMessageParameterInfo(message, 0, codeOf(parameter, MRLiteral("ID")), &type, nullptr,
                                            nullptr);
      if (type != codeOf(parameter, MRLiteral("DataType"))) name += "!";
    }
    ++self.heard[name];
  });
  return noErr;
}
