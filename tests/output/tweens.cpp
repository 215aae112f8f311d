/*
 * Builds descriptions of tweens in an atom container, makes tweens from them and checks their
 * values at chosen times. The Tweens fixture holds the container and one tween: add and addTween
 * write atoms with big-endian data, make turns an atom into the tween, and at reads its value.
 * Further tests cover sequences, timing taken from another tween, regions, plug-ins, and
 * descriptions that are incomplete or damaged. A tween has to be disposed of before the next one
 * takes its place.
 */
#include "kinemo/tweens.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "host/components.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/calls/tweener.h"
#include "kinemo/errors.h"
#include "kinemo/handles.h"
#include "tests/support/bytes.h"

namespace {

// Stands in for a plug-in's calculation and delivers through dataProc instead of a return value.
// The value is a local variable, so the receiver must take it before the call returns.
ComponentResult twicePercent(Word, KMTweenRecord* record) {
  const std::int32_t value = record->percent * 2;
  return record->dataProc(record, &value, sizeof value, 1, 0, 0, 0, 0);
}

// Each test starts with an empty container. The destructor disposes of the tween before the
// container it was made from, and tests that dispose of one themselves set the pointer to null.
class Tweens : public testing::Test {
 protected:
  Tweens() { KMNewAtomContainer(&container); }
  ~Tweens() override {
    if (tween) KMDisposeTween(tween);
    KMDisposeAtomContainer(container);
  }

  // Inserts the bytes just as they are, so callers put numbers into big-endian order first.
  // Failure to insert fails the test.
  KMAtom add(KMAtom parent, KMAtomType type, KMAtomID id, const std::string& data = "") {
    KMAtom atom = 0;
    EXPECT_EQ(KMInsertChild(container, parent, type, id, 0, static_cast<std::int32_t>(data.size()),
                            data.data(), &atom),
              noErr);
    return atom;
  }
  // From time 0 to 600.
  KMAtom addTween(KMAtom parent, KMAtomID id, OSType kind, const std::string& data) {
    add(parent, 'twen', id);
    // Looks the atom up again for each use, because inserting into the container can move atoms
    // found earlier. For the same reason the tests keep such lookups as functions instead of
    // keeping the atom.
    const auto here = [&] { return KMFindChildByID(container, parent, 'twen', id, nullptr); };
    add(here(), 'twnt', 1, bigEndian<std::uint32_t>({kind}));
    add(here(), 'data', 1, data);
    add(here(), 'twdu', 1, bigEndian<std::int32_t>({600}));
    return here();
  }
  OSErr make(KMAtom atom) { return KMNewTween(&tween, container, atom, 0); }

  // Returns the value at a time as numbers of type T and checks both ways of asking: the handle
  // grows to fit, while the pointer call must give the same bytes and refuse room that is one byte
  // short. KMDoTween comes first, which matters for sequences, where it moves the tween to the
  // right step.
  template <class T>
  std::vector<T> at(TimeValue time) {
    const OwnedHandle result(NewHandle(0));
    std::int32_t size = 0;
    EXPECT_EQ(KMDoTween(tween, time, result, &size, nullptr, nullptr), noErr);
    std::vector<T> values(static_cast<std::size_t>(size) / sizeof(T));
    std::memcpy(values.data(), *Handle{result}, static_cast<std::size_t>(size));
    std::vector<T> same(values.size());
    EXPECT_EQ(KMDoTweenPtr(tween, time, same.data(), size), noErr);
    EXPECT_EQ(values, same);
    EXPECT_EQ(KMDoTweenPtr(tween, time, same.data(), size - 1), paramErr);
    return values;
  }
  // Makes a tween from the start and end values and reads it at 300 of 600. A new ID each time
  // keeps earlier tweens in the container from being found instead. The tween stays open, so a
  // test can ask it more.
  template <class T, class Stored = T>
  std::vector<T> halfOf(OSType kind, std::initializer_list<Stored> data) {
    if (tween) KMDisposeTween(tween);
    tween = nullptr;
    EXPECT_EQ(make(addTween(rootAtom, ++lastID, kind, bigEndian<Stored>(data))), noErr) << kind;
    return tween ? at<T>(300) : std::vector<T>();
  }

