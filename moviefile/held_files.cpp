/*
 * Asks media handlers about the data behind their data references, and carries such data over to
 * other media. The free functions read and set private properties of a handler; where a question
 * gets no answer, the value put in beforehand stands, such as false, 0 or unknown. HeldFiles notes
 * the data references of a movie when it is made and opens readers of its own for those it can.
 * giveTo and refuseTo later pass them to media with the same track number and index.
 */
#include "moviefile/held_files.h"

#include <algorithm>

#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/media_data.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/own_plug_ins/media_copies.h"
#include "movie/records.h"
#include "moviefile/files/each_data_ref.h"

std::int32_t dataSourceOf(ComponentInstance data) {
  std::int32_t source = 0;
  const ComponentResult result =
      KMGetComponentProperty(data, 'dhlr', dataHandlerSource, sizeof source, &source, nullptr);
  return result == noErr ? source : 0;
}
std::int32_t dataSourceOf(ComponentInstance media, std::int16_t index) {
  OSType type = 0;
  ComponentInstance data = nullptr;
  // Only data named by an alias or a URL is asked for its source; other kinds give 0, which stands
  // for none.
  const bool isKnown = MediaGetDataRefBlob(media, index, nullptr, &type, nullptr) == noErr &&
                       (type == 'alis' || type == 'url ') &&
                       MediaGetDataHandler(media, index, &data) == noErr;
  return isKnown ? dataSourceOf(data) : 0;
}

static OSErr readFrom(ComponentInstance data, std::int32_t source) {
  return static_cast<OSErr>(KMSetComponentProperty(data, 'dhlr', dataHandlerSource, sizeof source, &source));
}
OSErr readFromSource(ComponentInstance media, std::int16_t index, std::int32_t source) {
  ComponentInstance data = nullptr;
  const auto error = static_cast<OSErr>(MediaGetDataHandler(media, index, &data));
  return error != noErr ? error : readFrom(data, source);
}

bool isOtherData(ComponentInstance media, std::int16_t index) {
  bool isOther = false;
  MediaGetPrivateInfo(media, mediaDataIsOther, index, &isOther);
  return isOther;
}
std::uint32_t dataAttributesOf(ComponentInstance media, std::int16_t index) {
  isOtherData(media, index);  // which looks for it
  std::uint32_t attributes = 0;
  MediaGetDataRefBlob(media, index, nullptr, nullptr, &attributes);
  return attributes;
}
OSErr openDataOf(ComponentInstance media, std::int16_t index, ComponentInstance* data) {
  if (isOtherData(media, index)) return unresolvedDataRef;
  const auto error = static_cast<OSErr>(MediaGetDataHandler(media, index, data));
  return error == noErr ? static_cast<OSErr>(DataHOpenForRead(*data)) : error;
}

Likeness likenessOfFile(ComponentInstance media, std::int16_t index, Handle alias) {
  FileLikeness file{alias, Likeness::unknown};
  MediaGetPrivateInfo(media, mediaFileLikeness, index, &file);
  return file.answer;
}
static OwnedHandle marksOf(ComponentInstance media, std::int16_t index) {
  OwnedHandle marks;
  MediaGetPrivateInfo(media, mediaDataMarks, index, marks.out());
  return marks;
}
void shareMarks(ComponentInstance from, std::int16_t index, ComponentInstance to, std::int16_t there) {
  // A media without marks leaves those at the target as they are.
  if (const OwnedHandle marks = marksOf(from, index); Handle{marks})
    MediaSetPrivateInfo(to, mediaDataMarks, there, Handle{marks});
}

bool hasLostClip(ComponentInstance media, std::int16_t index) {
  bool isCutShort = false;
  MediaGetPrivateInfo(media, mediaDataIsCutShort, index, &isCutShort);
  // For a clip that is cut short, isOtherData is not asked, so its search does not take place
  // either.
  return isCutShort || isOtherData(media, index);
}
bool hasChangedClip(ComponentInstance media, std::int16_t index) {
  isOtherData(media, index);  // which looks for it
  bool isIt = false;
  MediaGetPrivateInfo(media, mediaDataHasChanged, index, &isIt);
  return isIt;
}
// Two clips that have both stayed unchanged count as the same without a look at their marks; if
// just one has changed, they differ.
bool haveSameClip(ComponentInstance a, std::int16_t index, ComponentInstance b, std::int16_t there) {
  const bool hasOneChanged = hasChangedClip(a, index);
  if (hasOneChanged != hasChangedClip(b, there)) return false;
  if (!hasOneChanged) return true;
  const OwnedHandle marks = marksOf(a, index), others = marksOf(b, there);
  bool isAnySame = false;
  for (const ClipMark& mark : rowsIn<const ClipMark>(marks)) {
    for (const ClipMark& other : rowsIn<const ClipMark>(others)) {
      // Only marks with the same start and size can be compared. One such pair that differs
      // settles it, and without any such pair the clips count as different.
      if (other.start != mark.start || other.size != mark.size) continue;
      if (other.all != mark.all) return false;
      isAnySame = true;
    }
  }
  return isAnySame;
}

