// The titles of a movie. It can have one for each language.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "kinemo/easy/errors.h"

namespace easy {

// Lists, adds and replaces the names in a movie's metadata, which is fetched once and released at
// the end. Listing and replacing walk the same items through next(), and replacing falls back on
// add() where there is none.
struct Title {
  std::string text, language;  // the language as in "de" or "en_US", empty for any
};

class Titles {
 public:
  explicit Titles(Movie movie) { check(KMCopyMovieMetaData(movie, &metaData_)); }
  ~Titles() { KMMetaDataRelease(metaData_); }
  Titles(const Titles&) = delete;
  Titles& operator=(const Titles&) = delete;

  std::vector<Title> all() const {
    std::vector<Title> titles;
    // 0 both starts the walk and ends it.
    for (KMMetaDataItem item = 0; (item = next(item));) {
      std::uint32_t size = 0;
      // The first call only asks for the size, the second fills the text.
      KMMetaDataGetItemValue(metaData_, item, nullptr, 0, &size);
      std::string text(size, '\0');
      KMMetaDataGetItemValue(metaData_, item, text.data(), size, nullptr);
      // One byte less is offered than there is, so a zero always ends it. Without the property it
      // stays empty: for any language.
      char language[16] = {};
      KMMetaDataGetItemProperty(metaData_, item, 'mdit', 'loc ', sizeof language - 1, language, nullptr);
      const std::string_view undetermined = "und";
      titles.push_back({text, language == undetermined ? "" : language});
    }
    return titles;
  }

  // Other programs know the one that is for any language.
  void add(const Title& title) {
    const bool isForAll = title.language.empty();
    KMMetaDataItem item = 0;
    check(KMMetaDataAddItem(metaData_, isForAll ? 'udta' : 'mdta', 'comn', &key, sizeof key,
                            title.text.data(), static_cast<std::uint32_t>(title.text.size()), metaDataUTF8,
                            &item));
    if (isForAll) return;
    // The ending zero is counted too: "de" takes 3 bytes.
    if (KMMetaDataSetItemProperty(metaData_, item, 'mdit', 'loc ',
                                  static_cast<std::uint32_t>(title.language.size() + 1),
                                  title.language.c_str()) == noErr)
      return;
    // Otherwise a refused language would leave a title without one behind.
    KMMetaDataRemoveItem(metaData_, item);
    throw std::runtime_error("\u201c" + title.language +
                             "\u201d is no language. Write it as in \u201cde\u201d or \u201cen_US\u201d.");
  }

  // Each that is there becomes this one, wherever programs look for it.
  void replace(const std::string& text) {
    // Only the texts change, the languages stay. If one fails, those before it have changed
    // already.
    KMMetaDataItem item = next(0);
    if (!item) return add({text, ""});
    for (; item; item = next(item))
      check(KMMetaDataSetItem(metaData_, item, text.data(), static_cast<std::uint32_t>(text.size()),
                              metaDataUTF8));
  }

 private:
  static constexpr OSType key = 'name';

  // An error looks like the end of the items.
  KMMetaDataItem next(KMMetaDataItem item) const {
    return KMMetaDataGetNextItem(metaData_, 0, item, 'comn', &key, sizeof key, &item) == noErr ? item : 0;
  }

  KMMetaDataContext metaData_ = nullptr;
};

}  // namespace easy
