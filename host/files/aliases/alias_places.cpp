#include "host/files/aliases/alias_places.h"

#include <sys/stat.h>

#include <cstring>
#include <deque>
#include <filesystem>
#include <set>

#include "host/files/catalog_record.h"
#include "host/files/folder_names.h"
#include "host/files/folders.h"
#include "host/files/host_root.h"
#include "host/files/items.h"
#include "host/files/side_files.h"
#include "host/files/volumes.h"

namespace fs = std::filesystem;

namespace {

constexpr int itemsBetweenQuestions = 256;

std::string canonicalOrEmpty(const std::string& path) {
  std::string canonical;
  return canonicalPath(path, &canonical) == noErr ? canonical : std::string();
}

class Searcher {
 public:
  Searcher(const AliasContents& alias, const AliasSearch& search, std::vector<std::string>* found)
      : alias_(alias), search_(search), found_(found) {}

  bool isOver() const { return quit_ || found_->size() >= search_.room; }
  bool wasQuit() const { return quit_; }

  void offer(const std::string& path) {
    struct stat status;
    if (isOver() || path.empty() || lstat(path.c_str(), &status) != 0) return;
    if (S_ISDIR(status.st_mode) != alias_.isFolder || !isTarget(alias_, path)) return;
    if (!offered_.insert(path).second) return;
    FSSpec spec;
    CatalogRecord record;
    if (search_.filter && describeItem(path, &spec, &record) == noErr &&
        search_.filter(&record, &quit_, search_.context))
      return;
    if (!quit_) found_->push_back(path);
  }

  // What is wanted is known by its name, or else by its identity.
  void lookForIdentity(bool looks) {
    byIdentity_ = looks;
    walked_.clear();
  }
  void offerIfWanted(const std::string& path) {
    if (byIdentity_ ? identityOf(path) == alias_.identity : lastPart(path) == alias_.name) offer(path);
  }

  // Nearest folders first. Stays on the file system of the folder, and out of folders behind links.
  void walk(const std::string& top, bool isDeep = true) {
    struct stat status;
    if (top.empty() || stat(top.c_str(), &status) != 0) return;
    const dev_t device = status.st_dev;
    std::deque<std::string> folders{top};
    for (; !folders.empty() && !isOver(); folders.pop_front()) {
      if (isDeep && !walked_.insert(folders.front()).second) continue;
      FolderNames names(folders.front());
      while (const char* const name = isOver() ? nullptr : names.next()) {
        const std::string path = joinPath(folders.front(), name);
        if (++seen_ % itemsBetweenQuestions == 0 && search_.filter)
          search_.filter(nullptr, &quit_, search_.context);
        offerIfWanted(path);
        if (isDeep && std::strcmp(name, sideFolderName) != 0 && lstat(path.c_str(), &status) == 0 &&
            S_ISDIR(status.st_mode) && status.st_dev == device)
          folders.push_back(path);
      }
    }
  }

 private:
  const AliasContents& alias_;
  const AliasSearch& search_;
  std::vector<std::string>* found_;
  std::set<std::string> offered_, walked_;
  bool byIdentity_ = false;
  int seen_ = 0;
  bool quit_ = false;
};

}  // namespace

std::string recordedPlace(const AliasContents& alias) { return canonicalOrEmpty(hostPath(alias.path)); }

bool isTarget(const AliasContents& alias, const std::string& path) {
  return alias.isBound ? leadsTo(path, alias.identity) : itemExists(path);
}

std::string placeFromFile(const AliasContents& alias, const std::string& from) {
  if (from.empty() || alias.relativePath.empty()) return {};
  return canonicalOrEmpty(joinPath(folderOfPath(from), alias.relativePath));
}

OSErr searchForAlias(const AliasContents& alias, const std::string& from, const AliasSearch& search,
                     std::vector<std::string>* found) {
  Searcher searcher(alias, search, found);
  const std::string recorded = recordedPlace(alias), relative = placeFromFile(alias, from);
  const std::string beside = from.empty() ? std::string() : folderOfPath(from);
  const std::string recordedFolder = recorded.empty() ? std::string() : folderOfPath(recorded);
  const auto walkAll = [&] {
    if (search.rules & searchMore) {
      searcher.walk(beside);
      searcher.walk(recordedFolder);
    }
    if (search.rules & searchAllVolumes) {
      // Without a home this would be the root of the machine.
      if (const fs::path home = homeFolder(); !home.empty())
        searcher.walk(canonicalOrEmpty(home.string() + "/"));
      for (const Volume& volume : allVolumes()) {
        if (volume.reference != bootVolume) searcher.walk(volume.root);
      }
    }
  };

  if ((alias.isBound || search.rules & searchFileNumberFirst) && alias.identity.number != 0) {
    searcher.lookForIdentity(true);
    for (const std::string& path : {relative, recorded}) {
      if (!path.empty()) searcher.offerIfWanted(path);
    }
    if (search.rules & searchNearby) {
      searcher.walk(beside, false);
      searcher.walk(recordedFolder, false);
    }
    walkAll();
    searcher.lookForIdentity(false);
  }

  const bool relativeFirst = search.rules & searchRelativeFirst;
  searcher.offer(relativeFirst ? relative : recorded);
  searcher.offer(relativeFirst ? recorded : relative);
  if (search.rules & searchNearby) {
    if (!beside.empty()) searcher.offer(joinPath(beside, alias.name));
    if (!recordedFolder.empty()) searcher.offer(joinPath(recordedFolder, alias.name));
  }
  walkAll();
  if (searcher.wasQuit()) return userCanceledErr;
  return found->empty() ? fnfErr : noErr;
}
