/*
 * Works out where the target of an alias should be and, if asked, searches folders and disks for
 * it. A search tries the likely places first and then walks folders, passing each candidate
 * through one gate that checks its kind, its identity, repeats and the caller's filter. When the
 * file's number is known, a first round accepts only that very file and sets aside items that
 * merely share its name; these are offered in a second round. The time for reading folders is
 * shared by searches that follow closely on one another.
 */
#include "host/files/aliases/alias_places.h"

#include <sys/stat.h>

#include <algorithm>
#include <deque>
#include <filesystem>
#include <unordered_set>

#include "host/clock.h"
#include "host/files/aliases/known_folders.h"
#include "host/files/catalog_record.h"
#include "host/files/disks.h"
#include "host/files/folders.h"
#include "host/files/host_root.h"
#include "host/files/items.h"
#include "host/files/volumes.h"
#include "host/mutex.h"

namespace fs = std::filesystem;

namespace {

// The filter is also called without an item once in this many items seen, so that a caller can end
// a long walk that finds nothing.
constexpr int itemsBetweenQuestions = 256;

// Failure becomes an empty path, which offer and walk both skip, so callers need no checks of
// their own.
std::string canonicalOrEmpty(const std::string& path) {
  std::string canonical;
  return canonicalPath(path, &canonical) == noErr ? canonical : std::string();
}

// Searches that follow one another, as for all clips of a film, share the time that people would wait.
class SearchTime {
 public:
  // If one search took 4 seconds and the next starts within 2 seconds of its end, that one has 1
  // second left. After a longer pause it has the full 5 again.
  SearchTime() : start_(HostNanoseconds()) {
    const Lock lock(mutex_);
    constexpr std::uint64_t pause = 2'000'000'000;
    if (start_ > lastEnd_ + pause) spent_ = 0;
    // The smaller value is subtracted because the numbers are unsigned: 6 seconds spent must leave
    // 0, not wrap to a huge rest.
    left_ = longest - std::min(spent_, longest);
  }
  ~SearchTime() {
    const Lock lock(mutex_);
    lastEnd_ = HostNanoseconds();
    spent_ += lastEnd_ - start_;
  }
  // A copy would add the same time once more when it is destroyed.
  SearchTime(const SearchTime&) = delete;
  SearchTime& operator=(const SearchTime&) = delete;

  bool isOver() const { return HostNanoseconds() - start_ > left_; }

 private:
  static constexpr std::uint64_t longest = 5'000'000'000;
  static inline constinit Mutex mutex_;
  static inline std::uint64_t lastEnd_ GUARDED_BY(mutex_) = 0, spent_ GUARDED_BY(mutex_) = 0;
  const std::uint64_t start_;
  std::uint64_t left_;
};

class Searcher {
 public:
  Searcher(const AliasContents& alias, const AliasSearch& search, std::vector<std::string>* found)
      : alias_(alias), search_(search), found_(found) {}

  bool isOver() const { return quit_ || found_->size() >= search_.room; }
  bool wasQuit() const { return quit_; }

  // The filter answers true to reject an item. An item that cannot be described is accepted
  // without asking, and one during which the filter quits is not added.
  void offer(const std::string& path) {
    struct stat status;
    if (isOver() || path.empty() || lstat(path.c_str(), &status) != 0) return;
    if (S_ISDIR(status.st_mode) != alias_.isFolder) return;
    if (alias_.isBound && !leadsTo(path, alias_.identity)) return;
    // The same path can come up as the recorded place, beside the file and in a walk, but it is
    // put to the filter and the list once.
    if (!offered_.insert(path).second) return;
    FSSpec spec;
    CatalogRecord record;
    if (search_.filter && describeItem(path, &spec, &record) == noErr &&
        search_.filter(&record, &quit_, search_.context))
      return;
    if (!quit_) found_->push_back(path);
  }

  // At first the file itself is wanted, whatever its name is now. What only has the name is offered later.
  void beginWithIdentity() { byIdentity_ = true; }
  void goOnWithNames() { byIdentity_ = false; }
  void offerNamesakes() {
    for (const std::string& path : namesakes_) offer(path);
  }

  void offerIfWanted(const std::string& path) {
    if (!byIdentity_ || (!path.empty() && identityOf(path) == alias_.identity)) offer(path);
  }

  // Nearest folders first. Stays on the disk of the folder, and out of folders behind links and of hidden ones:
  // there programs keep their own things, and what was thrown away.
  void walk(const std::string& top, bool isDeep = true) {
    std::deque<std::string> folders{top};
    std::uint64_t device = 0;
    for (; !folders.empty() && !isOver(); folders.pop_front()) {
      // The reference stays valid while subfolders are added, since push_back on a deque does not
      // move its elements. The folder is removed only after its turn.
      const std::string& path = folders.front();
      // Only deep walks are noted. Otherwise a shallow look at a folder would keep a later deep
      // walk out of it.
      if (path.empty() || (isDeep && !walked_.insert(path).second)) continue;
      // When the time is used up the walk goes on, but only through folders that are remembered
      // from earlier.
      const auto folder = lookIntoFolder(path, !time_.isOver());
      if (!folder) continue;
      // The first folder looked into is the top one, so its device becomes the one to stay on.
      if (device == 0) device = folder->device;
      if (folder->device != device) continue;
      for (const KnownFolder::Item& item : folder->items) {
        if (isOver()) return;
        if (++seen_ % itemsBetweenQuestions == 0 && search_.filter)
          search_.filter(nullptr, &quit_, search_.context);
        const char* const name = folder->nameOf(item);
        see(path, name, item.number);
        if (isDeep && item.isFolder && name[0] != '.') folders.push_back(joinPath(path, name));
      }
    }
  }

