/*
 * Makes pixel buffers directly, over lent memory and from a pool, and checks their layout,
 * attributes and attachments. Tests state what they want as Wishes, which attributesOf turns into
 * the dictionary that the calls take, and numberIn reads single numbers back. Resolving merges two
 * such dictionaries into one that meets both, or fails. Owned holds the references that create
 * calls return, except for the pool, which its test releases by hand.
 */
#include "host/pixel_buffers.h"

#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <vector>

#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"

namespace {

Owned<MRNumberRef> number(std::int64_t value) {
  return Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt64, &value));
}

// An empty list or a 0 stands for no wish. Tests fill the fields by position, so a new field
// belongs at the end.
struct Wishes {
  std::vector<OSType> formats;
  std::int64_t width = 0, height = 0, left = 0, alignment = 0;
};

// Only real wishes get a key, since a width of 0 in the dictionary would be a demand and not a
// gap. The numbers are temporaries that give up their reference at the end of each statement, so
// the collections have to hold references of their own.
Owned<MRDictionaryRef> attributesOf(const Wishes& wishes) {
  Owned<MRMutableDictionaryRef> all(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  const Owned<MRMutableArrayRef> formats(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  for (const OSType format : wishes.formats) MRArrayAppendValue(formats, number(format));
  if (!wishes.formats.empty()) MRDictionaryAddValue(all, kVIPixelBufferPixelFormatTypeKey, formats);
  const auto add = [&](MRStringRef key, std::int64_t value) {
    if (value) MRDictionaryAddValue(all, key, number(value));
  };
  add(kVIPixelBufferWidthKey, wishes.width);
  add(kVIPixelBufferHeightKey, wishes.height);
  add(kVIPixelBufferExtendedPixelsLeftKey, wishes.left);
  add(kVIPixelBufferBytesPerRowAlignmentKey, wishes.alignment);
  // Ownership passes from the mutable reference to the returned one without a second release.
  return Owned<MRDictionaryRef>(all.give());
}

std::int64_t numberIn(MRDictionaryRef dictionary, MRStringRef key) {
  std::int64_t value = 0;
  MRNumberGetValue(static_cast<MRNumberRef>(MRDictionaryGetValue(dictionary, key)), kMRNumberSInt64, &value);
  return value;
}

}  // namespace

TEST(PixelBuffers, HaveRoomForEveryPixel) {
  // Rows are counted in whole groups of pixels. '2vuy' packs two pixels in 4 bytes, so 7 pixels
  // need four pairs, or 16 bytes; 'v210' packs six in 16 bytes, so 7 need two groups, or 32. A row
  // may be longer, which is why the check is for at least this much.
  const struct {
    OSType format;
    std::int32_t width;
    std::size_t leastBytes;
  } cases[] = {{1, 9, 2},       {16, 3, 6},      {32, 7, 28},    {'2vuy', 7, 16},
               {'b64a', 3, 24}, {'v210', 7, 32}, {'v216', 3, 16}};
  for (const auto& each : cases) {
    Owned<VIPixelBufferRef> buffer;
    ASSERT_EQ(VIPixelBufferCreate(nullptr, each.width, 3, each.format, nullptr, buffer.out()), noErr);
    EXPECT_GE(VIPixelBufferGetBytesPerRow(buffer), each.leastBytes) << each.format;
    EXPECT_FALSE(VIPixelBufferIsPlanar(buffer));
    // Filling all three rows to their full length touches the whole image, so a block that is too
    // small would be overrun here.
    std::memset(VIPixelBufferGetBaseAddress(buffer), 1, VIPixelBufferGetBytesPerRow(buffer) * 3);
  }
  Owned<VIPixelBufferRef> buffer;
  EXPECT_EQ(VIPixelBufferCreate(nullptr, 1, 1, 'none', nullptr, buffer.out()), paramErr);
  EXPECT_EQ(VIPixelBufferCreate(nullptr, 0, 1, 32, nullptr, buffer.out()), paramErr);
  // At 4 bytes a pixel this is 40,000,000,000 bytes, more than 32 bits can count, so the size must
  // not be worked out in 32-bit numbers.
  EXPECT_EQ(VIPixelBufferCreate(nullptr, 100000, 100000, 32, nullptr, buffer.out()), memFullErr);
  EXPECT_EQ(buffer.get(), nullptr);
}

TEST(PixelBuffers, TellWhereTheirPlanesLie) {
  Owned<VIPixelBufferRef> buffer;
  const Owned<MRDictionaryRef> wanted = attributesOf({{}, 0, 0, 3, 64});
  ASSERT_EQ(VIPixelBufferCreate(nullptr, 7, 5, 'y420', wanted, buffer.out()), noErr);
  EXPECT_TRUE(VIPixelBufferIsCompatibleWithAttributes(buffer, wanted));
  ASSERT_EQ(VIPixelBufferGetPlaneCount(buffer), 3u);
  EXPECT_EQ(VIPixelBufferGetWidthOfPlane(buffer, 0), 7);
  // The colour planes have half the size, rounded up: 7 by 5 becomes 4 by 3, and the last odd
  // column and row keep their colour.
  EXPECT_EQ(VIPixelBufferGetWidthOfPlane(buffer, 2), 4);
  EXPECT_EQ(VIPixelBufferGetHeightOfPlane(buffer, 2), 3);
  // Planes count from 0, so 3 is one past the last.
  EXPECT_EQ(VIPixelBufferGetBaseAddressOfPlane(buffer, 3), nullptr);
  // The last pixel lies in the memory, which the same records describe to others.
  auto* const last = static_cast<char*>(VIPixelBufferGetBaseAddressOfPlane(buffer, 2)) +
                     2 * VIPixelBufferGetBytesPerRowOfPlane(buffer, 2) + 3;
  *last = 9;
  // This buffer owns no pixels: it finds the planes through the records at the start of the other
  // buffer's memory, so that buffer has to outlive it.
  Owned<VIPixelBufferRef> lent;
  // A lambda without captures is needed for the plain function pointer, and it can reach only a
  // static. The static outlives the test, so it is cleared for repeated runs.
  static int released;
  released = 0;
  const auto release = [](void* data, const void*) { released = *static_cast<int*>(data); };
  int data = 4;
  ASSERT_EQ(
      VIPixelBufferCreateWithBytes(nullptr, 7, 5, 'y420', VIPixelBufferGetBaseAddress(buffer),
                                   VIPixelBufferGetBytesPerRow(buffer), release, &data, nullptr, lent.out()),
      noErr);
  EXPECT_EQ(VIPixelBufferGetBaseAddressOfPlane(lent, 2), VIPixelBufferGetBaseAddressOfPlane(buffer, 2));
  EXPECT_EQ(released, 0);
  // Only the last release of the buffer calls the procedure, which gets the data pointer given at
  // creation.
  lent.reset();
  EXPECT_EQ(released, 4);
}

TEST(PixelBuffers, MeetSeveralWishesAtOnce) {
  // Formats are those in both lists, in the order of the first, and a side without a list allows
  // them all. Left margins take the larger value, alignments the least common multiple: 48 and 32
  // give 96. Different widths or no common format cannot be met, which an empty result stands for.
  const struct {
    Wishes one, other;
    std::optional<Wishes> both;
  } cases[] = {
      {{{32, '2vuy', 'yuvs'}, 640}, {{'yuvs', 32}, 0, 480}, Wishes{{32, 'yuvs'}, 640, 480}},
      {{{}, 0, 0, 2, 64}, {{'2vuy'}, 0, 0, 5, 16}, Wishes{{'2vuy'}, 0, 0, 5, 64}},
      {{{}, 0, 0, 0, 48}, {{32}, 0, 0, 0, 32}, Wishes{{32}, 0, 0, 0, 96}},
      {{{32}}, {{'2vuy'}}, {}},
      {{{32}, 640}, {{32}, 641}, {}},
  };
  for (const auto& each : cases) {
    const Owned<MRDictionaryRef> one = attributesOf(each.one), other = attributesOf(each.other);
    const void* const both[] = {one.get(), other.get()};
    const Owned<MRArrayRef> array(MRArrayCreate(nullptr, both, 2, &kMRObjectElements));
    Owned<MRDictionaryRef> resolved;
    const OSErr error = VIPixelBufferCreateResolvedAttributesDictionary(nullptr, array, resolved.out());
    EXPECT_EQ(error, each.both ? noErr : paramErr);
    if (!each.both || !resolved) continue;
    for (const MRStringRef key :
         {kVIPixelBufferWidthKey, kVIPixelBufferHeightKey, kVIPixelBufferExtendedPixelsLeftKey,
          kVIPixelBufferBytesPerRowAlignmentKey}) {
      EXPECT_EQ(numberIn(resolved, key), numberIn(attributesOf(*each.both), key));
    }
    const MRTypeRef formats = MRDictionaryGetValue(resolved, kVIPixelBufferPixelFormatTypeKey);
    // A single remaining format is stored as a plain number, several as an array, so readers of
    // the dictionary must expect both.
    if (each.both->formats.size() == 1) {
      EXPECT_TRUE(MREqual(formats, number(each.both->formats[0])));
    } else {
      // The expected value is borrowed from a temporary dictionary, which lives until the end of
      // this statement and no longer.
      EXPECT_TRUE(
          MREqual(formats, MRDictionaryGetValue(attributesOf(*each.both), kVIPixelBufferPixelFormatTypeKey)));
    }
  }
}

TEST(PixelBuffers, ComeFromPoolsThatUseTheirMemoryAgain) {
  VIPixelBufferPoolRef pool = nullptr;
  // A pool needs both dimensions, and here the height is missing.
  EXPECT_EQ(VIPixelBufferPoolCreate(nullptr, nullptr, attributesOf({{32}, 8}), &pool), paramErr);
  // 'none' is no format that can be made, so the pool has to pass over it and take '2vuy'.
  const Owned<MRDictionaryRef> attributes = attributesOf({{'none', '2vuy'}, 8, 4, 3, 64});
  ASSERT_EQ(VIPixelBufferPoolCreate(nullptr, nullptr, attributes, &pool), noErr);
  Owned<VIPixelBufferRef> first, second;
  ASSERT_EQ(VIPixelBufferPoolCreatePixelBuffer(nullptr, pool, first.out()), noErr);
  ASSERT_EQ(VIPixelBufferPoolCreatePixelBuffer(nullptr, pool, second.out()), noErr);
  EXPECT_TRUE(VIPixelBufferIsCompatibleWithAttributes(first, attributes));
  EXPECT_FALSE(VIPixelBufferIsCompatibleWithAttributes(first, attributesOf({{'2vuy'}, 9})));
  EXPECT_FALSE(VIPixelBufferIsCompatibleWithAttributes(first, attributesOf({{32}})));
  const void* const memory = VIPixelBufferGetBaseAddress(first);
  EXPECT_NE(memory, VIPixelBufferGetBaseAddress(second));
  VIBufferSetAttachment(first, kVIImageBufferGammaLevelKey, number(2), kVIAttachmentModeShouldPropagate);
  // The old buffer must be given up before the new one is made, or its memory would not be free
  // for use again. The second buffer is still held, so only this block can come back, and it comes
  // without the old attachment.
  ASSERT_EQ(VIPixelBufferPoolCreatePixelBuffer(nullptr, pool, first.out()), noErr);
  EXPECT_EQ(VIPixelBufferGetBaseAddress(first), memory);
  EXPECT_EQ(VIBufferGetAttachment(first, kVIImageBufferGammaLevelKey, nullptr), nullptr);
  VIPixelBufferPoolRelease(pool);
  // Buffers outlive their pool. The last of the four rows is filled only for its 8 pixels of 2
  // bytes: the base address lies behind the left margin, so a full row from there could pass the
  // end.
  std::memset(VIPixelBufferGetBaseAddress(second), 1, VIPixelBufferGetBytesPerRow(second) * 3 + 16);
}

TEST(PixelBuffers, CarryAttachmentsOfTwoModes) {
  Owned<VIPixelBufferRef> buffer;
  ASSERT_EQ(VIPixelBufferCreate(nullptr, 1, 1, 32, nullptr, buffer.out()), noErr);
  VIBufferSetAttachment(buffer, MRLiteral("a"), number(1), kVIAttachmentModeShouldPropagate);
  VIBufferSetAttachment(buffer, MRLiteral("b"), number(2), kVIAttachmentModeShouldPropagate);
  // A key has one value and one mode, so this moves "a" out of the propagated set and leaves "b"
  // alone there.
  VIBufferSetAttachment(buffer, MRLiteral("a"), number(3), kVIAttachmentModeShouldNotPropagate);
  // Starts as the opposite of what is expected, so the call has to write it.
  VIAttachmentMode mode = kVIAttachmentModeShouldPropagate;
  EXPECT_TRUE(MREqual(VIBufferGetAttachment(buffer, MRLiteral("a"), &mode), number(3)));
  EXPECT_EQ(mode, kVIAttachmentModeShouldNotPropagate);
  EXPECT_EQ(MRDictionaryGetCount(VIBufferGetAttachments(buffer, kVIAttachmentModeShouldPropagate)), 1);
  VIBufferRemoveAttachment(buffer, MRLiteral("b"));
  // A mode without attachments gives null and not an empty dictionary.
  EXPECT_EQ(VIBufferGetAttachments(buffer, kVIAttachmentModeShouldPropagate), nullptr);
}
