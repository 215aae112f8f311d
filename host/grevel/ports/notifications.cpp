#include "host/grevel/notifications.h"

#include <map>
#include <vector>

#include "host/grevel/mapping.h"
#include "host/grevel/ports/announce.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

struct Watch {
  CGrafPtr port;
  // The edges of the rectangle, counted from the corner of the port's bounds, so that it moves with them.
  int top, left, bottom, right;
  DrawingNotificationProcedure procedure;
  Word reference;
  bool running = false;

  void place(const Rect& rect) {
    const Rect& bounds = port->bounds;
    top = rect.top - bounds.top;
    left = rect.left - bounds.left;
    bottom = rect.bottom - bounds.top;
    right = rect.right - bounds.left;
  }
  Rect rect() const {
    const Rect& bounds = port->bounds;
    return {cut(top + bounds.top), cut(left + bounds.left), cut(bottom + bounds.top),
            cut(right + bounds.left)};
  }
};

using Id = std::uintptr_t;

// All notifications, whose numbers are never used again. The lock is never held while a procedure runs.
struct Registry {
  Mutex lock;
  std::map<Id, Watch> watches GUARDED_BY(lock);
  Id last GUARDED_BY(lock) = 0;
};

Registry& registry() {
  static Lasting<Registry> all;  // ports may go after everything else
  return *all;
}

Id idOf(DrawingNotification notification) { return reinterpret_cast<Id>(notification); }

// Calls those that watch any of the pixels. Whether one does is asked right before its turn: the procedures
// before it may have moved or removed it.
void call(GrevelPort& port, const SpanList& pixels, std::uint32_t kind) {
  Registry& all = registry();
  const Rect area = pixels.bounds();
  std::vector<Id> ids;
  {
    const Lock hold(all.lock);
    for (const auto& [id, watch] : all.watches) {
      if (watch.port == &port) ids.push_back(id);
    }
  }
  for (const Id id : ids) {
    Watch watch;
    {
      const Lock hold(all.lock);
      const auto found = all.watches.find(id);
      if (found == all.watches.end() || found->second.running || !meets(pixels, found->second.rect()))
        continue;
      found->second.running = true;
      watch = found->second;
    }
    watch.procedure(&port, &area, kind, watch.reference);
    const Lock hold(all.lock);
    if (const auto found = all.watches.find(id); found != all.watches.end()) found->second.running = false;
  }
}

}  // namespace

// Hangs on the port while it has notifications, and takes them along when it goes.
struct PortNotifications {
  explicit PortNotifications(CGrafPtr port) : port(port) {}
  ~PortNotifications() {
    const Lock hold(registry().lock);
    std::erase_if(registry().watches, [&](const auto& entry) { return entry.second.port == port; });
  }
  CGrafPtr port;
};

DrawingNotification RegisterDrawingNotification(CGrafPtr port, const Rect* rect,
                                                DrawingNotificationProcedure procedure, std::uint32_t,
                                                Word reference) {
  if (!IsValidPort(port)) return {};
  return withoutExceptions([&]() -> DrawingNotification {
    if (!port->notifications) port->notifications = std::make_shared<PortNotifications>(port);
    Watch watch{port, 0, 0, 0, 0, procedure, reference};
    watch.place(*rect);
    const Lock hold(registry().lock);
    registry().watches.emplace(++registry().last, watch);
    return reinterpret_cast<DrawingNotification>(registry().last);
  });
}

void SetDrawingNotificationRect(DrawingNotification notification, const Rect* rect) {
  const Lock hold(registry().lock);
  const auto found = registry().watches.find(idOf(notification));
  if (found != registry().watches.end()) found->second.place(*rect);
}

void UnregisterDrawingNotification(DrawingNotification notification) {
  const Lock hold(registry().lock);
  registry().watches.erase(idOf(notification));
}

void CallDrawingNotifications(CGrafPtr port, const Rect* rect, std::uint32_t kind) {
  if (!IsValidPort(port)) return;
  withoutExceptions([&] {
    if (port->notifications) call(*port, SpanList(*rect), kind);
  });
}

void announceDrawing(GrevelPort& port, const SpanList& pixels) { call(port, pixels, drawnByGrevel); }
