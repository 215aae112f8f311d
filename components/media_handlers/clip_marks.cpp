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
constexpr std::int64_t largestMark = 1024;
constexpr std::size_t sizeOfBeginning = 8;
constexpr std::int64_t allOfIt = std::numeric_limits<std::int64_t>::max();

std::uint32_t checksumOf(std::string_view bytes) {
  std::uint32_t sum = 2'166'136'261;
  for (const char byte : bytes) sum = (sum ^ static_cast<std::uint8_t>(byte)) * 16'777'619;
  return std::max(sum, 1u);
}

// What lies at the place of a mark. The file may end there, or have zeros as room for what is yet to come: a new mark ends
// before them.
ClipMark lookAt(ComponentInstance data, ClipMark mark) {
  char room[largestMark];
  const auto read = [&](std::size_t size) -> std::string_view {
    const auto count = static_cast<std::int64_t>(size);
    return readData(data, mark.start, room, count) == noErr ? std::string_view(room, size) : "";
  };
  const std::size_t size = std::min<std::size_t>(mark.size, largestMark);
  std::string_view bytes = read(size);
  if (bytes.empty() && size > sizeOfBeginning) bytes = read(sizeOfBeginning);
  bytes = bytes.substr(0, bytes.find_last_not_of('\0') + 1);
  if (mark.all == 0 && !bytes.empty()) mark.size = static_cast<std::uint32_t>(bytes.size());
  const std::size_t few = std::min<std::size_t>(mark.size, sizeOfBeginning);
  mark.beginning = !bytes.empty() && bytes.size() >= few ? checksumOf(bytes.substr(0, few)) : 0;
  mark.all = !bytes.empty() && bytes.size() == mark.size ? checksumOf(bytes) : 0;
  return mark;
}
std::vector<ClipMark> lookAt(ComponentInstance data, const std::vector<ClipMark>& marks, std::int64_t here) {
  std::vector<ClipMark> there;
  for (const ClipMark& mark : marks)
    there.push_back(mark.start <= here - mark.size ? lookAt(data, mark)
                                                   : ClipMark{mark.start, mark.size, 0, 0});
  return there;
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

void ClipMarks::set(std::span<const ClipMark> marks) {
  marks = marks.first(std::min(marks.size(), mostWithPart));
  marks_.assign(marks.begin(), marks.end());
  std::ranges::sort(marks_, {},
                    [](const ClipMark& mark) -> std::int64_t { return mark.start; });  // a file may lie
  lookAgain();
}

namespace {

constexpr std::size_t mostPlaces = 1000;

// How much further on the first bytes of a mark are found, or less far. Where there are too many such places, only some.
std::vector<std::int64_t> distancesOf(ComponentInstance data, const ClipMark& mark, std::int64_t size) {
  constexpr std::int64_t farthest = 8 << 20;  // the index of a film of several hours has less
  constexpr std::int64_t atOnce = 1 << 16;
  std::vector<std::int64_t> distances;
  std::vector<char> room(atOnce);
  const std::int64_t start = mark.start, few = std::min<std::int64_t>(mark.size, sizeOfBeginning);
  const std::int64_t end = std::min(size, limitedSum(start, farthest));
  for (std::int64_t at = std::max<std::int64_t>(0, start - farthest); at + few <= end;) {
    const std::int64_t count = std::min(atOnce, end - at);
    if (readData(data, at, room.data(), count) != noErr) return {};
    for (std::int64_t i = 0; i + few <= count; ++i, ++at) {
      if (checksumOf({&room[static_cast<std::size_t>(i)], static_cast<std::size_t>(few)}) == mark.beginning)
        distances.push_back(at - start);
      if (distances.size() == mostPlaces) return distances;
    }
  }
  return distances;
}

bool areFurtherOn(ComponentInstance data, const std::vector<ClipMark>& marks, std::int64_t distance) {
  return std::ranges::all_of(marks, [&](ClipMark mark) {
    mark.start = limitedSum(mark.start, distance);
    return mark.start >= 0 && lookAt(data, mark).all == mark.all;
  });
}

}  // namespace

std::int64_t ClipMarks::distanceIn(ComponentInstance data) const {
  constexpr std::uint32_t leastSize = 16;  // less can be there by chance
  std::vector<ClipMark> seen = marks_;
  std::erase_if(seen, [](const ClipMark& mark) { return mark.all == 0; });
  std::uint32_t sizeOfAll = 0;
  for (const ClipMark& mark : seen) sizeOfAll += mark.size;
  std::int64_t size = 0;
  if (sizeOfAll < leastSize || getFinalDataSize(data, &size) != noErr) return 0;
  for (const ClipMark& mark : seen) {
    std::vector<std::int64_t> distances = distancesOf(data, mark, size);
    if (distances.size() == mostPlaces) continue;  // it begins with silence, or one colour
    std::erase_if(distances, [&](std::int64_t distance) {
      return limitedSum(end_, distance) > size || !areFurtherOn(data, seen, distance);
    });
    return distances.size() == 1 ? distances.front() : 0;
  }
  return 0;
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
