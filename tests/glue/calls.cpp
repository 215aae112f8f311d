// Sends every operation to one plug-in that records what arrives.
#include <gtest/gtest.h>

#include <bit>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/components.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// ---- What is sent: the n-th parameter, counted from 1

template <typename T>
T argument(int n) {
  // The values show mistakes in order, width and sign. The first Word is 0x233445566778899A, where
  // every byte differs, and the first 16-bit value is 0x8978, which is negative. Single bytes are
  // just 1 and 0 in turn, so that they also fit a Boolean.
  if constexpr (std::is_same_v<T, Word>) {
    return static_cast<std::intptr_t>(0x0101010101010101 * n + 0x2233445566778899);
  } else if constexpr (std::is_same_v<T, Point>) {
    return Point{static_cast<std::int16_t>(-n), static_cast<std::int16_t>(0x1234)};
  } else if constexpr (std::is_same_v<T, float>) {
    return static_cast<float>(n) + 0.5f;
  } else if constexpr (sizeof(T) == 1) {
    return n % 2;
  } else {
    return static_cast<T>(0x8877 + 0x0101 * n);
  }
}

// Operations of all types fit into one map because the function is stored without its type, and
// send knows the parameters to give it back.
struct Call {
  using Function = void (*)();
  Function function;
  ComponentResult (*send)(Function function, ComponentInstance instance);
  bool hidden;
};

std::map<std::string, Call>& calls() {
  static std::map<std::string, Call> all;
  return all;
}

template <typename... Parameters, std::size_t... n>
ComponentResult sendNumbered(Call::Function function, ComponentInstance instance, std::index_sequence<n...>) {
  // The cast must restore exactly the type that add took away, as a call through another type is
  // undefined.
  const auto typed = reinterpret_cast<ComponentResult (*)(ComponentInstance, Parameters...)>(function);
  return typed(instance, argument<Parameters>(n + 1)...);
}

template <typename... Parameters>
ComponentResult send(Call::Function function, ComponentInstance instance) {
  return sendNumbered<Parameters...>(function, instance, std::index_sequence_for<Parameters...>());
}

// The parameters are deduced from the declared operation, so the table needs no second list of
// them. The result only serves to initialize a static constant, which makes the call happen before
// main.
template <typename... Parameters>
bool add(const char* name, ComponentResult (*function)(ComponentInstance, Parameters...), bool hidden) {
  const auto untyped = reinterpret_cast<Call::Function>(function);
  return calls().emplace(name, Call{untyped, send<Parameters...>, hidden}).second;
}

}  // namespace

// Each row gives a constant for the selector, the declaration of the operation, and its entry in
// the map.
#define TABLE_ROW(number, operation, hidden, ...)                                              \
  inline constexpr std::int16_t operation##Selector = number;                                  \
  extern "C" ComponentResult operation(ComponentInstance instance __VA_OPT__(, ) __VA_ARGS__); \
  static const bool operation##Added = add(#operation, operation, hidden);
#define KINEMO_CALL(number, operation, ...) TABLE_ROW(number, operation, false __VA_OPT__(, ) __VA_ARGS__)
#include "kinemo/calls.h"
#undef KINEMO_CALL
// The same macro name is used for the second table, so the first definition has to be removed
// before. Its operations are marked as hidden.
#define KINEMO_CALL(number, operation, ...) TABLE_ROW(number, operation, true __VA_OPT__(, ) __VA_ARGS__)
#include "glue/internal_calls.h"

namespace {

// ---- What must arrive

constexpr bool hidden = true;
// The widths have one letter for each parameter, in the order of the declaration. A row that does
// not say otherwise is not hidden.
struct Expected {
  const char* operation;
  std::int16_t selector;
  const char* widths;
  bool isHidden = false;
};
const Expected expectations[] = {
#include "tests/glue/wire_format.inc"
};

template <typename T>
void append(Bytes& bytes, T value) {
  // Copies the bytes as they lie in memory, so the expected blocks follow the byte order and
  // pointer size of the machine.
  const auto* first = reinterpret_cast<const std::uint8_t*>(&value);
  bytes.insert(bytes.end(), first, first + sizeof value);
}

// Builds the block by hand: a zero byte, the number of parameter bytes, the selector, the
// parameters and the instance.
Bytes expectedBlock(const Expected& expected, ComponentInstance instance) {
  Bytes slots;
  // The last parameter comes first. For the widths "42" the block has the two bytes of the second
  // parameter and then the Word of the first.
  for (int n = static_cast<int>(std::string_view(expected.widths).size()); n > 0; --n) {
    switch (expected.widths[n - 1]) {
      case '4':
        append(slots, argument<Word>(n));
        break;
      case 'p':
        append(slots, Word(argument<Point>(n)));
        break;
      case 'f':
        append(slots, argument<float>(n));
        break;
      case '2':
        append(slots, argument<std::int16_t>(n));
        break;
      // A single byte takes a slot of two, with the value in the first and zero in the second.
      default:
        append(slots, argument<std::uint8_t>(n)), append(slots, std::uint8_t{0});
    }
  }
  Bytes block{0, static_cast<std::uint8_t>(slots.size())};
  append(block, expected.selector);
  block.insert(block.end(), slots.begin(), slots.end());
  // The instance is behind the parameters and is not part of the byte count above.
  append(block, instance);
  return block;
}

// ---- The plug-in

std::vector<Bytes> recorded;
// A selector without an entry is answered with 0, which is noErr. The answers are not cleared
// between tests, so a test that depends on one sets it itself.
std::map<std::int16_t, ComponentResult> answers;

ComponentResult record(ComponentCallBlock* block, Word) {
  const auto* first = reinterpret_cast<const std::uint8_t*>(block);
  // The block states only its parameter bytes, so its head and the instance at the end are added
  // to get the whole length.
  recorded.emplace_back(first, first + sizeof *block + block->parameterBytes + sizeof(ComponentInstance));
  return answers[block->selector];
}

class Calls : public testing::Test {
 protected:
  void SetUp() override {
    // Operations may share a selector, and the set registers each one once.
    std::set<std::int16_t> selectors;
    for (const Expected& expected : expectations) selectors.insert(expected.selector);
    std::vector<ComponentOperation> operations;
    for (std::int16_t selector : selectors) operations.push_back({selector, record});
    ComponentRegistration registration{};
    registration.description = {'test', 'rcrd', 'kmtt', 0, 0};
    registration.name = "Recorder";
    registration.operations = operations;
    ASSERT_EQ(OpenAComponent(RegisterComponent(registration), instance_.out()), noErr);
    // Drops whatever arrived while the plug-in was opened, so that the tests count only their own
    // calls.
    recorded.clear();
  }