 private:
  // The number from the folder listing sorts out most items cheaply; only a matching or unknown
  // one (0) has its identity looked up by path. In the identity round an item with the right name
  // but another identity is kept for later.
  void see(const std::string& folder, const char* name, std::uint64_t number) {
    const bool mayBeIt = byIdentity_ && (number == alias_.identity.number || number == 0);
    if (!mayBeIt && alias_.name != name) return;
    const std::string path = joinPath(folder, name);
    if (!byIdentity_ || (mayBeIt && identityOf(path) == alias_.identity)) {
      offer(path);
    } else if (alias_.name == name) {
      namesakes_.push_back(path);
    }
  }

  const AliasContents& alias_;
  const AliasSearch& search_;
  std::vector<std::string>* found_;
  const SearchTime time_;
  std::vector<std::string> namesakes_;
  std::unordered_set<std::string> offered_, walked_;
  bool byIdentity_ = false;
  int seen_ = 0;
  bool quit_ = false;
};

// The folder of the recorded path, or the nearest one above it that is still there. Never all of the machine.
std::string nearestFolder(const AliasContents& alias) {
  // For /A/B/c.mov this tries /A/B and then /A. Reaching the root gives an empty path, which walk
  // skips.
  for (std::string path = folderOfPath(hostPath(alias.path)); path != "/"; path = folderOfPath(path)) {
    std::string canonical;
    if (realPath(path, &canonical) == noErr) return canonical;
  }
  return {};
}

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
  const bool isWide = search.rules & searchAllVolumes;
  const std::vector<std::string> disks = isWide ? foldersOfDisks() : std::vector<std::string>();
  // A disk may be mounted at another place than before.
  const auto lookOnDisks = [&] {
    const std::string path = hostPath(alias.path);
    for (const std::string& disk : disks) {
      // With the path /Volumes/A/x/y.mov and the disk /Volumes/B, this tries /Volumes/B/A/x/y.mov,
      // /Volumes/B/x/y.mov and /Volumes/B/y.mov.
      for (std::size_t part = path.find('/', 1); part != path.npos; part = path.find('/', part + 1))
        searcher.offerIfWanted(disk + path.substr(part));
    }
  };
  // Goes from the narrowest place to the widest. Folders that overlap cost little, because a deep
  // walk skips what an earlier one has been through.
  const auto walkAll = [&] {
    if (search.rules & searchMore) {
      searcher.walk(beside);
      searcher.walk(recordedFolder);
    }
    if (!isWide) return;
    searcher.walk(nearestFolder(alias));
    // Without a home this would be the root of the machine.
    if (const fs::path home = homeFolder(); !home.empty())
      searcher.walk(canonicalOrEmpty(home.string() + "/"));
    for (const std::string& disk : disks) searcher.walk(disk);
    // The boot volume is left out, as its root would take in the whole machine.
    for (const Volume& volume : allVolumes()) {
      if (volume.reference != bootVolume) searcher.walk(volume.root);
    }
  };

  // A number of 0 means that no identity is known, so even a bound alias then goes straight to
  // names.
  const bool byIdentity =
      (alias.isBound || search.rules & searchFileNumberFirst) && alias.identity.number != 0;
  if (byIdentity) {
    searcher.beginWithIdentity();
    searcher.offerIfWanted(relative);
    searcher.offerIfWanted(recorded);
    lookOnDisks();
    if (search.rules & searchNearby) {
      searcher.walk(beside, false);
      searcher.walk(recordedFolder, false);
    }
    walkAll();
    searcher.goOnWithNames();
  }

  const bool relativeFirst = search.rules & searchRelativeFirst;
  searcher.offer(relativeFirst ? relative : recorded);
  searcher.offer(relativeFirst ? recorded : relative);
  if (search.rules & searchNearby) {
    if (!beside.empty()) searcher.offer(joinPath(beside, alias.name));
    if (!recordedFolder.empty()) searcher.offer(joinPath(recordedFolder, alias.name));
  }
  lookOnDisks();
  // The identity round has already walked everywhere and collected the namesakes, so a second walk
  // would find nothing more.
  if (byIdentity) {
    searcher.offerNamesakes();
  } else {
    walkAll();
  }
  // A quit search reports the cancellation even if it had found some items before.
  if (searcher.wasQuit()) return userCanceledErr;
  return found->empty() ? fnfErr : noErr;
}
