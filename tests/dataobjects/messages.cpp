/*
 * Checks component messages: records with a class, an identifier and a list of named, typed
 * parameters. The fixture makes a message for each test and releases it afterwards, and its
 * helpers work on whatever message the member holds at that moment. The first tests cover storing,
 * converting, replacing and deleting parameters, along with who owns the references in them. Later
 * ones cover replies and printing, and finally sending to a plug-in, where property calls travel
 * as messages or messages as property calls, depending on what the component knows.
 */
#include "kinemo/messages.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <string>
#include <utility>

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/testing/memory.h"
#include "kinemo/data_objects.h"
#include "tests/support/host_folder.h"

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
  // Reading as 'cstr' converts whatever type was stored, so a number comes back in decimal digits.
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
    // The index runs until the call reports an error, which it does past the last parameter.
    for (std::uint32_t i = 0;
         !GetIndexedComponentMessageParameterInfo(message, 0, i, &name, nullptr, nullptr, nullptr); ++i) {
      // Keeps the low byte, which is the last character of a longer name: 'out' shows as t.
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
  // The type '****' accepts any type. The value comes unconverted, and its real type is reported.
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'a', '****', 4, &number, &type, &size, 0), 0);
  EXPECT_EQ(number, 42);
  EXPECT_EQ(type, 'long');
  const std::int32_t* place = nullptr;
  // By reference, the call hands out the address of the value inside the message, so the buffer
  // has to hold a pointer and not the number.
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'a', 'long', sizeof place, &place, nullptr, nullptr,
                                              getByReference),
            0);
  EXPECT_EQ(*place, 42);
  EXPECT_EQ(
      GetNamedComponentMessageParameter(message, 0, 'a', 'long', 2, &place, nullptr, nullptr, getByReference),
      -210);
  // A string made from the number would lie nowhere in the message, so a converted value cannot be
  // had by reference.
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'a', 'pstr', 99, &place, nullptr, nullptr,
                                              getByReference),
            -50);
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'z', 'long', 4, &number, nullptr, &size, 0),
            noSuchParameter);
  // A parameter that is not there sets the size to 0, replacing the 4 from the read above.
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(set('a', 'long', 4, nullptr), paramErr);
  // A boolean is a valid object of another kind. It must be recognised as no message, just like
  // null.
  auto* const noMessage = static_cast<ComponentMessage>(const_cast<void*>(MRTypeRef{kMRBooleanTrue}));
  for (const ComponentMessage other : {ComponentMessage{}, noMessage})
    EXPECT_EQ(GetNamedComponentMessageParameter(other, 0, 'a', 'long', 4, &number, nullptr, nullptr, 0),
              paramErr);
}

TEST_F(Messages, ParametersKeepTheirPlaces) {
  for (OSType name : std::initializer_list<OSType>{'a', 'b', 'c'}) setNumber(name, 1);
  const std::string longer(100, 'x');
  // The value grows from 4 to 50 bytes, yet its parameter stays first: deleting index 0 then
  // leaves b and c.
  EXPECT_EQ(set('a', 'cbuf', 50, longer.data()), 0);
  EXPECT_EQ(DeleteIndexedComponentMessageParameter(message, 0, 0), 0);
  EXPECT_EQ(names(), "bc");
  setNumber('d', 4);
  // A new parameter takes the place that the deleted one left free. Later ones go to the end once
  // no place is free.
  EXPECT_EQ(names(), "dbc");
  for (OSType name : std::initializer_list<OSType>{'e', 'f', 'g', 'h'}) setNumber(name, 1);
  EXPECT_EQ(names(), "dbcefgh");
  EXPECT_EQ(setNumber('p', 1, protectedParameter), 0);
  EXPECT_EQ(DeleteNamedComponentMessageParameter(message, 0, 'p'), propertyIsReadOnly);
  // Protection forbids deleting the parameter or giving it a larger record, but a value of the
  // same size may still be written over the old one, as the next line shows.
  EXPECT_EQ(set('p', 'cbuf', 100, longer.data()), propertyIsReadOnly) << "needs another record";
  EXPECT_EQ(setNumber('p', 2), 0) << "fits in its place";
  EXPECT_EQ(text('p'), "2");
}

