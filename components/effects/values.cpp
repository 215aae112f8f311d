// The values of an effect's parameters, and the descriptions by which dialogs ask for them.
#include <algorithm>

#include "effect.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "shared/big_endian.h"

namespace {

KMAtom valueAtom(KMAtomContainer parameters, std::int32_t id) {
  return parameters ? KMFindChildByID(parameters, rootAtom, 'valu', id, nullptr) : 0;
}

// Five 32-bit numbers, then the text behind its length byte, which limits it to 255 bytes. For
// 'srcs' with the text "2" that makes 20 + 1 + 1 = 22 bytes.
void appendAtom(std::string* bytes, OSType type, OSType valueType, const std::string& text) {
  for (const std::uint32_t each : {std::uint32_t{type}, 1U, 0U, 1U, std::uint32_t{valueType}})
    append(bytes, each);
  bytes->push_back(static_cast<char>(text.size()));
  bytes->append(text);
}
// The length byte limits the text to 255 bytes. An empty text still gives one byte, so
// ParameterView::make does not take it for a missing 'list' atom.
std::string pascal(const char* text) {
  const std::string whole = text;
  return static_cast<char>(whole.size()) + whole;
}

}  // namespace

double numberIn(KMAtomContainer parameters, std::int32_t id, double usual) {
  Big<Fixed> value{};
  const KMAtom atom = valueAtom(parameters, id);
  if (!atom || KMCopyAtomDataToPtr(parameters, atom, false, sizeof value, &value, nullptr) != noErr)
    return usual;
  return value / 65536.0;
}
// Black when there is no value, since the parts start at 0.
RGBColor colorIn(KMAtomContainer parameters, std::int32_t id) {
  Big<std::uint16_t> parts[3]{};
  const KMAtom atom = valueAtom(parameters, id);
  if (atom) KMCopyAtomDataToPtr(parameters, atom, false, sizeof parts, parts, nullptr);
  return {parts[0], parts[1], parts[2]};
}

// Parameters count from 1, so id 1 is known_[0], and the id has to be one of the effect's own. A
// stored 120 where the most is 100 gives 100.
double Values::number(std::int16_t id) const {
  const EffectParameter& known = known_[static_cast<std::size_t>(id - 1)];
  return std::clamp(numberIn(parameters_, id, known.usual), known.least, known.most);
}
RGBColor Values::color(std::int16_t id) const { return colorIn(parameters_, id); }

std::string describeEffect(const EffectKind& kind) {
  std::string bytes;
  // Matches the four atoms appended below, so the two have to change together.
  append(&bytes, 4);
  appendAtom(&bytes, 'srcs', 'long', std::to_string(kind.sources));
  appendAtom(&bytes, 'vers', 'fixd', "1");
  appendAtom(&bytes, 'clsa', 'osty', "efct");
  std::string minorClass;
  append(&minorClass, kind.minorClass);
  appendAtom(&bytes, 'clsi', 'osty', minorClass);
  return bytes;
}

OSErr describeParameters(const EffectKind& kind, KMAtomContainer* out) {
  OwnedHandle all;
  *out = nullptr;
  OSErr error = KMNewAtomContainer(all.out());
  const auto add = [&](KMAtom parent, OSType type, std::int32_t id, const std::string& data, KMAtom* made) {
    // After the first failure the remaining calls do nothing, so that error is the one returned,
    // and nothing is added under a 'parm' that was not made.
    if (error == noErr) {
      error =
          KMInsertChild(all, parent, type, id, 0, static_cast<std::int32_t>(data.size()), data.data(), made);
    }
  };
  const auto code = [](std::uint32_t value) {
    std::string bytes;
    append(&bytes, value);
    return bytes;
  };
  const auto number = [&](double value) { return code(static_cast<std::uint32_t>(X2Fix(value))); };
  add(rootAtom, 'what', 1, code(kind.type), nullptr);
  add(rootAtom, 'srcs', 1, code(static_cast<std::uint32_t>(kind.sources)), nullptr);
  add(rootAtom, "\251nam"_code, 1, pascal(kind.name), nullptr);
  add(rootAtom, "\251cpy"_code, 1, pascal("Kinemo"), nullptr);
  add(rootAtom, "\251inf"_code, 1, pascal(kind.description), nullptr);
  std::int32_t id = 0;
  for (const EffectParameter& each : kind.parameters) {
    KMAtom parameter = 0;
    // Numbered from 1 in the order of kind.parameters, the numbering that Values::number relies on
    // when it subtracts 1.
    add(rootAtom, 'parm', ++id, {}, &parameter);
    add(parameter, 'name', 1, pascal(each.name), nullptr);
    add(parameter, 'kind', 1, code(each.kind), nullptr);
    add(parameter, 'mini', 1, number(each.least), nullptr);
    add(parameter, 'maxi', 1, number(each.most), nullptr);
    add(parameter, 'dflt', 1, number(each.usual), nullptr);
    std::int32_t choice = 0;
    // ParameterView::make stops at the first number that is missing, so these must run from 1
    // without gaps.
    for (const char* text : each.choices) add(parameter, 'list', ++choice, pascal(text), nullptr);
  }
  // Until here the container belongs to `all`; after an error it is not handed over and *out stays
  // null.
  if (error == noErr) *out = all.release();
  return error;
}
