// Operations of the shapes and procedures that are still to come. Whoever builds one deletes
// it here.
#include "host/grevel/copy.h"

void fillOutline(const std::vector<Line>&, SpanList& out) { out.clear(); }
void StdBits(const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode, RgnHandle mask) {
  copyIntoPort(*currentPort(), {source, *from, *to, mode, mask});
}
