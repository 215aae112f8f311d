// What a folder shows in a file panel.
#pragma once

#include <string>
#include <vector>

#include "host/lost_files.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"

struct FolderEntry {
  FSSpec spec;
  bool isFolder;
  Owned<MRStringRef> name;  // that of the FSSpec may lack letters
  int suits = 0;            // how well; folders do not
};

// Which files the caller wants to see. Folders are always there.
struct WantedFiles {
  std::vector<OSType> types;    // none: all
  FileFilter filter = nullptr;  // true hides
  FileSuits suits = nullptr;
  NavFilterProcedure navFilter = nullptr;  // true shows
  Word data{};                             // for the second one
};

// Those that suit first, then in the order of their names, without hidden ones. The filters may call anything.
std::vector<FolderEntry> entriesOf(const FSRef& folder, const WantedFiles& wanted);

std::string pathOf(const FSRef& folder);
// Also a link to one, which the item then leads to.
bool isFolder(FSRef* item);
