// The values of a container's items, and the languages and countries that they are for.
#include <algorithm>

#include "metadata/container.h"

namespace {

constexpr std::uint32_t valueHeadSize = sizeof(ValueAtom);

// Finds a value by its index, counted from 1. The result is 0 for an unknown item, an index below
// 1 or one without a value.
std::uint32_t placeOfValue(const KMMDContainer& container, ItemNumber item, std::int32_t index) {
  constexpr OSType others[] = {'mean', 'name', 'itif'};
  const std::uint32_t atom = container.place(item);
  return atom && index > 0 ? KMAtomUtilFindChildAtomByIndex(container.buffer(), atom, index, {'remv', others})
                           : 0;
}

// A value that has the usual head.
OSErr findValue(const KMMDContainer& container, ItemNumber item, std::int32_t index, ValueAtom** value) {
  const std::uint32_t atom = placeOfValue(container, item, index);
  if (!atom) return badMetaDataItem;
  const AtomHead head = *container.at<AtomHead>(atom);
  // Checked before the atom is treated as a ValueAtom; the callers rely on it when they subtract
  // valueHeadSize from the size.
  if (head.size < valueHeadSize) return badMetaDataValue;
  *value = container.at<ValueAtom>(atom);
  // The pointer is set even when the type is refused. It leads into the container and is void once
  // the container's bytes move.
  return head.type == 'data' || head.type == 'uref' ? noErr : badMetaData;
}

// --- Codes as letters, 'eng ' and 'US  ', and as they are stored

std::uint16_t rPackISO639Code(std::uint32_t letters) {
  // Keeps the low five bits of each of the first three letters and drops the fourth byte. 'eng '
  // gives 5, 14 and 7, thus 5 * 1024 + 14 * 32 + 7 = 5575.
  return static_cast<std::uint16_t>((letters >> 24 & 0x1F) << 10 | (letters >> 16 & 0x1F) << 5 |
                                    (letters >> 8 & 0x1F));
}
std::uint32_t rUnpackLanguageCode(std::uint16_t packed) {
  // Adding 0x60 turns 5 back into 'e', so the letters come out in lower case whatever was packed.
  const auto letter = [packed](int shift) { return std::uint32_t{0x60} + (packed >> shift & 0x1F); };
  return packed ? letter(10) << 24 | letter(5) << 16 | letter(0) << 8 | ' ' : 0;
}
// Keeps the first two letters as they are: 'US  ' becomes 0x5553.
std::uint16_t rPackISO3166Code(std::uint32_t letters) { return static_cast<std::uint16_t>(letters >> 16); }
std::uint32_t rUnpackCountryCode(std::uint16_t packed) {
  return packed ? std::uint32_t{packed} << 16 | ' ' << 8 | ' ' : 0;
}

// An indicator of 16 bits holds either a packed code or the number of a list, and mostLists
// divides the two ranges. The functions pack and unpack must fit each other, since lists are
// compared as letters.
struct LocaleKind {
  OSType listType;
  std::uint16_t mostLists;  // what is above is a code
  std::uint16_t (*pack)(std::uint32_t letters);
  std::uint32_t (*unpack)(std::uint16_t packed);
};
// A language starting with a letter from a to z packs to at least 1 << 10 = 1024, just above the
// last list number. For countries, any first byte but zero gives at least 256.
constexpr LocaleKind languages{'lang', 1023, rPackISO639Code, rUnpackLanguageCode};
constexpr LocaleKind countries{'ctry', 255, rPackISO3166Code, rUnpackCountryCode};

using Codes = std::vector<std::uint32_t>;

// The lists of codes that values share, and where the last one ends.
OSErr readLists(const KMMDContainer& container, const LocaleKind& kind, std::vector<Codes>* lists,
                std::uint32_t* end) {
  const std::uint32_t atom = container.child(kind.listType);
  // No atom means no lists, which is no error; end is then left untouched.
  if (!atom) return noErr;
  const std::uint32_t atomEnd = atom + container.sizeAt(atom);
  if (container.sizeAt(atom) < sizeof(NumberAtom)) return badMetaData;
  *end = atom + std::uint32_t{sizeof(NumberAtom)};
  for (std::uint32_t left = container.at<NumberAtom>(atom)->number; left; --left) {
    // First the room for the count is checked, then, once the count is known, the room for its
    // codes. A list of two codes takes 2 + 2 * 2 = 6 bytes.
    if (atomEnd - *end < 2) return badMetaData;
    const auto* const list = container.at<Big<std::uint16_t>>(*end);
    const std::uint32_t count = list[0];
    if (atomEnd - *end < 2 + 2 * count) return badMetaData;
    Codes& codes = lists->emplace_back();
    for (std::uint32_t i = 1; i <= count; ++i) codes.push_back(kind.unpack(list[i]));
    *end += 2 + 2 * count;
  }
  return noErr;
}

OSErr readIndicator(const KMMDContainer& container, const LocaleKind& kind, std::uint16_t indicator,
                    Codes* codes) {
  // Zero gives a single code 0, not an empty list. A language of 5575 is above 1023 and stands for
  // 'eng ' itself, while 2 means the second list.
  if (indicator == 0 || indicator > kind.mostLists) {
    *codes = {kind.unpack(indicator)};
    return noErr;
  }
  std::vector<Codes> lists;
  std::uint32_t end = 0;
  const OSErr error = readLists(container, kind, &lists, &end);
  if (error != noErr) return error;
  if (indicator > lists.size()) return paramErr;
  *codes = std::move(lists[indicator - 1]);
  return noErr;
}

// One code stands for itself; several are a list, which is added when there is none like it.
OSErr lookupOrAdd(KMMDContainer& container, const LocaleKind& kind, const Codes& codes,
                  std::uint16_t* indicator) {
  *indicator = codes.empty() ? std::uint16_t{0} : kind.pack(codes[0]);
  // No codes give 0 and one code its packed form, so neither needs a list in the container.
  if (codes.size() < 2) return noErr;
  // The atom must exist before readLists runs, which otherwise would not set the end where the new
  // list goes.
  if (!container.child(kind.listType)) {
    const OSErr error = addChild(container, asBytes(NumberAtom{{sizeof(NumberAtom), kind.listType}, 0, 0}));
    if (error != noErr) return error;
  }
  std::vector<Codes> lists;
  std::uint32_t end = 0;
  OSErr error = readLists(container, kind, &lists, &end);
  if (error != noErr) return error;
  // The order of the codes counts in this comparison. If nothing is found, the result is the end
  // of lists, and the indicator is already the number of the list to be added: 3 when there are
  // two.
  const auto found = std::ranges::find(lists, codes);
  *indicator = static_cast<std::uint16_t>(found - lists.begin() + 1);
  if (found != lists.end()) return noErr;
  // A list number above mostLists would be read as a code, and the length of a list has to fit
  // into 16 bits.
  if (lists.size() >= kind.mostLists || codes.size() > UINT16_MAX) return paramErr;
  // The braces make one element, the count, which the packed codes then follow.
  std::vector<Big<std::uint16_t>> stored{static_cast<std::uint16_t>(codes.size())};
  for (const std::uint32_t code : codes) stored.push_back(kind.pack(code));
  const std::uint32_t atom = container.child(kind.listType);
  error = replacePart(container, {{atom}, end, 0}, {}, stored.data(),
                      static_cast<std::uint32_t>(stored.size() * sizeof stored[0]));
  if (error == noErr) container.at<NumberAtom>(atom)->number = *indicator;
  return error;
}

}  // namespace

