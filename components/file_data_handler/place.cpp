/*
 * Turns aliases, places and "file:" URLs into one another. A Place is the common form for a file
 * that may not exist yet: its folder has to be there, only the item itself may be missing. URLs
 * are made by way of it, and read by way of it when they lead to no existing item, while findFile
 * is for files that do exist and may correct the alias it is given.
 */
#include "place.h"

#include <cstring>

#include "host/handle_contents.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/errors.h"

namespace {

using URL = Owned<MRURLRef>;

URL urlOfPlace(const Place& place) {
  const URL folder(MRURLCreateFromFSRef(nullptr, &place.folder));
  const Owned<MRStringRef> name(MRStringCreateWithCharacters(nullptr, place.name.unicode, place.name.length));
  return URL(folder && name ? MRURLCreateCopyAppendingPathComponent(nullptr, folder, name, false) : nullptr);
}

// The folder that the URL's item lies in, which must exist, and the item's name.
OSErr placeOfURL(MRURLRef url, Place* place) {
  const URL folder(MRURLCreateCopyDeletingLastPathComponent(nullptr, url));
  const Owned<MRStringRef> name(MRURLCopyLastPathComponent(url));
  if (!folder || !name || !MRURLGetFSRef(folder, &place->folder)) return unresolvedDataRef;
  const MRIndex length = MRStringGetLength(name);
  // The length counts UTF-16 units, and HFSUniStr255 has room for 255, so a longer name would run
  // past the array.
  if (length < 1 || length > 255) return unresolvedDataRef;
  place->name.length = static_cast<std::uint16_t>(length);
  MRStringGetCharacters(name, {0, length}, place->name.unicode);
  return noErr;
}

}  // namespace

OSErr findFile(const FSRef* from, Handle alias, FSRef* file) {
  std::int16_t count = 1;
  bool isElsewhere = false;
  const OSErr error = FSMatchAlias(from, searchNearby | searchRelativeFirst, alias, &count, file,
                                   &isElsewhere, nullptr, nullptr);
  // The file is found by now, so a failed update of the alias does not count.
  if (error == noErr && isElsewhere) FSUpdateAlias(from, file, alias, nullptr);
  return error;
}

OSErr findPlace(Handle alias, Place* place) {
  FSSpec file;
  OSErr error = ResolveAlias(nullptr, alias, &file, nullptr);
  // With fnfErr the volume and folder are filled in all the same, and no more is needed here.
  if (error != noErr && error != fnfErr) return error;
  error = FSMakeFolderRef(file.volume, file.folder, &place->folder);
  return error != noErr ? error : FSCopyAliasInfo(alias, &place->name, nullptr, nullptr, nullptr);
}

OSErr aliasOfPlace(const Place& place, Handle* alias) {
  const OSErr error =
      FSNewAliasMinimalUnicode(&place.folder, place.name.length, place.name.unicode, alias, nullptr);
  // fnfErr says that the item is missing, but the alias was made.
  return error == fnfErr ? noErr : error;
}

OSErr aliasFromURL(const FSRef* from, Handle url, Handle* alias) {
  if (!url || !*url) return paramErr;
  const std::size_t length = textUpToZeroIn(url).size();
  if (length > INT32_MAX) return paramErr;
  const URL base(from ? MRURLCreateFromFSRef(nullptr, from) : nullptr);
  const URL whole(MRURLCreateWithBytes(nullptr, *url, static_cast<MRIndex>(length), encodingASCII, base));
  const Owned<MRStringRef> scheme(whole ? MRURLCopyScheme(whole) : nullptr);
  // A relative URL has the scheme of its base, so without `from` it has none and ends here.
  // "FILE:" passes as well.
  if (!scheme || MRStringCompare(scheme, MRLiteral("file"), kMRCompareCaseInsensitive) != 0)
    return unresolvedDataRef;
  FSRef file;
  if (MRURLGetFSRef(whole, &file)) return FSNewAliasMinimal(&file, alias);
  Place place;
  const OSErr error = placeOfURL(whole, &place);
  return error != noErr ? error : aliasOfPlace(place, alias);
}

OSErr urlFromAlias(Handle alias, Handle* url) {
  Place place;
  if (const OSErr error = findPlace(alias, &place); error != noErr) return error;
  const URL made = urlOfPlace(place);
  if (!made) return memFullErr;
  // A URL's string is ASCII, so one byte for each character and one for the closing zero are
  // enough.
  const MRIndex room = MRStringGetLength(MRURLGetString(made)) + 1;
  OwnedHandle text(QRMemNewHandle(room));
  if (!text || !MRStringGetCString(MRURLGetString(made), *text, room, encodingASCII)) return memFullErr;
  *url = text.release();
  return noErr;
}
