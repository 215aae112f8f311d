// A text on its track.
#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "handler.h"
#include "host/grevel/text.h"
#include "text_samples.h"

// A text is laid out for the track's own size, so that its lines are the same wherever it is seen, and drawn in
// any. Lengths are finer than pixels of the track.
class TextPage {
 public:
  // Lays it out with the help of the current port.
  TextPage(std::u16string_view text, const TextLook& look, const std::vector<TextStyle>& styles,
           const TextMark& mark, Point trackSize);

  const Rect& frame() const { return frame_; }  // of the track
  // What letters may cover.
  const Rect& covered() const { return covered_; }
  int letterSize() const { return settings_.size; }

  // In the current port, where the track is this rectangle.
  void draw(const Rect& track) const;

 private:
  struct Run {
    std::u16string_view text;
    std::int16_t firstMarked, endMarked;
    TextSettings settings;
    RGBColor color;
    int top, left, width;
  };
  std::vector<std::pair<std::size_t, std::size_t>> breakLines(const std::vector<TextStyle>& styles) const;
  void addLine(std::size_t first, std::size_t end, const std::vector<TextStyle>& styles, int top);
  void drawMark(const Run& run, const Rect& track) const;
  void drawLetters(const Run& run, const Rect& track) const;

  const std::u16string_view text_;
  const TextDescription& description_;
  const TextMark& mark_;
  const int fineness_;
  const Rect frame_;
  Rect box_, covered_{};
  TextSettings settings_;
  FontMetrics metrics_{};
  int lineHeight_ = 0;
  std::vector<Run> runs_;
};
