/*
 * Checks the search for chains of codecs that lead from an image to the wanted pixels, using
 * invented codecs with one letter for a name. Each codec is added with a characterization of what
 * it reads, what it writes and what that costs; a Wish says what is wanted, and a ChainSearch
 * hands out the chains that fit, the best one first. answers() spells them as words, so \"bc a \"
 * means b followed by c, and after that a alone. The later tests check the parts that the search
 * rests on: its queue, the classes of matrices and clips, and the reading of characterizations.
 */
#include "imagesequence/chain/search.h"

#include <algorithm>

#include "halves.h"
#include "host/mirel/number.h"
#include "host/pixel_buffers.h"
#include "imagesequence/sequences.h"
#include "invented_codecs.h"
#include "kinemo/errors.h"

namespace {

constexpr Fixed one = 0x10000;

MatrixRecord scaled(Fixed x, Fixed y) {
  MatrixRecord matrix = identityMatrix;
  ScaleMatrix(&matrix, x, y, 0, 0);
  return matrix;
}

// What is searched for in most tests: an image of type 'srce' in a 32-bit world.
struct Wish {
  explicit Wish(std::int16_t depth = 32) : canvas(100, 100, depth) {}

  // Builds the request from the current fields, so a test changes them first and calls this last.
  ChainWish operator()(std::uint32_t flags = 0) const {
    return {nullptr,  description, canvas.world, *GetPortPixMap(canvas.world),
            source,   matrix,      mode,         clip.get(),
            accuracy, anyCodec,    flags};
  }

  // 20 wide, 10 high and 24 deep. The source rectangle below covers all of it, so no cropping is
  // asked for unless a test makes it smaller.
  TestDescription description{'srce', 20, 10, 24};
  Canvas canvas;
  Rect source{0, 0, 10, 20};
  MatrixRecord matrix = identityMatrix;
  std::int16_t mode = copyMode;
  OwnedRgn clip;
  std::uint32_t accuracy = 0x200;
};

std::string nameOf(const ChainStep* chain, const InventedCodecs& codecs) {
  std::string name;
  // A chain is given by its last step and leads back to the first, so each name goes in front of
  // those already there.
  for (; chain; chain = chain->previous) name.insert(name.begin(), codecs.nameOf(chain->codec));
  return name;
}

// The names of the codecs, one chain after the other, until there are no more; or an error.
std::string answers(ChainSearch& search, const InventedCodecs& codecs, int most = 10) {
  std::string all;
  for (int i = 0; i < most; ++i) {
    const ChainStep* chain = nullptr;
    // The number of the error follows directly on the names found so far. Without an error, a null
    // chain means that there are no more.
    if (const OSErr error = search.findBest(&chain)) return all + std::to_string(error);
    if (!chain) break;
    all += nameOf(chain, codecs) + ' ';
  }
  return all;
}
std::string answers(const ChainWish& wish, const InventedCodecs& codecs) {
  ChainSearch search(wish);
  return answers(search, codecs);
}

}  // namespace

TEST(ChainSearch, FindsTheCheapestChainsFirst) {
  InventedCodecs codecs;
  const Wish wish;
  EXPECT_EQ(answers(wish(), codecs), "");
  codecs.add('a', 'srce', characterization({{{'srce', 0}, {32}, 9000}}));
  codecs.add('b', 'srce', characterization({{{'srce', 0}, {'2vuy'}, 1000}}));
  codecs.add('c', '2vuy', characterization({{{'2vuy', 0}, {32}, 2000}}));
  codecs.add('d', 'srce', characterization({{{'srce', 32}, {32}, 1}}));  // for another depth
  // b and c cost 1000 + 2000 together, less than the 9000 of a. The cheap d does not count, since
  // the image is 24 deep and not 32.
  EXPECT_EQ(answers(wish(), codecs), "bc a ");
  // Codecs that come and go count from the next search on.
  codecs.add('e', 'srce', characterization({{{'srce', 24}, {32}, 8000}}));
  EXPECT_EQ(answers(wish(), codecs), "bc e a ");
  codecs.remove('c');
  // Without c nothing reads what b writes, so b leads nowhere.
  EXPECT_EQ(answers(wish(), codecs), "e a ");
}

