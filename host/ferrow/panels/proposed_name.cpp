#include "host/ferrow/panels/proposed_name.h"

#include <algorithm>
#include <new>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"

std::u16string unitsOf(MRStringRef text) {
  std::u16string units(static_cast<std::size_t>(text ? MRStringGetLength(text) : 0), u'\0');
  if (text) MRStringGetCharacters(text, {0, static_cast<MRIndex>(units.size())}, units.data());
  return units;
}

std::u16string ProposedName::meantBy(const std::string& text) const {
  if (text == shown_) return name_;
  const Owned<MRStringRef> all(
      MRStringCreateWithBytes(nullptr, text.data(), static_cast<MRIndex>(text.size()), encodingRoman, false));
  if (!all) throw std::bad_alloc();
  std::u16string meant = unitsOf(all);
  if (name_.size() != shown_.size()) return meant;
  const std::size_t most = std::min(shown_.size(), text.size());
  std::size_t before = 0, behind = 0;
  while (before < most && shown_[before] == text[before]) ++before;
  while (behind < most - before && shown_[shown_.size() - behind - 1] == text[text.size() - behind - 1])
    ++behind;
  std::copy_n(name_.begin(), before, meant.begin());
  std::copy_n(name_.rbegin(), behind, meant.rbegin());
  return meant;
}
