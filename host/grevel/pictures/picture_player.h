// What a thread keeps while it plays a picture.
#pragma once

#include "host/grevel/pictures/picture_recorder.h"

struct PicturePlayer {
  PicHandle picture;
  Rect frame, to;                              // every coordinate is mapped from one to the other
  SpanList portClip;                           // what the port's clip was before
  std::int32_t index = sizeof(PictureRecord);  // the reading position
  PictureState state;                          // as the picture has it

  Point mapped(Point point) const;
  Rect mapped(Rect rect) const;
  std::int16_t mappedWidth(std::int16_t width) const;
  std::int16_t mappedHeight(std::int16_t height) const;
  PictureState::Ratio mappedRatio() const;

  // Give the current port the state that the picture has now.
  void applyState() const;
  void applyClip() const;

  // Read the data of an opcode and carry it out. False when it is none of theirs.
  bool playState(std::uint16_t code);
  bool playDrawing(std::uint16_t code);
};

// The opcodes that hold pixels.
void playBits(PicturePlayer& player, std::uint16_t code);
