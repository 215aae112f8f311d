// One call of the library, of the host or to a plug-in, with types that are known at run time only.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "host/components.h"

struct Parameter {
  // place: room that the call reads or fills; unknown: only the library, or C++, knows how to make one
  enum Form { number, place, procedure, unknown } form;
  const char* type;  // as the header spells it
};

struct Call {
  const char* name;
  bool isTrusting;  // every address must be there
  std::vector<Parameter> parameters;
  void (*function)();
  // Answers what the call did where that is an error number, and else 0.
  OSErr (*make)(void (*function)(), const std::uintptr_t* arguments);
  std::vector<OSType> codes{};    // of properties: those that the header names
  Component component = nullptr;  // that it goes to: the first argument is an instance of it
  ComponentInstance (*open)(Component) = nullptr;

  Call with(std::vector<OSType> named) const {
    Call call = *this;
    call.codes = std::move(named);
    return call;
  }
};

// All calls of the table.
inline std::vector<Call>& allCalls() {
  static auto& calls = *new std::vector<Call>;
  return calls;
}
struct CallsOfAPart {
  explicit CallsOfAPart(std::span<const Call> part) {
    allCalls().insert(allCalls().end(), part.begin(), part.end());
  }
};

namespace detail {

template <typename T>
T argument(std::uintptr_t value) {
  if constexpr (std::is_reference_v<T>) {
    return static_cast<T>(*reinterpret_cast<std::remove_reference_t<T>*>(value));
  } else if constexpr (std::is_pointer_v<T>) {
    return reinterpret_cast<T>(value);
  } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
    return static_cast<T>(value);
  } else if constexpr (std::is_same_v<T, Word>) {
    return Word(value);
  } else {
    return T{};
  }
}

template <typename T>
constexpr Parameter::Form formOf() {
  using Target = std::remove_cv_t<std::remove_pointer_t<std::remove_reference_t<T>>>;
  if constexpr (!std::is_pointer_v<T> && !std::is_reference_v<T>) {
    return Parameter::number;
  } else if constexpr (std::is_function_v<Target>) {
    return Parameter::procedure;
  } else if constexpr (std::is_void_v<Target>) {
    return Parameter::place;
  } else if constexpr (requires { sizeof(Target); }) {
    return std::is_trivially_copyable_v<Target> ? Parameter::place : Parameter::unknown;
  } else {
    return Parameter::unknown;
  }
}

template <typename Result, typename... Types, std::size_t... indices>
OSErr make(auto* function, const std::uintptr_t* arguments, std::index_sequence<indices...>) {
  const auto call = [&] { return function(argument<Types>(arguments[indices])...); };
  if constexpr (std::is_same_v<Result, OSErr>) return call();
  if constexpr (requires(Result result) { result.begin(); }) {
    withoutExceptions([&] { call(); });  // an empty container would be a wrong answer
  } else {
    call();
  }
  return noErr;
}

template <typename... Types>
std::vector<Parameter> parametersOf(std::initializer_list<const char*> names) {
  std::vector<Parameter> result{{formOf<Types>(), nullptr}...};
  for (std::size_t i = 0; i < result.size(); ++i) result[i].type = names.begin()[i];
  return result;
}

}  // namespace detail

template <typename Result, typename... Types>
Call describe(const char* name, bool isTrusting, Result (*function)(Types...),
              std::initializer_list<const char*> types) {
  return {name, isTrusting, detail::parametersOf<Types...>(types), reinterpret_cast<void (*)()>(function),
          [](void (*untyped)(), const std::uintptr_t* arguments) {
            return detail::make<Result, Types...>(reinterpret_cast<Result (*)(Types...)>(untyped), arguments,
                                                  std::index_sequence_for<Types...>{});
          }};
}
// Some take further parameters of any kind, and get none.
template <typename Result, typename... Types>
Call describe(const char* name, bool isTrusting, Result (*function)(Types..., ...),
              std::initializer_list<const char*> types) {
  return {name, isTrusting, detail::parametersOf<Types...>(types), reinterpret_cast<void (*)()>(function),
          [](void (*untyped)(), const std::uintptr_t* arguments) {
            return detail::make<Result, Types...>(reinterpret_cast<Result (*)(Types..., ...)>(untyped),
                                                  arguments, std::index_sequence_for<Types...>{});
          }};
}

#define CALL(name, ...) describe(#name, false, name, {__VA_ARGS__})
#define TRUSTING(name, ...) describe(#name, true, name, {__VA_ARGS__})
