/*
 * Records pictures into a growing handle and plays them back into the current port. Recording
 * hangs a recorder on the port; the opcodes reach putPictureBytes() through the port's procedures
 * until ClosePicture() writes the end and trims the handle. Playing puts a PicturePlayer into the
 * thread's state, and play() reads opcode after opcode, trying state, then drawing, then the
 * port's own opcode procedure. SavedState puts the port and the thread back afterwards, also when
 * an exception passes.
 */
#include <new>

#include "host/grevel/pictures/picture_player.h"
#include "host/grevel/pictures/picture_stream.h"
#include "host/grevel/ports/dispatch.h"
#include "host/memory.h"

namespace {

constexpr std::uint16_t endOpcode = 0x00FF;
constexpr std::uint16_t matteOpcode = 0x8201;       // a matte and a matrix for the pixels right behind it
constexpr std::uint16_t firstSizedOpcode = 0x8200;  // from here on a length of 32 bits comes first

Handle handleOf(PicHandle picture) { return reinterpret_cast<Handle>(picture); }

}  // namespace

// --- Recording

PicHandle OpenPicture(const Rect* frame) {
  if (!frame) return nullptr;
  constexpr Fixed resolution = 72 << 16;
  const RecordingParameters parameters{*frame, resolution, resolution, extendedPicture, 0, 0};
  return OpenCPicture(&parameters);
}

PicHandle OpenCPicture(const RecordingParameters* parameters) {
  return withoutExceptions(
      [&]() -> PicHandle {
        GrevelPort& port = *currentPort();
        // A port records one picture at a time; a second call is refused and leaves the first
        // recording alone.
        if (!parameters || port.picture) {
          setDrawingError(paramErr);
          return nullptr;
        }
        auto recorder = std::make_shared<PictureRecorder>();
        const auto picture = reinterpret_cast<PicHandle>(QRMemNewHandle(sizeof(PictureRecord)));
        if (!picture) throw std::bad_alloc();
        **picture = {sizeof(PictureRecord), parameters->sourceRect};
        recorder->picture = picture;
        // Must come before recordHeader(), whose bytes find their recorder through the port.
        port.picture = std::move(recorder);
        // Undone by the increment in ClosePicture().
        --port.penLevel;
        setDrawingError(noErr);
        recordHeader(*parameters);
        return picture;
      },
      tellShortMemory);
}

void ClosePicture() {
  GrevelPort& port = *currentPort();
  if (!port.picture) return;
  { OpcodeWriter end(endOpcode); }
  // The end opcode is written by now: its block closed while the port still had the recorder that
  // putPictureBytes() needs.
  const auto recorder = std::exchange(port.picture, nullptr);
  ++port.penLevel;
  // Gives back the spare room. After a shortage the length is that of the bare record.
  QRMemSetHandleSize(handleOf(recorder->picture), recorder->length);
  setDrawingError(recorder->full ? memFullErr : noErr);
}

void KillPicture(PicHandle picture) {
  if (picture) DisposeHandle(handleOf(picture));
}

bool CheckPictureRecording() { return currentPort()->picture != nullptr; }

void PutPicOp(std::uint16_t opcode) {
  withoutExceptions([&] {
    GrevelPort& port = *currentPort();
    if (!port.picture) return;
    // The opcode may draw as well, so it gets the port's state. Small ones can belong to the one before, and
    // nothing may come between these.
    if (opcode >= firstSizedOpcode || !port.picture->stateUnknown) recordState(port);
    // Both flags are set after recordState(), which clears them. The next call of it then writes
    // the whole state.
    port.picture->stateUnknown = true;
    port.picture->bitsFollow = opcode == matteOpcode;
    OpcodeWriter out(opcode);
  });
}

void putPictureBytes(const void* from, std::int16_t count) {
  PictureRecorder* recorder = currentPort()->picture.get();
  if (!recorder || recorder->full || count <= 0) return;
  const Handle handle = handleOf(recorder->picture);
  const std::size_t length = recorder->length + count;
  if (length > recorder->room) {
    // Grows by half and a bit more, so that many small writes need few resizes: a length of 2000
    // makes room for 4024.
    const std::size_t room = length + length / 2 + 1024;
    if (QRMemSetHandleSize(handle, room) != noErr) {
      // From now on all bytes are dropped, and ClosePicture() reports memFullErr. Shrinking the
      // handle frees the memory at once.
      recorder->full = true;
      recorder->length = sizeof(PictureRecord);
      QRMemSetHandleSize(handle, sizeof(PictureRecord));
      (**recorder->picture).size = 0xFFFF;
      return;
    }
    recorder->room = room;
  }
  std::memcpy(*handle + recorder->length, from, count);
  // The record's size field takes only the low 16 bits, 4464 for a length of 70000; the recorder's
  // own length stays exact.
  recorder->length = length;
  (**recorder->picture).size = static_cast<std::uint16_t>(length);
}