TEST(ChainSearch, AsksEachCodecForWhatItCan) {
  InventedCodecs codecs;
  constexpr std::uint32_t inPlace = 1, everything = 0x3FFFFF;
  // One that only decompresses, and one for uncompressed pixels that does the rest.
  codecs.add('s', 'srce', characterization({{{'srce', 0}, {32}, 1000, inPlace}}));
  codecs.add('r', 'raw ',
             characterization(
                 {{{'raw ', 0},
                   {8, 16, 32},
                   1,
                   everything,
                   atom('clip', words({4})) + atom('sxtr', words({1})) + atom('xfer', words({0, 32, 36}))}}));
  // Only the first answer of a new search.
  const auto best = [&](const Wish& wish, std::uint32_t flags = 0) {
    ChainSearch search(wish(flags));
    return answers(search, codecs, 1);
  };
  EXPECT_EQ(best(Wish()), "s ");
  EXPECT_EQ(best(Wish(), chainHasTwoSteps), "sr ");
  // s writes 32 bits only, so r has to convert its pixels; with a single step allowed there is no
  // way at all.
  EXPECT_EQ(best(Wish(16)), "sr ");
  EXPECT_EQ(best(Wish(16), chainHasOneStep), "");
  EXPECT_EQ(best(Wish(8)), "sr ");
  // A chain that ends in a buffer need not reach the depth of the canvas, so s is enough.
  EXPECT_EQ(best(Wish(8), chainEndsInBuffer), "s ");
  Wish moved, doubled, turned, part, clipped, blended, added;
  TranslateMatrix(&moved.matrix, 5 * one, 5 * one);
  doubled.matrix = scaled(2 * one, 2 * one);
  RotateMatrix(&turned.matrix, 30 * one, 0, 0);
  part.source = {2, 2, 8, 8};
  clipped.clip.reset(NewRgn());
  // Cuts off the first five columns of the image.
  SetRectRgn(clipped.clip.get(), 5, 0, 100, 100);
  blended.mode = blendMode;
  added.mode = 37;
  // A move by whole pixels still counts as in place. Each of the wishes after it asks for one
  // thing that s lacks and r has.
  EXPECT_EQ(best(moved), "s ");
  for (const Wish* wish : {&doubled, &turned, &part, &clipped, &blended}) EXPECT_EQ(best(*wish), "sr ");
  // Mode 37 is not in the list that r gives under 'xfer'.
  EXPECT_EQ(best(added), "");
}

TEST(ChainSearch, GoesOnAfterFailures) {
  InventedCodecs codecs;
  codecs.add('a', 'srce', characterization({{{'srce', 0}, {'2vuy'}, 1000}}));
  codecs.add('b', 'srce', characterization({{{'srce', 0}, {'2vuy'}, 2000}}));
  codecs.add('c', '2vuy', characterization({{{'2vuy', 0}, {32}, 1000}}));
  codecs.add('d', '2vuy', characterization({{{'2vuy', 0}, {32}, 5000}}));
  const Wish wish;
  const ChainStep* chain = nullptr;
  {
    // The second way to the same pixels is not followed, unless the first one turns out to be none.
    ChainSearch search(wish());
    // a and b both lead to '2vuy', and a is cheaper. From there c and d go on, for 2000 and 6000
    // in all.
    EXPECT_EQ(answers(search, codecs), "ac ad ");
  }
  {
    ChainSearch search(wish());
    ASSERT_EQ(search.findBest(&chain), noErr);
    // Steps count from 1, so it is a that failed. That opens the way through b, with both
    // continuations.
    search.chainFailed(chain, 1);
    EXPECT_EQ(answers(search, codecs), "bc bd ");
  }
  ChainSearch search(wish());
  ASSERT_EQ(search.findBest(&chain), noErr);
  // Only c is excluded. The pixels from a are still good, so b stays out and d follows a.
  search.blackList(codecs['c']);
  EXPECT_EQ(answers(search, codecs), "ad ");
}

