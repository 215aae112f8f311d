// Masters and their slaves.
#include "movie/time/record.h"

Mutex timeBaseLinks;

void joinMaster(TimeBase base, TimeBase master, Tree tree) {
  const Lock lock(timeBaseLinks);
  TreeLinks& links = base->*tree;
  const TimeBase newest = (master->*tree).firstSlave;
  links.master = master;
  links.nextSlave = newest;
  // Numbers fall along the list, which starts with the newest: three that joined in turn stand as
  // 3, 2, 1. slaveBefore relies on this.
  links.number = newest ? (newest->*tree).number + 1 : 1;
  (master->*tree).firstSlave = base;
}

void leaveMaster(TimeBase base, Tree tree) {
  const Lock lock(timeBaseLinks);
  TreeLinks& links = base->*tree;
  if (!links.master) return;
  // Points at the link itself, not at a slave, so the first one is taken out like any other.
  TimeBase* place = &(links.master->*tree).firstSlave;
  while (*place != base) place = &((*place)->*tree).nextSlave;
  *place = links.nextSlave;
  links.master = links.nextSlave = nullptr;
}

Kept<TimeBaseRecord> masterOf(TimeBase base) {
  // Most have none, and then movies of different threads need not wait for each other.
  if (!base->tree.master.load()) return {};
  // The base may have left its master since the look above, so the link is read again under the
  // lock that leaveMaster takes.
  const Lock lock(timeBaseLinks);
  return Kept(base->tree.master.load());
}

bool hasSlaves(TimeBase base, Tree tree) {
  const Lock lock(timeBaseLinks);
  return (base->*tree).firstSlave != nullptr;
}

bool isOrFollows(TimeBase base, TimeBase master, Tree tree) {
  while (base && base != master) base = (base->*tree).master;
  return base != nullptr;
}

bool isOrDependsOn(TimeBase base, TimeBase master) {
  return base && (base == master || isOrDependsOn(base->tree.master, master) ||
                  isOrDependsOn(base->offsetTree.master, master));
}

Kept<TimeBaseRecord> slaveBefore(TimeBase master, Tree tree, std::uint64_t* number) {
  const Lock lock(timeBaseLinks);
  TimeBase slave = (master->*tree).firstSlave;
  while (slave && (slave->*tree).number >= *number) slave = (slave->*tree).nextSlave;
  if (slave) *number = (slave->*tree).number;
  return Kept(slave);
}
