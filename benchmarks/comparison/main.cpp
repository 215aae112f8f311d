// comparison [WORD]   prints the table, or the rows with the word in their names: what a job costs with the
// library and by hand, how often the one contains the other, and how often it may; then how often at a tenth
// of the size. Where that differs much from the first, the cost does not grow with the size alone. The
// program fails when a row is over its limit.
#include <cstdio>
#include <cstring>
#include <string>

#include "benchmarks/comparison/comparison.h"
#include "kinemo/kinemo.h"

namespace {

Comparison*& first() {
  static Comparison* first = nullptr;
  return first;
}

double ratio(double ours, double plain) { return plain > 0 ? ours / plain : ours > 0 ? 1e9 : 1; }

}  // namespace

Comparison::Comparison(const char* name, int size, double atMost, Job ours, Job plain)
    : name(name), size(size), atMost(atMost), ours(ours), plain(plain) {
  Comparison** place = &first();
  while (*place) place = &(*place)->next;
  *place = this;
}

int main(int count, char** arguments) {
  if (EnterMovies() != noErr) return 1;
  std::printf("%-46s %12s %12s %8s %8s %8s\n", "name", "ours", "plain", "ratio", "at most", "tenth");
  bool isAllFast = true;
  for (const Comparison* row = first(); row; row = row->next) {
    if (count > 1 && !std::strstr(row->name, arguments[1])) continue;
    const double ours = row->ours(row->size), plain = row->plain(row->size);
    const int tenth = row->size >= 10 ? row->size / 10 : 1;
    const bool isSlow = row->atMost > 0 && ratio(ours, plain) > row->atMost;
    isAllFast = isAllFast && !isSlow;
    const std::string limit = row->atMost > 0 ? std::to_string(static_cast<int>(row->atMost)) : "";
    std::printf("%-46s %12.1f %12.1f %8.2f %8s %8.2f%s\n", row->name, ours, plain, ratio(ours, plain),
                limit.c_str(), ratio(row->ours(tenth), row->plain(tenth)), isSlow ? "  TOO SLOW" : "");
    std::fflush(stdout);
  }
  ExitMovies();
  return isAllFast ? 0 : 1;
}
