/*
 * Turns names into stored bytes and back. A name is stored in Halden Roman if reading those bytes
 * gives the same name again, and in UTF-8 otherwise; this depends on nameFromStored, which tries
 * UTF-8 before Roman. A change to the order of reading therefore changes what may be written.
 */
#include "host/stored_names.h"

#include "host/errors.h"
#include "host/files/specs.h"
#include "host/pascal_text.h"
#include "host/text.h"

namespace {

Owned<MRStringRef> read(std::string_view stored, TextEncoding encoding) {
  return Owned<MRStringRef>(
      MRStringCreateWithBytes(nullptr, stored.data(), static_cast<MRIndex>(stored.size()), encoding, false));
}

// As much as there is room for.
std::string write(MRStringRef name, TextEncoding encoding, std::size_t room) {
  std::string bytes(room, '\0');
  MRIndex used = 0;
  MRStringGetBytes(name, {0, MRStringGetLength(name)}, encoding, 0, false, bytes.data(),
                   static_cast<MRIndex>(room), &used);
  bytes.resize(static_cast<std::size_t>(used));
  return bytes;
}

std::string storedForm(MRStringRef name, std::size_t room) {
  if (!name) return {};
  // Some names in Halden Roman would be read as UTF-8.
  const std::string roman = write(name, encodingRoman, static_cast<std::size_t>(MRStringGetLength(name)));
  const Owned<MRStringRef> again = nameFromStored(roman);
  // Also fails when Roman could not hold all of the name.
  const bool isWhole = again && MRStringCompare(again, name, 0) == 0;
  return write(name, isWhole ? encodingRoman : encodingUTF8, room);
}

}  // namespace

Owned<MRStringRef> nameFromStored(std::string_view stored) {
  if (const auto whole = nameBeforeCut(stored)) {
    return Owned<MRStringRef>(
        MRStringCreateWithCharacters(nullptr, whole->data(), static_cast<MRIndex>(whole->size())));
  }
  const Owned<MRStringRef> name = read(stored, encodingUTF8);
  return name ? name : read(stored, encodingRoman);
}

std::string storedFormOf(MRStringRef name) {
  // Three bytes for each unit are enough for UTF-8: a pair of units takes four.
  return storedForm(name, 3 * static_cast<std::size_t>(name ? MRStringGetLength(name) : 0));
}
void copyStoredName(MRStringRef name, Str255 stored) {
  // Leaves an empty name if the conversion throws.
  stored[0] = 0;
  withoutExceptions([&] { copyText(storedForm(name, 255), stored); });
}
