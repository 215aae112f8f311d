// A plug-in with two components: one that adds, and one that registers a further component when it is opened.
#include "host/components.h"

namespace {

ComponentResult add(Word, std::int32_t a, std::int16_t b) { return a + b; }

OSErr registerAnother(Word, ComponentInstance) {
  return RegisterComponent({{'test', 'late'}, 1, "late"}) ? noErr : memFullErr;
}

constexpr ComponentOperation adding[] = {{1, receiveCall<add>}};
constexpr ComponentOperation registering[] = {{openComponentSelector, receiveCall<registerAnother>}};
const ComponentRegistration components[] = {
    {{'test', 'add ', 'test'}, 0x00020001, "Adder", adding},
    {{'test', 'more', 'test'}, 1, "Registrar", registering},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(components);
  return components;
}
