// The data of a media: its data references, and the data handlers that read and write behind them.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "clip_marks.h"
#include "host/components.h"
#include "host/file_identity.h"
#include "host/files.h"
#include "host/memory.h"
#include "kinemo/own_plug_ins/named_files.h"
#include "kinemo/own_plug_ins/refused_data.h"
#include "kinemo/types.h"
#include "played_data.h"

class MediaData {
 public:
  // The references lie in the table, with the samples that they serve. The media are those that have this
  // data.
  MediaData(KMSampleTable table, const std::vector<Media>& media) : table_(table), media_(media) {}

  std::int16_t count() const { return static_cast<std::int16_t>(places_.size()); }
  // One that is there already is not added again.
  [[nodiscard]] OSErr add(Handle dataRef, OSType type, std::int16_t* index);
  [[nodiscard]] OSErr get(std::int16_t index, Handle* copy, OSType* type, std::uint32_t* attributes) const;
  // The same with the name that the data has now. Where the file has lost the clip, that is to be found where it was.
  [[nodiscard]] OSErr getCurrent(std::int16_t index, Handle* copy, OSType* type, std::uint32_t* attributes);
  [[nodiscard]] OSErr set(std::int16_t index, Handle dataRef, OSType type);
  [[nodiscard]] OSErr setAttributes(std::int16_t index, std::uint32_t attributes);
  // Whether the reference leads to the same place as this one.
  [[nodiscard]] OSErr isSame(std::int16_t index, Handle dataRef, OSType type, bool* same);
  // See kinemo/own_plug_ins/named_files.h.
  FileNaming naming(std::int16_t index) const;
  [[nodiscard]] OSErr setNaming(std::int16_t index, const FileNaming& naming);
  // What is stored of the file beside its marks: which it is, where the film knows it and has nothing but silence there yet; or
  // none, where there are marks although the film does not know it.
  std::optional<FileIdentity> newFile(std::int16_t index);
  // See kinemo/own_plug_ins/refused_data.h.
  [[nodiscard]] OSErr refuse(std::int16_t index, const RefusedData& data);
  RefusedData refused(std::int16_t index) const;
  // What the film that is being saved in this file has named there. False when it may have the data, or comes from
  // elsewhere.
  bool findRefused(std::int16_t index, const FSRef& file, OwnedHandle* dataRef, OSType* type) const;
  // Whether there is a file behind the alias that has so many bytes.
  bool isFileWith(std::int64_t size, Handle alias) const;

  // See kinemo/own_plug_ins/media_copies.h.
  bool needsCopy(std::int16_t index);
  [[nodiscard]] OSErr flush(std::int16_t index);
  [[nodiscard]] OSErr setCopies(std::int16_t index, Handle copies);
  Handle copies(std::int16_t index) const;
  [[nodiscard]] OSErr setStoredIn(std::int16_t index, std::optional<std::uint64_t> file);
  bool isStoredAsCopy(std::int16_t index) const;
  // Whether its name will do, also when that leads nowhere.
  bool isStoredByName(std::int16_t index) const;
  // For whoever reads the movie at once, perhaps in another program: a reference to a file becomes an alias
  // of that very file, and an address one of what it has now, whatever they have by then.
  void bind(std::int16_t index, OwnedHandle* dataRef, OSType* type);
  // For a reference that somebody gets who may read the data at any time: what lies in memory stays there.
  void keepInMemory(std::int16_t index);
  // Where what lies at an offset is stored: in the copy, if that counts now.
  std::int64_t storedPlace(std::int16_t index, std::int64_t offset) const;

  // Whether another clip lies there now, of which nothing is read: see kinemo/own_plug_ins/clip_marks.h.
  bool isOther(std::int16_t index);
  // Whether the file ends before the last sample.
  bool isCutShort(std::int16_t index);
  // The one answer to whether the film's data is there: it was found, and is still the same.
  bool isMissing(std::int16_t index);
  // Whether the file that is read was deleted, or another one has taken its place.
  bool hasNoName(std::int16_t index) const;
  // Before these questions: where the clip came back to its place as a new file, that is read from now on. This takes a while
  // where many are missing, so nobody does it for each picture. Whoever wants it whole also looks for what nobody plays.
  void lookForClip(std::int16_t index, bool isWhole = false);
  // Whether any of it has changed, also of what nobody plays.
  bool hasChanged(std::int16_t index);
  // Of the last sample that is needed for what the film plays.
  std::int64_t endOfPlayed(std::int16_t index);
  // Whether any was missing when it was asked last. Looks into no file.
  bool wasAnyMissing() const;
  bool wasAllMissing() const;
  Likeness compareWithFile(std::int16_t index, Handle alias);
  // See mediaDataHasMoved.
  [[nodiscard]] OSErr findMovedClip(std::int16_t index, MovedClip* clip);
  // Those that it has in its new place, by which it is known there. An error when it would not be.
  [[nodiscard]] OSErr getMovedMarks(std::int16_t index, const MovedClip& clip, ClipMarks* marks);
  void setMovedMarks(std::int16_t index, ClipMarks marks);
  // The next one behind an index, as far as anybody has noticed: see mediaClipIsLost.
  LostClip findLost(std::int16_t behind);
  // NULL for a place that there is not.
  ClipMarks* marks(std::int16_t index);
  // Where samples may be read. Of a clip of which only a part is still the same, all but what is played can be another one's.
  std::pair<std::int64_t, std::int64_t> stretchOfFilm(std::int16_t index);
  // Before the marks are stored: the clip is known by what is played of it also when its other parts are made anew.
  // All at once, since the film's edits are gone through for it. Where the marks lie in silence, looks for others: otherwise
  // nobody could tell when the clip lies elsewhere in its file.
  void markPlayed(const std::vector<std::int16_t>& indexes);

