// The files that media read, here and from servers: which they are, and that they stay the same whatever
// becomes of their names.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "kinemo/own_plug_ins/named_files.h"
#include "kinemo/own_plug_ins/refused_data.h"
#include "kinemo/types.h"

// What a data handler reads, or a media (dataHandlerSource in kinemo/own_plug_ins/data_sources.h); 0 when
// that cannot be replaced, or is not known.
std::int32_t dataSourceOf(ComponentInstance data);
std::int32_t dataSourceOf(ComponentInstance media, std::int16_t index);
// Lets the media read that. Its data reference stays as it is.
[[nodiscard]] OSErr readFromSource(ComponentInstance media, std::int16_t index, std::int32_t source);

// Whether the media's file holds another clip by now, whether another file may have the media's, and the marks that tell
// this: see kinemo/own_plug_ins/clip_marks.h.
bool isOtherData(ComponentInstance media, std::int16_t index);
// What a media says of its data. Where that was not found, it is looked for once more: it can have come since.
std::uint32_t dataAttributesOf(ComponentInstance media, std::int16_t index);
Likeness likenessOfFile(ComponentInstance media, std::int16_t index, Handle alias);
void shareMarks(ComponentInstance from, std::int16_t index, ComponentInstance to, std::int16_t there);
// The same, or that the file ends before the clip does.
bool hasLostClip(ComponentInstance media, std::int16_t index);
// Whether any of it has changed, also where nobody plays that.
bool hasChangedClip(ComponentInstance media, std::int16_t index);
// Whether two media that read one file have the same clip: several may have lain there one after the other.
bool haveSameClip(ComponentInstance a, std::int16_t index, ComponentInstance b, std::int16_t there);
// For each data reference whether the track plays samples that lie there, or none are known yet. A film can name thousands
// of places that nothing plays from.
std::vector<bool> playedDataOf(ComponentInstance media);
// Lets a data reference of one media be named by whoever has named that of the other.
void copyNaming(ComponentInstance from, std::int16_t index, ComponentInstance to, std::int16_t there);
// What the media keeps of data that its movie may not use; the data reference is NULL for all other data.
RefusedData refusedDataOf(ComponentInstance media, std::int16_t index);
// For whoever copies samples past the media: the data handler, open for reading. unresolvedDataRef when they are not there
// any more.
[[nodiscard]] OSErr openDataOf(ComponentInstance media, std::int16_t index, ComponentInstance* data);

// The files of a movie that was stored by their names. They stay open for those who read what was stored, so
// that these find what was there at that time. Memory stays, too.
class HeldFiles {
 public:
  explicit HeldFiles(Movie movie);

  // Lets a media of the movie that is being read have its file. False when there is none for it.
  bool giveTo(Media media, std::int16_t index) const;
  // The same for what the stored movie was refused.
  bool refuseTo(Media media, std::int16_t index) const;

 private:
  struct File {
    std::int32_t trackID;
    std::int16_t index;
    std::int32_t source;   // 0: in memory
    OwnedInstance reader;  // holds it
    OwnedHandle dataRef;
    OSType type;
    FileIdentity refusedFilm = {};  // which has the name of data that was refused
    FileNaming naming = {};
  };
  const File* find(Media media, std::int16_t index) const;
  std::vector<File> files_;
};