OSErr KMMDValueGetValue(const KMMDContainer& container, ItemNumber item, std::int32_t index,
                        std::string_view* value) {
  ValueAtom* atom = nullptr;
  const OSErr error = findValue(container, item, index, &atom);
  // The view starts behind the head, in the container's own bytes, and is empty for a value
  // without data.
  if (error == noErr) *value = {reinterpret_cast<const char*>(atom + 1), atom->head.size - valueHeadSize};
  return error;
}

OSErr KMMDValueGetKnownType(const KMMDContainer& container, ItemNumber item, std::int32_t index,
                            std::uint32_t* dataType) {
  ValueAtom* atom = nullptr;
  const OSErr error = findValue(container, item, index, &atom);
  if (error != noErr) return error;
  *dataType = atom->dataType;
  // A type with anything in its top eight bits is refused, although dataType has been filled by
  // then.
  return *dataType >> 24 == 0 ? OSErr{noErr} : badMetaDataValue;
}

OSErr KMMDItemAddInlineValueAtom(KMMDContainer& container, ItemNumber item, std::int32_t index,
                                 std::uint32_t dataType, const void* value, std::uint32_t size) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  const std::uint32_t before = placeOfValue(container, item, index);
  // The new value goes in front of the one that has this index now, or behind the last child if
  // there is none.
  const std::uint32_t place = before ? before : endOfChildren(container, atom);
  const ValueAtom head{{valueHeadSize + size, 'data'}, dataType & 0xFFFFFF, 0, 0};
  // The enclosing atoms are listed from the outside in, since they must grow along with the value.
  const OSErr error =
      replacePart(container, {{container.child('ilst'), atom}, place, 0}, asBytes(head), value, size);
  if (error == noErr) KMMDBumpHappeningsDudeSeed(container);
  return error;
}

