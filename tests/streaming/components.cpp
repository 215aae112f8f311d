#include "streaming/components.h"

#include <gtest/gtest.h>

#include <string>

#include "host/memory.h"
#include "kinemo/error_numbers.h"

namespace {

std::string text(const unsigned char* string) {
  return {reinterpret_cast<const char*>(string + 1), string[0]};
}

}  // namespace

TEST(ComponentNames, OrTheirCodes) {
  const Component component = RegisterComponent({{'test', 'name', 'test'}, 1, "The Component", {}, {}});
  Str255 name{1, 'x'};
  EXPECT_FALSE(GetComponentName('test', 0, name));
  EXPECT_EQ(text(name), "x");
  EXPECT_FALSE(GetComponentName('test', 'none', name));
  EXPECT_EQ(text(name), "none");
  EXPECT_TRUE(GetComponentName('test', 'name', name));
  EXPECT_EQ(text(name), "The Component");
  EXPECT_FALSE(GetVideoCodecName('none', name));
  EXPECT_EQ(text(name), "none");
  ComponentInstance instance = nullptr;
  EXPECT_EQ(OpenMoreSpecificComponent('test', 'name', 'else', &instance), invalidComponentErr);
  EXPECT_EQ(OpenMoreSpecificComponent('test', 'name', 'test', &instance), noErr);
  OSType subtype = 0;
  EXPECT_EQ(GetComponentType(instance, &subtype), OSType{'test'});
  EXPECT_EQ(subtype, OSType{'name'});
  CloseComponent(instance);
  UnregisterComponent(component);
}

TEST(SampleDescriptionAtoms, AreFoundAgain) {
  const OwnedHandle handle(QRMemNewHandleClear(28));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
  (*description)->size = 28;
  EXPECT_EQ(AddAtomToSampleDesc(description, 'one ', "first", 5), noErr);
  EXPECT_EQ(AddAtomToSampleDesc(description, 'two ', "second", 6), noErr);
  EXPECT_EQ((*description)->size, 28 + 13 + 14);
  const void* data = nullptr;
  std::uint32_t size = 0;
  EXPECT_EQ(GetAtomInSampleDesc(description, 'two ', &data, &size), noErr);
  EXPECT_EQ(std::string(static_cast<const char*>(data), size), "second");
  EXPECT_EQ(GetAtomInSampleDesc(description, 'else', &data, &size), atomNotFound);
  (*Handle{handle})[28 + 3] = 4;  // the size of the first one
  EXPECT_EQ(GetAtomInSampleDesc(description, 'two ', &data, &size), atomNotFound);
}
