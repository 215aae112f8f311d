/*
 * Builds the nested atoms in which a codec describes itself, and registers codecs that carry them.
 * The helpers return byte strings that wrap one another: words go into an atom, atoms into a
 * characterization, and that into add. The object keeps a letter beside each component, so tests
 * can speak of codecs by name.
 */
#include "invented_codecs.h"

#include "kinemo/calls/image_codec.h"
#include "tests/support/delivered_codecs.h"

namespace {

OSErr doNothing(Word, Word) { return noErr; }
constexpr ComponentOperation operations[] = {{ImageCodecFlushSelector, receiveCall<doNothing>}};

}  // namespace

std::string words(std::initializer_list<std::uint32_t> numbers) {
  std::string bytes;
  for (const std::uint32_t number : numbers) {
    const Big<std::uint32_t> stored = number;
    bytes.append(reinterpret_cast<const char*>(&stored), sizeof stored);
  }
  return bytes;
}

// The size counts its own header of 8 bytes, so a single number of 4 bytes makes an atom of 12.
std::string atom(OSType type, const std::string& contents) {
  return words({static_cast<std::uint32_t>(8 + contents.size()), type}) + contents;
}

std::string characterization(std::initializer_list<Way> ways) {
  std::string all;
  for (const Way& way : ways) {
    const std::uint32_t cost = way.cost;
    all += atom('cha ', atom('srct', words(way.source)) + atom('dstp', words(way.formats)) +
                            atom('mtrx', words({way.matrices})) +
                            atom('cost', words({cost, 0, 0, 0, cost, 0, 0, 0, 0, 0})) + way.more);
  }
  // An atom of size 8 and type 0, without contents, ends the data.
  return atom('chrs', all) + words({8, 0});
}

InventedCodecs::InventedCodecs() { removeTransferCodecs(); }

InventedCodecs::~InventedCodecs() {
  for (const Codec& codec : codecs_) UnregisterComponent(codec.component);
}

Component InventedCodecs::add(char name, OSType type, const std::string& characterization) {
  const ComponentResource resource{'ccha', 1, characterization};
  const Component component = RegisterComponent(
      {{'imdc', type, 'test', componentIsThreadSafe, 0}, 1, "Invented", operations, {&resource, 1}});
  codecs_.push_back({name, component});
  return component;
}

void InventedCodecs::remove(char name) {
  // Looked up by name, so this must come before the entry goes. Names must not repeat, as the
  // search stops at the first.
  UnregisterComponent((*this)[name]);
  std::erase_if(codecs_, [&](const Codec& codec) { return codec.name == name; });
}

Component InventedCodecs::operator[](char name) const {
  for (const Codec& codec : codecs_) {
    if (codec.name == name) return codec.component;
  }
  return nullptr;
}

char InventedCodecs::nameOf(Component codec) const {
  for (const Codec& each : codecs_) {
    if (each.component == codec) return each.name;
  }
  return '?';
}