TEST_F(Messages, ReferencesAreHeldOrCopied) {
  const Owned<MRStringRef> string(MRStringCreateWithCString(nullptr, "object", 0x600));
  MRStringRef reference = string;
  EXPECT_EQ(set('s', 'mrst', sizeof reference, &reference, coreObjectParameter), 0);
  EXPECT_EQ(set('t', 'mrst', 2, &reference, coreObjectParameter), paramErr) << "no whole reference";
  // One count is the test's and one the message's. The refused call in between has taken none.
  EXPECT_EQ(MRGetRetainCount(string), 2);
  MRStringRef read = nullptr;
  EXPECT_EQ(
      GetNamedComponentMessageParameter(message, 0, 's', 'mrst', sizeof read, &read, nullptr, nullptr, 0), 0);
  // Reading hands the caller a reference of its own, which is released below.
  EXPECT_EQ(MRGetRetainCount(string), 3);
  MRRelease(read);

  const std::int32_t before = HandlesInUse();
  Handle handle = nullptr, copy = nullptr;
  QRMemPtrToHand("bytes", &handle, 5);
  // The message takes a copy of the handle, so the original can be disposed of at once. Reading
  // makes a further copy, which the reader has to dispose of.
  EXPECT_EQ(set('h', 'hndl', sizeof handle, &handle), 0);
  QRMemDisposeHandle(handle);
  EXPECT_EQ(
      GetNamedComponentMessageParameter(message, 0, 'h', 'hndl', sizeof copy, &copy, nullptr, nullptr, 0), 0);
  EXPECT_EQ(std::string(*copy, 5), "bytes");
  QRMemDisposeHandle(copy);
  EXPECT_EQ(ResetComponentMessage(message, 0, 'test', 'ping', nullptr, 0, 0), 0);
  // The reset has let go of the string as well as the message's copy of the handle, so both counts
  // are back where they began.
  EXPECT_EQ(MRGetRetainCount(string), 1);
  EXPECT_EQ(HandlesInUse(), before);
}

// A value may be an object of a client's own class, who hears of its end.
TEST_F(Messages, MayChangeAndGoWhenAValueEnds) {
  // Static, because the finalise callback is a plain function and cannot capture it.
  static std::function<void()> atEnd;
  KMDataObjectClassCallbacks callbacks{};
  callbacks.instanceSize = [](KMDataObjectPropertyItemSet*, Word) -> std::uint32_t { return 1; };
  // The function is taken out before it runs, so it runs once, and an empty atEnd afterwards
  // proves that the value was finalised.
  callbacks.finalize = [](KMDataObject, void*, Word) { std::exchange(atEnd, nullptr)(); };
  KMDataObjectClass made = nullptr;
  ASSERT_EQ(KMDataObjectRegisterClass(&made, nullptr, 0, 'ends', nullptr, 0, 0, &callbacks, 0), 0);

  const std::int64_t larger = 7;
  // Five ways for the value to lose its place: a larger value, deletion, a reply, a reset and the
  // end of the message.
  const std::function<OSErr()> changes[] = {
      [&] { return set('v', 'comp', sizeof larger, &larger); },
      [&] { return DeleteNamedComponentMessageParameter(message, 0, 'v'); },
      [&] { return ReplyComponentMessage(message, 0, 0); },
      [&] { return ResetComponentMessage(message, 0, 'test', 'ping', nullptr, 0, 0); },
      [&] { return MRRelease(std::exchange(message, nullptr)), OSErr{noErr}; },
  };
  // What the finaliser does in the middle of such a change: add twelve parameters, a to l, so that
  // the list has to grow, or release the message itself.
  const std::function<void()> meanwhile[] = {
      [&] {
        // The message is tested because the last change has already set the member to null when
        // the finaliser runs.
        for (OSType name = 'a'; message && name < 'm'; ++name) setNumber(name, 1);
      },
      [&] { MRRelease(std::exchange(message, nullptr)); },
  };
  for (const auto& change : changes) {
    for (const auto& happens : meanwhile) {
      KMDataObject value = nullptr;
      ASSERT_EQ(KMDataObjectCreateInstance(&value, 'ends', nullptr, nullptr), 0);
      atEnd = happens;
      EXPECT_EQ(set('v', 'mrty', sizeof value, &value, coreObjectParameter), 0);
      // From here on the message holds the last reference, so the change below ends the value.
      MRRelease(value);
      // The change must succeed even if the message was released while it was under way.
      EXPECT_EQ(change(), 0);
      EXPECT_FALSE(atEnd) << "it went with the message";
      // The member may be null by now, because a change or the finaliser has released the message.
      // The next line makes a new one for the next pair.
      MRRelease(message);
      ASSERT_EQ(CreateComponentMessage(&message, 0, nullptr, 'test', 'ping', nullptr, 0, 0), 0);
    }
  }
  EXPECT_EQ(KMDataObjectUnregisterClass(made), 0);
}

