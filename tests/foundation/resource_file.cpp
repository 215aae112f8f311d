/*
 * Reads resources from the library's own file, first through calls that answer handles for the
 * caller to own, then by making that file the current one for the host's usual calls.
 */
#include "foundation/resource_file.h"

#include <gtest/gtest.h>

#include "host/memory.h"
#include "host/resources.h"

namespace {
std::string text(const unsigned char* pstring) {
  return {reinterpret_cast<const char*>(pstring + 1), pstring[0]};
}
}  // namespace

TEST(ResourceFile, AnswersCopies) {
  // Begins as something other than 0, so that success must be written.
  OSErr error = 1;
  const OwnedHandle version(KMGetDorvikResource_priv('vers', 1, 0, &error));
  ASSERT_EQ(error, 0);
  EXPECT_EQ((*version)[0], 5);
  const std::int16_t count = KMCountDorvikResources_priv('vers', 0, &error);
  EXPECT_EQ(count, 1);
  const OwnedHandle same(KMGetDorvikIndResource_priv('vers', 1, 0, &error));
  EXPECT_EQ(error, 0);
  // Indexes begin at 1, so with one resource 2 is past the end.
  EXPECT_EQ(KMGetDorvikIndResource_priv('vers', 2, 0, &error), nullptr);
  EXPECT_EQ(error, resNotFound);
}

TEST(ResourceFile, CanBeMadeCurrent) {
  const std::int16_t before = CurResFile();
  std::int16_t reference = -1;
  ASSERT_EQ(StartUsingDorvikResFile_priv(&reference), 0);
  Str255 name;
  // GetString searches from the current resource file, so the text is looked up between start and
  // stop.
  GetString(-19102, name);
  EXPECT_EQ(text(name), "Kinemo Preferences");
  StopUsingDorvikResFile_priv(reference);
  EXPECT_EQ(CurResFile(), before);
}
