#include "kinemo/messages.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "kinemo/calls/standard.h"
#include "kinemo/properties.h"

namespace {

class Messages : public testing::Test {
 protected:
  Messages() { EXPECT_EQ(CreateComponentMessage(&message, 0, nullptr, 'test', 'ping', nullptr, 0, 0), 0); }
  ~Messages() override { MRRelease(message); }

  OSErr set(OSType name, OSType type, std::uint32_t size, const void* value, std::uint32_t flags = 0) {
    return SetNamedComponentMessageParameter(message, 0, name, type, size, value, flags);
  }
  OSErr setNumber(OSType name, std::int32_t value, std::uint32_t flags = 0) {
    return set(name, 'long', 4, &value, flags);
  }
  std::string text(OSType name) {
    char buffer[64] = {};
    EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, name, 'cstr', sizeof buffer, buffer, nullptr,
                                                nullptr, 0),
              0);
    return buffer;
  }
  // The names of all parameters in their order.
  std::string names() {
    std::string all;
    OSType name = 0;
    for (std::uint32_t i = 0;
         !GetIndexedComponentMessageParameterInfo(message, 0, i, &name, nullptr, nullptr, nullptr); ++i) {
      all += static_cast<char>(name);
    }
    return all;
  }

  ComponentMessage message = nullptr;
};

}  // namespace

TEST_F(Messages, ParametersAreReadInAnyType) {
  EXPECT_EQ(setNumber('a', 42), 0);
  EXPECT_EQ(text('a'), "42");
  std::int32_t number = 0;
  OSType type = 0;
  std::uint32_t size = 0;
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'a', '****', 4, &number, &type, &size, 0), 0);
  EXPECT_EQ(number, 42);
  EXPECT_EQ(type, 'long');
  const std::int32_t* place = nullptr;
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'a', 'long', sizeof place, &place, nullptr, nullptr,
                                              getByReference),
            0);
  EXPECT_EQ(*place, 42);
  EXPECT_EQ(
      GetNamedComponentMessageParameter(message, 0, 'a', 'long', 2, &place, nullptr, nullptr, getByReference),
      -210);
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'a', 'pstr', 99, &place, nullptr, nullptr,
                                              getByReference),
            -50);
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'z', 'long', 4, &number, nullptr, &size, 0), -2197);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(set('a', 'long', 4, nullptr), -50);
  EXPECT_EQ(GetNamedComponentMessageParameter(nullptr, 0, 'a', 'long', 4, &number, nullptr, nullptr, 0), -50);
}

TEST_F(Messages, ParametersKeepTheirPlaces) {
  for (OSType name : {'a', 'b', 'c'}) setNumber(name, 1);
  const std::string longer(100, 'x');
  EXPECT_EQ(set('a', 'cbuf', 50, longer.data()), 0);
  EXPECT_EQ(DeleteIndexedComponentMessageParameter(message, 0, 0), 0);
  EXPECT_EQ(names(), "bc");
  setNumber('d', 4);
  EXPECT_EQ(names(), "dbc");
  for (OSType name : {'e', 'f', 'g', 'h'}) setNumber(name, 1);
  EXPECT_EQ(names(), "dbcefgh");
  EXPECT_EQ(setNumber('p', 1, protectedParameter), 0);
  EXPECT_EQ(DeleteNamedComponentMessageParameter(message, 0, 'p'), -2191);
  EXPECT_EQ(set('p', 'cbuf', 100, longer.data()), -2191) << "needs another record";
  EXPECT_EQ(setNumber('p', 2), 0) << "fits in its place";
  EXPECT_EQ(text('p'), "2");
}

