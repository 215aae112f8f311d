// Telling the file that a media's data lay in from others of its name: cameras call many films alike.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "host/files.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "kinemo/types.h"

// What a film still knows of a file that is gone.
struct FormerData {
  std::uint64_t end = 0;  // of the last sample; 0: there are none
  // Of the first ones, sorted. None where all have one size, as in plain sound: they lie alike in every file.
  std::vector<std::uint64_t> ends;
};

// The media itself, and all others of its movie that know their data by the same name, or did when somebody began to look
// for that.
std::vector<DataUser> usersOfName(Media media, std::int16_t dataRefIndex);
// What the first one has there, and those others whose clip may be in this file: several clips can have had one name.
FormerData formerData(const std::vector<DataUser>& users, const FSSpec& file);

// While one lives, this thread looks only once through the samples of a media, which may lie in hundreds of files.
// Whoever changes one meanwhile says so.
class FormerDataOfAll {
 public:
  explicit FormerDataOfAll(Movie movie);
  ~FormerDataOfAll();
  FormerDataOfAll(const FormerDataOfAll&) = delete;
  FormerDataOfAll& operator=(const FormerDataOfAll&) = delete;

  const FormerData& find(Media media, std::int16_t dataRefIndex);
  // See usersOfName and followClip.
  std::vector<DataUser> usersOfName(Media media, std::int16_t dataRefIndex) const;
  bool followClip(Media media, std::int16_t dataRefIndex, const FSSpec& file);

 private:
  struct NamedData {
    std::string name;
    DataUser user;
  };
  std::vector<NamedData> names_;
  std::map<Media, std::map<std::int16_t, FormerData>> media_;
  // The answers, by files: each clip is asked for several times.
  std::map<std::string, std::map<std::pair<Media, std::int16_t>, bool>> followed_;
  FormerDataOfAll* outer_;
};

// 0 when it is not there.
std::uint64_t sizeOfFile(const FSSpec& file);

// Whether the file has samples at these places. A film that was saved again has them, unless its data was written anew: then
// what plays it would find no sample there either.
Likeness compareWithFormer(const FormerData& former, const FSSpec& file);

// For a clip whose marks are not at their places: where another program has written its file anew, and all of its data lies
// elsewhere in it, the media reads it there from now on, and so do the clip's other tracks. False when it is another clip.
bool followClip(Media media, std::int16_t dataRefIndex, const FSSpec& file);
