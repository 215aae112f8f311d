/*
 * Asks the Component Manager for movie importers by subtype and flags, and holds what is known
 * against particular ones. findImporters drops the faulty versions, and importerResources builds
 * on its list. Importers bound to certain threads stay in that list; mayRunHere tells them apart
 * when one is about to run.
 */
#include "moviefile/open/importers.h"

#include "kinemo/calls/movie_importer.h"
#include "kinemo/threads.h"

namespace {

struct KnownImporter {
  OSType subtype, manufacturer;
  std::uint32_t goodVersion;  // 0: none is
};

// Earlier versions read some files wrongly.
constexpr KnownImporter faultyImporters[] = {{'VfW ', 'Rafz', 0x00010002}, {'AVI ', 'Rafz', 0x00010002}};

constexpr KnownImporter unsafeImporters[] = {{'ASF ', 'vide', 0}, {'ASF_', 'vide', 0}, {'ASX ', 'vide', 0},
                                             {'WAX ', 'vide', 0}, {'WMA ', 'vide', 0}, {'WMV ', 'vide', 0},
                                             {'WVX ', 'vide', 0}};

template <std::size_t count>
bool isOneOf(const KnownImporter (&known)[count], Component importer) {
  ComponentDescription description{};
  if (GetComponentInfo(importer, &description, nullptr) != noErr || description.type != 'eat ') return false;
  for (const KnownImporter& one : known) {
    if (one.subtype != description.subtype || one.manufacturer != description.manufacturer) continue;
    // A version below goodVersion matches: with 0x00010002 as the good one, 0x00010001 does and
    // 0x00010002 does not.
    if (one.goodVersion == 0 || GetComponentVersion(importer) < one.goodVersion) return true;
  }
  return false;
}

}  // namespace

ComponentDescription importerDescription(OSType subtype, std::uint32_t flags, std::uint32_t mask) {
  return {'eat ', subtype, 0, flags, mask};
}

bool hasImporter(OSType subtype, std::uint32_t flags, std::uint32_t mask) {
  const ComponentDescription wanted = importerDescription(subtype, flags, mask);
  return FindNextComponent(nullptr, &wanted) != nullptr;
}

std::vector<Component> findImporters(OSType subtype, std::uint32_t flags, std::uint32_t mask) {
  const ComponentDescription wanted = importerDescription(subtype, flags, mask);
  std::vector<Component> found;
  // Null starts the search, and each component found is where the next call goes on.
  for (Component next = nullptr; (next = FindNextComponent(next, &wanted));) {
    if (!isOneOf(faultyImporters, next)) found.push_back(next);
  }
  return found;
}

bool mayRunHere(Component importer) {
  // In guard mode 0 the list of unsafe importers is not even looked at.
  return KMGetThreadGuardMode() == 0 || !isOneOf(unsafeImporters, importer);
}

std::vector<ImporterResource> importerResources(OSType type, std::uint32_t flags, std::uint32_t mask) {
  std::vector<ImporterResource> found;
  // Subtype 0 stands for any subtype.
  for (Component importer : findImporters(0, flags, mask)) {
    OwnedHandle resource;
    OSErr error = GetComponentPublicResource(importer, type, 1, resource.out());
    // For MIME types an importer without the resource can still answer when it is called; other
    // types have no such second way. Importers that give nothing are left out.
    if (error != noErr && type == 'mime') {
      error = static_cast<OSErr>(MovieImportGetMIMETypeList(importer, resource.out()));
    }
    if (error == noErr && resource) found.push_back({importer, std::move(resource)});
  }
  return found;
}
