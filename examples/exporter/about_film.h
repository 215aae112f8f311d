// What a film says of itself, as other players show it: its title and other texts, its cover and its chapters.
#pragma once

#include "mp4_file.h"

class AboutFilm {
 public:
  explicit AboutFilm(Movie film) : film_(film) { easy::check(KMCopyMovieMetaData(film, &metaData_)); }
  ~AboutFilm() { KMMetaDataRelease(metaData_); }
  AboutFilm(const AboutFilm&) = delete;
  AboutFilm& operator=(const AboutFilm&) = delete;

  void writeTo(MP4File& file) const {
    constexpr std::pair<OSType, const char*> texts[] = {
        {'name', "title"},     {'arts', "artist"},  {'albm', "album"},       {'comp', "composer"},
        {'cprt', "copyright"}, {'cmmt', "comment"}, {'desc', "description"}, {'genr', "genre"}};
    for (const auto& [key, name] : texts) {
      const KMMetaDataItem item = find(key);
      Owned<MRTypeRef> value;
      if (item && KMMetaDataCopyItemValueAsMRType(metaData_, &item, value.out()) == noErr &&
          MRGetTypeID(value) == MRStringGetTypeID())
        file.addText(name, easy::utf8Of(static_cast<MRStringRef>(value.get())));
    }
    if (const KMMetaDataItem cover = find('artw')) {
      std::uint32_t size = 0;
      easy::check(KMMetaDataGetItemValue(metaData_, cover, nullptr, 0, &size));
      std::string picture(size, '\0');
      easy::check(KMMetaDataGetItemValue(metaData_, cover, picture.data(), size, nullptr));
      file.addCover(picture);
    }
    for (const easy::Chapter& chapter : easy::chaptersOf(film_))
      file.addChapter(chapter, GetMovieTimeScale(film_));
  }

 private:
  // Texts can be there in several languages. What is for all of them is in the user data.
  KMMetaDataItem find(OSType key) const {
    KMMetaDataItem item = 0;
    for (const OSType storage : {'udta', 'tnrs', 'mdta'}) {
      if (KMMetaDataGetNextItem(metaData_, storage, 0, 'comn', &key, sizeof key, &item) == noErr) return item;
    }
    return 0;
  }

  const Movie film_;
  KMMetaDataContext metaData_ = nullptr;
};
