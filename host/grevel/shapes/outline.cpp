/*
 * Fills closed outlines by scanning rows from top to bottom. Lines become edges that run
 * downwards, sorted by their tops; the scan takes them up when it reaches them and drops them at
 * their bottoms. The crossings in a row are sorted and paired, and what lies between the two of a
 * pair is inside.
 */
#include "host/grevel/shapes/outline.h"

#include <algorithm>

namespace {

// A line on its way down.
struct Edge {
  int top, bottom;
  std::int64_t left, dh, dv;

  // The first column whose centre is not left of the line where it passes the centres of this row.
  int column(int row) const {
    // Division cuts toward zero, so a positive remainder needs one more to round up. With left 0,
    // dh 3 and dv 2, the top row has a = 1 and b = 4, which gives column 1.
    const std::int64_t a = (2 * std::int64_t{row - top} + 1) * dh - dv, b = 2 * dv;
    return static_cast<int>(left + a / b + (a % b > 0));
  }
};

std::vector<Edge> edgesOf(const std::vector<Line>& lines) {
  std::vector<Edge> edges;
  for (const auto& [from, to] : lines) {
    if (from.v == to.v) continue;
    const Point top = from.v < to.v ? from : to, bottom = from.v < to.v ? to : from;
    edges.push_back({top.v, bottom.v, top.h, bottom.h - top.h, bottom.v - top.v});
  }
  std::sort(edges.begin(), edges.end(), [](const Edge& a, const Edge& b) { return a.top < b.top; });
  return edges;
}

}  // namespace

void fillOutline(const std::vector<Line>& lines, const Rect& limits, SpanList& out) {
  const std::vector<Edge> edges = edgesOf(lines);
  SpanBuilder builder(out);
  std::vector<Edge> crossed;
  std::vector<int> columns;
  auto next = edges.begin();
  for (int row = limits.top; next != edges.end() || !crossed.empty(); ++row) {
    if (crossed.empty()) row = std::max(row, next->top);
    if (row >= limits.bottom) break;
    while (next != edges.end() && next->top <= row) crossed.push_back(*next++);
    // The bottom row no longer belongs to an edge, so a corner where one edge goes on from another
    // is counted once.
    std::erase_if(crossed, [&](const Edge& edge) { return edge.bottom <= row; });

    columns.clear();
    for (const Edge& edge : crossed) columns.push_back(edge.column(row));
    std::sort(columns.begin(), columns.end());
    builder.rows(row, row + 1);
    for (std::size_t i = 0; i + 1 < columns.size(); i += 2) {
      if (columns[i] < columns[i + 1]) builder.add(columns[i], columns[i + 1]);
    }
  }
  builder.finish();
}
