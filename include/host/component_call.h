// How a call reaches a plug-in: its parameters lie in one block, and the registry hands the block on.
// `callComponent` makes the block, `receiveCall` turns it back into the arguments of a plain function.
#pragma once

#include <cstring>
#include <tuple>

#include "host/errors.h"
#include "host/types.h"

// Components and instances are numbers above 3 and below 2^31 in pointer clothing, and many calls take
// either: so both are one type. Never dereference them.
struct ComponentInstanceRecord;
using ComponentInstance = ComponentInstanceRecord*;
using Component = ComponentInstance;

// A number, a reference, or an error number, sign-extended.
using ComponentResult = std::intptr_t;

// The header of a call. Behind it lie the parameters, the last one first and nothing between them, then the
// instance. An 8- or 16-bit parameter takes 2 bytes (8 bits: the first of them, the other is 0), a float 4,
// and everything else the width of an address. Hence slots are not aligned: copy their bytes.
struct ComponentCallBlock {
  std::uint8_t flags;           // 0
  std::uint8_t parameterBytes;  // header and instance not counted
  std::int16_t selector;        // below 0: the requests that every type of component may get
};

// Hands a call to the component of the instance behind its parameters, and answers the component's result
// unchanged; a component in the instance's place gets an instance that lives for this call. For no instance,
// or one that is closed, the answer is `badInstance`; for a selector that the component has no function
// for, it is one that `notImplemented` recognises.
ComponentResult CallComponentDispatch(ComponentCallBlock* block);

inline constexpr ComponentResult badInstance = static_cast<std::int32_t>(0x80008001);
inline constexpr ComponentResult badSelector = static_cast<std::int32_t>(0x80008002);

// True also when the result was cut to 32 or 16 bits on its way.
constexpr bool notImplemented(ComponentResult result) {
  return result == badSelector || result == static_cast<std::int16_t>(badSelector) ||
         result == static_cast<ComponentResult>(0x80008002u);
}

// Whether an answer that should be a reference is one. A component that has none answers NULL or an error,
// and no address is a small negative number.
constexpr bool isAddress(ComponentResult result) {
  return result != 0 && result != badInstance && !notImplemented(result) &&
         (result > 0 || result < INT16_MIN);
}

namespace host_detail {

template <typename T>
constexpr std::size_t slotBytes() {
  static_assert(!std::is_same_v<T, double> && sizeof(T) <= sizeof(Word), "pass it by address");
  if constexpr (std::is_same_v<T, float>) return 4;
  return sizeof(T) <= 2 ? 2 : sizeof(Word);
}

template <typename T>
void putSlot(unsigned char* slot, T value) {
  if constexpr (sizeof(T) == 1) {
    slot[0] = static_cast<unsigned char>(value);
    slot[1] = 0;
  } else if constexpr (sizeof(T) == 2 || std::is_same_v<T, float>) {
    std::memcpy(slot, &value, sizeof value);
  } else {
    const Word word = value;
    std::memcpy(slot, &word, sizeof word);
  }
}

template <typename T>
T getSlot(const unsigned char* slot) {
  if constexpr (std::is_same_v<T, bool>) {
    return *slot != 0;
  } else if constexpr (sizeof(T) <= 2 || std::is_same_v<T, float>) {
    T value;
    std::memcpy(&value, slot, sizeof value);
    return value;
  } else {
    Word word;
    std::memcpy(&word, slot, sizeof word);
    return static_cast<T>(word);
  }
}

// Takes the parameters out of a block from its end, which is where the first one lies.
struct SlotReader {
  const unsigned char* end;
  template <typename T>
  T take() {
    end -= slotBytes<T>();
    return getSlot<T>(end);
  }
};

// A whole block on the caller's stack.
template <std::size_t parameterBytes>
struct CallBlock {
  ComponentCallBlock header;
  unsigned char contents[parameterBytes + sizeof(ComponentInstance)];
};

template <typename Result, typename Storage, typename... Parameters>
ComponentResult receive(Result (*function)(Storage, Parameters...), const ComponentCallBlock* block,
                        Word storage) {
  constexpr std::size_t bytes = (std::size_t{0} + ... + slotBytes<Parameters>());
  if (block->parameterBytes != bytes) return paramErr;
  [[maybe_unused]] SlotReader reader{reinterpret_cast<const unsigned char*>(block + 1) + bytes};
  // In braces the parameters are taken in their order.
  const std::tuple<Storage, Parameters...> arguments{static_cast<Storage>(storage),
                                                     reader.template take<Parameters>()...};
  return withoutExceptions(
      [&] { return Word(std::apply(function, arguments)).template to<ComponentResult>(); });
}

}  // namespace host_detail

// Sends an operation to an instance. The types decide the widths, so an interface names them once:
//   ComponentResult DataHInit(ComponentInstance i, Word a, Word b, Word c) {
//     return callComponent<1, Word, Word, Word>(i, a, b, c);
//   }
template <std::int16_t selector, typename... Parameters>
ComponentResult callComponent(ComponentInstance instance, Parameters... parameters) {
  constexpr std::size_t bytes = (std::size_t{0} + ... + host_detail::slotBytes<Parameters>());
  static_assert(bytes <= 255);
  host_detail::CallBlock<bytes> call;
  call.header = {0, bytes, selector};
  [[maybe_unused]] unsigned char* slot = call.contents + bytes;
  ((slot -= host_detail::slotBytes<Parameters>(), host_detail::putSlot<Parameters>(slot, parameters)), ...);
  std::memcpy(call.contents + bytes, &instance, sizeof instance);
  return CallComponentDispatch(&call.header);
}

// What a component answers a call with: it gets the block and the storage word of the instance.
using ComponentFunction = ComponentResult (*)(ComponentCallBlock* block, Word storage);

// A plain function as a ComponentFunction. Its first parameter is the storage word as whatever the component
// put there, the others are those of the operation, by whatever type of the same width:
//   OSErr setVolume(Player* player, std::int16_t left, std::int16_t right);
//   {5, receiveCall<setVolume>}
// A lambda without captures does as well.
// A block with parameters of other widths answers paramErr.
template <auto function>
ComponentResult receiveCall(ComponentCallBlock* block, Word storage) {
  return host_detail::receive(+function, block, storage);
}