TEST_F(Messages, AnyValueIsReadAsItWasStored) {
  // Only handles and core objects are references, whatever the flags say.
  const std::int64_t number = 1LL << 40;
  std::int64_t read = 0;
  // The flag claims ownership, but a 'comp' is a plain number. Treated as a reference, 2 to the
  // power of 40 would be used as an address.
  EXPECT_EQ(set('n', 'comp', sizeof number, &number, ownedParameter), 0);
  EXPECT_EQ(
      GetNamedComponentMessageParameter(message, 0, 'n', 'comp', sizeof read, &read, nullptr, nullptr, 0), 0);
  EXPECT_EQ(read, number);

  std::uint32_t size = 1;
  // A null value is accepted when its size is 0. With a size of 4, as in an earlier test, it is an
  // error.
  EXPECT_EQ(set('e', 'cbuf', 0, nullptr), 0);
  EXPECT_EQ(GetNamedComponentMessageParameter(message, 0, 'e', 'cbuf', 0, nullptr, nullptr, &size, 0), 0);
  EXPECT_EQ(size, 0u);
}

TEST_F(Messages, AreWholeOrNotMadeWithoutMemory) {
  OwnedHandle handle;
  QRMemPtrToHand("bytes", handle.out(), 5);
  const Handle value = handle;
  const std::int32_t before = HandlesInUse();
  const ComponentMsgParam parameters[] = {{'h', 'hndl', sizeof value, 0, &value},
                                          {'t', 'cbuf', 5, 0, "bytes"}};
  // Each round lets a later allocation fail, until one round gets through without a failure.
  for (int n = 1;; ++n) {
    Owned<ComponentMessage> made;
    OSErr created = 0, added = 0;
    const MemoryFailure failure(n);
    // A handle is copied for the first parameter here, and again for each name in the loop below.
    // The last name, h, replaces the one given here.
    created = CreateComponentMessage(made.out(), 0, nullptr, 'test', 'ping', parameters, 2, 0);
    // The old value stays when there is no room for the new one.
    for (OSType name = 'a'; !created && !added && name <= 'h'; ++name)
      added = SetNamedComponentMessageParameter(made, 0, name, 'hndl', sizeof value, &value, 0);
    if (!failure.happened()) break;
    // Whichever call met the failure must report it.
    EXPECT_EQ(created ? created : added, memFullErr) << n;
    // A failed creation leaves no half-made message behind.
    EXPECT_EQ(!made, created != 0) << n;
    if (made) {
      // Whether a new name or the replacement of h failed, the h from the creation must still be
      // there.
      EXPECT_EQ(GetNamedComponentMessageParameterInfo(made, 0, 'h', nullptr, nullptr, nullptr), 0) << n;
    }
    // The message goes before the count, so any handle still in use would be one that the failed
    // call has lost.
    made.reset();
    EXPECT_EQ(HandlesInUse(), before) << n;
  }
}

TEST_F(Messages, ValuesByPointerStayTheCallers) {
  std::int32_t number = 1;
  // The message keeps the address and not the 4 bytes, so it sees the later change. The variable
  // must live for as long as the value is read.
  EXPECT_EQ(set('n', 'long', 4, &number, parameterByPointer), 0);
  number = 2;
  EXPECT_EQ(text('n'), "2");
}

