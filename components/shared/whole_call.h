// Operations that cannot do without any of the addresses and references that they take.
#pragma once

#include "host/component_call.h"

template <auto function>
struct WholeCall;

template <typename Result, typename Storage, typename... Parameters,
          Result (*function)(Storage, Parameters...)>
struct WholeCall<function> {
  static Result make(Storage storage, Parameters... parameters) {
    if (((std::is_pointer_v<Parameters> && parameters == Parameters{}) || ...)) return paramErr;
    return function(storage, parameters...);
  }
};

// As receiveCall, but answers paramErr when one is NULL:
//   {ClockGetRateSelector, receiveWhole<getRate>}
template <auto function>
ComponentResult receiveWhole(ComponentCallBlock* block, Word storage) {
  return receiveCall<WholeCall<function>::make>(block, storage);
}
