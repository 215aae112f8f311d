#include <gtest/gtest.h>

#include <latch>
#include <string>
#include <thread>

#include "foundation/atoms.h"
#include "host/memory.h"
#include "host/system.h"
#include "kinemo/error_numbers.h"
#include "kinemo/library.h"
#include "kinemo/streaming_identity.h"

namespace {

std::string take(Ptr text) {
  const std::string taken = text ? text : "(none)";
  DisposePtr(text);
  return taken;
}

}  // namespace

TEST(Identity, VersionsAsText) {
  const struct {
    std::uint32_t version;
    const char* text;
  } cases[] = {{0x07008000, "7.0"},     {0x06528003, "6.5.2"}, {0x07002005, "7.0d5"},
               {0x12304012, "12.3a12"}, {0x01006000, "1.0b0"}, {0x01000007, "1.07"}};
  for (const auto& one : cases) {
    char text[16];
    EXPECT_EQ(KMSVersionToString(one.version, sizeof text, text), noErr);
    EXPECT_STREQ(text, one.text);
  }
  char small[4];
  EXPECT_EQ(KMSVersionToString(0x06528000, sizeof small, small), noErr);
  EXPECT_STREQ(small, "6.5");
}

TEST(Identity, NameForServers) {
  SetGestaltValue('sysv', 0x1049);
  Ptr text = nullptr;
  EXPECT_EQ(KMSGetNetworkAppName(0, &text), noErr);
  EXPECT_EQ(take(text), "Kinemo/5.0 (library=5.0; role=client; system=HaldenOS 10.4.9)");
  EXPECT_EQ(KMSSetNetworkAppName("Player", 0), noErr);
  EXPECT_EQ(KMSGetNetworkAppName(0, &text), noErr);
  EXPECT_EQ(take(text).substr(0, 11), "Player/5.0 ");
  EXPECT_EQ(KMSSetNetworkAppName("Player", 1), noErr);
  EXPECT_EQ(KMSGetNetworkAppName(0, &text), noErr);
  EXPECT_EQ(take(text), "Player");
}

TEST(TaggedHandles, AreFoundUntilTheyAreRemoved) {
  const OwnedHandle first(QRMemNewHandle(1)), second(QRMemNewHandle(1));
  Handle found = nullptr;
  EXPECT_EQ(KMSGetTaggedHandle(1, &found), memFullErr);
  for (Handle handle : {Handle{first}, Handle{second}}) {
    KMSSetTaggedHandle(1, handle);
    EXPECT_EQ(KMSGetTaggedHandle(1, &found), noErr);
    EXPECT_EQ(found, handle);
  }
  EXPECT_EQ(KMSGetTaggedHandle(2, &found), paramErr);
  KMSSetTaggedHandle(1, nullptr);
  EXPECT_EQ(KMSGetTaggedHandle(1, &found), memFullErr);
}

TEST(MediaTransport, IsTheSecondWordOfTheFirstStream) {
  OwnedContainer container;
  ASSERT_EQ(KMNewAtomContainer_priv(container.out()), noErr);
  OSType transport = 0;
  EXPECT_EQ(KMSGetMediaTransportFromContainer(container, rootAtom, &transport), unknownStreamData);
  KMAtom stream = 0;
  const Big<OSType> head[] = {'vide', 'rtp '};
  EXPECT_EQ(KMInsertChild_priv(container, rootAtom, 'mstr', 1, 0, 0, nullptr, &stream), noErr);
  EXPECT_EQ(KMInsertChild_priv(container, stream, 'mshd', 1, 0, sizeof head, head, nullptr), noErr);
  EXPECT_EQ(KMSGetMediaTransportFromContainer(container, rootAtom, &transport), noErr);
  EXPECT_EQ(transport, OSType{'rtp '});
}

TEST(IdentityThreads, SetAndReadItAtOnce) {
  std::latch begin(2);
  const auto work = [&](char letter) {
    const std::string own(200, letter);
    begin.arrive_and_wait();
    for (int i = 0; i < 20000; ++i) {
      KMSSetNetworkAppName(own.c_str(), 1);
      Ptr text = nullptr;
      ASSERT_EQ(KMSGetNetworkAppName(0, &text), noErr);
      const std::string name = take(text);
      EXPECT_EQ(name, std::string(200, name[0])) << "of two texts";
      const auto tag = static_cast<std::uint32_t>(letter + i % 50 * 256);
      const auto handle = Word(tag).to<Handle>();
      Handle found = nullptr;
      KMSSetTaggedHandle(tag, handle);
      EXPECT_EQ(KMSGetTaggedHandle(tag, &found), noErr);
      EXPECT_EQ(found, handle);
      KMSSetTaggedHandle(tag, nullptr);
    }
  };
  std::thread other(work, 'a');
  work('b');
  other.join();
}