std::vector<bool> playedDataOf(ComponentInstance media) {
  std::int16_t count = 0;
  MediaGetDataRefBlobCount(media, &count);
  // All data counts as played unless the handler says otherwise, and a count below zero gives an
  // empty list.
  std::vector<bool> played(static_cast<std::size_t>(std::max<std::int16_t>(count, 0)), true);
  MediaGetPrivateInfo(media, mediaDataIsPlayed, 0, &played);
  return played;
}

RefusedData refusedDataOf(ComponentInstance media, std::int16_t index) {
  RefusedData refused{};
  MediaGetPrivateInfo(media, mediaDataIsRefused, index, &refused);
  return refused;
}

// For another movie. What is a film's own file is no place for what that gets.
static FileNaming namingOf(ComponentInstance media, std::int16_t index) {
  FileNaming naming;
  std::uint32_t attributes = 0;
  MediaGetPrivateInfo(media, mediaFileNaming, index, &naming);
  MediaGetDataRefBlob(media, index, nullptr, nullptr, &attributes);
  naming.isByFilm |= (attributes & dataRefIsSelfReference) != 0;
  return naming;
}
void copyNaming(ComponentInstance from, std::int16_t index, ComponentInstance to, std::int16_t there) {
  const FileNaming naming = namingOf(from, index);
  MediaSetPrivateInfo(to, mediaFileNaming, there, &naming);
}

// Refused references are kept without a reader, so that refuseTo can pass them on. The others are
// kept only if a reader could be set up for them; one with neither a source nor the type 'hndl' is
// left out.
HeldFiles::HeldFiles(Movie movie) {
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    const ComponentInstance handler = (*media)->handler;
    File file{(*(*media)->track)->trackID, index, dataSourceOf(handler, index), {}, {}, 0};
    if (const RefusedData refused = refusedDataOf(handler, index); refused.dataRef) {
      Handle name = refused.dataRef;
      // QRMemHandToHand puts a copy in place of the handle, so the file owns its own and the
      // handler's stays untouched.
      if (QRMemHandToHand(&name) != noErr) return;
      file.dataRef.reset(name);
      file.type = refused.type;
      file.refusedFilm = refused.filmFile;
      files_.push_back(std::move(file));
      return;
    }
    file.naming = namingOf(handler, index);
    ComponentInstance data = nullptr;
    ComponentDescription kind{};
    // The steps build on each other, and the first failure ends them. The component to open is
    // taken from flagsMask; the new reader then gets the same source or, for data in a handle, the
    // same data reference.
    const bool isHeld =
        MediaGetDataRefBlob(handler, index, file.dataRef.out(), &file.type, nullptr) == noErr &&
        (file.source != 0 || file.type == 'hndl') && MediaGetDataHandler(handler, index, &data) == noErr &&
        GetComponentInfo(data, &kind, nullptr) == noErr &&
        OpenAComponent(Word(kind.flagsMask).to<Component>(), file.reader.out()) == noErr &&
        (file.source != 0 ? readFrom(file.reader, file.source)
                          : DataHSetDataRef(file.reader, Handle{file.dataRef})) == noErr;
    if (isHeld) files_.push_back(std::move(file));
  });
}

// Matches by track number and index, not by the Media itself, so it also serves another movie
// whose tracks have the same numbers. The media must belong to a track.
const HeldFiles::File* HeldFiles::find(Media media, std::int16_t index) const {
  const std::int32_t trackID = (*(*media)->track)->trackID;
  const auto file = std::ranges::find_if(
      files_, [&](const File& each) { return each.trackID == trackID && each.index == index; });
  return file == files_.end() ? nullptr : &*file;
}

bool HeldFiles::refuseTo(Media media, std::int16_t index) const {
  const File* const file = find(media, index);
  // References that were refused without the number of a film are not passed on.
  if (!file || file->refusedFilm.number == 0) return false;
  const RefusedData refused{file->dataRef, file->type, nullptr, 0, file->refusedFilm};
  return MediaSetPrivateInfo((*media)->handler, mediaDataIsRefused, index, &refused) == noErr;
}

bool HeldFiles::giveTo(Media media, std::int16_t index) const {
  const File* const file = find(media, index);
  const ComponentInstance handler = (*media)->handler;
  // Data in a handle is held without a source, so it is not given here.
  if (!file || file->source == 0) return false;
  MediaSetPrivateInfo(handler, mediaFileNaming, index, &file->naming);
  // Read before the data reference is replaced, so that the marks put back are those the media
  // had. They go back even when the giving fails.
  const OwnedHandle marks = marksOf(handler, index);
  // The source comes second, as it is set on the data handler that belongs to the new reference.
  const bool isGiven = MediaSetDataRefBlob(handler, index, file->dataRef, file->type) == noErr &&
                       readFromSource(handler, index, file->source) == noErr;
  if (Handle{marks})
    MediaSetPrivateInfo(handler, mediaDataMarks, index, Handle{marks});  // it is the same clip
  return isGiven;
}
