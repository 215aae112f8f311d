// What a film says of itself, as other players show it: its title and other texts, its date, its cover and its chapters.
#pragma once

#include <host/clock.h>

#include <ctime>
#include <string>
#include <utility>

#include "mp4_file.h"

// Texts can be there in several languages. What is for all of them is in the user data.
inline KMMetaDataItem findCommonItem(KMMetaDataContext metaData, OSType key) {
  KMMetaDataItem item = 0;
  for (const OSType storage : {'udta', 'tnrs', 'mdta'}) {
    if (KMMetaDataGetNextItem(metaData, storage, 0, 'comn', &key, sizeof key, &item) == noErr) return item;
  }
  return 0;
}

// When it was made, in universal time, as in "2024-07-05T10:11:12Z"; empty where nobody knows.
inline std::string dateOf(Movie film) {
  constexpr std::time_t from1904To1970 = 2'082'844'800;
  std::uint32_t seconds = GetMovieCreationTime(film);
  if (seconds == 0 || ConvertLocalTimeToUTC(seconds, &seconds) != noErr) return "";
  const std::time_t time = std::time_t{seconds} - from1904To1970;
  std::tm parts{};
  char text[32] = {};
  if (gmtime_r(&time, &parts)) std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &parts);
  return text;
}

inline void tellAbout(Movie film, MP4File& file) {
  Owned<KMMetaDataContext> metaData;
  easy::check(KMCopyMovieMetaData(film, metaData.out()));
  constexpr std::pair<OSType, const char*> texts[] = {
      {'name', "title"},     {'arts', "artist"},  {'albm', "album"},       {'comp', "composer"},
      {'cprt', "copyright"}, {'cmmt', "comment"}, {'desc', "description"}, {'genr', "genre"}};
  for (const auto& [key, name] : texts) {
    const KMMetaDataItem item = findCommonItem(metaData, key);
    Owned<MRTypeRef> value;
    if (item && KMMetaDataCopyItemValueAsMRType(metaData, &item, value.out()) == noErr &&
        MRGetTypeID(value) == MRStringGetTypeID())
      file.addText(name, easy::utf8Of(static_cast<MRStringRef>(value.get())));
  }
  // Albums of photos and films are in the order of these dates.
  if (const std::string date = dateOf(film); !date.empty()) file.addText("creation_time", date);
  if (const KMMetaDataItem cover = findCommonItem(metaData, 'artw')) {
    std::uint32_t size = 0;
    easy::check(KMMetaDataGetItemValue(metaData, cover, nullptr, 0, &size));
    std::string picture(size, '\0');
    easy::check(KMMetaDataGetItemValue(metaData, cover, picture.data(), size, nullptr));
    file.addCover(picture);
  }
  // In these files a chapter begins where the one before it ends. So one without a name lies where the film has none.
  const TimeScale scale = GetMovieTimeScale(film);
  TimeValue end = 0;
  for (const easy::Chapter& chapter : easy::chaptersOf(film)) {
    if (chapter.start - end > scale / 10) file.addChapter({"", end, chapter.start}, scale);
    file.addChapter(chapter, scale);
    end = chapter.end;
  }
}
