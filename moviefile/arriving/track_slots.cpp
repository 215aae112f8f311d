// The slots of one track, from what its media's handler says of the media.
#include <algorithm>

#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "movie/edits.h"
#include "movie/media.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/time_scale.h"
#include "movie/valid.h"
#include "moviefile/arriving/time_table.h"

namespace {

// The same for media time, as the handler makes it.
struct MediaTable {
  std::vector<std::int64_t> offsets;
  std::int64_t rowLength;  // of which there may be more than slots
  std::int64_t slots, increment;
  std::int64_t start, end;  // of the part of the media that is asked about

  // The largest offset that the media needs between two times.
  std::int64_t largest(std::size_t row, std::int64_t from, std::int64_t to) const {
    if (slots < 1) return 0;
    const auto begin = offsets.begin() + static_cast<std::ptrdiff_t>(row) * rowLength;
    const std::int64_t first = std::clamp<std::int64_t>((from - start) / increment, 0, slots - 1);
    const std::int64_t last = std::clamp<std::int64_t>((to - 1 - start) / increment, first, slots - 1);
    return *std::max_element(begin + first, begin + last + 1);
  }
};

template <typename Offset>
OSErr take(Handle table, std::int32_t rowLength, std::size_t rows, MediaTable* result) {
  const auto offsets = rowsIn<const Offset>(table);
  if (rowLength < 0 || static_cast<std::size_t>(rowLength) * rows > offsets.size()) return paramErr;
  result->offsets.assign(offsets.begin(), offsets.end());
  result->rowLength = rowLength;
  result->slots = std::min<std::int64_t>(result->slots, rowLength);
  return noErr;
}

OSErr askHandler(ComponentInstance handler, std::int16_t first, std::int16_t last, MediaTable* result) {
  const OwnedHandle table(QRMemNewHandle(0));
  if (!table) return memFullErr;
  const auto rows = static_cast<std::size_t>(last) - static_cast<std::size_t>(first) + 1;
  std::int32_t rowLength = 0;
  // A call can tell times as wide as an address.
  const auto start = static_cast<std::intptr_t>(result->start), end = static_cast<std::intptr_t>(result->end);
  ComponentResult error =
      MediaMakeMediaTimeTable64Priv(handler, table, start, end, result->increment, first, last, &rowLength);
  if (error == noErr) return take<std::int64_t>(table, rowLength, rows, result);
  if (!notImplemented(error)) return static_cast<OSErr>(error);
  error = MediaMakeMediaTimeTablePriv(handler, table, start, end, result->increment, first, last, &rowLength);
  return error == noErr ? take<std::int32_t>(table, rowLength, rows, result) : static_cast<OSErr>(error);
}

// A row, filled from its beginning on.
class Row {
 public:
  Row(std::vector<std::int64_t>& slots) : slots_(slots) {}
  // What was needed last is needed on.
  void carryTo(std::int64_t slot) { fillTo(slot, filled_ == 0 ? 0 : slots_[filled_ - 1]); }
  void put(std::int64_t slot, std::int64_t offset) {
    if (offset == 0 || slot < 0 || slot >= std::ssize(slots_)) return;
    auto& target = slots_[static_cast<std::size_t>(slot)];
    target = std::max(target, offset);
    fillTo(slot, offset);
  }

 private:
  void fillTo(std::int64_t slot, std::int64_t offset) {
    const auto end = static_cast<std::size_t>(std::clamp<std::int64_t>(slot + 1, 0, std::ssize(slots_)));
    for (; filled_ < end; ++filled_) slots_[filled_] = offset;
  }
  std::vector<std::int64_t>& slots_;
  std::size_t filled_ = 0;
};

// Nothing but what plays between two times of the track, in slots that begin where those of the whole media
// would. Pictures that are shown later than decoded can lie behind the last slot, and need that.
void limitTo(Track track, std::int64_t start, std::int64_t end, MediaTable* table) {
  std::int64_t first = std::max<std::int64_t>(table->end - 1, 0), last = -1;
  for (std::int32_t i = 1; i <= (*track)->edits.count; ++i) {
    const PlayedEdit edit = playedEdit(track, i);
    const std::int64_t from = std::max<std::int64_t>(edit.start, start),
                       to = std::min<std::int64_t>(edit.end, end);
    if (from >= to || edit.mediaStart < 0) continue;
    const auto [low, high] = std::minmax({mediaTimeAt(edit, from), mediaTimeAt(edit, to - 1)});
    first = std::min<std::int64_t>(first, low);
    last = std::max<std::int64_t>(last, high);
  }
  if (first > last) return;
  table->start = first / table->increment * table->increment;
  table->end = std::min(table->end, (last / table->increment + 1) * table->increment);
}

}  // namespace

OSErr makeTrackSlots(Track track, TimeValue start, TimeValue end, TimeValue increment, std::int16_t first,
                     std::int16_t last, SlotRows* result) {
  if (increment < 1 || first < 1 || last < first) return paramErr;
  const std::int64_t count = (std::int64_t{end} - start + increment - 1) / increment;
  if (count < 1) return badDuration;
  constexpr std::int64_t most = INT32_MAX / sizeof(std::int64_t);
  if (count * (last - first + 1) > most) return memFullErr;
  Media media = (*track)->media;
  if (!isValid(media)) return invalidMedia;
  result->assign(static_cast<std::size_t>(last) - static_cast<std::size_t>(first) + 1,
                 std::vector<std::int64_t>(static_cast<std::size_t>(count)));
  std::vector<Row> rows(result->begin(), result->end());

  Movie movie = (*track)->movie;
  MediaTable table{};
  const auto duration = std::min<TimeValue64>(GetMediaDecodeDuration_priv(media), INTPTR_MAX);
  constexpr TimeValue endless = 0x7FFFFFFF;
  table.increment =
      duration == endless
          ? endless
          : std::clamp<wide>(convertedToScale(increment, (*movie)->timeScale, (*media)->timeScale), 1,
                             endless);
  table.end = duration;
  const TimeValue limit = std::min((*track)->duration, end);
  limitTo(track, start, limit, &table);
  // A short film can play the two ends of a media that is said to last for years.
  constexpr std::int64_t mostSlots = 1 << 20;
  table.increment = std::max(table.increment, (table.end - table.start) / mostSlots);
  table.slots = (table.end - table.start + table.increment - 1) / table.increment;
  if (const OSErr error = askHandler((*media)->handler, first, last, &table)) return error;

  for (std::int32_t i = 1; i <= (*track)->edits.count; ++i) {
    const PlayedEdit edit = playedEdit(track, i);
    if (edit.start >= limit) break;
    const std::int64_t editEnd = std::min<std::int64_t>(edit.end, limit);
    std::int64_t from = std::max<std::int64_t>(edit.start, start);
    if (from < editEnd && edit.mediaStart < 0) {
      for (Row& row : rows) row.carryTo((editEnd - 1 - start) / increment);
      continue;
    }
    while (from < editEnd) {
      const std::int64_t slot = (from - start) / increment;
      const std::int64_t next = std::min(start + (slot + 1) * increment, editEnd);
      const auto [first, last] = std::minmax({mediaTimeAt(edit, from), mediaTimeAt(edit, next - 1)});
      for (std::size_t row = 0; row < rows.size(); ++row)
        rows[row].put(slot, table.largest(row, first, last + 1));
      from = next;
    }
  }
  if ((*track)->duration >= end) return noErr;
  for (Row& row : rows) row.carryTo(count - 1);
  return noErr;
}
