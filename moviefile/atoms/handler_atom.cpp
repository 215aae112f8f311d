// The atom 'hdlr': which component an atom's owner needs, and the component's name.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/atoms/writing.h"

namespace {

// The record ends with two bytes that the atom does not have: the name is there.
constexpr std::uint32_t storedSize = sizeof(HandlerDescription) - sizeof(HandlerDescription::reserved);

// A name that was read without a length byte keeps the zero that ended it behind its text, and is written so again:
// the programs that made the file would show the length as a letter.
bool wasWithoutLength(std::string_view name) {
  return name.size() == static_cast<std::uint8_t>(name[0]) + 2u && name.back() == '\0';
}

// A length-prefixed name, as far as `size` bytes hold it; 0 when they do not.
std::uint32_t nameSize(const char* name, std::uint32_t size) {
  const std::uint32_t needed = size ? static_cast<std::uint8_t>(*name) + 1u : 0;
  return needed <= size ? needed : 0;
}

// Other programs begin the name with its first letter, and end it with a zero byte.
std::string_view textWithoutLength(const char* name, std::uint32_t size) {
  constexpr std::size_t longest = 255;
  const std::string_view text(name, size), plain = text.substr(0, text.find('\0'));
  const bool hasLength =
      plain.empty() || static_cast<std::uint8_t>(plain[0]) < ' ' || nameSize(name, size) == size;
  return hasLength || plain.size() == size ? std::string_view() : plain.substr(0, longest);
}

}  // namespace

OSErr GetHandlerAtom_priv(PublicMovieReadState* state, HandlerDescription* description, Handle* name) {
  std::uint32_t end = 0;
  const OSErr error = SubLeafAtomNoSkip_priv(state, &end);
  if (error != noErr) return error;
  const HandleLock lock(state->buffer);
  const char* const data = *state->buffer + state->offset + sizeof(AtomHead);
  const auto size = end - state->offset - std::uint32_t{sizeof(AtomHead)};
  if (size < storedSize) return badMovieAtom;
  *description = {};
  std::memcpy(description, data, std::min<std::size_t>(size, sizeof *description));
  if (description->versionFlags >> 24 != 0) return badMovieAtom;
  const char* text = data + storedSize;
  std::uint32_t length = nameSize(text, size - storedSize);
  char made[257] = {};
  if (const std::string_view plain = textWithoutLength(text, size - storedSize); !plain.empty()) {
    made[0] = static_cast<char>(plain.size());
    std::copy(plain.begin(), plain.end(), made + 1);
    text = made;
    length = static_cast<std::uint32_t>(plain.size()) + 2;
  }
  if (length == 0) return noErr;
  return *name ? QRMemPtrToXHand(text, *name, static_cast<Size>(length))
               : QRMemPtrToHand(text, name, static_cast<Size>(length));
}

OSErr PutHandlerAtom_priv(PublicMovieWriteState* state, const HandlerDescription* description, Handle name) {
  return putAtom(state, 'hdlr', [&] {
    const OSErr error = putBytes(state, description, storedSize);
    if (error != noErr || !name) return error;
    const HandleLock lock(name);
    const auto size = static_cast<std::uint32_t>(QRMemGetHandleSize(name));
    if (size > 0 && wasWithoutLength({*name, size})) return putBytes(state, *name + 1, size - 1);
    return putBytes(state, *name, nameSize(*name, size));
  });
}
