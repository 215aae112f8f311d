#include "ui/legacy_codecs.h"

#include <gtest/gtest.h>

#include "foundation/atoms.h"
#include "foundation/preferences.h"

TEST(LegacyCodecs, AreOfferedToThoseWhoWantThem) {
  EXPECT_FALSE(StdCmp_AreLegacyCodecsEnabled());
  const struct {
    std::int32_t size;
    std::uint8_t data[4];
    bool isEnabled;
  } cases[] = {{2, {0, 1}, false}, {4, {0, 0, 0, 0}, false}, {4, {0xFF, 0xFF, 0xFF, 0xFF}, true}};
  for (const auto& c : cases) {
    KMAtomContainer preferences = nullptr;
    ASSERT_EQ(GetKinemoPreferences_priv(&preferences), noErr);
    if (const KMAtom old = KMFindChildByID_priv(preferences, 0, 'legc', 1, nullptr)) {
      KMRemoveAtom_priv(preferences, old);
    }
    KMInsertChild_priv(preferences, 0, 'legc', 1, 0, c.size, c.data, nullptr);
    ReleaseKinemoPreferences_priv(preferences, true);
    EXPECT_EQ(StdCmp_AreLegacyCodecsEnabled(), c.isEnabled);
  }
}
