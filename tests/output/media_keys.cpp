/*
 * Checks how media keys are looked up and turned into text or a yes or no. The tests register keys
 * themselves and then ask for them, with or without a list that remembers earlier answers. Who
 * owns the returned text depends on that list.
 */
#include "kinemo/media_keys.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/library.h"
#include "tests/output/keys.h"

TEST(MediaKeys, GiveTheirTextInAnyForm) {
  EnterMovies();
  registerKey("Device", "speaker");
  char* text = nullptr;
  // Without a list to remember it, the text is a new allocation that the caller frees.
  ASSERT_TRUE(KMMediaKeyIsSet(nullptr, "Device", mediaKeyCString, &text, mediaKeyCString, false));
  EXPECT_STREQ(text, "speaker");
  std::free(text);
  // The name starts with its length, 6. The answer has the same form: a 7 and seven letters, 8
  // bytes in all.
  ASSERT_TRUE(KMMediaKeyIsSet(nullptr, "\6Device", mediaKeyPString, &text, mediaKeyPString, false));
  EXPECT_EQ(std::string(text, 8), "\7speaker");
  std::free(text);
  Owned<MRStringRef> string;
  ASSERT_TRUE(
      KMMediaKeyIsSet(nullptr, MRLiteral("Device"), mediaKeyMRString, string.out(), mediaKeyMRString, false));
  EXPECT_TRUE(MREqual(string, MRLiteral("speaker")));
  EXPECT_TRUE(KMMediaKeyIsSet(nullptr, "Device", mediaKeyCString, nullptr, 0, false));
  // The 3 is not one of the forms, and is refused for the name here and for the value below.
  EXPECT_FALSE(KMMediaKeyIsSet(nullptr, "Device", 3, nullptr, 0, false));
  EXPECT_FALSE(KMMediaKeyIsSet(nullptr, "Device", mediaKeyCString, &text, 3, false));
}

TEST(MediaKeys, AreRememberedUntilReadAgain) {
  EnterMovies();
  KMMediaKeyList* cache = nullptr;
  const char* text = nullptr;
  const auto isSet = [&](bool useCached) {
    return KMMediaKeyIsSet(&cache, "Device", mediaKeyCString, &text, mediaKeyCString, useCached);
  };
  // That the key is absent is remembered too. This is why the next cached question still says no
  // after the key was registered.
  EXPECT_FALSE(isSet(true));
  registerKey("Device", "speaker");
  EXPECT_FALSE(isSet(true));
  // Asking without the cache reads the key again and also renews what is remembered.
  EXPECT_TRUE(isSet(false));
  EXPECT_TRUE(isSet(true));
  // This text is not freed here. It has to be read before the list is disposed of.
  EXPECT_STREQ(text, "speaker");
  KMMediaKeyDisposeList(&cache);
  EXPECT_EQ(cache, nullptr);
}

TEST(MediaKeys, SayYesOrNo) {
  EnterMovies();
  registerKey("Yes", "On");
  registerKey("No", "disabled");
  registerKey("Open", "default");
  registerKey("Odd", "maybe");
  testing::internal::CaptureStdout();
  EXPECT_TRUE(KMMediaKeyGetBooleanValue("Yes", false));
  EXPECT_FALSE(KMMediaKeyGetBooleanValue("No", true));
  // The value "default" gives the caller's default, as does a key that does not exist, and neither
  // prints a warning.
  EXPECT_TRUE(KMMediaKeyGetBooleanValue("Open", true));
  EXPECT_TRUE(KMMediaKeyGetBooleanValue("None", true));
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  testing::internal::CaptureStdout();
  EXPECT_FALSE(KMMediaKeyGetBooleanValue("Odd", false));
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Warning: Media key \"Odd\" contains the unrecognized value, \"maybe\".  Defaulting to "
            "\"disable\".\n");
}