// --- Playing

namespace {

// What playing changes in a port, unless somebody disposes of that meanwhile, and in the thread.
class SavedState {
 public:
  // Keeps the previous player too, because a picture may be drawn while another one is playing.
  // The port comes first, as the other fields are copied from it.
  explicit SavedState(PicturePlayer* player)
      : port_(currentPort()),
        player_(std::exchange(threadState().player, player)),
        clip_(port_->clip),
        foreground_(port_->foreground),
        background_(port_->background),
        operation_(port_->operation),
        backPattern_(port_->backPattern),
        pen_(port_->pen),
        text_(port_->text) {}
  ~SavedState() {
    threadState().player = player_;
    if (!IsValidPort(port_)) return;
    port_->clip = std::move(clip_);
    port_->foreground = foreground_;
    port_->background = background_;
    port_->operation = operation_;
    port_->backPattern = backPattern_;
    port_->pen = pen_;
    port_->text = text_;
  }
  SavedState(const SavedState&) = delete;
  SavedState& operator=(const SavedState&) = delete;

 private:
  CGrafPtr port_;
  PicturePlayer* player_;
  SpanList clip_;
  RGBColor foreground_, background_, operation_;
  Pattern backPattern_;
  PenState pen_;
  TextSettings text_;
};

// Opcodes of others: their reader has either taken the data, or left it all.
void playUnknown(PicturePlayer& player, std::uint16_t code) {
  const std::int32_t before = player.index;
  callProcedure<&GVProcs::opcode>(&player.frame, &player.to, code);
  if (player.index != before || GVError() != noErr) return;
  // Small opcodes carry no length, so there is no telling where the next one begins.
  if (code < firstSizedOpcode) return void(failPicture(pictureDamagedErr));
  std::uint32_t length;
  if (readField(length)) skipBytes(length);
}

void play(PicturePlayer& player) {
  const CGrafPtr port = currentPort();
  std::uint16_t code;
  // The port is checked before each read, since a procedure called during playing may have
  // disposed of it.
  while (IsValidPort(port) && readField(code) && code != endOpcode) {
    if (!player.playState(code) && !player.playDrawing(code)) playUnknown(player, code);
    // Passes over the byte that fills up odd data: from 13 the position goes to 14.
    if (player.index % 2) skipBytes(1);
  }
}

}  // namespace

void DrawPicture(PicHandle picture, const Rect* to) {
  // A picture inside another one keeps an earlier error, so that the outer one stops as well.
  if (!threadState().player) LMSetGVErr(noErr);
  if (!picture || !to || QRMemGetHandleSize(handleOf(picture)) < Size{sizeof(PictureRecord)}) {
    return void(failPicture(paramErr));
  }
  const Rect frame = (**picture).frame;
  if (EmptyRect(&frame) || EmptyRect(to)) return;
  withoutExceptions(
      [&] {
        // The position starts right behind the record and the state at its defaults, which
        // applyState() then gives to the port in place of the caller's settings.
        PicturePlayer player{picture, frame, *to, currentPort()->clip};
        const SavedState saved(&player);
        player.applyState();
        play(player);
      },
      [] { failPicture(memFullErr); });
}

std::int32_t* GetGVPlayIndex() {
  static thread_local std::int32_t notPlaying;
  PicturePlayer* player = threadState().player;
  // While nothing plays, callers get a dummy that is set to 0 on each call, so what they store
  // there is lost.
  return player ? &player->index : &(notPlaying = 0);
}

void getPictureBytes(void* to, std::int16_t count) {
  const PicturePlayer* player = threadState().player;
  if (!player || count <= 0) return;
  const Size size = QRMemGetHandleSize(handleOf(player->picture)), at = player->index;
  // The position can be changed from outside through GetGVPlayIndex(), so it may be negative or
  // beyond the end; then nothing is copied.
  const Size there = at < 0 ? 0 : std::clamp<Size>(size - at, 0, count);
  auto* bytes = static_cast<char*>(to);
  std::memcpy(bytes, *handleOf(player->picture) + at, there);
  if (there == count) return;
  // Fills up with 0x00 at even and 0xFF at odd positions, so that an opcode read at an even
  // position past the end is the end opcode.
  for (Size i = there; i < count; ++i) bytes[i] = (at + i) % 2 ? endOpcode : 0;
  failPicture(pictureDamagedErr);
}
