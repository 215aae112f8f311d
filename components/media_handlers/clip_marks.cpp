#include "clip_marks.h"

#include <algorithm>
#include <limits>
#include <string_view>
#include <utility>

#include "host/limited.h"
#include "host/lost_files.h"
#include "kinemo/calls/standard.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "moved_data.h"
#include "shared/reading_data.h"

namespace {

constexpr std::size_t mostMarks = 4;
constexpr std::size_t mostOfAll = 4 * mostMarks + 2;  // with those of what is played, and at its cuts
constexpr std::int64_t largestMark = 1024;
constexpr std::size_t sizeOfBeginning = 8;
constexpr std::size_t largestSample = 24;
constexpr std::int64_t allOfIt = std::numeric_limits<std::int64_t>::max();

// The lower halves of the checksums that begin at each of these bytes, many at a time.
void addToSums(std::vector<std::uint16_t>& sums, const char* bytes, std::size_t size) {
  std::ranges::fill(sums, std::uint16_t{2'166'136'261 & 0xFFFF});
  for (std::size_t i = 0; i < size; ++i) {
    for (std::size_t at = 0; at < sums.size(); ++at)
      sums[at] = static_cast<std::uint16_t>((sums[at] ^ static_cast<std::uint8_t>(bytes[at + i])) *
                                            (16'777'619u & 0xFFFF));
  }
}

// Where there is something else than silence or one colour, which repeat one small sample.
std::size_t startOfVaried(std::string_view bytes) {
  const std::size_t sample =
      bytes.size() > 2 * largestSample ? largestSample : std::min<std::size_t>(bytes.size(), 1);
  const std::string_view next = bytes.substr(sample);
  return sample + static_cast<std::size_t>(std::ranges::mismatch(next, bytes).in1 - next.begin());
}

bool isAlike(const ClipMark& mark, const SeenMark& there) {
  return mark.all != 0 && there.mark.all == mark.all;
}

// What lies at the place of a mark. The file may end there, or have zeros as room for what is yet to come: a new mark ends
// before them.
template <typename ReadInto>
SeenMark lookAt(ClipMark mark, bool isNew, ReadInto readInto) {
  char room[largestMark];
  const auto read = [&](std::size_t size) -> std::string_view {
    return readInto(room, static_cast<std::int64_t>(size)) ? std::string_view(room, size) : "";
  };
  const std::size_t size = std::min<std::size_t>(mark.size, largestMark);
  std::string_view bytes = read(size);
  if (bytes.empty() && size > sizeOfBeginning) bytes = read(sizeOfBeginning);
  const bool isThere = !bytes.empty();
  const std::size_t sizeOfSeen = bytes.find_last_not_of('\0') + 1;
  if (isNew) {
    bytes = bytes.substr(0, sizeOfSeen);
    if (!bytes.empty()) mark.size = static_cast<std::uint32_t>(bytes.size());
  }
  const std::size_t few = std::min<std::size_t>(mark.size, sizeOfBeginning);
  mark.beginning = !bytes.empty() && bytes.size() >= few ? checksumOf(bytes.substr(0, few)) : 0;
  mark.all = !bytes.empty() && bytes.size() == mark.size ? checksumOf(bytes) : 0;
  return {mark, sizeOfSeen > 0, startOfVaried(bytes) < bytes.size(), isThere && sizeOfSeen == 0};
}
SeenMark lookAt(ComponentInstance data, const ClipMark& mark, bool isNew) {
  return lookAt(mark, isNew, [&](char* bytes, std::int64_t size) {
    return readData(data, mark.start, bytes, size) == noErr;
  });
}
ClipMark silent(const ClipMark& mark) {
  const auto readZeros = [](char* bytes, std::int64_t size) {
    std::fill_n(bytes, size, '\0');
    return true;
  };
  return lookAt(mark, false, readZeros).mark;
}
SeenMark lookAt(ComponentInstance data, const ClipMark& mark) { return lookAt(data, mark, mark.all == 0); }

// A mark whose first bytes tell too, by which a clip is found that lies elsewhere in its file. Where they do, it begins at the
// start: there may be one already.
std::optional<ClipMark> findTelling(ComponentInstance data, std::int64_t start, std::int64_t end) {
  constexpr std::uint32_t leastSize = 16;
  char room[largestMark];
  const std::int64_t size = std::min(end - start, largestMark);
  if (readData(data, start, room, size) != noErr) return std::nullopt;
  const std::string_view bytes(room, static_cast<std::size_t>(size));
  const std::string_view few = bytes.substr(0, sizeOfBeginning);
  std::size_t same = startOfVaried(bytes);
  if (same < 2 * largestSample && few.find_first_not_of(few.front()) != few.npos) same = 0;
  if (same == bytes.size()) return std::nullopt;
  const auto left = static_cast<std::uint32_t>(bytes.size() - same);
  const ClipMark found = lookAt(data, {start + static_cast<std::int64_t>(same), left, 0, 0}, true).mark;
  return found.all != 0 && found.size >= leastSize ? std::optional(found) : std::nullopt;
}
// The first and the last one in a stretch, as far as some hundred places tell.
std::vector<ClipMark> findTellingEnds(ComponentInstance data, std::int64_t start, std::int64_t end) {
  constexpr std::int64_t mostPlaces = 512;
  const std::int64_t step = std::max(largestMark, limitedDifference(end, start) / mostPlaces);
  std::vector<ClipMark> found;
  for (std::int64_t at = start; at < end && found.empty(); at = limitedSum(at, step)) {
    if (const std::optional<ClipMark> first = findTelling(data, at, end)) found.push_back(*first);
  }
  for (std::int64_t at = end - largestMark; found.size() == 1 && at > found.front().start; at -= step) {
    if (const std::optional<ClipMark> last = findTelling(data, at, end)) found.push_back(*last);
  }
  return found;
}

// The first of the bytes that these pieces have, wherever those lie now.
bool readMoved(ComponentInstance data, const std::vector<MovedStretch>& pieces, char* bytes,
               std::int64_t size) {
  for (const MovedStretch& piece : pieces) {
    const std::int64_t count = std::min(size, piece.end - piece.start);
    const std::int64_t start = limitedSum(piece.start, piece.distance);
    if (count > 0 && (start < 0 || readData(data, start, bytes, count) != noErr)) return false;
    bytes += count;
    size -= count;
  }
  return size == 0;
}
std::int64_t sizeOf(const std::vector<MovedStretch>& pieces) {
  std::int64_t size = 0;
  for (const MovedStretch& piece : pieces) size += piece.end - piece.start;
  return size;
}

std::vector<SeenMark> lookAt(ComponentInstance data, const std::vector<ClipMark>& marks, std::int64_t here) {
  std::vector<SeenMark> there;
  bool isAnything = false, isAnySame = false;
  for (const ClipMark& mark : marks) {
    there.push_back(mark.start <= here - mark.size ? lookAt(data, mark)
                                                   : SeenMark{{mark.start, mark.size, 0, 0}});
    isAnything |= there.back().isAnything;
    isAnySame |= isAlike(mark, there.back());
  }
  // Where a film was cut off and saved again there can be nothing but zeros, which tell nothing. But another clip can have
  // its silence there, and pictures between.
  if (!isAnything && !isAnySame && !marks.empty() &&
      findTellingEnds(data, marks.front().start, std::min<std::int64_t>(marks.back().start, here)).empty()) {
    for (SeenMark& seen : there) seen.mark.beginning = seen.mark.all = 0;
  }
  return there;
}

Likeness compare(const ClipMark& mark, const SeenMark& there) {
  const auto differ = [](std::uint32_t a, std::uint32_t b) { return a != 0 && b != 0 && a != b; };
  if (differ(mark.beginning, there.mark.beginning) || differ(mark.all, there.mark.all))
    return Likeness::other;
  return isAlike(mark, there) && there.isTelling ? Likeness::same : Likeness::unknown;
}
// A clip of nothing but silence is known by all of it.
Likeness compare(const std::vector<ClipMark>& marks, const std::vector<SeenMark>& there) {
  bool isAnySame = false;
  int known = 0, alike = 0;
  for (std::size_t i = 0; i < marks.size(); ++i) {
    const Likeness one = compare(marks[i], there[i]);
    if (one == Likeness::other) return one;
    isAnySame |= one == Likeness::same;
    known += marks[i].all != 0;
    alike += isAlike(marks[i], there[i]);
  }
  return isAnySame || (alike > 0 && alike == known) ? Likeness::same : Likeness::unknown;
}

// How many bytes can be read without asking a server, and what changes with the bytes. Data in memory has neither.
struct Bytes {
  std::int64_t here;
  std::uint64_t change;
};
std::optional<Bytes> bytesOf(ComponentInstance data) {
  std::int32_t source = 0;
  const ComponentResult result =
      KMGetComponentProperty(data, 'dhlr', dataHandlerSource, sizeof source, &source, nullptr);
  if (result != noErr || source <= 0) return std::nullopt;
  if (source <= INT16_MAX) return Bytes{allOfIt, ChangeOfOpenFile(static_cast<std::int16_t>(source))};
  std::int64_t arrived = 0;
  if (getArrivedDataSize(data, &arrived) != noErr) return std::nullopt;
  return Bytes{arrived, static_cast<std::uint64_t>(arrived)};
}

}  // namespace

// One lies at the very beginning of what the film has of the clip: another clip in its place can end soon after that.
// Each lies about twice as far behind the first as the one before it, so that a recording needs few of them however long it
// gets, and only the last ones stay. One more moves along with the end: of a film that was rendered anew with other credits
// all else is the same.
void ClipMarks::add(std::int64_t start, std::int64_t end) {
  end_ = std::max(end_, end);
  if (!marks_.empty() && start < marks_.front().start) {
    const std::int64_t size =
        std::min<std::int64_t>({end, marks_.front().start, limitedSum(start, largestMark)}) - start;
    insert(0, start, start + size);
  }
  // Its size tells less: zeros at its end are left out.
  const bool isEndMarked = !marks_.empty() && end <= limitedSum(marks_.back().start, largestMark);
  if (!isEndMarked && marks_.size() > 1 && marks_.back().start < placeBehind(marks_.size() - 2))
    marks_.pop_back();
  while (start < end) {
    const std::int64_t next = marks_.empty() ? start : std::max(start, placeBehind(marks_.size() - 1));
    if (next >= end) break;
    insert(marks_.size(), next, end);
  }
  const std::int64_t last = std::max(start, limitedDifference(end, largestMark));
  if (!isEndMarked && last < end && last > marks_.back().start) insert(marks_.size(), last, end);
}

void ClipMarks::addAtCut(std::int64_t start, std::int64_t end, bool isBeginning) {
  if (!isBeginning) start = std::max(start, limitedDifference(end, largestMark));
  const auto next =
      std::ranges::lower_bound(marks_, start, {}, [](const ClipMark& mark) { return +mark.start; });
  if (next != marks_.end() && next->start == start) return;
  marks_.insert(next, {start, static_cast<std::uint32_t>(std::min(end - start, largestMark)), 0, 0});
}

// Where the next one lies at the earliest, unless it is that of the end.
std::int64_t ClipMarks::placeBehind(std::size_t index) const {
  const std::int64_t start = marks_[index].start;
  return limitedSum(start, limitedSum(limitedDifference(start, marks_.front().start), marks_[index].size));
}

void ClipMarks::insert(std::size_t index, std::int64_t start, std::int64_t end) {
  if (marks_.size() >= mostMarks) {
    marks_.erase(marks_.begin() + 1);
    if (index > 0) --index;
  }
  const auto size = static_cast<std::uint32_t>(std::min(end - start, largestMark));
  marks_.insert(marks_.begin() + static_cast<std::ptrdiff_t>(index), {start, size, 0, 0});
  isSearched_ = false;
  change_.reset();
}

bool ClipMarks::isWhole(ComponentInstance data) {
  const std::optional<Bytes> now = marks_.empty() ? std::nullopt : bytesOf(data);
  if (!now) return true;
  if (now->change == change_) return !isOther_ && !isCutShort_;
  change_ = now->change;
  if (getFinalDataSize(data, &size_) != noErr) size_ = allOfIt;
  isCutShort_ = size_ < end_;
  const std::vector<SeenMark> before = std::exchange(there_, lookAt(data, marks_, now->here));
  isOther_ = compare(marks_, there_) == Likeness::other;
  isAnyones_ = std::ranges::none_of(there_, &SeenMark::isTelling);
  for (std::size_t i = 0; i < marks_.size(); ++i) {
    const bool isNew = marks_[i].all == 0 && there_[i].mark.all != 0;
    // What lies where there was silence is another track's by now, unless it had yet to come.
    const bool wasSilent =
        i < before.size() && before[i].wasSilent && before[i].mark.start == marks_[i].start;
    there_[i].wasSilent |= wasSilent;
    isAnyones_ |= isNew && wasSilent;
    if (!isOther_ && isNew && !wasSilent) marks_[i] = there_[i].mark;
  }
  isAnyones_ &= !isOther_;
  return !isOther_ && !isCutShort_;
}
void ClipMarks::setOther() {
  isOther_ = true;
  for (std::size_t i = 0; i < marks_.size(); ++i) {
    if (marks_[i].all == 0 && there_[i].wasSilent) marks_[i] = silent(marks_[i]);
  }
}

bool ClipMarks::areSilent() const {
  return std::ranges::all_of(
      marks_, [](const ClipMark& mark) { return mark.all == 0 || mark.all == silent(mark).all; });
}

bool ClipMarks::isAround(const ClipMarks& part, const std::vector<SeenMark>& there, std::int64_t size) const {
  if (part.marks_.empty() || part.end_ > size) return false;
  bool areAlike = false, isAnySame = false;  // the marks up to this one
  for (std::size_t i = 0; i < marks_.size(); ++i) {
    const Likeness likeness = compare(marks_[i], there[i]);
    const bool isOneAlike = isAlike(marks_[i], there[i]);
    if (marks_[i].start <= part.start()) {
      areAlike = isOneAlike;
      isAnySame &= isOneAlike;
    } else if (likeness == Likeness::other) {
      return false;
    }
    isAnySame |= likeness == Likeness::same;
    // Zeros at its end are left out of a mark.
    const bool isBehind = limitedSum(marks_[i].start, largestMark) >= part.end_;
    if (isBehind && areAlike && isOneAlike && isAnySame) return true;
  }
  return false;
}
bool ClipMarks::hasStill(const ClipMarks& part) const { return isAround(part, there_, size_); }

Likeness ClipMarks::compareWith(ComponentInstance data, const ClipMarks* part) const {
  const std::vector<SeenMark> there = lookAt(data, marks_, allOfIt);
  return part && isAround(*part, there, allOfIt) ? Likeness::same : compare(marks_, there);
}

bool ClipMarks::areSeen() const {
  const bool isAnyKnown = std::ranges::any_of(marks_, [](const ClipMark& mark) { return mark.all != 0; });
  return !isAnyKnown || there_.size() != marks_.size() || compare(marks_, there_) == Likeness::same;
}

void ClipMarks::markPart(ComponentInstance data, const ClipMarks& part, bool canBeSilent) {
  const std::optional<Bytes> now = bytesOf(data);
  if (!now || !isWhole(data)) return;
  const std::int64_t start = part.start(), end = part.end_;
  std::vector<ClipMark> added = part.marks_;
  const auto isKnown = [&](const ClipMark& mark) {
    return std::ranges::any_of(marks_, [&](const ClipMark& own) { return own.start == mark.start; });
  };
  std::erase_if(added, isKnown);
  std::vector<SeenMark> seen = lookAt(data, added, now->here);
  std::ranges::transform(seen, added.begin(), &SeenMark::mark);
  seen.insert(seen.end(), there_.begin(), there_.end());

  const bool isNewPart = std::ranges::any_of(added, [](const ClipMark& mark) { return mark.all != 0; });
  if (isNewPart || !isSearched_) {
    std::vector<ClipMark> telling = findTellingEnds(data, start, std::min(end, now->here));
    if (telling.empty() ? canBeSilent : std::ranges::none_of(seen, &SeenMark::isTelling)) {
      // Now the zeros are known to be the clip's: another mark may move into silence, and sound into this one.
      for (std::vector<ClipMark>* const marks : {&marks_, &added}) {
        for (ClipMark& mark : *marks) {
          const bool isHere = mark.start <= now->here - mark.size;  // nobody waits for a server
          if (mark.all == 0 && isHere) mark = lookAt(data, mark, false).mark;
        }
      }
      lookAgain();
    }
    std::erase_if(telling, isKnown);
    added.insert(added.end(), telling.begin(), telling.end());
  }
  std::erase_if(added, [](const ClipMark& mark) { return mark.all == 0; });
  if (!added.empty()) {
    while (marks_.size() > 1 && marks_.size() + added.size() > mostOfAll) marks_.erase(marks_.begin() + 1);
    marks_.insert(marks_.end(), added.begin(), added.end());
    set(std::vector(marks_));
  }
  isSearched_ = now->here >= end;
}

void ClipMarks::set(std::span<const ClipMark> marks) {
  marks = marks.first(std::min(marks.size(), mostOfAll));
  marks_.assign(marks.begin(), marks.end());
  std::ranges::sort(marks_, {},
                    [](const ClipMark& mark) -> std::int64_t { return mark.start; });  // a file may lie
  const auto isInOnePlace = [](const ClipMark& a, const ClipMark& b) { return a.start == b.start; };
  marks_.erase(std::unique(marks_.begin(), marks_.end(), isInOnePlace), marks_.end());
  isSearched_ = false;
  lookAgain();
}

std::vector<std::int64_t> placesOf(const ClipMark& mark, ComponentInstance data, std::int64_t start,
                                   std::int64_t end) {
  constexpr std::size_t atOnce = 1 << 16;
  const std::int64_t few = std::min<std::int64_t>(mark.size, sizeOfBeginning);
  std::int64_t size = 0;
  if (getFinalDataSize(data, &size) != noErr) return {};
  end = std::min(end, size) - few + 1;
  std::vector<std::int64_t> places;
  std::vector<char> bytes(atOnce + sizeOfBeginning);
  std::vector<std::uint16_t> sums(atOnce);
  for (std::int64_t at = std::max<std::int64_t>(0, start); at < end; at += atOnce) {
    const std::int64_t count = std::min<std::int64_t>(atOnce, end - at);
    if (readData(data, at, bytes.data(), count + few - 1) != noErr) return {};
    addToSums(sums, bytes.data(), static_cast<std::size_t>(few));
    for (std::int64_t i = 0; i < count; ++i) {
      const char* const here = &bytes[static_cast<std::size_t>(i)];
      if (sums[static_cast<std::size_t>(i)] != static_cast<std::uint16_t>(mark.beginning) ||
          checksumOf({here, static_cast<std::size_t>(few)}) != mark.beginning)
        continue;
      places.push_back(at + i);
      if (places.size() == mostPlacesOfMark) return places;
    }
  }
  return places;
}

static SeenMark lookAtMoved(ComponentInstance data, const ClipMark& mark,
                            const std::vector<MovedStretch>& bytes) {
  return lookAt(mark, mark.all == 0,
                [&](char* room, std::int64_t size) { return readMoved(data, bytes, room, size); });
}

Likeness likenessAt(ComponentInstance data, const ClipMark& mark, const std::vector<MovedStretch>& bytes) {
  const SeenMark there = lookAtMoved(data, mark, bytes);
  return !isAlike(mark, there) ? Likeness::other : there.isTelling ? Likeness::same : Likeness::unknown;
}

MovedMarks ClipMarks::compareMoved(ComponentInstance data, std::span<const MovedStretch> stretches,
                                   const ClipMarks* part) const {
  MovedMarks found;
  std::int64_t size = 0;
  if (getFinalDataSize(data, &size) != noErr) return found;
  const auto isInFile = [&](std::int64_t end) {
    const std::vector<MovedStretch> last = piecesOf(stretches, end - 1, end);
    return last.empty() || limitedSum(end, last.front().distance) <= size;
  };
  std::vector<SeenMark> there;
  bool areAllSame = isInFile(end_);
  for (const ClipMark& mark : marks_) {
    const std::vector<MovedStretch> pieces = piecesOf(stretches, mark.start, mark.start + mark.size);
    const bool isKnown = sizeOf(pieces) == mark.size;
    there.push_back(isKnown ? lookAtMoved(data, mark, pieces) : SeenMark{{mark.start, mark.size, 0, 0}});
    const bool isSame = isAlike(mark, there.back());
    if (isSame) found.sizeOfSame += mark.size;
    if (isSame && there.back().isTelling)
      found.telling.push_back(limitedSum(mark.start, pieces.front().distance));
    found.areAllKnown &= isKnown;
    areAllSame &= isSame || !isKnown || mark.all == 0;
  }
  found.areAlike = areAllSame || (part && isInFile(part->end_) && isAround(*part, there, allOfIt));
  return found;
}

// One whose bytes no longer lie side by side keeps most of them. Zeros are known to be the clip's now.
void ClipMarks::move(ComponentInstance data, std::span<const MovedStretch> stretches) {
  std::vector<ClipMark> moved;
  for (const ClipMark& mark : marks_) {
    const std::vector<MovedStretch> pieces = piecesOf(stretches, mark.start, mark.start + mark.size);
    if (pieces.empty()) continue;
    const MovedStretch& largest =
        *std::ranges::max_element(pieces, {}, [](const MovedStretch& each) { return each.end - each.start; });
    const auto size = static_cast<std::uint32_t>(largest.end - largest.start);
    const ClipMark there{limitedSum(largest.start, largest.distance), size, mark.beginning, mark.all};
    const bool isKnown = size == mark.size && mark.all != 0;
    moved.push_back(isKnown ? there : lookAt(data, there, false).mark);
  }
  const std::vector<MovedStretch> last = piecesOf(stretches, end_ - 1, end_);
  if (!last.empty()) end_ = limitedSum(end_, last.front().distance);
  set(moved);
}

void ClipMarks::forget() {
  for (ClipMark& mark : marks_) mark.beginning = mark.all = 0;
  lookAgain();
}
