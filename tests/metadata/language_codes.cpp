/*
 * Checks how language codes convert between three-letter, two-letter, packed and classic forms,
 * how two codes of different kinds compare, and how locale names such as "de_CH" split into
 * language and region. A code travels with a kind number that says how to read it. Unknown codes
 * are tried throughout, since some calls report them and others return 0.
 */
#include "metadata/language_codes.h"
#include "host/errors.h"

#include <gtest/gtest.h>

namespace {
// Three letters at five bits each, with a as 1: 4, 5 and 21 give 4096 + 160 + 21 = 4277.
constexpr std::uint16_t packedGerman = 4 << 10 | 5 << 5 | 21;
constexpr std::uint16_t olderGerman = 7 << 10 | 5 << 5 | 18;  // "ger", as many films have it
}  // namespace

TEST(LanguageCodes, EveryKindLeadsToTheOthers) {
  // Kind 6 occurs with both the packed code and the classic 2, so it has to tell the two apart by
  // value.
  const struct {
    std::uint32_t code;
    std::int32_t kind;
  } german[] = {{'deu ', 1}, {'de', 2}, {packedGerman, 3}, {2, 4}, {packedGerman, 6}, {2, 6}};
  for (const auto& c : german) {
    std::uint32_t letters3 = 0;
    std::uint16_t letters2 = 0, packed = 0, classic = 0;
    EXPECT_EQ(KMGetLanguageCodeInfo_priv(c.code, c.kind, &letters3, &letters2, &packed, &classic, nullptr),
              0);
    EXPECT_EQ(letters3, 'deu ');
    EXPECT_EQ(letters2, 'de');
    EXPECT_EQ(packed, packedGerman);
    EXPECT_EQ(classic, 2);
  }
  std::uint32_t letters = 0;
  EXPECT_EQ(KMMapToISOLanguageCode_priv(999, 4, &letters), paramErr);
  // With no place for results, the same unknown code is no error.
  EXPECT_EQ(KMGetLanguageCodeInfo_priv(999, 4, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
}

TEST(LanguageCodes, EquivalenceComparesLanguages) {
  EXPECT_TRUE(KMEquivalentLanguageCodes_priv(packedGerman, 3, 2, 4));
  EXPECT_TRUE(KMEquivalentLanguageCodes_priv('deu ', 1, 2, 6));
  EXPECT_TRUE(KMEquivalentLanguageCodes_priv(olderGerman, 6, 2, 6));
  EXPECT_TRUE(KMEquivalentLanguageCodes_priv(olderGerman, 6, packedGerman, 6));
  EXPECT_TRUE(KMEquivalentLanguageCodes_priv('ger ', 1, 'deu ', 1));
  EXPECT_FALSE(KMEquivalentLanguageCodes_priv('fra ', 1, 'deu ', 1));
  EXPECT_FALSE(KMEquivalentLanguageCodes_priv(14, 4, 148, 4))
      << "both Greek, but different codes of one kind";
  EXPECT_FALSE(KMEquivalentLanguageCodes_priv(999, 4, 'deu ', 1));
}

TEST(LanguageCodes, TableRows) {
  Handle table = nullptr;
  ASSERT_EQ(KMInitLanguageCodeResource_priv(&table), 0);
  std::int32_t row = -1;
  // A miss also returns 0 and turns row from -1 into 0, so the result alone does not tell whether
  // the code was found.
  EXPECT_EQ(KMLookupLanguageCodeIndex_priv(table, 999, 4, &row), 0);
  EXPECT_EQ(row, 0);
  EXPECT_EQ(KMLookupLanguageCodeIndex_priv(table, 2, 4, &row), noErr);
  // The 77 stands guard: a two-letter code fills 16 bits and must not reach the second element.
  std::uint16_t code[2] = {0, 77};
  EXPECT_EQ(KMGetIndLanguageCode_priv(table, row, 2, code), 0);
  EXPECT_EQ(code[0], 'de');
  EXPECT_EQ(code[1], 77);
  EXPECT_EQ(KMGetIndLanguageCode_priv(table, row, 6, code), paramErr);
  EXPECT_EQ(KMGetIndLanguageCode_priv(table, 100000, 2, code), paramErr);
  EXPECT_EQ(KMDisposeLanguageCodeResource_priv(table), 0);
  EXPECT_EQ(KMDisposeLanguageCodeResource_priv(nullptr), paramErr);
}

TEST(LanguageCodes, LocaleNames) {
  const struct {
    const char* locale;
    OSErr error;
    std::uint32_t language, region;
    std::uint16_t classic;
  } cases[] = {{"de_CH", 0, 'deu ', 'CH  ', 2},
               {"fil_PH", 0, 'fil ', 'PH  ', 32767},
               {"deu-AT x", 0, 'deu ', 'AT  ', 2},
               {"fr", 0, 'fra ', 0, 1},
               {"", 0, 0, 0, 0},
               {"zh_TW-x", 0, 'zho ', 'TW  ', 19},
               {"zh", 0, 'zho ', 0, 33},
               {"zh_SG", 0, 'zho ', 'SG  ', 33},
               {"ger", 0, 'deu ', 0, 2},
               {"de_DEU", -50, 1, 1, 1},
               {"xx_DE", -50, 1, 1, 1}};
  for (const auto& c : cases) {
    // Starting at 1 shows both that a failure leaves the results alone and that an empty name sets
    // them to 0.
    std::uint32_t language = 1, region = 1;
    std::uint16_t packed = 1, classic = 1;
    EXPECT_EQ(KMMetaDataPrivGetLanguageCodeInfo(c.locale, 100, &language, &region, &packed, &classic),
              c.error)
        << c.locale;
    EXPECT_EQ(language, c.language);
    EXPECT_EQ(region, c.region);
    EXPECT_EQ(classic, c.classic);
  }
  EXPECT_EQ(KMMetaDataPrivGetLanguageCodeInfo("xx", 2, nullptr, nullptr, nullptr, nullptr), 0);
}