OSErr KMMDItemRemoveValue(KMMDContainer& container, ItemNumber item, std::int32_t index) {
  const std::uint32_t value = placeOfValue(container, item, index);
  if (!value) return badMetaDataItem;
  // Takes out the whole atom with its head, so later values move down by one index. The item
  // itself stays, even without values.
  const OSErr error = replacePart(
      container, {{container.child('ilst'), container.place(item)}, value, container.sizeAt(value)}, {});
  if (error == noErr) KMMDBumpHappeningsDudeSeed(container);
  return error;
}

OSErr KMMDValueSetData(KMMDContainer& container, ItemNumber item, std::int32_t index, const void* value,
                       std::uint32_t size) {
  ValueAtom* atom = nullptr;
  OSErr error = findValue(container, item, index, &atom);
  if (error != noErr) return error;
  const std::uint32_t place = placeOfValue(container, item, index);
  // Only the bytes behind the head are exchanged, so the data type and the locale survive. The
  // value's own atom is among the enclosing ones here because its size changes too. Its old size
  // is read before the call, after which the pointer may be void.
  error = replacePart(container,
                      {{container.child('ilst'), container.place(item), place},
                       place + valueHeadSize,
                       atom->head.size - valueHeadSize},
                      {}, value, size);
  if (error == noErr) KMMDBumpHappeningsDudeSeed(container);
  return error;
}

OSErr KMMDValueSetKnownDataType(KMMDContainer& container, ItemNumber item, std::int32_t index,
                                std::uint32_t dataType) {
  ValueAtom* atom = nullptr;
  const OSErr error = findValue(container, item, index, &atom);
  if (error != noErr) return error;
  // Overwritten in place, so nothing moves. The mask clears the top eight bits, which
  // KMMDValueGetKnownType requires to be zero.
  atom->dataType = dataType & 0xFFFFFF;
  KMMDBumpHappeningsDudeSeed(container);
  return noErr;
}

OSErr KMMDValueGetLocale(const KMMDContainer& container, ItemNumber item, std::int32_t index,
                         ValueLocale* locale) {
  ValueAtom* atom = nullptr;
  OSErr error = findValue(container, item, index, &atom);
  // The languages are read first, so they may already be filled when the countries fail.
  if (error == noErr) error = readIndicator(container, languages, atom->language, &locale->languages);
  if (error == noErr) error = readIndicator(container, countries, atom->country, &locale->countries);
  return error;
}

OSErr KMMDValueSetLocale(KMMDContainer& container, ItemNumber item, std::int32_t index,
                         const ValueLocale& locale) {
  ValueAtom* atom = nullptr;
  std::uint16_t country = 0, language = 0;
  // Finding the value first keeps a wrong item or index from adding lists to the container.
  OSErr error = findValue(container, item, index, &atom);
  if (error == noErr) error = lookupOrAdd(container, countries, locale.countries, &country);
  if (error == noErr) error = lookupOrAdd(container, languages, locale.languages, &language);
  if (error == noErr) error = findValue(container, item, index, &atom);  // the lists may have moved it
  if (error != noErr) return error;
  // Written once both indicators are known, so a failure above leaves the old locale of the value
  // whole.
  atom->country = country;
  atom->language = language;
  KMMDBumpHappeningsDudeSeed(container);
  return noErr;
}
