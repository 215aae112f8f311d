/*
 * Checks the properties that belong to the process rather than to a movie. A table covers those of
 * class 'kges', giving for each its size, its first value and the error for setting it. The data
 * handler's cache size is kept elsewhere: reads and writes are passed on to a component, for which
 * the two functions below stand in, sharing one variable.
 */
#include "movie/process_properties.h"

#include <gtest/gtest.h>

#include <cstring>

#include "host/components.h"
#include "kinemo/errors.h"

namespace {

std::uint64_t cacheSize = 0;
// Accepts nothing but 'dcsm' with eight bytes, so the test also notices if a request arrives here
// under another name or size.
ComponentResult getProperty(Word, Word propertyClass, Word property, Word size, Word value, Word) {
  if (propertyClass != Word('dhlr') || property != Word('dcsm') || size != Word(8)) return -1;
  std::memcpy(value.to<void*>(), &cacheSize, 8);
  return 0;
}
ComponentResult setProperty(Word, Word, Word, Word, Word value) {
  std::memcpy(&cacheSize, value.to<const void*>(), 8);
  return 0;
}

}  // namespace

TEST(ProcessProperties, CanBeReadAndSetAsTheirFlagsSay) {
  const struct {
    OSType property;
    std::uint32_t size;
    OSErr getError, setError;
    // Holds only as long as nothing in the same process has set the property earlier.
    std::uint32_t first;  // the value before anybody sets it
  } cases[] = {
      {'alht', 1, 0, 0, 0},     {'apra', 1, 0, 0, 0}, {'aupd', 1, 0, 0, 0},     {'ciok', 1, 0, -2191, 1},
      {'ebio', 1, 0, 0, 0},     {'eflc', 1, 0, 0, 0}, {'f264', 1, 0, 0, 0},     {'flsc', 4, 0, 0, 3},
      {'hrau', 1, 0, 0, 0},     {'htra', 1, 0, 0, 0}, {'miss', 1, 0, 0, 0},     {'rfst', 1, 0, 0, 0},
      {'ruih', 4, 0, 0, 0},     {'spot', 1, 0, 0, 0}, {'snda', 4, 0, -2191, 0}, {'vcac', 1, 0, -2191, 1},
      {'vcok', 1, 0, -2191, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.property);
    std::uint32_t size = 0;
    EXPECT_EQ(KMGetProcessPropertyInfo_priv('kges', c.property, nullptr, &size, nullptr), 0);
    EXPECT_EQ(size, c.size);
    // Reads into a variable of the row's own width, four bytes or one, and widens the result so
    // that both kinds compare alike.
    const auto read = [&] {
      std::uint32_t number = 0;
      std::uint8_t byte = 0;
      void* value = c.size == 4 ? static_cast<void*>(&number) : &byte;
      EXPECT_EQ(KMGetProcessProperty_priv('kges', c.property, c.size, value, nullptr), c.getError);
      return c.size == 4 ? number : byte;
    };
    EXPECT_EQ(read(), c.first);
    const std::uint32_t number = 1;
    const std::uint8_t byte = 1;
    const void* one = c.size == 4 ? static_cast<const void*>(&number) : &byte;
    EXPECT_EQ(KMSetProcessProperty_priv('kges', c.property, c.size, one), c.setError);
    EXPECT_EQ(read(), c.setError ? c.first : 1u);
    // A wrong size is reported even for the read-only rows, so it is checked before the right to
    // write.
    EXPECT_EQ(KMSetProcessProperty_priv('kges', c.property, c.size + 1, one), bufferTooSmall);
    EXPECT_EQ(KMGetProcessProperty_priv('kges', c.property, c.size, nullptr, nullptr), paramErr);
    // With a null value the order shows again: read-only rows answer -2191, the others -50, which
    // is paramErr.
    EXPECT_EQ(KMSetProcessProperty_priv('kges', c.property, c.size, nullptr), c.setError ? c.setError : -50);
  }
  EXPECT_EQ(KMSetProcessProperty_priv('kges', 'none', 1, "\1"), noSuchProperty);
  EXPECT_EQ(KMAddProcessPropertyListener_priv('kges', 'aupd', nullptr, 0), noSuchProperty);
  EXPECT_EQ(KMRemoveProcessPropertyListener_priv('kges', 'aupd', nullptr, 0), 0);
}

TEST(ProcessProperties, TheCacheSizeLiesWithItsDataHandler) {
  const ComponentDescription own{'dhlr', 'url ', 'htt2', 0, 0};
  // A handler that is already registered would answer in place of the fake one and spoil the check
  // for a missing handler.
  if (const Component delivered = FindNextComponent(nullptr, &own)) UnregisterComponent(delivered);
  std::uint64_t value = 5;
  EXPECT_EQ(KMSetProcessProperty_priv('dhlr', 'dcsm', 8, &value), noSuchProperty) << "no such data handler";
  const ComponentOperation operations[] = {{-12, receiveCall<getProperty>}, {-13, receiveCall<setProperty>}};
  RegisterComponent({{'dhlr', 'url ', 'htt2', 0, 0}, 1, "http", operations, {}});
  EXPECT_EQ(KMSetProcessProperty_priv('dhlr', 'dcsm', 8, &value), 0);
  value = 0;
  // Setting goes by 'dcsm' and reading by 'dcsd', though the component sees 'dcsm' both times.
  // Reading by 'dcsm' is refused below.
  EXPECT_EQ(KMGetProcessProperty_priv('dhlr', 'dcsd', 8, &value, nullptr), 0);
  EXPECT_EQ(value, 5u);
  EXPECT_EQ(KMGetProcessProperty_priv('dhlr', 'dcsm', 8, &value, nullptr), paramErr);
}
