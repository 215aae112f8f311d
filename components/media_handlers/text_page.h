// A text on its track.
#pragma once

#include <string_view>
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
  // Letters that look alike.
  struct Run {
    std::u16string_view text;
    std::int16_t firstMarked, endMarked;
    TextSettings settings;
    RGBColor color;
    int left, width;
    int top, ascent, height;  // of its line
  };
  using Line = std::vector<Run>;
  using Styles = std::vector<TextStyle>;
  std::vector<Line> layOutLines(const Styles& styles, int* free) const;
  // Of the usual letters in a part of the text, with the direction of its paragraph.
  TextSettings settingsIn(std::u16string_view part) const;
  std::int16_t sizeOf(const TextStyle& style) const;
  std::size_t endOfLine(std::u16string_view paragraph, std::size_t start, const Styles& styles) const;
  Line runsOf(std::u16string_view part, const Styles& styles) const;
  Line layOutLine(std::u16string_view line, const Styles& styles) const;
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