TEST(ChainSearch, KeepsTheImageThatIsThere) {
  InventedCodecs codecs;
  codecs.add('a', 'srce', characterization({{{'srce', 0}, {'2vuy'}, 1000}}));
  codecs.add('b', 'srce', characterization({{{'srce', 0}, {16}, 1}}));
  codecs.add('c', '2vuy', characterization({{{'2vuy', 0}, {16, 32}, 1000}}));
  // With a canvas of 32 bits b is of no use, which leaves a and c as the only chain.
  ChainSearch old{Wish()()};
  const ChainStep* chain = nullptr;
  ASSERT_EQ(old.findBest(&chain), noErr);
  ASSERT_EQ(nameOf(chain, codecs), "ac");
  const Wish wish(16);
  EXPECT_EQ(answers(wish(), codecs).substr(0, 2), "b ");
  ChainSearch again(wish());
  // Allows only the steps of the chain found before, although b alone would be far cheaper for 16
  // bits.
  again.require(chain);
  EXPECT_EQ(answers(again, codecs), "ac ");
}

TEST(ChainSearch, LetsTheDestinationMove) {
  InventedCodecs codecs;
  codecs.add('a', 'srce', characterization({{{'srce', 0}, {1, 32}}}));
  const auto canMove = [&](const Wish& wish, int x) {
    ChainSearch search(wish());
    MatrixRecord matrix = wish.matrix;
    TranslateMatrix(&matrix, x * one, 0);
    return search.canReplaceMatrix(matrix);
  };
  EXPECT_TRUE(canMove(Wish(), 3));
  // Then the codec would have to begin within a byte.
  EXPECT_FALSE(canMove(Wish(1), 3));
  // Eight pixels of one bit are a whole byte, so this move is possible again.
  EXPECT_TRUE(canMove(Wish(1), 8));

  const Wish wish;
  ChainSearch search(wish());
  const ChainStep* chain = nullptr;
  ASSERT_EQ(search.findBest(&chain), noErr);
  ASSERT_NE(chain, nullptr);
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, 30 * one, 40 * one);
  // The chain found before stays usable; its steps are described with the new matrix from now on.
  ASSERT_EQ(search.replaceMatrix(matrix), noErr);
  ChainStage stage;
  ASSERT_EQ(search.getStep(chain, 1, &stage), noErr);
  // The image of 10 rows and 20 columns, moved 30 to the right and 40 down.
  EXPECT_EQ(stage.destination, (Rect{40, 30, 50, 50}));
  EXPECT_EQ(stage.matrix, matrix);
  // The chain has a single step, so there is no second.
  EXPECT_EQ(search.getStep(chain, 2, &stage), paramErr);
  // Doubles the width, which is more than a move, and the chain was not chosen for that.
  matrix.a *= 2;
  EXPECT_EQ(search.replaceMatrix(matrix), paramErr);
}

TEST(ChainSearch, FillsTheBuffersThatASessionWants) {
  InventedCodecs codecs;
  codecs.add('a', 'srce', characterization({{{'srce', 0}, {32}, 1}}));
  codecs.add('b', 'srce', characterization({{{'srce', 0}, {16}, 90000}}));
  codecs.add('c', 'srce', characterization({{{'srce', 0}, {'none'}, 1}}));
  // Asks for buffers of one pixel format by way of a dictionary. The dictionary has to live until
  // the answers are there.
  const auto find = [&](std::int32_t format, const Wish& wish) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &format));
    const void *keys[] = {kVIPixelBufferPixelFormatTypeKey}, *values[] = {number.get()};
    const Owned<MRDictionaryRef> wanted(
        MRDictionaryCreate(nullptr, keys, values, 1, &kMRObjectElements, &kMRObjectElements));
    ChainWish request = wish(chainFillsBuffers);
    request.attributes = wanted;
    return answers(request, codecs);
  };
  // The wanted format outweighs the cost: b comes first at 90000 against 1. c is as cheap as a but
  // never shows up, because its format is no use here.
  EXPECT_EQ(find(16, Wish()), "b a ");
  EXPECT_EQ(find(32, Wish()), "a b ");
  // The session can scale as well.
  Wish doubled;
  doubled.matrix = scaled(2 * one, 2 * one);
  EXPECT_EQ(find(32, doubled), "a a b b ") << "scaled, and as it is";
}

