// Rooms and sizes, values that are not what they say, and components that know more types.
#include <gtest/gtest.h>

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "kinemo/errors.h"
#include "tests/dataobjects/values.h"

static constexpr OSType anyType = 0x2A2A2A2A;  // '****'

// How many bytes a result needs, and what is answered when there is one less.
TEST(ValueCoercion, Room) {
  const Value number = valueOf('long', std::int32_t{-42}), code = valueOf('code', OSType{'moov'});
  const Value word = textValue('cstr', "abc"), core = textValue('mrst', "abc");
  const struct {
    const Value& from;
    OSType to;
    std::uint32_t room;
    const char *result, *otherwise;
  } cases[] = {
      {number, 'cstr', 4, "-42", "!"},
      {number, 'cbuf', 3, "-42", "!"},
      {number, 'pstr', 4, "-42", "!"},
      {number, 'doub', 8, "-42", "!"},
      {number, 'int8', 1, "-42", "!"},
      {number, anyType, 4, "=", "!"},
      {number, 'text', sizeof(Handle), "-42", "!"},
      {number, 'mrnm', sizeof(Handle), "3:-42", "!"},
      {word, 'cstr', 4, "abc", "!"},
      {word, 'cbuf', 4, "abc", "!"},
      {word, 'pstr', 4, "abc", "!"},
      {core, 'cstr', 4, "abc", "!"},
      {core, 'cbuf', 3, "abc", "!"},
      {core, 'pstr', 4, "abc", "!"},
      {code, 'cstr', 5, "moov", "-"},
      {code, 'cbuf', 4, "moov", "-"},
      {code, 'pstr', 5, "moov", "-"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(converted(c.from, c.to, c.room), c.result) << typeName(c.from.type) << " to " << typeName(c.to);
    EXPECT_EQ(converted(c.from, c.to, c.room - 1), c.otherwise)
        << typeName(c.from.type) << " to " << typeName(c.to);
  }
  EXPECT_EQ(converted(valueOf('code', OSType{0x61620000}), 'cbuf', 4), std::string("ab\0\0", 4));
  // A length byte counts to 255.
  const std::string longest(255, 'x');
  EXPECT_EQ(converted(textValue('cstr', longest), 'pstr', 256), longest);
  EXPECT_EQ(converted(textValue('cstr', longest + 'x'), 'pstr'), "!");
  EXPECT_EQ(converted(textValue('mrst', longest + 'x'), 'pstr'), "-");
  // The rest of a larger destination is cleared.
  std::uint32_t size = 0;
  std::int16_t halves[2] = {-1, -1};
  const std::int32_t five = 5;
  EXPECT_EQ(ComponentMessageCoerceValueToType('shor', 4, halves, 'long', 4, &five, &size), 0);
  EXPECT_TRUE(halves[0] == 5 && halves[1] == 0 && size == 2);
}

TEST(ValueCoercion, SizeQueries) {
  const struct {
    Value value;
    std::uint32_t room, size;
    OSErr error;
  } cases[] = {
      {textValue('pstr', "abc"), 0, 4, bufferTooSmall},
      {textValue('pstr', "abc"), 8, 4, 0},
      {textValue('cstr', "abc"), 4, 4, 0},
      {textValue('cbuf', "abc"), 77, 77, 0},
      {valueOf('matr', identityMatrix), 35, 36, bufferTooSmall},
      {{'????', "abcd", nullptr}, 8, 0, unsupportedConversion},
  };
  for (const auto& c : cases) {
    std::uint32_t size = 99;
    EXPECT_EQ(ComponentMessageCoerceValueToType('long', c.room, nullptr, c.value.type,
                                                static_cast<std::uint32_t>(c.value.bytes.size()),
                                                c.value.bytes.data(), &size),
              c.error);
    EXPECT_EQ(size, c.size) << typeName(c.value.type);
  }
}

// Values that are not what they say.
TEST(ValueCoercion, BrokenSources) {
  const Value shortNumber{'doub', "1234", nullptr}, shortMatrix{'matr', "1234", nullptr};
  const Value shortString{'pstr', "\5ab", nullptr}, openString{'cstr', "12", nullptr};
  for (const OSType to : {'long', 'fixd', 'matr', 'cstr', 'hndl', 'mrnm', 'mrdt', 'mrty'}) {
    EXPECT_EQ(converted(shortNumber, to), "!");
    EXPECT_EQ(converted(shortMatrix, to), "!");
    EXPECT_EQ(converted(shortString, to), "!");
  }
  EXPECT_EQ(converted(shortString, 'text'), "ab");
  // A text without its closing zero ends with its size.
  for (const OSType to : {'long', 'cstr', 'text', 'mrst', 'mrdt'})
    EXPECT_EQ(converted(openString, to), to == 'mrdt' ? "=" : "12");
  EXPECT_EQ(converted(openString, 'hndl'), std::string("12\0", 3));

  const Value nothing = valueOf('mrty', MRTypeRef{}), noString = valueOf('mrst', MRTypeRef{});
  const Value array = objectValue('mrty', MRArrayCreate(nullptr, nullptr, 0, nullptr));
  for (const OSType to : {'long', 'cstr', 'mrty'}) {
    EXPECT_EQ(converted(nothing, to), "-50");
    EXPECT_EQ(converted(noString, to), "-50");
  }
  EXPECT_EQ(converted(array, 'long'), "-");
  EXPECT_EQ(converted(valueOf('text', Handle{}), 'sing'), std::to_string(nilHandleErr));
  // Callers who release what they got find nothing.
  for (const Value& value : {shortNumber, nothing, array}) {
    const void* reference = &value;
    EXPECT_NE(ComponentMessageCoerceValueToType('mrnm', sizeof reference, &reference, value.type,
                                                static_cast<std::uint32_t>(value.bytes.size()),
                                                value.bytes.data(), nullptr),
              0);
    EXPECT_EQ(reference, nullptr);
  }
  std::int32_t number = 7;
  EXPECT_EQ(ComponentMessageCoerceValueToType(anyType, sizeof number, &number, 'long', sizeof number, nullptr,
                                              nullptr),
            paramErr);
  // No characters need no address.
  MRStringRef empty = nullptr;
  EXPECT_EQ(ComponentMessageCoerceValueToType('mrst', sizeof empty, &empty, 'cbuf', 0, nullptr, nullptr), 0);
  EXPECT_EQ(MRStringGetLength(Owned<MRStringRef>(empty)), 0);
  // Characters beyond Halden Roman
  const Value japanese = textValue('mrst', "\u3042");
  EXPECT_EQ(converted(japanese, 'cstr'), "-");
  EXPECT_EQ(converted(japanese, 'mrdt'), "\u3042");
  EXPECT_EQ(converted(textValue('mrst', "\u00E9"), 'cbuf'), "\xE9");
}

namespace {

std::string asked;  // the types of the sources

OSErr answerCards(void*, OSType to, std::uint32_t, char* result, OSType from, std::uint32_t, const void*,
                  std::uint32_t* size) {
  asked += typeName(from);
  if (to != 'card') return paramErr;
  *result = 'c';
  *size = 1;
  return noErr;
}

}  // namespace

// Components for types that the library does not know: by name of the source type, by a list, for any source.
TEST(ValueCoercion, ComponentsHaveTheLastWord) {
  const ComponentOperation operations[] = {{1, receiveCall<answerCards>}};
  const std::string_view list("doub\0\0\0\0long\0\0\0\0", 16);
  const ComponentResource resources[] = {{'mavs', 1, list}};
  const Value number = valueOf('long', std::int32_t{1}), real = valueOf('sing', 1.0f);

  const auto tryComponent = [&](const ComponentDescription& description) {
    const Component component = RegisterComponent({description, 0, "cards", operations, resources});
    asked.clear();
    std::string result;
    for (const Value* value : {&number, &real}) {
      char buffer[8];
      std::uint32_t size = 0;
      const OSErr error = ComponentMessageCoerceValueToType(description.subtype, 8, buffer, value->type, 4,
                                                            value->bytes.data(), &size);
      result += std::to_string(error) + "/" + std::to_string(size) + " ";
    }
    UnregisterComponent(component);
    return result + asked;
  };
  EXPECT_EQ(tryComponent({'mavs', 'card', 'long', 0, 0}), "0/1 -2192/0 long");
  EXPECT_EQ(tryComponent({'mavs', 'card', 'abcd', 2, 0}), "0/1 -2192/0 long");
  EXPECT_EQ(tryComponent({'mavs', 'card', 'abcd', 1, 0}), "0/1 0/1 longsing");
  EXPECT_EQ(tryComponent({'mavs', 'cord', 'long', 0, 0}), "-50/0 -2192/0 long");
  EXPECT_EQ(tryComponent({'mavs', 'doub', 'long', 0, 0}), "0/8 0/8 ");
}
