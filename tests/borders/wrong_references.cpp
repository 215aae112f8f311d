// Every call of the library and of the host, with references and addresses that are missing, gone or of
// another kind.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <set>
#include <string>
#include <string_view>

#include "call.h"
#include "host/clock.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "references.h"

namespace {

enum Wrong { nothingIsWrong, allIsMissing, isMissing, isGone, isOfAnotherKind };
constexpr std::string_view names[] = {"all right", "all missing", "missing", "disposed", "of another kind"};

// One way to make a call.
struct Attempt {
  Wrong wrong;
  std::size_t parameter;
};

const ReferenceKind* kindOf(const Parameter& parameter) {
  std::string_view type = parameter.type;
  if (type.starts_with("const ")) type.remove_prefix(6);
  for (const ReferenceKind& kind : referenceKinds()) {
    if (type == kind.type) return &kind;
  }
  return nullptr;
}

bool mayBeMissing(const Call& call, const Parameter& parameter) {
  const ReferenceKind* const kind = kindOf(parameter);
  if (call.isTrusting) return kind && kind->dispose;
  return kind || parameter.form == Parameter::place || parameter.form == Parameter::procedure;
}

// Calls that cannot be tried.
const std::set<std::string_view> leftOut = {
    // They end the program.
    "DbgAssert", "DbgBreakPoint",
    // They run until the program or the user ends them.
    "MRRunLoopRun", "RunApplicationEventLoop", "RunAppModalLoopForWindow", "WaitOnWord",
    // They take only what the memory manager, or the list, has made, and mostly free it.
    "QRMemRecoverHandle", "QRMemSetPtrSize", "SimpleListAppendNode", "SimpleListEnqueueNode", "DisposePtr",
    "KMDisposePtr", "QRMemDisposePtr", "MRAllocatorDeallocate", "DisposeCodecNameList",
    "KMWorkContextReleaseProcForHandle", "KMWorkContextReleaseProcForKMCalloc",
    "KMWorkContextReleaseProcForMRType"};

bool canBeMade(const Call& call) {
  return !leftOut.contains(call.name) &&
         std::ranges::none_of(call.parameters, [&](const Parameter& parameter) {
           // The states of stored movies hold procedures of the caller's own.
           if (std::string_view(parameter.type).starts_with("PublicMovie")) return true;
           return call.isTrusting && parameter.form == Parameter::unknown && !kindOf(parameter);
         });
}

std::vector<Attempt> attemptsOf(const Call& call) {
  if (!canBeMade(call)) return {};
  std::vector<Attempt> attempts{{allIsMissing, 0}};
  for (std::size_t i = 0; i < call.parameters.size(); ++i) {
    const Parameter& parameter = call.parameters[i];
    const ReferenceKind* const kind = kindOf(parameter);
    if (kind && kind->dispose) {
      attempts.push_back({isGone, i});
      if (kind->isMarked) attempts.push_back({isOfAnotherKind, i});
    }
    if (mayBeMissing(call, parameter)) attempts.push_back({isMissing, i});
  }
  attempts.push_back({nothingIsWrong, 0});
  return attempts;
}

std::intptr_t doNothing() { return 0; }

std::uintptr_t roomForAnything() {
  static std::array<std::array<char, 1 << 16>, 24> rooms;
  static std::size_t next = 0;
  auto& room = rooms[next++ % rooms.size()];
  room.fill(0);
  return reinterpret_cast<std::uintptr_t>(room.data());
}

std::uintptr_t goodArgument(const Parameter& parameter) {
  if (const ReferenceKind* kind = kindOf(parameter)) return kind->make();
  switch (parameter.form) {
    case Parameter::number:
      return std::string_view(parameter.type) != "Word";  // which may be an address
    case Parameter::place:
      return roomForAnything();
    case Parameter::procedure:
      return reinterpret_cast<std::uintptr_t>(doNothing);
    default:
      return 0;
  }
}

std::uintptr_t wrongArgument(const Parameter& parameter, Wrong wrong) {
  if (wrong == isMissing) return 0;
  if (wrong == isOfAnotherKind) {
    const Handle other = NewHandle(4096);
    std::memset(*other, 'x', 4096);
    return reinterpret_cast<std::uintptr_t>(other);
  }
  const ReferenceKind& kind = *kindOf(parameter);
  const std::uintptr_t reference = kind.make();
  kind.dispose(reference);
  return reference;
}

void make(const Call& call, const Attempt& attempt) {
  std::array<std::uintptr_t, 24> arguments{};
  for (std::size_t i = 0; i < call.parameters.size(); ++i) {
    const Parameter& parameter = call.parameters[i];
    if (attempt.wrong == allIsMissing) {
      const bool mustBeThere =
          call.isTrusting && parameter.form != Parameter::number && !mayBeMissing(call, parameter);
      arguments[i] = mustBeThere ? goodArgument(parameter) : 0;
    } else if (attempt.wrong != nothingIsWrong && i == attempt.parameter) {
      arguments[i] = wrongArgument(parameter, attempt.wrong);
    } else {
      arguments[i] = goodArgument(parameter);
    }
  }
  call.make(call.function, arguments.data());
}

struct Step {
  const Call* call;
  Attempt attempt;
};

std::string describe(const Step& step) {
  std::string text = step.call->name;
  text += ": ";
  if (step.attempt.wrong > allIsMissing) {
    text += step.call->parameters[step.attempt.parameter].type;
    text += " " + std::to_string(step.attempt.parameter + 1) + " ";
  }
  return text.append(names[step.attempt.wrong]);
}

// Makes calls in a process of their own, and answers the number of those that came back.
std::size_t makeInChild(std::span<const Step> steps, int* status) {
  static auto* const done = static_cast<volatile std::size_t*>(
      mmap(nullptr, sizeof(std::size_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  *done = 0;
  const pid_t child = fork();
  if (child == 0) {
    const rlimit none{};
    setrlimit(RLIMIT_CORE, &none);
    constexpr unsigned patience = 20;
    for (const Step& step : steps) {
      alarm(patience);
      make(*step.call, step.attempt);
      *done = *done + 1;
    }
    _exit(0);
  }
  waitpid(child, status, 0);
  return *done;
}

}  // namespace

TEST(Borders, ReferencesOfEveryKindAreTried) {
  ASSERT_EQ(EnterMovies(), noErr);
  for (const ReferenceKind& kind : referenceKinds()) EXPECT_NE(kind.make(), 0u) << kind.type;
}

TEST(Borders, NoWrongReferenceEndsAProgram) {
  ASSERT_GT(allCalls().size(), 3000u);
  ASSERT_EQ(EnterMovies(), noErr);
  const StoppedClock clock;
  std::vector<Step> steps;
  for (const Call& call : allCalls()) {
    for (const Attempt& attempt : attemptsOf(call)) steps.push_back({&call, attempt});
  }
  constexpr std::size_t most = 400;
  for (std::size_t next = 0; next < steps.size();) {
    int status = 0;
    const std::span batch = std::span(steps).subspan(next, std::min(most, steps.size() - next));
    const std::size_t done = makeInChild(batch, &status);
    next += done;
    if (done == batch.size()) continue;
    int alone = 0;
    makeInChild(batch.subspan(done, 1), &alone);
    ADD_FAILURE() << describe(batch[done]) << "  " << status << (alone ? "" : " after others");
    ++next;
  }
}
