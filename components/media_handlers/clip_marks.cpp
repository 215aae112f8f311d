#include "clip_marks.h"

#include <algorithm>
#include <limits>
#include <string_view>

#include "host/limited.h"
#include "host/lost_files.h"
#include "kinemo/calls/standard.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "shared/reading_data.h"

namespace {

constexpr std::size_t mostMarks = 4;
constexpr std::size_t mostWithPart = 2 * mostMarks;
constexpr std::size_t mostOfAll = mostWithPart + 2;  // where most is silence
constexpr std::int64_t largestMark = 1024;
constexpr std::size_t sizeOfBeginning = 8;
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

// Where there is something else than silence or one colour, which repeat samples of up to 24 bytes.
std::size_t startOfVaried(std::string_view bytes) {
  constexpr std::size_t largestSample = 24;
  const std::size_t sample =
      bytes.size() > 2 * largestSample ? largestSample : std::min<std::size_t>(bytes.size(), 1);
  const std::string_view next = bytes.substr(sample);
  return sample + static_cast<std::size_t>(std::ranges::mismatch(next, bytes).in1 - next.begin());
}

// What lies at the place of a mark. The file may end there, or have zeros as room for what is yet to come: a new mark ends
// before them.
ClipMark lookAt(ComponentInstance data, ClipMark mark, bool isNew, bool* isAnything = nullptr) {
  char room[largestMark];
  const auto read = [&](std::size_t size) -> std::string_view {
    const auto count = static_cast<std::int64_t>(size);
    return readData(data, mark.start, room, count) == noErr ? std::string_view(room, size) : "";
  };
  const std::size_t size = std::min<std::size_t>(mark.size, largestMark);
  std::string_view bytes = read(size);
  if (bytes.empty() && size > sizeOfBeginning) bytes = read(sizeOfBeginning);
  const std::size_t sizeOfSeen = bytes.find_last_not_of('\0') + 1;
  if (isAnything) *isAnything |= sizeOfSeen > 0;
  if (isNew) {
    bytes = bytes.substr(0, sizeOfSeen);
    if (!bytes.empty()) mark.size = static_cast<std::uint32_t>(bytes.size());
  }
  const std::size_t few = std::min<std::size_t>(mark.size, sizeOfBeginning);
  mark.beginning = !bytes.empty() && bytes.size() >= few ? checksumOf(bytes.substr(0, few)) : 0;
  mark.all = !bytes.empty() && bytes.size() == mark.size ? checksumOf(bytes) : 0;
  return mark;
}
ClipMark lookAt(ComponentInstance data, const ClipMark& mark) { return lookAt(data, mark, mark.all == 0); }

// Whether there is anything but zeros, as far as some places tell.
bool isAnythingBetween(ComponentInstance data, std::int64_t start, std::int64_t end) {
  constexpr std::int64_t places = 64;
  const std::int64_t step = std::max((end - start) / places, largestMark);
  char room[largestMark];
  for (std::int64_t at = start; at <= end - largestMark; at += step) {
    if (readData(data, at, room, largestMark) != noErr) return false;
    if (std::ranges::any_of(room, [](char byte) { return byte != 0; })) return true;
  }
  return false;
}

std::vector<ClipMark> lookAt(ComponentInstance data, const std::vector<ClipMark>& marks, std::int64_t here) {
  std::vector<ClipMark> there;
  bool isAnything = false, isAnySame = false;
  for (const ClipMark& mark : marks) {
    there.push_back(mark.start <= here - mark.size ? lookAt(data, mark, mark.all == 0, &isAnything)
                                                   : ClipMark{mark.start, mark.size, 0, 0});
    isAnySame |= mark.all != 0 && there.back().all == mark.all;
  }
  // Where a film was cut off and saved again there can be nothing but zeros, which tell nothing. But another clip can have
  // its silence there, and pictures between.
  if (!isAnything && !isAnySame && !marks.empty() &&
      !isAnythingBetween(data, marks.front().start, std::min<std::int64_t>(marks.back().start, here))) {
    for (ClipMark& mark : there) mark.beginning = mark.all = 0;
  }
  return there;
}

// Where in a place there is something to know a clip by: silence, and pictures of one colour, lie alike in many places.
std::optional<ClipMark> findVaried(ComponentInstance data, const ClipMark& place, std::int64_t here) {
  constexpr std::uint32_t leastSize = 16;
  char room[largestMark];
  const std::uint32_t size = std::min<std::uint32_t>(place.size, largestMark);
  if (place.start > here - size || readData(data, place.start, room, size) != noErr) return std::nullopt;
  const auto same = static_cast<std::uint32_t>(startOfVaried({room, size}));
  const ClipMark varied = lookAt(data, {place.start + same, size - same, 0, 0});
  return varied.all != 0 && varied.size >= leastSize ? std::optional(varied) : std::nullopt;
}

Likeness compare(const ClipMark& mark, const ClipMark& there) {
  const auto differ = [](std::uint32_t a, std::uint32_t b) { return a != 0 && b != 0 && a != b; };
  if (differ(mark.beginning, there.beginning) || differ(mark.all, there.all)) return Likeness::other;
  return mark.all != 0 && there.all != 0 ? Likeness::same : Likeness::unknown;
}
Likeness compare(const std::vector<ClipMark>& marks, const std::vector<ClipMark>& there) {
  Likeness likeness = Likeness::unknown;
  for (std::size_t i = 0; i < marks.size(); ++i) {
    const Likeness one = compare(marks[i], there[i]);
    if (one == Likeness::other) return one;
    if (one == Likeness::same) likeness = one;
  }
  return likeness;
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
  there_ = lookAt(data, marks_, now->here);
  isOther_ = compare(marks_, there_) == Likeness::other;
  for (std::size_t i = 0; !isOther_ && i < marks_.size(); ++i) {
    if (marks_[i].all == 0 && there_[i].all != 0) marks_[i] = there_[i];
  }
  return !isOther_ && !isCutShort_;
}

bool ClipMarks::isAround(const ClipMarks& part, const std::vector<ClipMark>& there, std::int64_t size) const {
  if (part.marks_.empty() || part.end_ > size) return false;
  bool isSame = false;
  for (std::size_t i = 0; i < marks_.size(); ++i) {
    const Likeness likeness = compare(marks_[i], there[i]);
    if (marks_[i].start <= part.start()) {
      isSame = likeness == Likeness::same;  // the last one of these counts
    } else if (likeness == Likeness::other) {
      return false;
    }
    // Zeros at its end are left out of a mark.
    const bool isBehind = limitedSum(marks_[i].start, largestMark) >= part.end_;
    if (isBehind && isSame && likeness == Likeness::same) return true;
  }
  return false;
}
bool ClipMarks::hasStill(const ClipMarks& part) const { return isAround(part, there_, size_); }

Likeness ClipMarks::compareWith(ComponentInstance data, const ClipMarks* part) const {
  const std::vector<ClipMark> there = lookAt(data, marks_, allOfIt);
  return part && isAround(*part, there, allOfIt) ? Likeness::same : compare(marks_, there);
}

void ClipMarks::markPart(ComponentInstance data, const ClipMarks& part) {
  const std::optional<Bytes> now = bytesOf(data);
  if (!now) return;
  std::vector<ClipMark> added = part.marks_;
  std::erase_if(added, [&](const ClipMark& mark) {
    return std::ranges::any_of(marks_, [&](const ClipMark& own) { return own.start == mark.start; });
  });
  added = lookAt(data, added, now->here);
  std::erase_if(added, [](const ClipMark& mark) { return mark.all == 0; });
  if (added.empty() || !isWhole(data)) return;
  while (marks_.size() > mostMarks) marks_.erase(marks_.begin() + 1);
  marks_.insert(marks_.end(), added.begin(), added.end());
  set(std::vector(marks_));
}

bool ClipMarks::areSeen() const {
  const bool isAnyKnown = std::ranges::any_of(marks_, [](const ClipMark& mark) { return mark.all != 0; });
  return !isAnyKnown || there_.size() != marks_.size() || compare(marks_, there_) == Likeness::same;
}

bool ClipMarks::lieInSilence(ComponentInstance data) const {
  const std::optional<Bytes> now = isSearched_ || marks_.empty() ? std::nullopt : bytesOf(data);
  return now && std::ranges::none_of(marks_, [&](const ClipMark& mark) {
           return findVaried(data, mark, now->here).has_value();
         });
}
void ClipMarks::markSound(ComponentInstance data, const std::vector<ClipMark>& places, bool canBeSilent) {
  const std::optional<Bytes> now = bytesOf(data);
  if (!now) return;
  std::vector<ClipMark> marks = marks_, varied;
  const auto isVaried = [&](const ClipMark& place) {
    const std::optional<ClipMark> found = findVaried(data, place, now->here);
    if (found) varied.push_back(*found);
    return found.has_value();
  };
  std::size_t first = 0, end = places.size();
  while (first < end && !isVaried(places[first])) ++first;
  while (end > first + 1 && !isVaried(places[end - 1])) --end;
  if (!varied.empty() || canBeSilent) {
    // Now the zeros are known to be the clip's: another mark may move into silence, and sound into this one.
    for (ClipMark& mark : marks) {
      const bool isHere = mark.start <= now->here - mark.size;  // nobody waits for a server
      if (mark.all == 0 && isHere) mark = lookAt(data, mark, false);
    }
    while (!varied.empty() && marks.size() > mostWithPart) marks.erase(marks.begin() + 1);
    marks.insert(marks.end(), varied.begin(), varied.end());
    set(marks);
  }
  isSearched_ = now->here >= end_;
}

void ClipMarks::set(std::span<const ClipMark> marks) {
  marks = marks.first(std::min(marks.size(), mostOfAll));
  marks_.assign(marks.begin(), marks.end());
  std::ranges::sort(marks_, {},
                    [](const ClipMark& mark) -> std::int64_t { return mark.start; });  // a file may lie
  isSearched_ = false;
  lookAgain();
}

namespace {

constexpr std::size_t mostPlaces = 1000;

// How much further on the first bytes of a mark are found, or less far. Where there are too many such places, only some.
std::vector<std::int64_t> distancesOf(ComponentInstance data, const ClipMark& mark, std::int64_t least,
                                      std::int64_t most) {
  constexpr std::size_t atOnce = 1 << 16;
  const std::int64_t few = std::min<std::int64_t>(mark.size, sizeOfBeginning);
  std::int64_t size = 0;
  if (getFinalDataSize(data, &size) != noErr) return {};
  const std::int64_t end = std::min(size - few, limitedSum(mark.start, most)) + 1;
  std::vector<std::int64_t> distances;
  std::vector<char> bytes(atOnce + sizeOfBeginning);
  std::vector<std::uint16_t> sums(atOnce);
  for (std::int64_t at = std::max<std::int64_t>(0, limitedSum(mark.start, least)); at < end; at += atOnce) {
    const std::int64_t count = std::min<std::int64_t>(atOnce, end - at);
    if (readData(data, at, bytes.data(), count + few - 1) != noErr) return {};
    addToSums(sums, bytes.data(), static_cast<std::size_t>(few));
    for (std::int64_t i = 0; i < count; ++i) {
      const char* const here = &bytes[static_cast<std::size_t>(i)];
      if (sums[static_cast<std::size_t>(i)] != static_cast<std::uint16_t>(mark.beginning) ||
          checksumOf({here, static_cast<std::size_t>(few)}) != mark.beginning)
        continue;
      distances.push_back(at + i - mark.start);
      if (distances.size() == mostPlaces) return distances;
    }
  }
  return distances;
}

}  // namespace

bool ClipMarks::areFurtherOn(ComponentInstance data, std::int64_t distance, const ClipMarks* part,
                             std::uint32_t leastSize) const {
  std::int64_t size = 0;
  if (getFinalDataSize(data, &size) != noErr) return false;
  std::vector<ClipMark> there;
  std::uint32_t sizeOfSame = 0;
  bool areAllSame = limitedSum(end_, distance) <= size;
  for (const ClipMark& mark : marks_) {
    const std::int64_t start = limitedSum(mark.start, distance);
    there.push_back(start < 0 ? ClipMark{mark.start, mark.size, 0, 0}
                              : lookAt(data, {start, mark.size, mark.beginning, mark.all}));
    const bool isSame = mark.all != 0 && there.back().all == mark.all;
    if (isSame) sizeOfSame += mark.size;
    areAllSame &= isSame || mark.all == 0;
  }
  return sizeOfSame >= leastSize &&
         (areAllSame || (part && isAround(*part, there, limitedDifference(size, distance))));
}

std::vector<std::int64_t> ClipMarks::distancesIn(ComponentInstance data, std::int64_t least,
                                                 std::int64_t most, const ClipMarks* part) const {
  for (const ClipMark& mark : marks_) {
    const bool isPlayed = !part || (mark.start >= part->start() && mark.start < part->end());
    if (mark.all == 0 || !isPlayed) continue;
    std::vector<std::int64_t> distances = distancesOf(data, mark, least, most);
    if (distances.size() < mostPlaces) return distances;  // else it begins with silence, or one colour
  }
  return {};
}
void ClipMarks::move(std::int64_t distance) {
  for (ClipMark& mark : marks_) mark.start = limitedSum(mark.start, distance);
  end_ = limitedSum(end_, distance);
  lookAgain();
}

void ClipMarks::forget() {
  for (ClipMark& mark : marks_) mark.beginning = mark.all = 0;
  lookAgain();
}
