// comparison [WORD]   prints the table, or the rows with the word in their names: what a job costs with the
// library and by hand, and how often the one contains the other, also at a tenth of the size. Where the last
// two differ much, the cost does not grow with the size alone.
#include <cstdio>
#include <cstring>

#include "benchmarks/comparison/comparison.h"
#include "kinemo/kinemo.h"

namespace {

Comparison*& first() {
  static Comparison* first = nullptr;
  return first;
}

double ratio(double ours, double plain) { return plain > 0 ? ours / plain : ours > 0 ? 1e9 : 1; }

}  // namespace

Comparison::Comparison(const char* name, int size, Job ours, Job plain)
    : name(name), size(size), ours(ours), plain(plain) {
  Comparison** place = &first();
  while (*place) place = &(*place)->next;
  *place = this;
}

int main(int count, char** arguments) {
  if (EnterMovies() != noErr) return 1;
  std::printf("%-46s %12s %12s %8s %8s\n", "name", "ours", "plain", "ratio", "tenth");
  for (const Comparison* row = first(); row; row = row->next) {
    if (count > 1 && !std::strstr(row->name, arguments[1])) continue;
    const double ours = row->ours(row->size), plain = row->plain(row->size);
    const int tenth = row->size >= 10 ? row->size / 10 : 1;
    std::printf("%-46s %12.1f %12.1f %8.2f %8.2f\n", row->name, ours, plain, ratio(ours, plain),
                ratio(row->ours(tenth), row->plain(tenth)));
    std::fflush(stdout);
  }
  ExitMovies();
}
