/*
 * Judges alias and URL references, either by resolving them to a file or merely by their type and
 * first bytes, without touching the disk.
 */
#include "data_refs.h"

#include <string_view>

#include "host/aliases.h"
#include "host/handle_contents.h"
#include "shared/url_references.h"

bool findFile(Handle dataRef, OSType type, FSRef* file) {
  if (!dataRef) return false;
  if (type == 'url ') {
    const URL url = parseReference(dataRef);
    return hasScheme(url, MRLiteral("file")) && MRURLGetFSRef(url, file);
  }
  return type == 'alis' && FSResolveAlias(nullptr, dataRef, file, nullptr) == noErr;
}

bool leadsToFile(Handle dataRef, OSType type) {
  constexpr std::string_view scheme = "file:";
  return type == 'alis' || (type == 'url ' && bytesIn(dataRef).starts_with(scheme));
}

bool canMove(OSType type) { return type == 'alis' || type == 'url '; }

// The parameter is a copy, so following the link leaves the caller's FSRef unchanged.
FileIdentity identityBehindLinks(FSRef file) {
  FSResolveAliasFile(&file, true, nullptr, nullptr);
  return identityOf(file);
}
