// Movie importers ('eat '): what their descriptions say, and finding them.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/memory.h"

enum ImporterFlags : std::uint32_t {
  importsFiles = 0x2,
  importsFirst = 0x8,  // is asked before the library looks for a movie itself
  isIdledAnyway = 0x10,
  importsXML = 0x20,    // of the MIME types that it declares
  isAggressive = 0x40,  // takes data that others would read better
  isNeverChosen = 0x80,
  validatesFiles = 0x200,
  importsInPlace = 0x800,  // makes no new file
  subtypeIsExtension = 0x1000,
  declaresMIMETypes = 0x4000,
  canAvoidBlocking = 0x8000,
  declaresBrands = 0x20000,
  importsDataRefs = 0x40000,
  canBeIdled = 0x100000,  // imports bit by bit while the movie plays
  validatesDataRefs = 0x200000,
};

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
