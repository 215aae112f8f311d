// How drawing calls reach the port's procedures.
#pragma once

#include <string_view>

#include "host/grevel/port.h"

extern const GVProcs standardProcedures;

// Calls the current port's procedure of a kind, or the standard one where it has none:
// callProcedure<&GVProcs::rect>(paintVerb, &rect).
template <auto kind, typename... Arguments>
auto callProcedure(const Arguments&... arguments) {
  const GVProcs* own = currentPort()->procedures;
  const auto procedure = own && own->*kind ? own->*kind : standardProcedures.*kind;
  return procedure(arguments...);
}

// DrawUnicodeText with letters that are larger or smaller than the port's text size. May throw.
void drawUnicodeText(std::u16string_view text, Point numerator, Point denominator);
