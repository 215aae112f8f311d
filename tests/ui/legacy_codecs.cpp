/*
 * Checks how a stored preference and a dialog's choice decide what becomes of legacy codecs. The
 * first test writes the 'legc' preference anew for each case and asks whether they are enabled.
 * The second registers codecs and a dialog whose getInfo answers from three globals, which each
 * case sets before it asks whether a codec is left out.
 */
#include "ui/legacy_codecs.h"

#include <gtest/gtest.h>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "kinemo/calls/standard_compression.h"
#include "kinemo/compression_settings.h"
#include "kinemo/errors.h"

TEST(LegacyCodecs, AreOfferedToThoseWhoWantThem) {
  EXPECT_FALSE(StdCmp_AreLegacyCodecsEnabled());
  // Two bytes leave the codecs off although one of them is not zero; of the four-byte values, zero
  // is off and all bits set is on.
  const struct {
    std::int32_t size;
    std::uint8_t data[4];
    bool isEnabled;
  } cases[] = {{2, {0, 1}, false}, {4, {0, 0, 0, 0}, false}, {4, {0xFF, 0xFF, 0xFF, 0xFF}, true}};
  for (const auto& c : cases) {
    KMAtomContainer preferences = nullptr;
    ASSERT_EQ(GetKinemoPreferences_priv(&preferences), noErr);
    // The atom of the case before goes first, so that ID 1 stands for the new data alone.
    if (const KMAtom old = KMFindChildByID_priv(preferences, 0, 'legc', 1, nullptr)) {
      EXPECT_EQ(KMRemoveAtom_priv(preferences, old), noErr);
    }
    EXPECT_EQ(KMInsertChild_priv(preferences, 0, 'legc', 1, 0, c.size, c.data, nullptr), noErr);
    EXPECT_EQ(ReleaseKinemoPreferences_priv(preferences, true), noErr);
    EXPECT_EQ(StdCmp_AreLegacyCodecsEnabled(), c.isEnabled);
  }
}

namespace {

SCSpatialSettings chosen{};
OSErr manufacturerError, settingsError;

// A compression dialog that has chosen a codec.
OSErr getInfo(Word, OSType what, void* value) {
  // The settings are written even when settingsError is returned, so a caller has to heed the
  // error and not the data.
  if (what == 'sptl') *static_cast<SCSpatialSettings*>(value) = chosen;
  if (what == 'cmfr') *static_cast<OSType*>(value) = 'made';
  return what == 'sptl' ? settingsError : manufacturerError;
}
constexpr ComponentOperation operations[] = {{SCGetInfoSelector, receiveCall<getInfo>}};

}  // namespace

TEST(LegacyCodecs, StayInTheListWhereTheyAreChosen) {
  using std::string_view_literals::operator""sv;
  const ComponentResource marked[] = {{'thui', 1, "\0\0\0\0\0\0\0\3"sv}},
                          plain[] = {{'thui', 1, "\0\0\0\0\0\0\1\0"sv}};
  const Component dialog = RegisterComponent({{'scdi', 'test', 'test'}, 1, "", operations}),
                  old = RegisterComponent({{'imco', 'old ', 'made'}, 1, "", {}, marked}),
                  other = RegisterComponent({{'imco', 'old ', 'else'}, 1, "", {}, marked}),
                  current = RegisterComponent({{'imco', 'new ', 'made'}, 1, "", {}, plain});
  EXPECT_TRUE(StdCmp_IsLegacyCodec(old));
  EXPECT_FALSE(StdCmp_IsLegacyCodec(current));
  // An unmarked codec stays whatever is chosen. A marked one stays if its type is chosen and its
  // manufacturer fits: 'else' against 'made' is left out, but stays when the manufacturer cannot
  // be had. When the settings cannot be had, it is left out.
  const struct {
    Component component;
    OSType chosen;
    OSErr manufacturerError, settingsError;
    bool isLeftOut;
  } cases[] = {
      {current, 'old ', noErr, noErr, false},
      {old, 'new ', noErr, noErr, true},
      {old, 'old ', noErr, noErr, false},
      {other, 'old ', noErr, noErr, true},
      {other, 'old ', noSuchExtension, noErr, false},
      {old, 'old ', noErr, paramErr, true},
  };
  for (const auto& c : cases) {
    chosen.codecType = c.chosen;
    manufacturerError = c.manufacturerError;
    settingsError = c.settingsError;
    EXPECT_EQ(StdCmp_IsLegacyCodecToFilter(OpenComponent(dialog), c.component, 'imco'), c.isLeftOut);
  }
}
