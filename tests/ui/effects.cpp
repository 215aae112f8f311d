/*
 * Builds effect descriptions byte by byte, registers components that carry them, and checks how
 * effects are listed, parsed, timed and rendered. The fixture remembers what add() registered and
 * takes it back before the movie toolbox is left. The rendering tests share one path: an image
 * description made for an effect begins a decompression sequence, source pictures are attached to
 * it under 'srcs', and a frame is then asked for with the bytes of an atom container as its data.
 * What arrives in the target world is read back pixel by pixel.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/big.h"
#include "host/counting.h"
#include "host/grevel.h"
#include "host/testing/memory.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"
#include "ui/effects/description.h"

namespace {

// The length is given along with the pointer, so zero bytes within the number stay in the string.
std::string number(std::uint32_t value) {
  const Big<std::uint32_t> stored{value};
  return {reinterpret_cast<const char*>(&stored), sizeof stored};
}
// The length takes a single byte, so a text may have 255 characters at most. For 'fixd' and "1.25"
// the result is the type, a byte of 4 and the four characters.
std::string value(OSType type, const std::string& text) {
  return number(type) + static_cast<char>(text.size()) + text;
}
// The two counts are written as given and not checked against the contents. Callers must keep them
// in step, or get them wrong on purpose to make a damaged description.
std::string atom(OSType type, std::uint32_t children, std::uint32_t values, const std::string& contents) {
  return number(type) + number(1) + number(children) + number(values) + contents;
}
// The leading 2 counts the atoms at the top, 'srcs' and 'info', and the 3 counts the children of
// 'info'. The class name has 40 letters, more than the 32 that a cache entry keeps.
std::string description(const std::string& sources, const std::string& version,
                        const std::string& minorClass) {
  return number(2) + atom('srcs', 0, 1, value('long', sources)) +
         atom('info', 3, 0,
              atom('vers', 0, 1, value('fixd', version)) + atom('clsi', 0, 1, value('osty', minorClass)) +
                  atom('clsn', 0, 1, value('str ', std::string(40, 'n'))));
}

// As a 16.16 number 0x180000 is 24.0, which differs from the 0 expected where no effect is named.
OSErr getSpeed(Word, KMAtomContainer, Fixed* speed) {
  *speed = 0x180000;
  return noErr;
}

class Effects : public testing::Test {
 protected:
  Effects() { EnterMovies(); }
  ~Effects() override {
    // Must come before ExitMovies, and keeps the effects of one test out of the lists of the next.
    for (const Component each : made_) UnregisterComponent(each);
    ExitMovies();
  }
  // The description travels as an 'atms' resource. The empty braces stand where TellTheirSpeed
  // passes its operations, so these effects can be listed but have no calls to answer.
  void add(OSType type, OSType manufacturer, const char* name, const std::string& bytes) {
    const ComponentResource resources[] = {{'atms', 1, bytes}};
    made_.push_back(
        RegisterComponent({{'imdc', type, manufacturer, effectComponentFlag, 0}, 1, name, {}, resources}));
  }
  // Joins the listed names with bars, so that one comparison covers which effects are there, how
  // often and in what order. -1 for least or most sets no bound on the number of sources.
  static std::string names(std::int32_t least, std::int32_t most, std::uint32_t options,
                           OSType minorClass = 0, KMEffectListFilterUPP filter = nullptr) {
    KMAtomContainer list = nullptr;
    EXPECT_EQ(KMGetEffectsListExtended(&list, least, most, options, 0, minorClass, filter, nullptr), noErr);
    const std::string all = namesIn(list);
    KMDisposeAtomContainer(list);
    return all;
  }
  static std::string namesIn(KMAtomContainer list) {
    std::string all;
    // Children are counted from 1, so the bar goes before each name but the first.
    for (const std::int16_t i : upTo(KMCountChildrenOfType(list, rootAtom, 'name'))) {
      char name[255];
      std::int32_t size = 0;
      KMCopyAtomDataToPtr(list, KMFindChildByIndex(list, rootAtom, 'name', i, nullptr), true, sizeof name,
                          name, &size);
      // The copied name has no terminator to rely on, so its end comes from size.
      all += (i > 1 ? "|" : "") + std::string(name, static_cast<std::size_t>(size));
    }
    return all;
  }

 private:
  std::vector<Component> made_;
};

}  // namespace

// Of the two effects with type 'tst2' the one with the higher version is expected, though its
// manufacturer differs. The names come back in alphabetical order, not in that of registration.
TEST_F(Effects, AreListedByName) {
  add('tst1', 'aaaa', "Zoom", description("2", "1", "tst "));
  add('tst2', 'aaaa', "Blend", description("2", "1", "tst "));
  add('tst2', 'bbbb', "Smooth blend", description("2", "2", "tst "));
  add('tst3', 'aaaa', "Grey", description("1", "1", "tst "));
  // Promises a child and a value but has no contents. This effect must be passed over without
  // spoiling the rest of the list, and so must the next one, which has no name.
  add('tst4', 'aaaa', "Damaged", number(1) + atom('srcs', 1, 1, ""));
  add('tst5', 'aaaa', "", description("1", "1", "tst "));
  EXPECT_EQ(names(-1, -1, 0, 'tst '), "Grey|Smooth blend|Zoom");
  // Exactly two sources leave out "Grey", which takes one. With this option "None" stands first.
  EXPECT_EQ(names(2, 2, effectListHasNoEffect, 'tst '), "None|Smooth blend|Zoom");
  // The lambda captures nothing and so converts to a plain function pointer. What it returns
  // decides: nonzero keeps the effect, zero drops it.
  const KMEffectListFilterUPP onlyGrey = [](Word component, Word, Word, Word, Word, Word) -> ComponentResult {
    ComponentDescription info{};
    GetComponentInfo(component.to<Component>(), &info, nullptr);
    return info.subtype == 'tst3';
  };
  EXPECT_EQ(names(-1, -1, 0, 'tst ', onlyGrey), "Grey");
  EXPECT_EQ(KMGetEffectsList(nullptr, -1, -1, 0), paramErr);
}

TEST_F(Effects, AreAllListedOrNone) {
  const std::string all = names(-1, -1, 0);
  bool isShort = true;
  // The failure comes later with each round, until the call finishes before it happens. That last
  // round runs undisturbed and ends the loop.
  for (int n = 1; isShort; ++n) {
    KMAtomContainer list = nullptr;
    OSErr error = noErr;
    {
      // Lives only in this block, so that reading the names and comparing them is not disturbed.
      // Whether it happened must be asked before it goes.
      const MemoryFailure failure(n);
      error = KMGetEffectsList(&list, -1, -1, 0);
      isShort = failure.happened();
    }
    // An error comes without a list and success with one. If the call succeeds in spite of the
    // failure, its list must be complete.
    EXPECT_EQ(error == noErr, list != nullptr) << n;
    if (!list) continue;
    EXPECT_EQ(namesIn(list), all) << n;
    KMDisposeAtomContainer(list);
  }
}

TEST_F(Effects, DescribeThemselvesInText) {
  const struct {
    const char* text;
    // placeholder
    std::int32_t version;
  } cases[] = {{"1.25", 0x14000}, {"-0.5", -0x8000}, {"1,5", 0}, {"", 0}};
  // Versions are read as 16.16 numbers: 1.25 * 65536 is 0x14000, and half of 65536 is 0x8000. A
  // comma or an empty text gives 0 but is no error.
  for (const auto& each : cases) {
    EffectCacheEntry entry{};
    EXPECT_EQ(readEffectDescription(description("3", each.text, "blur"), &entry), noErr);
    EXPECT_EQ(entry.version, each.version) << each.text;
    EXPECT_EQ(entry.sources, 3);
    EXPECT_EQ(entry.minorClass, OSType{'blur'});
    // The first byte is the length: the 40 letters were cut to 32.
    EXPECT_EQ(entry.className[0], 32);
  }
  // Cut anywhere, with counts that promise more, or nested without end.
  const std::string whole = description("3", "1", "blur");
  // Runs from no bytes at all to one byte short of the whole, and each of these must be refused.
  for (std::size_t size = 0; size < whole.size(); ++size) {
    EffectCacheEntry entry{};
    EXPECT_EQ(readEffectDescription(whole.substr(0, size), &entry), paramErr) << size;
  }
  std::string deep;
  // Each atom announces one child, and the next atom is that child. After 10000 levels the last
  // one still lacks its own, so the reader has to end with paramErr and not run out of stack.
  for (int i = 0; i < 10000; ++i) deep += number('nest') + number(1) + number(1) + number(0);
  EffectCacheEntry entry{};
  EXPECT_EQ(readEffectDescription(number(1) + deep, &entry), paramErr);
}

TEST_F(Effects, TellTheirSpeed) {
  KMAtomContainer parameters = nullptr;
  KMNewAtomContainer(&parameters);
  // Starts at 5 so that the 0 below shows that the call wrote it. Parameters that name no effect
  // give no error.
  Fixed speed = 5;
  EXPECT_EQ(KMGetEffectSpeed(parameters, &speed), noErr);
  EXPECT_EQ(speed, 0);
  const ComponentOperation operations[] = {{ImageCodecEffectGetSpeedSelector, receiveCall<getSpeed>}};
  const Component fast =
      RegisterComponent({{'imdc', 'fast', 'test', effectComponentFlag, 0}, 1, "", operations, {}});
  const Big<OSType> what{'fast'};
  // 'what' holds the subtype of the effect, by which the component registered above is found and
  // asked.
  KMInsertChild(parameters, rootAtom, 'what', 1, 0, sizeof what, &what, nullptr);
  EXPECT_EQ(KMGetEffectSpeed(parameters, &speed), noErr);
  EXPECT_EQ(speed, 0x180000);
  // This component was not registered through add(), so the destructor does not know of it.
  UnregisterComponent(fast);
  KMDisposeAtomContainer(parameters);
}

// A fifth of a cross-fade from black to white, and a blurred edge.
TEST_F(Effects, MakePicturesOfOthers) {
  constexpr Rect bounds{0, 0, 8, 16};
  GWorldPtr worlds[3]{};
  for (GWorldPtr& each : worlds) ASSERT_EQ(KMNewGWorld(&each, 32, &bounds, nullptr, nullptr, 0), noErr);
  // The first two worlds are sources, the third is the target.
  GWorldPtr const to = worlds[2];
  const auto fill = [](GWorldPtr world, const Rect& rect, std::uint16_t grey) {
    SetGWorld(world, nullptr);
    const RGBColor color{grey, grey, grey};
    RGBForeColor(&color);
    PaintRect(&rect);
  };
  // Reads row 4, halfway down, and brings the 16-bit channel to the range 0 to 255. The pictures
  // are grey, so one channel is enough.
  const auto greyAt = [&](std::int16_t h) {
    RGBColor color{};
    GetPixel(*GetPortPixMap(to), h, 4, &color);
    return color.green >> 8;
  };
  const auto render = [&](OSType type, int sources) {
    ImageDescriptionHandle effect = nullptr, image = nullptr;
    MakeImageDescriptionForEffect(type, &effect);
    (*effect)->width = bounds.right;
    (*effect)->height = bounds.bottom;
    KMAtomContainer parameters = nullptr;
    KMNewAtomContainer(&parameters);
    // 0x3333 of 0x10000 is a fifth. Start and end are both set to it, so the result does not
    // depend on how far the effect has run.
    const Big<Fixed> fifth = 0x3333;
    for (const OSType when : {OSType{'strt'}, OSType{'endp'}})
      KMInsertChild(parameters, rootAtom, when, 1, 0, sizeof fifth, &fifth, nullptr);
    ICMSequence sequence = nullptr;
    EXPECT_EQ(DecompressSequenceBeginS(&sequence, effect, nullptr, 0, to, nullptr, nullptr, nullptr, 0,
                                       nullptr, 0, 0, nullptr),
              noErr);
    for (int i = 0; i < sources; ++i) {
      const PixMapHandle map = GetPortPixMap(worlds[i]);
      // The sequence is given the address of the pixels, so they must stay where they are until
      // the frame has been made.
      LockPixels(map);
      MakeImageDescriptionForPixMap(map, &image);
      ImageSequenceDataSource* source = nullptr;
      EXPECT_EQ(CDSequenceNewDataSource(sequence, &source, 'srcs', i + 1, image, nullptr, nullptr), noErr);
      CDSequenceSetSourceData(source, GetPixBaseAddr(map), KMGetPixMapHandleRowBytes(map) * bounds.bottom);
    }
    // The frame's data are the bytes of the container itself, so its handle is dereferenced and
    // its size passed along.
    EXPECT_EQ(DecompressSequenceFrameS(sequence, *parameters, GetHandleSize(parameters), 0, nullptr, nullptr),
              noErr);
    CDSequenceEnd(sequence);
    KMDisposeAtomContainer(parameters);
  };
  fill(worlds[0], bounds, 0);
  fill(worlds[1], bounds, 0xFFFF);
  render('blnd', 2);
  // A fifth of 255 is 51, or 0x33; the tolerance leaves room for rounding.
  EXPECT_NEAR(greyAt(5), 0x33, 2);
  // The left half is still black from the first fill, so the edge lies at column 8. Once blurred,
  // the brightness must rise from column 4 through 8 to 12.
  fill(worlds[0], {0, 8, 8, 16}, 0xFFFF);
  render('blur', 1);
  EXPECT_LT(greyAt(4), greyAt(8));
  EXPECT_LT(greyAt(8), greyAt(12));
  // One of the sources is still the current port after the last fill, so it is given up before the
  // worlds go.
  SetGWorld(nullptr, nullptr);
  for (const GWorldPtr each : worlds) DisposeGWorld(each);
}

// Only their caller knows how long the frames of a film are.
TEST_F(Effects, TakeFramesOfFilms) {
  constexpr Rect bounds{0, 0, 8, 16};
  GWorldPtr from = nullptr, to = nullptr;
  for (GWorldPtr* each : {&from, &to}) ASSERT_EQ(KMNewGWorld(each, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(from, nullptr);
  const RGBColor green{0, 0xFFFF, 0};
  RGBForeColor(&green);
  PaintRect(&bounds);
  const PixMapHandle pixels = GetPortPixMap(from);
  constexpr std::uint32_t quality = 0x200;
  for (const OSType codec : {OSType{'rle '}, OSType{'kfrm'}, OSType{'raw '}}) {
    std::int32_t most = 0;
    ASSERT_EQ(GetMaxCompressionSize(pixels, nullptr, 0, quality, codec, anyCodec, &most), noErr);
    std::string data(static_cast<std::size_t>(most), 0);
    const auto image = reinterpret_cast<ImageDescriptionHandle>(NewHandle(4));
    ASSERT_EQ(CompressImage(pixels, nullptr, quality, codec, image, data.data()), noErr);
    // Takes the length out of the description and leaves 0 there, so the size given with the
    // source data is all that tells how long the frame is.
    const std::int32_t whole = std::exchange((*image)->dataSize, 0);
    // The whole frame comes first and paints the target green. Half of it must then fail, and the
    // green must still be there, as nothing clears the target in between.
    for (const std::int32_t size : {whole, whole / 2}) {
      ImageDescriptionHandle effect = nullptr;
      MakeImageDescriptionForEffect('blur', &effect);
      (*effect)->width = bounds.right;
      (*effect)->height = bounds.bottom;
      ICMSequence sequence = nullptr;
      ASSERT_EQ(DecompressSequenceBegin(&sequence, effect, to, nullptr, nullptr, nullptr, copyMode, nullptr,
                                        0, quality, anyCodec),
                noErr);
      ImageSequenceDataSource* source = nullptr;
      CDSequenceNewDataSource(sequence, &source, 'srcs', 1, image, nullptr, nullptr);
      CDSequenceSetSourceData(source, data.data(), size);
      KMAtomContainer parameters = nullptr;
      KMNewAtomContainer(&parameters);
      const OSErr error =
          DecompressSequenceFrameS(sequence, *parameters, GetHandleSize(parameters), 0, nullptr, nullptr);
      KMDisposeAtomContainer(parameters);
      EXPECT_EQ(error == noErr, size == whole) << codec << " " << error;
      CDSequenceEnd(sequence);
      DisposeHandle(reinterpret_cast<Handle>(effect));
      RGBColor shown{};
      GetPixel(*GetPortPixMap(to), 5, 5, &shown);
      EXPECT_EQ(shown, green) << codec;
    }
    DisposeHandle(reinterpret_cast<Handle>(image));
  }
  SetGWorld(nullptr, nullptr);
  DisposeGWorld(from);
  DisposeGWorld(to);
}

// The second frame says only what is new, and the effect makes several pictures of each.
TEST_F(Effects, GoOnWithFramesThatBuildOnOthers) {
  constexpr Rect bounds{0, 0, 8, 16}, left{0, 0, 8, 8}, right{0, 8, 8, 16};
  constexpr RGBColor green{0, 0xFFFF, 0}, blue{0, 0, 0xFFFF};
  constexpr std::uint32_t quality = 0x400;
  const auto paint = [](GWorldPtr world, const Rect& rect, const RGBColor& color) {
    SetGWorld(world, nullptr);
    RGBForeColor(&color);
    PaintRect(&rect);
  };
  GWorldPtr from = nullptr, to = nullptr;
  for (GWorldPtr* each : {&from, &to}) ASSERT_EQ(KMNewGWorld(each, 32, &bounds, nullptr, nullptr, 0), noErr);
  for (const OSType codec : {OSType{'rle '}, OSType{'kfrm'}}) {
    SCOPED_TRACE(codec);
    // Freed at the end of the round, also when an ASSERT leaves the test early.
    const OwnedHandle owned(NewHandle(4));
    const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{owned});
    ICMSequence film = nullptr, sequence = nullptr;
    ASSERT_EQ(CompressSequenceBegin(&film, GetPortPixMap(from), nullptr, nullptr, nullptr, 32, codec,
                                    anyCodec, quality, quality, 10, nullptr, 0, image),
              noErr);
    ImageDescriptionHandle effect = nullptr;
    MakeImageDescriptionForEffect('blnd', &effect);
    (*effect)->width = bounds.right;
    (*effect)->height = bounds.bottom;
    ASSERT_EQ(DecompressSequenceBegin(&sequence, effect, to, nullptr, nullptr, nullptr, copyMode, nullptr, 0,
                                      quality, anyCodec),
              noErr);
    DisposeHandle(reinterpret_cast<Handle>(effect));
    ImageSequenceDataSource* source = nullptr;
    CDSequenceNewDataSource(sequence, &source, 'srcs', 1, image, nullptr, nullptr);
    KMAtomContainer parameters = nullptr;
    KMNewAtomContainer(&parameters);
    // The end of the fade is put at zero, so it stays with its first picture, the one source
    // attached here.
    const Big<Fixed> start = 0;
    KMInsertChild(parameters, rootAtom, 'endp', 1, 0, sizeof start, &start, nullptr);
    paint(from, bounds, green);
    // The first frame is green all over. The second turns only the right half blue, so its left
    // half has to come from the frame before.
    for (const RGBColor& color : {green, blue}) {
      paint(from, right, color);
      std::string data(5000, 0);
      std::int32_t size = 0;
      // frameBecomesPrevious lets the second frame be stored as a difference from the first.
      ASSERT_EQ(CompressSequenceFrame(film, GetPortPixMap(from), nullptr, frameBecomesPrevious, data.data(),
                                      &size, nullptr, nullptr),
                noErr);
      CDSequenceSetSourceData(source, data.data(), size);
      // Makes two pictures from the same data. The target is wiped to black before each, so the
      // left half cannot be left over from the picture before; the decoded frame has to be kept
      // for it.
      for (int i = 0; i < 2; ++i) {
        paint(to, bounds, {});
        EXPECT_EQ(
            DecompressSequenceFrameS(sequence, *parameters, GetHandleSize(parameters), 0, nullptr, nullptr),
            noErr);
        RGBColor shown[2]{};
        GetPixel(*GetPortPixMap(to), left.left, 5, &shown[0]);
        GetPixel(*GetPortPixMap(to), right.left, 5, &shown[1]);
        EXPECT_EQ(shown[0], green);
        EXPECT_EQ(shown[1], color);
      }
    }
    KMDisposeAtomContainer(parameters);
    CDSequenceEnd(sequence);
    CDSequenceEnd(film);
  }
  SetGWorld(nullptr, nullptr);
  DisposeGWorld(from);
  DisposeGWorld(to);
}