TEST_F(Messages, ReferencesAreHeldOrCopied) {
  const Owned<MRStringRef> string(MRStringCreateWithCString(nullptr, "object", 0x600));
  MRStringRef reference = string;
  EXPECT_EQ(set('s', 'mrst', sizeof reference, &reference, coreObjectParameter), 0);
  EXPECT_EQ(set('t', 'mrst', 2, &reference, coreObjectParameter), -50) << "no whole reference";
  EXPECT_EQ(MRGetRetainCount(string), 2);
  MRStringRef read = nullptr;
  EXPECT_EQ(
      GetNamedComponentMessageParameter(message, 0, 's', 'mrst', sizeof read, &read, nullptr, nullptr, 0), 0);
  EXPECT_EQ(MRGetRetainCount(string), 3);
  MRRelease(read);

  const std::int32_t before = HandlesInUse();
  Handle handle = nullptr, copy = nullptr;
  QRMemPtrToHand("bytes", &handle, 5);
  EXPECT_EQ(set('h', 'hndl', sizeof handle, &handle), 0);
  QRMemDisposeHandle(handle);
  EXPECT_EQ(
      GetNamedComponentMessageParameter(message, 0, 'h', 'hndl', sizeof copy, &copy, nullptr, nullptr, 0), 0);
  EXPECT_EQ(std::string(*copy, 5), "bytes");
  QRMemDisposeHandle(copy);
  EXPECT_EQ(ResetComponentMessage(message, 0, 'test', 'ping', nullptr, 0, 0), 0);
  EXPECT_EQ(MRGetRetainCount(string), 1);
  EXPECT_EQ(HandlesInUse(), before);
}

TEST_F(Messages, ValuesByPointerStayTheCallers) {
  std::int32_t number = 1;
  EXPECT_EQ(set('n', 'long', 4, &number, parameterByPointer), 0);
  number = 2;
  EXPECT_EQ(text('n'), "2");
}

TEST_F(Messages, AReplyEndsTheRequest) {
  setNumber('q', 1, requestParameter);
  setNumber('r', 2, replyParameter);
  setNumber('b', 3, requestParameter | replyParameter);
  EXPECT_EQ(ReplyComponentMessage(message, 0, -5), 0);
  EXPECT_EQ(names(), "rb");
  EXPECT_EQ(ReplyComponentMessage(message, 0, 0), -2199);
  std::int32_t status = 0;
  bool sent = false;
  OSType id = 0;
  std::uint32_t count = 0;
  EXPECT_EQ(GetComponentMessageStatus(message, &status), 0);
  EXPECT_EQ(status, -5);
  EXPECT_EQ(GetComponentMessageAttribute(message, 'sent', 'bool', 1, &sent, nullptr, nullptr, 0), 0);
  EXPECT_TRUE(sent);
  EXPECT_EQ(GetComponentMessageAttribute(message, '_id_', 'code', 4, &id, nullptr, nullptr, 0), 0);
  EXPECT_EQ(id, 'ping');
  EXPECT_EQ(GetComponentMessageAttribute(message, 'none', 'code', 4, &id, nullptr, nullptr, 0), -2193);
  EXPECT_EQ(GetComponentMessageParamCount(message, &count, replyParameter, requestParameter | replyParameter),
            0);
  EXPECT_EQ(count, 1u);
}

TEST_F(Messages, PrintTheirParameters) {
  static std::string printed;
  printed.clear();
  const auto keep = [](const char* text, std::int32_t length) {
    printed.append(text, static_cast<std::size_t>(length));
  };
  setNumber('numb', -7);
  set('text', 'cstr', 151, (std::string(64, 'a') + std::string(64, 'b') + std::string(22, 'c')).c_str());
  set('byte', 'what', 3, "a\1b");
  EXPECT_EQ(_ComponentMessagePrintMessage(message, 0, keep), 0);
  const std::string indent(18, ' ');
  for (const std::string& part :
       {std::string("   class         test\n"), std::string("   time          0\n"),
        std::string("   Parameters:\n       param #0: \n           name:  numb\n"),
        std::string("           value: -7\n"),
        std::string(64, 'a') + indent + std::string(64, 'b') + indent + std::string(22, 'c') + "\n",
        std::string("0000:  610162")}) {
    EXPECT_NE(printed.find(part), std::string::npos) << part << "\nin\n" << printed;
  }
}

// --- Sending

