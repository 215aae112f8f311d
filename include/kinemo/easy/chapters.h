// The chapters of a movie.
#pragma once

#include <string>
#include <vector>

#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/easy/errors.h"

namespace easy {

struct Chapter {
  std::string name;
  TimeValue start, end;  // in the movie's time scale
};

inline std::vector<Chapter> chaptersOf(Movie movie) {
  Owned<MRArrayRef> all;
  std::vector<Chapter> chapters;
  if (KMGetMovieProperty(movie, 'chap', 'clst', sizeof(MRArrayRef), all.out(), nullptr) != noErr)
    return chapters;
  for (MRIndex i = 0; i < MRArrayGetCount(all); ++i) {
    const auto chapter = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(all, i));
    const auto timeOf = [&](MRStringRef key) {
      TimeValue time = 0;
      MRNumberGetValue(static_cast<MRNumberRef>(MRDictionaryGetValue(chapter, key)), kMRNumberSInt32, &time);
      return time;
    };
    chapters.push_back({utf8Of(static_cast<MRStringRef>(MRDictionaryGetValue(chapter, MRLiteral("Name")))),
                        timeOf(MRLiteral("StartTime")), timeOf(MRLiteral("EndTime"))});
  }
  return chapters;
}

}  // namespace easy
