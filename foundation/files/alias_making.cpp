// New aliases, and what is known of the volumes that they lead to.
#include <cstddef>

#include "foundation/alias_conversions.h"
#include "foundation/aliases.h"
#include "foundation/app_globals.h"
#include "foundation/open_forks.h"
#include "host/memory.h"

namespace {

// The item does not exist: name it in its folder.
OSErr newAliasOfMissing(const FSSpec& spec, Handle* alias, bool minimal) {
  FSRef folder;
  OSErr error = FSMakeFolderRef(spec.volume, spec.folder, &folder);
  if (error != noErr) return error;
  HFSUniStr255 name;
  error = Str255ToHFSUniStr255(spec.name, &name);
  if (error != noErr) return error;
  error = minimal ? FSNewAliasMinimalUnicode(&folder, name.length, name.unicode, alias, nullptr)
                  : FSNewAliasUnicode(nullptr, &folder, name.length, name.unicode, alias, nullptr);
  return error == fnfErr ? noErr : error;
}

}  // namespace

OSErr KMNewAlias_priv(const FSSpec* file, Handle* alias, bool minimal) {
  if (!file || !alias) return paramErr;
  FSSpec spec;
  const OSErr named = FSMakeFSSpec(file->volume, file->folder, file->name, &spec);
  if (named != noErr && named != fnfErr) spec = *file;
  *alias = nullptr;
  const OSErr error = minimal ? NewAliasMinimal(&spec, alias) : NewAlias(nullptr, &spec, alias);
  return error == noErr ? noErr : newAliasOfMissing(spec, alias, minimal);
}

OSErr PiltAliasFromOpenFile_priv(std::int16_t reference, Handle* alias) {
  *alias = nullptr;
  FSRef file;
  const OSErr error = PiltFSRefFromOpenFile_priv(reference, &file);
  return error != noErr ? error : FSNewAlias(nullptr, &file, alias);
}

bool DorvikIsFastVolume_priv(std::int16_t volume) {
  VolumeInfo info;
  return FSGetVolumeInfo(volume, 0, &info, nullptr) != noErr || info.fileSystem == 0;
}

void DorvikUnmountVolTailPatch_priv(std::int16_t volume) {
  const Handle handle = processRecord().volumes;
  if (!handle) return;
  const auto list = [&] { return reinterpret_cast<VolumeList*>(*handle); };
  for (std::int16_t i = list()->count - 1; i >= 0; --i) {
    if (list()->volumes[i] != volume) continue;
    const Size place = static_cast<Size>(offsetof(VolumeList, volumes) + sizeof volume * std::size_t(i));
    QRMemMunger(handle, place, nullptr, sizeof volume, "", 0);
    --list()->count;
  }
}
