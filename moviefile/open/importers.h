// Finding movie importers ('eat '). What their descriptions say is in kinemo/importers.h.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/importers.h"

ComponentDescription importerDescription(OSType subtype, std::uint32_t flags, std::uint32_t mask);
bool hasImporter(OSType subtype, std::uint32_t flags, std::uint32_t mask);

// In order of registration, without versions that are known to be faulty.
std::vector<Component> findImporters(OSType subtype, std::uint32_t flags, std::uint32_t mask);

// False for an importer that must not run on the calling thread.
bool mayRunHere(Component importer);

inline std::uint32_t importerFlags(Component importer) {
  ComponentDescription description{};
  GetComponentInfo(importer, &description, nullptr);
  return description.flags;
}

// What the importers that match have under this type, ID 1, in order of registration.
struct ImporterResource {
  Component importer;
  OwnedHandle resource;
};
std::vector<ImporterResource> importerResources(OSType type, std::uint32_t flags, std::uint32_t mask);