TEST_F(Messages, AReplyEndsTheRequest) {
  setNumber('q', 1, requestParameter);
  setNumber('r', 2, replyParameter);
  setNumber('b', 3, requestParameter | replyParameter);
  EXPECT_EQ(ReplyComponentMessage(message, 0, -5), 0);
  // The reply removes q, which belongs to the request alone. A parameter marked for both stays.
  EXPECT_EQ(names(), "rb");
  // A message takes one reply. The refused second one leaves the status at -5.
  EXPECT_EQ(ReplyComponentMessage(message, 0, 0), messageRepliedBefore);
  std::int32_t status = 0;
  bool sent = false;
  OSType id = 0;
  std::uint32_t count = 0;
  EXPECT_EQ(GetComponentMessageStatus(message, &status), 0);
  EXPECT_EQ(status, -5);
  EXPECT_EQ(GetComponentMessageAttribute(message, 'sent', 'bool', 1, &sent, nullptr, nullptr, 0), 0);
  // A reply counts as sent, although the message went to no component.
  EXPECT_TRUE(sent);
  EXPECT_EQ(GetComponentMessageAttribute(message, '_id_', 'code', 4, &id, nullptr, nullptr, 0), 0);
  EXPECT_EQ(id, 'ping');
  EXPECT_EQ(GetComponentMessageAttribute(message, 'none', 'code', 4, &id, nullptr, nullptr, 0),
            noSuchMessageAttribute);
  // The last argument says which flags to look at, the one before it what they must be. Replies
  // that are not also requests are wanted, so r counts and b does not.
  EXPECT_EQ(GetComponentMessageParamCount(message, &count, replyParameter, requestParameter | replyParameter),
            0);
  EXPECT_EQ(count, 1u);
}

TEST_F(Messages, PrintTheirParameters) {
  // Static, because the printer takes a plain function. It is cleared first, since it outlives the
  // test.
  static std::string printed;
  printed.clear();
  const auto keep = [](const char* text, std::int32_t length) {
    printed.append(text, static_cast<std::size_t>(length));
  };
  setNumber('numb', -7);
  set('text', 'cstr', 151, (std::string(64, 'a') + std::string(64, 'b') + std::string(22, 'c')).c_str());
  set('byte', 'what', 3, "a\1b");
  OwnedHandle handle;
  QRMemPtrToHand("0123456789abcdefghij", handle.out(), 20);
  const Handle value = handle;
  set('hand', 'hndl', sizeof value, &value);
  EXPECT_EQ(_ComponentMessagePrintMessage(message, 0, keep), 0);
  const std::string indent(18, ' ');
  // Long text is broken after 64 characters, with 18 spaces before the next piece. Bytes of an
  // unknown type appear in hexadecimal, so a, 1 and b give 610162. A handle is shown by its
  // contents, 16 bytes to a row, with the offset in decimal.
  for (const std::string& part :
       {std::string("   class         test\n"), std::string("   time          0\n"),
        std::string("   Parameters:\n       param #0: \n           name:  numb\n"),
        std::string("           value: -7\n"),
        std::string(64, 'a') + indent + std::string(64, 'b') + indent + std::string(22, 'c') + "\n",
        std::string("0000:  610162"),
        "0000:  30313233 34353637 38396162 63646566  0123456789abcdef\n" + indent + "0016:  6768696A "}) {
    EXPECT_NE(printed.find(part), std::string::npos) << part << "\nin\n" << printed;
  }
}

// --- Sending, to the components of the plug-in in plug_in/

namespace {

class MessagesToPlugIns : public Messages {
 protected:
  // The plug-in is linked into the scratch folder before a component is asked for, because it has
  // to be there to be found. The link has a fixed name, so a test can call this once.
  static ComponentInstance open(OSType subtype) {
    std::filesystem::create_symlink(TEST_PLUG_IN, scratchFolder() / "halden/Components/messages.so");
    return OpenDefaultComponent('test', subtype);
  }
};

}  // namespace