  OwnedInstance instance_;
};

TEST_F(Calls, EveryOperationArrivesAsPlugInsExpectIt) {
  // With equal sizes and every expected name found below, no operation can be missing from either
  // table.
  EXPECT_EQ(calls().size(), std::size(expectations));
  for (const Expected& expected : expectations) {
    const auto call = calls().find(expected.operation);
    ASSERT_NE(call, calls().end()) << expected.operation;
    EXPECT_EQ(call->second.hidden, expected.isHidden) << expected.operation;
    recorded.clear();
    call->second.send(call->second.function, instance_);
    // Exactly one block must arrive: an operation that answers by itself or sends twice fails
    // here.
    ASSERT_EQ(recorded.size(), 1u) << expected.operation;
    EXPECT_EQ(recorded[0], expectedBlock(expected, instance_)) << expected.operation;
  }
}

TEST_F(Calls, ResultsComeBackUnchanged) {
  // An address fills the whole width of a result, so one that is cut to fewer bits on the way
  // would show.
  const ComponentResult reference = reinterpret_cast<ComponentResult>(&answers);
  for (ComponentResult result :
       {reference, badInstance, badSelector, ComponentResult{-50}, ComponentResult{-2147219000}}) {
    answers[MCGetIndMovieSelector] = result;
    EXPECT_EQ(MCGetIndMovie(instance_, 0), result);
  }
  // Without an instance there is no plug-in to ask, and the error comes from the call itself.
  EXPECT_EQ(MCGetIndMovie(nullptr, 0), badInstance);
}

TEST_F(Calls, BlocksOfTheBigEndianMachine) {
  // The bytes below are written out for big-endian machines with pointers of 4 bytes and hold
  // nowhere else.
  if (std::endian::native != std::endian::big || sizeof(void*) != 4) GTEST_SKIP();
  BlitterRenderFrame(instance_);
  ClosedCaptionPause(instance_, true);
  ClosedCaptionPrepare(instance_, true, false);
  MediaGetDataHandler(instance_, 3, 0x01020304);
  Media3DSetCameraAngleAspect(instance_, 1.0f, 0.5f);
  MCSetMovie(instance_, 1, 2, Point{5, -1});
  // These rows check expectedBlock's layout independently. In the fifth, 0.5 (0x3F000000) stands
  // before 1.0 (0x3F800000), since the last parameter comes first. The sixth has 12 bytes: the
  // point 5, -1, then 2, then 1.
  const Bytes expected[] = {
      {0, 0, 0, 3},
      {0, 2, 0, 3, 1, 0},
      {0, 4, 0, 4, 0, 0, 1, 0},
      {0, 6, 0, 40, 1, 2, 3, 4, 0, 3},
      {0, 8, 1, 9, 0x3F, 0, 0, 0, 0x3F, 0x80, 0, 0},
      {0, 12, 0, 2, 0, 5, 0xFF, 0xFF, 0, 0, 0, 2, 0, 0, 0, 1},
  };
  ASSERT_EQ(recorded.size(), std::size(expected));
  for (std::size_t i = 0; i < std::size(expected); ++i) {
    Bytes block = expected[i];
    // The instance is known only when the test runs, so it is added to each row here.
    append(block, static_cast<ComponentInstance>(instance_));
    EXPECT_EQ(recorded[i], block) << i;
  }
}

TEST_F(Calls, SettingAnEchoPortGoesOnAfterErrors) {
  // Each of the three steps fails with its own error, so the result shows which one was returned:
  // the last.
  answers = {{KMVideoOutputPreSetEchoPortSelector, -1}, {16, -2}, {KMVideoOutputPostSetEchoPortSelector, -3}};
  EXPECT_EQ(KMVideoOutputSetEchoPort(instance_, 77), -3);
  ASSERT_EQ(recorded.size(), 3u);
  Bytes last;
  // The last step is told the result of the middle one. It is that step's last parameter, so it
  // lies before the port in the block.
  append(last, Word(-2));
  append(last, Word(77));
  // Skips the 4 bytes of the head and leaves out the instance at the end.
  EXPECT_EQ(Bytes(recorded[2].begin() + 4, recorded[2].begin() + 4 + last.size()), last);
}

}  // namespace
