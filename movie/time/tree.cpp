// Masters and their slaves.
#include "movie/time/record.h"

std::mutex timeBaseLinks;

void joinMaster(TimeBase base, TimeBase master, Tree tree) {
  TreeLinks& links = base->*tree;
  links.master = master;
  links.nextSlave = (master->*tree).firstSlave;
  (master->*tree).firstSlave = base;
}

void leaveMaster(TimeBase base, Tree tree) {
  TreeLinks& links = base->*tree;
  if (!links.master) return;
  TimeBase* place = &(links.master->*tree).firstSlave;
  while (*place != base) place = &((*place)->*tree).nextSlave;
  *place = links.nextSlave;
  links.master = links.nextSlave = nullptr;
}

bool isOrFollows(TimeBase base, TimeBase master, Tree tree) {
  while (base && base != master) base = (base->*tree).master;
  return base != nullptr;
}
