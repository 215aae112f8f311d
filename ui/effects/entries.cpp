// The rows of the effect list: effects in groups by class, below a header each.
#include <algorithm>

#include "foundation/library_dialog.h"
#include "host/big.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/resources.h"
#include "host/text.h"
#include "ui/effects/effects_list.h"
#include "ui/effects/parameter_dialog.h"

namespace {

bool isBefore(const std::string& a, const std::string& b) {
  return CompareText(a.data(), b.data(), static_cast<Size>(a.size()), static_cast<Size>(b.size())) < 0;
}

// The index counts from 1, as upTo yields it in buildEntries. The buffer is neither initialised
// nor terminated, so the text rests on size alone, which stays 0 when the atom is missing.
std::string textOf(KMAtomContainer list, std::int16_t index) {
  char name[255];
  std::int32_t size = 0;
  dropError("empty when there is none",
            KMCopyAtomDataToPtr_priv(list, KMFindChildByIndex_priv(list, rootAtom, 'name', index, nullptr),
                                     true, sizeof name, name, &size));
  return {name, static_cast<std::size_t>(size)};
}
OSType codeOf(KMAtomContainer list, KMAtomType type, std::int16_t index) {
  Big<OSType> code{};
  dropError("0 when there is none",
            KMCopyAtomDataToPtr_priv(list, KMFindChildByIndex_priv(list, rootAtom, type, index, nullptr),
                                     false, sizeof code, &code, nullptr));
  return code;
}

// The library's own name for a class, or that of an effect in it, or else its code.
std::string nameOfClass(OSType effectClass, const std::vector<EffectCacheEntry>& effects) {
  constexpr std::int16_t texts = -19099, firstPair = 5, endOfPairs = 35;
  // Big puts the letters in reading order whatever the machine's byte order, so 'misc' becomes the
  // text "misc" and can be compared with the strings.
  const Big<OSType> code = effectClass;
  const std::string letters(reinterpret_cast<const char*>(&code), sizeof code);
  // The strings are pairs of a code and a name, the code at the odd index: 5 with 6, 7 with 8, up
  // to 33 with 34.
  for (std::int16_t i = firstPair; i < endOfPairs; i = static_cast<std::int16_t>(i + 2)) {
    Str255 text{};
    GetIndString(text, texts, i);
    if (std::string(text + 1, text + 1 + std::min<int>(text[0], 4)) != letters) continue;
    GetIndString(text, texts, static_cast<std::int16_t>(i + 1));
    return {text + 1, text + 1 + text[0]};
  }
  for (const EffectCacheEntry& each : effects) {
    if (each.minorClass == effectClass && each.className[0])
      return {each.className + 1, each.className + 1 + each.className[0]};
  }
  return letters;
}

}  // namespace

// 0 stands for no effect, whether the atom is missing, has another size or holds 0. showEntries
// and accept build on that.
OSType effectOf(KMAtomContainer parameters) {
  Big<OSType> type{};
  const KMAtom atom = KMFindChildByID_priv(parameters, rootAtom, 'what', 1, nullptr);
  if (atom)
    dropError("0 when it has another size",
              KMCopyAtomDataToPtr_priv(parameters, atom, false, sizeof type, &type, nullptr));
  return type;
}

