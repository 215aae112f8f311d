#include "dataobjects/text/streaming_preferences.h"

#include <gtest/gtest.h>

#include <string>

#include "host/memory.h"

namespace {

struct Case {
  std::string text;
  bool isRead;
  std::uint32_t flags;
  std::int32_t seed;
  std::string printed;
};

}  // namespace

TEST(TextStreamingPreferences, Proxies) {
  const Case cases[] = {
      {"Active+UseSystemPref\r8080\r-1\rproxyhost", true, 3, -1, "Active+UseSystemPref\r8080\r-1\rproxyhost"},
      {" active + active \r 8080\r5 \r", true, 1, 5, "Active\r8080\r5\r"},
      {"3\r8080\r5\rh", true, 3, 5, "Active+UseSystemPref\r8080\r5\rh"},
      {"usesystempref\r8080\r5\r" + std::string(300, 'h'), true, 2, 5,
       "UseSystemPref\r8080\r5\r" + std::string(255, 'h')},
      {"active+active+usesystempref\r1\r2\r", false},
      {"bogus\r1\r2\r", false},
      {"\r\r2\r", false},
      {"active", false},
      {"", false},
      {"\r1\r2", false},
  };
  for (const auto& c : cases) {
    KMSProxyPref pref = {};
    EXPECT_EQ(CharBuff2KMSProxyPref(&pref, c.text.data(), static_cast<std::uint32_t>(c.text.size()), nullptr),
              c.isRead)
        << c.text;
    if (!c.isRead) continue;
    EXPECT_TRUE(pref.flags == c.flags && pref.seed == c.seed && pref.port == 8080) << c.text;
    char text[1024];
    EXPECT_EQ(KMSProxyPref2CString(text, pref), static_cast<std::int32_t>(c.printed.size()));
    EXPECT_EQ(text, c.printed);
    Str255 string;
    EXPECT_LE(KMSProxyPref2PString(string, pref), 255);
  }
}

TEST(TextStreamingPreferences, Transports) {
  const Case cases[] = {
      {"rtsp\r554\r\r7", true, 0, 7, "rtsp\r554\r\r7"},
      {"'rtsp' \r554\rActive\r", true, 1, 0, "rtsp\r554\rActive\r0"},
      {"rtsp\r554\rUseSystemPref\r-3", true, 2, -3, "rtsp\r554\rUseSystemPref\r-3"},
      {"rts", false},
      {"rtsp\r554\r Active\r1", false},
      {"rtsp\r554\r\rx", false},
      {"rtsp 554\r\r1", false},
  };
  for (const auto& c : cases) {
    KMSTransportPref pref = {};
    const char* end = nullptr;
    EXPECT_EQ(CString2KMSTransportPref(&pref, c.text.c_str(), &end), c.isRead) << c.text;
    if (!c.isRead) continue;
    EXPECT_EQ(*end, 0);
    EXPECT_TRUE(pref.protocol == 'rtsp' && pref.port == 554 && pref.flags == c.flags && pref.seed == c.seed);
    char text[1024];
    KMSTransportPref2CString(text, pref);
    EXPECT_EQ(text, c.printed);
  }
}

TEST(TextStreamingPreferences, DomainsWithoutProxy) {
  const Case cases[] = {
      {"usesystempref\r7\rx.net\ry.net\n", true, 1, 7, "UseSystemPref\r7\rx.net,y.net"},
      {"  UseSystemPref\r7\r", true, 1, 7, "UseSystemPref\r7\r"},
      {"use\r7\rx.net", true, 0, 7, "\r7\rx.net"},
      {"xyz\r7\r", false},
      {"\r\r", false},
      {"", false},
  };
  for (const auto& c : cases) {
    OwnedHandle pref(QRMemNewHandle(3)), text(QRMemNewHandle(0));
    EXPECT_EQ(CString2KMSNoProxyPref(pref, c.text.c_str(), nullptr), c.isRead) << c.text;
    if (!c.isRead) {
      EXPECT_EQ(QRMemGetHandleSize(pref), 0);
      continue;
    }
    const auto& head = *reinterpret_cast<const KMSNoProxyPref*>(*pref);
    EXPECT_TRUE(head.flags == c.flags && head.seed == c.seed) << c.text;
    EXPECT_EQ(KMSNoProxyPref2TextHandle(text, pref), static_cast<std::int32_t>(c.printed.size()));
    EXPECT_EQ(std::string(*text, QRMemGetHandleSize(text)), c.printed);
  }
  // Settings that were cut off in the file
  OwnedHandle damaged;
  QRMemPtrToHand("\0\0\0\1\0\0\0\7abc", damaged.out(), 11);
  char text[1024];
  KMSNoProxyPref2CString(text, damaged);
  EXPECT_STREQ(text, "UseSystemPref\r7\rabc");
  QRMemSetHandleSize(damaged, 2);
  KMSNoProxyPref2CString(text, damaged);
  EXPECT_STREQ(text, "\r0\r");
}
