#include "host/ferrow/panels/folder_list.h"

#include <algorithm>
#include <cstring>

#include "host/ferrow/controls/control.h"
#include "host/file_types.h"
#include "host/files/folder_names.h"
#include "host/mirel/strings/name_order.h"
#include "host/text.h"

namespace {

CatalogRecord recordOf(const FSSpec& spec, OSType type) {
  CatalogRecord record{&spec, spec.volume, spec.folder, {}, 0, type};
  std::memcpy(record.name, spec.name, sizeof record.name);
  return record;
}

bool passes(const WantedFiles& wanted, const FSSpec& spec, const FilewellInfo& info) {
  if (!wanted.navFilter) return true;
  VEDesc item{};
  const NavFileInfo file{false, info.type, info.creator};
  VECreateDesc('fss ', &spec, sizeof spec, &item);
  const bool isWanted = wanted.navFilter(&item, &file, wanted.data, 0);
  VEDisposeDesc(&item);
  return isWanted;
}

// Notes how well a file suits.
bool shows(const WantedFiles& wanted, FolderEntry& entry) {
  if (entry.isFolder || (wanted.types.empty() && !wanted.filter && !wanted.navFilter && !wanted.suits))
    return true;
  FilewellInfo info{};
  FSpGetFInfo(&entry.spec, &info);
  if (const FileTypeTeller tell = GetFileTypeTeller())
    info.type = tell(&entry.spec, static_cast<std::int16_t>(wanted.types.size()), wanted.types.data());
  const bool hasType = wanted.types.empty() || std::ranges::count(wanted.types, info.type) > 0;
  const CatalogRecord record = recordOf(entry.spec, info.type);
  if (!hasType || (wanted.filter && wanted.filter(&record)) || !passes(wanted, entry.spec, info))
    return false;
  if (wanted.suits) entry.suits = wanted.suits(&record);
  return true;
}

// False: it has gone meanwhile, is neither a folder nor a file, or has no name that an FSSpec can hold.
bool describe(const std::string& path, FolderEntry* entry) {
  FSRef item;
  FSCatalogInfo info;
  if (FSPathMakeRef(path.c_str(), &item, nullptr) != noErr ||
      FSGetCatalogInfo(&item, 0, &info, nullptr, &entry->spec, nullptr) != noErr)
    return false;
  entry->isFolder = isFolder(&item);
  if (!entry->isFolder && FSpGetFInfo(&entry->spec, nullptr) != noErr) return false;
  entry->name.reset(MRStringCreateWithCString(nullptr, path.c_str() + path.rfind('/') + 1, encodingUTF8));
  if (!entry->name) entry->name.reset(MRStringCreateWithPString(nullptr, entry->spec.name, encodingRoman));
  return entry->name != nullptr;
}

}  // namespace

std::string pathOf(const FSRef& folder) {
  char path[4096] = "/";
  FSRefMakePath(&folder, path, sizeof path);
  return path;
}

bool isFolder(FSRef* item) {
  bool isOne = false;
  return FSPathMakeRef((pathOf(*item) + '/').c_str(), item, &isOne) == noErr && isOne;
}

std::vector<FolderEntry> entriesOf(const FSRef& folder, const WantedFiles& wanted) {
  std::vector<FolderEntry> entries;
  const std::string path = pathOf(folder);
  FolderNames names(path);
  while (const char* const name = names.next()) {
    FolderEntry entry{};
    const std::string whole = path + (path.ends_with('/') ? "" : "/") + name;
    if (name[0] != '.' && describe(whole, &entry) && shows(wanted, entry))
      entries.push_back(std::move(entry));
  }
  std::ranges::sort(entries, [](const FolderEntry& a, const FolderEntry& b) {
    return a.suits != b.suits ? a.suits > b.suits : compareNames(a.name, b.name) < 0;
  });
  return entries;
}