namespace {

std::int32_t volume = 3;

// Knows properties, but no messages.
namespace withProperties {
ComponentResult info(Word, Word propertyClass, Word property, Word type, Word size, Word flags) {
  if (propertyClass != Word('test')) return -2195;
  const bool isVolume = property == Word('volu');
  if (!isVolume && property != Word('name')) return -2195;
  *type.to<OSType*>() = isVolume ? 'long' : 'mrst';
  *size.to<std::uint32_t*>() = isVolume ? 4 : sizeof(MRStringRef);
  *flags.to<std::uint32_t*>() = isVolume ? propertyIsReadable | propertyIsWritable
                                         : propertyIsReadable | propertyIsRetained | propertyIsObject;
  return 0;
}
MRStringRef name = nullptr;
ComponentResult get(Word, Word, Word property, Word, Word value, Word size) {
  if (property == Word('volu')) {
    *value.to<std::int32_t*>() = volume;
    *size.to<std::uint32_t*>() = 4;
  } else {
    *value.to<MRStringRef*>() = MRRetain(name);
    *size.to<std::uint32_t*>() = sizeof(MRStringRef);
  }
  return 0;
}
ComponentResult set(Word, Word, Word, Word, Word value) {
  volume = *value.to<const std::int32_t*>();
  return 0;
}
}  // namespace withProperties

// Answers messages: 'echo' with its own parameter, anything else not at all.
ComponentResult dispatch(Word, Word reference, Word) {
  auto message = reference.to<ComponentMessage>();
  OSType id = 0;
  GetComponentMessageClassAndID(message, nullptr, &id);
  if (id != 'echo') return 0;
  std::int32_t number = 0;
  const OSErr error =
      GetNamedComponentMessageParameter(message, 0, 'in', 'long', 4, &number, nullptr, nullptr, 0);
  if (error != 0) return error;
  ++number;
  SetNamedComponentMessageParameter(message, 0, 'out', 'long', 4, &number, replyParameter);
  return ReplyComponentMessage(message, 0, 0);
}

ComponentInstance open(std::span<const ComponentOperation> operations) {
  return OpenComponent(RegisterComponent({{'test', 'mess', 'test', 0, 0}, 1, "test", operations, {}}));
}

}  // namespace

TEST_F(Messages, ReachAComponentAndComeBack) {
  const ComponentOperation operations[] = {{KMDispatchComponentMessageSelector, receiveCall<dispatch>}};
  const OwnedInstance instance(open(operations));
  ResetComponentMessage(message, 0, 'test', 'echo', nullptr, 0, 0);
  set('in', 'cstr', 3, "41");
  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), 0);
  EXPECT_EQ(text('out'), "42");
  EXPECT_EQ(names(), "t");
  double time = 0;
  EXPECT_EQ(GetComponentMessageTime(message, &time), 0);
  EXPECT_GT(time, 0);
  ResetComponentMessage(message, 0, 'test', 'none', nullptr, 0, 0);
  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), -2198);
}

TEST_F(Messages, ComponentsWithoutMessagesAnswerThroughTheirProperties) {
  const ComponentOperation operations[] = {
      {KMGetComponentPropertyInfoSelector, receiveCall<withProperties::info>},
      {KMGetComponentPropertySelector, receiveCall<withProperties::get>},
      {KMSetComponentPropertySelector, receiveCall<withProperties::set>}};
  const OwnedInstance instance(open(operations));
  const Owned<MRStringRef> name(MRStringCreateWithCString(nullptr, "flute", 0x600));
  withProperties::name = name;

  EXPECT_EQ(SetComponentPropertyAsType(instance, 0, 'test', 'volu', 'pstr', 2,
                                       "\1"
                                       "5",
                                       0),
            0);
  EXPECT_EQ(volume, 5);
  char text[16] = {};
  EXPECT_EQ(GetComponentPropertyAsType(instance, 0, 'test', 'volu', 'cstr', 16, text, nullptr, nullptr, 0),
            0);
  EXPECT_STREQ(text, "5");
  EXPECT_EQ(GetComponentPropertyAsType(instance, 0, 'test', 'name', 'cstr', 16, text, nullptr, nullptr, 0),
            0);
  EXPECT_STREQ(text, "flute");
  EXPECT_EQ(MRGetRetainCount(name), 1) << "every hold was given back";
  EXPECT_EQ(SetComponentPropertyAsType(instance, 0, 'test', 'name', 'cstr', 2, "x", 0), -2191);

  std::int32_t number = 0;
  ComponentPropertyEntry entries[] = {{'test', 'volu', 'long', 4, 0, &number, 1},
                                      {'test', 'none', 'long', 4, 0, &number, 1}};
  EXPECT_EQ(GetComponentPropertiesBulk(instance, 0, entries, 2), 0);
  EXPECT_EQ(number, 5);
  EXPECT_EQ(entries[0].result, 0);
  EXPECT_EQ(entries[1].result, -2195);

  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), static_cast<std::int32_t>(0x80008002));
  ResetComponentMessage(message, 0, 'prop', 'size', nullptr, 0, 0);
  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), -2197);
}
