// Every call of the library, of the host and to the delivered plug-ins, with references and addresses that
// are missing, gone or of another kind, and with each request for memory refused once.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "component_calls.h"
#include "host/clock.h"
#include "host/memory.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"
#include "references.h"
#include "tests/support/slowness.h"

namespace {

enum Wrong {
  nothingIsWrong,
  memoryIsShort,
  memoryIsShortForProperty,
  endsMeanwhile,
  isEmptiedMeanwhile,
  growsMeanwhile,
  allIsMissing,
  isMissing,
  isGone,
  isOfAnotherKind,
  hasNoPort
};
constexpr std::string_view names[] = {"all right",       "short memory",      "short memory for a property",
                                      "ends meanwhile",  "emptied meanwhile", "grown meanwhile",
                                      "all missing",     "missing",           "disposed",
                                      "of another kind", "without its world"};

// One way to make a call.
struct Attempt {
  Wrong wrong;
  std::size_t parameter;
};

std::span<const ReferenceKind> firstKinds;  // before the usual ones

const ReferenceKind* kindOf(const Parameter& parameter) {
  std::string_view type = parameter.type;
  if (type.starts_with("const ")) type.remove_prefix(6);
  for (const std::span<const ReferenceKind> kinds : {firstKinds, referenceKinds()}) {
    for (const ReferenceKind& kind : kinds) {
      if (type == kind.type) return &kind;
    }
  }
  return nullptr;
}

bool mayBeMissing(const Call& call, const Parameter& parameter) {
  const ReferenceKind* const kind = kindOf(parameter);
  if (call.isTrusting) return kind && kind->dispose && !kind->isRecord;
  return kind || parameter.form == Parameter::place || parameter.form == Parameter::procedure;
}

// Calls that cannot be tried.
const std::set<std::string_view> leftOut = {
    // They end the program.
    "DbgAssert", "DbgBreakPoint",
    // It takes from a plug-in what that keeps there.
    "SetComponentRefcon",
    // What it is given stands around all calls of components from then on.
    "SetComponentCallFrame",
    // They run until the program or the user ends them.
    "MRRunLoopRun", "RunApplicationEventLoop", "RunAppModalLoopForWindow", "WaitOnWord",
    // They take only what the memory manager, or the list, has made, and mostly free it.
    "QRMemRecoverHandle", "KMRecoverHandle", "QRMemSetPtrSize", "KMSetPtrSize", "SimpleListAppendNode",
    "SimpleListEnqueueNode", "DisposePtr", "KMDisposePtr", "QRMemDisposePtr", "QRMemRetirePtr",
    "MRAllocatorDeallocate", "DisposeCodecNameList", "KMWorkContextReleaseProcForHandle",
    "KMWorkContextReleaseProcForKMCalloc", "KMWorkContextReleaseProcForMRType"};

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

// Some calls look before the data of a block.
std::uintptr_t roomForAnything() {
  constexpr std::size_t before = 64;
  static std::array<std::array<char, 1 << 16>, 24> rooms;
  static std::size_t next = 0;
  auto& room = rooms[next++ % rooms.size()];
  room.fill(0);
  return reinterpret_cast<std::uintptr_t>(room.data() + before);
}

std::uintptr_t goodArgument(const Call& call, std::size_t index) {
  const Parameter& parameter = call.parameters[index];
  // The size of a layout comes behind it.
  if (index > 0 && call.parameters[index - 1].type == std::string_view("const AudioChannelLayout*") &&
      parameter.form == Parameter::number)
    return sizeof(AudioChannelLayout);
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
  if (wrong == hasNoPort) {
    return parameter.type == std::string_view("Movie") ? makeMovieOfClosedWorld()
                                                       : makeSequenceOfClosedWorld();
  }
  const ReferenceKind& kind = *kindOf(parameter);
  const std::uintptr_t reference = kind.make();
  kind.dispose(reference);
  return reference;
}

// The movie that a reference belongs to; NULL for other kinds.
Movie movieOf(std::string_view type, std::uintptr_t reference) {
  if (type == "Movie") return reinterpret_cast<Movie>(reference);
  if (type == "Track") return GetTrackMovie(reinterpret_cast<Track>(reference));
  if (type == "Media") return GetTrackMovie(GetMediaTrack(reinterpret_cast<Media>(reference)));
  return nullptr;
}

// Most calls that change a movie tell clients that it wants a turn, and may end it, or all that it has, there.
Movie lateMovie = nullptr;
void endLateMovie(TimeValue, std::uint32_t, Word) { DisposeMovie(std::exchange(lateMovie, nullptr)); }
void emptyLateMovie(TimeValue, std::uint32_t, Word) {
  const Movie movie = std::exchange(lateMovie, nullptr);
  while (const Track track = movie ? GetMovieIndTrack(movie, 1) : nullptr) {
    DisposeTrackMedia(GetTrackMedia(track));
    DisposeMovieTrack(track);
  }
}

// The record of the movie moves.
void enlargeLateMovie(TimeValue, std::uint32_t, Word) {
  const Movie movie = std::exchange(lateMovie, nullptr);
  for (int i = 0; movie && i < 50; ++i) NewMovieTrack(movie, 0, 0, 0);
}
KMNextTaskNeededSoonerProc doingMeanwhile(Wrong wrong) {
  return wrong == endsMeanwhile        ? endLateMovie
         : wrong == isEmptiedMeanwhile ? emptyLateMovie
         : wrong == growsMeanwhile     ? enlargeLateMovie
                                       : nullptr;
}

// What a process that makes calls has come to, also when it ends in one of them.
struct Progress {
  volatile std::size_t done;
  volatile OSType property[2];
};
Progress& progress() {
  static auto* const shared = static_cast<Progress*>(
      mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  return *shared;
}

// A property that can be read or set, with a size that its value may have.
constexpr std::uint32_t layoutSize = sizeof(AudioChannelLayout);
struct Property {
  OSType kind, identifier;
  std::uint32_t size;

  void putInto(const Call& call, std::uintptr_t* arguments) const {
    std::size_t next = 0;
    while (call.parameters[next].type != std::string_view("OSType")) ++next;
    arguments[next++] = kind;
    arguments[next++] = identifier;
    for (; next < call.parameters.size(); ++next) {
      const Parameter& parameter = call.parameters[next];
      if (parameter.type == std::string_view("std::uint32_t")) arguments[next] = size;
      if (parameter.type == std::string_view("const void*")) {
        const std::uint32_t value = identifier == 'clay' ? std::uint32_t{audioLayoutStereo} : 0;
        std::memcpy(reinterpret_cast<void*>(arguments[next]), &value, sizeof value);
      }
    }
  }
};

std::array<std::uintptr_t, 24> goodArguments(const Call& call) {
  std::array<std::uintptr_t, 24> arguments{};
  for (std::size_t i = 0; i < call.parameters.size(); ++i) arguments[i] = goodArgument(call, i);
  return arguments;
}

// Each of those that the header of the call names, when it does anything.
void makeWithProperties(const Call& call) {
  const auto makeWith = [&](const Property& property, auto arguments) {
    property.putInto(call, arguments.data());
    return call.make(call.function, arguments.data());
  };
  const auto arguments = goodArguments(call);
  for (const OSType kind : call.codes) {
    for (const OSType identifier : call.codes) {
      progress().property[0] = kind;
      progress().property[1] = identifier;
      for (const std::uint32_t size : {1u, 4u, 8u, layoutSize, 16u, 32u, 40u, 4096u}) {
        const Property property{kind, identifier, size};
        if (makeWith(property, arguments) != noErr) continue;
        bool happened = true;
        for (int request = 1; happened && request < 100; ++request) {
          const auto fresh = goodArguments(call);
          const MemoryFailure failure(request);
          makeWith(property, fresh);
          happened = failure.happened();
        }
        break;
      }
    }
  }
}

bool makeOnce(const Call& call, const Attempt& attempt, int requestToFail) {
  std::array<std::uintptr_t, 24> arguments{};
  for (std::size_t i = 0; i < call.parameters.size(); ++i) {
    const Parameter& parameter = call.parameters[i];
    if (attempt.wrong == allIsMissing) {
      const bool mustBeThere =
          call.isTrusting && parameter.form != Parameter::number && !mayBeMissing(call, parameter);
      arguments[i] = mustBeThere ? goodArgument(call, i) : 0;
    } else if (attempt.wrong > allIsMissing && i == attempt.parameter) {
      arguments[i] = wrongArgument(parameter, attempt.wrong);
    } else {
      arguments[i] = goodArgument(call, i);
    }
  }
  if (call.component) arguments[0] = reinterpret_cast<std::uintptr_t>(call.open(call.component));
  Movie ended = nullptr;
  if (const KMNextTaskNeededSoonerProc meanwhile = doingMeanwhile(attempt.wrong)) {
    for (int i = 0; i < 3; ++i) MoviesTask(nullptr, 0);  // nobody wants a turn then
    ended = lateMovie = movieOf(call.parameters[attempt.parameter].type, arguments[attempt.parameter]);
    KMInstallNextTaskNeededSoonerCallback(meanwhile, 600, 0, 0);
  }
  const MemoryFailure failure(requestToFail);
  call.make(call.function, arguments.data());
  if (ended) DisposeMovie(ended);
  return failure.happened();
}

void make(const Call& call, const Attempt& attempt) noexcept {
  if (attempt.wrong == memoryIsShortForProperty) return makeWithProperties(call);
  constexpr int mostRequests = 300;
  int request = attempt.wrong == memoryIsShort ? 1 : 0;
  while (makeOnce(call, attempt, request) && request > 0 && request < mostRequests) ++request;
}

struct Step {
  const Call* call;
  Attempt attempt;
};

std::string describe(const Step& step) {
  std::string text = step.call->name;
  if (step.call->component) {
    ComponentDescription component{};
    GetComponentInfo(step.call->component, &component, nullptr);
    const Big<OSType> codes[] = {component.type, component.subtype};
    text += " of " + std::string(reinterpret_cast<const char*>(codes), sizeof codes);
  }
  text += ": ";
  if (step.attempt.wrong == memoryIsShortForProperty) {
    const Big<OSType> codes[] = {progress().property[0], progress().property[1]};
    text += std::string(reinterpret_cast<const char*>(codes), sizeof codes) + " ";
  }
  if (step.attempt.wrong > allIsMissing || doingMeanwhile(step.attempt.wrong)) {
    text += step.call->parameters[step.attempt.parameter].type;
    text += " " + std::to_string(step.attempt.parameter + 1) + " ";
  }
  return text.append(names[step.attempt.wrong]);
}

// Makes calls in a process of their own, and answers the number of those that came back.
std::size_t makeInChild(std::span<const Step> steps, int* status) {
  progress().done = 0;
  const pid_t child = fork();
  if (child == 0) {
    const rlimit none{};
    setrlimit(RLIMIT_CORE, &none);
    constexpr unsigned patience = 120;  // in seconds, on a busy machine
    for (const Step& step : steps) {
      alarm(patience);
      make(*step.call, step.attempt);
      progress().done = progress().done + 1;
    }
    _exit(0);
  }
  waitpid(child, status, 0);
  return progress().done;
}

void tryAll(std::span<const Call> calls, std::vector<Attempt> (*attempts)(const Call& call)) {
  const StoppedClock clock;
  std::vector<Step> steps;
  for (const Call& call : calls) {
    for (const Attempt& attempt : attempts(call)) steps.push_back({&call, attempt});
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

}  // namespace

// In a process of its own, since nobody disposes of them.
TEST(Borders, ReferencesOfEveryKindAreTried) {
  ASSERT_EQ(EnterMovies(), noErr);
  const auto makeAll = [] {
    for (const ReferenceKind& kind : referenceKinds()) {
      if (kind.make() == 0) std::fprintf(stderr, "%s ", kind.type), _exit(1);
    }
    _exit(0);
  };
  EXPECT_EXIT(makeAll(), testing::ExitedWithCode(0), "");
}

TEST(Borders, NoWrongReferenceEndsAProgram) {
  ASSERT_EQ(EnterMovies(), noErr);
  ASSERT_GT(allCalls().size(), 3000u);
  tryAll(allCalls(), attemptsOf);
}

TEST(Borders, NoWrongReferenceEndsAPlugIn) {
  ASSERT_EQ(EnterMovies(), noErr);
  const std::vector<Call> calls = callsOfPlugIns();
  ASSERT_GT(calls.size(), 1000u);
  tryAll(calls, attemptsOf);
}

// Other calls end before they come to the pixels, since there is no codec of the type.
TEST(Borders, NoWrongReferenceEndsACodec) {
  ASSERT_EQ(EnterMovies(), noErr);
  firstKinds = imageKinds();
  std::vector<Call> calls;
  std::ranges::copy_if(allCalls(), std::back_inserter(calls), [&](const Call& call) {
    const auto takes = [&](std::initializer_list<std::string_view> types) {
      return std::ranges::any_of(call.parameters, [&](const Parameter& parameter) {
        return std::ranges::find(types, parameter.type) != types.end();
      });
    };
    return takes({"OSType", "Component"}) && takes({"PixMapHandle", "ImageDescriptionHandle", "PicHandle"});
  });
  ASSERT_GT(calls.size(), 20u);
  tryAll(calls, attemptsOf);
}

TEST(Borders, NoShortMemoryEndsAProgram) {
  ASSERT_EQ(EnterMovies(), noErr);
  tryAll(allCalls(), [](const Call& call) {
    return canBeMade(call) ? std::vector<Attempt>{{memoryIsShort, 0}} : std::vector<Attempt>{};
  });
}

// With a wrong property, as all others get, such calls end before they need any.
TEST(Borders, NoShortMemoryForAPropertyEndsAProgram) {
  if (slownessOfTests > 1) GTEST_SKIP() << "half a minute of work elsewhere";
  ASSERT_EQ(EnterMovies(), noErr);
  tryAll(allCalls(), [](const Call& call) {
    return canBeMade(call) && !call.codes.empty() ? std::vector<Attempt>{{memoryIsShortForProperty, 0}}
                                                  : std::vector<Attempt>{};
  });
}

// Programs close the world that a movie or a sequence draws in, and go on to use it.
TEST(Borders, NoClosedWorldEndsAProgram) {
  ASSERT_EQ(EnterMovies(), noErr);
  tryAll(allCalls(), [](const Call& call) {
    std::vector<Attempt> attempts;
    for (std::size_t i = 0; canBeMade(call) && i < call.parameters.size(); ++i) {
      const std::string_view type = call.parameters[i].type;
      if (type == "Movie" || type == "ICMSequence") attempts.push_back({hasNoPort, i});
    }
    return attempts;
  });
  const std::vector<Call> calls = callsOfControllersWithoutPort();
  ASSERT_GT(calls.size(), 50u);
  tryAll(calls, [](const Call&) { return std::vector<Attempt>{{nothingIsWrong, 0}}; });
}

TEST(Borders, NoMovieThatChangesMeanwhileEndsAProgram) {
  ASSERT_EQ(EnterMovies(), noErr);
  firstKinds = filmKinds();
  mallopt(M_PERTURB, 0x5A);  // what is gone is not taken for what was there
  tryAll(allCalls(), [](const Call& call) {
    std::vector<Attempt> attempts;
    for (std::size_t i = 0; canBeMade(call) && i < call.parameters.size(); ++i) {
      const std::string_view type = call.parameters[i].type;
      if (type == "Movie" || type == "Track" || type == "Media") {
        attempts.push_back({endsMeanwhile, i});
        attempts.push_back({isEmptiedMeanwhile, i});
        attempts.push_back({growsMeanwhile, i});
      }
    }
    return attempts;
  });
}

// Clients keep references for too long, and use them when others of the kind are there.
TEST(Borders, NothingThatIsGoneIsTakenForALaterOne) {
  ASSERT_EQ(EnterMovies(), noErr);
  for (const ReferenceKind& kind : referenceKinds()) {
    if (!kind.dispose || kind.isRecord) continue;
    std::set<std::uintptr_t> gone;
    for (int i = 0; i < 50; ++i) gone.insert(kind.make());
    gone.erase(0);  // some are there once only
    for (const std::uintptr_t reference : gone) kind.dispose(reference);
    int taken = 0;
    std::set<std::uintptr_t> later;
    for (int i = 0; i < 50; ++i) {
      const std::uintptr_t reference = kind.make();
      taken += gone.contains(reference);
      if (reference) later.insert(reference);
    }
    EXPECT_EQ(taken, 0) << kind.type;
    for (const std::uintptr_t reference : later) kind.dispose(reference);
  }
}

// What was begun to go is not there half.
TEST(Borders, DisposingNeedsNoMemory) {
  ASSERT_EQ(EnterMovies(), noErr);
  for (const ReferenceKind& kind : referenceKinds()) {
    if (!kind.dispose) continue;
    SCOPED_TRACE(kind.type);
    bool happened = true;
    const auto leftOver = [&](int requestToFail) {
      const std::ptrdiff_t before = HandlesInUse();
      const std::uintptr_t reference = kind.make();
      const MemoryFailure failure(requestToFail);
      kind.dispose(reference);
      happened = failure.happened();
      return HandlesInUse() - before;
    };
    leftOver(0);
    const std::ptrdiff_t usual = leftOver(0);
    for (int i = 1; happened && i < 300; ++i) EXPECT_LE(leftOver(i), usual) << "request " << i;
  }
}
