// Calls one procedure of every type through the three functions of the type.
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "host/component_call.h"
#include "kinemo/types.h"

namespace {

// The same n gives the same value when sending and when checking. Pointers are multiples of 16, so
// n = 3 becomes address 48. They are only compared, never followed.
template <typename T>
T value(int n) {
  if constexpr (std::is_pointer_v<T>) {
    return reinterpret_cast<T>(static_cast<std::intptr_t>(n * 16));
  } else {
    return static_cast<T>(n);
  }
}

// Written by the procedure that is called and compared in run.
std::vector<std::intptr_t> received;

template <typename Result, typename... Parameters>
Result procedure(Parameters... parameters) {
  // Word brings parameters of every type to one integer type, so that they fit into one list.
  received = {Word(parameters).template to<std::intptr_t>()...};
  if constexpr (!std::is_void_v<Result>) return value<Result>(77);
}

template <typename Type>
struct Check;

template <typename Result, typename... Parameters>
struct Check<Result (*)(Parameters...)> {
  using Type = Result (*)(Parameters...);

  // The number of parameters, or -1 when something went wrong on the way.
  template <std::size_t... n>
  static int run(Type (*create)(Type), void (*dispose)(Type), Result (*invoke)(Parameters..., Type),
                 std::index_sequence<n...>) {
    const Type descriptor = create(procedure<Result, Parameters...>);
    // The descriptor must be the procedure itself, and no procedure must give no descriptor.
    if (descriptor != &procedure<Result, Parameters...> || create(nullptr) != nullptr) return -1;
    // Disposing, even twice, must leave the procedure callable, as it is invoked afterwards.
    dispose(descriptor);
    dispose(descriptor);
    // This mark shows a call that never arrives. Without it a type without parameters would pass,
    // since its expected list is empty.
    received.assign(1, -1);
    if constexpr (std::is_void_v<Result>) {
      // The descriptor comes behind the parameters, which are numbered from 1.
      invoke(value<Parameters>(n + 1)..., descriptor);
    } else if (invoke(value<Parameters>(n + 1)..., descriptor) != value<Result>(77)) {
      return -1;
    }
    const std::vector<std::intptr_t> expected = {
        Word(value<Parameters>(n + 1)).template to<std::intptr_t>()...};
    return received == expected ? static_cast<int>(sizeof...(n)) : -1;
  }
  static constexpr std::index_sequence_for<Parameters...> numbers{};
};

std::map<std::string, int (*)()>& checks() {
  // Made at its first use, so it is there when the static constants of the macro add to it before
  // main.
  static std::map<std::string, int (*)()> all;
  return all;
}

bool add(const char* type, int (*check)()) { return checks().emplace(type, check).second; }

}  // namespace

// Must be defined before the header is included: each row there becomes a type, the declarations
// of its three functions, and a check entered under its name. The lambda needs no captures and so
// fits a plain function pointer.
#define KINEMO_CALLBACK(type, result, ...)                                   \
  using type = result (*)(__VA_ARGS__);                                      \
  extern "C" type New##type(type procedure);                                 \
  extern "C" void Dispose##type(type procedure);                             \
  extern "C" result Invoke##type(__VA_ARGS__ __VA_OPT__(, ) type procedure); \
  static const bool type##Added = add(                                       \
      #type, [] { return Check<type>::run(New##type, Dispose##type, Invoke##type, Check<type>::numbers); });
#include "kinemo/callbacks.h"

TEST(Callbacks, EveryTypeCallsItsProcedureWithAllParameters) {
  const std::map<std::string, int> parameters = {
#include "tests/glue/callbacks.inc"
  };
  // The equal size, together with the lookup of every type below, means that neither list has a
  // type the other lacks.
  EXPECT_EQ(checks().size(), parameters.size());
  for (const auto& [type, check] : checks()) {
    ASSERT_TRUE(parameters.contains(type)) << type;
    EXPECT_EQ(check(), parameters.at(type)) << type;
  }
}
