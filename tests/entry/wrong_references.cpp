// Every entry point that takes a movie, a track, a media or user data, called with references that lead to
// nothing or to something else.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <functional>
#include <string>

#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "kinemo/movie_parts.h"
#include "kinemo/own_plug_ins/files.h"
#include "kinemo/own_plug_ins/leaving.h"
#include "kinemo/own_plug_ins/shown_moments.h"

namespace {

enum Wrong { nothing, disposed, foreign };

template <typename T>
constexpr bool isReference = std::is_same_v<T, Movie> || std::is_same_v<T, Track> ||
                             std::is_same_v<T, Media> || std::is_same_v<T, UserData>;

// The arguments of one call. Where it wants a movie or the like it gets the wrong reference, and elsewhere,
// if it is the reference alone that is wrong, room for whatever it may answer.
struct Arguments {
  Wrong wrong;
  Handle reference;

  template <typename T>
  T make() const {
    static std::array<std::array<char, 1 << 16>, 24> rooms;
    static std::size_t next = 0;
    if constexpr (isReference<T>) {
      return reinterpret_cast<T>(reference);
    } else if constexpr (std::is_function_v<std::remove_pointer_t<T>> || std::is_same_v<T, Word>) {
      return {};
    } else if constexpr (std::is_pointer_v<T> && !std::is_pointer_v<std::remove_pointer_t<T>>) {
      return wrong == nothing ? nullptr : reinterpret_cast<T>(rooms[next++ % rooms.size()].data());
    } else {
      return T{};
    }
  }
};

struct EntryPoint {
  const char* name;
  bool takesReferences;
  std::function<void(const Arguments&)> call;
};

template <typename Result, typename... Parameters>
EntryPoint entryPoint(const char* name, Result (*function)(Parameters...)) {
  return {name, (false || ... || isReference<std::remove_cvref_t<Parameters>>),
          [function](const Arguments& arguments) {
            function(arguments.make<std::remove_cvref_t<Parameters>>()...);
          }};
}

// Some take further parameters of any kind.
template <typename Result, typename... Parameters>
EntryPoint entryPoint(const char* name, Result (*function)(Parameters..., ...)) {
  return {name, (false || ... || isReference<std::remove_cvref_t<Parameters>>),
          [function](const Arguments& arguments) {
            function(arguments.make<std::remove_cvref_t<Parameters>>()...);
          }};
}

const EntryPoint entryPoints[] = {
#define CALL(name) entryPoint(#name, name),
#include "entry_points.inc"
#undef CALL
};

// Each call gets a process of its own, which is a copy of this one.
std::string failuresWith(const Arguments& arguments) {
  std::string failures;
  for (const EntryPoint& entry : entryPoints) {
    if (!entry.takesReferences) continue;
    const pid_t child = fork();
    if (child == 0) {
      constexpr unsigned patience = 20;
      alarm(patience);
      entry.call(arguments);
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (status != 0) failures += std::string(entry.name) + "  " + std::to_string(status) + "\n";
  }
  return failures;
}

}  // namespace

TEST(EntryPoints, TakeWrongReferences) {
  ASSERT_EQ(EnterMovies(), noErr);
  const Handle gone = NewHandleClear(4096), other = NewHandleClear(4096);
  DisposeHandle(gone);
  std::memset(*other, 'x', 4096);
  EXPECT_EQ(failuresWith({nothing, nullptr}), "");
  EXPECT_EQ(failuresWith({disposed, gone}), "");
  EXPECT_EQ(failuresWith({foreign, other}), "");
}
