// Finding items by typing the beginning of their names.
#include <cstring>

#include "host/clock.h"
#include "host/counting.h"
#include "host/lists.h"
#include "host/text.h"

void TypeSelectClear(TypeSelectRecord* state) { *state = {}; }

bool TypeSelectNewKey(const EventRecord* event, TypeSelectRecord* state) {
  constexpr std::uint32_t forgotten = 60;
  const auto character = static_cast<unsigned char>(event->message.to<std::uint32_t>() & 0xFF);
  if (event->what != eventKeyDown || event->modifiers & modifierCommand || character < ' ' ||
      character == 0x7F)
    return false;
  // A pause of more than 60 ticks, one second, begins a new word. typed[0] is the length, so 0
  // empties it.
  if (event->when - state->lastKey > forgotten) state->typed[0] = 0;
  state->lastKey = event->when;
  // Once the buffer is full further characters are dropped, though the key still counts as
  // handled.
  if (state->typed[0] < sizeof state->typed - 1) state->typed[++state->typed[0]] = character;
  return true;
}

// Finds the smallest name that does not sort before what was typed, or else the largest name, in
// one pass over unsorted items. Among Date, Apple and Cherry, "b" finds Cherry and "z" finds Date.
// Equal names give the earlier item; 0 means that no item had a name.
std::int16_t TypeSelectFindItem(const TypeSelectRecord* state, std::int16_t count, std::int16_t,
                                TypeSelectNameProcedure name, Word data) {
  std::int16_t best = 0, last = 0;
  Str255 bestName{}, lastName{};
  for (const std::int16_t item : upTo(count)) {
    std::int16_t script = 0;
    ConstStr255Param text = nullptr;
    if (!name(item, data, &script, &text) || !text) continue;
    Str255 whole;
    std::memcpy(whole, text, std::size_t{text[0]} + 1);
    if (last == 0 || RelString(whole, lastName, false, true) > 0) {
      last = item;
      std::memcpy(lastName, whole, sizeof whole);
    }
    if (RelString(whole, state->typed, false, true) < 0) continue;
    if (best == 0 || RelString(whole, bestName, false, true) < 0) {
      best = item;
      std::memcpy(bestName, whole, sizeof whole);
    }
  }
  return best ? best : last;
}
