// Pictures: recorded drawing. `host/grevel/pictures.md` lays down the bytes.
#pragma once

#include <cstdint>

#include "host/grevel/pixels.h"
#include "host/types.h"

// What stands first in a picture's handle; the opcodes follow.
struct PictureRecord {
  Big<std::uint16_t> size;  // the low 16 bits
  BigRect frame;
};
static_assert(sizeof(PictureRecord) == 10);
using PicHandle = PictureRecord**;

// --- Recording. While the current port records, its standard procedures write to the picture and draw
// nothing. The bytes behind the first 10 go through its picture-write procedure, in pieces of at most 32,767;
// the standard one appends them to the handle.

inline constexpr std::int16_t extendedPicture = -2;

struct RecordingParameters {
  Rect sourceRect;
  Fixed hRes, vRes;
  std::int16_t version;  // extendedPicture
  std::int16_t reserved1;
  std::int32_t reserved2;
};
static_assert(sizeof(RecordingParameters) == 24);

// Begins a picture, with 72 dots an inch or with the given parameters, whose source rectangle becomes the
// frame. The caller owns the handle, which is complete after ClosePicture, and may then give the frame
// another size: the picture shows the same. NULL when memory is short or the port records already.
PicHandle OpenPicture(const Rect* frame);
PicHandle OpenCPicture(const RecordingParameters* parameters);

// Ends the picture. When memory ran out in between, it has shrunk to its first 10 bytes and its size reads
// 0xFFFF, which no good picture has.
void ClosePicture();
void KillPicture(PicHandle picture);

// Whether the current port records a picture.
bool CheckPictureRecording();

// Begins an opcode of the caller's own, who then writes its data, of an even number of bytes, through the
// port's picture-write procedure.
void PutPicOp(std::uint16_t opcode);

// --- Playing

// Draws the picture into the current port, its frame mapped onto `to`. Afterwards the port is as it was. An
// empty frame or rectangle draws nothing. GVError() tells of failures: -11005 for a damaged picture.
//
// Only the first 10 bytes are taken from the handle. All others come through the port's picture-read
// procedure; the standard one reads the handle, and supplies end opcodes behind it.
void DrawPicture(PicHandle picture, const Rect* to);

// The reading position in the picture that this thread is playing, counted from its start. Whoever calls the
// picture-read procedure adds the count: the procedure itself does not. It may be moved.
std::int32_t* GetGVPlayIndex();

// Reads packed rows from the picture that is playing: those of the record's bounds, each as long as its row
// bytes say. A record with one row reads one.
OSErr GetPixMapData(const PixMap* record, void* rows);
