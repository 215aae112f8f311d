// Telling the file that a media's data lay in from others of its name: cameras call many films alike.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "host/files.h"
#include "kinemo/types.h"

// Samples of one size that lie side by side.
struct SamplesInFile {
  std::uint64_t start, end;
  std::uint64_t size;  // of each
  OSType format;
};

// What a film still knows of a file that is gone: where its samples lay there.
struct FormerData {
  std::uint64_t end = 0;  // of the last one; 0: there are none
  // Of the first ones, sorted. None where all have one size, as in plain sound: they lie alike in every file.
  std::vector<std::uint64_t> ends;
  std::vector<SamplesInFile> samples;  // the first ones, by their starts
};

// Of the data that the media has there, and of all others of its movie that refer to the same: with an open file, only of
// those that read it.
FormerData formerData(Media media, std::int16_t dataRefIndex, std::int32_t file = 0);

// While one lives, this thread looks only once through the samples of a media, which may lie in hundreds of files.
// No media may change meanwhile.
class FormerDataOfAll {
 public:
  FormerDataOfAll();
  ~FormerDataOfAll();
  FormerDataOfAll(const FormerDataOfAll&) = delete;
  FormerDataOfAll& operator=(const FormerDataOfAll&) = delete;

  const FormerData& find(Media media, std::int16_t dataRefIndex);

 private:
  std::map<Media, std::map<std::int16_t, FormerData>> media_;
  FormerDataOfAll* outer_;
};

// 0 when it is not there.
std::uint64_t sizeOfFile(const FSSpec& file);

enum class Likeness { other, unknown, same };

// Whether the file has samples at these places. A film that was saved again has them, unless its data was
// written anew: then what plays it would find no sample there either.
Likeness compareWithFormer(const FormerData& former, const FSSpec& file);

// The same for the very file that had the samples: whether it has others in their place. It may have lost some of them, as
// when a track was taken out: their data is still there.
Likeness compareInPlace(const FormerData& former, const FSSpec& file);
void KMCompareMediaFile_priv(Media media, std::int16_t dataRefIndex, bool* isOther);