// Whatever a description says of the depth, which is mostly the same for all images of a program.
TEST(ChainSearch, KeepsMoreThan8BitsWhereTheyAreWanted) {
  InventedCodecs codecs;
  codecs.add('a', 'srce', characterization({{{'srce', 0}, {32, '2vuy', 'b48r'}, 1}}));
  codecs.add('b', 'both', characterization({{{'both', 0}, {32, 'b48r', 'b64a'}, 1}}));
  codecs.add('c', 'vide', characterization({{{'vide', 0}, {'2vuy', 'v210', 32}, 1}}));
  codecs.add('d', 'b64a', characterization({{{'b64a', 0}, {32}}}));
  const auto bestFor = [](OSType wanted, OSType image, std::int16_t depth) {
    Wish wish;
    wish.description->codec = image;
    wish.description->depth = depth;
    // A copy, so that only the wanted format changes and the canvas keeps its own. The request
    // points to it until the search is done.
    PixMap pixels = **GetPortPixMap(wish.canvas.world);
    pixels.pixelFormat = wanted;
    ChainWish request = wish(chainFillsBuffers);
    request.pixels = &pixels;
    ChainSearch search(request);
    const ChainStep* chain = nullptr;
    EXPECT_EQ(search.findBest(&chain), noErr);
    // The format that the last step writes, or 0 without a chain.
    return chain ? chain->format : 0;
  };
  for (const std::int16_t depth : {24, 32}) {
    EXPECT_EQ(bestFor('b64a', 'srce', depth), OSType{'b48r'}) << depth;
    EXPECT_EQ(bestFor('b64a', 'vide', depth), OSType{'v210'}) << depth;
    EXPECT_NE(bestFor(32, 'srce', depth), OSType{'b48r'}) << depth;
  }
  // When the wanted format itself is on offer, it wins over the other deep one.
  EXPECT_EQ(bestFor('b64a', 'both', 32), OSType{'b64a'});
}

// The order of the answers when everything costs the same must not depend on anything else.
TEST(ChainQueue, DecidesTiesByItsOwnOrder) {
  ChainStep steps[6];
  // The last cost does not fit into 32 bits. Cut to them it would be 0 and come first instead of
  // last.
  constexpr std::int64_t costs[] = {5, 5, 5, 1, 5, 1LL << 40};
  ChainPriorityQueue queue;
  for (int i = 0; i < 6; ++i) queue.insert(&steps[i], costs[i]);
  std::string order;
  while (const ChainStep* step = queue.takeBest()) order += std::to_string(step - steps);
  // Step 3 is the cheapest. The four that cost the same follow as 0, 4, 1, 2, which is not the
  // order in which they were inserted but has to be the same each time.
  EXPECT_EQ(order, "304125");
}

