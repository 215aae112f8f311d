// The port record.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "host/grevel/ports.h"
#include "host/grevel/procedures.h"
#include "host/grevel/shapes/outline.h"
#include "host/grevel/spans.h"
#include "host/grevel/text.h"
#include "host/grevel/thread_state.h"
#include "host/kept.h"
#include "host/memory.h"

struct PictureRecorder;
struct PortNotifications;

struct GrevelPort : RetiredLate {
  // Where it draws. Other code changes the pixel map in place, so it is read at every use.
  Rect bounds{};
  PixMapHandle pixMap = nullptr;
  SpanList visible, clip;

  RGBColor foreground{0, 0, 0};
  RGBColor background{0xFFFF, 0xFFFF, 0xFFFF};
  RGBColor operation{0x8000, 0x8000, 0x8000};
  Pattern backPattern = plainPattern;
  PenState pen{{0, 0}, {1, 1}, penCopy, solidPattern};
  std::int16_t penLevel = 0;
  TextSettings text{0, 0, 0, 1};

  GVProcs* procedures = nullptr;  // NULL: the standard ones

  // What is being recorded; NULL when nothing is.
  std::shared_ptr<PictureRecorder> picture;
  std::shared_ptr<std::vector<Point>> polygon;
  std::shared_ptr<Outline> outline;

  std::shared_ptr<PortNotifications> notifications;  // NULL while there is none

  PixMapHandle ownPixMap = nullptr;  // what was made with the port, and goes with it
  LentHandle device;                 // of an offscreen world, which borrows it or owns it
  bool ownsDevice = false;
  SpanList dirty;
  Word owner;
  std::atomic<bool> isClosed = false;
  GrevelPort* closedNext = nullptr;  // the one that was closed after it

  // NULL when the port never had one, and when the borrowed one is gone.
  GDHandle itsDevice() const { return reinterpret_cast<GDHandle>(device.get()); }
  void setDevice(GDHandle its) { device = LentHandle(reinterpret_cast<Handle>(its)); }
};

// Gives a port back the clip that it had. Only the beginning needs memory.
class KeptClip {
 public:
  explicit KeptClip(GrevelPort& port) : port_(port), clip_(port.clip) {}
  ~KeptClip() { port_.clip = std::move(clip_); }
  KeptClip(const KeptClip&) = delete;
  KeptClip& operator=(const KeptClip&) = delete;

  // What of a rectangle lies in it is the clip for now.
  void cutTo(const Rect& rect) const { combine(clip_, SpanList(rect), SetOperation::intersect, port_.clip); }

 private:
  GrevelPort& port_;
  SpanList clip_;
};

// The port's colours, patterns and pen are as new, and it has neither pixels nor a place. It is known to the
// screens until it is deleted, which frees the records that it owns. NULL when memory is short.
GrevelPort* newPort();
void deletePort(GrevelPort* port);