TEST_F(MessagesToPlugIns, AreAnswered) {
  const OwnedInstance instance(open('mess'));
  ResetComponentMessage(message, 0, 'test', 'echo', nullptr, 0, 0);
  set('in', 'cstr', 3, "41");
  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), 0);
  // The component reads the text 41, adds one and replies with the parameter 'out'.
  EXPECT_EQ(text('out'), "42");
  // This is the last letter of 'out'. The request's 'in' is gone after the reply.
  EXPECT_EQ(names(), "t");
  double time = 0;
  EXPECT_EQ(GetComponentMessageTime(message, &time), 0);
  // Sending stamps the message with a time.
  EXPECT_GT(time, 0);
  ResetComponentMessage(message, 0, 'test', 'none', nullptr, 0, 0);
  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), messageNotReplied);
  // Any address that is not null will do here, as the call refuses a reply procedure before using
  // it.
  auto* const later = reinterpret_cast<OpaqueComponentMessageReplyProc*>(&time);
  EXPECT_EQ(SendComponentMessage(instance, message, 0, later, 0), paramErr);

  // A value that lies in the component can be read where it is.
  const std::int32_t* property = nullptr;
  EXPECT_EQ(GetComponentPropertyAsType(instance, 0, 'test', 'some', 'long', sizeof property, &property,
                                       nullptr, nullptr, getByReference),
            0);
  ASSERT_TRUE(property);
  // The pointer leads to the component's own storage and not into a message, so it still holds
  // after the call.
  EXPECT_EQ(*property, 7);
}

TEST_F(MessagesToPlugIns, BecomePropertiesWhereNobodyKnowsMessages) {
  const OwnedInstance instance(open('prop'));
  EXPECT_EQ(SetComponentPropertyAsType(instance, 0, 'test', 'volu', 'cstr', 2, "5", 0), 0);
  char text[16] = {};
  EXPECT_EQ(GetComponentPropertyAsType(instance, 0, 'test', 'volu', 'cstr', 16, text, nullptr, nullptr, 0),
            0);
  EXPECT_STREQ(text, "5");
  const void* place = nullptr;
  // The stored text would have to be converted to a number, and the result would have no lasting
  // place to point to.
  EXPECT_EQ(GetComponentPropertyAsType(instance, 0, 'test', 'volu', 'long', sizeof place, &place, nullptr,
                                       nullptr, getByReference),
            -50)
      << "it would lie in a message that is gone";

  EXPECT_EQ(GetComponentPropertyAsType(instance, 0, 'test', 'name', 'cstr', 16, text, nullptr, nullptr, 0),
            0);
  EXPECT_STREQ(text, "flute");
  Owned<MRStringRef> name;
  EXPECT_EQ(GetComponentPropertyAsType(instance, 0, 'test', 'name', 'mrst', sizeof(MRStringRef), name.out(),
                                       nullptr, nullptr, 0),
            0);
  // The name arrives as an object that the caller must release, which its owner here does.
  EXPECT_EQ(MRGetRetainCount(name), 2) << "the plug-in's hold and this one";
  EXPECT_EQ(SetComponentPropertyAsType(instance, 0, 'test', 'name', 'cstr', 2, "x", 0), propertyIsReadOnly);

  std::int32_t number = 0;
  // Both entries write to the same number and start with a result of 1, so a result of 0 must have
  // been written by the call.
  ComponentPropertyEntry entries[] = {{'test', 'volu', 'long', 4, 0, &number, 1},
                                      {'test', 'none', 'long', 4, 0, &number, 1}};
  // One failing entry does not fail the whole call. Its error stands in its own result, and the
  // number keeps the 5 from the first entry.
  EXPECT_EQ(GetComponentPropertiesBulk(instance, 0, entries, 2), 0);
  EXPECT_EQ(number, 5);
  EXPECT_EQ(entries[0].result, 0);
  EXPECT_EQ(entries[1].result, noSuchProperty);

  // A message of class 'test' has no counterpart among the property calls. The cast is needed
  // because the literal is too large for a signed 32-bit number.
  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), static_cast<std::int32_t>(0x80008002));
  ResetComponentMessage(message, 0, 'prop', 'size', nullptr, 0, 0);
  // The class 'prop' is understood as a property request, but this message carries none of the
  // parameters that such a request needs.
  EXPECT_EQ(SendComponentMessage(instance, message, 0, nullptr, 0), noSuchParameter);
}