TEST(ChainClasses, AreThoseThatCodecsKnow) {
  // The numbers are compared literally, because characterizations use the same ones: that of the
  // uneven scaling, 0x300800, appears again as anyScale further down. Doubling both ways has
  // another class than scaling by 2 and 3.
  const struct {
    MatrixRecord matrix;
    std::uint32_t kind;
  } cases[] = {{identityMatrix, 0x300C11},           {scaled(2 * one, 2 * one), 0x300812},
               {scaled(2 * one, 3 * one), 0x300810}, {scaled(one / 2, one / 2), 0x300C80},
               {scaled(one / 2, 2 * one), 0x300800}, {scaled(-one, one), 0x301000},
               {scaled(-2 * one, -one), 0x320000}};
  for (const auto& [matrix, kind] : cases)
    EXPECT_EQ(classifyMatrix(matrix), kind) << matrix.a << ' ' << matrix.d;

  const OwnedRgn region(NewRgn());
  constexpr Rect image{0, 0, 10, 20};
  const auto classOf = [&](const Rect& clip) {
    RectRgn(region.get(), &clip);
    // No valid class, so a result that was never written is noticed.
    std::int32_t kind = -1;
    EXPECT_EQ(classifyClipRegion(image, identityMatrix, region.get(), &kind), noErr);
    return kind;
  };
  EXPECT_EQ(classOf({-5, -5, 50, 50}), nothingIsClipped);
  // The full width of the image but only its lower five rows; the next clip cuts columns as well.
  EXPECT_EQ(classOf({5, 0, 10, 20}), rowsAreClipped);
  EXPECT_EQ(classOf({5, 5, 10, 20}), clippedToRect);
}

TEST(Characterization, MustFollowTheRules) {
  const std::string source = atom('srct', words({'srce', 0})), formats = atom('dstp', words({32}));
  // Wraps the leaves in the two containers that a characterization needs, so that each case
  // differs only in its leaves.
  const auto isSound = [](const std::string& leaves) {
    return readCharacterization(atom('chrs', atom('cha ', leaves))) != nullptr;
  };
  EXPECT_TRUE(isSound(source + formats + atom('what', "???")));
  EXPECT_TRUE(readCharacterization(""));
  EXPECT_TRUE(readCharacterization(words({0, 0}))) << "the end of the list";
  // In order: no formats; no source; an atom smaller than its own header of 8 bytes; one that
  // claims 13 bytes where 12 are left; a source and a matrix of odd lengths; accuracies that run
  // backwards or go beyond 1024; nine costs instead of ten; and a cost that is too large for a
  // signed 32-bit number.
  const std::string broken[] = {
      source,
      formats,
      source + formats + words({7, 'clip'}),
      source + formats + words({13, 'clip', 1}),
      atom('srct', "srce?") + formats,
      source + formats + atom('mtrx', "\1"),
      source + formats + atom('accu', words({5, 4})),
      source + formats + atom('accu', words({0, 1025})),
      source + formats + atom('cost', words({1, 2, 3, 4, 5, 6, 7, 8, 9})),
      source + formats + atom('cost', words({1, 2, 3, 4, 0x80000000, 6, 7, 8, 9, 0})),
  };
  for (const std::string& leaves : broken) EXPECT_FALSE(isSound(leaves)) << testing::PrintToString(leaves);

  InventedCodecs codecs;
  codecs.add('a', 'srce', atom('chrs', atom('cha ', source)));
  // A broken characterization makes the search fail with an error; the codec is not just passed
  // over.
  EXPECT_EQ(answers(Wish()(), codecs), "-8993");
}

TEST(TransferCodecs, AreKnownByTheirFormats) {
  InventedCodecs codecs;
  constexpr std::uint32_t inPlace = 1, anyScale = 0x300800;
  // Two entries for the same source: 16 bits in place only, 32 bits at any scale.
  codecs.add('a', 'srce',
             characterization({{{'srce', 0}, {16}, 1, inPlace}, {{'srce', 0}, {32}, 1, anyScale}}));
  EXPECT_TRUE(transferCodecAvailable('srce', 16, false));
  // The last argument asks for scaling, which the entry for 16 bits does not offer.
  EXPECT_FALSE(transferCodecAvailable('srce', 16, true));
  EXPECT_TRUE(transferCodecAvailable('srce', 32, true));
  EXPECT_FALSE(transferCodecAvailable('srce', 24, false));
  EXPECT_FALSE(transferCodecAvailable('none', 32, false));
}