  KMAtomContainer container = nullptr;
  KMTween tween = nullptr;
  KMAtomID lastID = 100;
};

TEST_F(Tweens, OfEveryPlainKindAreHalfWayInTheMiddle) {
  using Shorts = std::vector<std::int16_t>;
  using Longs = std::vector<std::int32_t>;
  // The middle of the whole range is -0.5 and has to come out as 0. For the long below, the
  // distance between the ends does not fit 32 bits, so the calculation needs a wider type.
  EXPECT_EQ((halfOf<std::int16_t>(tweenShort, {std::int16_t{-32768}, std::int16_t{32767}})), Shorts{0});
  EXPECT_EQ((halfOf<std::int32_t>(tweenLong, {INT32_MIN, INT32_MAX})), Longs{0});
  EXPECT_EQ((halfOf<std::int16_t, std::int16_t>(tweenPoint, {0, 10, 20, -10})), (Shorts{10, 0}));
  EXPECT_EQ((halfOf<std::int16_t, std::int16_t>(tweenRect, {0, 0, 10, 10, 10, 20, 30, 40})),
            (Shorts{5, 10, 20, 25}));
  // Colours are unsigned: 65534 read as a signed short would be -2 and give -1 instead of 32767.
  EXPECT_EQ((halfOf<std::uint16_t, std::uint16_t>(tweenColor, {0, 0, 0, 0, 32768, 65534})),
            (std::vector<std::uint16_t>{0, 16384, 32767}));
  EXPECT_EQ((halfOf<std::int32_t>(tweenFixedPoint, {0, 0x10000, 0x20000, 0})), (Longs{0x10000, 0x8000}));
  EXPECT_EQ(halfOf<float>(tweenFloat, {1.0F, 2.0F}), std::vector<float>{1.5F});
  EXPECT_EQ(halfOf<double>(tweenDouble, {1.0, 2.0}), std::vector<double>{1.5});
  // The matrix is tweened element by element: the horizontal scale goes from 1 to 3 and gives 2,
  // the shift from 0 to 4 and gives 2, and the last element stays 0x40000000.
  const Longs matrix = halfOf<std::int32_t>(
      tweenMatrix,
      {0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000, 0x30000, 0, 0, 0, 0x10000, 0, 0x40000, 0, 0x40000000});
  EXPECT_EQ(matrix, (Longs{0x20000, 0, 0, 0, 0x10000, 0, 0x20000, 0, 0x40000000}));
  EXPECT_EQ(
      (halfOf<std::uint16_t, std::uint16_t>(tweenModeAndColor, {0, 36, 0, 0, 0, 0, 1, 100, 200, 300}).size()),
      5u);
  // Only the colour is in between. The mode is kept from the start, since a number between 36 and
  // 1 would name some unrelated mode.
  TweenedMode mode;
  EXPECT_EQ(KMDoTweenPtr(tween, 300, &mode, sizeof mode), noErr);
  EXPECT_EQ(+mode.mode, 36);
  EXPECT_EQ(+mode.blue, 150);
}

TEST_F(Tweens, StayAtTheirEnds) {
  const KMAtom atom = addTween(rootAtom, 1, tweenShort, bigEndian<std::int16_t>({0, 100}));
  // Starting at 50 puts the middle at 350 and the end at 650. Times outside give the nearer end;
  // for INT32_MIN the distance from the start exceeds 32 bits and must not wrap round to the far
  // end.
  add(atom, 'twst', 1, bigEndian<std::int32_t>({50}));
  ASSERT_EQ(make(KMFindChildByID(container, rootAtom, 'twen', 1, nullptr)), noErr);
  const std::pair<TimeValue, std::int16_t> times[] = {{-5, 0},    {50, 0},          {350, 50},
                                                      {650, 100}, {INT32_MAX, 100}, {INT32_MIN, 0}};
  for (const auto& [time, value] : times) EXPECT_EQ(at<std::int16_t>(time), std::vector{value}) << time;
}

TEST_F(Tweens, OfASequenceGoOnFromStepToStep) {
  add(rootAtom, 'seqn', 1);
  const auto sequence = [&] { return KMFindChildByID(container, rootAtom, 'seqn', 1, nullptr); };
  addTween(sequence(), 1, tweenShort, bigEndian<std::int16_t>({0, 100}));
  addTween(sequence(), 2, tweenShort, bigEndian<std::int16_t>({1000, 2000}));
  // An entry gives the part of the duration at which its step ends, then the ID of its tween. Of
  // 600, the first step runs to 300 and the second to 450, so 375 is the middle of the second and
  // gives 1500.
  add(sequence(), 'seqe', 1, bigEndian<std::int32_t>({0x8000, 1, 1}));
  add(sequence(), 'seqe', 2, bigEndian<std::int32_t>({0xC000, 2, 1}));
  ASSERT_EQ(make(sequence()), noErr);
  std::int16_t value = -1;
  EXPECT_EQ(KMDoTweenPtr(tween, 0, &value, sizeof value), noErr);
  EXPECT_EQ(value, 0);
  // The pointer call answers only within the step the sequence is at. 400 lies in the second step,
  // which KMDoTween has to enter first, as the helper at does below.
  EXPECT_EQ(KMDoTweenPtr(tween, 400, &value, sizeof value), unimplementedEntry);
  // Behind the last step its last value stays.
  const std::pair<TimeValue, std::int16_t> times[] = {{150, 50},   {300, 100},  {375, 1500},
                                                      {450, 2000}, {600, 2000}, {150, 50}};
  for (const auto& [time, expected] : times) EXPECT_EQ(at<std::int16_t>(time), std::vector{expected}) << time;
  // Whoever makes it may say how long all of it takes.
  KMDisposeTween(tween);
  // The duration passed here replaces the 600 of the description, so each value comes at twice the
  // time.
  ASSERT_EQ(KMNewTween(&tween, container, sequence(), 1200), noErr);
  for (const auto& [time, expected] : times) {
    EXPECT_EQ(at<std::int16_t>(2 * time), std::vector{expected}) << time;
  }
}

// The time that the first step or else the sequence has is that of all, also backwards and after jumps.
TEST_F(Tweens, OfASequenceHaveOneTime) {
  struct Case {
    std::int32_t all, first, second;  // durations, 0 when they are missing
  };
  // In each case the total must be 600, whether the sequence or its first step says so. The second
  // step's 300 is ignored, and the last case shows that the first step's 600 outweighs the
  // sequence's 90.
  for (const auto& [all, first, second] :
       {Case{600, 0, 0}, Case{0, 600, 600}, Case{0, 600, 300}, Case{90, 600, 0}}) {
    SCOPED_TRACE(std::to_string(all) + " " + std::to_string(first) + " " + std::to_string(second));
    const KMAtomID id = ++lastID;
    add(rootAtom, 'seqn', id);
    const auto sequence = [&] { return KMFindChildByID(container, rootAtom, 'seqn', id, nullptr); };
    // Writes one step and its entry. Steps end at step * 0x8000, so the first takes the first half
    // and the second the rest. A duration of 0 leaves the atom out.
    const auto addStep = [&](KMAtomID step, std::int32_t duration, std::int16_t from, std::int16_t to) {
      const auto here = [&] { return KMFindChildByID(container, sequence(), 'twen', step, nullptr); };
      add(sequence(), 'twen', step);
      add(here(), 'twnt', 1, bigEndian<std::uint32_t>({tweenShort}));
      add(here(), 'data', 1, bigEndian<std::int16_t>({from, to}));
      if (duration) add(here(), 'twdu', 1, bigEndian<std::int32_t>({duration}));
      add(sequence(), 'seqe', step, bigEndian<std::int32_t>({step * 0x8000, step, 1}));
    };
    if (all) add(sequence(), 'twdu', 1, bigEndian<std::int32_t>({all}));
    addStep(1, first, 0, 100);
    addStep(2, second, 200, 300);
    ASSERT_EQ(make(sequence()), noErr);
    // Asks for the same time twice, then goes back and jumps to both ends, so the value may depend
    // only on the time and not on the step visited before.
    for (const auto& [time, value] :
         {std::pair{150, 50}, {450, 250}, {450, 250}, {150, 50}, {600, 300}, {0, 0}})
      EXPECT_EQ(at<std::int16_t>(time), std::vector{static_cast<std::int16_t>(value)}) << time;
    KMDisposeTween(std::exchange(tween, nullptr));
  }
}

TEST_F(Tweens, MayFollowTheTimingOfAnother) {
  // Its values, as large as they are, stand for all of the duration.
  for (const auto& [start, most] : {std::pair{0, 1000}, {300, 1000}, {600, 7'000'000}}) {
    SCOPED_TRACE(start);
    const KMAtomID id = start + 1;
    addTween(rootAtom, id, tweenShort, bigEndian<std::int16_t>({0, 100}));
    const auto outer = [&] { return KMFindChildByID(container, rootAtom, 'twen', id, nullptr); };
    add(outer(), 'twst', 1, bigEndian<std::int32_t>({start}));
    addTween(outer(), 7, tweenLong, bigEndian<std::int32_t>({most, 0}));  // backward
    const auto timing = [&] { return KMFindChildByID(container, outer(), 'twen', 7, nullptr); };
    add(timing(), 'twst', 1, bigEndian<std::int32_t>({start}));
    // The range from 'omin' to 'omax' turns the inner value into a part of the whole. The inner
    // tween falls from the maximum to 0, so after 150 it stands at three quarters and the outer
    // value is 75.
    add(timing(), 'omax', 1, bigEndian<std::int32_t>({most}));
    add(timing(), 'omin', 1, bigEndian<std::int32_t>({0}));
    // Names the inner tween by its ID, 7. Both tweens have the same start, so their times run
    // together.
    add(outer(), 'intr', 1, bigEndian<std::int32_t>({7}));
    ASSERT_EQ(make(outer()), noErr);
    EXPECT_EQ(at<std::int16_t>(start), std::vector<std::int16_t>{100});
    EXPECT_EQ(at<std::int16_t>(start + 150), std::vector<std::int16_t>{75});
    EXPECT_EQ(at<std::int16_t>(start + 600), std::vector<std::int16_t>{0});
    KMDisposeTween(std::exchange(tween, nullptr));
  }
}

TEST_F(Tweens, MoveRegionsAndPictures) {
  const Rect start{0, 0, 10, 10};
  // PaintRect is recorded between OpenPicture and ClosePicture. The picture's frame is 10 wide but
  // only its left half is painted, and that painted part is the shape expected to move.
  PicHandle picture = OpenPicture(&start);
  const Rect half{0, 0, 10, 5};
  PaintRect(&half);
  ClosePicture();
  const RgnHandle region = NewRgn();
  RectRgn(region, &half);
  const Handle storage = KMNewRegionForStorage(region);
  DisposeRgn(region);
  const std::pair<KMAtomType, Handle> shapes[] = {{'gvrg', storage},
                                                  {'PICT', reinterpret_cast<Handle>(picture)}};
  KMAtomID id = 1;
  for (const auto& [type, shape] : shapes) {
    const KMAtom atom =
        addTween(rootAtom, id, tweenRegion, bigEndian<std::int16_t>({0, 0, 10, 10, 20, 20, 50, 50}));
    add(atom, type, 1, std::string(*shape, static_cast<std::size_t>(GetHandleSize(shape))));
    ASSERT_EQ(make(KMFindChildByID(container, rootAtom, 'twen', id++, nullptr)), noErr);
    const OwnedHandle result(NewHandle(0));
    ASSERT_EQ(KMDoTween(tween, 300, result, nullptr, nullptr, nullptr), noErr);
    const Rect bounds = (*reinterpret_cast<RgnHandle>(Handle{result}))->bounds;
    // Halfway, the rectangle is 10, 10, 30, 30, twice as large as at the start. The shape fills
    // its left half, so its right edge lies at 10 + 2 * 5 = 20.
    EXPECT_EQ(bounds, (Rect{10, 10, 30, 20}));
    char room[100];
    // A region comes as a handle, so the pointer call is refused however much room there is.
    EXPECT_EQ(KMDoTweenPtr(tween, 300, room, sizeof room), unimplementedEntry);
    KMDisposeTween(tween);
    tween = nullptr;
    DisposeHandle(shape);
  }
}

TEST_F(Tweens, OfOtherKindsAreWorkedOutByPlugIns) {
  const KMAtom atom = addTween(rootAtom, 1, 'mine', "");
  // Without a plug-in for the kind, making the tween fails and leaves the pointer null. The same
  // atom works once the component is registered.
  EXPECT_EQ(make(atom), handlerNotOpened);
  EXPECT_EQ(tween, nullptr);
  constexpr ComponentOperation operations[] = {
      {TweenerInitializeSelector, receiveCall<[](Word, Word, Word, Word) { return noErr; }>},
      {TweenerDoTweenSelector, receiveCall<twicePercent>},
      {TweenerResetSelector, receiveCall<[](Word) { return noErr; }>}};
  const Component tweener =
      RegisterComponent({{'twen', 'mine', 'test', componentIsThreadSafe, 0}, 1, "Tween", operations, {}});
  ASSERT_EQ(make(atom), noErr);
  // At 300 of 600 the part done is 0x8000, and the plug-in doubles it to 0x10000.
  EXPECT_EQ(at<std::int32_t>(300), std::vector<std::int32_t>{0x10000});
  KMDisposeTween(tween);
  tween = nullptr;
  // Comes after the tween is disposed of, since the tween uses the component, and keeps this kind
  // from being known to other tests.
  UnregisterComponent(tweener);
}

TEST_F(Tweens, RefuseDescriptionsThatLackSomething) {
  EXPECT_EQ(KMNewTween(nullptr, container, 0, 0), paramErr);
  EXPECT_EQ(KMDisposeTween(nullptr), paramErr);
  ASSERT_EQ(make(addTween(rootAtom, ++lastID, tweenShort, bigEndian<std::int16_t>({0, 1}))), noErr);
  // Keeps the old value while the fixture's pointer becomes null. Tweens that are gone must be
  // recognised, not followed.
  KMTween const gone = std::exchange(tween, nullptr);
  EXPECT_EQ(KMDisposeTween(gone), noErr);
  EXPECT_EQ(KMDisposeTween(gone), paramErr);
  EXPECT_EQ(KMDoTween(gone, 0, nullptr, nullptr, nullptr, nullptr), paramErr);
  add(rootAtom, 'twen', 1);
  EXPECT_EQ(make(KMFindChildByID(container, rootAtom, 'twen', 1, nullptr)), paramErr);  // no kind
  std::int16_t value = 0;
  for (const OSType kind : {OSType{tweenShort}, OSType{tweenTrackSlice}}) {  // too little data; no value
    // Making succeeds although the data is unusable: a short tween needs 4 bytes and gets 3. The
    // error comes only when a value is asked for.
    ASSERT_EQ(make(addTween(rootAtom, ++lastID, kind, "abc")), noErr);
    EXPECT_EQ(KMDoTweenPtr(tween, 0, &value, sizeof value), paramErr);
    EXPECT_EQ(KMDoTween(tween, 0, nullptr, nullptr, nullptr, nullptr), paramErr);
    KMDisposeTween(tween);
    tween = nullptr;
  }
}

// Containers come from files: whatever a tween is told, it reads nothing beside its atoms and comes to an
// end.
TEST_F(Tweens, DamagedDescriptionsDoNoHarm) {
  const auto outer = [&] { return KMFindChildByID(container, rootAtom, 'twen', 1, nullptr); };
  // The description combines a sequence, a region and a timing tween, so that damage can strike
  // sizes, IDs, references and shapes alike.
  add(rootAtom, 'twen', 1);
  addTween(outer(), 1, tweenShort, bigEndian<std::int16_t>({0, 100}));
  addTween(outer(), 2, tweenRegion, bigEndian<std::int16_t>({0, 0, 10, 10, 20, 20, 50, 50}));
  const RgnHandle region = NewRgn();
  SetRectRgn(region, 0, 0, 5, 10);
  const OwnedHandle storage(KMNewRegionForStorage(region));
  DisposeRgn(region);
  add(KMFindChildByID(container, outer(), 'twen', 2, nullptr), 'gvrg', 1,
      std::string(*Handle{storage}, static_cast<std::size_t>(GetHandleSize(storage))));
  add(outer(), 'seqe', 1, bigEndian<std::int32_t>({0x8000, 1, 1}));
  add(outer(), 'seqe', 2, bigEndian<std::int32_t>({0x10000, 2, 1}));
  addTween(outer(), 7, tweenLong, bigEndian<std::int32_t>({0, 600}));
  add(KMFindChildByID(container, outer(), 'twen', 1, nullptr), 'intr', 1, bigEndian<std::int32_t>({7}));

  const std::string whole(*container, static_cast<std::size_t>(GetHandleSize(container)));
  const OwnedHandle result(NewHandle(0));
  std::mt19937 random(1);
  for (int i = 0; i < 500; ++i) {
    // Starts each round from the intact bytes. Nothing inserts atoms after the copy was taken, so
    // the container still has the same size.
    std::memcpy(*container, whole.data(), whole.size());
    // Changes up to three bytes. Besides random values 0x7F is frequent, because as the high byte
    // of a size or count it makes a huge positive number.
    for (auto changes = random() % 4; changes > 0; --changes) {
      (*container)[random() % whole.size()] = static_cast<char>(random() % 2 ? random() : 0x7F);
    }
    KMTween damaged = nullptr;
    if (KMNewTween(&damaged, container, outer(), 0) != noErr) {
      // A failed call must leave no half-made tween behind, since nobody would dispose of it.
      EXPECT_EQ(damaged, nullptr);
      continue;
    }
    // The steps of the intact description end at 300 and 600, so these times visit both. Errors
    // and values are ignored, as damage may change either; what counts is that the calls return.
    for (const TimeValue time : {0, 200, 400, 600}) {
      KMDoTween(damaged, time, result, nullptr, nullptr, nullptr);
    }
    KMDisposeTween(damaged);
  }
}

}  // namespace