// Makes one flat vector in which a header is followed directly by its rows. The group of a header
// is the number of its rows, that of a row is the position of its header among the headers.
// Classes with 3 and 1 effects give: header 3, rows 0 0 0, header 1, row 1.
OSErr buildEntries(StandardParameterDialogRecord& record, KMAtomContainer list) {
  return withoutExceptions([&]() -> OSErr {
    std::vector<EffectCacheEntry> effects;
    if (const OSErr error = CheckAndUpdateEffectCache(&effects)) return error;
    std::vector<EffectListEntry> headers, rows;
    const std::int16_t count = KMCountChildrenOfType_priv(list, rootAtom, 'name');
    for (const std::int16_t i : upTo(count)) {
      EffectListEntry entry;
      entry.name = textOf(list, i);
      entry.type = codeOf(list, 'type', i);
      entry.manufacturer = codeOf(list, 'manu', i);
      // Stored before any header, so it stands ahead of all groups and takes no part in the
      // sorting.
      if (entry.type == 0) {
        record.hasNoEffectEntry = true;
        record.entries.push_back(entry);
        continue;
      }
      const auto known = std::ranges::find(effects, entry.type, &EffectCacheEntry::type);
      // An effect may be in the given list and yet not be found by the scan; it then goes under
      // 'misc' and is still shown.
      entry.effectClass = known == effects.end() ? OSType{'misc'} : known->minorClass;
      entry.kind = entry.drawnKind = effectEntry;
      if (std::ranges::find(headers, entry.effectClass, &EffectListEntry::effectClass) == headers.end()) {
        headers.push_back({0, 0, entry.effectClass, 0, closedHeader, closedHeader,
                           nameOfClass(entry.effectClass, effects)});
      }
      rows.push_back(entry);
    }
    const auto byName = [](const EffectListEntry& a, const EffectListEntry& b) {
      return isBefore(a.name, b.name);
    };
    std::ranges::stable_sort(headers, byName);
    std::ranges::stable_sort(rows, byName);
    std::int32_t group = 0;
    for (EffectListEntry& header : headers) {
      // The place is kept as an index because push_back can move the vector's storage, which would
      // make a reference to the header invalid.
      const std::size_t place = record.entries.size();
      record.entries.push_back(header);
      // The rows were sorted as a whole, so picking those of one class in order leaves them sorted
      // within the group.
      for (EffectListEntry& row : rows) {
        if (row.effectClass != header.effectClass) continue;
        row.group = group;
        record.entries.push_back(row);
      }
      record.entries[place].group = static_cast<std::int32_t>(record.entries.size() - place - 1);
      ++group;
    }
    return noErr;
  });
}

// Fills the list with the visible rows. A cell holds the index of its entry, not its name, so rows
// can come and go without touching the entries. Groups start closed, except one that contains the
// chosen effect.
void showEntries(StandardParameterDialogRecord& record) {
  const OSType chosen = effectOf(record.parameters);
  // What is not installed here is in no row, and stays the film's effect unless the user chooses another one.
  const bool isKnown =
      !chosen || std::ranges::find(record.entries, chosen, &EffectListEntry::type) != record.entries.end();
  std::vector<std::int32_t> rows;
  std::int16_t selected = 0;
  for (std::size_t i = 0; i < record.entries.size(); ++i) {
    EffectListEntry& entry = record.entries[i];
    rows.push_back(static_cast<std::int32_t>(i));
    if (entry.kind == noEffectEntry) continue;
    // Here the entry is always a header, since the inner loop moves i past the rows of its group.
    const auto first = record.entries.begin() + static_cast<std::ptrdiff_t>(i) + 1,
               last = first + entry.group;
    const bool opens = chosen && std::find_if(first, last, [&](const EffectListEntry& each) {
                                   return each.type == chosen;
                                 }) != last;
    if (opens) entry.kind = entry.drawnKind = openHeader;
    // i advances with each even in a closed group; otherwise the outer loop would take the hidden
    // rows for headers.
    for (auto each = first; each != last; ++each, ++i) {
      if (!opens) continue;
      // The size before push_back is the number of the row to come: after the entry for no effect,
      // a header and one effect it is 3. The test for 0 keeps the first match.
      if (each->type == chosen && selected == 0) selected = static_cast<std::int16_t>(rows.size());
      rows.push_back(static_cast<std::int32_t>(each - record.entries.begin()));
    }
  }
  LAddRow(static_cast<std::int16_t>(rows.size()), 0, record.list);
  for (std::size_t row = 0; row < rows.size(); ++row)
    LSetCell(&rows[row], sizeof rows[row], {static_cast<std::int16_t>(row), 0}, record.list);
  // With no effect chosen this is row 0, which is the entry for no effect if the list has one.
  if (isKnown) LSetSelect(true, {selected, 0}, record.list);
  LAutoScroll(record.list);
}
