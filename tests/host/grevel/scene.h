// A world, from (0, 0) on, that is current while it lives, and a scene that uses every drawing call.
#pragma once

#include <cstring>
#include <string>

#include "host/grevel.h"
#include "host/memory.h"

class TestWorld {
 public:
  explicit TestWorld(const Rect& bounds = {0, 0, 120, 160}, std::int16_t depth = 32) {
    GetGWorld(&port_, &device_);
    if (NewGWorld(&world_, depth, &bounds, nullptr, nullptr, 0) != noErr) std::abort();
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
  }
  ~TestWorld() {
    SetGWorld(port_, device_);
    DisposeGWorld(world_);
  }
  TestWorld(const TestWorld&) = delete;
  TestWorld& operator=(const TestWorld&) = delete;

  operator CGrafPtr() const { return world_; }
  const PixMap* map() const { return *GetPortPixMap(world_); }
  // The bytes of all rows, without what fills them up.
  std::string pixels() const {
    const PixMap& record = *map();
    const int rowBytes = record.rowBytes & 0x3FFF, used = (record.bounds.right * record.pixelSize + 7) / 8;
    std::string bytes;
    for (int v = 0; v < record.bounds.bottom; ++v) {
      bytes.append(GetPixBaseAddr(GetPortPixMap(world_)) + v * rowBytes, used);
    }
    return bytes;
  }
  // One character for each pixel: a blank is white.
  std::string art(const Rect& part) const {
    std::string text;
    for (std::int16_t v = part.top; v < part.bottom; ++v) {
      for (std::int16_t h = part.left; h < part.right; ++h) {
        RGBColor color;
        GetPixel(map(), h, v, &color);
        text += color == RGBColor{0xFFFF, 0xFFFF, 0xFFFF} ? ' ' : '#';
      }
      text += '\n';
    }
    return text;
  }

 private:
  CGrafPtr port_;
  GDHandle device_;
  GWorldPtr world_ = nullptr;
};

// Everything that can be recorded, in the current port.
void drawScene();
