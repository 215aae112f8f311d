// A compressed frame (formats.md): its head, and reading and writing its bytes in the pieces that clients
// hand out.
#pragma once

#include <string>
#include <string_view>

#include "host/errors.h"
#include "kinemo/codec_parameters.h"

struct FrameHead {
  Big<OSType> mark;
  Big<std::uint16_t> version;
  Big<std::uint16_t> depth;
  Big<std::uint16_t> width, height;
  Big<std::uint32_t> flags;
};
static_assert(sizeof(FrameHead) == 16);
inline constexpr std::uint32_t frameBuildsOnLast = 1;

// A frame's data, which may come through a procedure.
class FrameSource {
 public:
  FrameSource() = default;
  FrameSource(const char* data, std::int64_t size, const ICMDataProcRecord& procedure)
      : at_(data), left_(size > 0 ? size : unknown), procedure_(procedure) {}

  [[nodiscard]] OSErr read(void* to, std::size_t size);
  // The next strip's code, good until the next call.
  [[nodiscard]] OSErr readStrip(std::size_t longest, std::string_view* code);

 private:
  static constexpr std::int64_t unknown = INT64_MAX;
  const char* at_ = nullptr;
  std::int64_t left_ = 0;
  ICMDataProcRecord procedure_{};
  std::string copy_;
};

// Where compressed data goes: into a buffer that is large enough, or that is emptied by a procedure.
class FrameTarget {
 public:
  FrameTarget() = default;
  FrameTarget(char* data, std::int32_t size, const ICMFlushProcRecord& procedure)
      : data_(data), size_(size), procedure_(procedure) {}

  [[nodiscard]] OSErr write(const void* bytes, std::size_t size);
  [[nodiscard]] OSErr writeStrip(std::string_view code);
  [[nodiscard]] OSErr flush();
  std::int32_t written() const { return written_; }

 private:
  char* data_ = nullptr;
  std::int32_t size_ = 0, used_ = 0, written_ = 0;
  ICMFlushProcRecord procedure_{};
};