  // Files that are there stay the media's, also when they are renamed before anything is read, and so does memory that
  // goes with its last reader.
  void holdFiles();
  void holdFile(std::int16_t index);

  // The data handler, which is opened when it is first needed, if the movie may use the data. It stays the
  // media's.
  [[nodiscard]] OSErr handler(std::int16_t index, ComponentInstance* instance);
  bool isOpen(std::int16_t index) const;
  // Lets the instance serve the data reference, and takes it over when that succeeds.
  [[nodiscard]] OSErr setHandler(std::int16_t index, ComponentInstance instance);

  [[nodiscard]] OSErr beginEdits(std::int16_t index);
  [[nodiscard]] OSErr endEdits(std::int16_t index);
  [[nodiscard]] OSErr append(std::int16_t index, const void* bytes, std::uint32_t size, std::int64_t* offset);
  // Waits until the data is there.
  [[nodiscard]] OSErr read(std::int16_t index, std::int64_t offset, void* bytes, std::uint32_t size);
  // Whether a stretch is here, without waiting: noErr; dataStillArriving while it is on its way; any other
  // error when it will never come. Whoever plays asks before reading. Handlers that cannot tell have it.
  [[nodiscard]] OSErr availability(std::int16_t index, std::int64_t offset, std::int64_t size);
  // Whether any of it has come: noErr; dataStillArriving; or why it does not. Unlike the others this hurries no
  // server.
  [[nodiscard]] OSErr hasBegun(std::int16_t index);
  // Whether there will never be so much of it, as far as is known now.
  bool endsBefore(std::int16_t index, std::int64_t size);
  // How often a file has got longer after something was wanted from behind its end, as while it is copied, or has its film
  // again.
  int timesGrown();
  // Only what will never come is an error. For whoever makes room for it and waits, or needs other data first: no
  // server is asked for what is on its way.
  [[nodiscard]] OSErr willCome(std::int16_t index, std::int64_t offset, std::int64_t size);

 private:
  struct Place {
    std::uint32_t attributes = 0;
    FileNaming naming;
    OwnedInstance handler;
    bool isRead = false;
    std::int64_t arrived = 0;    // so many bytes are known to be there
    std::int64_t missedAt = -1;  // how long it was when something behind its end was wanted; -1: never
    OwnedHandle copies;
    std::optional<std::uint64_t> storedIn;
    OwnedHandle refused;  // the data reference that the film had
    OSType refusedType = 0;
    FileIdentity film;
    ClipMarks marks;
    std::optional<std::uint64_t> lostIn;  // the change of the file with which the clip was lost last
    std::uint64_t lostAt = 0;             // when somebody noticed that
    bool isLookedInto = false;            // for where the clip lies now
    bool isMissing = false;               // as it was found last
    std::uint32_t timesMissed = 0;        // when it was read
  };
  // Data that was not found, or that a policy refused, is left alone.
  [[nodiscard]] OSErr usableHandler(std::int16_t index, ComponentInstance* instance);
  [[nodiscard]] OSErr readableHandler(std::int16_t index, ComponentInstance* instance);
  [[nodiscard]] OSErr openFound(Handle dataRef, OSType type, ComponentInstance* instance) const;
  [[nodiscard]] OSErr open(Handle dataRef, OSType type, ComponentInstance* instance) const;
  // Of the film that the media belong to; NULL when they are of none.
  Movie movie() const;
  // The reference to a file, as the film finds it from where it lies now. False for other data.
  bool getFile(std::int16_t index, OwnedHandle* dataRef, OSType* type) const;
  // Whether a file has another clip for the film's other tracks that play this one.
  bool isOtherForOthers(std::int16_t index, ComponentInstance file) const;
  // Whether the clip was missing, and was found where it belongs.
  bool takeBack(std::int16_t index, bool isWhole = false);
  void takeBackFrom(Handle dataRef);
  // Whether what the film plays has changed, or is no longer in the file.
  bool hasLostClip(std::int16_t index);
  // The marks of what the film plays there; NULL when it plays nothing.
  const ClipMarks* playedPart(std::int16_t index);
  // The same in two steps, for many: the first one goes through all edits.
  void findPlayedParts();
  const ClipMarks* foundPart(std::int16_t index) const;
  // The one behind that which was looked for last; 0: none is.
  std::int16_t nextMissing() const;
  // Another handler: nothing is known of its data.
  static void serve(Place& place, ComponentInstance instance);
  // NULL for a place that there is not. 0 counts as the first.
  const Place* place(std::int16_t index) const;
  Place* place(std::int16_t index) { return const_cast<Place*>(std::as_const(*this).place(index)); }

  KMSampleTable table_;
  const std::vector<Media>& media_;
  std::vector<Place> places_;
  std::vector<ClipMarks> playedParts_;  // as they were when somebody asked last, for
  std::vector<PlayedTime> playedTimes_;
  std::int64_t samplesThen_ = 0;
  int timesGrown_ = 0;
  std::int16_t lookedFor_ = 0;  // one missing clip is looked for in each turn
};
