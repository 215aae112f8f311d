/*
 * Turns canonical paths into FSSpecs, and FSSpecs or pairs of folder and name back into paths. On
 * the way back the folder is found first, by volume and number, and then the item in it by name. A
 * cut name carries a number, which counts only when the item it leads to still yields the very
 * same name; otherwise the name is converted to a Linux one and joined to the folder.
 */
#include "host/files/specs.h"

#include "host/files/items.h"
#include "host/files/names.h"
#include "host/pascal_text.h"
#include "host/text/units.h"

namespace {

std::string_view textOf(const unsigned char* text) { return charactersOf(text); }

std::string_view romanNameOf(const Volume& volume, Str63 text) {
  romanName(volume.name, volume.root, text);
  return textOf(text);
}

// A cut name leads to the item whose number it has, when that item lies in the folder and is called so.
template <typename SameName>
bool findByNumber(const std::string& folder, std::int32_t number, SameName sameName, std::string* path) {
  const std::string known = number ? pathOfNumber(number) : std::string();
  // The number alone proves nothing: the item may lie in another folder or be called otherwise.
  // Then `path` stays untouched and the caller goes on with the name as it stands.
  if (known.empty() || folderOfPath(known) != folder || !sameName(known)) return false;
  *path = known;
  return true;
}

}  // namespace

void describePath(const std::string& canonical, FSSpec* spec) {
  describePath(canonical, volumeOfPath(canonical), spec);
}
void describePath(const std::string& canonical, const Volume& volume, FSSpec* spec) {
  *spec = {};
  spec->volume = volume.reference;
  if (canonical == volume.root) {
    // A root has no folder above it on its volume. pathOfSpec knows this value and finds the
    // volume by its name alone, without looking at the reference.
    spec->folder = parentOfRootFolder;
    romanNameOf(volume, spec->name);
    return;
  }
  const std::string folder = folderOfPath(canonical);
  // Items directly in the root get the fixed number, because pathOfFolder looks up only greater
  // ones with pathOfNumber.
  spec->folder = folder == volume.root ? rootFolder : numberOfPath(folder);
  romanName(lastPart(canonical), canonical, spec->name);
}

OSErr pathOfVolume(std::string_view name, std::string* path) {
  for (const Volume& volume : allVolumes()) {
    Str63 text;
    // When two volumes have the same name, the first in the list is found.
    if (romanNameOf(volume, text) != name) continue;
    *path = volume.root;
    return noErr;
  }
  return fnfErr;
}

OSErr pathOfFolder(std::int16_t volume, std::int32_t folder, std::string* path) {
  // Such a number leads to its folder by itself, so the volume is not compared with it.
  if (folder > rootFolder) {
    *path = pathOfNumber(folder);
    return path->empty() ? dirNFErr : noErr;
  }
  // Volume 0 with folder 0 is the current directory. Volume 0 with rootFolder is the root of the
  // boot volume, and any other volume with 0 or rootFolder is the root of that one.
  if (folder == 0 && volume == 0) return canonicalPath(".", path);
  if (folder != 0 && folder != rootFolder) return dirNFErr;
  for (const Volume& known : allVolumes()) {
    if (known.reference != (volume ? volume : bootVolume)) continue;
    *path = known.root;
    return noErr;
  }
  return dirNFErr;
}

OSErr pathOfSpec(const FSSpec& spec, std::string* path) {
  // The length byte can say up to 255, but there is room for 63 characters, so this comes before
  // anything reads the name.
  if (spec.name[0] > 63) return errNameTooLong;
  if (spec.folder == parentOfRootFolder) return pathOfVolume(textOf(spec.name), path);
  std::string folder;
  if (const OSErr error = pathOfFolder(spec.volume, spec.folder, &folder)) return error;
  // Without a name the spec means the folder itself.
  if (spec.name[0] == 0) {
    *path = folder;
    return noErr;
  }
  return pathInFolder(folder, textOf(spec.name), path);
}

OSErr pathInFolder(const std::string& folder, std::string_view name, std::string* path) {
  const std::int32_t number = numberInName(name);
  const auto sameName = [&](const std::string& candidate) {
    Str63 text;
    romanName(lastPart(candidate), candidate, text);
    return textOf(text) == name;
  };
  // Comes before the conversion, which would take a cut name literally and miss the item with the
  // longer name.
  if (findByNumber(folder, number, sameName, path)) return noErr;
  std::string last;
  if (const OSErr error = linuxName(name, &last)) return error;
  return canonicalPath(joinPath(folder, last), path);
}

OSErr pathInFolder(const FSRef& folder, std::size_t length, const UniChar* name, std::string* path) {
  const std::string parent = itemPath(folder);
  // No name at all is accepted only with length 0.
  if (parent.empty() || (!name && length)) return paramErr;
  std::string last;
  const OSErr error = linuxName(length, name, &last);  // a cut name may be one that no item can have
  const std::int32_t number = numberInName(last);
  const auto sameName = [&](const std::string& candidate) {
    HFSUniStr255 text;
    unicodeName(lastPart(candidate), candidate, &text);
    if (std::u16string_view(text.unicode, text.length) == std::u16string_view(name, length)) return true;
    // It may have come out of an FSSpec, where other names are cut.
    Str63 roman;
    std::string fromSpec;
    romanName(lastPart(candidate), candidate, roman);
    return linuxName(textOf(roman), &fromSpec) == noErr && fromSpec == last;
  };
  if (findByNumber(parent, number, sameName, path)) return noErr;
  // The error from the conversion counts only now, when the number has led to nothing.
  return error ? error : canonicalPath(joinPath(parent, last), path);
}

std::optional<std::u16string> nameBeforeCut(std::string_view name) {
  const std::int32_t number = numberInName(name);
  const std::string known = number ? pathOfNumber(number) : std::string();
  if (known.empty()) return {};
  Str63 cut;
  romanName(lastPart(known), known, cut);
  // No folder is known here to compare, so the item's present cut name has to be exactly the one
  // given.
  if (textOf(cut) != name) return {};
  HFSUniStr255 whole;
  unicodeName(lastPart(known), known, &whole);
  return std::u16string(whole.unicode, whole.length);
}
std::u16string textForUsers(std::string_view roman) { return nameBeforeCut(roman).value_or(unitsOf(roman)); }
