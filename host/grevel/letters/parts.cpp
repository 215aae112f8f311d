// Carets and selections.
#include <cstdlib>

#include "host/grevel/letters/letters.h"
#include "host/text/marks.h"

std::int64_t placeIn(const LaidLine& line, std::size_t offset) {
  if (line.edges.empty()) return 0;
  return offset < line.edges.size() ? line.edges[offset].begin : line.edges.back().end;
}

// A later offset wins only when it is strictly nearer, so a place midway between two carets gives
// the smaller offset. Offsets inside a letter of several units are passed over, but the end of the
// text is not.
std::size_t offsetAt(std::u16string_view text, const LaidLine& line, std::int64_t place) {
  std::size_t nearest = 0;
  for (std::size_t offset = 1; offset <= text.size(); ++offset) {
    if (offset < text.size() && belongsToLetterBefore(text, offset)) continue;
    if (std::abs(placeIn(line, offset) - place) < std::abs(placeIn(line, nearest) - place)) nearest = offset;
  }
  return nearest;
}

std::vector<std::pair<std::int64_t, std::int64_t>> partsOf(const LaidLine& line, std::size_t first,
                                                           std::size_t end) {
  std::vector<std::pair<std::int64_t, std::int64_t>> letters, parts;
  for (std::size_t i = first; i < end; ++i) {
    const auto& [begin, behind] = line.edges[i];
    if (begin != behind) letters.emplace_back(std::min(begin, behind), std::max(begin, behind));
  }
  std::ranges::sort(letters);
  // In the order of their left ends, letters that touch or overlap grow into one part: 0 to 5 and
  // 5 to 9 become 0 to 9.
  for (const auto& letter : letters) {
    if (parts.empty() || letter.first > parts.back().second) {
      parts.push_back(letter);
    } else {
      parts.back().second = std::max(parts.back().second, letter.second);
    }
  }
  return parts;
}
