#include "moviefile/security_policy.h"

#include "host/aliases.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/process_properties.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/host_folder.h"

namespace {

struct DataRef {
  OwnedHandle handle;
  OSType type;
};

DataRef url(const char* text) {
  DataRef dataRef{{}, 'url '};
  QRMemPtrToHand(text, dataRef.handle.out(), static_cast<Size>(std::strlen(text) + 1));
  return dataRef;
}

OSErr set(KMSecurityPolicy policy, OSType property, std::uint32_t value) {
  const auto byte = static_cast<std::uint8_t>(value);
  const bool isZone = property == 'zone';
  return KMSecurityPolicySetProperty(policy, 'fbi ', property, isZone ? 4 : 1,
                                     isZone ? static_cast<const void*>(&value) : &byte);
}

}  // namespace

TEST(SecurityPolicy, DecidesByWhereThingsAre) {
  const Library library;
  const char* const here = "file:///tmp/movie.mov";
  const char* const beside = "file:///tmp/other.mov";
  const char* const site = "http://one.example/movie.mov";
  const char* const sameSite = "http://ONE.example/other.mov";
  const char* const otherSite = "http://two.example/movie.mov";
  const char* const memory = "data:,abc";
  struct {
    OSType property;
    std::uint32_t value;
    const char *from, *to;
    bool isAllowed;
  } const cases[] = {
      {'zone', 0, here, site, true},       {'zone', 1, site, here, false},
      {'zone', 1, here, site, true},       {'zone', 2, here, site, false},
      {'zone', 4, here, site, false},      {'zone', 4, here, beside, true},
      {'zone', 4, memory, site, true},     {'rtla', 1, site, here, false},
      {'rtla', 1, memory, here, false},    {'rtla', 1, here, beside, true},
      {'ltor', 1, here, site, false},      {'ltor', 1, site, otherSite, true},
      {'ltol', 1, here, here, true},       {'ltol', 1, here, beside, false},
      {'ltol', 1, site, here, true},       {'site', 1, site, sameSite, true},
      {'site', 1, site, otherSite, false}, {'site', 1, here, site, true},
  };
  for (const auto& c : cases) {
    Owned<MRTypeRef> owned;
    KMSecurityPolicy policy = nullptr;
    ASSERT_EQ(KMSecurityPolicyCreate(nullptr, &policy), noErr);
    owned.reset(policy);
    EXPECT_EQ(set(policy, c.property, c.value), noErr);
    const DataRef from = url(c.from), to = url(c.to);
    std::int32_t status = 1;
    EXPECT_EQ(KMSecurityPolicyCanUseDataRefWithParentDataRef(policy, from.handle, from.type, to.handle,
                                                             to.type, &status),
              c.isAllowed)
        << c.from << " " << c.to;
    EXPECT_EQ(status, c.isAllowed ? 0 : -9472);
  }
}

TEST(SecurityPolicy, IsLockedWithItsMovie) {
  KMSecurityPolicy policy = nullptr;
  ASSERT_EQ(KMSecurityPolicyCreate(nullptr, &policy), noErr);
  const Owned<MRTypeRef> owned(policy);
  EXPECT_EQ(set(policy, 'site', 1), noErr);
  const KMUUID movie{{1, 2, 3}};
  EXPECT_EQ(KMSecurityPolicySetProperty(policy, 'kmim', 'uuid', sizeof movie, &movie), noErr);
  EXPECT_EQ(set(policy, 'site', 0), -2191);
  bool site = false;
  EXPECT_EQ(KMSecurityPolicyGetProperty(policy, 'fbi ', 'site', sizeof site, &site, nullptr), noErr);
  EXPECT_TRUE(site);
  EXPECT_EQ(KMSecurityPolicyGetProperty(policy, 'fbi ', 'none', sizeof site, &site, nullptr), -2195);
  EXPECT_EQ(KMSecurityPolicySetProperty(policy, 'fbi ', 'zone', 1, &site), -210);
  const Owned<MRStringRef> text(MRCopyDescription(policy));
  char bytes[400] = {};
  MRStringGetCString(text, bytes, sizeof bytes, encodingUTF8);
  EXPECT_NE(std::string(bytes).find("x-site ok: no"), std::string::npos) << bytes;
}

// What the process forbids, no movie may do.
TEST(SecurityPolicy, OfTheProcessCountsForAll) {
  const Library library;
  KMSecurityPolicy process = nullptr;
  ASSERT_EQ(KMSecurityPolicyCreate(nullptr, &process), noErr);
  EXPECT_EQ(set(process, 'zone', 2), noErr);
  EXPECT_EQ(KMSetProcessProperty('ctxt', 'cops', sizeof process, &process), noErr);
  KMSecurityPolicyRelease(process);
  const DataRef remote = url("http://one.example/movie.mov"), local = url("file:///tmp/movie.mov");
  EXPECT_FALSE(KMSecurityPolicyCanUseDataRef(nullptr, remote.handle, remote.type, nullptr));
  EXPECT_TRUE(KMSecurityPolicyCanUseDataRef(nullptr, local.handle, local.type, nullptr));
  process = nullptr;
  EXPECT_EQ(KMSetProcessProperty('ctxt', 'cops', sizeof process, &process), noErr);
  EXPECT_TRUE(KMSecurityPolicyCanUseDataRef(nullptr, remote.handle, remote.type, nullptr));
}
